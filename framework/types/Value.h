// Values whose type is known at run time only.
//
//   Value const view = Value::of(limit);  // points to `limit`
//   AnyValue const copy(view);            // holds a copy, without allocating
//   copy.as<uint16_t>();                  // raises an error for any other type
//
// An object is a value too: a counted pointer to its `PtrInterface`, whatever its class.
#pragma once

#include <cstddef>
#include <new>

#include "framework/base/Bytes.h"
#include "framework/types/MoxType.h"
#include "framework/types/Text.h"

namespace Mox {

class AnyValue;

using ObjectPtr = Ptr<PtrInterface>;

/** Whether `Builtin` describes the type. Without this check a wrong type would fail only when the
 *  host is linked. */
template <class T>
inline constexpr bool isBuiltin =
    std::is_same_v<T, bool> || std::is_same_v<T, uint8_t> || std::is_same_v<T, uint16_t> ||
    std::is_same_v<T, uint32_t> || std::is_same_v<T, double> || std::is_same_v<T, String8> ||
    std::is_same_v<T, void*>;

/** The descriptor of a C++ type: a built-in one, an enumeration, or a class of the model. */
template <class T>
MoxType* typeOf() {
  if constexpr (std::is_enum_v<T>) {
    return moxTypeOf(T());
  } else if constexpr (std::is_same_v<T, ObjectPtr>) {
    return PtrInterface::_fwkType();
  } else if constexpr (requires { T::_fwkType(); }) {
    return T::_fwkType();
  } else {
    static_assert(isBuiltin<T>,
                  "a number is uint8_t, uint16_t, uint32_t or double, a text String8");
    return Builtin<T>::_fwkType();
  }
}

/** What can be done with the values of one type. The address of this table identifies the type. */
struct ValueOps {
  TypeGetter type;
  uint32_t size;
  AnyValue (*initial)();
  AnyValue (*fromText)(String8::IteratorConst& it, String8::IteratorConst const& end);
  /** This and `write` are null for a type without a byte form. */
  AnyValue (*fromBytes)(ByteIn& in) = nullptr;

  // `Value` and `AnyValue` call the rest.
  void (*write)(ByteOut& out, void const* value) = nullptr;
  void (*copy)(void* result, void const* value);
  /** This is null for a type that needs no destructor. */
  void (*destroy)(void* value) = nullptr;
  String8 (*text)(void const* value);
  bool (*equal)(void const* a, void const* b);
  /** `less` is null for a type without an order, and `reversedHash` for one without a hash. */
  bool (*less)(void const* a, void const* b) = nullptr;
  uint32_t (*reversedHash)(void const* value) = nullptr;
};

template <class T>
struct ValueOpsOf {
  static ValueOps const ops;
};
template <class T>
inline constexpr ValueOps const& valueOps = ValueOpsOf<T>::ops;

/** Points to a value that lives elsewhere, or to none. */
class Value {
 public:
  Value() = default;
  /** The address must hold a value of that type, as the key of a notification does. */
  Value(ValueOps const& ops, void const* address) : ops_(&ops), ptr_(const_cast<void*>(address)) {}
  template <class T>
  static Value of(T const& value) {
    return Value(valueOps<T>, &value);
  }

  explicit operator bool() const { return ops_ != nullptr; }
  ValueOps const& ops() const { return *ops_; }
  MoxType* type() const { return ops_->type(); }
  void const* ptr() const { return ptr_; }

  template <class T>
  bool is() const {
    return ops_ == &valueOps<T>;
  }
  template <class T>
  T const& as() const {
    if (!is<T>()) throwWrongType(ops_, valueOps<T>);
    return *static_cast<T const*>(ptr_);
  }
  /** The object that the value points to, which may be null. */
  PtrInterface* object() const;
  /** The number of a value of any enumeration. */
  uint32_t enumNumber() const;

  String8 text() const { return ops_->text(ptr_); }
  void writeTo(ByteOut& out) const { ops_->write(out, ptr_); }
  /** Uses the type's own equality. Values of different types are never equal. */
  bool operator==(Value const& other) const {
    return ops_ == other.ops_ && (!ops_ || ops_->equal(ptr_, other.ptr_));
  }
  /** The order and the hash of keys, as their collections use them. */
  bool operator<(Value const& other) const { return ops_->less(ptr_, other.ptr_); }
  uint32_t reversedHash() const { return ops_->reversedHash(ptr_); }

 protected:
  ValueOps const* ops_ = nullptr;
  void* ptr_ = nullptr;

 private:
  /** It is static so that a value which is passed in registers can stay there. */
  [[noreturn]] static void throwWrongType(ValueOps const* given, ValueOps const& wanted);
};

/** Holds one value, or none. It allocates only for a value that is larger than `room`. */
class AnyValue : public Value {
 public:
  AnyValue() {}
  explicit AnyValue(Value value) { copyOf(value); }
  AnyValue(AnyValue const& other) : Value() { copyOf(other); }
  template <class T>
  static AnyValue of(T value) {
    return AnyValue(std::in_place, std::move(value));
  }
  AnyValue& operator=(AnyValue const& other) { return *this = static_cast<Value const&>(other); }
  AnyValue& operator=(Value const& value);
  ~AnyValue() { clear(); }

  /** Replaces the value by the `AnyValue` that `make` returns, which is built in this place. After
   *  an exception there is no value. */
  template <class Make>
  void remake(Make const& make) {
    clear();
    try {
      new (this) AnyValue(make());
    } catch (...) {
      new (this) AnyValue;
      throw;
    }
  }
  /** Gives away the reference to the object, and holds no value afterwards. */
  inline ObjectPtr releaseObject();

 private:
  static constexpr size_t room = 24;

  template <class T>
  AnyValue(std::in_place_t, T value) {
    ptr_ = new (placeFor(sizeof(T))) T(std::move(value));
    ops_ = &valueOps<T>;
  }

  void* placeFor(size_t size) { return size <= room ? bytes_ : ::operator new(size); }
  void copyOf(Value value) {
    if (!value) return;
    ptr_ = placeFor(value.ops().size);
    ops_ = &value.ops();
    ops_->copy(ptr_, value.ptr());
  }
  void clear() {
    if (!ops_) return;
    if (ops_->destroy) ops_->destroy(ptr_);
    if (ptr_ != bytes_) ::operator delete(ptr_);
    ops_ = nullptr;
  }

  alignas(double) std::byte bytes_[room];
};

/** Fills the `ValueOps` of a type. */
template <class T>
class ValueOpsMaker {
 public:
  static constexpr ValueOps make() {
    ValueOps ops{.type = &typeOf<T>,
                 .size = sizeof(T),
                 .initial = &initial,
                 .fromText = &fromText,
                 .copy = &copy,
                 .text = &text,
                 .equal = &equal};
    if constexpr (HasByteForm<T>) {
      ops.fromBytes = [](ByteIn& in) { return AnyValue::of(in.next<T>()); };
      ops.write = [](ByteOut& out, void const* value) { out << at(value); };
    }
    if constexpr (!std::is_trivially_destructible_v<T>) {
      ops.destroy = [](void* value) { static_cast<T*>(value)->~T(); };
    }
    if constexpr (requires(T const& v) { v < v; }) {
      ops.less = [](void const* a, void const* b) { return KeyTraits<T>::less(at(a), at(b)); };
    }
    if constexpr (std::is_unsigned_v<T> || std::is_enum_v<T> ||
                  requires(T const& v) { v.reversedHash(); }) {
      ops.reversedHash = [](void const* value) { return KeyTraits<T>::reversedHash(at(value)); };
    }
    return ops;
  }

 private:
  static T const& at(void const* value) { return *static_cast<T const*>(value); }

  static AnyValue initial() { return AnyValue::of(T()); }
  static AnyValue fromText(String8::IteratorConst& it, String8::IteratorConst const& end) {
    return AnyValue::of<T>(StrepReader<T>::read(it, end));
  }
  static void copy(void* result, void const* value) { new (result) T(at(value)); }
  static bool equal(void const* a, void const* b) { return at(a) == at(b); }
  static String8 text(void const* value) {
    if constexpr (isPtr<T>) {
      return valueToStrepOfRawPtr(at(value).ptr(), typeid(PtrInterface));
    } else {
      return valueToStrep(at(value));
    }
  }
};

template <class T>
constinit ValueOps const ValueOpsOf<T>::ops = ValueOpsMaker<T>::make();

inline PtrInterface* Value::object() const {
  return as<ObjectPtr>().ptr();
}

inline ObjectPtr AnyValue::releaseObject() {
  PtrInterface* const held = object();
  ops_ = nullptr;
  return ObjectPtr::adopt(held);
}

}  // namespace Mox
