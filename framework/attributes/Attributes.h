// What the classes of the model are made of: their attributes' values, collections and children,
// with the counting and the notification that every change brings. The classes themselves are
// generated, and call one operation of this file per accessor.
#pragma once

#include <type_traits>

#include "framework/attributes/ListenerOf.h"
#include "framework/attributes/Notifying.h"
#include "framework/base/Trace.h"
#include "framework/collections/Entries.h"
#include "framework/objects/Object.h"
#include "framework/types/Text.h"

namespace Mox {

/** Raises an error if an existing child is asked for with another constructor `argument`: the
 * object that is `given` must be its `current` one. */
void needSameArgument(PtrInterface const& child, char const* argument,
                      Ptr<PtrInterface const> const& given, Ptr<PtrInterface const> const& current);

/** Marks a new child for as long as it is announced. Only entities have that mark. */
class BeingCreated {
 public:
  explicit BeingCreated(PtrInterface&) {}
  explicit BeingCreated(Entity& child) : child_(&child) { child.moxIsBeingCreatedIs(true); }
  BeingCreated(BeingCreated const&) = delete;
  BeingCreated& operator=(BeingCreated const&) = delete;
  ~BeingCreated() {
    if (child_) child_->moxIsBeingCreatedIs(false);
  }

 private:
  Entity* child_ = nullptr;
};

/** The operations behind the accessors. A handler may destroy the object, so an operation touches
 * nothing of it after notifying, and an operation that makes several changes keeps it alive. The
 * old value is released last, because the release of an object may run handlers too. */
template <class Base>
class Attributes : public Base {
 protected:
  using Base::Base;

  // Single values.

  template <class T>
  T const& moxGet(T const& field) const {
    this->accessCounterInc();
    return field;
  }

  template <class T>
  void moxSet(T& field, std::type_identity_t<T> const& value, AttributeId id) {
    if (field == value) return;
    [[maybe_unused]] T const old = std::exchange(field, value);
    written(id);
  }

  /** Adds to a counter, which wraps around at its width. That counts as an access, not a write. */
  template <class T>
  T moxAdd(T& field, std::type_identity_t<T> n, AttributeId id, void const* key = nullptr) {
    T const before = field;
    T const sum = static_cast<T>(before + n);
    field = sum;
    this->accessCounterInc();
    if (sum != before) this->moxNotify(id, key);
    return sum;
  }

  // Collections of either kind.

  /** Announces an entry. The key is a copy, because the caller may have passed the entry's own, and
   *  a handler may delete the entry. */
  template <class K>
  void moxEntryNotify(K const key, AttributeId id) const {
    this->moxNotify(id, &key);
  }

  // Collections of values. `Map` is a HashMap or a RbTreeMap.

  /** The value under a key; the type's default value if the key is absent. */
  template <template <class, class, class> class Map, class Entry, class K, class V>
  V moxValue(Map<Entry, K, V> const& map, std::type_identity_t<K> const& key) const {
    this->accessCounterInc();
    Entry const* const entry = map[key];
    return entry ? entry->value : V();
  }

  template <template <class, class, class> class Map, class Entry, class K, class V>
  Ptr<Entry> moxNewValue(Map<Entry, K, V>& map, std::type_identity_t<K> const& key,
                         std::type_identity_t<V> const& value) {
    auto const entry = make<Entry>(key, value);
    map.newMember(entry);
    return entry;
  }

  template <template <class, class, class> class Map, class Entry, class K, class V>
  void moxValueIs(Map<Entry, K, V>& map, std::type_identity_t<K> const& key,
                  std::type_identity_t<V> const& value, AttributeId id) {
    if constexpr (isPtr<V>) {
      // A collection of references keeps no null: storing one deletes the entry.
      if (!value) return static_cast<void>(moxValueDel(map, key, id));
    }
    [[maybe_unused]] V old{};
    // The entry is held until every listener has heard, because `key` may be the entry's own.
    Ptr<Entry> entry(map[key]);
    if (!entry) {
      entry = moxNewValue(map, key, value);
    } else if (entry->value == value) {
      return;
    } else {
      old = std::exchange(entry->value, value);
    }
    written(id, &key);
  }

  /** Adds to the count under a key. A missing count is first made as 0, which is not announced. */
  template <template <class, class, class> class Map, class Entry, class K, class V>
  V moxValueAdd(Map<Entry, K, V>& map, std::type_identity_t<K> const& key,
                std::type_identity_t<V> n, AttributeId id) {
    Ptr<Entry> entry(map[key]);
    if (!entry) entry = moxNewValue(map, key, V());
    return moxAdd(entry->value, n, id, &key);
  }

  template <template <class, class, class> class Map, class Entry, class K, class V>
  V moxValueDel(Map<Entry, K, V>& map, std::type_identity_t<K> const& key, AttributeId id) {
    return valueDel(map, Ptr<Entry>(map[key]), &key, id);
  }
  template <template <class, class, class> class Map, class Entry, class K, class V>
  V moxValueDel(Map<Entry, K, V>& map, typename Map<Entry, K, V>::Iterator& it, AttributeId id) {
    return valueDel(map, it.entry, nullptr, id);
  }

  template <template <class, class, class> class Map, class Entry, class K, class V>
  void moxValueDelAll(Map<Entry, K, V>& map, AttributeId id) {
    Ptr<PtrInterface const> const hold(this);
    for (typename Map<Entry, K, V>::Iterator it(map); it.entry; it.advance()) {
      moxValueDel(map, it, id);
    }
  }

  // Collections of children.

  template <class Entry, class K, class Child>
  Ptr<Child> moxChild(HashMap<Entry, K, Child> const& map,
                      std::type_identity_t<K> const& key) const {
    this->accessCounterInc();
    return childOf(map[key]);
  }

  /** Attaches a new child. An old child with the same key leaves. */
  template <class Entry, class K, class Child>
  Ptr<Child> moxNewChild(HashMap<Entry, K, Child>& map, Ptr<Child> const& child, AttributeId id) {
    Ptr<Entry> const entry = entryOf<Entry>(child);
    Ptr<Child> const old = childOf(map[entry->fwkKey()]);
    if (old) {
      detach(*old);
      switchOff(*old);
    }
    parentAttrSet(*child, id);
    map.newMember(entry);
    attach(*child, this);
    return child;
  }

  /** The child with the key, made by `create` if there is none. `check` may refuse an old one. */
  template <class Entry, class K, class Child, class Create>
  ValidPtr<Child> moxChildIs(HashMap<Entry, K, Child>& map, std::type_identity_t<K> const& key,
                             AttributeId id, Create create) {
    return moxChildIs(map, key, id, create, [](Child&) {});
  }
  template <class Entry, class K, class Child, class Create, class Check>
  ValidPtr<Child> moxChildIs(HashMap<Entry, K, Child>& map, std::type_identity_t<K> const& key,
                             AttributeId id, Create create, Check check) {
    if (Child* const old = childOf(map[key])) {
      check(*old);
      this->writeCounterInc();
      return old;
    }
    ValidPtr<Child> const child(create());
    this->writeCounterInc();
    BeingCreated const mark(*child);
    this->moxChildNotify(id, &key);
    return child;
  }

  template <class Entry, class K, class Child>
  Ptr<Child> moxChildDel(HashMap<Entry, K, Child>& map, std::type_identity_t<K> const& key,
                         AttributeId id) {
    return childDel(map, Ptr<Entry>(map[key]), id);
  }
  template <class Entry, class K, class Child>
  Ptr<Child> moxChildDel(HashMap<Entry, K, Child>& map,
                         typename HashMap<Entry, K, Child>::Iterator& it, AttributeId id) {
    return childDel(map, it.entry, id);
  }

  /** Deletes every child through `del`, the owner's own operation, which a host may override. */
  template <class Entry, class K, class Child, class Del>
  void moxChildDelAll(HashMap<Entry, K, Child>& map, Del del) {
    Ptr<PtrInterface const> const hold(this);
    for (typename HashMap<Entry, K, Child>::Iterator it(map); it.entry; it.advance()) del(it);
  }

  // Single children.

  /** Attaches a new child. The old one loses its parent now, because the parent's destructor could
   *  not find it later. */
  template <class Child>
  Ptr<Child> moxNewChild(Ptr<Child>& field, Ptr<Child> const& child, AttributeId id) {
    Ptr<Child> const old = std::exchange(field, child);
    if (old) detach(*old);
    parentAttrSet(*child, id);
    attach(*child, this);
    return child;
  }

  /** The child, made by `create` if there is none or if `isSame` tells that it was made with other
   *  arguments. */
  template <class Child, class IsSame, class Create>
  ValidPtr<Child> moxChildIs(Ptr<Child>& field, AttributeId id, IsSame isSame, Create create) {
    Ptr<Child> const old = field;
    if (old && isSame(*old)) {
      this->writeCounterInc();
      return old;
    }
    ValidPtr<Child> const child(create());
    // A replacement counts as two changes: one child leaves, and one comes.
    if (old) this->writeCounterInc();
    BeingCreated const mark(*child);
    written(id);
    return child;
  }

  template <class Child>
  Ptr<Child> moxChildDel(Ptr<Child>& field, AttributeId id) {
    Ptr<Child> const child = std::move(field);
    if (!child) return nullptr;
    this->writeCounterInc();
    detach(*child);
    this->moxNotify(id);
    return child;
  }

  /** The first step of every destructor: the children leave, and the listeners that are still there
   *  hear of it. `forEach(del)` calls `del(field, id)` for each field that holds children.
   *  Children that handlers add meanwhile leave in a second round, which nobody hears of. */
  template <class ForEach>
  void moxTeardown(ForEach forEach) {
    auto const del = [this](auto& field, AttributeId id) { this->teardownField(field, id); };
    forEach(del);
    this->moxNotifieesDelAll();
    forEach(del);
  }

 private:
  void written(AttributeId id, void const* key = nullptr) {
    this->writeCounterInc();
    this->moxNotify(id, key);
  }

  /** Deletes an entry, and holds it until every listener has read its key. */
  template <template <class, class, class> class Map, class Entry, class K, class V>
  V valueDel(Map<Entry, K, V>& map, Ptr<Entry> const entry, std::type_identity_t<K> const* key,
             AttributeId id) {
    if (!entry || !map.deleteMember(entry)) return V();
    written(id, key ? key : &entry->key);
    return entry->value;
  }

  template <class Entry, class K, class Child>
  Ptr<Child> childDel(HashMap<Entry, K, Child>& map, Ptr<Entry> const entry, AttributeId id) {
    if (!entry || !map.deleteMember(entry)) return nullptr;
    Ptr<Child> const child(childOf(entry.ptr()));
    this->writeCounterInc();
    detach(*child);
    K const& key = entry->fwkKey();
    this->moxChildNotify(id, &key);
    switchOff(*child);
    return child;
  }

  template <class Child>
  void teardownField(Ptr<Child>& field, AttributeId id) {
    if (field) contained("teardown", [&] { moxChildDel(field, id); });
  }
  template <class Entry, class K, class Child>
  void teardownField(HashMap<Entry, K, Child>& map, AttributeId id) {
    if (map.count == 0) return;
    for (typename HashMap<Entry, K, Child>::Iterator it(map); it.entry; it.advance()) {
      contained("teardown", [&] { moxChildDel(map, it, id); });
    }
  }

  template <class Child>
  static Child* childOf(Child* entry) {
    return entry;
  }
  template <class Child, auto key>
  static Child* childOf(WrapperEntry<Child, key>* entry) {
    return entry ? entry->child.ptr() : nullptr;
  }

  template <class Entry, class Child>
  static Ptr<Entry> entryOf(Ptr<Child> const& child) {
    if constexpr (std::is_same_v<Entry, Child>) {
      return child;
    } else {
      return make<Entry>(child);
    }
  }

  // A child that is an entity learns of its parent. Any other child has its notification switched
  // on while it has an owner.
  static void attach(Entity& child, Entity* parent) { child.parentIs(parent); }
  static void attach(PtrInterface& child, PtrInterface*) { child.hasNotificationActiveIs(true); }
  template <class Child>
  static void detach(Child& child) {
    if constexpr (std::is_base_of_v<Entity, Child>) child.parentIs(nullptr);
    if constexpr (std::is_base_of_v<Notifying<Entity>, Child>) child.moxNotifiees().parentLost();
  }
  static void switchOff(Entity&) {}
  static void switchOff(PtrInterface& child) { child.hasNotificationActiveIs(false); }
  static void parentAttrSet(Entity& child, AttributeId id) { child.parentAttrIdIs(id); }
  static void parentAttrSet(PtrInterface&, AttributeId) {}
};

using NotifyingEntity = Attributes<Notifying<Entity>>;
using SilentEntity = Attributes<Silent<Entity>>;
using NotifyingObject = Attributes<Notifying<Object>>;
using SilentObject = Attributes<Silent<Object>>;

/** A key as it stands in the path of an entity. */
template <class K>
String8 keyText(K const& key) {
  if constexpr (std::is_convertible_v<K const&, String8>) {
    return key;
  } else if constexpr (requires { key.stringValue(); }) {
    return key.stringValue();
  } else {
    return valueToStrep(key);
  }
}

}  // namespace Mox
