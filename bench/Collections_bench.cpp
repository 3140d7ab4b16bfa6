// Finding and walking the entries of hashed collections.
#include <boost/intrusive/unordered_set.hpp>

#include <algorithm>
#include <bit>
#include <map>
#include <memory>
#include <numeric>
#include <random>
#include <vector>

#include "bench/Comparison.h"
#include "framework/collections/HashMap.h"
#include "platform/Addresses.h"
#include "platform/Vlan.h"

namespace bench {
namespace {

namespace intrusive = boost::intrusive;
using PeerLink = intrusive::unordered_set_base_hook<intrusive::store_hash<true>>;

/** The same counted object for both sides. Only the link differs, as the containers demand. */
template <class K, class Link>
struct Entry : Mox::PtrInterface, Link {
  explicit Entry(K const& k) : key(k) {}
  K const& fwkKey() const { return key; }

  K key;
  // The same in each entry, so a walk's sum is the number of entries. Reading it makes a walk
  // touch each entry's memory and not just the links.
  uint32_t value = 1;
};

template <class K>
class Ours {
 public:
  using Item = Entry<K, Mox::HashMapLink>;
  using Map = Mox::HashMap<Item, K, uint32_t>;

  // Takes the size only so that Filled can build either container in the same way.
  explicit Ours(size_t) {}
  void add(Mox::Ptr<Item> const& item) { map_.newMemberG(item); }
  Item const* find(K const& key) const { return map_[key]; }
  uint32_t walk() const {
    uint32_t sum = 0;
    for (typename Map::IteratorConst it(map_); it.entry; it.advance()) sum += it.entry->value;
    return sum;
  }

 private:
  Map map_;
};

template <class K>
class Peer {
 public:
  using Item = Entry<K, PeerLink>;

  /** As many buckets as our map has for so many entries. */
  explicit Peer(size_t size)
      : buckets_(std::bit_ceil(size)), set_({buckets_.data(), buckets_.size()}) {}
  // The set merely links items and owns none, so the reference is stored first. An item whose key
  // is already present would stay unlinked, hence keys must be distinct.
  void add(Mox::Ptr<Item> const& item) {
    items_.push_back(item);
    set_.insert(*item);
  }
  // Looks up by the bare key, so no Item is built. The stored hashes are compared before the keys,
  // which spares most comparisons of unequal texts.
  Item const* find(K const& key) const {
    auto const found = set_.find(key);
    return found == set_.end() ? nullptr : &*found;
  }
  uint32_t walk() const {
    uint32_t sum = 0;
    for (Item const& item : set_) sum += item.value;
    return sum;
  }

 private:
  struct KeyOf {
    using type = K;
    K const& operator()(Item const& item) const { return item.key; }
  };
  using Set =
      intrusive::unordered_set<Item, intrusive::base_hook<PeerLink>, intrusive::key_of_value<KeyOf>,
                               intrusive::hash<Hash>, intrusive::power_2_buckets<true>,
                               intrusive::compare_hash<true>>;

  /** Owns the items, and outlives the set. */
  std::vector<Mox::Ptr<Item>> items_;
  // The set uses this array in place and never resizes it. It must be declared before the set,
  // whose construction reads its address and whose destruction still needs it. Sizes are powers of
  // two, as the set's options demand: 10,000 entries get 16,384 buckets, and 4094 get 4096.
  std::vector<typename Set::bucket_type> buckets_;
  Set set_;
};

// Different numbers must give different keys. K can't be deduced, so callers name it, and a new
// key type needs its own specialization.
template <class K>
K keyOf(uint32_t n);
template <>
Kivu::IpAddr keyOf(uint32_t n) {
  return Kivu::IpAddr(0xe0000000 + n);
}
template <>
Kivu::IntfId keyOf(uint32_t n) {
  // Number 130 becomes "Ethernet2/2".
  return Kivu::IntfId(Mox::format("Ethernet%u/%u", n / 64, n % 64));
}
template <>
Bridging::VlanId keyOf(uint32_t n) {
  // Skips 0. With 4094 entries the present keys are 1 to 4094 and the absent ones 4095 to 8188,
  // which still fit 16 bits.
  return Bridging::VlanId::raw(static_cast<uint16_t>(n + 1));
}

/** A container whose entries lie about the heap, as they do in a process that has run for long. */
template <class Container, class K>
struct Filled {
  explicit Filled(uint32_t size) : container(size) {
    // The fixed seed gives both containers the same order of insertion and the same gaps.
    std::mt19937 random(1);
    std::vector<uint32_t> numbers(size);
    std::iota(numbers.begin(), numbers.end(), 0);
    std::shuffle(numbers.begin(), numbers.end(), random);
    for (uint32_t const n : numbers) {
      container.add(Mox::make<typename Container::Item>(keyOf<K>(n)));
      between.push_back(std::make_unique<char[]>(random() % 128));
    }
  }

  // Kept as long as the container, so that the gaps between entries stay occupied.
  std::vector<std::unique_ptr<char[]>> between;
  Container container;
};

/** Made at first use, and kept for the other benchmarks of the run. */
template <class Container, class K>
Container const& filled(uint32_t size) {
  static std::map<uint32_t, Filled<Container, K>> bySize;
  // Builds only if the size is new. Nodes of a std::map don't move, so references given out
  // earlier remain valid.
  return bySize.try_emplace(size, size).first->second.container;
}

/** Texts of their own, in random order. */
template <class K>
std::vector<K> const& keys(uint32_t from, uint32_t size) {
  // Depends on the key type alone, so both containers are asked for the very same key objects in
  // the same order.
  static std::map<std::pair<uint32_t, uint32_t>, std::vector<K>> all;
  auto& found = all[{from, size}];
  if (!found.empty()) return found;
  for (uint32_t n = from; n < from + size; ++n) found.push_back(keyOf<K>(n));
  std::shuffle(found.begin(), found.end(), std::mt19937(2));
  return found;
}

template <class Container, class K>
void find(benchmark::State& state, uint32_t size, bool isPresent) {
  auto const& container = filled<Container, K>(size);
  // Entries hold the numbers from 0 to size - 1, so keys that start at size are all absent.
  auto const& sought = keys<K>(isPresent ? 0 : size, size);
  size_t next = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(container.find(sought[next]));
    // Wraps by comparison, which keeps a division out of the timed loop.
    if (++next == size) next = 0;
  }
}

template <class Container, class K>
void walk(benchmark::State& state, uint32_t size) {
  auto const& container = filled<Container, K>(size);
  for (auto _ : state) benchmark::DoNotOptimize(container.walk());
}

template <class K>
void compareFind(std::string const& keyName, uint32_t size) {
  for (bool const isPresent : {true, false}) {
    std::string const what = isPresent ? "present" : "absent";
    compare(
        "find " + what + " " + keyName + " among " + std::to_string(size), isPresent ? 1.1 : 1.4,
        [=](auto& state) { find<Ours<K>, K>(state, size, isPresent); },
        [=](auto& state) { find<Peer<K>, K>(state, size, isPresent); });
  }
}

// Runs while globals are initialized; the value exists only to trigger that.
[[maybe_unused]] bool const registered = [] {
  using Kivu::IpAddr;
  reportBytes("value entry, from IpAddr to a number", sizeof(Ours<IpAddr>::Item));
  compareFind<Bridging::VlanId>("VlanId", 4094);
  for (uint32_t const size : {10'000, 100'000}) {
    compareFind<IpAddr>("IpAddr", size);
    compareFind<Kivu::IntfId>("IntfId", size);
    compare(
        "walk " + std::to_string(size), size == 100'000 ? 0.6 : 1.0,
        [=](auto& state) { walk<Ours<IpAddr>, IpAddr>(state, size); },
        [=](auto& state) { walk<Peer<IpAddr>, IpAddr>(state, size); });
  }
  return true;
}();

}  // namespace
}  // namespace bench
