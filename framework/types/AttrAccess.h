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

  /** Unchecked: an attribute is only used with instances of the type in whose table it stands. */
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

/** Of a constructor, a function, or the creation of a child, in the order of the parameters. */
using Arguments = std::span<Value const>;

/** An operation that the attribute does not have is null. `key` is empty but for a collection. */
struct AttrAccess {
  ValueOps const* valueOps = nullptr;
  ValueOps const* keyOps = nullptr;
  AnyValue (*get)(Instance, Value key) = nullptr;
  void (*set)(Instance, Value key, Value value) = nullptr;
  AnyValue (*del)(Instance, Value key) = nullptr;
  /** Of a derived key: the key that an object would have which is made with these arguments. */
  AnyValue (*derive)(Arguments) = nullptr;
  /** Calls a function, or the mutator that makes a child. */
  AnyValue (*call)(Instance, Arguments) = nullptr;
  AnyCollection (*collection)(Instance) = nullptr;
  /** The getter gives a const object, which its `AnyValue` does not tell. */
  bool givesConstObject = false;
};

/** An alias is written while the object that it stands for is missing. */
class MissingSourceException : public RangeException {
 public:
  MissingSourceException() : RangeException("the object behind the attribute is missing") {}
};

}  // namespace Mox
