// Makes the wrappers that the engine hands out. Clients use `wrap` instead.
#pragma once

#include "reflection/GenericIf.h"
#include "reflection/GenericType.h"

namespace Mox {

/** Wraps an object as the given type, which is its own or a base. Null gives an empty wrapper. */
Ptr<GenericIf> objectWrapper(GenericType const& type, ObjectPtr object, bool isConst);
/** Wraps an object as its own type. Null gives no wrapper. */
Ptr<GenericIf> objectWrapper(ObjectPtr object, bool isConst);

/** Wraps the `AnyValue` that `make` returns. An object gets the wrapper of its own type. */
template <class Make>
Ptr<GenericIf> wrapperOf(Shape shape, Make const& make, bool isConst) {
  if (shape == Shape::value) return Mox::make<GenericIfValue>(make, isConst);
  if (shape == Shape::enumeration) return Mox::make<GenericIfEnum>(make, isConst);
  return objectWrapper(make().releaseObject(), isConst);
}

inline Ptr<GenericIf> wrapperOfCopy(Shape shape, Value value, bool isConst) {
  return wrapperOf(
      shape, [value] { return AnyValue(value); }, isConst);
}

}  // namespace Mox
