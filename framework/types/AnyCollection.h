// A view of a hashed or ordered collection whose types are known at run time only.
//
//   for (auto it = attribute.collection(object).begin(); it; it.advance()) {
//     print(it.entry().key(), it.entry().value());
//   }
//
// Nothing here changes a collection or counts an access: that is done through its attribute.
#pragma once

#include "framework/types/Value.h"

namespace Mox {

/** Where a walk stands: the fields from which the container's own iterator is made again. */
struct MapPosition {
  /** The entry is null at the end. */
  ObjectPtr entry;
  uint32_t version = 0;
  int32_t bucket = -1;
};

/** The operations of one class of container. The classes below call them. */
struct MapOps {
  uint32_t (*count)(void const* map);
  uint32_t (*version)(void const* map);
  PtrInterface* (*find)(void const* map, Value key);
  MapPosition (*start)(void const* map, Value key);
  void (*advance)(void const* map, MapPosition& position);
  AnyValue (*key)(PtrInterface const& entry);
  AnyValue (*value)(PtrInterface const& entry);
  void (*forEach)(void const* map, void (*visit)(PtrInterface& entry, void* context),
                  void* context);
};

/** Points to an entry of a collection, or to none. It does not keep the entry alive. */
class AnyEntry {
 public:
  AnyEntry(MapOps const& ops, PtrInterface* entry) : ops_(&ops), entry_(entry) {}

  explicit operator bool() const { return entry_ != nullptr; }
  /** Gives the stored key, which may differ from an equal one by which the entry was found. */
  AnyValue key() const { return ops_->key(*entry_); }
  /** The value, the child, or the object that is referred to. */
  AnyValue value() const { return ops_->value(*entry_); }
  /** The counted object that stands in the container: a child that is keyed is its own entry. */
  PtrInterface* ptr() const { return entry_; }

 private:
  MapOps const* ops_;
  PtrInterface* entry_;
};

/** Neither the view nor its iterators keep the owner of the collection alive. */
class AnyCollection {
 public:
  class Iterator;

  AnyCollection(MapOps const& ops, void const* map) : ops_(&ops), map_(map) {}

  uint32_t count() const { return ops_->count(map_); }
  uint32_t version() const { return ops_->version(map_); }
  AnyEntry find(Value key) const { return {*ops_, ops_->find(map_, key)}; }
  /** Starts at the key, or at the first entry after its place; without a key at the first entry. */
  inline Iterator begin(Value key = {}) const;
  /** Calls `visit` with each `AnyEntry`, in no particular order and several times as fast as a
   * walk. `visit` must leave the collection alone. */
  template <class Visit>
  void forEachUnordered(Visit visit) const {
    auto call = [&](PtrInterface& entry) { visit(AnyEntry(*ops_, &entry)); };
    ops_->forEach(
        map_,
        [](PtrInterface& entry, void* context) { (*static_cast<decltype(call)*>(context))(entry); },
        &call);
  }

 private:
  MapOps const* ops_;
  void const* map_;
};

/** An iterator keeps its entry alive, and survives every change of the collection. */
class AnyCollection::Iterator {
 public:
  /** Tells whether the iterator stands on an entry. */
  explicit operator bool() const { return static_cast<bool>(position_.entry); }
  AnyEntry entry() const { return {*collection_.ops_, position_.entry.ptr()}; }
  /** An iterator that is at the end stays there. */
  void advance() { collection_.ops_->advance(collection_.map_, position_); }

 private:
  friend AnyCollection;
  Iterator(AnyCollection collection, Value key)
      : collection_(collection), position_(collection.ops_->start(collection.map_, key)) {}

  AnyCollection collection_;
  MapPosition position_;
};

inline AnyCollection::Iterator AnyCollection::begin(Value key) const {
  return Iterator(*this, key);
}

}  // namespace Mox
