#include "framework/types/Introspection.h"

namespace Mox {
namespace {

bool active = true;

/** The host's own reactor, or null. It is a plain pointer, so that no destructor runs at exit. */
IntrospectionReactor* replacement = nullptr;

}  // namespace

Ptr<IntrospectionReactor> IntrospectionReactor::global() {
  static auto* const first = new IntrospectionReactor;
  return replacement ? replacement : first;
}

void IntrospectionReactor::globalIs(Ptr<IntrospectionReactor> reactor) {
  auto const old = Ptr<IntrospectionReactor>::adopt(replacement);
  replacement = reactor.release();
}

bool IntrospectionReactor::isActive() {
  return active;
}
void IntrospectionReactor::isActiveIs(bool on) {
  active = on;
}

Ptr<MoxAttr> IntrospectionReactor::defNoninstantiatingAttr(
    MoxType& owner, Name const& name, MoxType const* valueType, MoxType const* keyType,
    MoxAttr::AttrFlags const& flags, MoxAttr::MoxAttrIntrospectionFlags introspectionFlags,
    AttributeId id) {
  // The type may have inherited an attribute of that name.
  owner.type_Attr()->attrDel(name);
  auto attr = owner.type_Attr()->attrIs(name, valueType, nullptr, flags, id);
  attr->keyTypeIs(keyType);
  attr->introspectionFlagsIs(introspectionFlags);
  owner.attributeQEnq(attr);
  return attr;
}

}  // namespace Mox
