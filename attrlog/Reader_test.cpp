// What becomes of the records that arrive, above all of those that a good peer does not write.

#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/Fixtures.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;
using Mox::String8;

using Reader = ConfigTest;

constexpr char configType[] = "Bridging::IgmpSnooping::Config";

// Takes a bare number, so that the tests can also send keys such as 0 and 4095, which VlanId
// refuses.
Wire vlanKey(uint16_t number) {
  return wire(number);
}

TEST_F(Reader, RefusesABadRecordBeforeAnythingChangesAndReadsTheNext) {
  // The replicated config has id 4, so these children get 8 and 12. The cases about ids rely on
  // that: 12, offered for vlan 10, already belongs to vlan 20.
  config->vlanConfigIs(10);
  config->vlanConfigIs(20);
  drain();
  Ptr<VlanConfig> const vlan = replica->vlanConfig(10);
  auto const recorder = recorderOf(replica);
  Wire const name = wire(String8("other"));
  struct Case {
    Wire bytes;
    char const* reason;
  } const cases[] = {
      {childRecord(4, 266, vlanKey(0), 100), "VlanId::value < 1 or > 4094 not allowed"},
      {childRecord(4, 266, vlanKey(4095), 100), "VlanId::value < 1 or > 4094 not allowed"},
      {record(4, -266, vlanKey(4095)), "VlanId::value < 1 or > 4094 not allowed"},
      // Lengths. What is missing must not be taken from the next record.
      {record(4, 260, wire(true)), "premature end"},
      {record(4, 270, wire(1u)), "premature end"},
      {record(4, 265, wire(0xffffffffu, true)), "premature end"},
      {record(4, 266, vlanKey(30), 151), "premature end"},
      {record(4, 266, {}, 1), "premature end"},
      {record(1, 136, wire(uint8_t{1}, 0xfffffff0u)), "premature end"},
      {record(1, -136), "premature end"},
      // Attributes, kinds, modes and types.
      {record(4, 259, wire(true)), "no record 259"},
      {record(4, -260), "no record -260"},
      {record(4, 154, wire(true)), "no record 154"},
      {record(4, INT32_MIN), "no record"},
      {record(4, 260, wire(9u), 7), "unknown kind"},
      {markerRecord(4, 261, Marker::begin), "no logged attribute"},
      {syncRecord(4, 3), "SyncMode"},
      {orphanRecord("No::Such", name, 100), "no replicated type"},
      {orphanRecord("Bridging::IgmpSnooping::Bogon", name, 100), "no replicated type"},
      {orphanRecord("Bridging::IgmpSnooping::VlanConfig", vlanKey(0), 100), "VlanId::value"},
      // Ids: none, one of the reader's that is not in use, and those of other entities.
      {childRecord(4, 266, vlanKey(10), 0), "not the peer's to give"},
      {childRecord(4, 266, vlanKey(30), 6), "not the peer's to give"},
      {childRecord(4, 266, vlanKey(10), 12), "another entity"},
      {childRecord(4, 263, {}, 4), "another entity"},
      {orphanRecord(configType, name, 0), "not the peer's to give"},
      {orphanRecord(configType, name, 6), "not the peer's to give"},
      {orphanRecord(configType, name, 4), "another entity"},
      {orphanRecord("Bridging::IgmpSnooping::VlanConfig", vlanKey(10), 8), "another entity"},
      // Envelopes: length and offset outside the record, a length that ends inside an item.
      {record(4, 144, wire(uint16_t{200}, uint16_t{0}, 266, 0, vlanKey(30), idItem(100))), "long"},
      {record(4, 144, wire(uint16_t{8}, uint16_t{200}, 266, 0, vlanKey(30), idItem(100))), "long"},
      {record(4, -144, wire(uint16_t{6}, uint16_t{0}, -266, vlanKey(10))), "short"},
      {record(4, -144, wire(uint16_t{0}, uint16_t{0}, -266, vlanKey(10))), "short"},
      {record(4, 144, wire(uint16_t{8}, uint16_t{0}, 260, 0, 9)), "no record 144"},
  };
  // Both counter and value. The call below raises it before the checks read it, so case 0 sends
  // and expects 101, and no value left from an earlier case can pass.
  uint32_t good = 100;
  for (auto const& [bytes, reason] : cases) {
    SCOPED_TRACE(Message() << "case " << good - 100);
    // Both records arrive together, so the good one is read only if the refusal has skipped
    // exactly the bytes of the bad one.
    EXPECT_THAT(refusalOf(wire(bytes, record(4, 260, wire(++good)))),
                AllOf(StartsWith("AttrLog: peer a"), HasSubstr(reason)));
    EXPECT_EQ(replica->robustness(), good);
    EXPECT_THAT(recorder->heard(), ElementsAre("robustness"));
  }
  EXPECT_EQ(replica->vlanConfig(10), vlan);
  EXPECT_EQ(b->demuxer()->adapters(), 3u);
  EXPECT_EQ(b->out()->records(), 0u);
}

TEST_F(Reader, SurvivesEveryFlippedBitOfAGoodStream) {
  auto const source = filledConfig();
  source->vlanConfigDel(1);
  source->vlanConfigDel(4094);
  Link const recording;
  recording.a->publish(source);
  Wire good = take(*recording.a);
  source->vlanConfigDel(10);
  source->switchPortDelAll();
  recording.a->withdraw(source);
  good = wire(good, take(*recording.a));
  // No flipped bit turns an earlier id into this one.
  Wire const behind = wire(orphanRecord(configType, wire(String8("behind")), 0x7770),
                           record(0x7770, 260, wire(9u)));

  // Where the record r begins in the stream. The undamaged sizes stay valid for this, because each
  // flip is made in a fresh copy.
  size_t start = 0;
  for (WireRecord const& r : split(good)) {
    for (size_t bit = 0; bit < 8 * r.bytes.size(); ++bit) {
      Wire damaged = good;
      damaged[start + bit / 8] ^= std::byte{1} << bit % 8;
      auto const end = make<End>("a");
      auto const last = configFactory("behind");
      end->follow(configFactory("snooping"));
      end->follow(last);
      end->receive(wire(damaged, behind));
      end->output();
      traces();
      // A wrong flag or length puts the reader out of step, and nothing can be expected after it.
      size_t const at = bit / 8;
      // Taken from the undamaged record. With flag 1 the length stands behind the 22 bytes of the
      // header, in bytes 22 to 25; otherwise it is in bytes 13 to 16.
      bool const isVariable = r.bytes[12] == std::byte{1};
      bool const isFraming = at == 12 || (isVariable ? at >= 22 && at < 26 : at >= 13 && at < 17);
      if (!isFraming) {
        // The 9 is sent by the very last record, so it shows that the reader has found its way
        // past the damage.
        ASSERT_EQ(last->robustness(), 9u) << r.text << ", bit " << bit;
      }
    }
    start += r.bytes.size();
  }
}

TEST_F(Reader, StoresAndCountsAnUnknownEnumerationButRefusesAnUnknownFilterMode) {
  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  vlan->enabledIs(vlanStateDisabled);
  // The cast makes a value that the reader counts as unknown but stores all the same, since both
  // ends must be equal afterwards.
  vlan->immediateLeaveIs(static_cast<immediateLeaveVlanState>(3));
  expectEqualOnceDrained();
  EXPECT_EQ(b->demuxer()->unknownEnums(), 1u);

  auto const reporter = make<ReporterStatus>(IpAddr(1));
  replicate(make<ReporterStatus>(IpAddr(1)), reporter);
  // The config has id 4 and the vlan 8, so the reporter is 12. Its mode travels as four bytes and
  // a double; an unknown mode refuses both, and is not added to the count of unknown enumerations.
  EXPECT_THAT(refusalOf(record(12, 259, wire(2u, 5.0))), HasSubstr("IgmpFilterMode"));
  EXPECT_EQ(reporter->mode(), IgmpV3ModeState());
  EXPECT_EQ(b->demuxer()->unknownEnums(), 1u);
}

TEST_F(Reader, SkipsTheTimersThatEachEndComputes) {
  auto const copy = make<IgmpContextStatus>(nullptr);
  replicate(make<IgmpContextStatus>(nullptr), copy);
  auto const recorder = recorderOf(copy);
  // The status has id 8, after the config's 4. These records are dropped in silence: none counts
  // as refused, and no listener hears of them.
  for (int const id : {265, 266, 267, 273, 274}) b->receive(record(8, id, wire(1.0)));
  EXPECT_EQ(b->demuxer()->refusedRecords(), 0u);
  for (int const id : {258, 259, 264, 270, 272, 280, -265}) refusalOf(record(8, id, wire(1.0)));
  EXPECT_THAT(recorder->heard(), IsEmpty());
}

TEST_F(Reader, FindsTheRecordOfAChildInAnEnvelope) {
  // The length counts its own two bytes and the two of the offset. 16 thus covers three ids of
  // four bytes, and the 0 after them is the number behind the list.
  auto const envelope = [](int id, uint16_t length, uint16_t offset, Wire const& rest) {
    return record(4, id, wire(length, offset, rest));
  };
  // Other ids are passed over, and so are the rest of the list and the number behind it.
  b->receive(envelope(144, 16, 0, wire(260, 266, 267, 0, vlanKey(10), idItem(8))));
  // The offset counts from the start of the payload: 2 + 2 + 4 + 4 + 2 bytes lead to 14, where -1
  // stands, and 18 leads past it to the id.
  b->receive(envelope(144, 8, 18, wire(266, 0, vlanKey(20), -1, idItem(12))));
  // An offset that has been passed already is ignored.
  b->receive(envelope(144, 8, 2, wire(263, 0, idItem(16))));
  b->receive(envelope(-144, 8, 0, wire(-266, vlanKey(10))));
  b->receive(wire(record(12, 264, wire(uint16_t{5})), record(16, 272, wire(9000u))));
  // The config makes the same changes itself and nothing is drained, so the replica can have its
  // state only from the records above.
  config->vlanConfigIs(20)->maxGroupsIs(5);
  config->globalQuerierConfigIs()->mtuIs(9000);
  EXPECT_EQ(stateOf(replica), stateOf(config));
}

// Children that both ends make.

TEST_F(Reader, HearsThePeerOnAChildThatBothHaveMadeAtTheSameTime) {
  Ptr<VlanConfig> const atA = config->vlanConfigIs(10);
  // Made before anything is delivered, so each end gives the child an id of its own: 8 at a, 4 at
  // b.
  Ptr<VlanConfig> const atB = replica->vlanConfigIs(10);
  atA->maxGroupsIs(5);
  deliver(*a, *b);
  // The first is sent under the other end's id, the second before that is known.
  atB->enabledIs(vlanStateDisabled);
  atA->routerIntfIs(IntfId("Ethernet1"), true);
  expectEqualOnceDrained();
  atA->maxGroupsIs(6);
  atB->routerIntfIs(IntfId("Ethernet2"), true);
  expectEqualOnceDrained();
  EXPECT_EQ(config->vlanConfig(10), atA);
  EXPECT_EQ(replica->vlanConfig(10), atB);
  EXPECT_EQ(a->demuxer()->adapters(), 2u);

  // Both ids end with the child.
  replica->vlanConfigDel(10);
  drain();
  // In the peer's numbers, 8 is the id that a gave and 6 the one that b gave, since 4 with bit 1
  // flipped is 6. Neither leads to an entity any more, and such records are counted as strays.
  b->receive(wire(record(8, 264, wire(uint16_t{7})), record(6, 264, wire(uint16_t{7}))));
  EXPECT_EQ(b->demuxer()->strayRecords(), 2u);
  EXPECT_EQ(a->demuxer()->adapters() + b->demuxer()->adapters(), 2u);
}

TEST_F(Reader, SendsWhatAListenerDoesToAChildThatIsJustArriving) {
  auto const listener = listenTo(replica, [&](auto) {
    // Runs while the reader is still applying what has arrived. Changes made at that moment must
    // be noted for the peer too, or the config would keep vlan 20 and never get the group.
    replica->vlanConfigDel(20);
    if (auto const vlan = replica->vlanConfig(10)) vlan->ipGroupIs(IpAddr("224.1.1.1"));
  });
  config->vlanConfigIs(10);
  config->vlanConfigIs(20)->maxGroupsIs(5);
  expectEqualOnceDrained();
  EXPECT_TRUE(config->vlanConfig(10)->ipGroup(IpAddr("224.1.1.1")));
  EXPECT_FALSE(config->vlanConfig(20));
}

// Transactions.

TEST_F(Reader, DeletesAtTheEndOfATransactionOnly) {
  config->intfRestartQueryTimeIs(1, 1);
  config->intfRestartQueryTimeIs(2, 2);
  config->globalQuerierConfigIs();
  drain();
  auto const recorder = recorderOf(replica);
  // An end without a begin deletes nothing. Entry 1 is repeated with its old value, which notifies
  // nobody, and the abort does not close the transaction. The markers of 263 enclose a single
  // child, which they leave in place.
  b->receive(wire(markerRecord(4, 270, Marker::end), markerRecord(4, 270, Marker::begin),
                  record(4, 270, wire(1u, 1u)), markerRecord(4, 270, Marker::abort),
                  markerRecord(4, 263, Marker::begin), markerRecord(4, 263, Marker::end),
                  syncRecord(4, 2), syncRecord(4, 1)));
  EXPECT_THAT(recorder->heard(), IsEmpty());
  EXPECT_THAT(b->synced, SizeIs(2));
  b->receive(markerRecord(4, 270, Marker::end));
  // The begin still counts in spite of the abort: entry 2 was not repeated after it and goes,
  // while entry 1 stays.
  EXPECT_THAT(recorder->heard(), ElementsAre("intfRestartQueryTime[2]"));

  replica->globalQuerierConfig()->mtuIs(9000);
  EXPECT_THAT(deliver(*b, *a), ElementsAre("10 272"));
}

TEST_F(Reader, EndsATransactionAlthoughAListenerMakesTheDeletedChildrenAgain) {
  config->vlanConfigIs(10);
  config->vlanConfigIs(20);
  drain();
  // Without room the new children get no adapters, and look as stale as the old ones.
  stall(*b);
  // Adding 100 during the listener's own changes makes the nested calls return at once. The same
  // bound ends the test if the reader keeps deleting what the listener makes again.
  int calls = 0;
  auto const listener = listenTo(replica, [&](auto) {
    if (++calls > 100 || (replica->vlanConfig(10) && replica->vlanConfig(20))) return;
    calls += 100;
    replica->vlanConfigDelAll();
    replica->vlanConfigIs(10);
    replica->vlanConfigIs(20)->maxGroupsIs(5);
    calls -= 100;
  });
  b->receive(wire(markerRecord(4, 266, Marker::begin), markerRecord(4, 266, Marker::end)));
  // One for the first stale child, one for the other in vlanConfigDelAll, and two for the new
  // children. More would mean that the new ones had been deleted as stale.
  EXPECT_THAT(listener->heard(), SizeIs(4));
  expectEqualOnceDrained();
  EXPECT_EQ(config->vlanConfig(20)->maxGroups(), 5);
}

TEST_F(Reader, KeepsNoNeighbourInPlaceOfAnEntryThatAListenerHasDeleted) {
  auto const copy = make<IgmpContextStatus>(nullptr);
  replicate(make<IgmpContextStatus>(nullptr), copy);
  b->receive(record(8, 281, wire(IpAddr(2), true)));
  auto const listener = listenTo(copy, [&](auto) { copy->groupListDel(IpAddr(1)); });
  b->receive(wire(markerRecord(8, 281, Marker::begin), record(8, 281, wire(IpAddr(1), true)),
                  markerRecord(8, 281, Marker::end)));
  // The listener deletes entry 1 as soon as it arrives. If entry 2 were then marked as the one
  // just read, it would survive the end of the transaction, although it was not repeated.
  EXPECT_EQ(copy->groupListMap().count, 0u);
}

// Strings.

class Pieces : public LinkTest {
 protected:
  enum : uint8_t { middle, first, last };

  Pieces() { replicate(swForceConfigFactory("force"), copy); }
  static Wire piece(uint8_t flags, std::string_view text) {
    return record(4, 259, wire(flags, chars(text)));
  }

  Ptr<SwForceConfig> const copy = swForceConfigFactory("force");
};

TEST_F(Pieces, AreDroppedOnlyByAFirstPieceOrAMarkerOfTheirOwn) {
  // The second first piece discards "lost". Markers of attribute 258 do not touch the pieces, nor
  // does a record of 259 without payload, which sets the empty string.
  b->receive(wire(piece(first, "lost"), piece(first, "a"), markerRecord(4, 258, Marker::begin),
                  piece(middle, "b"), markerRecord(4, 258, Marker::abort), record(4, 259),
                  markerRecord(4, 258, Marker::end)));
  EXPECT_EQ(copy->forceDisabledReason(), "");
  b->receive(piece(last, "c"));
  EXPECT_EQ(copy->forceDisabledReason(), "abc");

  refusalOf(piece(last, "d"));
  refusalOf(piece(7, "d"));
  for (Marker const marker : {Marker::abort, Marker::end}) {
    // A marker of the attribute itself drops the pieces, so the last piece comes without a first
    // one and is refused.
    refusalOf(wire(piece(first, "d"), markerRecord(4, 259, marker), piece(last, "e")));
  }
  EXPECT_EQ(copy->forceDisabledReason(), "abc");
  b->receive(record(4, 259));
  EXPECT_EQ(copy->forceDisabledReason(), "");
}

TEST_F(Pieces, AreFreedWithTheirEntity) {
  Mox::EntityId const id = Mox::EntityId::fromPeer(4);
  b->receive(piece(first, "a"));
  EXPECT_TRUE(b->demuxer()->flowIn(id));
  b->receive(withdrawalRecord(4));
  EXPECT_FALSE(b->demuxer()->flowIn(id));
}

TEST_F(Pieces, GrowTo16MiBAndNoFurther) {
  std::string const half(512 * 1024, 'x');
  auto const fill = [&] {
    // 32 pieces of 512 KiB are exactly 16 MiB, and each stays below the 1 MiB that a payload may
    // have.
    for (int n = 0; n < 32; ++n) b->receive(piece(n == 0 ? first : middle, half));
  };
  fill();
  EXPECT_THAT(refusalOf(piece(middle, "x")), HasSubstr("too long"));
  // The refusal has dropped all that was collected, so there is nothing left to complete.
  refusalOf(piece(last, ""));
  EXPECT_EQ(copy->forceDisabledReason().length(), 0u);
  fill();
  // The bound is inclusive: an empty last piece completes a string of exactly 16 MiB.
  b->receive(piece(last, ""));
  EXPECT_EQ(copy->forceDisabledReason().length(), 16u << 20);
}

}  // namespace
