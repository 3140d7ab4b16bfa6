#include "reflection/GenericType.h"

#include <algorithm>
#include <bit>
#include <memory>

#include "reflection/GenericIfException.h"

namespace Mox {
namespace {

template <class T, auto read>
constexpr AttrTable entityRow(AttributeId id, char const* name) {
  return {.id = id,
          .name = name,
          .kind = AttrKind::readOnly,
          .valueType = typeOf<T>,
          .access = {.valueOps = &valueOps<T>, .get = [](Instance o, Value) {
                       return AnyValue::of<T>(read(o.as<Entity>()));
                     }}};
}

Name nameOf(Entity& entity) {
  return entity.name();
}
ObjectPtr parentOf(Entity& entity) {
  return entity.parent();
}
uint32_t versionOf(Entity& entity) {
  return entity.writeCounter();
}
bool isReplicated(Entity& entity) {
  return entity.moxHasAttrLogInterface();
}

/** The attributes that every entity has, and that stand in no table of the model. */
constexpr AttrTable entityRows[] = {
    entityRow<Name, nameOf>(nameId, "name"),
    entityRow<ObjectPtr, parentOf>(parentId, "parent"),
    entityRow<uint32_t, versionOf>(versionId, "version"),
    entityRow<bool, isReplicated>(hasAttrLogInterfaceId, "moxHasAttrLogInterface"),
};

// These rows give a name its id, and have no operations: the wrapper of an enumeration handles the
// requests for `value` itself, and those for `fwkKey` are refused.
constexpr AttrTable enumRows[] = {{.id = enumValueId, .name = "value", .kind = AttrKind::readOnly}};
constexpr AttrTable keyRows[] = {{.id = fwkKeyId, .name = "fwkKey", .kind = AttrKind::readOnly}};

GenericAttr::Form formOf(AttrTable const& row) {
  using enum GenericAttr::Form;
  if (row.kind == AttrKind::function) return function;
  if (row.ownsObjects()) return row.isCollection() ? children : child;
  if (row.isCollection()) return values;
  // A client cannot set the constructor fields of a value. They have a `set` only so that the value
  // can be read from a text or from bytes.
  return row.access.set && row.kind != AttrKind::argument ? settable : readable;
}

bool isHeardOf(AttrTable const& row) {
  return row.isCollection() || row.kind == AttrKind::value || row.kind == AttrKind::computed ||
         row.kind == AttrKind::reference || row.kind == AttrKind::child;
}

Shape shapeOfOptional(TypeGetter type) {
  return type ? shapeOf(*type()) : Shape::value;
}

}  // namespace

Shape shapeOf(MoxType const& type) {
  // The table is asked before the flags, because a type of the model gets its flags only while
  // introspection is on.
  TypeTable const* const table = type.table();
  if (table && table->kind == TypeKind::enumeration) return Shape::enumeration;
  if (type.valueOps() || type.typeFlags() >> MoxType::valueFlag & 1) return Shape::value;
  if (table && table->kind == TypeKind::entity) return Shape::entity;
  return type.isKindOf(Entity::_fwkType()) ? Shape::entity : Shape::object;
}

GenericAttr::GenericAttr(AttrTable const& row)
    : AttrTable(row),
      form(formOf(row)),
      valueShape(shapeOfOptional(row.valueType)),
      keyShape(shapeOfOptional(row.keyType)),
      isHeard(isHeardOf(row)) {}

GenericType::GenericType(MoxType const& type)
    : descriptor_(type), shortName_(type.name()), shape_(shapeOf(type)) {
  std::vector<NameSlot> names;
  for (MoxType const* kind = &type; kind; kind = kind->base()) {
    TypeTable const* const table = kind->table();
    if (!table) continue;
    add(table->attributes, names);
    if (table->keyType) add(keyRows, names);
    if (shape_ == Shape::entity && !listeners_) listeners_ = table->listeners;
  }
  if (shape_ == Shape::entity) add(entityRows, names);
  if (shape_ == Shape::enumeration) add(enumRows, names);

  for (GenericAttr& attribute : attributes_) {
    if (attribute.isCollection()) attribute.collectionNumber = collectionCount_++;
    byId_.resize(std::max<size_t>(byId_.size(), attribute.id + 1));
    byId_[attribute.id] = &attribute;
  }
  indexNames(names);
}

/** Adds the rows of one table, without the names and ids that a derived type has added already. */
void GenericType::add(std::span<AttrTable const> rows, std::vector<NameSlot>& names) {
  for (AttrTable const& row : rows) {
    if (row.nested) continue;
    if (std::ranges::count(names, std::string_view(row.name), &NameSlot::name) == 0) {
      names.push_back({String8(row.name).reversedHash(), row.id, row.name});
    }
    if (row.id != 0 && std::ranges::count(attributes_, row.id, &GenericAttr::id) == 0) {
      attributes_.emplace_back(row);
    }
  }
}

void GenericType::indexNames(std::vector<NameSlot> const& names) {
  byName_.resize(std::bit_ceil(2 * names.size() + 1));
  slotMask_ = static_cast<uint32_t>(byName_.size() - 1);
  for (NameSlot const& name : names) {
    uint32_t slot = name.hash & slotMask_;
    while (!byName_[slot].name.empty()) slot = (slot + 1) & slotMask_;
    byName_[slot] = name;
  }
}

/** Finds what a host has added to the descriptor. An enumeration's constants are no attributes. */
AttributeId GenericType::registeredId(String8 const& name) const {
  if (shape_ != Shape::enumeration) {
    if (auto const attr = descriptor_.type_Attr()->attr(name)) return attr->id();
  }
  throw GenericIfException(GenericIfException::unknownAttr, name,
                           shortName_ + " has no attribute " + valueToStrep(name));
}

PtrInterface* GenericType::cast(PtrInterface const* object) const {
  bool const fits = object && object->fwkType()->isKindOf(&descriptor_);
  return fits ? const_cast<PtrInterface*>(object) : nullptr;
}

GenericType const& MoxType::firstGenericType() const {
  auto built = std::make_unique<GenericType const>(*this);
  // If another thread has built the index meanwhile, that one is used and this one is freed.
  GenericType const* other = nullptr;
  return genericType_.compare_exchange_strong(other, built.get()) ? *built.release() : *other;
}

}  // namespace Mox
