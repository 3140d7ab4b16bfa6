/*
 * Checks the status side of the model: a context that computes its timers from the last query and
 * its configuration, counters that wrap around, and trees of children that come apart in a fixed
 * order. Tests compare values, access and write counters and the notices of recorders. Several
 * drop references on purpose, some from inside a handler, to check that a running setter or delete
 * still finishes. In their expected lists, "5" is what a recorder hears when the object it listens
 * to has lost its last reference.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <limits>

#include "IgmpSnoopingStatus.h"
#include "model/testing/Recorder.h"

namespace Bridging::IgmpSnooping {
namespace {

using Mox::make;
using Mox::Ptr;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr double infinity = std::numeric_limits<double>::infinity();
double const notANumber = std::nan("");

Ptr<IgmpContextConfig> configurationOf(VlanId vlan) {
  return make<IgmpContextConfig>(nullptr, vlan);
}

/** One context, which follows the configuration of VLAN 20. */
class ContextStatus : public testing::Test {
 protected:
  void expectTimers(uint32_t robustness, uint32_t queryInterval, uint32_t restartQueryInterval,
                    double groupMembershipInterval, double otherQuerierPresentInterval) {
    EXPECT_EQ(context->robustness(), robustness);
    EXPECT_EQ(context->queryInterval(), queryInterval);
    EXPECT_EQ(context->restartQueryInterval(), restartQueryInterval);
    EXPECT_EQ(context->groupMembershipInterval(), groupMembershipInterval);
    EXPECT_EQ(context->otherQuerierPresentInterval(), otherQuerierPresentInterval);
  }

  // The three are initialized in this order, and the context needs the other two.
  Ptr<IgmpContextConfig> config = configurationOf(20);
  Ptr<IgmpProtocolStatus> status = igmpProtocolStatusFactory("igmp");
  Ptr<IgmpContextStatus> context = status->contextStatusIs(config);
};

// The group interval is robustness * query interval + response interval, the other one adds half
// the response interval: 2 * 125 + 10 = 260 and 2 * 125 + 5 = 255. Without a configured value the
// restart interval is a fifth of the query interval, cut to a whole number. Values of the last
// query win over the configuration: 3 * 10 + 3 = 33 and 3 * 10 + 1.5 = 31.5.
TEST_F(ContextStatus, FollowsTheLastQueryAndThenTheConfiguration) {
  expectTimers(2, 125, 25, 260, 255);
  context->lastQueryQueryIntervalIs(60);
  expectTimers(2, 60, 12, 130, 125);
  context->lastQueryRobustnessIs(3);
  context->lastQueryQueryIntervalIs(10);
  context->queryResponseIntervalIs(3);
  expectTimers(3, 10, 2, 33, 31.5);
  // A configured restart interval replaces the fifth; its fraction is cut off.
  config->restartQueryIntervalIs(7.9);
  expectTimers(3, 10, 7, 33, 31.5);
}

// Fractions are cut and values wrap at 32 bits: -1 becomes 4294967295, and 4294967301 is
// 4294967296 + 5 and becomes 5. What is not a number or is infinite gives 0. The restart interval
// is a fifth of the result but at most 25, so 124 gives 24 and 126 gives 25.
TEST_F(ContextStatus, TakesAnyConfiguredInterval) {
  struct {
    double configured;
    uint32_t queryInterval;
    uint32_t restartQueryInterval;
  } const cases[] = {
      {200, 200, 25},
      {126, 126, 25},
      {125.9, 125, 25},
      {124, 124, 24},
      {4, 4, 0},
      {0, 0, 0},
      {-1, 4294967295, 25},
      {4294967301, 5, 1},
      {notANumber, 0, 0},
      {infinity, 0, 0},
      {-infinity, 0, 0},
      {0x1p63, 0, 0},
      {-0x1p64, 0, 0},
      {std::numeric_limits<double>::denorm_min(), 0, 0},
  };
  for (auto const& c : cases) {
    config->queryIntervalIs(c.configured);
    EXPECT_EQ(context->queryInterval(), c.queryInterval) << c.configured;
    EXPECT_EQ(context->restartQueryInterval(), c.restartQueryInterval) << c.configured;
  }
  config->queryIntervalIs(-1);
  // 2 * 4294967295 wraps to 4294967294 in 32 bits. The response interval is added as a double and
  // does not wrap.
  EXPECT_EQ(context->groupMembershipInterval(), 4294967294 + 10.0) << "the product wraps around";

  config->queryIntervalIs(125);
  // Neither value is greater than 0, so both count as not configured and the computed 25 comes
  // back.
  for (double const none : {notANumber, -3.0}) {
    config->restartQueryIntervalIs(none);
    EXPECT_EQ(context->restartQueryInterval(), 25u) << none;
  }
  // Infinity is greater than 0, so it does count as configured, and then converts to 0.
  config->restartQueryIntervalIs(infinity);
  EXPECT_EQ(context->restartQueryInterval(), 0u);
}

TEST_F(ContextStatus, CountsItsReads) {
  // Calls the getter once and compares how far both access counters moved. Reading the counters
  // must not count itself, or the differences would be off.
  auto const expectReads = [&](auto getter, uint32_t ofContext, uint32_t ofConfig) {
    uint32_t const contextBefore = context->accessCounter();
    uint32_t const configBefore = config->accessCounter();
    ((*context).*getter)();
    EXPECT_EQ(context->accessCounter() - contextBefore, ofContext);
    EXPECT_EQ(config->accessCounter() - configBefore, ofConfig);
  };
  using Status = IgmpContextStatus;
  expectReads(&Status::robustness, 2, 1);
  expectReads(&Status::queryInterval, 2, 1);
  expectReads(&Status::restartQueryInterval, 5, 3);
  // Made up of robustness and query interval, each 2 reads of the context and 1 of the
  // configuration, plus one read of the response interval: 5 and 2.
  expectReads(&Status::groupMembershipInterval, 5, 2);
  expectReads(&Status::otherQuerierPresentInterval, 5, 2);
  // Above 125 the limit applies and the interval is read once. At 125 the counts were higher by 2
  // and 1, the price of one more read of the query interval for the division.
  config->queryIntervalIs(126);
  expectReads(&Status::restartQueryInterval, 3, 2);
  config->restartQueryIntervalIs(1);
  expectReads(&Status::restartQueryInterval, 2, 2);
  // A robustness from the last query is used without asking the configuration.
  context->lastQueryRobustnessIs(1);
  expectReads(&Status::robustness, 2, 0);
}

TEST_F(ContextStatus, AnnouncesComputedValuesThatItIsGiven) {
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  uint32_t const writes = context->writeCounter();
  // The second round finds the same values and stays silent. The 0 for the last one equals what is
  // stored from the start, so it is never heard, which leaves four notices and four writes.
  for (int i = 0; i < 2; ++i) {
    context->queryIntervalIs(30);
    context->robustnessIs(7);
    context->restartQueryIntervalIs(1);
    context->groupMembershipIntervalIs(1.5);
    context->otherQuerierPresentIntervalIs(0);
  }
  EXPECT_THAT(recorder->heard(), ElementsAre("queryInterval", "robustness", "restartQueryInterval",
                                             "groupMembershipInterval"));
  EXPECT_EQ(context->writeCounter(), writes + 4);
  // The getters still compute their results and do not return what was set.
  expectTimers(2, 125, 25, 260, 255);
}

TEST_F(ContextStatus, PassesAliasesOnToTheConfiguration) {
  auto const ofContext = make<Recorder<IgmpContextStatus>>(context);
  auto const ofConfig = make<Recorder<IgmpContextConfig>>(config);
  // The table entry gives access to the attribute by its number, as generic code would use it.
  // Reading and writing through it end up in the configuration, and so does the notice.
  Mox::AttrTable const& alias = *IgmpContextStatus::moxTable.attribute(271);
  auto const written = Mox::AnyValue::of(60.0);
  alias.set(*context, written);
  EXPECT_EQ(config->queryInterval(), 60);
  EXPECT_THAT(ofContext->heard(), IsEmpty());
  EXPECT_THAT(ofConfig->heard(), ElementsAre("queryInterval"));
  EXPECT_EQ(alias.get(*context).as<double>(), 60);

  auto const alone = make<IgmpContextStatus>(nullptr);
  // Without a configuration there is nothing to read or write: the read gives 0, the write throws.
  EXPECT_EQ(alias.get(*alone).as<double>(), 0);
  EXPECT_THROW(alias.set(*alone, written), Mox::RangeException);
}

TEST_F(ContextStatus, BelongsToOneConfiguration) {
  auto const recorder = make<Recorder<IgmpProtocolStatus>>(status);
  uint32_t const writes = status->writeCounter();
  EXPECT_EQ(status->contextStatusIs(config), context);
  EXPECT_EQ(status->writeCounter(), writes + 1);
  // Another object for the same VLAN. The key alone would match, but the context is bound to the
  // object it was made with.
  auto const other = configurationOf(20);
  auto const text = [](auto const& config) {
    return Mox::valueToStrepOfRawPtr(config.ptr(), typeid(Mox::Entity));
  };
  try {
    status->contextStatusIs(other);
    // Reached only if the call did not throw.
    ADD_FAILURE() << "there are two contexts of one VLAN";
  } catch (Mox::NameInUseException const& error) {
    EXPECT_EQ(
        error.message(),
        "Reinstantiating the entity with name '' where constructor parameter attribute _config "
        "has a different value of " +
            text(other) + " than the current value of " + text(config) + " not allowed");
  }
  // The refused call counts no write, unlike the repeated one above.
  EXPECT_EQ(status->writeCounter(), writes + 1);
  EXPECT_THAT(recorder->heard(), IsEmpty());
  EXPECT_EQ(status->contextStatus(20), context);
  EXPECT_EQ(context->config(), config);
}

TEST_F(ContextStatus, IsOfVlan1WithoutAConfiguration) {
  context = status->contextStatusIs(nullptr);
  EXPECT_EQ(context->vlanId(), 1);
  EXPECT_EQ(status->contextStatus(1), context);
  EXPECT_EQ(status->contextStatusIs(nullptr), context);
  // VLAN 1 is taken by the context without a configuration, and a context does not change its
  // configuration, so this is refused.
  EXPECT_THROW(status->contextStatusIs(configurationOf(1)), Mox::NameInUseException);
  // 0 * 0 + 10 and 0 * 0 + 5: the response interval is the context's own and still counts.
  expectTimers(0, 0, 0, 10, 5);
  EXPECT_EQ(status->contextStatusDel(1), context);
}

TEST_F(ContextStatus, HasOneQuerierAtATime) {
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  struct {
    char const* addr;
    // The same address keeps the querier and counts one write. Another address counts two, but
    // there is one notice, and the old querier loses its parent.
    uint32_t writes;
    bool isNew;
  } const steps[] = {{"10.0.0.1", 1, true}, {"10.0.0.1", 1, false}, {"10.0.0.2", 2, true}};
  for (auto const& step : steps) {
    auto const before = context->querier();
    uint32_t const writes = context->writeCounter();
    Ptr<MulticastRouter> const querier = context->querierIs(Kivu::IpAddr(step.addr));
    EXPECT_EQ(querier->parent(), context);
    EXPECT_EQ(querier->parentAttrId(), 261u);
    EXPECT_EQ(context->querier(), querier);
    EXPECT_EQ(context->writeCounter(), writes + step.writes);
    EXPECT_EQ(recorder->heard().size(), step.isNew ? 1 : 0);
    if (before && step.isNew) {
      EXPECT_EQ(before->parent(), nullptr);
    }
  }
}

// The removal follows the addresses, and the handler adds one behind it and one ahead of it.
TEST_F(ContextStatus, DeletesItsGroupListInOrder) {
  struct Meddler : IgmpContextStatus::Notifiee {
    void onGroupList(Kivu::IpAddr addr) override {
      // Additions are announced through the same handler. An address that is present was added,
      // not deleted.
      if (context->groupList(addr)) return;
      deleted.emplace_back(addr.stringValue().view());
      if (addr != Kivu::IpAddr("10.0.0.1")) return;
      for (char const* added : {"10.0.0.9", "10.0.0.0"}) {
        context->groupListIs(Kivu::IpAddr(added), true);
      }
    }
    IgmpContextStatus* context;
    Heard deleted;
  };
  // Added out of order, so the expected order can come only from the addresses.
  for (char const* addr : {"10.0.0.3", "10.0.0.1", "10.0.0.2"}) {
    context->groupListIs(Kivu::IpAddr(addr), true);
  }
  auto const meddler = make<Meddler>();
  meddler->context = context.ptr();
  meddler->notifierIs(context);
  meddler->isRegisteredNotifieeIs(true);
  context->groupListDelAll();
  EXPECT_THAT(meddler->deleted, ElementsAre("10.0.0.1", "10.0.0.2", "10.0.0.3", "10.0.0.9"));
  EXPECT_EQ(context->groupListMap().count, 1u);
  EXPECT_TRUE(context->groupList(Kivu::IpAddr("10.0.0.0")));
}

TEST_F(ContextStatus, DeletesItsPeerGroupListInOrder) {
  Heard expected;
  for (uint32_t n = 1; n <= 9; ++n) {
    // Added from 9 down to 1, while the deletion is expected from 1 up to 9.
    context->peerGroupListIs(Kivu::IpAddr(10 - n), true);
    expected.push_back("peerGroupList['0.0.0." + std::to_string(n) + "']");
  }
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  context->peerGroupListDelAll();
  EXPECT_EQ(recorder->heard(), expected);
}

// Groups have no link of their own, so entries of the collection hold them.
TEST_F(ContextStatus, KeepsGroupsInEntries) {
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  Kivu::IpAddr const addr("224.1.1.1");
  Ptr<IgmpGroup> const group = context->groupIs(addr);
  EXPECT_EQ(context->groupIs(addr), group);
  EXPECT_EQ(context->group(addr), group);
  EXPECT_EQ(group->parent(), context);
  EXPECT_EQ(group->parentAttrId(), 280u);
  EXPECT_EQ(group->fullName(), "igmp/contextStatus[20]/group[224.1.1.1]");
  group->intfIs(Kivu::IntfId("Ethernet1"));
  EXPECT_EQ(context->groupDel(addr), group);
  EXPECT_EQ(context->groupDel(addr), nullptr);
  EXPECT_THAT(recorder->heard(), ElementsAre("group['224.1.1.1']", "group['224.1.1.1']"));
  EXPECT_EQ(group->parent(), nullptr);
  // A deleted group is cut off from its context but keeps its own children.
  EXPECT_EQ(group->intfMap().count, 1u);

  Ptr<IgmpGroup> const replaced = context->newGroup(addr);
  // newGroup does not look for an existing group as groupIs does. It puts a new one in the entry,
  // and the one before it loses its parent.
  context->newGroup(addr);
  EXPECT_EQ(replaced->parent(), nullptr);
  EXPECT_EQ(context->groupMap().count, 1u);
}

// An iterator needs the key of the entry on which it stands, also when the group is gone.
TEST_F(ContextStatus, LosesItsGroupsDuringAWalk) {
  for (uint32_t i = 0; i < 100; ++i) context->groupIs(Kivu::IpAddr(0xe0000000 + i));
  int visited = 0;
  for (IgmpContextStatus::GroupMap::IteratorConst it(context->groupMap()); it.entry; it.advance()) {
    // Deletes the group on which the iterator stands, with the key that its entry supplies. The
    // walk must still advance from there and reach all 100.
    context->groupDel(it.entry->fwkKey());
    ++visited;
  }
  EXPECT_EQ(visited, 100);
}

TEST_F(ContextStatus, GivesUpItsChildrenWhenItDies) {
  Kivu::IpAddr const addr("10.0.0.1");
  Ptr<MulticastRouter> const router = context->routerIs(addr);
  context->groupIs(addr);
  context->querierIs(addr);
  // This and the group list hold plain values. They go without a notice, unlike the child objects.
  context->switchPortIs(Kivu::IntfId("Ethernet1"), true);
  context->groupListIs(addr, true);
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  recorder->isWeakReferenceIs(true);
  context = nullptr;
  // The status and the fixture both hold the context, so both have to let go before it dies.
  status->contextStatusDel(20);
  EXPECT_THAT(recorder->heard(),
              ElementsAre("5", "querier", "router['10.0.0.1']", "group['10.0.0.1']"));
  EXPECT_EQ(recorder->notifier(), nullptr);
  EXPECT_EQ(router->parent(), nullptr);
}

// The querier may be the last that keeps its context alive, through a listener.
TEST_F(ContextStatus, SurvivesTheEndOfItsOldQuerier) {
  struct Owner : MulticastRouter::Notifiee {
    void onZeroReferences() override { context = nullptr; }
    Ptr<IgmpContextStatus> context;
  };
  auto const owner = make<Owner>();
  // The context alone holds this querier, and the owner listens weakly, so replacing the querier
  // ends it.
  owner->notifierIs(context->querierIs(Kivu::IpAddr("10.0.0.1")));
  owner->isRegisteredNotifieeIs(true);
  owner->isWeakReferenceIs(true);
  status->contextStatusDel(20);
  owner->context = std::exchange(context, nullptr);
  auto const recorder = make<Recorder<IgmpContextStatus>>(owner->context);
  recorder->isWeakReferenceIs(true);
  owner->context->querierIs(Kivu::IpAddr("10.0.0.2"));
  // The new querier is announced, then the old one's end takes the context along, which gives up
  // the new querier in turn.
  EXPECT_THAT(recorder->heard(), ElementsAre("querier", "5", "querier"));
}

TEST(IntfCounter, WrapsAround) {
  auto const counter = igmpContextIntfCounterFactory("Ethernet1");
  auto const recorder = make<Recorder<IgmpContextIntfCounter>>(counter);
  struct {
    uint32_t before;
    uint32_t added;
    uint32_t after;
  } const cases[] = {{0, 0, 0}, {0, 1, 1}, {4294967295, 1, 0}, {10, 4294967295, 9}};
  for (auto const& c : cases) {
    counter->inPktNonIpIs(c.before);
    recorder->heard();
    uint32_t const writes = counter->writeCounter();
    uint32_t const accesses = counter->accessCounter();
    EXPECT_EQ(counter->inPktNonIpInc(c.added), c.after);
    // An increment counts as an access but not as a write, unlike the setters. Adding 0 makes no
    // notice.
    EXPECT_EQ(counter->writeCounter(), writes);
    EXPECT_EQ(counter->accessCounter(), accesses + 1);
    EXPECT_EQ(recorder->heard(), c.added ? Heard{"inPktNonIp"} : Heard{});
  }
}

class WholeCounters : public testing::Test {
 protected:
  WholeCounters() {
    // These two are set and the others stay 0, so a copy into a fresh record changes, and
    // announces, exactly two counters.
    source->inPktTooShortIs(7);
    source->outPktOtherIs(9);
  }

  Ptr<IgmpContextIntfCounter> source = igmpContextIntfCounterFactory("source");
  Ptr<IgmpContextIntfCounter> counter = igmpContextIntfCounterFactory("counter");
  Ptr<Recorder<IgmpContextIntfCounter>> recorder = make<Recorder<IgmpContextIntfCounter>>(counter);
};

TEST_F(WholeCounters, AreCopiedAndSubtracted) {
  uint32_t const accesses = source->accessCounter();
  counter->doCopy(source);
  // The source is read 21 times, while comparing with the target's own values adds nothing to the
  // target's access counter.
  EXPECT_EQ(source->accessCounter(), accesses + 21);
  EXPECT_EQ(counter->accessCounter(), 0u);
  EXPECT_THAT(recorder->heard(), ElementsAre("inPktTooShort", "outPktOther"));
  counter->doCopy(source);
  counter->doCopy(counter);
  EXPECT_THAT(recorder->heard(), IsEmpty());

  counter->inPktTooShortIs(5);
  counter->doSubtract(source);
  // 5 - 7 wraps to 4294967294, and 9 - 9 is 0.
  EXPECT_EQ(counter->inPktTooShort(), 4294967294u);
  EXPECT_EQ(counter->outPktOther(), 0u);
  recorder->heard();
  // With itself as the source each counter ends at 0. One was not 0 before, so one notice comes.
  counter->doSubtract(counter);
  EXPECT_THAT(recorder->heard(), ElementsAre("inPktTooShort"));
  EXPECT_EQ(counter->inPktTooShort(), 0u);
}

TEST_F(WholeCounters, ChangeOnlyWithAnotherRecord) {
  counter->inPktNonIpIs(1);
  recorder->heard();
  for (auto const change : {&IgmpContextIntfCounter::doCopy, &IgmpContextIntfCounter::doSubtract}) {
    try {
      (counter.ptr()->*change)(nullptr);
      ADD_FAILURE() << "there is nothing to read from";
    } catch (Mox::RangeException const& error) {
      EXPECT_EQ(error.message(), "null ValidPtr");
    }
  }
  // The null source is refused before the first counter changes.
  EXPECT_THAT(recorder->heard(), IsEmpty());
}

// Each counter is read when its turn has come.
TEST_F(WholeCounters, FollowWhatHandlersDo) {
  struct Meddler : IgmpContextIntfCounter::Notifiee {
    // inPktTooShort comes first. Its handler raises a counter of the source that has not been
    // copied yet, so 100 arrives instead of 9.
    void onInPktTooShort() override { source->outPktOtherIs(100); }
    Ptr<IgmpContextIntfCounter> source;
  };
  auto const meddler = make<Meddler>();
  meddler->source = source;
  meddler->notifierIs(counter);
  meddler->isRegisteredNotifieeIs(true);
  counter->doCopy(source);
  EXPECT_EQ(counter->outPktOther(), 100u);
}

TEST_F(WholeCounters, AreChangedToTheEnd) {
  for (auto const change : {&IgmpContextIntfCounter::doCopy, &IgmpContextIntfCounter::doSubtract}) {
    // Subtracting from zeros changes the same two counters as copying, since 0 - 7 and 0 - 9 wrap.
    // Both must be done before the record ends.
    EXPECT_THAT(heardByLastHolder(igmpContextIntfCounterFactory("dropped"),
                                  [&](auto& dropped) { (dropped.*change)(source); }),
                ElementsAre("inPktTooShort", "outPktOther", "5"));
  }
}

TEST(LocalMembership, GoesDownWithItsGroup) {
  auto group = make<IgmpGroup>(Kivu::IpAddr("224.1.1.1"));
  Ptr<IgmpIntfStatus> intf = group->intfIs(Kivu::IntfId("Ethernet1"));
  Ptr<IgmpMembership> membership = intf->membershipIs(Kivu::IpAddr("10.0.0.1"));
  Ptr<IgmpSourceMembership> const source = membership->sourceIs(Kivu::IpAddr("10.1.0.1"));
  EXPECT_EQ(membership->state(), membersPresent);
  // The group was made without a parent, so the path begins with an empty part.
  EXPECT_EQ(membership->fullName(), "/intf[Ethernet1]/membership[10.0.0.1]");
  auto const recorder = make<Recorder<IgmpMembership>>(membership);
  recorder->isWeakReferenceIs(true);
  intf = nullptr;
  membership = nullptr;
  // With the other two variables cleared, the group is what keeps interface and membership alive,
  // and its end takes them along. The source survives through the test's own reference.
  group = nullptr;
  EXPECT_THAT(recorder->heard(), ElementsAre("5", "source['10.1.0.1']"));
  EXPECT_EQ(source->parent(), nullptr);
}

TEST(SyncStatus, LosesItsPartsInOrder) {
  auto const status = syncStatusFactory("sync");
  Ptr<SyncVlanStatus> vlan = status->vlanStatusIs(20);
  vlan->negStatusIs(Kivu::IpAddr("224.1.1.1"));
  vlan->querierStatusIs(Kivu::IpAddr("10.0.0.1"));
  vlan->ethGroupIs(Kivu::EthAddr("01:00:5e:01:01:01"));
  // An entry with a plain value, which makes no notice when the VLAN goes.
  vlan->routerIntfIs(Kivu::IntfId("Ethernet1"), true);
  auto const recorder = make<Recorder<SyncVlanStatus>>(vlan);
  recorder->isWeakReferenceIs(true);
  vlan = nullptr;
  status->vlanStatusDelAll();
  EXPECT_THAT(recorder->heard(), ElementsAre("5", "ethGroup['01:00:5e:01:01:01']", "querierStatus",
                                             "negStatus['224.1.1.1']"));
}

// Times that are not known are not equal either.
TEST(ReporterStatus, AnnouncesEveryUnknownTime) {
  auto const reporter = make<ReporterStatus>(Kivu::IpAddr("10.0.0.1"));
  auto const recorder = make<Recorder<ReporterStatus>>(reporter);
  Kivu::IpAddr const source("10.1.0.1");
  for (double const time : {notANumber, notANumber, 0.0, -0.0}) {
    reporter->modeIs({Ombu::Igmp::filterModeExclude, time});
    reporter->srcIs(source, time);
  }
  EXPECT_EQ(recorder->heard().size(), 6u);
  // The sign shows that -0.0 was not stored over 0.0.
  EXPECT_FALSE(std::signbit(reporter->srcDel(source)));
  EXPECT_EQ(reporter->srcDel(source), 0);
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
