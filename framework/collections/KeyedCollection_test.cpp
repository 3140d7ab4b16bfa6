// What hashed and ordered collections promise alike: a walk in key order that survives every
// change.
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>

#include "framework/collections/HashMap.h"
#include "framework/collections/RbTreeMap.h"

namespace Mox {
namespace {

/** Both collections order it by its first part, which a hashed one takes for the reversed hash. */
struct Key {
  uint32_t first = 0;
  uint32_t second = 0;

  uint32_t reversedHash() const { return first; }
  auto operator<=>(Key const&) const = default;
};

// Joins the two bases of a hashed entry, so that `Item` can be built on a single base for either
// collection.
struct HashedEntry : PtrInterface, HashMapLink {};

template <class Base>
struct Item : Base {
  explicit Item(Key const& k) : key(k) { ++alive; }
  ~Item() override {
    --alive;
    if (atEnd) atEnd();
  }
  Key const& fwkKey() const { return key; }

  // Each kind of item has its own count, which the tests of one collection share.
  static inline int alive = 0;
  Key key;
  std::function<void()> atEnd;
};

// A hashed map gets no check of its shape. The overload lets the typed test call `expectSound` for
// either collection.
void expectSound(HashMapGeneric const&) {}

struct Depth {
  int shortest = 0;
  int longest = 0;
};

/** No path down from an entry is more than twice as long as another, as in any red-black tree. */
Depth expectBalanced(RbTreeEntry const* entry) {
  if (!entry) return {};
  for (auto const& child : {entry->left, entry->right}) {
    if (child) {
      EXPECT_EQ(child->parent, entry);
    }
  }
  Depth const left = expectBalanced(entry->left.ptr());
  Depth const right = expectBalanced(entry->right.ptr());
  // A missing child counts as depth 0. An entry with one leaf below it gets 1 and 2, which passes;
  // a chain of three gets 1 and 3, which fails.
  Depth const depth{1 + std::min(left.shortest, right.shortest),
                    1 + std::max(left.longest, right.longest)};
  EXPECT_LE(depth.longest, 2 * depth.shortest);
  return depth;
}

void expectSound(RbTreeMapGeneric const& tree) {
  if (tree.root) {
    EXPECT_EQ(tree.root->parent, nullptr);
  }
  expectBalanced(tree.root.ptr());
}

template <class Collection>
class KeyedCollection : public testing::Test {};

using HashedItem = Item<HashedEntry>;
using OrderedItem = Item<RbTreeEntry>;
// A typed test is given only the collection, and finds the type of its entries here.
template <class T>
struct ItemOf;
template <>
struct ItemOf<HashMap<HashedItem, Key, bool>> {
  using type = HashedItem;
};
template <>
struct ItemOf<RbTreeMap<OrderedItem, Key, bool>> {
  using type = OrderedItem;
};
using Collections =
    testing::Types<HashMap<HashedItem, Key, bool>, RbTreeMap<OrderedItem, Key, bool>>;
TYPED_TEST_SUITE(KeyedCollection, Collections);

TYPED_TEST(KeyedCollection, IsWalkedInOrderWhileItChanges) {
  using Item = typename ItemOf<TypeParam>::type;
  // The seed is fixed, so every run makes the same changes and a failure can be repeated.
  std::mt19937 random(1);
  auto const below = [&](uint32_t end) { return static_cast<uint32_t>(random() % end); };
  TypeParam collection;
  // The model has the same order as the collection. It holds the items themselves, so the checks
  // tell a replaced item from its successor with an equal key.
  std::map<Key, Ptr<Item>> expected;

  // Many keys share the first part, and so the hash.
  auto const anyKey = [&] { return Key{below(128) << 25, below(4)}; };
  auto const insert = [&](Key const& key) {
    auto const item = make<Item>(key);
    collection.newMember(item);
    expected[key] = item;
  };
  auto const remove = [&](Key const& key) {
    uint32_t const version = collection.version;
    // For an absent key a new item is offered, which was never linked: the deletion must refuse it
    // and leave the version alone.
    auto const found = expected.find(key);
    bool const isPresent = found != expected.end();
    auto const item = isPresent ? found->second : make<Item>(key);
    ASSERT_EQ(collection.deleteMember(item), isPresent);
    ASSERT_EQ(collection.version != version, isPresent);
    if (isPresent) expected.erase(found);
  };

  for (int round = 0; round < 60; ++round) {
    // Ten rounds of growth alternate with ten of shrinking. While the collection grows, about one
    // change in five is still a removal; while it shrinks, all are.
    bool const grows = round / 10 % 2 == 0;
    auto const change = [&](Key const& key) {
      below(5) == 0 || !grows ? remove(key) : insert(key);
    };
    for (int i = 0; i < 10; ++i) change(anyKey());

    typename TypeParam::Iterator it(collection);
    for (auto next = expected.begin(); next != expected.end();) {
      ASSERT_EQ(it.entry, next->second);
      Key const here = next->first;
      // Up to three changes come before each step. About a quarter of them hit the current key, so
      // the iterator may stand on an item that has been removed or replaced.
      for (uint32_t i = below(4); i > 0; --i) change(below(4) == 0 ? here : anyKey());
      it.advance();
      // The place is looked up afresh by key, because a removal may have invalidated `next`. Keys
      // inserted behind `here` are passed over, and those inserted ahead must be met.
      next = expected.upper_bound(here);
    }
    ASSERT_FALSE(it.entry);
    ASSERT_EQ(collection.count, expected.size());
    expectSound(collection);

    for (int i = 0; i < 50; ++i) {
      Key const key = anyKey();
      auto const found = expected.lower_bound(key);
      Ptr<Item> const atOrAfter = found == expected.end() ? nullptr : found->second;
      ASSERT_EQ((typename TypeParam::IteratorConst(collection, key).entry), atOrAfter);
      ASSERT_EQ(collection[key], atOrAfter && atOrAfter->key == key ? atOrAfter.ptr() : nullptr);
    }
  }
}

// The owner of an entry may react to its end by removing others.
TYPED_TEST(KeyedCollection, IsWalkedWhileTheEndOfAnEntryRemovesTheNext) {
  using Item = typename ItemOf<TypeParam>::type;
  TypeParam collection;
  for (uint32_t i = 0; i < 3; ++i) collection.newMember(make<Item>(Key{0, i}));
  typename TypeParam::Iterator it(collection);
  it.entry->atEnd = [&] { collection.deleteMember(Ptr<Item>(collection[Key{0, 1}])); };
  // The iterator still holds the entry, so `atEnd` does not run yet. It runs in the first
  // `advance`, when the iterator lets go of the entry and already holds {0, 1}.
  collection.deleteMember(it.entry);
  it.advance();
  EXPECT_EQ(it.entry->key, (Key{0, 1}));
  // {0, 1} has now left the collection. The hashed iterator noted the version before it released
  // the old entry, so it sees the change and searches for the place. Following the cleared link
  // would end the walk without {0, 2}.
  it.advance();
  ASSERT_TRUE(it.entry);
  EXPECT_EQ(it.entry->key, (Key{0, 2}));
}

TYPED_TEST(KeyedCollection, LetsGoOfEveryEntry) {
  using Item = typename ItemOf<TypeParam>::type;
  ASSERT_EQ(Item::alive, 0);
  std::vector<Ptr<Item>> held;
  {
    TypeParam collection;
    for (uint32_t i = 0; i < 100; ++i) {
      auto const item = make<Item>(Key{i % 2, i});
      if (i % 10 == 0) held.push_back(item);
      collection.newMember(item);
    }
    // Some are replaced, some deleted, and the collection goes with the rest.
    for (uint32_t i = 0; i < 30; ++i) collection.newMember(make<Item>(Key{i % 2, i}));
    // The held items have the numbers 0, 10, 20 and so on. The first three were replaced above and
    // are no longer members, so the deletions start at the fourth, number 30.
    for (size_t i = 3; i < 6; ++i) EXPECT_TRUE(collection.deleteMember(held[i]));
    TypeParam other;
    EXPECT_FALSE(other.deleteMember(held.back()));
    // 100 less the three deleted; the 30 replacements leave the count as it was.
    EXPECT_EQ(collection.count, 97u);
  }
  // Only the ten items in `held` survive, whether they were replaced, deleted or still members at
  // the end.
  EXPECT_EQ(Item::alive, 10);
}

}  // namespace
}  // namespace Mox
