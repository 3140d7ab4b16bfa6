// Values whose type is known at run time only.
#pragma once

#include <cstddef>
#include <new>

#include "framework/base/Trace.h"
#include "framework/types/Text.h"

namespace Mox {

/** What can be done with every value of a value type. */
struct ValueOps {
  uint32_t size;
  void (*destroy)(void* value);
  String8 (*text)(void const* value);
  /** Constructs the value at `result` from its text form. */
  void (*read)(void* result, String8::IteratorConst& it, String8::IteratorConst const& end);
};

template <class T>
inline constexpr ValueOps valueOps{
    sizeof(T), [](void* value) { static_cast<T*>(value)->~T(); },
    [](void const* value) { return valueToStrep(*static_cast<T const*>(value)); },
    [](void* result, String8::IteratorConst& it, String8::IteratorConst const& end) {
      new (result) T(sequenceToValue(it, end, static_cast<T*>(nullptr)));
    }};

/** Holds one value. */
class AnyValue {
 public:
  /** `construct` makes the value at the address that it is given. */
  template <class Construct>
  AnyValue(ValueOps const& ops, Construct construct) : ops_(ops) {
    if (ops.size > sizeof bytes_) fatalError("a value is larger than Mox::AnyValue");
    construct(static_cast<void*>(bytes_));
  }
  AnyValue(AnyValue const&) = delete;
  AnyValue& operator=(AnyValue const&) = delete;
  ~AnyValue() { ops_.destroy(bytes_); }

  void const* ptr() const { return bytes_; }
  String8 text() const { return ops_.text(bytes_); }

 private:
  ValueOps const& ops_;
  alignas(std::max_align_t) std::byte bytes_[32];
};

}  // namespace Mox
