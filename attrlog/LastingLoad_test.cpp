// What must hold while the changes go on: a flood of joins and leaves behind a link of any speed.

#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/Fixtures.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;

/** The speed of the link in percent of what the changes need, and the capacity. */
using Conditions = std::tuple<size_t, size_t>;

// Drives a flood of changes against a link whose speed is counted in bytes, not in time. A test
// calls `floodIs` first, to set the round and measure its cost, and then `step` for each round.
class LastingLoad : public LinkTest, public WithParamInterface<Conditions> {
 protected:
  /** `step` makes one round of changes. This measures its bytes, and leaves the link drained. */
  void floodIs(std::function<void()> step) {
    step_ = std::move(step);
    step_();
    // The output must be empty before the round, or older bytes would count as its cost. The
    // tested capacity applies only after the drain.
    bytesPerStep_ = a->output().size();
    drain();
    a->capacityIs(std::get<1>(GetParam()));
  }

  /** Makes one round of changes, and lets the link carry its share. */
  void step() {
    step_();
    credit_ += bytesPerStep_ * std::get<0>(GetParam());
    // A round of 60 bytes at 10 percent earns 600 hundredths, so 6 bytes may go. Of 250
    // hundredths, 2 bytes may go and 50 hundredths stay for the next round. If nothing was carried
    // the credit is dropped, so an idle link saves up no burst.
    while (credit_ >= 100) {
      size_t const bytes = carry(*a, *b, credit_ / 100);
      credit_ = bytes == 0 ? 0 : credit_ - 100 * bytes;
      carried += bytes;
    }
  }

  void reconnectUnderLoad(
      std::initializer_list<std::pair<Ptr<Mox::Entity>, Ptr<Mox::Entity>>> trees) {
    reconnect();
    a->capacityIs(std::get<1>(GetParam()));
    for (auto const& [root, replica] : trees) {
      a->publish(root);
      b->follow(replica);
    }
  }

  /** One group joins and the oldest leaves at each step, after a stall and after a reconnect.
   * `touch` changes a later attribute, and returns what tells whether that has arrived. */
  template <class X>
  void expectBoundedAndAlive(Ptr<X> const& root, Ptr<X> const& replica, size_t factor, auto groupIs,
                             auto countOf, auto touch) {
    uint32_t next = 0;
    while (next < groups) groupIs(++next, true);
    replicate(root, replica);
    floodIs([&] {
      // The join comes first: the first round adds group 2001 and then deletes group 1, which
      // leaves 2000 of the flood's groups.
      groupIs(++next, true);
      groupIs(next - groups, false);
    });
    for (bool const isReconnect : {false, true}) {
      SCOPED_TRACE(isReconnect ? "after a reconnect" : "after a stall");
      if (isReconnect) reconnectUnderLoad({{root, replica}});
      // The stall calls `step_` itself, so nothing is carried for 4000 rounds, in which all 2000
      // groups are replaced twice.
      for (uint32_t n = 0; !isReconnect && n < 2 * groups; ++n) step_();
      auto const hasArrived = touch();
      // At 10 percent, the slowest speed, 60,000 rounds carry the bytes of about 6000, three times
      // what it takes to replace all groups.
      for (uint32_t n = 0; n < 30 * groups; ++n) {
        step();
        ASSERT_LE(countOf(*replica), factor * groups) << "at step " << n;
      }
      // Asked before the drain, which would bring the change over in any case.
      EXPECT_TRUE(hasArrived());
      drain();
      EXPECT_TRUE(stateOf(replica) == stateOf(root));
    }
  }

  static constexpr uint32_t groups = 2000;
  size_t carried = 0;

 private:
  std::function<void()> step_;
  size_t bytesPerStep_ = 0;
  /** In hundredths of a byte. */
  size_t credit_ = 0;
};

// Below 100 percent the changes outrun the link. With a capacity of 1 there is room only while no
// committed record waits.
INSTANTIATE_TEST_SUITE_P(Link, LastingLoad, Combine(Values(10, 50, 200), Values(1, 16 * 1024)));

Kivu::EthAddr ethAddrOf(uint32_t n) {
  Wire const bytes = wire(uint16_t{0x0100}, n);
  return Kivu::EthAddr(make<Mox::NboAttrLog::In>(bytes).ptr(), Mox::StreamBogon());
}

TEST_P(LastingLoad, KeepsTheReplicaOfHashedGroupsSmallAndLetsOtherAttributesThrough) {
  auto const vlan = make<VlanStatus>(10);
  auto const copy = make<VlanStatus>(10);
  expectBoundedAndAlive(
      vlan, copy, 4,
      [&](uint32_t n, bool on) {
        on ? void(vlan->ethGroupIs(ethAddrOf(n))) : void(vlan->ethGroupDel(ethAddrOf(n)));
      },
      [](VlanStatus const& x) { return x.ethGroupMap().count; },
      [&] {
        vlan->useVlanFloodsetIs(!vlan->useVlanFloodset());
        return [&] { return copy->useVlanFloodset() == vlan->useVlanFloodset(); };
      });
}

TEST_P(LastingLoad, KeepsTheReplicaOfAscendingGroupsSmallAndLetsOtherAttributesThrough) {
  auto const status = make<IgmpContextStatus>(nullptr);
  auto const copy = make<IgmpContextStatus>(nullptr);
  // A walk cannot tell from the last key that it will end.
  status->groupListIs(IpAddr("239.255.255.250"), true);
  // The flood's numbers end at 126,001, below the fixed address, which therefore stays the last
  // key. That group is not deleted, so the status rests at 2001 groups.
  expectBoundedAndAlive(
      status, copy, 8,
      [&](uint32_t n, bool on) {
        on ? status->groupListIs(IpAddr(n), true) : void(status->groupListDel(IpAddr(n)));
      },
      [](IgmpContextStatus const& x) { return x.groupListMap().count; },
      [&] {
        status->newIgmpReportInc(1);
        return [&] { return copy->newIgmpReport() == status->newIgmpReport(); };
      });
}

using BusyTree = LastingLoad;

INSTANTIATE_TEST_SUITE_P(Link, BusyTree, Combine(Values(3, 50, 200), Values(1, 16 * 1024)));

TEST_P(BusyTree, IsSyncedWithAnIdleOneWithinThreeTimesTheirBytes) {
  constexpr uint32_t vlans = 1000;
  auto const status = statusFactory("status");
  auto const copy = statusFactory("status");
  uint32_t next = 0;
  // Spreads the groups over the VLANs in turn: 10,000 joins give each of the 1000 VLANs ten
  // groups.
  auto const join = [&] {
    ++next;
    return status->vlanStatusIs(1 + next % vlans)->ethGroupIs(ethAddrOf(next));
  };
  while (next < 10 * vlans) join();
  a->publish(status);
  b->follow(copy);
  Wire const wholeState = take(*a);
  b->receive(wholeState);
  floodIs([&] {
    join();
    // 10,000 is a multiple of 1000, so the group that leaves is in the VLAN that was just joined:
    // when `next` is 10,001, both are in VLAN 2 and group 1 leaves.
    status->vlanStatus(1 + next % vlans)->ethGroupDel(ethAddrOf(next - 10 * vlans));
  });

  reconnectUnderLoad({{status, copy}, {hwConfigFactory("idle"), hwConfigFactory("idle")}});
  while (b->synced.size() < 2 && carried < 3 * wholeState.size()) step();
  EXPECT_THAT(b->synced, SizeIs(2));
}

TEST_P(BusyTree, IsSyncedAlthoughAStatusRefersToAConfigurationThatIsReplacedAgainAndAgain) {
  auto const config = igmpProtocolConfigFactory("igmp");
  auto const status = igmpProtocolStatusFactory("igmp");
  auto const configCopy = igmpProtocolConfigFactory("igmp");
  auto const statusCopy = igmpProtocolStatusFactory("igmp");
  for (uint16_t vlan = 1; vlan <= 100; ++vlan)
    status->contextStatusIs(config->contextConfigIs(vlan));
  a->publish(config);
  a->publish(status);
  Wire const wholeState = take(*a);
  b->receive(wholeState);
  // The status goes before the configuration it refers to, and the new pair is made in the
  // opposite order, so the status has a configuration to refer to throughout.
  floodIs([&] {
    status->contextStatusDel(1);
    config->contextConfigDel(1);
    status->contextStatusIs(config->contextConfigIs(1));
  });

  reconnectUnderLoad({{config, configCopy}, {status, statusCopy}});
  while (b->synced.size() < 2 && carried < 3 * wholeState.size()) step();
  EXPECT_THAT(b->synced, SizeIs(2));
  // The roots can be synced while changes of the flood still wait, so the states are compared only
  // after a drain.
  drain();
  EXPECT_TRUE(stateOf(statusCopy) == stateOf(status));
  config->contextConfigDelAll();
  configCopy->contextConfigDelAll();
}

using Busy = LinkTest;

TEST_F(Busy, ANewRootDoesNotQueueBehindRestlessEntities) {
  auto const config = configFactory("snooping");
  replicate(config, configFactory("snooping"));
  for (uint16_t vlan = 1; vlan <= 1000; ++vlan) config->vlanConfigIs(vlan);
  stall(*a);
  for (uint16_t vlan = 1; vlan <= 1000; ++vlan) config->vlanConfig(vlan)->maxGroupsIs(5);
  a->publish(hwConfigFactory("idle"));
  deliver(*a, *b, 30);
  // One is the root replicated at the start. The other is the new one, which must get through
  // although 1000 changed entities were waiting before it.
  EXPECT_THAT(b->synced, SizeIs(2));
}

TEST_F(Busy, WalksThatEndInTimeKeepToTheRoom) {
  auto const status = make<IgmpContextStatus>(nullptr);
  replicate(status, make<IgmpContextStatus>(nullptr));
  stall(*a);
  for (int round = 0; round < 3000; ++round) {
    // The same 50 keys are notified in each round without being added, so what waits must not grow
    // with the rounds.
    for (uint32_t n = 1; n <= 50; ++n) status->groupListNotify(IpAddr(n));
    ASSERT_THAT(deliver(*a, *b, 1), SizeIs(Le(1))) << round;
  }
}

TEST_F(Busy, AscendingKeysThatKeepPaceWithTheirWalkHoldUpNoOtherAttribute) {
  auto const status = make<IgmpContextStatus>(nullptr);
  auto const copy = make<IgmpContextStatus>(nullptr);
  replicate(status, copy);
  stall(*a);
  uint32_t next = 0;
  auto const comeAndGo = [&] {
    status->groupListIs(IpAddr(++next), true);
    status->groupListDel(IpAddr(next));
  };
  while (next < 10) comeAndGo();
  // The counter changes when ten keys have already come and gone. From then on each delivery is
  // matched by one new, higher key.
  status->newIgmpReportInc(1);
  for (int step = 0; step < 3000; ++step) {
    deliver(*a, *b, 1);
    comeAndGo();
  }
  EXPECT_EQ(copy->newIgmpReport(), 1u);
}

TEST_F(Busy, ACollectionThatFillsAllRoomAtEachTurnSharesTheLinkWithANewTree) {
  auto const busy = make<ReporterStatus>(IpAddr(1));
  auto const config = configFactory("snooping");
  for (uint32_t vlan = 1; vlan <= 500; ++vlan) {
    for (uint32_t n = 0; n < 4; ++n) config->vlanConfigIs(vlan)->ipGroupIs(IpAddr(n));
  }
  Link const idle;
  idle.a->publish(config);
  size_t const wholeState = take(*idle.a).size();

  a->capacityIs(4096);
  a->publish(busy);
  drain();
  a->publish(config);
  size_t carried = 0;
  for (int round = 1; b->synced.size() < 2 && carried < 3 * wholeState; ++round) {
    // The round is the value, so all 1000 entries change in each round.
    for (uint32_t n = 0; n < 1000; ++n) busy->srcIs(IpAddr(n), round);
    carried += carry(*a, *b);
  }
  // With an even share, the busy collection sends about as many bytes as the configuration while
  // that is being synced, hence twice its size, give or take a tenth.
  EXPECT_THAT(carried, AllOf(Gt(1.8 * wholeState), Lt(2.2 * wholeState)));
}

}  // namespace
