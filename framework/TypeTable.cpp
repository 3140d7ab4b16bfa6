/*
 * Answers questions about a type from its table: the descriptor, which is made on first demand,
 * the attributes by id, and the constants of an enum by number or name. Unknown constants throw
 * when they are read, but enumString still prints them.
 */
#include "framework/TypeTable.h"

#include <algorithm>
#include <cstring>

namespace Mox {
namespace {

/** The descriptor of a type of the model. */
class TableType : public MoxType {
 public:
  TableType(TypeTable const& table, MoxType* base)
      : MoxType(table.shortName(), base), table_(table) {
    valueOpsIs(table.valueOps);
  }

  char const* attributeName(AttributeId id) const override {
    AttrTable const* const attribute = table_.attribute(id);
    return attribute ? attribute->name : nullptr;
  }
  Ptr<Entity> newEntity(Name const& name, Dir*) const override {
    return table_.newByName ? table_.newByName(name) : nullptr;
  }

 private:
  TypeTable const& table_;
};

}  // namespace

MoxType* TypeTable::fwkType() {
  if (descriptor) return descriptor;
  // The registration asks for the descriptors of the whole module, this one included.
  module->registerSchema();
  // The registration may have made the descriptor by now; without this second check another would
  // be made and queued at the base type.
  if (descriptor) return descriptor;
  MoxType* const baseType = base ? base() : nullptr;
  descriptor = new TableType(*this, baseType);
  if (baseType) baseType->derivedTypeQEnq(descriptor);
  return descriptor;
}

// Takes what follows the last colon, so "A::B" gives "B"; a name without a colon is returned
// whole.
char const* TypeTable::shortName() const {
  char const* const colon = std::strrchr(fullName, ':');
  return colon ? colon + 1 : fullName;
}

AttrTable const* TypeTable::attribute(AttributeId id) const {
  auto const found = std::ranges::find_if(attributes, [id](AttrTable const& attribute) {
    return attribute.id == id && attribute.kind != AttrKind::nestedType;
  });
  // Id 0 is never found, even if an entry carries it. The null result lets Entity::attributeString
  // fall back to its fixed ids.
  return id == 0 || found == attributes.end() ? nullptr : &*found;
}

uint32_t enumInstance(TypeTable const& type, uint32_t number) {
  for (auto const& constant : type.constants) {
    if (constant.value == number) return number;
  }
  throwRangeException(type.localName);
}

uint32_t enumInstance(TypeTable const& type, String8 const& name) {
  for (auto const& constant : type.constants) {
    if (name == constant.name) return constant.value;
  }
  throwRangeException(type.shortName());
}

String8 enumString(TypeTable const& type, uint32_t value) {
  for (auto const& constant : type.constants) {
    if (constant.value == value) return constant.name;
  }
  // An unknown value is printed as a signed number: 4294967295 appears as -1 in the parentheses.
  return format("%s(%d)", type.localName, static_cast<int32_t>(value));
}

}  // namespace Mox
