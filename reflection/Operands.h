// Takes keys, values and arguments out of the wrappers that a client hands in, and raises the error
// for one that does not fit. This is done before the model is called, so a refusal changes nothing.
#pragma once

#include <vector>

#include "reflection/GenericIf.h"
#include "reflection/GenericType.h"

namespace Mox {

/** The value in a wrapper. `name` is what the error calls it when there is no wrapper. */
inline Value valueIn(GenericIf const* wrapper, ValueOps const& ops, char const* name) {
  if (!wrapper) GenericIf::throwTypeException(name);
  Value const held = wrapper->heldValue();
  return held && &held.ops() == &ops ? held : Value(ops, wrapper->voidPtrIs(ops.type()));
}

/** The object in a wrapper; none without a wrapper. */
AnyValue objectIn(GenericIf const* wrapper, TypeGetter type);

Value keyIn(GenericIf const* index, AttrTable const& collection);

GenericIf::List const& listIn(GenericIf const* wrapper);

/** Copies of the arguments in a list, one for each parameter. */
class ArgumentValues {
 public:
  /** `callee` is what the error for a surplus argument names. */
  ArgumentValues(GenericIf::List const& list, ArgumentTables parameters, char const* callee);
  ArgumentValues(ArgumentValues const&) = delete;
  ArgumentValues& operator=(ArgumentValues const&) = delete;

  operator Arguments() const { return views_; }

 private:
  std::vector<AnyValue> values_;
  std::vector<Value> views_;
};

}  // namespace Mox
