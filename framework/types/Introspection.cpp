#include "framework/types/Introspection.h"

namespace Mox {
namespace {

bool active = true;

/** Null until a host replaces the reactor. A plain pointer, so that no destructor runs at exit. */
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
  // It may be there already, inherited.
  owner.type_Attr()->attrDel(name);
  auto attr = owner.type_Attr()->attrIs(name, valueType, nullptr, flags, id);
  attr->keyTypeIs(keyType);
  attr->introspectionFlagsIs(introspectionFlags);
  owner.attributeQEnq(attr);
  return attr;
}

}  // namespace Mox
