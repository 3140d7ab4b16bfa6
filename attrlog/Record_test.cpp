// The bytes, on which peers that were built at another time rely.

#include <fstream>
#include <set>

#include "IgmpProfile.h"
#include "IgmpQuerier.h"
#include "IgmpSnoopingStatus.h"
#include "ProxyTypes.h"
#include "attrlog/testing/Fixtures.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace Mox::NboAttrLog;
using namespace testing;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;

// In this namespace the name hides the struct Record of NboAttrLog, which the using directive
// makes visible only as if it were global.
class Record : public ConfigTest {
 protected:
  /** What has been written since the last call. It is applied too. */
  Wire written() {
    // Applying the bytes keeps the replica in step, so that a test can go on to use the copies at
    // the other end.
    Wire const bytes = take(*a);
    b->receive(bytes);
    return bytes;
  }
};

TEST_F(Record, OfAnAttributeIsItsHeaderAndItsItems) {
  config->robustnessIs(3);
  // Id 4 with its low word first, attribute 260, flag 0 and therefore a fixed length of 4, kind 0
  // and the closing zero byte; then the value.
  EXPECT_EQ(written(), fromHex("00000004 00000000 00000104 00 00000004 00000000 00 00000003"));
  config->restartQueryIntervalIs(1.5);
  EXPECT_EQ(
      written(),
      fromHex("00000004 00000000 00000106 01 00000000 00000000 00 00000008 3ff8000000000000"));
  config->switchPortIs(IntfId("Et1"), true);
  // The 8 bytes are four for the length of the name, three for the name and one for the bool.
  EXPECT_EQ(
      written(),
      fromHex("00000004 00000000 00000109 01 00000000 00000000 00 00000008 00000003 457431 01"));
  config->vlanConfigIs(10);
  // Kind 0x97 is 151, a child announcement. Its 10 bytes are the two of the key and the eight of
  // the child's new id, 8.
  EXPECT_EQ(written(), fromHex("00000004 00000000 0000010a 01 00000000 00000097 00 0000000a"
                               "000a 00000008 00000000"));
  config->vlanConfigDel(10);
  // fffffef6 is -266. The key alone names the child, so the id is not repeated.
  EXPECT_EQ(written(), fromHex("00000004 00000000 fffffef6 01 00000000 00000000 00 00000002 000a"));

  // Gets id 12, as its record below shows: the 8 of the deleted vlan is not given again.
  Ptr<IntfConfig> const intf = config->intfConfigIs(IntfId("Et1"));
  config->globalQuerierConfigIs();
  written();
  config->globalQuerierConfigDel();
  // A single child has no key, so its deletion has a fixed length of 0 and no payload.
  EXPECT_EQ(written(), fromHex("00000004 00000000 fffffef9 00 00000000 00000000 00"));
  intf->profileNameIs("ab");
  // The 03 marks a piece that is both first and last. The text has no length of its own but fills
  // the rest of the payload.
  EXPECT_EQ(written(),
            fromHex("0000000c 00000000 00000103 01 00000000 00000000 00 00000003 03 6162"));

  // The other end writes under the id with bit 1 flipped.
  replica->vlanDefaultEnabledIs(false);
  EXPECT_EQ(take(*b), fromHex("00000006 00000000 00000102 00 00000001 00000000 00 00"));
}

TEST_F(Record, OfARootIsAnnouncementStateAndSyncMode) {
  auto const group = make<IpGroup>(IpAddr("224.0.0.1"));
  a->publish(group);
  // The 0x3e is 62 bytes in three sections, each with a byte for its kind and four for its length:
  // 5 + 35 for the type name, 5 + 4 for the address, 5 + 8 for the id. Two transaction markers
  // with no entry between them and the sync mode follow, under id 8.
  EXPECT_EQ(written(),
            wire(fromHex("00000001 00000000 00000088 01 00000000 00000000 00 0000003e"
                         "01 00000023 0000001f"),
                 chars("Bridging::IgmpSnooping::IpGroup"),
                 fromHex("03 00000004 e0000001 04 00000008 00000008 00000000"
                         "00000008 00000000 00000103 00 00000005 00000001 00 00 00000000"
                         "00000008 00000000 00000103 00 00000005 00000001 00 02 00000000"
                         "00000008 00000000 00000087 00 00000004 00000000 00 00000001")));
  a->withdraw(group);
  EXPECT_EQ(written(), fromHex("00000001 00000000 ffffff78 01 00000000 00000000 00 00000008"
                               "00000008 00000000"));
}

TEST_F(Record, HasAReferenceAsOneNumber) {
  reconnect();
  auto const querier = make<Ombu::Igmp::QuerierConfig>("q");
  auto const collection = Igmp::Snooping::Proxy::ombuQuerierConfigCollFactory("all");
  a->publish(querier);
  a->publish(collection);
  written();
  collection->querierConfigIs(10, querier);
  // The reference to entity 4 has its high word first, unlike the id in the header, where 8 reads
  // 00000008 00000000.
  EXPECT_EQ(written(), fromHex("00000008 00000000 00000102 01 00000000 00000000 00 0000000a"
                               "000a 00000000 00000004"));
}

TEST_F(Record, ThatIsNotCommittedLeavesNothingBehind) {
  // Header and item are written but never committed. They must neither be sent alone nor end up in
  // front of the next record.
  a->out()->nextHeaderIs({Mox::EntityId{4}, 262});
  a->out() << TransactToken::open << 1.5;
  EXPECT_THAT(a->output(), IsEmpty());
  config->robustnessIs(3);
  EXPECT_THAT(deliver(*a, *b), ElementsAre("4 260"));
}

TEST_F(Record, AnnouncesASingleChildWithTheArgumentsOfItsMutator) {
  auto const querier = Igmp::querierConfigFactory("q");
  auto const copy = Igmp::querierConfigFactory("q");
  replicate(querier, copy);
  auto const recorder = recorderOf(copy);
  querier->ombuQuerierConfigIs("a");
  written();
  querier->ombuQuerierConfigIs("b");
  int const id = static_cast<int>(querier->moxTable.attribute("ombuQuerierConfig")->id);
  // The new child replaces the old one by its announcement alone, without a record of deletion. It
  // gets 16, after 4 for the config, 8 for the querier and 12 for the first child.
  EXPECT_EQ(written(), childRecord(8, id, fromHex("00000001 62"), 16));
  EXPECT_EQ(copy->ombuQuerierConfig()->name(), "b");
  EXPECT_THAT(recorder->heard(), ElementsAre("ombuQuerierConfig", "ombuQuerierConfig"));
  // The config, the querier and the new child; the adapter of the replaced child is gone.
  EXPECT_EQ(b->demuxer()->adapters(), 3u);
}

TEST_F(Record, LeavesOutWhatStaysInItsProcessOrIsDerived) {
  auto const querier = Igmp::querierConfigFactory("q");
  auto const copy = Igmp::querierConfigFactory("q");
  auto const status = make<IgmpContextStatus>(nullptr);
  replicate(querier, copy);
  replicate(status, make<IgmpContextStatus>(nullptr));
  auto const recorder = recorderOf(copy);
  status->groupIs(IpAddr("224.1.1.1"));
  for (uint16_t const vlan : {4094, 0}) {
    querier->primaryVlanIs(Bridging::VlanIdOrNone(vlan));
    // The one record is that of primaryVlan. In the first round this also shows that the group set
    // on the status is not sent. The derived primaryVlanQuerier is not sent either, yet the copy
    // has the same value.
    EXPECT_THAT(deliver(*a, *b), SizeIs(1));
    EXPECT_EQ(copy->primaryVlanQuerier(), querier->primaryVlanQuerier());
    EXPECT_THAT(recorder->heard(), ElementsAre("primaryVlan"));
  }
  int const primaryVlan = static_cast<int>(querier->moxTable.attribute("primaryVlan")->id);
  refusalOf(record(8, primaryVlan, wire(uint16_t{4095})));
}

/** A value must be written as these bytes, be read from them, and not be read from fewer. */
template <class T>
void expectByteForm(T const& value, char const* hex) {
  SCOPED_TRACE(typeid(T).name());
  Wire const bytes = fromHex(hex);
  auto const connection = make<End>("b");
  Ptr<Out> const out = connection->out();
  out << value;
  EXPECT_THAT(out->bytes(), ElementsAreArray(bytes));

  auto const in = make<In>(bytes);
  // The value that was read is compared by writing it again, so T needs no comparison of its own.
  EXPECT_EQ(wire(T(in.ptr(), Mox::StreamBogon())), bytes);
  EXPECT_THAT(in->unread(), IsEmpty());
  // A type without fields has no last byte that could be taken away, and first() must not be asked
  // for size 0 - 1.
  if (bytes.empty()) return;
  in->unreadIs(std::span(bytes).first(bytes.size() - 1));
  EXPECT_THROW(T(in.ptr(), Mox::StreamBogon()), Mox::RangeException);
}

TEST(ByteForm, OfAValueIsItsFieldsInOrder) {
  IpAddr const low("10.0.0.1");
  IpAddr const high("224.0.0.9");
  IntfId const port("Et1");
  expectByteForm(low, "0a000001");
  expectByteForm(Kivu::EthAddr("01:00:5e:00:00:09"), "01005e000009");
  expectByteForm(port, "00000003 457431");
  expectByteForm(Bridging::VlanId(4094), "0ffe");
  expectByteForm(Bridging::VlanIdOrNone(0), "0000");
  expectByteForm(IgmpProfile::Range(low, high), "0a000001 e0000009");
  expectByteForm(IgmpV3ModeState(Ombu::Igmp::filterModeExclude, 1.5), "00000001 3ff8000000000000");
  expectByteForm(IgmpContextStatus::NoQuerierLogInfo(low, port, high),
                 "0a000001 00000003 457431 e0000009");
  expectByteForm(Proxy::PortKey(10, port), "000a 00000003 457431");
  expectByteForm(Igmp::Snooping::Proxy::Defaults(), "");
  expectByteForm(IgmpSnoopingRestartConstants(), "");

  // The vlan is 4095 and the empty port name is complete, so the exception stems from the range of
  // the vlan and not from missing bytes.
  Wire const badVlan = fromHex("0fff 00000000");
  EXPECT_THROW(Proxy::PortKey(make<In>(badVlan).ptr(), Mox::StreamBogon()), Mox::RangeException);
}

/** An attribute as a line of Record_test.expected. */
std::string lineOf(TypeLog const& log, LoggedAttribute const& a) {
  MsgHeader const set = a.setHeader({});
  MsgHeader const del = a.deleteHeader({});
  std::ostringstream line;
  // The dirty bit is written as its position: a mask of 8 gives 3.
  line << log.table().fullName << ' ' << set.attributeId << ' ' << a.table->name << ' '
       << std::countr_zero(a.bit) << ' ' << set.length.isVariable << ' ' << set.length.fixed << ' '
       << static_cast<uint32_t>(set.kind) << ' ';
  // An attribute that is neither a collection nor has children gets dashes in place of the header
  // for deletion.
  if (!a.isCollection() && !a.hasChildren()) return line.str() + "- -";
  line << del.length.isVariable << ' ' << del.length.fixed;
  return line.str();
}

TEST(TypeLog, DerivesTheHeadersAndDirtyBitsThatPeersRelyOn) {
  std::set<std::string> derived;
  for (Mox::TypeTable const* const type : replicatedTypes()) {
    TypeLog const& log = *TypeLog::of(*type->descriptor);
    for (LoggedAttribute const& a : log.attributes()) derived.insert(lineOf(log, a));
  }
  std::ifstream file(EXPECTED_HEADERS);
  for (std::string line; std::getline(file, line);) {
    // Each line that is found is taken out of the set, so what remains afterwards is derived but
    // not expected. If the file cannot be opened, the loop does not run and each derived line
    // fails below.
    EXPECT_TRUE(line.starts_with('#') || derived.erase(line)) << "no longer so: " << line;
  }
  for (auto const& line : derived) ADD_FAILURE() << "Record_test.expected lacks: " << line;
}

}  // namespace
