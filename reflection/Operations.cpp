// The ops on attributes: which ones each form of attribute answers, and in which order a request is
// checked. Every change goes through the tables to the model's own operation.

#include "reflection/Operands.h"
#include "reflection/Results.h"

namespace Mox {
namespace {

using Op = GenericIf::AttributeOp;
using Form = GenericAttr::Form;

// The getter goes in as a callable beside the shape of the value. The result is const if the
// wrapper asked is const, or if the attribute gives const objects whatever the wrapper is.
Ptr<GenericIf> read(Instance instance, GenericAttr const& attribute, Value key, bool isConst) {
  return wrapperOf(
      attribute.valueShape, [&] { return attribute.get(instance, key); },
      isConst || attribute.access.givesConstObject);
}

/** One op on one attribute. It touches neither the index nor the operand once it has called the
 *  model, because a change runs handlers, which may drop them. */
class Request {
 public:
  Request(Instance instance, GenericAttr const& attribute, Op::OpId op, GenericIf const* index,
          GenericIf const* operand, bool isConst)
      : instance_(instance),
        attribute_(attribute),
        index_(index),
        operand_(operand),
        op_(op),
        isConst_(isConst) {}

  Ptr<GenericIf> answer() const {
    if (attribute_.isSingle()) return ofSingle();
    return attribute_.form == Form::function ? ofFunction() : ofCollection();
  }

 private:
  Ptr<GenericIf> ofSingle() const {
    // The index is checked before the op, so a set with an index on a readable attribute raises
    // the bad-index error and not the unsupported-op error.
    needNoIndex();
    if (op_ == Op::get) return get({});
    if (op_ == Op::set && attribute_.form == Form::settable) return set({});
    // A child is not assigned: the operand is a list of arguments from which the model creates it.
    if (op_ == Op::set && attribute_.form == Form::child) return call(operand_);
    if (op_ == Op::del && attribute_.form == Form::child) return del({});
    refuse();
  }

  // The key is taken from the index before the collection or the model is called, so a bad index
  // is refused first. Count and version ignore the index.
  Ptr<GenericIf> ofCollection() const {
    switch (op_) {
      case Op::get: return get(key());
      case Op::count: return plain(collection().count());
      case Op::version: return plain(collection().version());
      case Op::contains: return plain(static_cast<bool>(collection().find(key())));
      case Op::del: return del(key());
      case Op::set:
        // For values the key is converted before the operand, so if both are wrong the error is
        // about the index. A new member of a children collection gets its key from its arguments,
        // hence an index is refused there.
        if (attribute_.form == Form::values) return set(key());
        needNoIndex();
        return call(operand_);
      default: refuse();
    }
  }

  // A function is called by a get, and its argument list arrives as the index. The operand is
  // ignored.
  Ptr<GenericIf> ofFunction() const {
    if (op_ != Op::get) refuse();
    return call(index_);
  }

  Ptr<GenericIf> get(Value key) const { return read(instance_, attribute_, key, isConst_); }

  Ptr<GenericIf> set(Value key) const {
    try {
      // An object operand may be missing, which sets null and so clears a reference. A value
      // operand is required, and valueIn raises a type error with the attribute's name if there is
      // none.
      if (isCounted(attribute_.valueShape)) {
        attribute_.set(instance_, key, objectIn(operand_, attribute_.valueType));
      } else {
        attribute_.set(instance_, key,
                       valueIn(operand_, *attribute_.access.valueOps, attribute_.name));
      }
    } catch (MissingSourceException const& error) {
      // The client gets a type error that carries the attribute's name, as it does for a wrong
      // operand, with the message of the source appended.
      throw GenericIfException(GenericIfException::type, attribute_.name,
                               attribute_.name + (": " + error.message()));
    }
    return nullptr;
  }

  // Serves single children, with an empty key, and members of collections. What the model's
  // deletion returns is handed back in a wrapper.
  Ptr<GenericIf> del(Value key) const {
    return wrapperOf(
        attribute_.valueShape, [&] { return attribute_.del(instance_, key); }, isConst_);
  }

  /** Calls a function, or creates a child. */
  Ptr<GenericIf> call(GenericIf const* list) const {
    // The whole list is converted before the model is called, so a wrong last argument prevents
    // the call just as a wrong first one does.
    ArgumentValues const arguments(listIn(list), attribute_.arguments, attribute_.name);
    AnyValue const result = attribute_.call(instance_, arguments);
    // An empty result, as from a function that returns nothing, becomes a null wrapper.
    return result ? wrapperOfCopy(attribute_.valueShape, result, isConst_) : nullptr;
  }

  Value key() const { return keyIn(index_, attribute_); }
  AnyCollection collection() const { return attribute_.collection(instance_); }
  Ptr<GenericIf> plain(auto const& value) const {
    return wrapperOfCopy(Shape::value, Value::of(value), isConst_);
  }

  void needNoIndex() const {
    if (index_) GenericIf::throwBadIndexAttrException(attribute_.name);
  }
  // Because this never returns, the callers above may end with it without returning a wrapper.
  [[noreturn]] void refuse() const {
    GenericIf::throwOpNotSupportedException(attribute_.name, op_, false);
  }

  // The attribute, index and operand are borrowed, so a request must not outlive the call that
  // makes it.
  Instance const instance_;
  GenericAttr const& attribute_;
  GenericIf const* const index_;
  GenericIf const* const operand_;
  Op::OpId const op_;
  bool const isConst_;
};

/** Answers all but a plain get. It is not inlined, so that a plain get is spared its large stack
 *  frame. */
[[gnu::noinline, gnu::flatten]] Ptr<GenericIf> answerOfObject(PtrInterface& object,
                                                              GenericAttr const& attribute,
                                                              Op::OpId op, GenericIf const* index,
                                                              GenericIf const* operand,
                                                              bool isConst) {
  // The object is held until the op returns, because a handler may drop or move its wrapper.
  ObjectPtr const hold = &object;
  return Request(object, attribute, op, index, operand, isConst).answer();
}

}  // namespace

[[gnu::flatten]] Ptr<GenericIf> GenericIfObject::attributeOp(AttributeOp const& op,
                                                             Ptr<GenericIf const> const& index,
                                                             Ptr<GenericIf> const& operand) {
  // Permission comes first, then the object, then the attribute. A modifying op on a const wrapper
  // therefore fails as such even if the attribute id is unknown.
  needPermission(op);
  PtrInterface& object = needObject();
  GenericAttr const* const attribute = type_.attribute(op.attributeId());
  if (!attribute) throwHasNo(op.attributeId());
  // The most frequent request takes the shortest way.
  if (op.opId() == Op::get && !index && attribute->isSingle()) {
    // A get with an index does not come here, even for a single attribute, because Request has to
    // refuse the index.
    return read(object, *attribute, {}, isConst());
  }
  return answerOfObject(object, *attribute, op.opId(), index.ptr(), operand.ptr(), isConst());
}

Ptr<GenericIf> GenericIfValue::attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                           Ptr<GenericIf> const& operand) {
  needPermission(op);
  // Equality concerns the value as a whole, so it uses attribute id 0 and is handled before the
  // lookup. The value to compare with arrives as the index; without one the type error names
  // moxOpArg.
  if (op.attributeId() == 0 && op.opId() == Op::equals) {
    bool const isEqual = value_ == valueIn(index.ptr(), value_.ops(), "moxOpArg");
    return wrapperOfCopy(Shape::value, Value::of(isEqual), isConst());
  }
  GenericAttr const* const attribute = type()->genericType().attribute(op.attributeId());
  if (!attribute) throwHasNo(op.attributeId());
  return Request(value_, *attribute, op.opId(), index.ptr(), operand.ptr(), isConst()).answer();
}

Ptr<GenericIf> GenericIfEnum::attributeOp(AttributeOp const& op, Ptr<GenericIf const> const&,
                                          Ptr<GenericIf> const&) {
  // No lookup is needed, since one id is answered, with the held value wrapped as an enumeration
  // again.
  if (op.attributeId() != enumValueId) throwHasNo(op.attributeId());
  return wrapperOfCopy(Shape::enumeration, heldValue(), false);
}

}  // namespace Mox
