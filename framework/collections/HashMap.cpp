#include "framework/collections/HashMap.h"

#include <array>
#include <new>
#include <span>

namespace Mox {

Ptr<PtrInterface> HashMapGeneric::newMemberG(Ptr<PtrInterface> const& entry) {
  // The map grows before the entry is linked. If memory is short, its chains just get longer.
  growIfFull();
  uint32_t const hash = keyOps_->hash(entry.ptr());
  uint32_t const bucket = bucketOf(hash);
  PtrInterface* previous = nullptr;
  PtrInterface* next = buckets_[bucket];
  while (next && (link(next).hash_ < hash ||
                  (link(next).hash_ == hash && keyOps_->keyLessThan(nullptr, entry.ptr(), next)))) {
    previous = next;
    next = link(next).next_;
  }
  Ptr<PtrInterface> replaced;
  if (next && link(next).hash_ == hash && !keyOps_->keyLessThan(nullptr, next, entry.ptr())) {
    if (next == entry.ptr()) return nullptr;
    replaced = Ptr<PtrInterface>(next);
    next = link(next).next_;
  }
  ++version;
  link(entry.ptr()).hash_ = hash;
  if (next) keyOps_->setNext(entry.ptr(), next);
  relink(previous, bucket, entry.ptr());
  if (!replaced) {
    ++count;
  } else if (next) {
    keyOps_->setNext(replaced.ptr(), nullptr);
  }
  return replaced;
}

bool HashMapGeneric::deleteMember(Ptr<PtrInterface> const& entry) {
  uint32_t const bucket = bucketOf(link(entry.ptr()).hash_);
  PtrInterface* previous = nullptr;
  PtrInterface* linked = buckets_[bucket];
  while (linked && linked != entry.ptr()) {
    previous = linked;
    linked = link(linked).next_;
  }
  if (!linked) return false;
  unlink(previous, bucket, linked);
  shrinkIfSparse();
  return true;
}

void HashMapGeneric::emptyAllBuckets() {
  uint32_t bucket = 0;
  while (count != 0) {
    // The destructor of an entry may change the map, and with it the number of buckets.
    bucket &= bucketCount() - 1;
    PtrInterface* const first = buckets_[bucket];
    if (!first) {
      ++bucket;
      continue;
    }
    // The entries are released one by one. A whole chain would nest a destructor for each.
    buckets_[bucket] = std::exchange(link(first).next_, nullptr);
    ++version;
    --count;
    first->referencesDec();
  }
}

PtrInterface* HashMapGeneric::findNextG(PtrInterface const* entry, int32_t* bucket) const {
  int32_t unused;
  if (!bucket) bucket = &unused;
  PtrInterface* next = nullptr;
  *bucket = -1;
  if (entry) {
    *bucket = static_cast<int32_t>(bucketOf(link(entry).hash_));
    next = after(entry);
  }
  if (!next) next = findNextBucket(bucket);
  if (!next) *bucket = -1;
  return next;
}

PtrInterface* HashMapGeneric::startAtHash(void const* key, uint32_t reversedHash,
                                          int32_t* bucket) const {
  *bucket = static_cast<int32_t>(bucketOf(reversedHash));
  for (auto* entry = buckets_[*bucket]; entry; entry = link(entry).next_) {
    uint32_t const hash = link(entry).hash_;
    if (hash > reversedHash) return entry;
    if (hash == reversedHash &&
        (keyOps_->keyEquals(key, entry) || keyOps_->keyLessThan(key, entry, nullptr))) {
      return entry;
    }
  }
  return findNextBucket(bucket);
}

/** Fetches entries into the cache ahead of a walk, which would otherwise wait for each in turn: the
 * first entries of the buckets two steps ahead, and the second ones of the buckets one step ahead.
 */
void HashMapGeneric::prefetchAfter(int32_t bucket) const {
  if (static_cast<uint32_t>(bucket + 3 * fetchStep) > bucketCount()) return;
  // The entries are gathered without a branch, which would be mispredicted half of the time.
  std::array<PtrInterface const*, fetchStep> firsts;
  size_t found = 0;
  for (PtrInterface const* first : std::span(buckets_ + bucket + fetchStep, fetchStep)) {
    firsts[found] = first;
    found += first != nullptr;
  }
  for (size_t i = 0; i < found; ++i) __builtin_prefetch(link(firsts[i]).next_);
  for (auto* first : std::span(buckets_ + bucket + 2 * fetchStep, fetchStep)) {
    __builtin_prefetch(first);
  }
}

/** The entry of the same bucket that follows the place of `entry`. */
PtrInterface* HashMapGeneric::after(PtrInterface const* entry) const {
  uint32_t const hash = link(entry).hash_;
  PtrInterface* following = nullptr;
  for (auto* other = buckets_[bucketOf(hash)]; other; other = link(other).next_) {
    if (other == entry) return link(other).next_;
    uint32_t const otherHash = link(other).hash_;
    if (otherHash > hash) return following ? following : other;
    // The search goes on among equal hashes: a key may have changed since its entry was linked, and
    // a linked entry is found by its identity alone.
    if (!following && otherHash == hash && keyOps_->keyLessThan(nullptr, other, entry)) {
      following = other;
    }
  }
  return following;
}

/** Takes out `entry`, which somebody else holds and which follows `previous`, or is the first. */
void HashMapGeneric::unlink(PtrInterface* previous, uint32_t bucket, PtrInterface* entry) {
  ++version;
  --count;
  PtrInterface* const next = link(entry).next_;
  relink(previous, bucket, next);
  if (next) keyOps_->setNext(entry, nullptr);
}

/** Lets `next` follow `previous`, or be the first of the bucket. */
void HashMapGeneric::relink(PtrInterface* previous, uint32_t bucket, PtrInterface* next) {
  if (previous) {
    keyOps_->setNext(previous, next);
    return;
  }
  if (next) next->referencesInc();
  if (PtrInterface* const old = std::exchange(buckets_[bucket], next)) old->referencesDec();
}

void HashMapGeneric::growIfFull() {
  if (count < builtInRoom || count < bucketCount()) return;
  logSizeIs(logSize_ == 0 ? minLogSize : logSize_ + 1);
}

void HashMapGeneric::shrinkIfSparse() {
  if (count >= bucketCount() / 8) return;
  logSizeIs(logSize_ == minLogSize ? 0 : logSize_ - 1);
}

void HashMapGeneric::logSizeIs(uint8_t logSize) {
  if (logSize == maxLogSize) return;
  PtrInterface** const buckets =
      logSize == 0 ? &onlyBucket_ : new (std::nothrow) PtrInterface*[size_t{1} << logSize]();
  if (!buckets) return;
  PtrInterface** const old = std::exchange(buckets_, buckets);
  uint32_t const oldCount = bucketCount();
  bool const grows = logSize > logSize_;
  logSize_ = logSize;
  ++version;
  for (uint32_t i = 0; i < oldCount; ++i) {
    PtrInterface* const chain = std::exchange(old[i], nullptr);
    if (!chain) continue;
    grows ? split(chain) : join(chain, buckets[bucketOf(link(chain).hash_)]);
  }
  if (old != &onlyBucket_) delete[] old;
}

/** Cuts a chain wherever the next entry belongs to another bucket. The buckets take over the
 * references that the chain held. */
void HashMapGeneric::split(PtrInterface* chain) {
  uint32_t bucket = bucketOf(link(chain).hash_);
  buckets_[bucket] = chain;
  for (PtrInterface* last = chain; PtrInterface* const next = link(last).next_; last = next) {
    uint32_t const nextBucket = bucketOf(link(next).hash_);
    if (nextBucket == bucket) continue;
    bucket = nextBucket;
    next->referencesInc();
    buckets_[bucket] = next;
    keyOps_->setNext(last, nullptr);
  }
}

/** Appends a chain to what is in the bucket. */
void HashMapGeneric::join(PtrInterface* chain, PtrInterface*& bucket) {
  if (!bucket) {
    bucket = chain;
    return;
  }
  PtrInterface* last = bucket;
  while (link(last).next_) last = link(last).next_;
  keyOps_->setNext(last, chain);
  chain->referencesDec();
}

}  // namespace Mox
