// The operations of one attribute as plain function pointers. `AttrTable` calls them, and
// framework/attributes/AccessMaker.h makes them.
#pragma once

#include <span>

#include "framework/types/AnyCollection.h"

namespace Mox {

/** What has attributes: an object, or a value of a value type. */
class Instance {
 public:
  Instance(PtrInterface const& object) : ptr_(const_cast<PtrInterface*>(&object)) {}
  Instance(Value const& value) : ptr_(const_cast<void*>(value.ptr())) {}

  /** The cast is not checked: an attribute is only used with instances of its own type. */
  template <class X>
  X& as() const {
    if constexpr (std::is_base_of_v<PtrInterface, X>) {
      return static_cast<X&>(*static_cast<PtrInterface*>(ptr_));
    } else {
      return *static_cast<X*>(ptr_);
    }
  }

 private:
  void* ptr_;
};

/** The values that a constructor, a function or a creation is given, one for each parameter. */
using Arguments = std::span<Value const>;

/** An operation that the attribute does not have is null. Only a collection takes a `key`. */
struct AttrAccess {
  ValueOps const* valueOps = nullptr;
  ValueOps const* keyOps = nullptr;
  AnyValue (*get)(Instance, Value key) = nullptr;
  void (*set)(Instance, Value key, Value value) = nullptr;
  AnyValue (*del)(Instance, Value key) = nullptr;
  /** Only a derived key has this. It computes the key from the argument that it is derived from. */
  AnyValue (*derive)(Arguments) = nullptr;
  /** Calls a function, or the mutator that makes a child. */
  AnyValue (*call)(Instance, Arguments) = nullptr;
  AnyCollection (*collection)(Instance) = nullptr;
  /** The getter returns a pointer to const. An `AnyValue` forgets that, so it is noted here. */
  bool givesConstObject = false;
};

/** An alias is written while the object that it stands for is missing. */
class MissingSourceException : public RangeException {
 public:
  MissingSourceException() : RangeException("the object behind the attribute is missing") {}
};

}  // namespace Mox
