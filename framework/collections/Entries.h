// The entries of the collections of the model, and the maps that hold them.
#pragma once

#include "framework/collections/HashMap.h"
#include "framework/collections/RbTreeMap.h"

namespace Mox {

/** The value of an entry. It is a base class so that a small value fills the gap behind a 64-bit
 * object's reference word: there are many entries, and their size decides how fast they come and
 * go. */
template <class V>
struct EntryValue {
  V value;
};

/** The entry of a value collection. */
template <class K, class V>
class ValueEntry : public PtrInterface, public EntryValue<V>, public HashMapLink {
 public:
  ValueEntry(K const& k, V const& v) : EntryValue<V>{v}, key(k) {}
  K const& fwkKey() const { return key; }

  K const key;
};

/** The entry of an ordered value collection. */
template <class K, class V>
class OrderedValueEntry : public RbTreeEntry {
 public:
  OrderedValueEntry(K const& k, V const& v) : key(k), value(v) {}

  K const key;
  V value;
};

/** The entry of a collection whose children have no link of their own. It keeps its child also
 * after it has left the collection, because an iterator that still stands on it needs the child's
 * key. */
template <class Child, auto key>
class WrapperEntry : public PtrInterface, public HashMapLink {
 public:
  explicit WrapperEntry(Ptr<Child> const& c) : child(c) {}
  auto fwkKey() const { return (child.ptr()->*key)(); }

  Ptr<Child> const child;
};

template <class K, class V>
using ValueMap = HashMap<ValueEntry<K, V>, K, V>;
template <class K, class V>
using OrderedValueMap = RbTreeMap<OrderedValueEntry<K, V>, K, V>;
template <class K, class Child>
using ChildMap = HashMap<Child, K, Child>;

}  // namespace Mox
