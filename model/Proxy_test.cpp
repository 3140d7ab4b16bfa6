/*
 * Checks the proxy's default values, its keyed collections and the text form of its port keys.
 * Tests call a setter, a counter or a delete, then compare the result, the number of entries, the
 * write counter or the notices that a recorder collected since it was last asked. Where an object
 * has to die, its recorder is made weak first, so that listening does not keep it alive.
 */
#include <gmock/gmock.h>

#include "ProxyTypes.h"
#include "model/testing/Recorder.h"

namespace {

using Bridging::VlanId;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::make;
using Mox::Ptr;
using testing::ElementsAre;
using testing::IsEmpty;
using namespace Bridging::IgmpSnooping::Proxy;

using Querier = Ombu::Igmp::QuerierConfig;
using Queriers = Igmp::Snooping::Proxy::OmbuQuerierConfigColl;

TEST(ProxyDefaults, AreThoseOfAVersion2Querier) {
  Igmp::Snooping::Proxy::Defaults const defaults;
  EXPECT_EQ(defaults.querierVersionDefault(), Ombu::Igmp::igmpVersion2);
  EXPECT_EQ(defaults.robustness(), 2);
  EXPECT_EQ(defaults.queryIntervalDefault(), 125);
  EXPECT_EQ(defaults.queryResponseIntervalDefault(), 10);
  EXPECT_EQ(defaults.lastMemberQueryIntervalDefault(), 1);
  EXPECT_EQ(defaults.lastMemberQueryCountDefault(), 0u);
  EXPECT_EQ(defaults.startupQueryIntervalDefault(), 0);
  EXPECT_EQ(defaults.startupQueryCountDefault(), 0u);
}

TEST(OmbuQuerierConfigColl, HasNoEntryWithoutAQuerier) {
  auto const queriers = Igmp::Snooping::Proxy::ombuQuerierConfigCollFactory("queriers");
  auto const recorder = make<Recorder<Queriers>>(queriers);
  auto const first = make<Querier>("first");
  auto const second = make<Querier>("second");
  struct {
    Ptr<Querier> querier;
    // Added to the write counter as 0 or 1. Setting the same querier again, or null where there is
    // no entry, is no change; replacing first by second is one change with one notice, not a
    // removal and an addition.
    bool isChange;
  } const steps[] = {{nullptr, false}, {first, true},   {first, false},
                     {second, true},   {nullptr, true}, {nullptr, false}};
  for (auto const& step : steps) {
    uint32_t const writes = queriers->writeCounter();
    queriers->querierConfigIs(10, step.querier);
    EXPECT_EQ(queriers->querierConfig(10), step.querier);
    EXPECT_EQ(queriers->querierConfigMap().count, step.querier ? 1u : 0u);
    EXPECT_EQ(queriers->writeCounter(), writes + step.isChange);
    EXPECT_EQ(recorder->heard(), step.isChange ? Heard{"querierConfig[10]"} : Heard{});
  }
  // The variable and two steps make three references. A fourth would mean that the collection
  // still holds the querier it gave up.
  EXPECT_EQ(first->references(), 3u) << "the steps hold it twice";
  queriers->querierConfigIs(10, first);
  EXPECT_EQ(queriers->querierConfigDel(10), first);
  EXPECT_EQ(queriers->querierConfigDel(10), nullptr);
}

// What a dying object refers to may die with it, and finds no way back to it.
TEST(OmbuQuerierConfigColl, LosesItsListenersBeforeItsReferences) {
  struct Watcher : Recorder<Querier> {
    using Recorder::Recorder;
    // Runs when the querier has lost its last reference. By then the recorder must already be cut
    // off from the collection.
    void onZeroReferences() override { isAlone = !recorder->notifier(); }
    Recorder<Queriers> const* recorder = nullptr;
    bool isAlone = false;
  };
  auto queriers = Igmp::Snooping::Proxy::ombuQuerierConfigCollFactory("queriers");
  auto const recorder = make<Recorder<Queriers>>(queriers);
  recorder->isWeakReferenceIs(true);
  auto querier = make<Querier>("querier");
  auto const watcher = make<Watcher>(querier);
  watcher->isWeakReferenceIs(true);
  watcher->recorder = recorder.ptr();
  queriers->querierConfigIs(10, querier);
  // From here the collection alone keeps the querier, so dropping the collection in the next line
  // ends both.
  querier = nullptr;
  queriers = nullptr;
  EXPECT_TRUE(watcher->isAlone);
}

// The counters have 16 bits: 0 - 1 gives 65535, and 65535 + 2 gives 1. Adding 0 returns the value
// without a notice.
TEST(SourceCount, WrapsAroundAndKeepsItsEntries) {
  auto const counts = sourceCountFactory();
  auto const recorder = make<Recorder<SourceCount>>(counts);
  EXPECT_EQ(counts->starGCountDec(1), 65535);
  EXPECT_EQ(counts->starGCountInc(0), 65535);
  EXPECT_EQ(counts->starGCountInc(2), 1);
  EXPECT_THAT(recorder->heard(), ElementsAre("starGCount", "starGCount"));

  IpAddr const source("10.0.0.1");
  // Adding 0 to a source that has no entry creates one, silently.
  EXPECT_EQ(counts->includeInc(source, 0), 0);
  EXPECT_EQ(counts->includeMap().count, 1u);
  EXPECT_THAT(recorder->heard(), IsEmpty());
  EXPECT_EQ(counts->includeDec(source, 1), 65535);
  EXPECT_EQ(counts->includeInc(source, 1), 0);
  EXPECT_EQ(counts->excludeDec(source, 1), 65535);
  EXPECT_EQ(counts->includeMap().count, 1u);
  EXPECT_EQ(counts->includeDel(source), 0);
  // Returns 0 as the call before it did, although there is no entry now. What tells them apart is
  // the notice, which comes once.
  EXPECT_EQ(counts->includeDel(source), 0);
  EXPECT_THAT(recorder->heard(), ElementsAre("include['10.0.0.1']", "include['10.0.0.1']",
                                             "exclude['10.0.0.1']", "include['10.0.0.1']"));
}

// The second row shows that the four characters ahead of the number need not be "Vlan", and that
// 010 is read as 10. An empty text gives the default key, VLAN 1 without an interface.
TEST(PortKey, IsReadFromItsText) {
  struct {
    char const* text;
    PortKey key;
  } const cases[] = {
      {"Vlan10Ethernet1", {10, IntfId("Ethernet1")}},
      {"1234010Ethernet1", {10, IntfId("Ethernet1")}},
      {"Vlan4094", {4094, IntfId()}},
      {"", {1, IntfId()}},
  };
  for (auto const& c : cases) EXPECT_EQ(PortKey(c.text), c.key) << c.text;
  EXPECT_EQ(PortKey().stringvalue(), "Vlan1");
  EXPECT_EQ(valueToStrep(cases[0].key), "Vlan10Ethernet1");

  PortKey key = cases[0].key;
  // Numbers outside 1 to 4094, a missing number and a text that is too short are refused.
  for (char const* text : {"Vlan0Ethernet1", "Vlan4095Ethernet1", "VlanEthernet1", "Vl", "Vlan"}) {
    EXPECT_THROW(key.handleInit(text), Mox::RangeException) << text;
  }
  EXPECT_EQ(key, cases[0].key) << "a failure leaves the key as it was";
}

// Characters are compared, not numbers: "Vlan10Ethernet1" comes before "Vlan2Ethernet1" because
// '1' is less than '2'.
TEST(PortKey, IsOrderedByItsText) {
  PortKey const two(2, IntfId("Ethernet1"));
  PortKey const ten(10, IntfId("Ethernet1"));
  EXPECT_TRUE(ten < two && two > ten && ten <= two && two >= ten);
  EXPECT_FALSE(two < two || two < ten);
}

// "Vlan12x" is the text of three keys. Their entries share a hash, and must not be mixed up.
TEST(AdapterVlanConfig, TellsKeysWithOneTextApart) {
  auto const adapter = adapterVlanConfigFactory(10);
  auto const recorder = make<Recorder<AdapterVlanConfig>>(adapter);
  PortKey const keys[] = {{1, IntfId("2x")}, {12, IntfId("x")}};
  for (auto const& key : keys) {
    // The second call finds the key in place and stays silent, so one notice is expected per key.
    for (int i = 0; i < 2; ++i) adapter->hostKeyIs(key, true);
    EXPECT_THAT(recorder->heard(), ElementsAre("hostKey[Vlan12x]"));
  }
  EXPECT_EQ(adapter->hostKeyMap().count, 2u);
  EXPECT_TRUE(adapter->hostKeyDel(keys[0]));
  EXPECT_FALSE(adapter->hostKeyDel(keys[0]));
  EXPECT_TRUE(adapter->hostKey(keys[1]));
}

TEST(PortVlanMapping, KeepsTheVlansOfAnInterface) {
  auto mapping = portVlanMappingFactory();
  auto const recorder = make<Recorder<PortVlanMapping>>(mapping);
  recorder->isWeakReferenceIs(true);
  IntfId const intf("Ethernet1");
  Ptr<PortVlanMapping::PortVlanInfo> const info = mapping->portInfoIs(intf);
  EXPECT_EQ(mapping->portInfoIs(intf), info);
  // A change inside the child is not passed on to the listeners of the mapping.
  info->vlanIs(10, true);
  EXPECT_THAT(recorder->heard(), ElementsAre("portInfo['Ethernet1']"));
  // The mapping gives up its entry as it dies, but the child lives on through info and keeps its
  // VLAN.
  mapping = nullptr;
  EXPECT_THAT(recorder->heard(), ElementsAre("5", "portInfo['Ethernet1']"));
  EXPECT_TRUE(info->vlan(10));
}

}  // namespace
