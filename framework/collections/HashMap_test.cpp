/*
 * Checks the order of the hashed map, its growth and shrinking, and its release of entries. Most
 * tests fill a map with `Number` entries and compare a walk with the expected keys. An entry can
 * run `atEnd` from its destructor, which lets a test change the map while it is being emptied.
 */
#include "framework/collections/HashMap.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <vector>

namespace Mox {
namespace {

struct Number : PtrInterface, HashMapLink {
  explicit Number(uint32_t k) : key(k) {}
  ~Number() override {
    if (atEnd) atEnd();
  }
  uint32_t fwkKey() const { return key; }

  uint32_t key;
  std::function<void()> atEnd;
};
using Numbers = HashMap<Number, uint32_t, Number>;

std::vector<uint32_t> keys(Numbers const& map) {
  std::vector<uint32_t> found;
  for (Numbers::IteratorConst it(map); it.entry; it.advance()) found.push_back(it.entry->key);
  return found;
}

TEST(HashMap, WalksInOrderOfReversedHashes) {
  Numbers map;
  for (uint32_t k = 0; k < 16; ++k) map.newMemberG(make<Number>(k));
  // The lowest bit of a key weighs most: 8 reverses to 0x10000000 and 4 to 0x20000000, so 8 comes
  // first, and every odd key follows the even ones.
  EXPECT_EQ(keys(map),
            (std::vector<uint32_t>{0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}));
}

// On the way the map leaves its built-in bucket, doubles, and returns to that bucket.
TEST(HashMap, KeepsItsOrderAtEverySize) {
  Numbers map;
  std::map<uint32_t, uint32_t> keysByHash;
  for (uint32_t step = 0; step < 140; ++step) {
    uint32_t const key = mix(step % 70);
    if (step < 70) {
      map.newMemberG(make<Number>(key));
      keysByHash[bitReverse(key)] = key;
    } else {
      ASSERT_TRUE(map.deleteMember(Ptr<Number>(map[key])));
      keysByHash.erase(bitReverse(key));
    }
    std::vector<uint32_t> expected;
    for (auto const& [hash, kept] : keysByHash) {
      ASSERT_TRUE(map[kept]) << "step " << step;
      // The one reference is that of the bucket or the previous entry. Splitting and joining
      // chains must neither leak nor drop it.
      ASSERT_EQ(map[kept]->references(), 1u);
      expected.push_back(kept);
    }
    ASSERT_EQ(keys(map), expected) << "step " << step;
    std::vector<uint32_t> visited;
    map.forEachUnordered([&](PtrInterface& n) { visited.push_back(static_cast<Number&>(n).key); });
    ASSERT_TRUE(std::ranges::is_permutation(visited, expected)) << "step " << step;
  }
}

// Some members read their key from another object.
TEST(HashMap, FindsAMemberWhoseKeyHasChangedByItself) {
  Numbers map;
  for (uint32_t k = 0; k < 16; ++k) map.newMemberG(make<Number>(k));
  Numbers::Iterator it(map, 4);
  // The entry keeps the hash it was linked under, 0x20000000, so it can still be unlinked by
  // identity. The walk also goes on from that hash and reaches 12, at 0x30000000.
  it.entry->key = 1;
  EXPECT_EQ(map[4], nullptr);
  EXPECT_TRUE(map.deleteMember(it.entry));
  EXPECT_FALSE(map.deleteMember(it.entry));
  EXPECT_EQ(map.count, 15u);
  it.advance();
  EXPECT_EQ(it.entry->key, 12u);
}

TEST(HashMap, KeepsAnEntryThatIsInsertedAgain) {
  Numbers map;
  for (uint32_t k = 0; k < 3; ++k) map.newMemberG(make<Number>(k));
  EXPECT_EQ(map.newMemberG(Ptr<Number>(map[0])), nullptr);
  EXPECT_EQ(keys(map), (std::vector<uint32_t>{0, 2, 1}));
}

TEST(HashMap, IsEmptiedWhileTheEndOfAnEntryRemovesOthers) {
  Numbers map;
  for (uint32_t k = 0; k < 1024; ++k) map.newMemberG(make<Number>(k));
  // The odd numbers come after the even ones. So few stay that the map takes fewer buckets.
  map[1]->atEnd = [&] {
    // When 1 ends, 511 entries are left in 1024 buckets. Removing all but 64 brings the count
    // below 128, and the buckets are halved to 512. The emptying stood at bucket 512, which no
    // longer exists, and must wrap round to 0 to find the rest.
    for (uint32_t k = 3; k < 1024; k += 2) {
      if (k % 16 != 3) map.deleteMember(Ptr<Number>(map[k]));
    }
  };
  map.emptyAllBuckets();
  EXPECT_EQ(map.count, 0u);
  EXPECT_EQ(keys(map), std::vector<uint32_t>());
}

struct SameHash {
  uint32_t number;

  uint32_t reversedHash() const { return 1; }
  auto operator<=>(SameHash const&) const = default;
};

// Packets choose the keys. An end that nests a call for each entry would exhaust the stack.
TEST(HashMap, DropsALongChain) {
  struct Link : PtrInterface, HashMapLink {
    explicit Link(uint32_t number) : key{number} {}
    SameHash fwkKey() const { return key; }
    SameHash key;
  };
  HashMap<Link, SameHash, Link> map;
  // Keys go in from high to low so that each is linked at the front of the chain. The other way
  // round, each insertion would walk the whole chain.
  for (uint32_t k = 300'000; k > 0; --k) map.newMemberG(make<Link>(k));
  EXPECT_EQ(map.count, 300'000u);
}

}  // namespace
}  // namespace Mox
