// References between replicated entities, and the roots that they bring along.

#include "IgmpQuerier.h"
#include "IgmpSnoopingStatus.h"
#include "ProxyTypes.h"
#include "attrlog/testing/Fixtures.h"
#include "framework/attributes/WeakPtr.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Mox::make;
using Mox::Ptr;
using Mox::WeakPtr;

/** A status for VLANs 10 and 20 with its configuration, and empty replicas of both. The parameter
 *  is the capacity. */
class StatusTest : public LinkTest, public WithParamInterface<size_t> {
 protected:
  // The capacity is set before a test publishes anything. Robustness 3 and 4 give the two contexts
  // different states, so a copy that mixes them up is not equal.
  StatusTest() {
    a->capacityIs(GetParam());
    b->capacityIs(GetParam());
    contextIs(10, 3);
    contextIs(20, 4);
  }
  // The ends are let go before the contexts are deleted, so that these deletions are no longer
  // their business.
  ~StatusTest() override {
    a = b = nullptr;
    config->contextConfigDelAll();
    configCopy->contextConfigDelAll();
  }

  // The status holds a reference to the context itself, not to its VLAN number. If the
  // configuration later replaces the context, the status stays with the old one until this is
  // called again.
  void contextIs(uint16_t vlan, uint32_t robustness) {
    Ptr<IgmpContextConfig> const context = config->contextConfigIs(vlan);
    context->robustnessIs(robustness);
    status->contextStatusIs(context)->confidentIs(true);
  }

  // Afterwards each end has six adapters: the two roots, and a configuration and a status for each
  // of the two VLANs. Tests that remove VLAN 10 from both trees expect the four that remain.
  void replicateBoth() {
    replicate(config, configCopy);
    replicate(status, statusCopy);
  }

  /** `b` publishes the configuration, and `a` a status that does not refer to VLAN 10 yet. */
  void replicateWithoutStatusOfVlan10() {
    // `config` is the replica here and `configCopy` the original. The status of VLAN 20 stays, and
    // refers to a context of the replica.
    status->contextStatusDel(10);
    configCopy->contextConfigIs(10);
    configCopy->contextConfigIs(20);
    a->follow(config);
    b->publish(configCopy);
    replicate(status, statusCopy);
  }

  /** The status has arrived, and its timers follow a change of the writer's configuration. */
  void expectStatusFollows() {
    // The writer needs a status for both VLANs, because the loop below uses them without a check.
    drain();
    EXPECT_EQ(stateOf(statusCopy), stateOf(status));
    for (uint16_t const vlan : {10, 20}) {
      Ptr<IgmpContextStatus> const context = status->contextStatus(vlan);
      // The configuration is reached through the status, because `config` may have deleted or
      // replaced it. Equal states alone would not show that the copy refers to an entity that
      // still receives changes; the derived interval does.
      context->config()->queryIntervalIs(context->config()->queryInterval() + 1);
      drain();
      ASSERT_TRUE(statusCopy->contextStatus(vlan));
      EXPECT_EQ(statusCopy->contextStatus(vlan)->groupMembershipInterval(),
                context->groupMembershipInterval());
    }
    // A difference would mean that one end still keeps an entity which the other has let go.
    EXPECT_EQ(a->demuxer()->adapters(), b->demuxer()->adapters());
  }

  // Compares identity, not state. The result is false if the status refers to an orphan, or to a
  // context that has left `configCopy`. The copy must have a status for the VLAN.
  bool refersToReplica(uint16_t vlan) const {
    return statusCopy->contextStatus(vlan)->config() == configCopy->contextConfig(vlan);
  }

  Ptr<IgmpProtocolConfig> const config = igmpProtocolConfigFactory("igmp");
  Ptr<IgmpProtocolConfig> const configCopy = igmpProtocolConfigFactory("igmp");
  Ptr<IgmpProtocolStatus> const status = igmpProtocolStatusFactory("igmp");
  Ptr<IgmpProtocolStatus> const statusCopy = igmpProtocolStatusFactory("igmp");
};

// With hardly any room, an announcement may have to wait for a later flush, while ample room lets
// it be written at once. Both paths must lead to the same result.
INSTANTIATE_TEST_SUITE_P(Capacity, StatusTest, Values(1, 256 * 1024), PrintToStringParamName());

TEST_P(StatusTest, ArrivesBeforeAfterAndWithoutItsConfiguration) {
  // In the last order the host does not publish the configuration, so only the references of the
  // status bring it along.
  std::vector<Ptr<Mox::Entity>> const orders[] = {{status, config}, {config, status}, {status}};
  for (auto const& roots : orders) {
    reconnect();
    // Otherwise the contexts from the previous round could pass for ones that have just arrived.
    statusCopy->contextStatusDelAll();
    a->capacityIs(GetParam());
    b->follow(statusCopy);
    if (roots.size() == 2) b->follow(configCopy);
    for (auto const& root : roots) a->publish(root);
    expectStatusFollows();
    EXPECT_EQ(refersToReplica(10), roots.size() == 2);
    // With both roots followed this is 2 - 2 = 0. With the status alone it is 2 - 1 = 1, the
    // configuration that `b` does not follow.
    EXPECT_THAT(b->orphans, SizeIs(2 - roots.size()));
    // A root that was published because of a reference is reported as synced like one that the
    // host has published, so the count is 2 in each round.
    EXPECT_THAT(b->synced, SizeIs(2));
    // The follower has taken everything in without writing a record of its own.
    EXPECT_EQ(b->out()->records(), 0u);
  }
}

TEST_P(StatusTest, GoesOnInTheFlushThatSendsWhatItWaitsFor) {
  // One output has to hold both trees, since `b` receives just once. The status is published
  // first, so its references come before the host has published their targets.
  a->capacityIs(1 << 20);
  a->publish(status);
  a->publish(config);
  b->receive(a->output());
  EXPECT_THAT(b->synced, SizeIs(2));
}

TEST_P(StatusTest, KeepsItsIdentityOverAReconnectOnlyIfItsConfigurationIsFollowed) {
  replicateBoth();
  Ptr<IgmpContextStatus> const before = statusCopy->contextStatus(10);
  reconnect();
  // The status brings the configuration along, and `b` matches it with this replica by its
  // constructor arguments. The contexts are then the same entities as before, so the status that
  // was made from one of them can stay.
  b->follow(configCopy);
  replicate(status, statusCopy);
  EXPECT_EQ(statusCopy->contextStatus(10), before);
  reconnect();
  replicate(status, statusCopy);
  // This time the configuration arrives as an orphan with other contexts. A constructor argument
  // cannot change, so the status has to be made anew. `before` still holds the old one, so its
  // address cannot have been reused.
  EXPECT_NE(statusCopy->contextStatus(10), before);
  expectStatusFollows();
}

// A status that was made from null has no context to take a VLAN from, and its copy is found under
// key 1. The loop in expectStatusFollows skips that key, but its comparison of the states covers
// it.
TEST_P(StatusTest, WithoutAConfigurationStandsUnderVlan1) {
  status->contextStatusIs(nullptr)->confidentIs(true);
  replicateBoth();
  ASSERT_TRUE(statusCopy->contextStatus(1));
  expectStatusFollows();
  status->contextStatusDel(1);
  expectStatusFollows();
}

TEST_P(StatusTest, ArrivesWithAConfigurationThatWasDeletedOrReplacedWithoutRoom) {
  replicate(config, configCopy);
  // The stall keeps the status from being written until both contexts have left `config`. The
  // status still refers to them, so they have to travel apart from their former owner.
  stall(*a);
  a->publish(status);
  b->follow(statusCopy);
  config->contextConfigDel(10);
  config->contextConfigDel(20);
  config->contextConfigIs(20)->robustnessIs(9);
  expectStatusFollows();
  EXPECT_EQ(stateOf(configCopy), stateOf(config));
  // `configCopy` has the new context with robustness 9, while the status still refers to the old
  // one with robustness 4.
  EXPECT_FALSE(refersToReplica(20));
}

// The weak pointers show when the context really dies at each end, without keeping it alive
// themselves.
TEST_P(StatusTest, KeepsADeletedConfigurationOnTheConnectionUntilItDies) {
  replicateBoth();
  WeakPtr<IgmpContextConfig> const atA(config->contextConfig(10).ptr());
  WeakPtr<IgmpContextConfig> const atB(configCopy->contextConfig(10).ptr());
  config->contextConfigDel(10);
  expectStatusFollows();
  EXPECT_FALSE(configCopy->contextConfig(10));

  // This drops the last reference to the deleted context, so it must die at both ends and leave
  // four adapters.
  status->contextStatusDel(10);
  drain();
  EXPECT_FALSE(atA.ptr() || atB.ptr());
  EXPECT_EQ(a->demuxer()->adapters(), 4u);
  EXPECT_EQ(b->demuxer()->adapters(), 4u);
}

TEST_P(StatusTest, IsReplacedWithItsConfigurationAlthoughTheWithdrawalComesFirst) {
  replicateBoth();
  stall(*a);
  // The status goes first, so nothing refers to the old context when the configuration deletes it.
  // Its withdrawal is then written ahead of the new entities that contextIs makes under the same
  // VLAN.
  status->contextStatusDel(10);
  config->contextConfigDel(10);
  contextIs(10, 9);
  EXPECT_THAT(deliver(*a, *b).at(0), StartsWith("withdraw"));
  expectStatusFollows();
  EXPECT_TRUE(refersToReplica(10));
  EXPECT_EQ(b->demuxer()->adapters(), 6u);
}

TEST_P(StatusTest, FollowsAConfigurationThatIsWithdrawnAndPublishedAgain) {
  replicateBoth();
  // The status still refers to both contexts, so they must go on receiving changes although their
  // owner has left the connection.
  a->withdraw(config);
  expectStatusFollows();
  // Of the two contexts only that of VLAN 10 is still a child when the configuration is published
  // again, which is why just one withdrawal is expected below.
  config->contextConfigDel(20);
  a->publish(config);
  // The context that stayed on the connection ends under its old id before it is a child again.
  EXPECT_THAT(deliver(*a, *b), Contains(StartsWith("withdraw")).Times(1));
  expectStatusFollows();
  EXPECT_TRUE(refersToReplica(10));
  EXPECT_EQ(stateOf(configCopy), stateOf(config));
  EXPECT_EQ(b->out()->records(), 0u);

  // The copy of the collection has marked this one before it deleted it.
  statusCopy->contextStatus(20)->config()->flushNonceIs(7);
  drain();
  // The context of VLAN 20 is in neither configuration any more, yet a write at the follower still
  // finds its way back through it.
  EXPECT_EQ(status->contextStatus(20)->config()->flushNonce(), 7u);
}

TEST_P(StatusTest, IsMadeAnewIfItIsAnnouncedRightAfterItsConfigurationWasWithdrawn) {
  // The status still refers to the deleted context, which therefore comes onto the connection as a
  // root of its own and can be withdrawn alone.
  Ptr<IgmpContextConfig> const context = config->contextConfigDel(10);
  replicateBoth();
  a->withdraw(context);
  // The notification makes the entry due by itself, besides the repair of its reference. The peer
  // must not keep the child that was made from the withdrawn context.
  status->contextStatusNotify(10);
  expectStatusFollows();
}

TEST_P(StatusTest, IsAnnouncedAgainAsARootIfItsConfigurationIsWithdrawn) {
  Ptr<IgmpContextConfig> const context = config->contextConfigDel(10);
  // Taken out of its collection, the status has no parent and can be published as a root. Its
  // constructor argument is the deleted context, so withdrawing that makes `a` announce the root
  // again.
  Ptr<IgmpContextStatus> const root = status->contextStatusDel(10);
  a->publish(root);
  drain();
  a->withdraw(context);
  // The change comes after the withdrawal, so it arrives only if the new copy refers to a context
  // that is on the connection again.
  context->robustnessIs(7);
  drain();
  EXPECT_EQ(stateOf(copyOf(*root, *a, *b)), stateOf(root));
}

TEST_P(StatusTest, ComesBackWithItsConfigurationIfItHasCrossedTheFollowersWithdrawal) {
  status->contextStatusDel(10);
  replicateBoth();
  for (bool const isDeleted : {false, true}) {
    SCOPED_TRACE(isDeleted ? "the context is deleted too" : "the context stays");
    status->contextStatusDel(10);
    drain();
    config->contextConfigDel(10);
    // The context is new in each round and known to `b` before the status refers to it. What
    // crosses the withdrawal is therefore the reference, not the arrival of the context.
    Ptr<IgmpContextConfig> const context = config->contextConfigIs(10);
    drain();

    status->contextStatusIs(context)->confidentIs(true);
    if (isDeleted) config->contextConfigDel(10);
    b->withdraw(configCopy);
    drain();
    EXPECT_THAT(traces(), HasSubstr("a reference names no entity"));
    // `a` does not bring the configuration back by itself, because the host of `b` has chosen to
    // let it go. The reference waits until the publish below.
    EXPECT_THAT(b->orphans, IsEmpty());

    b->follow(configCopy);
    a->publish(config);
    expectStatusFollows();
    // A context that was deleted in the meantime arrives beside the configuration, so the status
    // cannot refer to a child of the replica.
    EXPECT_EQ(refersToReplica(10), !isDeleted);
    EXPECT_EQ(stateOf(configCopy), stateOf(config));
  }
}

/** The usual division of work: `b` configures, and `a` publishes a status that refers to its
 *  replica of the configuration. */
using StatusBack = StatusTest;

// The alias gives GoogleTest a second suite name, and a suite needs an instantiation under its own
// name to get its parameters.
INSTANTIATE_TEST_SUITE_P(Capacity, StatusBack, Values(1, 256 * 1024), PrintToStringParamName());

TEST_P(StatusBack, WaitsForAConfigurationThatIsFollowedAndHoldsUpNothingElse) {
  auto const other = filledConfig();
  auto const otherCopy = configFactory("snooping");
  // `b` has not published the configuration yet, so its contexts have no ids. Because the replica
  // is followed, the status waits for them instead of publishing the replica back to `b`.
  a->follow(config);
  replicate(status, statusCopy);
  replicate(other, otherCopy);
  EXPECT_EQ(stateOf(otherCopy), stateOf(other));
  EXPECT_EQ(statusCopy->contextStatusMap().count, 0u);
  // The other configuration has arrived whole, but no root is called synced while the status still
  // waits.
  EXPECT_THAT(b->synced, IsEmpty());

  configCopy->contextConfigIs(10);
  configCopy->contextConfigIs(20);
  b->publish(configCopy);
  expectStatusFollows();
  EXPECT_TRUE(refersToReplica(10));
  EXPECT_THAT(b->synced, SizeIs(2));
}

TEST_P(StatusBack, DoesNotAnnounceAContextThatItsReplicaHasKeptFromAnEarlierConnection) {
  a->follow(config);
  b->publish(configCopy);
  // Only the announcement arrives, and then the replica owes a change of its own.
  a->receive(split(take(*b)).at(0).bytes);
  stall(*a);
  config->contextConfigIs(30);
  // The bound replica owes the new context, so it can be announced out of turn when an id is asked
  // for. Context 10 was there before the connection and is not owed, so the request for its id
  // throws.
  EXPECT_TRUE(config->contextConfig(30)->entityId(a->out()));
  EXPECT_THROW(config->contextConfig(10)->entityId(a->out()), Mox::EntityIdUnavailableException);
}

TEST_P(StatusBack, IsNotOverwrittenWhenItsConfigurationIsPublishedAgain) {
  configCopy->contextConfigIs(10);
  configCopy->contextConfigIs(20);
  a->follow(config);
  b->publish(configCopy);
  replicate(status, statusCopy);
  auto const recorder = recorderOf(status->contextStatus(10));

  b->withdraw(configCopy);
  b->publish(configCopy);
  // Has `b` write its records now, before the status changes at `a`. The bytes stay in the output,
  // because only outputDel removes them.
  b->output();
  status->contextStatus(10)->lastQueryRobustnessIs(5);
  expectStatusFollows();
  // The recorder hears the change made above and nothing else, so the repaired references have not
  // led `b` to write old values back.
  EXPECT_THAT(recorder->heard(), ElementsAre("lastQueryRobustness"));
  EXPECT_TRUE(refersToReplica(10));
}

// The fault that this looks for needs an allocator that gives an address again at once.
TEST_P(StatusBack, OfANewVlanIsNotTakenForThatOfOneThatHasDied) {
  status->contextStatusDelAll();
  configCopy->contextConfigIs(100);
  a->follow(config);
  b->publish(configCopy);
  replicate(status, statusCopy);
  // Stands for an agent that keeps one status for each context of the replica, and drops the
  // status when the context has gone.
  auto const agent = listenTo(config, [&](auto) {
    for (uint16_t vlan = 100; vlan <= 110; ++vlan) {
      Ptr<IgmpContextConfig> const context = config->contextConfig(vlan);
      // The two calls return different types, so both are cast to void for the conditional
      // operator.
      context ? void(status->contextStatusIs(context)) : void(status->contextStatusDel(vlan));
    }
  });
  // The agent was attached after context 100 had arrived and has heard nothing of it, so the first
  // status is made by hand.
  status->contextStatusIs(config->contextConfig(100));
  drain();
  auto const recorder = recorderOf(statusCopy);
  // In the first round 100 is deleted and 101 takes its place. The deletion goes to `a` and its
  // consequences come back before 101 is made, so the old context is dead by then and its memory
  // is free.
  for (uint16_t vlan = 101; vlan <= 110; ++vlan) {
    configCopy->contextConfigDel(vlan - 1);
    deliver(*b, *a);
    deliver(*a, *b);
    // The withdrawal of the old context and the new one arrive together.
    configCopy->contextConfigIs(vlan);
    drain();
    EXPECT_THAT(recorder->heard(),
                ElementsAre(HasSubstr(std::to_string(vlan - 1)), HasSubstr(std::to_string(vlan))));
  }
}

TEST_P(StatusBack, ArrivesAndLeavesNothingIfItCrossesTheDeletionOfItsConfiguration) {
  replicateWithoutStatusOfVlan10();
  WeakPtr<IgmpContextConfig> const context(config->contextConfig(10).ptr());

  status->contextStatusIs(context.ptr())->confidentIs(true);
  // The reference to context 10 and the deletion of that context are both under way when the ends
  // next exchange records. `b` refuses the reference, and `a` then brings its own context back as
  // a root.
  configCopy->contextConfigDel(10);
  expectStatusFollows();
  EXPECT_THAT(traces(), HasSubstr("a reference names no entity"));

  status->contextStatusDel(10);
  drain();
  // With the status gone nothing holds the context, so the repair has left no reference behind.
  EXPECT_FALSE(context.ptr());
  EXPECT_EQ(a->demuxer()->adapters(), 4u);
  EXPECT_EQ(b->demuxer()->adapters(), 4u);
}

TEST_P(StatusBack, ArrivesIfItsDeletedConfigurationCrossesTheWithdrawalOfTheOwner) {
  replicateWithoutStatusOfVlan10();
  Ptr<IgmpContextConfig> const deleted = config->contextConfig(10);
  configCopy->contextConfigDel(10);
  // Both ends have dropped the context from the configuration before the status refers to it. It
  // has no parent then, so the reference publishes it as a root, and that crosses the withdrawal
  // of its former owner.
  drain();

  status->contextStatusIs(deleted)->confidentIs(true);
  b->withdraw(configCopy);
  b->publish(configCopy);
  expectStatusFollows();
  EXPECT_THAT(traces(), HasSubstr("a reference names no entity"));
}

/** A collection of references under id 4, and its replica. */
class References : public LinkTest {
 protected:
  using Collection = Igmp::Snooping::Proxy::OmbuQuerierConfigColl;
  using Querier = Ombu::Igmp::QuerierConfig;

  References() { replicate(collection, copy); }

  Ptr<Collection> const collection = make<Collection>("all");
  Ptr<Collection> const copy = make<Collection>("all");
};

TEST_F(References, PublishTheirTargetUntilItDiesUnlessTheHostPublishesItToo) {
  for (uint16_t const vlan : {10, 20}) collection->querierConfigIs(vlan, make<Querier>("q"));
  // VLANs 10 and 30 share one querier, so it must stay on the connection until both entries are
  // gone.
  collection->querierConfigIs(30, collection->querierConfig(10));
  a->publish(collection->querierConfig(20));
  drain();
  EXPECT_THAT(b->orphans, ElementsAre(copy->querierConfig(10), copy->querierConfig(20)));
  EXPECT_EQ(copy->querierConfig(30), copy->querierConfig(10));

  collection->querierConfigIs(10, nullptr);
  collection->querierConfigDel(20);
  collection->querierConfigDel(30);
  // Three entries of entity 4 are deleted, but only one querier is withdrawn. The one from VLAN 20
  // stays, because the host has published it, and with the collection it makes two adapters.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 -258", "4 -258", "4 -258", "withdraw 8"));
  EXPECT_EQ(copy->querierConfigMap().count, 0u);
  EXPECT_EQ(b->demuxer()->adapters(), 2u);
}

TEST_F(References, PublishTheTopmostAncestorAndOutliveIt) {
  Ptr<Igmp::QuerierConfigDir> dir = Igmp::querierConfigDirFactory("queriers");
  // The reference names a grandchild, but the whole directory is published, so that the copy has
  // its parents too.
  collection->querierConfigIs(10, dir->querierConfigIs("v10")->ombuQuerierConfigIs("q"));
  drain();
  ASSERT_THAT(b->orphans, SizeIs(1));
  EXPECT_EQ(stateOf(b->orphans[0]), stateOf(dir));
  EXPECT_EQ(copy->querierConfig(10)->parent()->parent(), b->orphans[0]);

  dir = nullptr;
  collection->querierConfigIs(20, collection->querierConfig(10));
  // The directory is withdrawn, but the querier outlives it through the collection and keeps its
  // id. The new entry can therefore name it without another announcement.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("withdraw 8", "4 258"));
  EXPECT_EQ(copy->querierConfig(20), copy->querierConfig(10));
  collection->querierConfigDelAll();
  drain();
  EXPECT_EQ(a->demuxer()->adapters() + b->demuxer()->adapters(), 2u);
}

TEST_F(References, DoNotPublishAnAncestorThatIsDying) {
  Ptr<Igmp::QuerierConfig> parent = Igmp::querierConfigFactory("v10");
  Ptr<Querier> const child = parent->ombuQuerierConfigIs("q");
  // The listener adds the reference while the parent is being destroyed. The parent is then still
  // the topmost ancestor, but publishing it would bring over an entity that is about to end.
  auto const heir = listenTo(parent, [&](auto) { collection->querierConfigIs(10, child); });
  // A strong listener would keep the parent alive, and the assignment below would not destroy it.
  heir->isWeakReferenceIs(true);
  parent = nullptr;
  drain();
  EXPECT_THAT(b->orphans, ElementsAre(copy->querierConfig(10)));
  EXPECT_EQ(b->demuxer()->adapters(), 2u);
}

TEST_F(References, DoNotBringBackAnOrphanThatThePeerHasLetGo) {
  collection->querierConfigIs(10, make<Querier>("q"));
  drain();
  b->withdraw(b->orphans.at(0));
  // `a` has given the querier id 8, which the other end writes as 10.
  EXPECT_THAT(deliver(*b, *a), ElementsAre("withdraw 10"));
  EXPECT_THAT(a->output(), IsEmpty());

  WeakPtr<Querier> const querier(collection->querierConfig(10).ptr());
  collection->querierConfigDel(10);
  // The note that this reference has to wait is weak, so it does not keep the querier alive.
  EXPECT_FALSE(querier.ptr());
}

TEST_F(References, ThatCrossTheFollowersWithdrawalWaitUntilTheirTargetIsPublishedAgain) {
  auto const querier = make<Querier>("q");
  auto const replica = make<Querier>("q");
  replicate(querier, replica);
  collection->querierConfigIs(10, querier);
  b->withdraw(replica);
  drain();
  EXPECT_THAT(traces(), HasSubstr("names no entity"));
  // Gives the connection other work to do, and the flushes for it must not send the waiting
  // reference either.
  replicate(hwConfigFactory("other"), hwConfigFactory("other"));
  EXPECT_THAT(b->orphans, IsEmpty());

  replicate(querier, replica);
  EXPECT_EQ(copy->querierConfig(10), replica);
  // One notifiee is left on the querier, so the first publication has left none behind.
  EXPECT_EQ(querier->moxNotifiees().count, 1u);
}

TEST_F(References, ThatCrossTheFollowersWithdrawalArriveIfTheirTargetLeavesTheWithdrawnTree) {
  auto const dir = Igmp::querierConfigDirFactory("queriers");
  auto const replica = Igmp::querierConfigDirFactory("queriers");
  for (auto const* name : {"early", "late"}) dir->querierConfigIs(name)->ombuQuerierConfigIs("q");
  replicate(dir, replica);
  collection->querierConfigIs(10, dir->querierConfig("early")->ombuQuerierConfig());
  collection->querierConfigIs(20, dir->querierConfig("late")->ombuQuerierConfig());
  // The querier of `early` leaves the tree but lives on through the collection, so the withdrawal
  // of the tree does not hold it back. That of `late` is still in the tree and has to wait.
  dir->querierConfigDel("early");
  b->withdraw(replica);
  drain();
  EXPECT_THAT(traces(), HasSubstr("names no entity"));
  EXPECT_TRUE(copy->querierConfig(10));

  dir->querierConfigDel("late");
  b->follow(replica);
  // Here the host publishes through an adapter that it has made itself, which must end the wait
  // just as `a->publish` does. The querier of `late` has left the tree by now.
  dir->moxNboAttrLogSaIs(0, 1, a->out(), nullptr)->doSerializeOrphan();
  drain();
  EXPECT_EQ(stateOf(copy), stateOf(collection));
}

TEST_F(References, ComeToRestWithAHostThatWithdrawsEveryOrphan) {
  struct Refusing : End {
    using End::End;
    // Each orphan is withdrawn as soon as it arrives, so sending one again for the same reference
    // would never come to an end.
    void onOrphan(Ptr<Mox::Entity> const& entity) override { withdraw(entity); }
  };
  auto const dir = Igmp::querierConfigDirFactory("queriers");
  for (uint16_t const vlan : {10, 20}) {
    auto const parent = dir->querierConfigIs(Mox::format("v%d", vlan));
    collection->querierConfigIs(vlan, parent->ombuQuerierConfigIs("q"));
  }
  collection->querierConfigIs(30, make<Querier>("q"));
  reconnect();
  b = make<Refusing>("a");
  a->publish(collection);
  b->follow(copy);
  // A fixed number of rounds keeps the test finite even if the ends went on answering each other.
  for (int round = 0; round < 3; ++round) {
    deliver(*a, *b);
    deliver(*b, *a);
  }
  EXPECT_THAT(a->output(), IsEmpty());
  EXPECT_EQ(a->demuxer()->adapters() + b->demuxer()->adapters(), 2u);
  EXPECT_THAT(traces(), HasSubstr("names no entity"));
}

TEST_F(References, AreNullOnlyAs0) {
  collection->querierConfigIs(10, make<Querier>("q"));
  drain();
  // Builds an entry for VLAN 10 of the collection that refers to the given id.
  auto const entry = [](uint32_t id) {
    return record(4, 258, wire(uint16_t{10}, referenceItem(id)));
  };
  EXPECT_THAT(refusalOf(entry(100)), HasSubstr("names no entity"));
  EXPECT_THAT(refusalOf(entry(102)), HasSubstr("names no entity"));
  // Id 4 is in use, but it belongs to the collection itself, which is no querier.
  EXPECT_THAT(refusalOf(entry(4)), HasSubstr("Entity is the wrong type"));
  EXPECT_TRUE(copy->querierConfig(10));
  b->receive(entry(0));
  EXPECT_EQ(copy->querierConfigMap().count, 0u);
  // Ids 100 and 102 were never given, so they cannot have crossed a withdrawal and get no answer.
  // An id that had ended would get one.
  EXPECT_THAT(b->output(), IsEmpty());
}

TEST_F(References, LoseNoDeletionWhenACopyStopsWithItsKeysAtTheirLimit) {
  auto const awaited = make<Querier>("awaited");
  auto const known = make<Querier>("known");
  for (uint16_t vlan = 1; vlan <= 4; ++vlan) collection->querierConfigIs(vlan, known);
  // Where the copy stops depends on the order in which the map is walked, so the order is read
  // from the map instead of assumed.
  std::vector<Bridging::VlanId> order;
  for (Collection::QuerierConfigMap::IteratorConst it(collection->querierConfigMap()); it.entry;
       it.advance()) {
    order.push_back(it.entry->key);
  }
  // The last entry gets the querier that `a` will follow and `b` has not published, so the copy
  // has to stop there.
  collection->querierConfigIs(order.back(), awaited);
  reconnect();
  copy->querierConfigDelAll();
  a->publish(known);
  a->follow(awaited);
  drain();
  // With so little room the entries go out bit by bit, and the test can step in once the first has
  // arrived and the rest have not.
  a->capacityIs(1);
  a->publish(collection);
  b->follow(copy);
  while (!copy->querierConfig(order.front())) deliver(*a, *b, 1);

  // With three entries these are 1,026 keys. The one at which the copy will stop is the last straw.
  collection->querierConfigDel(order.front());
  for (uint16_t vlan = 100; vlan < 100 + 1025; ++vlan) {
    collection->querierConfigIs(vlan, known);
    collection->querierConfigDel(vlan);
  }
  drain();
  // The awaited querier gets its id only now, so the copy can go on. The deletion of the first
  // entry must still arrive, although so many other keys were added and deleted after it.
  b->publish(make<Querier>("awaited"));
  drain();
  EXPECT_EQ(stateOf(copy), stateOf(collection));
}

}  // namespace
