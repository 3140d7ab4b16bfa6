/*
 * Builds the descriptors of types and attributes on first use and answers lookups by name. Each
 * `_fwkType` keeps its descriptor in a static holder, which `valueType` or `objectType` fills
 * once, registering the full name in a map for the whole process. A type's node finds attributes
 * by name, while the type's queue keeps their order, so a declaration or a removal has to reach
 * both. `typeNodesAreComplete` then marks the parts of the registered descriptors as never to be
 * freed.
 */
#include "framework/types/MoxType.h"

#include <unordered_map>

#include "framework/objects/Activity.h"
#include "framework/types/Value.h"

namespace Mox {

namespace {

// The short name is what follows the last colon: in "Mox::Entity" that colon is at 4, so the name
// is "Entity". Without a colon, as in "void*", the whole text is the name.
MoxType* newType(char const* fullName, MoxType* base) {
  std::string_view const name = fullName;
  size_t const colon = name.rfind(':');
  auto* const type = new MoxType(Name(name.substr(colon == name.npos ? 0 : colon + 1)), base);
  MoxType::typeNodeIs(type, fullName);
  return type;
}

}  // namespace

MoxType* valueType(MoxType*& holder, char const* fullName, ValueOps const* ops) {
  if (holder) return holder;
  holder = newType(fullName, nullptr);
  holder->sizeIs(ops ? ops->size : 0);
  holder->valueOpsIs(ops);
  holder->isValueIs(true);
  holder->hasGenericIfSupportIs(true);
  return holder;
}

MoxType* objectType(MoxType*& holder, char const* fullName, MoxType* base) {
  if (holder) return holder;
  holder = newType(fullName, base);
  if (base) base->derivedTypeQEnq(holder);
  return holder;
}

template <class T>
constexpr char const* builtinName = nullptr;
template <>
constexpr char const* builtinName<bool> = "bool";
template <>
constexpr char const* builtinName<uint8_t> = "unsigned char";
template <>
constexpr char const* builtinName<uint16_t> = "unsigned short";
template <>
constexpr char const* builtinName<uint32_t> = "unsigned int";
template <>
constexpr char const* builtinName<double> = "double";
template <>
constexpr char const* builtinName<String8> = "Mox::String8";

template <class T>
MoxType* Builtin<T>::_fwkType() {
  static MoxType* type = nullptr;
  return valueType(type, builtinName<T>, &valueOps<T>);
}
template struct Builtin<bool>;
template struct Builtin<uint8_t>;
template struct Builtin<uint16_t>;
template struct Builtin<uint32_t>;
template struct Builtin<double>;
template struct Builtin<String8>;

/** Stands for the result of a function that has none. */
template <>
MoxType* Builtin<void*>::_fwkType() {
  static MoxType* type = nullptr;
  return valueType(type, "void*", nullptr);
}

namespace {

/** The flag words that Registration.cpp gives an attribute of the kind `readOnly`. */
constexpr MoxAttr::AttrFlags readOnly{0x220001, 0x400};

struct NameHash {
  size_t operator()(Name const& name) const { return name.hash(); }
};

/** The descriptors by their full names. The map is made on first use and never destroyed, because
 * the load of a library fills it. */
auto& typeNodes() {
  static auto& nodes = *new std::unordered_map<Name, MoxType const*, NameHash>;
  return nodes;
}

void inheritedAttrIs(MoxType& type, char const* name, MoxType const* valueType, AttributeId id) {
  type.attributeQEnq(type.type_Attr()->attrIs(name, valueType, nullptr, readOnly, id));
}

void neverDisposeOf(std::vector<MoxAttr::Argument> const& arguments) {
  for (auto const& argument : arguments) {
    argument.name.neverDispose();
    argument.typeName.neverDispose();
  }
}

}  // namespace

// Counts two accesses, whether or not the name is found. The cast gives null for a missing member
// and for a constraint that is no attribute.
Ptr<MoxAttr> MoxAttr::find(Name const& name) const {
  sharedAccessCounterInc(2);
  return Ptr<MoxAttr>(dynamic_cast<MoxAttr*>(members_[name]));
}

// Does not look for a member that already has the name; `defNoninstantiatingAttr` deletes that one
// first.
Ptr<MoxAttr> MoxAttr::attrIs(Name name, MoxType const* valueType, MoxAttr* keyAttr,
                             AttrFlags const& flags, AttributeId id) {
  auto attr = make<MoxAttr>(std::move(name));
  attr->valueType_ = valueType;
  attr->keyAttr_ = Ptr<MoxAttr>(keyAttr);
  attr->flags_ = flags;
  attr->id_ = id;
  members_.newMemberG(attr);
  return attr;
}

// The returned pointer keeps the attribute alive after it has left the map, so that
// `MoxTypeAttr::attrDel` can still take it out of the queue.
Ptr<MoxAttr> MoxAttr::attrDel(Name const& name) {
  auto const attr = find(name);
  if (attr) members_.deleteMember(attr);
  return attr;
}

// The copy shares the key attribute but has its own argument list. It is entered into the node
// alone; the caller has to add it to the type's queue.
Ptr<MoxAttr> MoxAttr::copyFor(MoxType& type) const {
  auto copy = type.type_Attr()->attrIs(name(), valueType_, keyAttr_.ptr(), flags_, id_);
  copy->keyType_ = keyType_;
  copy->introspectionFlags_ = introspectionFlags_;
  copy->arguments_ = arguments_;
  copy->keyName_ = keyName_;
  copy->keyPos_ = keyPos_;
  return copy;
}

void MoxAttr::neverDisposeOfParts() const {
  name().neverDispose();
  keyName_.neverDispose();
  neverDisposeOf(arguments_);
  for (decltype(members_)::IteratorConst it(members_); it.entry; it.advance()) {
    if (auto const attr = ptrCast<MoxAttr>(it.entry)) attr->neverDisposeOfParts();
    it.entry->neverDispose();
  }
}

// Runs inside the constructor of `type`, when its `Entity` part is ready but its queue is not, so
// it reads just the name and keeps the reference.
MoxTypeAttr::MoxTypeAttr(MoxType& type) : MoxAttr(type.name()), type_(type) {}

Ptr<MoxAttr> MoxTypeAttr::attrDel(Name const& name) {
  auto const attr = MoxAttr::attrDel(name);
  if (attr) type_.attributeQDel(attr.ptr());
  return attr;
}

MoxType::MoxType(Name name, MoxType* base, TypeTable const* table)
    : Entity(std::move(name)), base_(base), table_(table), node_(make<MoxTypeAttr>(*this)) {
  // Pointers such as those in `derivedTypes_` count references, and the descriptor must outlive
  // the last of them.
  neverDispose();
}

bool MoxType::isKindOf(MoxType const* base) const {
  for (MoxType const* kind = this; kind; kind = kind->base()) {
    if (kind == base) return true;
  }
  // Every object is a `PtrInterface`, also where its type is registered without a base.
  return base == PtrInterface::_fwkType();
}

void MoxType::typeNodeIs(MoxType const* type, Name const& fullName) {
  // `emplace` leaves an existing entry alone. The same descriptor may thus be registered again,
  // while another one throws and the first stays.
  auto const node = typeNodes().emplace(fullName, type).first;
  if (node->second != type) throw InternalException("two types are named " + fullName);
  type->fullName_ = fullName;
}

MoxType const* MoxType::typeNode(Name const& fullName) {
  auto const node = typeNodes().find(fullName);
  return node == typeNodes().end() ? nullptr : node->second;
}

void MoxType::typeNodesAreComplete() {
  for (auto const& [fullName, type] : typeNodes()) type->neverDisposeOfParts();
}

void MoxType::neverDisposeOfParts() const {
  name().neverDispose();
  fullName_.neverDispose();
  neverDisposeOf(constructorArgs_);
  node_->neverDisposeOfParts();
  node_->neverDispose();
  for (AttributeQueue::IteratorConst it(attributeQ_); it.entry; it.advance()) {
    it.entry->neverDispose();
  }
}

void MoxType::typeFlagIs(MoxTypeFlag flag, bool on) {
  // A call that changes nothing returns before the hook. Otherwise the bit is known to differ, so
  // flipping it is enough: with flags 1, switching on `enumFlag` (bit 4, value 16) gives 17.
  uint64_t const bit = uint64_t{1} << flag;
  if (((typeFlags_ & bit) != 0) == on) return;
  typeFlags_ ^= bit;
  typeFlagsDoEmbeddedWriteConstraints();
}

void MoxType::typeFlagsDoEmbeddedWriteConstraints() {
  bool const isEnum = typeFlags_ >> enumFlag & 1;
  // The hook runs after a change of any flag, so the attribute may exist already. Clearing the
  // enum flag does not remove it.
  if (isEnum && !node_->attr("value")) {
    node_->attrIs("value", Builtin<uint32_t>::_fwkType(), nullptr, readOnly, enumValueId);
  }
}

MoxType* Name::_fwkType() {
  static MoxType* type = nullptr;
  return valueType(type, "Mox::Name", &valueOps<Name>);
}

MoxType* PtrInterface::_fwkType() {
  static MoxType* type = nullptr;
  // The base is passed as null because the default argument would call this function again while
  // `type` is still null, without end.
  return objectType(type, "Mox::PtrInterface", nullptr);
}

MoxType* ActivityConfig::_fwkType() {
  static MoxType* type = nullptr;
  return objectType(type, "Mox::ActivityConfig");
}

// What an entity knows only through its descriptor.

Ptr<MoxAttr const> Entity::parentAttr() const {
  if (!parent_) return nullptr;
  // The id is resolved through the parent's type, first to a name and then to the attribute. An id
  // without a name becomes an empty one, which finds nothing.
  return parent_->fwkType()->type_Attr()->attr(parent_->attributeString(parentAttrId_));
}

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

MoxType* Entity::_fwkType() {
  static MoxType* type = nullptr;
  if (type) return type;
  objectType(type, "Mox::Entity");
  type->isEntityIs(true);
  inheritedAttrIs(*type, "name", Name::_fwkType(), nameId);
  // `type` is set by now, so "parent" can have this very descriptor as its value type.
  inheritedAttrIs(*type, "parent", type, parentId);
  inheritedAttrIs(*type, "version", Builtin<uint32_t>::_fwkType(), versionId);
  return type;
}

}  // namespace Mox
