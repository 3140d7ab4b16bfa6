// The model beside plain structs in standard containers.
#include <malloc.h>

#include <limits>
#include <random>
#include <unordered_map>

#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"
#include "bench/Comparison.h"

namespace bench {
namespace {

using namespace Bridging::IgmpSnooping;
using Bridging::VlanId;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Ptr;

// Compares the model's trees and setters with plain structs in nested hash tables that use the
// same hash. Each tree class fills itself in its constructor and has a walk, so that liveAndDie
// can time a whole life, while compareTrees also builds one of each to report its bytes. Both
// sides draw their groups and interfaces from the same shared lists. The other benchmarks time
// single counters and a single setter. A static initializer at the end sets up the allocator and
// then registers everything.
template <class K, class V>
using PlainMap = std::unordered_map<K, V, Hash>;

// No ratio exceeds infinity, so such a comparison is never marked as missed.
constexpr double noTarget = std::numeric_limits<double>::infinity();

/** Builds, uses and deletes a tree in each round. */
template <class Tree>
void liveAndDie(benchmark::State& state) {
  // The temporary tree dies at the end of the statement, so its deletion is inside the measured
  // time.
  for (auto _ : state) benchmark::DoNotOptimize(Tree().walk());
}

// `parts` is the number of memberships or VLANs by which the bytes of a whole tree are divided.
// The trees are built here at once, during registration, and not when the benchmarks run.
template <class Ours, class Peer>
void compareTrees(std::string const& name, double target, size_t parts) {
  compare(name, target, liveAndDie<Ours>, liveAndDie<Peer>);
  // The pointer is null and never read. It only tells the lambda which type of tree to build.
  auto const report = [&]<class Tree>(std::string const& side, Tree*) {
    size_t const before = heapBytes();
    Tree const tree;
    reportBytes(name + ", each, " + side, (heapBytes() - before) / parts);
  };
  report("ours", static_cast<Ours*>(nullptr));
  report("peer", static_cast<Peer*>(nullptr));
}

// Who has joined which group. Each membership has a group, an interface, a reporter and three
// sources.

constexpr size_t membershipCount = 100'000;

// Goes round the 48 names: 0 gives Ethernet1, 47 gives Ethernet48, and 48 gives Ethernet1 again.
IntfId const& interface(uint32_t n) {
  static auto const all = [] {
    std::vector<IntfId> names;
    for (int i = 1; i <= 48; ++i) names.emplace_back(Mox::format("Ethernet%d", i));
    return names;
  }();
  return all[n % all.size()];
}

std::vector<IpAddr> const& randomGroups() {
  static auto const all = [] {
    std::mt19937 random(1);
    std::vector<IpAddr> addrs;
    while (addrs.size() < membershipCount) addrs.emplace_back(0xe0000000 | (random() & 0xfffffff));
    return addrs;
  }();
  return all;
}

class Memberships {
 public:
  Memberships() {
    for (IpAddr const group : randomGroups()) {
      // Interface, reporter, expiry and sources all derive from this number, so the two sides
      // build equal data without sharing more than the list of groups.
      uint32_t const n = group.number();
      auto const membership =
          context_->groupIs(group)->intfIs(interface(n))->membershipIs(IpAddr(0x0a000000 | n));
      membership->expireIs(n);
      for (uint32_t i = 0; i < 3; ++i) membership->sourceIs(IpAddr(n + i))->sourceAgeIs(i);
    }
  }
  // Adds up every expiry and source age, so that each entry is really visited and read. An
  // iterator is at its end when its entry is null.
  double walk() const {
    double sum = 0;
    for (IgmpContextStatus::GroupMap::IteratorConst g(context_->groupMap()); g.entry; g.advance()) {
      for (IgmpGroup::IntfMap::IteratorConst i(g.entry->child->intfMap()); i.entry; i.advance()) {
        for (IgmpIntfStatus::MembershipMap::IteratorConst m(i.entry->membershipMap()); m.entry;
             m.advance()) {
          sum += m.entry->expire();
          for (IgmpMembership::SourceMap::IteratorConst s(m.entry->sourceMap()); s.entry;
               s.advance()) {
            sum += s.entry->sourceAge();
          }
        }
      }
    }
    return sum;
  }

 private:
  Ptr<IgmpContextStatus> context_ = Mox::make<IgmpContextStatus>(nullptr);
};

// The same tree as nested tables: group, interface, reporter, source. operator[] makes a missing
// level on the way, and a number drawn twice finds the membership that is already there.
class PlainMemberships {
 public:
  PlainMemberships() {
    for (IpAddr const group : randomGroups()) {
      uint32_t const n = group.number();
      Membership& membership =
          groups_[group].intfs[interface(n)].memberships[IpAddr(0x0a000000 | n)];
      membership.expire = n;
      for (uint32_t i = 0; i < 3; ++i) membership.sources[IpAddr(n + i)].age = i;
    }
  }
  double walk() const {
    double sum = 0;
    for (auto const& [addr, group] : groups_) {
      for (auto const& [intfId, intf] : group.intfs) {
        for (auto const& [reporter, membership] : intf.memberships) {
          sum += membership.expire;
          for (auto const& [sourceAddr, source] : membership.sources) sum += source.age;
        }
      }
    }
    return sum;
  }

 private:
  struct Source {
    uint32_t age = 0;
  };
  struct Membership {
    // The work here touches only expire and sources. The other fields still count in the bytes of
    // a membership.
    double firstReport = 0;
    double lastReport = 0;
    double expire = 0;
    IgmpMembershipState state = membersPresent;
    Ombu::Igmp::IgmpVersion igmpVersion{};
    Ombu::Igmp::IgmpFilterMode filterMode{};
    PlainMap<IpAddr, Source> sources;
  };
  struct Intf {
    bool staticEntry = false;
    Ombu::Igmp::IgmpVersion lowestVersion{};
    PlainMap<IpAddr, Membership> memberships;
  };
  struct Group {
    PlainMap<IntfId, Intf> intfs;
  };

  PlainMap<IpAddr, Group> groups_;
};

// A configuration with every VLAN, and ten router interfaces in each.

constexpr uint16_t lastVlan = 4094;
// Must not exceed the 48 names of interface(), or names would repeat and a VLAN would get fewer
// entries.
constexpr uint32_t routerIntfs = 10;

class Configuration {
 public:
  Configuration() {
    for (uint16_t n = 1; n <= lastVlan; ++n) {
      auto const vlan = config_->vlanConfigIs(n);
      for (uint32_t i = 0; i < routerIntfs; ++i) vlan->routerIntfIs(interface(i), true);
    }
  }
  // Reads only the count, so nearly all of the measured time is building and deleting.
  size_t walk() const { return config_->vlanConfigMap().count; }

 private:
  Ptr<Config> config_ = configFactory("snooping");
};

class PlainConfiguration {
 public:
  PlainConfiguration() {
    for (uint16_t n = 1; n <= lastVlan; ++n) {
      Vlan& vlan = vlans_[n];
      for (uint32_t i = 0; i < routerIntfs; ++i) vlan.routerIntfs[interface(i)] = true;
    }
  }
  size_t walk() const { return vlans_.size(); }

 private:
  struct IpGroup {
    PlainMap<IntfId, bool> intfs;
  };
  // Only routerIntfs is filled. The empty tables and the null querier stay as they are, but their
  // size is part of the reported bytes.
  struct Vlan {
    VlanState enabled = vlanStateDefault;
    std::unique_ptr<VlanQuerierConfig> querier;
    PlainMap<IntfId, bool> routerIntfs;
    PlainMap<IpAddr, IpGroup> ipGroups;
    uint16_t maxGroups = 65535;
    immediateLeaveVlanState immediateLeave = immediateLeaveDefaultState;
    VlanReportFloodingConfigState reportFlooding = vlanReportFloodingDefault;
    PlainMap<IntfId, bool> switchPorts;
  };

  PlainMap<VlanId, Vlan> vlans_;
};

// Single values, which nobody listens to.

constexpr uint32_t increments = 1'000'000;
constexpr uint32_t interfaceCount = 64;

void countOurs(benchmark::State& state) {
  std::vector<Ptr<IgmpContextIntfCounter>> counters;
  while (counters.size() < interfaceCount) {
    counters.push_back(igmpContextIntfCounterFactory("Ethernet"));
  }
  for (auto _ : state) {
    for (uint32_t n = 0; n < increments; ++n) {
      // One round of the benchmark is a million of these, spread over 64 counters in turn:
      // increment 64 goes to the first counter again.
      counters[n % interfaceCount]->inPktIgmpV2ReportInc(1);
      benchmark::ClobberMemory();
    }
  }
}

void countPeer(benchmark::State& state) {
  std::vector<uint32_t> counters(interfaceCount);
  for (auto _ : state) {
    for (uint32_t n = 0; n < increments; ++n) {
      ++counters[n % interfaceCount];
      // Makes the compiler finish each write to memory. Without it, it could gather many
      // increments into one.
      benchmark::ClobberMemory();
    }
  }
}

void setOurs(benchmark::State& state) {
  auto const owner = vlanConfigFactory(10);
  VlanConfig& vlan = *owner;
  uint16_t value = 0;
  for (auto _ : state) {
    // The value differs from the last one each time, also when it wraps from 65535 to 0, so no set
    // can be skipped as unchanged.
    vlan.maxGroupsIs(++value);
    benchmark::ClobberMemory();
  }
}

void setPeer(benchmark::State& state) {
  struct Vlan {
    uint16_t maxGroups = 0;
  };
  auto const owner = std::make_unique<Vlan>();
  Vlan& vlan = *owner;
  // Lets the address escape, so that ClobberMemory below covers this object and the writes to it
  // are kept.
  benchmark::DoNotOptimize(vlan);
  uint16_t value = 0;
  for (auto _ : state) {
    ++value;
    // Compares first, as a setter does that passes over equal values. Here the branch is taken
    // each time.
    if (vlan.maxGroups != value) vlan.maxGroups = value;
    benchmark::ClobberMemory();
  }
}

// The variable exists for its initializer, which runs before main. The allocator is set first,
// because compareTrees builds trees at once.
[[maybe_unused]] bool const registered = [] {
  // Memory that goes back to the system would be measured again each time that it is needed.
  mallopt(M_TRIM_THRESHOLD, std::numeric_limits<int>::max());
  // Blocks with a mapping of their own go back to the system when freed, whatever the trim
  // threshold is. With no mappings allowed, large tables come from the heap too. The setting holds
  // for the whole process.
  mallopt(M_MMAP_MAX, 0);
  compareTrees<Memberships, PlainMemberships>("group memberships", 1.15, membershipCount);
  compareTrees<Configuration, PlainConfiguration>("configured VLANs", 1.5, lastVlan);
  compare("1,000,000 increments", noTarget, countOurs, countPeer);
  compare("set a value", 2.0, setOurs, setPeer);
  return true;
}();

}  // namespace
}  // namespace bench
