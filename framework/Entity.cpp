/*
 * Builds the path of an entity by recursing through its parents up to one without a parent, where
 * the plain name ends the recursion.
 */
#include "framework/Entity.h"

#include "framework/MoxType.h"

namespace Mox {

// The parent is stored before handleParent runs, so the handler already sees the new one.
void Entity::parentIs(Ptr<Entity> const& parent) {
  parent_ = parent.ptr();
  handleParent(parent);
}

Ptr<MoxAttr const> Entity::parentAttr() const {
  if (!parent_) return nullptr;
  return parent_->fwkType()->type_Attr()->attr(parent_->attributeString(parentAttrId_));
}

String8 Entity::fullName() const {
  if (!parent_) return name();
  String8 const path = parent_->fullName() + "/" + parent_->attributeString(parentAttrId_);
  auto const key = moxKeyText();
  return key ? path + "[" + *key + "]" : path;
}

// The type's own table wins over the fixed ids; an id unknown to both gives an empty string.
String8 Entity::attributeString(AttributeId id) const {
  if (char const* const own = fwkType()->attributeName(id)) return own;
  switch (id) {
    case nameId: return "name";
    case parentId: return "parent";
    case versionId: return "version";
    case hasAttrLogInterfaceId: return "moxHasAttrLogInterface";
    default: return {};
  }
}

String8 Entity::NotifieeConst::name() const {
  auto const entity = ptrCast<Entity const>(notifier());
  return entity ? entity->name() : String8();
}

}  // namespace Mox
