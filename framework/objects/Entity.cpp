/*
 * Links an entity to its parent, and builds its path by recursion up to the root.
 */
#include "framework/objects/Entity.h"

namespace Mox {

void Entity::parentIs(Ptr<Entity> const& parent) {
  // This comes first, so that an override of `handleParent` already finds the new parent.
  parent_ = parent.ptr();
  handleParent(parent);
}

String8 Entity::fullName() const {
  if (!parent_) return name();
  String8 const path = parent_->fullName() + "/" + parent_->attributeString(parentAttrId_);
  auto const key = moxKeyText();
  return key ? path + "[" + *key + "]" : path;
}

String8 Entity::NotifieeConst::name() const {
  auto const entity = ptrCast<Entity const>(notifier());
  return entity ? entity->name() : String8();
}

}  // namespace Mox
