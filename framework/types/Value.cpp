#include "framework/types/Value.h"

#include <cstring>

namespace Mox {

uint32_t Value::enumNumber() const {
  uint32_t number;
  std::memcpy(&number, ptr_, sizeof number);
  return number;
}

void Value::throwWrongType(ValueOps const* given, ValueOps const& wanted) {
  throw InternalException((given ? "a value of type " + given->type()->fullName() : "no value") +
                          " is given for one of type " + wanted.type()->fullName());
}

AnyValue& AnyValue::operator=(Value const& value) {
  // The new value is copied first, because it may be a part of the old one, or be kept alive by it.
  AnyValue const copy(value);
  clear();
  copyOf(copy);
  return *this;
}

}  // namespace Mox
