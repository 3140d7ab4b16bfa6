// Walks over the collections of an object.

#include "reflection/Operands.h"
#include "reflection/Results.h"

namespace Mox {

using Iterator = GenericIf::AttributeIteratorConst;

GenericAttr const& GenericIfObject::needCollection(AttributeId id) const {
  GenericAttr const* const attribute = type_.attribute(id);
  if (!attribute || !attribute->isCollection()) throwHasNo(id, "collection");
  return *attribute;
}

// The walk is tied to the object and attribute found here. If the wrapper is given another object
// later, the walk stays on the collection where it began.
Iterator GenericIfObject::attributeIteratorConst(AttributeId id) const {
  PtrInterface& object = needObject();
  GenericAttr const& attribute = needCollection(id);
  return {*this, id, Walk{&object, &attribute, attribute.collection(object).begin()}};
}

Iterator GenericIfObject::attributeIteratorKeyConst(AttributeId id,
                                                    Ptr<GenericIf const> const& index) const {
  PtrInterface& object = needObject();
  GenericAttr const& attribute = needCollection(id);
  Value const key = keyIn(index.ptr(), attribute);
  AnyCollection::Iterator const position = attribute.collection(object).begin(key);
  // `begin(key)` may stop at another key, so the entry must match exactly. With members 10, 20, 30
  // and 40, a walk asked to start at 25 is at its end at once and does not go on from 30.
  if (!position || position.entry().key() != key) return {*this, id, std::nullopt};
  return {*this, id, Walk{&object, &attribute, position}};
}

// `throwHasNo` must not return, because there is no iterator to give back here.
Iterator GenericIf::attributeIteratorConst(AttributeId id) const {
  throwHasNo(id, "collection");
}

Iterator GenericIf::attributeIteratorKeyConst(AttributeId id, Ptr<GenericIf const> const&) const {
  throwHasNo(id, "collection");
}

Iterator GenericIf::attributeIterator(AttributeId id) {
  return attributeIteratorConst(id);
}

Iterator GenericIf::attributeIteratorKey(AttributeId id, Ptr<GenericIf const> const& key) {
  return attributeIteratorKeyConst(id, key);
}

/** Wraps the value that `make` returns. It reuses `last` if no client holds that wrapper or has
 *  changed its state. Otherwise it makes a new one, which becomes `last`. */
template <class Make>
Ptr<GenericIf> GenericIfValue::reused(Ptr<GenericIfValue>& last, Make const& make, bool isConst) {
  // One reference means that `last` is the sole holder. That is not enough: a client may have
  // silenced or marked the wrapper before dropping it, and the next holder would inherit that
  // state.
  bool const isAsNew = last && last->references() == 1 && !last->client_ && !last->rawNotifier() &&
                       !last->isHoldingBack_ && last->pending_ == 0 &&
                       last->isRegisteredNotifiee() && !last->moxMarkedForDeletion();
  if (isAsNew) {
    // The constness of the wrapper stays as it was made, so calls for the same `last` must pass
    // the same `isConst`.
    last->value_.remake(make);
  } else {
    last = Mox::make<GenericIfValue>(make, isConst);
  }
  return last;
}

Ptr<GenericIf> GenericIf::attributeIterator_iterKey(Iterator const& it) const {
  // This check must come first, because `state_` is empty after `attributeIterator_iterDel` or a
  // start at an absent key.
  if (!attributeIterator_nonNull(it)) return nullptr;
  Walk& walk = *it.state_;
  auto const key = [&] { return walk.position.entry().key(); };
  Shape const shape = walk.attribute->keyShape;
  if (shape == Shape::value) return GenericIfValue::reused(walk.key, key, true);
  return wrapperOf(shape, key, true);
}

Ptr<GenericIf> GenericIf::attributeIterator_iterObj(Iterator const& it) const {
  if (!attributeIterator_nonNull(it)) return nullptr;
  Walk& walk = *it.state_;
  auto const value = [&] { return walk.position.entry().value(); };
  Shape const shape = walk.attribute->valueShape;
  // Members are as const as the wrapper that owns the walk, whereas keys are const in either case.
  if (shape == Shape::value) return GenericIfValue::reused(walk.value, value, it.owner_->isConst_);
  return wrapperOf(shape, value, it.owner_->isConst_);
}

std::optional<GenericIf::Walk> GenericIf::attributeIterator_iterClone(Iterator const& it) const {
  return it.state_;
}

Ptr<GenericIf> GenericIf::attributeIterator_iterDel(Iterator const& it) const {
  it.state_.reset();
  return nullptr;
}

// Copying goes through the owner, which must therefore not be null.
Iterator::AttributeIteratorConst(Iterator const& other)
    : Iterator(*other.owner_, other.id_, other.owner_->attributeIterator_iterClone(other)) {}

// The parameter is already a copy, so self-assignment works, and the old state goes when it is
// destroyed. The fields are swapped one by one, since `std::swap` on whole iterators would call
// this operator again.
Iterator& Iterator::operator=(Iterator other) {
  std::swap(owner_, other.owner_);
  std::swap(id_, other.id_);
  std::swap(state_, other.state_);
  return *this;
}

}  // namespace Mox
