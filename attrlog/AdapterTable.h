// The stream adapters of a connection, by their entity ids. Every record begins with a search here,
// so the adapters are chained through themselves: it goes from the bucket straight to the adapter.
#pragma once

#include <map>
#include <vector>

#include "attrlog/StreamAdapter.h"

namespace Mox::NboAttrLog {

/** Holds its adapters. */
class AdapterTable {
 public:
  size_t count() const { return count_; }
  /** By the id under which the adapter writes, or by its former one. Null if there is none. */
  StreamAdapter* find(EntityId id) const {
    if (count_ == 0) return nullptr;
    for (auto* place = &buckets_[bucketOf(id)]; *place; place = &(*place)->nextInTable_) {
      if ((*place)->id_ == id) return place->ptr();
    }
    auto const former = formerIds_.find(id);
    return former == formerIds_.end() ? nullptr : former->second;
  }

  /** Gives the adapter an id that is not in use, and enters it. An id that it had from this end
   *  becomes its former one, because the peer may already be writing under that. */
  void idIs(StreamAdapter& adapter, EntityId id);
  /** Takes out an adapter that is in the table. It keeps its ids. */
  Ptr<StreamAdapter> adapterDel(StreamAdapter& adapter);
  /** Takes out all of them, without allocating. */
  std::vector<Ptr<StreamAdapter>> takeAll();

 private:
  /** The number of buckets is a prime, so ids that are given one after the other never collide. */
  size_t bucketOf(EntityId id) const { return static_cast<size_t>(id.value % buckets_.size()); }
  static void push(Ptr<StreamAdapter>& chain, Ptr<StreamAdapter> adapter);
  static Ptr<StreamAdapter> pop(Ptr<StreamAdapter>& chain);
  void link(Ptr<StreamAdapter> adapter);
  Ptr<StreamAdapter> unlink(StreamAdapter& adapter);
  void grow();

  /** There are never fewer of them than adapters. */
  std::vector<Ptr<StreamAdapter>> buckets_;
  size_t count_ = 0;
  /** Only a child that both ends have made at the same time has one. */
  std::map<EntityId, StreamAdapter*> formerIds_;
};

}  // namespace Mox::NboAttrLog
