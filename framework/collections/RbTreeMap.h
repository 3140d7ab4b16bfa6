// The ordered container behind the ordered collections: a red-black tree, walked in key order by
// iterators that survive its changes.
#pragma once

#include "framework/base/Collection.h"

namespace Mox {

/** Base of the entries. A linked entry owns its two children; one that leaves gets null links. */
class RbTreeEntry : public PtrInterface {
 public:
  RbTreeEntry* parent = nullptr;
  Ptr<RbTreeEntry> left;
  Ptr<RbTreeEntry> right;

 private:
  friend class RbTreeMapGeneric;
  bool isRed_ = false;
};

/** The part of a tree that needs no types: links, balance and counts. Each change adds 1 to the
 * version. */
class RbTreeMapGeneric : public BaseRefCollection<PtrInterface> {
 public:
  uint32_t version = 1;
  uint32_t count = 0;
  Ptr<RbTreeEntry> root;

  /** Links `entry` on the free side `isLeft` of `parent`, or as the root if `parent` is null. */
  void memberNewChild(RbTreeEntry* parent, Ptr<RbTreeEntry> const& entry, bool isLeft);
  /** `entry` takes the place of `old`, which leaves the tree. */
  void memberReplace(Ptr<RbTreeEntry> const& old, Ptr<RbTreeEntry> const& entry);
  /** Unlinks an entry. Returns false, and changes nothing, when it is not in this tree. */
  bool _memberDelG(Ptr<RbTreeEntry> const& entry);

  static RbTreeEntry* first(RbTreeEntry* subtree);
  static RbTreeEntry* next(RbTreeEntry* entry);

 protected:
  void deleteAll();

 private:
  static bool isRed(RbTreeEntry const* entry) { return entry && entry->isRed_; }
  static void unlink(Ptr<RbTreeEntry> subtree);
  static RbTreeEntry const* top(RbTreeEntry const* entry);
  Ptr<RbTreeEntry>& linkTo(RbTreeEntry const* entry);
  static Ptr<RbTreeEntry>& child(RbTreeEntry* entry, bool isLeft) {
    return isLeft ? entry->left : entry->right;
  }
  void rotate(RbTreeEntry* entry, bool toLeft);
  void balanceAfterInsertion(RbTreeEntry* entry);
  void balanceAfterRemoval(RbTreeEntry* parent, bool isLeft);
  void takePlace(RbTreeEntry* old, RbTreeEntry* entry);
};

/** A map in the order of its keys. `Entry` has the members `key` and `value`. */
template <class Entry, class K, class V>
class RbTreeMap : public RbTreeMapGeneric {
 public:
  class IteratorConstBase;
  class IteratorConst;
  class Iterator;
  using TIterator = Iterator;

  ~RbTreeMap() override { deleteAll(); }

  /** The entry with the key, or null. Takes no reference. */
  Entry* operator[](K const& key) const {
    auto* entry = rootEntry();
    while (entry && !(key == entry->key)) entry = key < entry->key ? left(entry) : right(entry);
    return entry;
  }

  /** Links an entry. One with an equal key gives up its place to it. */
  void newMember(Ptr<Entry> const& entry) {
    Entry* parent = nullptr;
    bool isLeft = true;
    for (auto* next = rootEntry(); next; next = isLeft ? left(parent) : right(parent)) {
      if (entry->key == next->key) return memberReplace(Ptr<RbTreeEntry>(next), entry);
      parent = next;
      isLeft = entry->key < next->key;
    }
    memberNewChild(parent, entry, isLeft);
  }

  bool deleteMember(Ptr<Entry> const& entry) { return _memberDelG(entry); }

 private:
  Entry* rootEntry() const { return static_cast<Entry*>(root.ptr()); }
  static Entry* left(Entry* entry) { return static_cast<Entry*>(entry->left.ptr()); }
  static Entry* right(Entry* entry) { return static_cast<Entry*>(entry->right.ptr()); }

  /** The first entry whose key is greater than `key`, or not less if `orEqual`. */
  Entry* after(K const& key, bool orEqual) const {
    Entry* found = nullptr;
    for (auto* entry = rootEntry(); entry;) {
      bool const isEqual = key == entry->key;
      if (isEqual && orEqual) return entry;
      if (!isEqual && key < entry->key) {
        found = entry;
        entry = left(entry);
      } else {
        entry = right(entry);
      }
    }
    return found;
  }
};

template <class Entry, class K, class V>
class RbTreeMap<Entry, K, V>::IteratorConstBase : public BaseIteratorConst<Entry, true> {
 public:
  /** The tree's version when the iterator last looked for its place. */
  uint32_t version = 0;

  /** Goes on with the next greater key, whatever has changed. Stays at the end. */
  void advance() {
    if (!this->entry) return;
    auto const& tree = static_cast<RbTreeMap const&>(*this->collection);
    auto* const following = version == tree.version ? static_cast<Entry*>(next(this->entry.ptr()))
                                                    : tree.after(this->entry->key, false);
    version = tree.version;
    // This comes last: it may destroy the previous entry, whose destructor may change the tree.
    this->entry = Ptr<Entry>(following);
  }

 protected:
  IteratorConstBase() = default;
  IteratorConstBase(RbTreeMap const* tree, Entry* start)
      : BaseIteratorConst<Entry, true>{tree, Ptr<Entry>(start)}, version(tree->version) {}
};

template <class Entry, class K, class V>
class RbTreeMap<Entry, K, V>::IteratorConst : public IteratorConstBase {
 public:
  IteratorConst() = default;
  explicit IteratorConst(RbTreeMap const* tree)
      : IteratorConstBase(tree, static_cast<Entry*>(first(tree->root.ptr()))) {}
  explicit IteratorConst(RbTreeMap const& tree) : IteratorConst(&tree) {}
  /** Starts at the first entry whose key is not less than `key`. */
  IteratorConst(RbTreeMap const* tree, K const& key)
      : IteratorConstBase(tree, tree->after(key, true)) {}
  IteratorConst(RbTreeMap const& tree, K const& key) : IteratorConst(&tree, key) {}

  /** Whether the current key can resume a walk. The default key cannot: it means "none". */
  bool hasBookmark() const { return this->entry && !(this->entry->key == K()); }
};

/** An iterator through which the owner of a collection deletes entries. */
template <class Entry, class K, class V>
class RbTreeMap<Entry, K, V>::Iterator : public IteratorConst {
 public:
  Iterator() = default;
  explicit Iterator(RbTreeMap* tree) : IteratorConst(tree) {}
  explicit Iterator(RbTreeMap& tree) : IteratorConst(tree) {}
};

}  // namespace Mox
