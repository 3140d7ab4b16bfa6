// The life of a stream adapter, and the operations that a connection itself never calls.

#include "attrlog/MsgChannel.h"
#include "attrlog/testing/Fixtures.h"
#include "framework/attributes/WeakPtr.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;
using Mox::StreamAdapter;
using Mox::WeakPtr;
using Mox::MsgChannel::Mode;
using Writers = Mox::Connection::Writers;

// The expected strings give the entity's id and then the attribute's id, with a minus for a
// deletion: "4 -266" deletes a vlanConfig of entity 4. The same root is 4 in records that go from
// a to b and 6 in records that go from b to a.
class Adapter : public ConfigTest {
 protected:
  // Both pointers are taken once, when the fixture is built, and keep naming these adapters after
  // a test remounts or reconnects.
  Ptr<StreamAdapter> const writer = config->moxNboAttrLogSa(a->out());
  Ptr<StreamAdapter> const reader = replica->moxNboAttrLogSa(b->out());
};

// A child that is deleted takes the adapters below it off the stream, even while someone still
// holds the grandchild. The groups kept at both ends show this, since changing them afterwards
// writes nothing.
TEST_F(Adapter, LeavesWithItsChildAndThatChildsSubtreeOnBothEnds) {
  IpAddr const address("224.1.1.1");
  Ptr<IpGroup> const kept = config->vlanConfigIs(10)->ipGroupIs(address);
  config->globalQuerierConfigIs();
  drain();
  WeakPtr<VlanConfig> const atA(config->vlanConfig(10).ptr());
  WeakPtr<VlanConfig> const atB(replica->vlanConfig(10).ptr());
  Ptr<VlanConfig> vlan = atA.ptr();
  Ptr<IpGroup> const keptCopy = atB.ptr()->ipGroup(address);

  // What the child owes goes with it.
  stall(*a);
  // This change waits behind the stalled output, and the deletion below cancels it, so no record
  // for the child appears among the delivered ones.
  vlan->maxGroupsIs(5);
  config->vlanConfigDel(10);
  config->globalQuerierConfigDel();
  kept->intfIs(IntfId("Ethernet1"), true);
  // The records come out as 263 before 266, although vlan 10 was deleted before the querier.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 -263", "4 -266"));
  keptCopy->intfIs(IntfId("Ethernet1"), true);
  EXPECT_THAT(b->output(), IsEmpty());
  // This drops the last strong reference at a. Had an adapter or a kept group still held its vlan,
  // one of the weak pointers would remain set.
  vlan = nullptr;
  EXPECT_FALSE(atA.ptr() || atB.ptr());
  // The one adapter left at either end belongs to the root.
  EXPECT_EQ(a->demuxer()->adapters(), 1u);
  EXPECT_EQ(b->demuxer()->adapters(), 1u);
}

// A weak adapter does not keep its entity alive. When the entity goes, the adapter writes the
// withdrawal itself, behind the announcement that is still undelivered.
TEST_F(Adapter, ThatIsWeakLosesItsEntityAndOutlivesIt) {
  Ptr<HwConfig> entity = hwConfigFactory("hw");
  Ptr<StreamAdapter> const adapter =
      entity->moxNboAttrLogSaIs(StreamAdapter::weakFlag, 1, a->out(), nullptr);
  adapter->doSerializeOrphan();
  entity = nullptr;
  EXPECT_FALSE(adapter->moxNotifierEntity());
  EXPECT_THAT(deliver(*a, *b), ElementsAre("orphan 8", "withdraw 8"));
}

// Asking again for the same stream returns the existing adapter and adds the new flag to it. A
// null stream throws.
TEST_F(Adapter, IsOneForEachStream) {
  EXPECT_EQ(config->moxNboAttrLogSaIs(StreamAdapter::holdFlag, 1, a->out(), nullptr), writer);
  EXPECT_TRUE(writer->has(StreamAdapter::holdFlag));
  EXPECT_FALSE(config->moxNboAttrLogSa(b->out()));
  EXPECT_THROW(config->moxNboAttrLogSaIs(0, 1, nullptr, nullptr), Mox::RangeException);
  Link const other;
  other.a->publish(config);
  // Publishing has already given config an adapter on the other stream, so moving writer there
  // would make two for one stream, and it is refused.
  EXPECT_THROW(writer->doRemountSelf(other.a->out()), Mox::RangeException);
  EXPECT_EQ(config->moxNboAttrLogSaDel(a->out()), writer);
  a->receive(record(6, 260, wire(9u)));
  // With its adapter gone, id 6 leads nowhere: the record is counted as stray and causes no error.
  EXPECT_EQ(a->demuxer()->strayRecords(), 1u);
}

// Remounting moves the root alone to the new stream. The children leave the old one and have no
// voice until the root is announced again, when the full state goes out.
TEST_F(Adapter, TakesItsChildrenOffTheOldStreamWhenItIsRemounted) {
  Ptr<IpGroup> const group = config->vlanConfigIs(10)->ipGroupIs(IpAddr("224.1.1.1"));
  drain();
  Link const other;
  writer->doRemountSelf(other.a->out());
  group->intfIs(IntfId("Ethernet1"), true);
  EXPECT_THAT(a->output(), IsEmpty());
  EXPECT_THAT(other.a->output(), IsEmpty());
  EXPECT_EQ(a->demuxer()->adapters(), 0u);

  writer->doSerializeOrphan();
  other.drain();
  EXPECT_EQ(stateOf(other.b->orphans.at(0)), stateOf(config));
  other.a->withdraw(config);
  EXPECT_EQ(other.a->demuxer()->adapters(), 0u);
}

// Both announcements must carry over what changed during the silence.
TEST_F(Adapter, ThatIsRemountedIsSilentUntilEitherAnnouncementPublishesIt) {
  for (bool const isPublished : {true, false}) {
    SCOPED_TRACE(isPublished ? "publish" : "doSerializeOrphan");
    Link const other;
    writer->doRemountSelf(other.a->out());
    // The passes use vlan 11 and then vlan 10, so there is a new child to miss in both of them.
    config->vlanConfigIs(10 + isPublished)->maxGroupsIs(5);
    EXPECT_THAT(other.a->output(), IsEmpty());

    isPublished ? other.a->publish(config) : writer->doSerializeOrphan();
    other.drain();
    ASSERT_THAT(other.b->synced, SizeIs(1));
    EXPECT_EQ(stateOf(other.b->synced[0]), stateOf(config));
    // Publishing what is already announced, by either way, writes nothing more.
    other.a->publish(config);
    EXPECT_THAT(other.a->output(), IsEmpty());
  }
}

// Read-only status comes from the connection and must reach the adapter by remounting, by creation
// followed by an announcement, or by publishing first and asking for the adapter afterwards.
TEST_F(Adapter, HasTheReadOnlyFlagsOfItsConnectionHoweverItGotThere) {
  std::function<void()> const ways[] = {
      [&] { writer->doRemountSelf(a->out()); },
      [&] { config->moxNboAttrLogSaIs(0, 1, a->out(), nullptr)->doSerializeOrphan(); },
      [&] { a->publish(config), config->moxNboAttrLogSaIs(0, 1, a->out(), nullptr); }};
  for (auto const& way : ways) {
    SCOPED_TRACE(&way - ways);
    reconnect(Writers::thisEnd);
    way();
    a->publish(config);
    a->receive(record(6, 260, wire(9u)));
    EXPECT_THAT(traces(), HasSubstr("write-update from readonly proxy"));
    // The refused record carried 9, and the value stays at 2.
    EXPECT_EQ(config->robustness(), 2u);
  }

  // The flag of the last connection does not come along.
  reconnect();
  // This is the adapter that was remounted on a read-only connection in the first pass, yet here
  // the 9 is accepted.
  writer->doRemountSelf(a->out());
  a->publish(config);
  a->receive(record(6, 260, wire(9u)));
  EXPECT_EQ(config->robustness(), 9u);
}

// The adapter keeps id 4 when its notifier changes, so replica takes the new entity's value, while
// the old entity's change to 3 is not sent.
TEST_F(Adapter, HearsItsNewNotifierAndNoLongerTheOld) {
  auto const other = configFactory("other");
  writer->notifierIs(other);
  config->robustnessIs(3);
  other->immediateLeaveIs(false);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 268"));
  EXPECT_FALSE(replica->immediateLeave());

  // An entity of another type is not adopted. The adapter ends up with none, and has also stopped
  // listening to the previous one.
  writer->notifierIs(hwConfigFactory("another type"));
  EXPECT_FALSE(writer->moxNotifierEntity());
  EXPECT_EQ(config->moxNotifiees().count + other->moxNotifiees().count, 0u);
}

// What changes during the zombie state is lost, not postponed: 260 does not follow once the state
// ends.
TEST_F(Adapter, HearsNothingWhileItIsAZombie) {
  writer->moxDoZombieReactors(true);
  config->robustnessIs(3);
  writer->moxDoZombieReactors(false);
  config->immediateLeaveIs(false);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 268"));
}

TEST_F(Adapter, WritesAsItsFlagsSay) {
  // The anchor flips the flag from its present value for one pass, whichever way silences the
  // adapter. Changes made meanwhile are not sent later either.
  for (auto const flag : {StreamAdapter::suppressionFlag, StreamAdapter::syncModePropagationFlag,
                          StreamAdapter::writableNotificationFlag}) {
    StreamAdapter::FlagAnchor const silent(*writer, flag, !writer->has(flag));
    config->robustnessIs(config->robustness() + 1);
  }
  EXPECT_THAT(a->output(), IsEmpty());

  writer->flagIs(StreamAdapter::holdFlag, true);
  config->immediateLeaveIs(false);
  // Under the hold flag the change is owed but does not yet queue at the stream.
  EXPECT_THAT(a->out()->waiting(), IsEmpty());
  {
    // A silent adapter steps aside, and keeps what it owes.
    StreamAdapter::FlagAnchor const silent(*writer, StreamAdapter::suppressionFlag, true);
    EXPECT_THAT(a->output(), IsEmpty());
  }
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 268"));

  // The flag does not stop a new child from being sent. It stops the repeat that a bare
  // notification would cause.
  writer->flagIs(StreamAdapter::noAnnouncementFlag, true);
  config->vlanConfigIs(10);
  EXPECT_THAT(deliver(*a, *b), Contains("4 266"));
  config->vlanConfigNotify(10);
  EXPECT_THAT(a->output(), IsEmpty());

  // The refused record must leave the active flag alone, because the outer anchor set it and is
  // still in force.
  StreamAdapter::IsActiveAnchor const active(reader.ptr());
  EXPECT_THAT(refusalOf(record(4, 260, wire(9u))), HasSubstr("entity reactor is already active"));
  EXPECT_TRUE(reader->has(StreamAdapter::activeFlag));
}

// Records from an input that is not the connection's own are not applied. The adapter replies with
// what its entity holds, which brings a differing peer back into line.
TEST_F(Adapter, AnswersARecordFromAnotherInputWithItsOwnState) {
  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  vlan->ipGroupIs(IpAddr("224.1.1.1"))->intfIs(IntfId("Ethernet1"), true);
  Ptr<IntfConfig> const intf = config->intfConfigIs(IntfId("Ethernet1"));
  config->intfRestartQueryTimeIs(1, 5);
  drain();
  auto const answer = [&](StreamAdapter& adapter, int id, Wire const& payload) {
    adapter.handleAttrDeserialization(id, {}, payload.size(), make<Mox::NboAttrLog::In>(payload));
    return deliver(*a, *b);
  };
  auto const recorder = recorderOf(config);
  EXPECT_THAT(answer(*writer, 260, wire(9u)), ElementsAre("4 260"));
  // Key 2 does not exist here, so the reply deletes it. Key 1 holds 5, so a deletion of it below
  // is answered with the entry.
  EXPECT_THAT(answer(*writer, 270, wire(2u, 9u)), ElementsAre("4 -270"));
  EXPECT_THAT(answer(*writer, -270, wire(1u)), ElementsAre("4 270"));
  EXPECT_THAT(answer(*vlan->moxNboAttrLogSa(a->out()), 259, wire(7u)), ElementsAre("8 259"));
  EXPECT_EQ(a->demuxer()->unknownEnums(), 1u);

  {
    StreamAdapter::FlagAnchor const silent(*writer, StreamAdapter::suppressionFlag, true);
    // A suppressed adapter gives no answer, and the deletion it was handed has not removed the
    // child either.
    EXPECT_THAT(answer(*writer, -266, wire(uint16_t{10})), IsEmpty());
    EXPECT_TRUE(a->demuxer()->adapter(*vlan));
  }

  // The child's id has ended at the peer that has deleted it.
  replica->vlanConfigDel(10);
  // Taking the output keeps this deletion from reaching a, which then gets it by hand through the
  // foreign input.
  EXPECT_THAT(recordsOf(take(*b)), ElementsAre("6 -266"));
  // The child returns under the fresh id 20 instead of its ended id 8, and its contents follow.
  EXPECT_THAT(answer(*writer, -266, wire(uint16_t{10})), IsSupersetOf({"4 266", "20 264"}));
  EXPECT_THAT(answer(*writer, 263, idItem(100)), ElementsAre("4 -263"));
  EXPECT_THAT(answer(*intf->moxNboAttrLogSa(a->out()), 259, chars("\3x")), ElementsAre("16 259"));
  // Nothing was heard on config, so none of the records above altered it.
  EXPECT_THAT(recorder->heard(), IsEmpty());
  EXPECT_EQ(stateOf(replica), stateOf(config));
}

// The absent single child is written as a deletion, -263, and the vlan is announced anew. The
// switch port, a plain value, is not repeated.
TEST_F(Adapter, AnnouncesItsChildrenAgainOnRequest) {
  config->vlanConfigIs(10);
  config->switchPortIs(IntfId("Ethernet1"), true);
  drain();
  writer->moxInstantiateSerialize();
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 -263", "4 266"));
}

// An attribute that holds no children is ignored, whereas a child under the wrong attribute, or
// one that is not in this config, throws.
TEST_F(Adapter, SendsAChildThatItsDescriptorAnnounces) {
  Ptr<VlanConfig> const vlan = config->newVlanConfig(10);
  vlan->maxGroupsIs(5);
  auto const announce = [&](char const* name, Ptr<Mox::Entity> const& child) {
    config->fwkType()->childAttrLogIs(config->fwkType()->type_Attr()->attr(name), child, a->out());
  };
  announce("switchPort", vlan);
  EXPECT_THROW(announce("intfConfig", vlan), Mox::RangeException);
  EXPECT_THROW(announce("vlanConfig", vlanConfigFactory(20)), Mox::RangeException);
  EXPECT_THAT(a->output(), IsEmpty());
  announce("vlanConfig", vlan);
  expectEqualOnceDrained();

  // The child must not overtake the announcement of its root, which waits for room.
  reconnect();
  vlan->maxGroupsIs(6);
  stall(*a);
  a->publish(config);
  b->follow(replica);
  announce("vlanConfig", vlan);
  EXPECT_EQ(deliver(*a, *b).at(0), "orphan 4");
  EXPECT_EQ(stateOf(replica), stateOf(config));
}

// Odd ids, and the message channel.

/** A replica that two connections know under the odd id 7. */
class OddId : public LinkTest {
 protected:
  // Both ends announce the same name under id 7 and therefore attach to one replica, whose two
  // entries are there before any sync record arrives.
  OddId() {
    replica->intfRestartQueryTimeIs(1, 1);
    replica->intfRestartQueryTimeIs(2, 2);
    for (auto const& end : {a, b}) {
      end->follow(replica);
      end->receive(orphanRecord(Config::moxTable.fullName, wire(replica->name()), 7));
    }
  }

  Ptr<Config> const replica = configFactory("snooping");
};

// Sync mode 2 marks keys 1 and 2, the record for key 1 clears its mark, and mode 1 deletes key 2.
// The other connection hears just that deletion, because key 1 kept its value.
TEST_F(OddId, MakesASyncModeSweepAndReachTheOtherConnections) {
  Ptr<StreamAdapter> const other = replica->moxNboAttrLogSa(a->out());
  b->receive(wire(syncRecord(7, 2), record(7, 270, wire(1u, 1u))));
  EXPECT_EQ(other->syncMode(), StreamAdapter::SyncMode::resynchronising);
  b->receive(syncRecord(7, 1));
  EXPECT_EQ(other->syncMode(), StreamAdapter::SyncMode::synced);
  EXPECT_EQ(replica->intfRestartQueryTimeMap().count, 1u);
  EXPECT_THAT(b->output(), IsEmpty());
  EXPECT_THAT(recordsOf(take(*a)), ElementsAre("7 -270"));

  // A sweep counter above 1 makes sweep() return early, so key 1 survives although no record
  // repeats it.
  b->demuxer()->sweepCounterIs(2);
  b->receive(wire(syncRecord(7, 2), syncRecord(7, 1)));
  EXPECT_EQ(replica->intfRestartQueryTime(1), 1u);
}

// Children are marked in their adapters. Announcing vlan 10 again under id 8 clears its mark,
// while vlan 20 is not repeated and is deleted at the end.
TEST_F(OddId, MakesASyncModeSweepChildrenToo) {
  a->close();
  Wire const vlan10 = childRecord(7, 266, wire(uint16_t{10}), 8);
  b->receive(wire(vlan10, childRecord(7, 266, wire(uint16_t{20}), 12)));
  b->receive(wire(syncRecord(7, 2), vlan10, syncRecord(7, 1)));
  EXPECT_TRUE(replica->vlanConfig(10));
  EXPECT_FALSE(replica->vlanConfig(20));
}

// The lookup skips the adapter it is given, so it finds onA from onB but nothing from onA. A null
// stream also stands for the message channel.
TEST_F(OddId, FindsTheAdapterOnAMessageChannel) {
  Ptr<StreamAdapter> const onA = replica->moxNboAttrLogSa(a->out());
  Ptr<StreamAdapter> const onB = replica->moxNboAttrLogSa(b->out());
  EXPECT_FALSE(replica->moxNboAttrLogSaForMsgChannel(onB));
  a->in()->isMsgChannelIs(true);
  EXPECT_EQ(replica->moxNboAttrLogSaForMsgChannel(onB), onA);
  EXPECT_FALSE(replica->moxNboAttrLogSaForMsgChannel(onA));
  EXPECT_EQ(replica->moxNboAttrLogSa(nullptr), onA);
}

// Records the modes it is told, and stands for no entity until one is set.
struct Entry : Mox::Dir::Entry {
  void modeIs(Mode mode) override { modes.push_back(mode); }
  Ptr<Mox::Entity> entity() const override { return standsFor; }

  std::vector<Mode> modes;
  Ptr<Mox::Entity> standsFor;
};

TEST_F(Adapter, TellsTheMessageChannelWhatItApplies) {
  auto const entry = make<Entry>();
  auto const constrainer = make<Mox::MsgChannel::Constrainer>();
  reader->msgChannelIs(entry.ptr());
  Mox::MsgChannel::constrainerIs(constrainer);
  auto const listener = listenTo(replica, [&](auto) {
    // The id is the child's as this end writes it, 10, just as the root is 6 in this direction and
    // 4 in the other.
    EXPECT_EQ(constrainer->deserializingEid().value, 10u);
    EXPECT_EQ(constrainer->deserializingInParent(), replica.ptr());
  });
  config->intfConfigIs(IntfId("Ethernet1"))->profileNameIs("video");
  drain();
  // The constrainer is not tied to one adapter, so it is taken off before the test ends.
  Mox::MsgChannel::constrainerIs(nullptr);
  b->receive(syncRecord(4, 0));
  EXPECT_THAT(listener->heard(), SizeIs(1));
  EXPECT_FALSE(constrainer->deserializingEid() || constrainer->deserializingInParent());
  EXPECT_THAT(entry->modes, ElementsAre(Mode::applied, Mode::applied, Mode::synced));
}

// Publishing and following adopt an adapter that already exists for the stream. Publishing also
// turns the weak one into a strong one.
TEST_F(Adapter, ThatAHostHasMadeWithAnEntryIsPublishedFollowedAndWithdrawn) {
  reconnect();
  config->robustnessIs(3);
  auto const entry = make<Entry>();
  auto const atA = config->moxNboAttrLogSaIs(StreamAdapter::weakFlag, 1, a->out(), nullptr);
  auto const atB = replica->moxNboAttrLogSaIs(0, 1, b->out(), entry.ptr());
  replicate(config, replica);
  EXPECT_EQ(a->demuxer()->adapter(*config), atA.ptr());
  EXPECT_FALSE(atA->isWeakReference());
  EXPECT_THAT(b->synced, ElementsAre(replica));
  EXPECT_EQ(stateOf(replica), stateOf(config));
  EXPECT_THAT(entry->modes, ElementsAre(Mode::synced));
  a->withdraw(config);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("withdraw 4"));

  // An adapter that was never announced leaves its stream on withdrawal without a record, since
  // the peer knows nothing of it.
  auto const unannounced = config->moxNboAttrLogSaIs(0, 1, a->out(), nullptr);
  a->withdraw(config);
  EXPECT_FALSE(unannounced->nboAttrLogOut());
  EXPECT_THAT(a->output(), IsEmpty());
}

// The entry is found by the replica's name in its parent directory, but is told only if it stands
// for that replica.
TEST_F(Adapter, TellsTheEntryInItsDirectoryThatItIsSynced) {
  struct Dir : Mox::Dir {
    Dir() : Mox::Dir("dir") {}
    Ptr<Entry> entry(Mox::Name const& name) const override {
      return name == "snooping" ? only : nullptr;
    }
    Ptr<::Entry> const only = make<::Entry>();
  };
  auto const dir = make<Dir>();
  replica->parentIs(dir);
  // The entry stands for nothing yet, so this sync passes it by. Of the next two records, mode 2
  // is not reported and mode 1 gives the single entry expected.
  b->receive(syncRecord(4, 1));
  dir->only->standsFor = replica;
  b->receive(wire(syncRecord(4, 2), syncRecord(4, 1)));
  replica->parentIs(nullptr);
  EXPECT_THAT(dir->only->modes, ElementsAre(Mode::synced));
}

}  // namespace
