// The way of a frame, beside lookups in a hash table: they are what packet access has to do at
// least.
#include <cstdlib>
#include <new>
#include <random>
#include <unordered_map>

#include "PortVlanPam.h"
#include "bench/Comparison.h"
#include "src-includes/IgmpSnooping/IgmpSnoopingTypes.h"

namespace {

// Times the delivery of a tagged frame from a port to its host, and the editing of a membership
// report, each against lookups in a hash table of 10,000 groups. Source hands out the frame, the
// port that the host's multiplexer makes lies in between, and Host receives it. This counter goes
// up with each call of the replaced operator new, so that deliver can prove that it needs no
// memory once it is running.
size_t allocations = 0;

}  // namespace

// Replaced to count.
void* operator new(size_t size) {
  // The replacement holds for the whole program, so other benchmarks are counted too. deliver
  // therefore looks only at the difference across its own loop.
  ++allocations;
  if (void* const memory = std::malloc(size)) return memory;
  throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
  // The memory comes from malloc, so both forms of delete must give it to free.
  std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

namespace bench {
namespace {

using Kivu::IntfId;
using Kivu::IpAddr;
using Kivu::Pkt;

constexpr size_t entryCount = 10'000;
constexpr size_t recordCount = 100;

std::vector<IpAddr> const& groups() {
  static auto const all = [] {
    std::mt19937 random(1);
    std::vector<IpAddr> addrs;
    while (addrs.size() < entryCount) addrs.emplace_back(0xe0000000 | (random() & 0xfffffff));
    return addrs;
  }();
  return all;
}

/** In each round as many lookups, of other keys than before. */
void lookUp(benchmark::State& state, size_t lookups) {
  std::unordered_map<IpAddr, bool, Hash> table;
  for (IpAddr const group : groups()) table[group] = false;
  size_t next = 0;
  for (auto _ : state) {
    for (size_t i = 0; i < lookups; ++i) {
      // Every key was put into the table above, so find does not miss. `next` runs on across
      // rounds and starts over after 10,000.
      benchmark::DoNotOptimize(table.find(groups()[next++ % entryCount])->second);
    }
  }
}

class Host : public Kivu::PortVlanPamManager {
 public:
  Host() : PortVlanPamManager("host") {}
  void doRxPkt(Bridging::VlanId vlan, IntfId, Mox::Ptr<Pkt> const&) override {
    // Adds up the VLANs to give the call a visible effect.
    vlans_ += vlan.value();
  }

 private:
  uint32_t vlans_ = 0;
};

/** Always has the same frame, in another VLAN each time. */
class Source : public Kivu::Pam {
 public:
  Mox::Ptr<Pkt> rxPkt() override {
    // Goes from 1 to 4094 and round again: a count of 0 gives 1, 4093 gives 4094, and 4094 gives
    // 1.
    Kivu::addPktVlanTag(frame_, static_cast<uint16_t>(vlan_++ % 4094 + 1));
    return frame_;
  }
  void txPkt(Mox::Ptr<Pkt> const&) override {}

 private:
  Mox::Ptr<Pkt> const frame_ = Mox::make<Pkt>(std::string(64, '\0').data(), 64);
  uint32_t vlan_ = 0;
};

void deliver(benchmark::State& state) {
  auto const host = Mox::make<Host>();
  auto const port = host->multiplexerIs(IntfId("Ethernet1"), host.ptr());
  // Source goes through all of these VLANs, so each is unblocked beforehand.
  for (uint16_t vlan = 1; vlan <= 4094; ++vlan) port->blockedIs(vlan, false);
  auto const source = Mox::make<Source>();
  port->innerPamIs(source);
  // One delivery ahead of the count, so that what is allocated only at the first does not matter.
  source->rxReady();
  size_t const before = allocations;
  for (auto _ : state) source->rxReady();
  if (allocations != before) Mox::fatalError("the delivery of a frame allocates memory");
}

/** An IP header, and a report with a record for each of some groups. */
std::string reportOn(size_t first) {
  // 20 bytes of IP header, 8 of report header and 100 records of 8 bytes: 828. What is not set
  // below stays zero, so a record has no sources and keeps to its 8 bytes.
  std::string report(20 + 8 + 8 * recordCount, '\0');
  // Writes in network order, high byte first: 828 is 0x033c and becomes 03 3c.
  auto const put = [&](size_t offset, uint16_t number) {
    report[offset] = static_cast<char>(number >> 8);
    report[offset + 1] = static_cast<char>(number);
  };
  // IP version 4, with a header of five words, or 20 bytes.
  report[0] = 0x45;
  put(2, static_cast<uint16_t>(report.size()));
  // The number of records stands in bytes 6 and 7 of the report, after the 20 of the IP header.
  put(26, recordCount);
  for (size_t i = 0; i < recordCount; ++i) {
    uint32_t const group = groups()[(first + i) % entryCount].number();
    // The group is the second half of its record, so the first one takes bytes 32 to 35.
    put(28 + 8 * i + 4, static_cast<uint16_t>(group >> 16));
    put(28 + 8 * i + 6, static_cast<uint16_t>(group));
  }
  return report;
}

void edit(benchmark::State& state) {
  auto const filtered = Mox::make<Ombu::Igmp::GroupList>();
  bool flag = false;
  // The flag alternates, beginning with true, so the consecutive groups of a report are mixed.
  for (IpAddr const group : groups()) filtered->groupIs(group, flag = !flag);
  std::vector<std::string> reports;
  for (size_t i = 0; i < entryCount; i += recordCount) reports.push_back(reportOn(i));
  size_t next = 0;
  for (auto _ : state) {
    std::string const& report = reports[next++ % reports.size()];
    // A new packet each time, since an edited one would not be the same work again. Making it is
    // part of the measured time.
    auto const pkt = Mox::make<Pkt>(report.data(), report.size());
    pkt->offsetFrontIs(20);
    bool const isEdited = Bridging::IgmpSnooping::doIgmpV3MembershipReportFilterEdit(
        pkt, filtered, Mox::make<Kivu::IpHdr>(pkt->data()));
    if (!isEdited) Mox::fatalError("a report was not edited");
  }
}

[[maybe_unused]] bool const registered = [] {
  compare("deliver a frame / a lookup", 5, deliver,
          [](benchmark::State& state) { lookUp(state, 1); });
  compare("edit 100 records / 100 lookups", 3, edit,
          [](benchmark::State& state) { lookUp(state, recordCount); });
  return true;
}();

}  // namespace
}  // namespace bench
