// The schema: how a module declares its types and attributes to the introspection reactor.

#include <algorithm>
#include <string_view>
#include <vector>

#include "framework/types/TypeTable.h"

namespace Mox {
namespace {

// The schema describes each attribute by two flag words and by introspection flags. They belong to
// the schema's readers, such as a host's own reactor, so their values may never change. The library
// itself reads only `owningBit` and `functionBit`.

// The first word.
constexpr uint32_t argumentBit = 0x8;
constexpr uint32_t notifiedBit = 0x40;
constexpr uint32_t virtualBit = 0x2000;
constexpr uint32_t collectionBits = 0x1800000;
/** The value is a reference to an object. */
constexpr uint32_t objectBit = 0x8000000;

// The second word.
constexpr uint32_t constantBit = 0x10;
constexpr uint32_t enumConstantBit = 0x200000;
constexpr uint32_t loggedBit = 0x1000000;
/** The owner creates the objects that the attribute holds. */
constexpr uint32_t owningBit = 0x10000000;
/** The value is a constant, or is fixed by the constructor. */
constexpr uint32_t fixedBit = 0x40000000;

// The introspection flags.
constexpr uint32_t defaultCollectionBit = 0x1;
constexpr uint32_t storedBit = 0x2;
constexpr uint32_t functionBit = 0x8;
constexpr uint32_t childMapBit = 0x20;

struct KindFlags {
  MoxAttr::AttrFlags flags;
  uint32_t introspection;
};

/** Joins the named bits with those that mean nothing to this library, which only passes them on:
 *  `unnamedFirst` in the first word, and 0x400 in every second word. */
constexpr KindFlags compose(uint32_t unnamedFirst, uint32_t first, uint32_t second,
                            uint32_t introspection) {
  return {{unnamedFirst | first, 0x400 | second}, introspection};
}

// These members have no row in a table, and so no kind.
constexpr KindFlags enumConstantFlags = compose(0x20001, 0, enumConstantBit | fixedBit, 0);
constexpr KindFlags logMarkerFlags = compose(0x20001, virtualBit, 0, functionBit);
constexpr KindFlags fwkKeyFlags = compose(0x200001, 0, 0, 0);

/** The flag words of each kind, for an attribute that is notified and not logged. */
constexpr KindFlags kindFlags(AttrKind kind) {
  switch (kind) {
    case AttrKind::value: return compose(0x220103, notifiedBit, 0, storedBit);
    case AttrKind::computed: return compose(0x20101, notifiedBit, loggedBit, storedBit);
    case AttrKind::silent: return compose(0x220101, 0, 0, storedBit);
    case AttrKind::reference: return compose(0x220103, notifiedBit | objectBit, 0, storedBit);
    case AttrKind::valueMap: return compose(0x220103, notifiedBit | collectionBits, 0, storedBit);
    case AttrKind::referenceMap:
      return compose(0x220103, notifiedBit | collectionBits | objectBit, 0, storedBit);
    case AttrKind::childMap:
      return compose(0x220103, notifiedBit | collectionBits | objectBit, owningBit,
                     storedBit | childMapBit);
    case AttrKind::child: return compose(0x220103, notifiedBit | objectBit, owningBit, storedBit);
    case AttrKind::argument: return compose(0x220101, argumentBit, fixedBit, storedBit);
    case AttrKind::referenceArgument:
      return compose(0x220101, argumentBit | objectBit, fixedBit, storedBit);
    case AttrKind::followedReference:
      return compose(0x220101, argumentBit | objectBit, 0, storedBit);
    case AttrKind::pointerArgument:
      return compose(0x10220101, argumentBit | objectBit, fixedBit, storedBit);
    case AttrKind::followedPointer:
      return compose(0x10220101, argumentBit | objectBit, 0, storedBit);
    case AttrKind::owner: return compose(0x10200105, argumentBit | objectBit, 0, storedBit);
    case AttrKind::derivedKey: return compose(0x220001, 0, fixedBit, 0);
    case AttrKind::constant: return compose(0x220001, 0, constantBit | fixedBit, 0);
    case AttrKind::readOnly: return compose(0x220001, 0, 0, 0);
    case AttrKind::alias: return compose(0x220007, 0, 0, 0);
    case AttrKind::textArgument: return compose(0x20001, argumentBit, fixedBit, 0);
    case AttrKind::part: return compose(0x220107, 0, 0, storedBit);
    case AttrKind::activity: return compose(0x1, objectBit, 0, 0);
    case AttrKind::function: return compose(0x20001, 0, 0, functionBit);
    case AttrKind::frameworkFunction: return compose(0x1, 0, 0, functionBit);
    case AttrKind::nestedType: break;
  }
  return {};
}

KindFlags flagsOf(TypeTable const& owner, AttrTable const& attribute) {
  KindFlags kind = kindFlags(attribute.kind);
  if (!owner.listeners) kind.flags.first &= ~notifiedBit;
  if (attribute.has(isVirtual)) kind.flags.first |= virtualBit;
  if (attribute.has(isLogged)) kind.flags.second |= loggedBit;
  if (attribute.has(isDefaultCollection)) kind.introspection |= defaultCollectionBit;
  return kind;
}

/** Calls `visit` for each type of the module, nested ones before the type that holds them. */
template <class Visit>
void forEachType(NamespaceTable const& block, Visit visit) {
  auto const visitNested = [&](auto& self, TypeTable& type) -> void {
    for (auto const& attribute : type.attributes) {
      if (!attribute.nested) continue;
      self(self, *attribute.nested);
      visit(*attribute.nested);
    }
  };
  for (TypeTable* const type : block.types) visitNested(visitNested, *type);
  for (TypeTable* const type : block.types) visit(*type);
}

class SchemaRegistration {
 public:
  explicit SchemaRegistration(Ptr<IntrospectionReactor> reactor) : reactor_(std::move(reactor)) {}

  void module(ModuleTable const& module) {
    buildDescriptors(module);
    for (auto const& block : module.namespaces) {
      int const depth = enterNamespace(block.name);
      for (TypeTable* const type : block.types) declare(*type);
      for (int i = 0; i < depth; ++i) reactor_->handleScopeExit();
    }
  }

 private:
  /** Builds the descriptors in the order of their full names, so that a base lists its derived
   *  types in that order. */
  static void buildDescriptors(ModuleTable const& module) {
    std::vector<TypeTable*> types;
    for (auto const& block : module.namespaces) {
      forEachType(block, [&](TypeTable& type) { types.push_back(&type); });
    }
    std::ranges::sort(types, {}, [](TypeTable* type) { return std::string_view(type->fullName); });
    for (TypeTable* const type : types) type->fwkType();
  }

  int enterNamespace(std::string_view name) {
    int depth = 0;
    while (!name.empty()) {
      std::string_view const component = name.substr(0, name.find(':'));
      reactor_->handleNameSpace(String8(component).charPtr());
      name.remove_prefix(std::min(component.size() + 2, name.size()));
      ++depth;
    }
    return depth;
  }

  void declare(TypeTable& table) {
    MoxType& type = *table.fwkType();
    MoxType* const base = type.base();
    reactor_->handleType(&type, base);
    type.sizeIs(table.size);
    kindBits(type, table.kind);
    for (auto const& argument : table.arguments) {
      type.constructorArgNameQEnq(argument.name);
      type.constructorArgTypeQEnq(argument.typeName);
      type.constructorArgTypeGetterIs(argument.type);
    }
    if (base) inherit(type, *base);
    table.kind == TypeKind::enumeration ? constants(type, table) : members(type, table);
    reactor_->handleScopeExit();
  }

  static void kindBits(MoxType& type, TypeKind kind) {
    if (kind == TypeKind::entity) type.isEntityIs(true);
    if (kind == TypeKind::value || kind == TypeKind::enumeration) type.isValueIs(true);
    if (kind == TypeKind::enumeration) type.isEnumTypeIs(true);
    type.hasGenericIfSupportIs(true);
  }

  void inherit(MoxType& type, MoxType const& base) {
    for (MoxType::AttributeQueue::IteratorConst it(base.attributeQ()); it.entry; it.advance()) {
      announce(type, it.ptr()->copyFor(type));
    }
  }

  void constants(MoxType& type, TypeTable const& table) {
    for (auto const& constant : table.constants) {
      define(type, constant.name, &type, nullptr, enumConstantFlags, constant.value);
    }
    type.valAttrIs(type.type_Attr()->attr("value").ptr());
  }

  void members(MoxType& type, TypeTable const& table) {
    auto it = table.attributes.begin();
    auto const end = table.attributes.end();
    for (; it != end && it->nested; ++it) declare(*it->nested);
    if (table.isReplicated) {
      define(type, "moxHasAttrLogInterface", Builtin<bool>::_fwkType(), nullptr, logMarkerFlags,
             hasAttrLogInterfaceId);
    }
    for (; it != end && it->kind != AttrKind::frameworkFunction; ++it) member(type, table, *it);
    if (table.keyType) {
      define(type, "fwkKey", table.keyType(), nullptr, fwkKeyFlags, fwkKeyId);
    }
    for (; it != end; ++it) member(type, table, *it);
    for (auto const& attribute : table.attributes) {
      if (attribute.has(isDefaultCollection)) {
        type.defaultCollectionIs(type.type_Attr()->attr(attribute.name));
      }
    }
  }

  void member(MoxType& type, TypeTable const& table, AttrTable const& attribute) {
    if (attribute.nested) return declare(*attribute.nested);
    KindFlags const flags = flagsOf(table, attribute);
    bool const isFunction = attribute.kind == AttrKind::function && attribute.arguments.size() != 0;
    if (isFunction || attribute.kind == AttrKind::childMap || attribute.kind == AttrKind::child ||
        attribute.kind == AttrKind::frameworkFunction) {
      return create(type, attribute, flags);
    }
    define(type, attribute.name, attribute.valueType(),
           attribute.keyType ? attribute.keyType() : nullptr, flags, attribute.id);
  }

  /** Declares a member whose descriptor the reactor makes. */
  void define(MoxType& owner, char const* name, MoxType const* valueType, MoxType const* keyType,
              KindFlags const& kind, AttributeId id) {
    reactor_->defNoninstantiatingAttr(owner, name, valueType, keyType, kind.flags,
                                      MoxAttr::MoxAttrIntrospectionFlags(kind.introspection), id);
  }

  /** Makes the descriptor of a member that has parameters: a child, a collection of children, or a
   *  function. */
  void create(MoxType& owner, AttrTable const& table, KindFlags const& kind) {
    auto const node = owner.type_Attr();
    node->attrDel(table.name);
    Ptr<MoxAttr> const keyAttr = table.elementKey ? node->attr(table.elementKey) : nullptr;
    auto const attr =
        node->attrIs(table.name, table.valueType(), keyAttr.ptr(), kind.flags, table.id);
    if (table.keyType) attr->keyTypeIs(table.keyType());
    for (auto const& argument : table.arguments) {
      attr->argNameQEnq(argument.name);
      attr->argTypeQEnq(argument.typeName);
      attr->argTypeGetterIs(argument.type);
    }
    if (table.elementKey) {
      attr->keyNameIs(table.elementKey);
      attr->keyPosIs(0);
    }
    attr->introspectionFlagsIs(MoxAttr::MoxAttrIntrospectionFlags(kind.introspection));
    announce(owner, attr);
  }

  void announce(MoxType& owner, Ptr<MoxAttr> const& attr) {
    owner.attributeQEnq(attr);
    reactor_->handleAttr(attr);
    reactor_->handleAttrContextExit();
  }

  Ptr<IntrospectionReactor> const reactor_;
};

}  // namespace

bool MoxAttr::isFunction() const {
  // The schema flags `moxHasAttrLogInterface` as a function, but clients read it like a value.
  return introspectionFlags_.value() & functionBit && id_ != hasAttrLogInterfaceId;
}

bool MoxAttr::ownsObjects() const {
  return flags_.second & owningBit;
}

void ModuleTable::registerSchema() {
  if (isRegistered || !IntrospectionReactor::isActive()) return;
  // The flag is set first, because the registration asks for descriptors, and that leads back here.
  // It stays set after an exception, so that nothing is declared twice.
  isRegistered = true;
  SchemaRegistration(IntrospectionReactor::global()).module(*this);
}

void ModuleTable::load() {
  for (TypeGetter const fwkType : externalTypes) fwkType();
  for (auto const& block : namespaces) {
    forEachType(block, [](TypeTable& type) {
      MoxType* const descriptor = type.fwkType();
      if (type.kind == TypeKind::value) return;
      for (auto& attribute : type.attributes) {
        if (!attribute.nested)
          attribute.handle = descriptor->type_Attr()->attr(attribute.name).ptr();
      }
    });
  }
  registerSchema();
}

}  // namespace Mox
