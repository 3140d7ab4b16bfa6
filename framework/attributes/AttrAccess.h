// Typed access to an attribute through plain function pointers, for code that treats all types
// alike.
#pragma once

#include <functional>

#include "framework/attributes/Attributes.h"

namespace Mox {

/** Objects are passed as their `PtrInterface`, values of value types as such. Keys and values have
 * the type of the attribute; children and references are passed as `Ptr<PtrInterface>`. An
 * operation that the attribute does not have is null. */
struct AttrAccess {
  /** Constructs the value at `result`. `key` selects the entry of a collection. */
  void (*get)(void const* object, void const* key, void* result) = nullptr;
  void (*set)(void* object, void const* key, void const* value) = nullptr;
  void (*del)(void* object, void const* key) = nullptr;
  /** The child with these arguments, made if there is none. */
  Ptr<PtrInterface> (*create)(void* object, void const* const* arguments) = nullptr;
  /** The container of a collection: a `HashMapGeneric`, or a `RbTreeMapGeneric` if it is ordered.
   */
  void const* (*map)(void const* object) = nullptr;
};

/** Makes the operations for a member of a class, by the type of the member. */
class AttrAccessMaker {
 public:
  /** A single value. A constant member has no mutator. */
  template <auto field, AttributeId id, auto create, class T, class X>
  static constexpr AttrAccess make(T X::*) {
    AttrAccess access;
    access.get = [](void const* o, void const*, void* result) {
      if constexpr (isObject<X>) {
        give(result, object<X>(o).moxGet(object<X>(o).*field));
      } else {
        give(result, object<X>(o).*field);
      }
    };
    if constexpr (!std::is_const_v<T>) {
      access.set = [](void* o, void const*, void const* value) {
        if constexpr (isObject<X>) {
          object<X>(o).moxSet(object<X>(o).*field, take<T>(value), id);
        } else {
          object<X>(o).*field = take<T>(value);
        }
      };
    }
    return access;
  }

  /** A child that the object owns; without `create` it is a reference, and a single value. */
  template <auto field, AttributeId id, auto create, class Child, class X>
  requires(!std::is_null_pointer_v<decltype(create)>) static constexpr AttrAccess
      make(Ptr<Child> X::*) {
    return {.get = [](void const* o, void const*,
                      void* result) { give(result, object<X>(o).moxGet(object<X>(o).*field)); },
            .del = [](void* o, void const*) { object<X>(o).moxChildDel(object<X>(o).*field, id); },
            .create = &createBy<create, X>};
  }

  template <auto field, AttributeId id, auto create, class X,
            template <class, class, class> class Map, class Entry, class K, class V>
  static constexpr AttrAccess make(Map<Entry, K, V> X::*) {
    return {.get =
                [](void const* o, void const* key, void* result) {
                  give(result, object<X>(o).moxValue(object<X>(o).*field, take<K>(key)));
                },
            .set =
                [](void* o, void const* key, void const* value) {
                  object<X>(o).moxValueIs(object<X>(o).*field, take<K>(key), take<V>(value), id);
                },
            .del =
                [](void* o, void const* key) {
                  object<X>(o).moxValueDel(object<X>(o).*field, take<K>(key), id);
                },
            .map = &mapOf<field, X>};
  }

  template <auto field, AttributeId id, auto create, class X, class Entry, class K, class Child>
  requires(!std::is_null_pointer_v<decltype(create)>) static constexpr AttrAccess
      make(HashMap<Entry, K, Child> X::*) {
    return {.get =
                [](void const* o, void const* key, void* result) {
                  give(result, object<X>(o).moxChild(object<X>(o).*field, take<K>(key)));
                },
            .del =
                [](void* o, void const* key) {
                  object<X>(o).moxChildDel(object<X>(o).*field, take<K>(key), id);
                },
            .create = &createBy<create, X>,
            .map = &mapOf<field, X>};
  }

  /** By accessors: for attributes that are more than a member. */
  template <auto getter, auto setter, class X, class T>
  static constexpr AttrAccess makeBy(T (X::*)() const) {
    AttrAccess access;
    access.get = [](void const* o, void const*, void* result) {
      give(result, (object<X>(o).*getter)());
    };
    if constexpr (!std::is_null_pointer_v<decltype(setter)>) {
      access.set = [](void* o, void const*, void const* value) {
        (object<X>(o).*setter)(take<T>(value));
      };
    }
    return access;
  }

  template <auto source, auto getter, auto setter, class X, class Target, class T>
  static constexpr AttrAccess makeThrough(Ptr<Target> (X::*)() const, T (Target::*)() const) {
    return {.get =
                [](void const* o, void const*, void* result) {
                  auto const target = (object<X>(o).*source)();
                  give(result, target ? (target.ptr()->*getter)() : T());
                },
            .set =
                [](void* o, void const*, void const* value) {
                  auto const target = (object<X>(o).*source)();
                  if (!target) throwRangeException("the object behind the attribute is missing");
                  (target.ptr()->*setter)(take<T>(value));
                }};
  }

  template <class Result, class... Args>
  static Ptr<PtrInterface> createWith(void const* const* arguments, Result (*factory)(Args...)) {
    return call<Args...>(factory, arguments);
  }

 private:
  template <class X>
  static constexpr bool isObject = std::is_base_of_v<PtrInterface, X>;

  template <class X>
  static X& object(void const* o) {
    if constexpr (isObject<X>) {
      return static_cast<X&>(*static_cast<PtrInterface*>(const_cast<void*>(o)));
    } else {
      return *static_cast<X*>(const_cast<void*>(o));
    }
  }

  template <class T>
  static void give(void* result, T const& value) {
    new (result) T(value);
  }
  template <class T>
  static void give(void* result, Ptr<T> const& value) {
    give(result, value.ptr());
  }
  template <class T>
  static void give(void* result, T* value) {
    new (result) Ptr<PtrInterface>(const_cast<std::remove_const_t<T>*>(value));
  }

  template <class T>
  static std::remove_cvref_t<T> take(void const* value) {
    using Value = std::remove_cvref_t<T>;
    if constexpr (isPtr<Value>) {
      using Target = std::remove_pointer_t<decltype(std::declval<Value>().ptr())>;
      return ptrCast<Target>(*static_cast<Ptr<PtrInterface> const*>(value));
    } else if constexpr (std::is_pointer_v<Value>) {
      return dynamic_cast<Value>(static_cast<Ptr<PtrInterface> const*>(value)->ptr());
    } else {
      return *static_cast<Value const*>(value);
    }
  }

  template <auto field, class X>
  static void const* mapOf(void const* o) {
    return &(object<X>(o).*field);
  }

  template <auto create, class X>
  static Ptr<PtrInterface> createBy(void* o, void const* const* arguments) {
    return createWith(object<X>(o), arguments, create);
  }
  template <class X, class Result, class Owner, class... Args>
  static Ptr<PtrInterface> createWith(X& x, void const* const* arguments,
                                      Result (Owner::*create)(Args...)) {
    return call<Args...>(std::bind_front(create, &x), arguments);
  }
  template <class... Args, class Function>
  static Ptr<PtrInterface> call(Function const& function, void const* const* arguments) {
    return [&]<size_t... i>(std::index_sequence<i...>) {
      return Ptr<PtrInterface>(function(take<Args>(arguments[i])...));
    }
    (std::index_sequence_for<Args...>());
  }
};

/** Makes an object by its factory. */
template <auto factory>
Ptr<PtrInterface> createBy(void const* const* arguments) {
  return AttrAccessMaker::createWith(arguments, factory);
}

/** Access to the attribute that a member holds; `create` is the operation that makes its children.
 */
template <auto field, AttributeId id, auto create = nullptr>
constexpr AttrAccess access() {
  return AttrAccessMaker::make<field, id, create>(field);
}

/** Access to the attribute of the object that `source` returns. Without that object it reads as the
 * default value, and cannot be written. */
template <auto source, auto getter, auto setter>
constexpr AttrAccess accessThrough() {
  return AttrAccessMaker::makeThrough<source, getter, setter>(source, getter);
}

/** Access through a getter, and a mutator if there is one. */
template <auto getter, auto setter = nullptr>
constexpr AttrAccess accessBy() {
  return AttrAccessMaker::makeBy<getter, setter>(getter);
}

}  // namespace Mox
