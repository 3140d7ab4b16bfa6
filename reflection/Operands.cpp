/*
 * Turns the wrappers of a request into the values, objects and lists that the model's operations
 * take. A parameter's type decides the way: with value operations its argument is copied as a
 * value, otherwise it is passed on as an object pointer. An argument list is walked in step with
 * the parameters, and the first entry that does not fit ends the walk with an exception.
 */
#include "reflection/Operands.h"

namespace Mox {
namespace {

AnyValue argumentIn(GenericIf const* wrapper, ArgumentTable const& parameter) {
  if (ValueOps const* const ops = parameter.type()->valueOps()) {
    return AnyValue(valueIn(wrapper, *ops, parameter.name));
  }
  // An object that is not required may be missing and becomes null; a missing value is always
  // refused, by valueIn.
  if (!wrapper && parameter.isRequired) GenericIf::throwTypeException(parameter.name);
  return objectIn(wrapper, parameter.type);
}

}  // namespace

AnyValue objectIn(GenericIf const* wrapper, TypeGetter type) {
  void const* const object = wrapper ? wrapper->voidPtrIs(type()) : nullptr;
  return AnyValue::of<ObjectPtr>(static_cast<PtrInterface*>(const_cast<void*>(object)));
}

Value keyIn(GenericIf const* index, AttrTable const& collection) {
  char const* const name = collection.indexName ? collection.indexName : collection.elementKey;
  return valueIn(index, *collection.access.keyOps, name ? name : "mox_index");
}

GenericIf::List const& listIn(GenericIf const* wrapper) {
  auto const* const list = dynamic_cast<GenericIf::List_ const*>(wrapper);
  if (!list) GenericIf::throwTypeException("Mox::GenericIf::List_");
  return list->list();
}

ArgumentValues::ArgumentValues(GenericIf::List const& list, ArgumentTables parameters,
                               char const* callee) {
  values_.reserve(parameters.size());
  GenericIf::List::IteratorConst it(list);
  for (ArgumentTable const& parameter : parameters) {
    // Past the end of the list the wrapper is null, so an omitted argument is treated like a null
    // one.
    values_.push_back(argumentIn(it.entry ? it.ptr() : nullptr, parameter));
    it.advance();
  }
  if (it.entry) GenericIf::throwUnknownArgException(callee);
  views_.assign(values_.begin(), values_.end());
}

}  // namespace Mox
