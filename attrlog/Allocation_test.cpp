// The ordinary way of a change allocates nothing, and a stalled connection little. This is a
// program of its own, because it replaces the allocator.

#include <gtest/gtest.h>

#include <functional>

#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/Link.h"
#include "model/testing/FailingAllocator.h"

namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Ptr;

// Sets the allocator's allowance to its maximum, so that nothing fails, and reads how far the
// action has brought it down.
size_t allocationsOf(auto action) {
  goodAllocations = SIZE_MAX;
  action();
  return SIZE_MAX - goodAllocations;
}

TEST(Allocation, NoneToWriteAValueOrAnEntryOrToApplyItWhereItExists) {
  auto const config = configFactory("snooping");
  auto const status = syncStatusFactory("status");
  auto const context = Mox::make<IgmpContextStatus>(nullptr);
  auto const vlan = config->vlanConfigIs(10);
  auto const reporter = status->vlanStatusIs(10)
                            ->negStatusIs(IpAddr("224.1.1.1"))
                            ->intfStatusIs(IntfId("Ethernet1"))
                            ->repStatusIs(IpAddr("10.0.0.1"));
  IpAddr const addr("10.0.0.2");
  // A change must do something different for 1 and for 2, or the measured call would have nothing
  // to write: robustness goes from 11 to 12, and the ordered entry from true to false.
  struct {
    char const* what;
    Ptr<Mox::Entity> root;
    std::function<void(uint32_t)> change;
  } const cases[] = {
      {"a number", config, [&](uint32_t n) { config->robustnessIs(n + 10); }},
      {"an enumeration of a child", config,
       [&](uint32_t n) { vlan->enabledIs(n % 2 ? vlanStateDefault : vlanStateDisabled); }},
      {"a value with fields", status,
       [&](uint32_t n) { reporter->modeIs(IgmpV3ModeState(Ombu::Igmp::filterModeInclude, n)); }},
      {"a counter", context, [&](uint32_t) { context->newIgmpReportInc(1); }},
      {"an entry", status, [&](uint32_t n) { reporter->srcIs(addr, n); }},
      {"an ordered entry", context, [&](uint32_t n) { context->groupListIs(addr, n % 2); }},
  };
  for (auto const& [what, root, change] : cases) {
    SCOPED_TRACE(what);
    Link const link;
    link.a->publish(root);
    link.drain();
    // The first change makes the entry, and the buffers have their size after it.
    change(1);
    link.drain();

    // The way of a record is measured in four steps: making the change, handing out the bytes,
    // applying them, and dropping what was sent.
    EXPECT_EQ(allocationsOf([&, &change = change] { change(2); }), 0u);
    Mox::Bytes record;
    EXPECT_EQ(allocationsOf([&] { record = link.a->output(); }), 0u);
    // The replica must still lag behind here, or receive would have nothing to apply.
    EXPECT_NE(stateOf(link.b->orphans.at(0)), stateOf(root));
    EXPECT_EQ(allocationsOf([&] { link.b->receive(record); }), 0u);
    EXPECT_EQ(allocationsOf([&] { link.a->outputDel(record.size()); }), 0u);
    EXPECT_EQ(stateOf(link.b->orphans.at(0)), stateOf(root));
  }
}

TEST(Allocation, ANewEntryCostsNoMoreThanWithoutAConnection) {
  auto const alone = configFactory("snooping");
  auto const published = configFactory("snooping");
  Link const link;
  link.a->publish(published);
  link.drain();
  // The unpublished twin gives the price of the entry itself, and the published one must cost
  // exactly as much.
  size_t const forTheEntry = allocationsOf([&] { alone->intfRestartQueryTimeIs(1, 1); });
  // This also shows that the library's allocations are counted.
  EXPECT_GT(forTheEntry, 0u);
  EXPECT_EQ(allocationsOf([&] { published->intfRestartQueryTimeIs(1, 1); }), forTheEntry);
  EXPECT_EQ(allocationsOf([&] { published->intfRestartQueryTimeDel(1); }), 0u);
}

TEST(Allocation, ACopyThatStallsHalfWayKeepsNoMoreKeysThanTheSurplus) {
  auto const context = Mox::make<IgmpContextStatus>(nullptr);
  auto const copy = Mox::make<IgmpContextStatus>(nullptr);
  for (uint32_t n = 1; n <= 10; ++n) context->groupListIs(IpAddr(n), true);
  Link const link;
  // With room for one byte the ten entries do not go over at once, so the loop below can stop when
  // the first has arrived.
  link.a->capacityIs(1);
  link.a->publish(context);
  link.b->follow(copy);
  while (copy->groupListMap().count == 0) carry(*link.a, *link.b);
  size_t const before = allocatedBytes;
  // These 99,900 keys are not in the map. The bound of 200,000 bytes leaves about 2 bytes for
  // each, so a connection that kept them all would exceed it.
  for (uint32_t n = 100; n < 100'000; ++n) context->groupListNotify(IpAddr(n));
  EXPECT_LT(allocatedBytes, before + 200'000);
}

TEST(Allocation, AStalledConnectionCostsAtMost10MBWhileGroupsComeAndGoInEveryVlan) {
  auto const status = statusFactory("status");
  for (uint16_t vlan = 1; vlan <= 4094; ++vlan) status->vlanStatusIs(vlan);
  Link const link;
  link.a->publish(status);
  link.drain();
  link.a->capacityIs(1);
  size_t const before = allocatedBytes;
  size_t most = before;
  // Each round puts a new group into all 4094 VLANs and takes it out again, 409,400 pairs in the
  // end. The bound below allows about 2,440 bytes for each VLAN.
  for (uint32_t round = 0; round < 100; ++round) {
    Kivu::EthAddr const group(Mox::format("01:00:5e:00:00:%02x", round));
    for (uint16_t vlan = 1; vlan <= 4094; ++vlan) {
      status->vlanStatus(vlan)->ethGroupIs(group);
      status->vlanStatus(vlan)->ethGroupDel(group);
    }
    most = std::max(most, allocatedBytes);
  }
  // Without growth nothing would have been noted, and the upper bound would show nothing.
  EXPECT_GT(most, before);
  EXPECT_LE(most - before, 10'000'000u);
  link.drain();
  EXPECT_TRUE(stateOf(link.b->orphans.at(0)) == stateOf(status));
}

}  // namespace
