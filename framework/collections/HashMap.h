// The hashed container behind the unordered collections, and its iterators, which survive changes.
//
// The entries of a map are in one order, by bit-reversed hash and then by key. Its buckets cut that
// order into pieces: a bucket's number is the leading bits of the reversed hash. So the order does
// not depend on the number of buckets, and an iterator finds its place again after any change.
#pragma once

#include <algorithm>
#include <cstddef>
#include <type_traits>

#include "framework/base/Hash.h"
#include "framework/objects/Entity.h"

namespace Mox {

/** Hash, equality and order of the keys of one type. */
template <class K>
struct KeyTraits {
  static uint32_t reversedHash(K const& key) { return key.reversedHash(); }
  static bool equal(K const& a, K const& b) { return a == b; }
  static bool less(K const& a, K const& b) { return a < b; }
};

template <class K>
requires std::is_unsigned_v<K> || std::is_enum_v<K>
struct KeyTraits<K> {
  static uint32_t reversedHash(K key) { return bitReverse(static_cast<uint32_t>(key)); }
  static bool equal(K a, K b) { return a == b; }
  static bool less(K a, K b) { return a < b; }
};

/** A base of everything that can be an entry of a map. An entry has one link, and so stands in at
 * most one map. It tells its key by `fwkKey()`. */
class HashMapLink {
 protected:
  HashMapLink() = default;
  HashMapLink(HashMapLink const&) = delete;
  HashMapLink& operator=(HashMapLink const&) = delete;
  ~HashMapLink() = default;

 private:
  friend class HashMapGeneric;
  template <class, class>
  friend class HashMapVTable;
  template <class, class, class>
  friend class HashMap;

  /** The next entry of the bucket, on which this link holds a reference. */
  PtrInterface* next_ = nullptr;
  /** The reversed hash under which the entry was linked. It stays when the entry leaves, or when
   * its key changes, and tells where the entry stood. */
  uint32_t hash_ = 0;
};

/** What the untyped core asks of the keys and entries of one kind of map. */
class HashMapVTableGeneric {
 public:
  /** The reversed hash of the entry's key. */
  virtual uint32_t hash(PtrInterface const* entry) const = 0;
  virtual bool keyEquals(void const* key, PtrInterface const* entry) const = 0;
  /** Whether the key of `other` orders before that of `entry`. If `other` is null, `key` is
   * compared instead; if that is null too, the answer is true. */
  virtual bool keyLessThan(void const* key, PtrInterface const* entry,
                           PtrInterface const* other) const = 0;
  /** Lets `next` follow `entry`. If the entry is an entity, that counts as a write of it. */
  virtual void setNext(PtrInterface* entry, PtrInterface* next) const = 0;

 protected:
  ~HashMapVTableGeneric() = default;
};

template <class Entry, class K>
class HashMapVTable final : public HashMapVTableGeneric {
 public:
  uint32_t hash(PtrInterface const* entry) const override {
    return KeyTraits<K>::reversedHash(keyOf(entry));
  }
  bool keyEquals(void const* key, PtrInterface const* entry) const override {
    return KeyTraits<K>::equal(*static_cast<K const*>(key), keyOf(entry));
  }
  bool keyLessThan(void const* key, PtrInterface const* entry,
                   PtrInterface const* other) const override {
    if (other) return KeyTraits<K>::less(keyOf(other), keyOf(entry));
    return !key || KeyTraits<K>::less(*static_cast<K const*>(key), keyOf(entry));
  }
  void setNext(PtrInterface* entry, PtrInterface* next) const override {
    HashMapLink& link = *static_cast<Entry*>(entry);
    if (next != link.next_) {
      if (next) next->referencesInc();
      if (PtrInterface* const old = std::exchange(link.next_, next)) old->referencesDec();
    }
    if constexpr (std::is_base_of_v<Entity, Entry>) {
      static_cast<Entry*>(entry)->writeCounterInc();
    }
  }

 private:
  static decltype(auto) keyOf(PtrInterface const* entry) {
    return static_cast<Entry const*>(entry)->fwkKey();
  }
};

/** The part of a map that needs no types: buckets, chains and counts. */
class HashMapGeneric {
 public:
  /** The version changes with every entry that comes or goes, and with the number of buckets. */
  uint32_t version = 0;
  uint32_t count = 0;

  HashMapGeneric(HashMapGeneric const&) = delete;
  HashMapGeneric& operator=(HashMapGeneric const&) = delete;

  /** Links an entry. One with an equal key gives up its place to it, and is returned. */
  Ptr<PtrInterface> newMemberG(Ptr<PtrInterface> const& entry);
  /** Unlinks an entry. Returns false, and changes nothing, when it is not in the map. */
  bool deleteMember(Ptr<PtrInterface> const& entry);
  void emptyAllBuckets();

  /** The entry that follows the place of `entry`, which may have left the map; the first one for
   * null. `bucket`, unless it is null, receives the bucket of the result. */
  PtrInterface* findNextG(PtrInterface const* entry, int32_t* bucket) const;
  /** The first entry of the next bucket that has one; moves `bucket` there. */
  PtrInterface* findNextBucket(int32_t* bucket) const {
    auto const end = static_cast<int32_t>(bucketCount());
    int32_t next = *bucket + 1;
    if (next + 2 < end) {
      // Up to three empty buckets are skipped without a branch. About half of all buckets are
      // empty, so a branch would often be mispredicted.
      int const oneIsEmpty = !buckets_[next];
      int const twoAreEmpty = oneIsEmpty & !buckets_[next + 1];
      int const threeAreEmpty = twoAreEmpty & !buckets_[next + 2];
      next += oneIsEmpty + twoAreEmpty + threeAreEmpty;
    }
    while (next < end && !buckets_[next]) ++next;
    bool const beginsStep = (next ^ *bucket) >= fetchStep;
    if (beginsStep) prefetchAfter(next & -fetchStep);
    *bucket = next;
    return next < end ? buckets_[next] : nullptr;
  }
  /** Calls `visit` with each entry, in no particular order and several times as fast as a walk.
   *  `visit` must leave the map alone. */
  template <class Visit>
  void forEachUnordered(Visit visit) const {
    // A group of chains is followed side by side, so that their entries are fetched at the same
    // time. Ended chains drop out without a branch, which would often be mispredicted.
    PtrInterface* chains[fetchStep];
    for (uint32_t start = 0; start < bucketCount(); start += fetchStep) {
      size_t left = 0;
      auto const keep = [&](PtrInterface* entry) {
        chains[left] = entry;
        left += entry != nullptr;
      };
      uint32_t const end = std::min(start + fetchStep, bucketCount());
      for (uint32_t bucket = start; bucket < end; ++bucket) keep(buckets_[bucket]);
      while (size_t const entries = std::exchange(left, 0)) {
        for (size_t i = 0; i < entries; ++i) {
          visit(*chains[i]);
          keep(link(chains[i]).next_);
        }
      }
    }
  }
  /** The entry with the key, or the first one after its place. */
  PtrInterface* startAtHash(void const* key, uint32_t reversedHash, int32_t* bucket) const;

 protected:
  HashMapGeneric(HashMapVTableGeneric const& keyOps, size_t linkOffset)
      : keyOps_(&keyOps), linkOffset_(static_cast<uint16_t>(linkOffset)) {}
  ~HashMapGeneric() {
    emptyAllBuckets();
    if (buckets_ != &onlyBucket_) delete[] buckets_;
  }

  uint32_t bucketOf(uint32_t reversedHash) const {
    // A map with one bucket shifts by all 32 bits, which C++ leaves undefined. So the shift is done
    // in a wider word, or in two steps where such a word is slow.
    if constexpr (sizeof(size_t) > sizeof(uint32_t)) {
      return static_cast<uint32_t>(size_t{reversedHash} >> (32 - logSize_));
    }
    return reversedHash >> 1 >> (31 - logSize_);
  }
  PtrInterface* bucketHead(uint32_t reversedHash) const { return buckets_[bucketOf(reversedHash)]; }

 private:
  /** A walk fetches the entries of so many buckets into the cache at a time. A power of two. */
  static constexpr int32_t fetchStep = 32;
  /** The built-in bucket takes this many entries, so that the many tiny maps never allocate. A map
   *  that outgrows it gets 16 buckets at once. */
  static constexpr uint32_t builtInRoom = 4;
  static constexpr uint8_t minLogSize = 4;
  static constexpr uint8_t maxLogSize = 30;

  uint32_t bucketCount() const { return 1u << logSize_; }
  HashMapLink& link(PtrInterface const* entry) const {
    return *reinterpret_cast<HashMapLink*>(
        reinterpret_cast<char*>(const_cast<PtrInterface*>(entry)) + linkOffset_);
  }

  void prefetchAfter(int32_t bucket) const;
  PtrInterface* after(PtrInterface const* entry) const;
  void unlink(PtrInterface* previous, uint32_t bucket, PtrInterface* entry);
  void relink(PtrInterface* previous, uint32_t bucket, PtrInterface* next);
  void growIfFull();
  void shrinkIfSparse();
  void logSizeIs(uint8_t logSize);
  void split(PtrInterface* chain);
  void join(PtrInterface* chain, PtrInterface*& bucket);

  HashMapVTableGeneric const* keyOps_;
  PtrInterface** buckets_ = &onlyBucket_;
  PtrInterface* onlyBucket_ = nullptr;
  uint16_t linkOffset_;
  uint8_t logSize_ = 0;
};

/** A map of entries that carry their key, in the order of their hashes. `V` is what the collection
 * holds: the member itself, or the value beside the key. */
template <class Entry, class K, class V>
class HashMap : public HashMapGeneric {
 public:
  class IteratorConst;
  class Iterator;

  HashMap() : HashMapGeneric(keyOps, linkOffset()) {}

  /** The entry with the key, or null. Takes no reference. */
  Entry* operator[](K const& key) const {
    uint32_t const hash = KeyTraits<K>::reversedHash(key);
    for (PtrInterface* p = bucketHead(hash); p;) {
      auto* const entry = static_cast<Entry*>(p);
      HashMapLink const& link = *entry;
      // For texts the hashes are compared first, which is faster. Numbers are compared directly.
      bool const mayMatch = std::is_trivially_copyable_v<K> || link.hash_ == hash;
      if (mayMatch && KeyTraits<K>::equal(key, entry->fwkKey())) return entry;
      if (link.hash_ > hash) break;
      p = link.next_;
    }
    return nullptr;
  }

  /** Links an entry. One with an equal key gives up its place to it. */
  void newMember(Ptr<Entry> const& entry) { newMemberG(entry); }

  static HashMapVTableGeneric const* moxVTable() { return &keyOps; }

 private:
  static constexpr HashMapVTable<Entry, K> keyOps{};

  static size_t linkOffset() {
    // The place of a base class is the same in every object, so any address serves.
    auto* const entry = reinterpret_cast<Entry*>(alignof(std::max_align_t) * 64);
    return static_cast<size_t>(reinterpret_cast<char*>(static_cast<HashMapLink*>(entry)) -
                               reinterpret_cast<char*>(static_cast<PtrInterface*>(entry)));
  }
};

/** Walks a map in its order. Entries may come and go meanwhile, the current one included: the walk
 *  goes on with what then follows its place. */
template <class Entry, class K, class V>
class HashMap<Entry, K, V>::IteratorConst {
 public:
  uint32_t version = 0;
  int32_t bucket = -1;
  /** The iterator does not keep its map alive, and may not be used after the map is gone. */
  HashMap const* map = nullptr;
  /** The current entry; null at the end. */
  Ptr<Entry> entry;

  IteratorConst() = default;
  explicit IteratorConst(HashMap const* m) : map(m) {
    if (m) place(m->findNextG(nullptr, &bucket));
  }
  explicit IteratorConst(HashMap const& m) : IteratorConst(&m) {}
  /** Starts at the key, or at the first entry after its place. */
  IteratorConst(HashMap const* m, K const& key) : map(m) {
    place(m->startAtHash(&key, KeyTraits<K>::reversedHash(key), &bucket));
  }
  IteratorConst(HashMap const& m, K const& key) : IteratorConst(&m, key) {}

  void advance() {
    if (!entry) return;
    if (version != map->version) return place(map->findNextG(entry.ptr(), &bucket));
    HashMapLink const& link = *entry;
    PtrInterface* const next = link.next_ ? link.next_ : map->findNextBucket(&bucket);
    entry = Ptr<Entry>(static_cast<Entry*>(next));
  }

 private:
  void place(PtrInterface* next) {
    version = map->version;
    // This comes last: it may destroy the previous entry, whose destructor may change the map.
    entry = Ptr<Entry>(static_cast<Entry*>(next));
  }
};

/** An iterator through which the owner of a collection deletes entries. */
template <class Entry, class K, class V>
class HashMap<Entry, K, V>::Iterator : public IteratorConst {
 public:
  Iterator() = default;
  explicit Iterator(HashMap* m) : IteratorConst(m) {}
  explicit Iterator(HashMap& m) : IteratorConst(m) {}
  Iterator(HashMap* m, K const& key) : IteratorConst(m, key) {}
  Iterator(HashMap& m, K const& key) : IteratorConst(m, key) {}
};

}  // namespace Mox
