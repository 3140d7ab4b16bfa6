/*
 * Checks the order in which a HashMap is walked, using a small entry type that is its own value.
 */
#include "framework/HashMap.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace Mox {
namespace {

struct Number : PtrInterface, HashMapLink {
  explicit Number(uint32_t k) : key(k) {}
  uint32_t fwkKey() const { return key; }
  uint32_t key;
};
using Numbers = HashMap<Number, uint32_t, Number>;

std::vector<uint32_t> keys(Numbers const& map) {
  std::vector<uint32_t> found;
  for (Numbers::IteratorConst it(map); it.entry; it.advance()) found.push_back(it.entry->key);
  return found;
}

// The expected order sorts the keys by their four bits reversed: 8 (1000) counts as 0001 and comes
// second, while 1 counts as 1000 and comes ninth.
TEST(HashMap, WalksInOrderOfReversedHashes) {
  Numbers map;
  for (uint32_t k = 0; k < 16; ++k) map.newMemberG(make<Number>(k));
  EXPECT_EQ(keys(map),
            (std::vector<uint32_t>{0, 8, 4, 12, 2, 10, 6, 14, 1, 9, 5, 13, 3, 11, 7, 15}));
}

}  // namespace
}  // namespace Mox
