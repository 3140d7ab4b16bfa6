// Makes the untyped operations of an attribute from the accessors of its class. The tables that the
// model compiler writes are the only users:
//
//   .access = Mox::accessBy<&VlanConfig::maxGroups, &VlanConfig::maxGroupsIs>()
//
// Every operation calls the class's own accessor, so that a host's override is honoured.
#pragma once

#include <functional>

#include "framework/collections/Entries.h"
#include "framework/types/TypeTable.h"

namespace Mox {

/** Picks the overload of a member function that has these parameters. */
template <class... Parameters>
struct Taking {
  template <class Result, class X>
  constexpr auto operator()(Result (X::*function)(Parameters...)) const {
    return function;
  }
  template <class Result, class X>
  constexpr auto operator()(Result (X::*function)(Parameters...) const) const {
    return function;
  }
};
template <class... Parameters>
inline constexpr Taking<Parameters...> taking;

namespace Access {

template <class T>
concept PointsToObject = std::is_convertible_v<T, Ptr<PtrInterface const>>;

/** The type that a `Value` holds for a `T`: every pointer to an object becomes an `ObjectPtr`. */
template <class T>
using Passed = std::conditional_t<PointsToObject<T>, ObjectPtr, std::remove_cvref_t<T>>;

/** Turns the result of an accessor into an `AnyValue`. */
template <class T>
AnyValue give(T value) {
  if constexpr (std::is_pointer_v<T>) {
    return AnyValue::of(
        ObjectPtr(const_cast<std::remove_const_t<std::remove_pointer_t<T>>*>(value)));
  } else if constexpr (std::is_convertible_v<T, ObjectPtr>) {
    return AnyValue::of<ObjectPtr>(std::move(value));
  } else if constexpr (PointsToObject<T>) {
    return give(value.ptr());
  } else {
    return AnyValue::of(std::move(value));
  }
}

template <class X>
X* objectOf(Value value) {
  auto* const object = dynamic_cast<X*>(value.object());
  if (!object && value.object()) throwWrongObject(*value.object(), *X::_fwkType());
  return object;
}

/** Turns a `Value` into an argument of an accessor. It makes a copy, because a handler may destroy
 *  the given value while the operation still needs it. */
template <class Parameter, class T = std::remove_cvref_t<Parameter>>
T take(Value value) {
  if constexpr (std::is_pointer_v<T>) {
    return objectOf<std::remove_pointer_t<T>>(value);
  } else if constexpr (isPtr<T>) {
    return objectOf<std::remove_pointer_t<decltype(T().ptr())>>(value);
  } else {
    return value.as<T>();
  }
}

template <class... Parameters, class Function>
AnyValue callWith(Function const& function, Arguments arguments) {
  if (arguments.size() != sizeof...(Parameters)) throwWrongArgumentCount();
  auto const call = [&]<size_t... i>(std::index_sequence<i...>) {
    return function(take<Parameters>(arguments[i])...);
  };
  std::index_sequence_for<Parameters...> const positions;
  if constexpr (std::is_void_v<decltype(call(positions))>) {
    call(positions);
    return {};
  } else {
    return give(call(positions));
  }
}

/** Tells the class and the result type of a pointer to a member, and calls a member function. */
template <class Member>
struct Signature;
template <class T, class X>
struct Signature<T X::*> {
  using Class = X;
  using Result = T;
};
template <class R, class X, class... Parameters>
struct Signature<R (X::*)(Parameters...)> {
  using Class = X;
  using Result = R;
  template <auto function>
  static AnyValue call(Instance o, Arguments arguments) {
    return callWith<Parameters...>(
        [o](auto&&... taken) { return (o.as<X>().*function)(std::move(taken)...); }, arguments);
  }
};
template <class R, class X, class... Parameters>
struct Signature<R (X::*)(Parameters...) const> : Signature<R (X::*)(Parameters...)> {};

template <auto member>
using ResultOf = std::remove_cvref_t<typename Signature<decltype(member)>::Result>;

/** Calls a member function of the instance, or gives its field. */
template <auto member, class... Args>
decltype(auto) use(Instance o, Args&&... args) {
  using X = typename Signature<decltype(member)>::Class;
  return std::invoke(member, o.as<X>(), std::forward<Args>(args)...);
}

/** Makes the `MapOps` of a `HashMap` or a `RbTreeMap`. */
template <class Map>
class MapAccess;

template <template <class, class, class> class Container, class Entry, class K, class V>
class MapAccess<Container<Entry, K, V>> {
  using Map = Container<Entry, K, V>;
  using Iterator = typename Map::IteratorConst;
  static constexpr bool isHashed = std::is_base_of_v<HashMapGeneric, Map>;

  static Map const& at(void const* map) { return *static_cast<Map const*>(map); }
  static uint32_t count(void const* map) { return at(map).count; }
  static uint32_t version(void const* map) { return at(map).version; }
  static PtrInterface* find(void const* map, Value key) { return at(map)[key.as<K>()]; }

  static void store(Iterator& it, MapPosition& position) {
    position.version = it.version;
    if constexpr (isHashed) position.bucket = it.bucket;
    position.entry = std::move(it.entry);
  }
  static MapPosition start(void const* map, Value key) {
    Iterator it = key ? Iterator(at(map), key.as<K>()) : Iterator(at(map));
    MapPosition position;
    store(it, position);
    return position;
  }
  static void advance(void const* map, MapPosition& position) {
    Iterator it;
    it.version = position.version;
    it.entry = Ptr<Entry>::adopt(static_cast<Entry*>(position.entry.release()));
    if constexpr (isHashed) {
      it.map = &at(map);
      it.bucket = position.bucket;
    } else {
      it.collection = &at(map);
    }
    it.advance();
    store(it, position);
  }

  static AnyValue key(PtrInterface const& entry) {
    if constexpr (isHashed) {
      return AnyValue::of<K>(static_cast<Entry const&>(entry).fwkKey());
    } else {
      return AnyValue::of(static_cast<Entry const&>(entry).key);
    }
  }
  static AnyValue value(PtrInterface const& entry) {
    if constexpr (std::is_same_v<Entry, V>) {
      return give(&entry);
    } else if constexpr (std::is_base_of_v<PtrInterface, V>) {
      return give(static_cast<Entry const&>(entry).child.ptr());
    } else {
      return give(static_cast<Entry const&>(entry).value);
    }
  }

  static void forEach(void const* map, void (*visit)(PtrInterface&, void*), void* context) {
    if constexpr (isHashed) {
      at(map).forEachUnordered([=](PtrInterface& entry) { visit(entry, context); });
    } else {
      for (Iterator it(at(map)); it.entry; it.advance()) visit(*it.entry, context);
    }
  }

 public:
  using Key = K;
  static constexpr MapOps ops{&count, &version, &find, &start, &advance, &key, &value, &forEach};
};

/** Makes the operations that collections of values and of children have in common. */
template <auto map, auto getter, auto deleter>
constexpr AttrAccess collectionAccess() {
  using Map = MapAccess<ResultOf<map>>;
  using K = typename Map::Key;
  return {.valueOps = &valueOps<Passed<ResultOf<getter>>>,
          .keyOps = &valueOps<K>,
          .get = [](Instance o, Value key) { return give(use<getter>(o, key.as<K>())); },
          .del =
              [](Instance o, Value key) {
                if constexpr (std::is_void_v<ResultOf<deleter>>) {
                  auto const old = use<getter>(o, key.as<K>());
                  use<deleter>(o, take<K>(key));
                  return give(old);
                } else {
                  return give(use<deleter>(o, take<K>(key)));
                }
              },
          .collection = [](Instance o) { return AnyCollection(Map::ops, &use<map>(o)); }};
}

}  // namespace Access

// Each function below makes the operations for one kind of attribute.

/** A single value or reference, with its mutator if it has one. */
template <auto getter, auto setter = nullptr>
constexpr AttrAccess accessBy() {
  using namespace Access;
  AttrAccess access{.valueOps = &valueOps<Passed<ResultOf<getter>>>,
                    .get = [](Instance o, Value) { return give(use<getter>(o)); }};
  access.givesConstObject =
      PointsToObject<ResultOf<getter>> && !std::is_convertible_v<ResultOf<getter>, ObjectPtr>;
  if constexpr (!std::is_null_pointer_v<decltype(setter)>) {
    access.set = [](Instance o, Value, Value v) { use<setter>(o, take<ResultOf<getter>>(v)); };
  }
  return access;
}

/** A field of a value type. It has no mutator: only the readers of texts and bytes set it. */
template <auto field>
constexpr AttrAccess fieldAccess() {
  using namespace Access;
  AttrAccess access = accessBy<field>();
  access.set = [](Instance o, Value, Value v) { use<field>(o) = take<ResultOf<field>>(v); };
  return access;
}

/** A key that the static function `from` derives from a constructor argument. */
template <auto getter, auto from, class Argument>
constexpr AttrAccess derivedAccess() {
  AttrAccess access = accessBy<getter>();
  access.derive = [](Arguments arguments) { return Access::callWith<Argument>(from, arguments); };
  return access;
}

/** A constant, which the given function returns. The object is not asked. */
template <class Constant>
constexpr AttrAccess constantAccess(Constant) {
  return {.valueOps = &valueOps<decltype(Constant()())>,
          .get = [](Instance, Value) { return AnyValue::of(Constant()()); }};
}

/** An attribute of the object that `source` returns. Without that object it reads as the default
 * value, and cannot be written. */
template <auto source, auto getter, auto setter>
constexpr AttrAccess accessThrough() {
  using namespace Access;
  using T = ResultOf<getter>;
  return {.valueOps = &valueOps<T>,
          .get =
              [](Instance o, Value) {
                auto const target = use<source>(o);
                return give(target ? use<getter>(*target) : T());
              },
          .set =
              [](Instance o, Value, Value value) {
                auto const target = use<source>(o);
                if (!target) throw MissingSourceException();
                use<setter>(*target, take<T>(value));
              }};
}

/** A collection of values or references. */
template <auto map, auto getter, auto setter, auto deleter>
constexpr AttrAccess valueMapAccess() {
  using namespace Access;
  AttrAccess access = collectionAccess<map, getter, deleter>();
  access.set = [](Instance o, Value key, Value value) {
    using K = typename MapAccess<ResultOf<map>>::Key;
    use<setter>(o, take<K>(key), take<ResultOf<getter>>(value));
  };
  return access;
}

template <auto function>
constexpr AttrAccess functionAccess() {
  return {.call = &Access::Signature<decltype(function)>::template call<function>};
}

template <auto map, auto getter, auto creator, auto deleter>
constexpr AttrAccess childMapAccess() {
  AttrAccess access = Access::collectionAccess<map, getter, deleter>();
  access.call = functionAccess<creator>().call;
  return access;
}

template <auto getter, auto creator, auto deleter>
constexpr AttrAccess childAccess() {
  AttrAccess access = accessBy<getter>();
  access.del = [](Instance o, Value) { return Access::give(Access::use<deleter>(o)); };
  access.call = functionAccess<creator>().call;
  return access;
}

/** The constructor of an object or a value that has these parameters. */
template <class X, class... Parameters>
AnyValue constructorOf(Arguments arguments) {
  auto const construct = [](auto&&... taken) {
    if constexpr (std::is_base_of_v<PtrInterface, X>) {
      return make<X>(std::move(taken)...);
    } else {
      return X(std::move(taken)...);
    }
  };
  return Access::callWith<Parameters...>(construct, arguments);
}

template <class X>
ListRaw& listenersOf(PtrInterface const& object) {
  return static_cast<X const&>(object).moxNotifiees();
}

}  // namespace Mox
