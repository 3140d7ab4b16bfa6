// The descriptors' factories: wrappers from an object, an address, a list of arguments or a text.

#include "reflection/Operands.h"
#include "reflection/Results.h"

namespace Mox {
namespace {

[[noreturn]] void throwNoFactory(MoxType const& type, char const* source) {
  throw GenericIfException(GenericIfException::type, type.name(),
                           type.name() + " cannot be made from " + source);
}

/** The object that a whole text refers to, null if there is none any more. */
ObjectPtr objectNamed(String8::IteratorConst& it, String8::IteratorConst const& end,
                      GenericType const& type) {
  ObjectPtr const object = StrepReader<ObjectPtr>::read(it, end);
  // A reference to an object that is gone reads as null and passes here, so it ends in a null
  // wrapper and not in an error.
  if (object && !type.cast(object.ptr())) {
    throwRangeException("cannot convert " + it.text() + " to " + type.descriptor().fullName());
  }
  needEnd(it, end);
  return object;
}

}  // namespace

Ptr<GenericIf> MoxType::genericIf(PtrInterface* object, bool isConst) {
  // Takes the type from the object itself, whereas genericIf_ wraps the object as the type of this
  // descriptor, which may be a base.
  return objectWrapper(object, isConst);
}

Ptr<GenericIf> MoxType::genericIf(PtrInterface const* object) {
  // The cast is made up for by passing true for isConst: the wrapper then refuses set, create and
  // delete.
  return genericIf(const_cast<PtrInterface*>(object), true);
}

Ptr<GenericIf> MoxType::genericIf_(PtrInterface* object, bool isConst) const {
  GenericType const& type = genericType();
  if (!isCounted(type.shape())) throwNoFactory(*this, "an object");
  // An object that is not of this type gives null, while a type without counted objects raises the
  // error above.
  return type.cast(object) ? objectWrapper(type, object, isConst) : nullptr;
}

Ptr<GenericIf> MoxType::genericIf(void const* address, bool isConst) const {
  if (!valueOps_) throwNoFactory(*this, "an address");
  // This is a callable, so that the AnyValue is built in its place inside the wrapper. A null
  // address stands for the type's initial value.
  auto const copy = [&] {
    return address ? AnyValue(Value(*valueOps_, address)) : valueOps_->initial();
  };
  return wrapperOf(genericType().shape(), copy, isConst);
}

Ptr<GenericIf> MoxType::genericIf(GenericIf const* list, bool) const {
  GenericType const& type = genericType();
  bool const isValue = type.shape() == Shape::value && valueOps_;
  bool const hasFactory = table_ && table_->hasFactory && table_->construct;
  if (!isValue && !hasFactory) throwNoFactory(*this, "arguments");
  GenericIf::List const& given = listIn(list);
  // This comes before the table is needed, so a value type without a table can still be made from
  // an empty list.
  if (isValue && given.count == 0) return wrapperOf(Shape::value, valueOps_->initial, false);
  // A built-in value, or one of the platform, takes no arguments, because no table describes them.
  if (!table_) GenericIf::throwUnknownArgException(type.shortName());
  ArgumentValues const arguments(given, table_->arguments, type.shortName());
  // The result is not const whatever the caller passes, because the bool parameter is ignored.
  return wrapperOf(
      type.shape(), [&] { return table_->construct(arguments); }, false);
}

Ptr<GenericIf> MoxType::genericIf(String8 const& text, bool isConst) const {
  GenericType const& type = genericType();
  String8::IteratorConst it(text, 0);
  String8::IteratorConst const end(text, static_cast<int32_t>(text.length()));
  // The text of a counted type refers to an existing object, so only a wrapper is made here, and
  // none if the object is gone.
  if (isCounted(type.shape())) return genericIf_(objectNamed(it, end, type).ptr(), isConst);
  if (!valueOps_) throwNoFactory(*this, "a text");
  AnyValue const value = valueOps_->fromText(it, end);
  needEnd(it, end);
  return wrapperOfCopy(type.shape(), value, isConst);
}

Ptr<GenericIf> MoxType::genericIf(char const* text, bool isConst) const {
  return genericIf(String8(text), isConst);
}

}  // namespace Mox
