// The wrappers themselves: what they hold, how they are made and copied, and their errors.

#include "reflection/GenericIf.h"

#include "reflection/Results.h"

namespace Mox {
namespace {

using Error = GenericIfException;

// An AttributeOp can be made from any number, so an op outside the enumeration needs a text too:
// 130 gives "op 130".
String8 opText(int32_t op) {
  switch (op) {
    case GenericIf::AttributeOp::get: return "get";
    case GenericIf::AttributeOp::count: return "count";
    case GenericIf::AttributeOp::version: return "version";
    case GenericIf::AttributeOp::contains: return "contains";
    case GenericIf::AttributeOp::equals: return "equals";
    case GenericIf::AttributeOp::set: return "set";
    case GenericIf::AttributeOp::del: return "delete";
    default: return format("op %d", op);
  }
}

// The descriptor of lists is registered at the load, because later any thread may read the
// registry.
[[maybe_unused]] MoxType const* const listType = GenericIf::List::_fwkType();

}  // namespace

// Errors.

void GenericIf::throwConstException(char const* name) {
  throw Error(Error::constInstance, name, name);
}

void GenericIf::throwBadIndexAttrException(char const* name) {
  throw Error(Error::badIndex, name, format("%s takes no index in this op", name));
}

void GenericIf::throwOpNotSupportedException(char const* name, int32_t opId, bool) {
  throw Error(Error::opNotSupported, name, name + (" does not support " + opText(opId)), opId);
}

void GenericIf::throwTypeException(char const* name) {
  throw Error(Error::type, name, format("%s is missing, or of the wrong type", name));
}

void GenericIf::throwUnknownArgException(char const* name) {
  throw Error(Error::unknownArg, name, format("%s is given too many arguments", name));
}

void GenericIf::throwUnknownAttrException(char const* name) {
  throw Error(Error::unknownAttr, name, format("%s: there is no such attribute", name));
}

void GenericIf::throwIsConst() {
  throwConstException("attempting to modify a const instance");
}

void GenericIf::throwIsNot(MoxType const* wanted) const {
  throw Error(Error::type, type()->name(),
              "the type " + type()->fullName() + " is given where " +
                  (wanted ? wanted->fullName() : "none") + " is needed");
}

void GenericIf::throwHasNo(AttributeId id, char const* what) const {
  throw Error(Error::unknownAttr, type()->name(),
              type()->name() + format(" has no %s with the id %u", what, id));
}

void GenericIfObject::throwIsEmpty() const {
  throw Error(Error::type, type_.shortName(),
              format("the wrapper of a %s has no object", type_.shortName()));
}

// What every wrapper has.

AttributeId GenericIf::attributeId(String8 const& name) const {
  return type()->genericType().attributeId(name);
}

String8 GenericIf::attributeString(AttributeId id) const {
  GenericAttr const* const attribute = type()->genericType().attribute(id);
  if (!attribute) throwHasNo(id);
  return attribute->name;
}

Ptr<GenericIf> GenericIf::attributeOp(AttributeOp const& op, Ptr<GenericIf const> const&,
                                      Ptr<GenericIf> const&) {
  // The permission is checked first, so a set on a const wrapper raises the const error and not
  // the unknown-attribute one. Wrappers that do not override this function, such as List_, answer
  // no attribute at all.
  needPermission(op);
  throwHasNo(op.attributeId());
}

Ptr<GenericIf const> GenericIf::attributeOp(AttributeOp const& op,
                                            Ptr<GenericIf const> const& index,
                                            Ptr<GenericIf> const& operand) const {
  // The constness of the pointer counts here, not that of the wrapper: set and delete are refused
  // even if isConst() is false. What passes can go on to the virtual overload by the cast.
  if (op.isChange()) throwIsConst();
  return const_cast<GenericIf*>(this)->attributeOp(op, index, operand);
}

void const* addressIn(GenericIf const* wrapper, MoxType const& type) {
  if (!wrapper) GenericIf::throwTypeException(type.name().charPtr());
  return wrapper->voidPtrIs(&type);
}

// Lists.

MoxType* GenericIf::List::_fwkType() {
  static MoxType* type = nullptr;
  return valueType(type, "Mox::GenericIf::List", nullptr);
}

void const* GenericIf::List_::voidPtrIs(Ptr<MoxType const> const& wanted) const {
  // Only the list type itself is accepted, because a list has no base to be taken for.
  if (wanted != type()) throwIsNot(wanted.ptr());
  return &list_;
}

Ptr<GenericIf> GenericIf::List_::newClone() const {
  auto clone = make<List_>();
  clone->list_ = list_;
  return clone;
}

// Values and enumerations.

void const* GenericIfValue::voidPtrIs(Ptr<MoxType const> const& wanted) const {
  // The type must match exactly. Nothing is converted, since the caller casts the address to the
  // type that it asked for.
  if (wanted != type()) throwIsNot(wanted.ptr());
  // The address is that of the wrapper's own copy, so it must not be used after the wrapper is
  // gone.
  return value_.ptr();
}

Ptr<GenericIf> GenericIfValue::newClone() const {
  // The descriptor copies the value and picks the wrapper by its shape, so the clone of an
  // enumeration is again an enumeration's wrapper.
  return type()->genericIf(value_.ptr(), isConst());
}

// Entities and other objects.

GenericIfObject::GenericIfObject(GenericType const& type, ObjectPtr object, bool isConst)
    : GenericIf(isConst, !type.forwardsChanges()),
      holdsNotifier_(type.forwardsChanges()),
      type_(type) {
  // The object goes to one of two places, and object() later looks in the one that holdsNotifier_
  // names. That flag is const, so a wrapper keeps to its place for life. Here the object is only
  // held; the listening is left to the adapter.
  if (ListRaw* const listeners = holdsNotifier_ ? type.listenersOf(object.ptr()) : nullptr) {
    firstNotifierIs(std::move(object), *listeners);
  } else {
    object_ = std::move(object);
  }
}

// The given type may be a base of the object's own type, and the wrapper then shows the object as
// that base. A null object is allowed and gives an empty wrapper.
Ptr<GenericIf> objectWrapper(GenericType const& type, ObjectPtr object, bool isConst) {
  if (type.shape() == Shape::entity) return make<GenericIfEntity>(type, std::move(object), isConst);
  return make<GenericIfPtrInterface>(type, std::move(object), isConst);
}

[[gnu::flatten]] Ptr<GenericIf> objectWrapper(ObjectPtr object, bool isConst) {
  if (!object) return nullptr;
  // The type is read in a statement of its own, because within one call the object could be moved
  // away before it is asked for its type.
  GenericType const& type = object->fwkType()->genericType();
  return objectWrapper(type, std::move(object), isConst);
}

Ptr<GenericIf> GenericIfObject::newClone() const {
  // Passes type_ and not the object's own type, so the clone of a wrapper made by baseGenericIf()
  // still shows the base. The clone of an empty wrapper is empty.
  return objectWrapper(type_, object(), isConst());
}

Ptr<GenericIf> GenericIfObject::baseGenericIf() const {
  MoxType const* const base = type()->base();
  // An empty wrapper raises the type error here only if its type has a base; otherwise the result
  // is null before the object is needed.
  return base ? objectWrapper(base->genericType(), &needObject(), isConst()) : nullptr;
}

void GenericIfObject::objIs(PtrInterface* object) {
  // This sets object_ only. An entity held as the notifier takes the way through
  // GenericIfEntity::notifierIs, which also moves the adapter.
  object_.ptrAssign(type_.cast(object));
}

MoxType const* GenericIfObject::type() const {
  return &type_.descriptor();
}

void const* GenericIfObject::voidPtrIs(Ptr<MoxType const> const& wanted) const {
  // Unlike a value, an object can be asked for as any base of the wrapper's type. The wrapper's
  // type decides, not the object's own, and it is checked before emptiness, so a wrong type is
  // reported even by an empty wrapper.
  if (!type_.descriptor().isKindOf(wanted.ptr())) throwIsNot(wanted.ptr());
  return &needObject();
}

AttributeId GenericIfObject::attributeId(String8 const& name) const {
  return type_.attributeId(name);
}

}  // namespace Mox
