/*
 * Chains the adapters of a hash table through their own link field, so moving one between chains
 * only hands over an owning pointer. The bucket follows from the adapter's current id, so an
 * adapter is unlinked under its old id before it gets the new one and is linked again. The table
 * grows before an entry that would outnumber the buckets, which also keeps bucketOf from dividing
 * by 0 when the first one is linked.
 */
#include "attrlog/AdapterTable.h"

namespace Mox::NboAttrLog {
namespace {

// Holds for n of 2 or more; grow asks from 11 upwards.
bool isPrime(size_t n) {
  for (size_t divisor = 2; divisor * divisor <= n; ++divisor) {
    if (n % divisor == 0) return false;
  }
  return true;
}

}  // namespace

void AdapterTable::idIs(StreamAdapter& adapter, EntityId id) {
  bool const isNew = find(adapter.id_) != &adapter;
  if (isNew) {
    if (count_ == buckets_.size()) grow();
    ++count_;
  } else if (adapter.id_.isGivenHere()) {
    formerIds_.emplace(adapter.id_, &adapter);
    adapter.formerId_ = adapter.id_;
  }
  Ptr<StreamAdapter> entry = isNew ? &adapter : unlink(adapter);
  adapter.id_ = id;
  link(std::move(entry));
}

Ptr<StreamAdapter> AdapterTable::adapterDel(StreamAdapter& adapter) {
  formerIds_.erase(adapter.formerId_);
  --count_;
  return unlink(adapter);
}

std::vector<Ptr<StreamAdapter>> AdapterTable::takeAll() {
  Ptr<StreamAdapter> chain;
  for (Ptr<StreamAdapter>& bucket : buckets_) {
    while (bucket) push(chain, pop(bucket));
  }
  count_ = 0;
  formerIds_.clear();
  // The memory of the buckets takes the result.
  auto all = std::exchange(buckets_, {});
  // Keeps the capacity, which is at least the number of adapters, so push_back does not allocate.
  all.clear();
  while (chain) all.push_back(pop(chain));
  return all;
}

void AdapterTable::push(Ptr<StreamAdapter>& chain, Ptr<StreamAdapter> adapter) {
  adapter->nextInTable_ = std::move(chain);
  chain = std::move(adapter);
}

Ptr<StreamAdapter> AdapterTable::pop(Ptr<StreamAdapter>& chain) {
  Ptr<StreamAdapter> first = std::move(chain);
  chain = std::move(first->nextInTable_);
  return first;
}

void AdapterTable::link(Ptr<StreamAdapter> adapter) {
  Ptr<StreamAdapter>& bucket = buckets_[bucketOf(adapter->id_)];
  push(bucket, std::move(adapter));
}

Ptr<StreamAdapter> AdapterTable::unlink(StreamAdapter& adapter) {
  Ptr<StreamAdapter>* place = &buckets_[bucketOf(adapter.id_)];
  while (*place != &adapter) place = &(*place)->nextInTable_;
  return pop(*place);
}

void AdapterTable::grow() {
  // From 0 this gives 11, and from 11 it gives 33, which the loop raises to 37.
  size_t size = 2 * buckets_.size() + 11;
  while (!isPrime(size)) ++size;
  for (auto& bucket : std::exchange(buckets_, std::vector<Ptr<StreamAdapter>>(size))) {
    while (bucket) link(pop(bucket));
  }
}

}  // namespace Mox::NboAttrLog
