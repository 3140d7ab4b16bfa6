/*
 * Checks that an insertion, a replacement and a deletion each add 1 to the tree's version, and
 * that an iterator has no bookmark on a default key or at the end.
 */
#include "framework/collections/RbTreeMap.h"

#include <gtest/gtest.h>

namespace Mox {
namespace {

struct Number : RbTreeEntry {
  explicit Number(int k) : key(k) {}
  int key;
};
using Numbers = RbTreeMap<Number, int, bool>;

TEST(RbTreeMap, CountsEachChangeOnce) {
  Numbers tree;
  EXPECT_EQ(tree.version, 1u);
  for (int k = 0; k < 7; ++k) tree.newMember(make<Number>(k));
  EXPECT_EQ(tree.version, 8u);
  tree.newMember(make<Number>(3));
  EXPECT_EQ(tree.version, 9u);
  EXPECT_EQ(tree.count, 7u);
  // The root has two children, the last entry has none.
  for (int const k : {3, 6}) EXPECT_TRUE(tree.deleteMember(Ptr<Number>(tree[k])));
  // Entry 3 has two children, so a nested call unlinks its successor 4, and only that call counts:
  // 9 + 2 = 11.
  EXPECT_EQ(tree.version, 11u);
  EXPECT_EQ(tree.count, 5u);
}

TEST(RbTreeMap, HasABookmarkUnlessTheKeyIsTheDefault) {
  Numbers tree;
  for (int const k : {0, 1}) tree.newMember(make<Number>(k));
  Numbers::Iterator it(tree);
  for (bool const expected : {false, true, false}) {
    EXPECT_EQ(it.hasBookmark(), expected);
    it.advance();
  }
}

}  // namespace
}  // namespace Mox
