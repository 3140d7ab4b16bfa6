// What is sent, and when, while there is little room or none.

#include "IgmpProfile.h"
#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/Fixtures.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using IgmpProfile::Range;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Ptr;

using Flush = ConfigTest;

Records operator+(Records first, Records const& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

// Robustness is 260 and is changed first, yet 258 goes out before it. Its two changes make one
// record, with the value 4.
TEST_F(Flush, SendsEachOwedAttributeOnceInTheOrderOfIds) {
  stall(*a);
  config->robustnessIs(3);
  config->robustnessIs(4);
  config->vlanDefaultEnabledIs(false);
  EXPECT_THAT(recordsOf(a->output()), IsEmpty());
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 258", "4 260"));
  EXPECT_EQ(stateOf(replica), stateOf(config));

  // Nothing is owed any more, so the next change needs no flush.
  config->robustnessIs(5);
  EXPECT_THAT(recordsOf(a->out()->waiting()), ElementsAre("4 260"));
}

TEST_F(Flush, KeepsKeysApartWhoseHashesAreEqual) {
  IntfId const ports[] = {IntfId("Ethernet229599"), IntfId("Ethernet432382")};
  ASSERT_EQ(Mox::Value::of(ports[0]).reversedHash(), Mox::Value::of(ports[1]).reversedHash());
  stall(*a);
  for (IntfId const& port : {ports[0], ports[1], ports[0]}) {
    config->switchPortIs(port, !config->switchPort(port));
  }
  // Three changes give two records: the third finds its port owed already, and the other port is
  // not mistaken for it.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 265", "4 265"));
  EXPECT_EQ(stateOf(replica), stateOf(config));
}

TEST_F(Flush, SendsAMillionIncrementsAsOneRecord) {
  auto const counter = igmpContextIntfCounterFactory("Ethernet1");
  auto const copy = igmpContextIntfCounterFactory("Ethernet1");
  replicate(counter, copy);
  stall(*a);
  for (int i = 0; i < 1'000'000; ++i) counter->inPktPimInc(1);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("8 274"));
  EXPECT_EQ(copy->inPktPim(), 1'000'000u);
}

TEST_F(Flush, HoldsUpNothingForWhatNeverRests) {
  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  stall(*a);
  for (uint32_t key = 0; key < 8; ++key) config->intfRestartQueryTimeIs(key, 1);
  vlan->maxGroupsIs(5);
  config->immediateLeaveIs(false);
  for (uint32_t turn = 2; turn < 60; ++turn) {
    config->robustnessIs(turn);
    config->switchPortIs(IntfId("Ethernet1"), turn % 2);
    config->switchPortIs(IntfId("Ethernet2"), turn % 2);
    // Key 0 is owed anew in each turn. A walk that began again at its first key every time could
    // keep sending the restless one; the bookmark takes it on to the others.
    config->intfRestartQueryTimeIs(0, turn);
    deliver(*a, *b, 1);
  }
  // These are checked before the drain, which would deliver whatever had been held up and so hide
  // it.
  EXPECT_EQ(replica->vlanConfig(10)->maxGroups(), 5);
  EXPECT_FALSE(replica->immediateLeave());
  EXPECT_EQ(replica->intfRestartQueryTimeMap().count, 8u);
  expectEqualOnceDrained();
}

TEST_F(Flush, CallsARootSyncedThatNeverRests) {
  reconnect();
  a->capacityIs(1);
  a->publish(config);
  for (uint32_t turn = 0; turn < 60; ++turn) {
    config->robustnessIs(turn);
    config->restartQueryIntervalIs(turn);
    deliver(*a, *b, 1);
  }
  // No drain comes before this: the sync has to be reported while both attributes still change in
  // each turn.
  EXPECT_THAT(b->synced, SizeIs(1));
}

// Children.

TEST_F(Flush, SendsAChildWholeUnlessItsOwnMutatorAnnouncesIt) {
  config->vlanConfigIs(10);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 266"));
  config->vlanConfigNotify(10);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 266"));

  // A new entry does not count as a write, so this child looks untouched.
  config->newVlanConfig(20)->newRouterIntf(IntfId("Ethernet1"), true);
  config->vlanConfigNotify(20);
  expectEqualOnceDrained();

  // A listener fills the child and flushes while the mutator is still announcing it.
  auto const listener = listenTo(config, [&](auto) {
    config->vlanConfig(30)->maxGroupsIs(5);
    drain();
  });
  stall(*a);
  config->vlanConfigIs(30);
  expectEqualOnceDrained();
}

TEST_F(Flush, MakesAChildAnewThatWasReplacedWithoutRoom) {
  config->vlanConfigIs(10)->routerIntfIs(IntfId("Ethernet1"), true);
  config->globalQuerierConfigIs()->mtuIs(9000);
  drain();
  // Holding the old children keeps their memory in use, so a new child cannot get the same address
  // and pass for the old one below.
  Ptr<VlanConfig> const oldVlan = replica->vlanConfig(10);
  Ptr<GlobalQuerierConfig> const oldQuerier = replica->globalQuerierConfig();
  stall(*a);
  config->vlanConfigDel(10);
  // Nothing goes out between the deletion and this, so one mark stands for both. A peer that kept
  // its old child would also keep Ethernet1 in it.
  config->vlanConfigIs(10)->maxGroupsIs(5);
  config->globalQuerierConfigDel();
  config->globalQuerierConfigIs()->enabledIs(true);
  expectEqualOnceDrained();
  EXPECT_NE(replica->vlanConfig(10), oldVlan);
  EXPECT_NE(replica->globalQuerierConfig(), oldQuerier);
  EXPECT_EQ(b->out()->records(), 0u);
  EXPECT_EQ(b->demuxer()->adapters(), 3u);
}

// The full copy of a collection.

/** The copy of an ordered collection of ten entries has got as far as the fifth. */
class Copy : public LinkTest {
 protected:
  Copy() {
    for (uint32_t n = 10; n <= 100; n += 10) status->groupListIs(IpAddr(n), true);
    // Entry 1 exists in the copy alone, so the full copy has to remove it for the states to become
    // equal.
    copy->groupListIs(IpAddr(1), true);
    a->capacityIs(1);
    a->publish(status);
    b->follow(copy);
    while (!copy->groupList(IpAddr(40))) sent = sent + deliver(*a, *b, 1);
  }

  Ptr<IgmpContextStatus> const status = Mox::make<IgmpContextStatus>(nullptr);
  Ptr<IgmpContextStatus> const copy = Mox::make<IgmpContextStatus>(nullptr);
  Records sent;
};

TEST_F(Copy, IsOneTransactionWhileEntriesChangeBeforeAndBehindTheBookmark) {
  // Entries 10, 20, 30 and 40 have come, and 1 is still there, since what a copy leaves out goes
  // only with its end marker.
  ASSERT_EQ(copy->groupListMap().count, 5u);
  for (uint32_t const n : {20, 60, 90}) status->groupListDel(IpAddr(n));
  // 15 and 30 lie before the bookmark and need records of their own. 75 and 80 lie ahead, where
  // the copy meets them: 10, 20, 30, 40, 50, 70, 75, 80 and 100 are the nine entries, and 9 + 2 =
  // 11.
  for (uint32_t const n : {15, 30, 75, 80}) status->groupListIs(IpAddr(n), false);
  status->confidentIs(true);
  sent = sent + deliver(*a, *b);
  EXPECT_THAT(sent, Contains("4 begin 281").Times(1));
  EXPECT_THAT(sent, Contains("4 end 281").Times(1));
  // Only the two changes before the bookmark are sent beside the nine entries that the copy meets.
  EXPECT_THAT(sent, Contains("4 281").Times(11));
  EXPECT_EQ(stateOf(copy), stateOf(status));
}

TEST_F(Copy, StartsAgainWhenTooManyKeysAreOwed) {
  status->groupListDel(IpAddr(20));
  for (uint32_t n = 1000; n < 100'000; ++n) {
    status->groupListIs(IpAddr(n), true);
    status->groupListDel(IpAddr(n));
  }
  Records const rest = deliver(*a, *b);
  EXPECT_THAT(rest, SizeIs(Lt(40)));
  Records markers;
  std::ranges::copy_if(rest, std::back_inserter(markers), [](auto const& r) {
    return (r.ends_with(" 281") && r != "4 281") || r == "4 end 282";
  });
  // The copy that is under way ends, and the next collection has its turn before the new one.
  EXPECT_THAT(markers, ElementsAre("4 end 281", "4 end 282", "4 begin 281", "4 end 281"));
  // The mark for 20 was dropped with the others, so its deletion reaches the peer by its absence
  // from the second copy.
  EXPECT_EQ(stateOf(copy), stateOf(status));
}

TEST_F(Flush, OwesTheFullCopyFrom1024KeysMoreThanEntries) {
  config->intfRestartQueryTimeIs(0, 1);
  // Entry 0 stays, so the limit ends at 1 + 1024 = 1025 dirty keys: 1024 deletions stay below it
  // and go singly, 1025 reach it and become a copy of the one entry left.
  for (uint32_t const keys : {1024, 1025}) {
    for (uint32_t key = 1; key <= keys; ++key) config->intfRestartQueryTimeIs(key, 1);
    drain();
    stall(*a);
    for (uint32_t key = 1; key <= keys; ++key) config->intfRestartQueryTimeDel(key);
    EXPECT_EQ(deliver(*a, *b), keys == 1024 ? Records(1024, "4 -270")
                                            : (Records{"4 begin 270", "4 270", "4 end 270"}));
    EXPECT_EQ(stateOf(replica), stateOf(config));
  }
}

TEST_F(Flush, AllowsASurplusOf16KeysFrom32768UntilItHasCaughtUp) {
  auto const comeAndGo = [](auto const& entity, int ports) {
    for (int n = 0; n < ports; ++n) {
      IntfId const port(Mox::format("Ethernet%d", n));
      entity->switchPortIs(port, true);
      entity->switchPortDel(port);
    }
  };
  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  struct {
    int others, ports;
    bool isCopied;
  } const cases[] = {{32768, 16, false}, {32768, 17, true}, {32000, 17, false}};
  // The VLAN's keys only raise the total; it is the ports of the config that are judged. While the
  // 17th port exists the limit is 1 + 16 = 17, which 17 dirty keys reach and 16 do not. After
  // 32000 others the smaller surplus does not apply yet.
  for (auto const& [others, ports, isCopied] : cases) {
    drain();
    stall(*a);
    comeAndGo(vlan, others);
    comeAndGo(config, ports);
    EXPECT_THAT(deliver(*a, *b), Contains("4 begin 265").Times(isCopied)) << others << ' ' << ports;
  }
}

TEST_F(Flush, KeepsTheBookmarksOfTwoCollectionsApart) {
  // The walk stands among the VLANs when a collection with another type of key is owed whole.
  stall(*a);
  for (uint32_t vlan = 1; vlan <= 5; ++vlan) config->vlanConfigIs(vlan);
  while (replica->vlanConfigMap().count < 2) deliver(*a, *b, 1);
  for (int n = 0; n < 1100; ++n) {
    IntfId const port(Mox::format("Ethernet%d", n));
    config->switchPortIs(port, true);
    // At most 4 entries stand at once, so 4 + 1024 = 1028 dirty keys would do for a full copy, and
    // 1100 are enough. Ethernet0 to Ethernet2 remain and give the three entry records.
    if (n >= 3) config->switchPortDel(port);
  }
  // Here a flush starts from the first attribute although a later one has a bookmark.
  config->moxNboAttrLogSa(a->out())->flowOut()->resumeId = 0;
  EXPECT_THAT(deliver(*a, *b), AllOf(Contains("4 begin 265").Times(1), Contains("4 265").Times(3)));
  EXPECT_EQ(stateOf(replica), stateOf(config));
}

TEST_F(Flush, DefersTheChangeOfAChildThatThePeerHasYetToSendAgain) {
  config->vlanConfigIs(10);
  config->vlanConfigIs(20);
  drain();
  // An open transaction leaves both children in doubt until the peer names them again or ends it.
  b->receive(markerRecord(4, 266, Marker::begin));
  replica->vlanConfig(10)->maxGroupsIs(5);
  replica->vlanConfig(20)->maxGroupsIs(6);
  replica->robustnessIs(3);
  // Robustness belongs to the config itself and need not wait. This side writes 6 for the entity
  // that the other calls 4, and 10 for 8.
  EXPECT_THAT(deliver(*b, *a), ElementsAre("6 260"));

  b->receive(wire(childRecord(4, 266, wire(uint16_t{10}), 8), markerRecord(4, 266, Marker::end)));
  EXPECT_THAT(deliver(*b, *a), ElementsAre("10 264"));
  EXPECT_EQ(config->vlanConfig(10)->maxGroups(), 5);
  EXPECT_FALSE(replica->vlanConfig(20));
}

// Ranges, whose keys are equal if they end alike.

TEST_F(Flush, SendsRangesAsTheyAreStoredAfterTheyWereMergedAndCut) {
  auto const range = [](uint32_t low, uint32_t high) { return Range(IpAddr(low), IpAddr(high)); };
  auto const profile = IgmpProfile::profileFactory("video");
  auto const copy = IgmpProfile::profileFactory("video");
  for (uint32_t const low : {10, 30, 50}) profile->addRange(range(low, low + 9));
  replicate(profile, copy);

  stall(*a);
  profile->addRange(range(15, 35));
  profile->removeRange(range(50, 54));
  // Stored are now 10 to 39 and 55 to 59. By their ends, key 19 is gone, while 39 and 59 remain
  // with new begins, hence one deletion and two entries.
  EXPECT_THAT(deliver(*a, *b), ElementsAre("8 -259", "8 259", "8 259"));
  EXPECT_EQ(stateOf(copy), stateOf(profile));
  EXPECT_EQ(b->out()->records(), 0u);

  reconnect();
  // This leaves 13 to 39, whose key equals that of the stale 10 to 39 in the copy. Only a
  // comparison of the whole range shows the difference.
  profile->removeRange(range(10, 12));
  auto const recorder = recorderOf(copy);
  replicate(profile, copy);
  EXPECT_EQ(stateOf(copy), stateOf(profile));
  EXPECT_THAT(recorder->heard(), SizeIs(2));
  EXPECT_EQ(b->out()->records(), 0u);
}

// Strings.

Mox::String8 textOf(size_t length, char first) {
  std::string text(length, ' ');
  // The letters repeat every 23, which does not divide the piece length of 32741, so a lost or
  // misplaced piece changes the text. From 'a' and 'A' come texts without a common letter.
  for (size_t i = 0; i < length; ++i) text[i] = static_cast<char>(first + i % 23);
  return Mox::String8(std::string_view(text));
}

TEST_F(Flush, SendsAStringOfAnyLengthInRecordsOfAtMost32768Bytes) {
  Ptr<IntfConfig> const intf = config->intfConfigIs(IntfId("Ethernet1"));
  constexpr size_t piece = 32768 - 27;
  for (size_t const capacity : {1, 256 * 1024}) {
    a->capacityIs(capacity);
    // Text of 32741 bytes just fits into one record, and one byte more takes a second. An empty
    // string still needs a record, or the peer would keep the old text.
    for (auto const& [length, pieces] :
         {std::pair<size_t, size_t>{1, 1}, {0, 1}, {piece, 1}, {piece + 1, 2}, {3 * piece, 3}}) {
      drain();
      intf->profileNameIs(textOf(length, 'a'));
      Wire const stream = take(*a);
      EXPECT_THAT(split(stream),
                  AllOf(SizeIs(pieces), Each(Field(&WireRecord::bytes, SizeIs(Le(32768))))));
      b->receive(stream);
      EXPECT_TRUE(replica->intfConfig(intf->intfId())->profileName() == intf->profileName())
          << length;
    }
  }
}

TEST_F(Flush, SendsAStringAnewThatChangesHalfWay) {
  Ptr<IntfConfig> const intf = config->intfConfigIs(IntfId("Ethernet1"));
  drain();
  Ptr<IntfConfig> const copy = replica->intfConfig(intf->intfId());
  auto const recorder = recorderOf(copy);
  a->capacityIs(1);
  intf->profileNameIs(textOf(100'000, 'a'));
  EXPECT_THAT(deliver(*a, *b, 1), ElementsAre("8 259"));
  intf->profileNameIs(textOf(100'000, 'A'));
  // The second piece of the old text was written when the first had been sent.
  EXPECT_EQ(deliver(*a, *b), (Records{"8 259", "8 abort 259"} + Records(4, "8 259")));
  // One notification: the aborted text never reached the entity.
  EXPECT_THAT(recorder->heard(), ElementsAre("profileName"));
  EXPECT_TRUE(copy->profileName() == intf->profileName());
}

}  // namespace
