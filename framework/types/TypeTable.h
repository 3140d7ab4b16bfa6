// The tables in which the model compiler describes each type. Everything that treats all types
// alike works over them: registration, attribute names, texts, and access to an attribute by its
// number.
#pragma once

#include <array>
#include <span>

#include "framework/attributes/AttrAccess.h"
#include "framework/types/Introspection.h"
#include "framework/types/Value.h"

namespace Mox {

struct ModuleTable;
struct TypeTable;

using TypeGetter = MoxType* (*)();

/** What an attribute is. Its flag words in the schema follow from it, see Registration.cpp. */
enum class AttrKind : uint8_t {
  value,
  /** Has a hand-written getter, which the stored value never feeds. */
  computed,
  /** Written by the mutator of another attribute. */
  silent,
  reference,
  valueMap,
  referenceMap,
  childMap,
  child,
  /** Constructor arguments; followed ones are held through a listener and may change. */
  argument,
  referenceArgument,
  followedReference,
  pointerArgument,
  followedPointer,
  /** The enclosing object. */
  owner,
  derivedKey,
  constant,
  readOnly,
  /** An attribute of another object. */
  alias,
  /** The text from which a value is built. */
  textArgument,
  /** A part of such a value. */
  part,
  activity,
  function,
  /** Replaces a function of the framework. */
  frameworkFunction,
  /** No attribute, but a type that is declared between them. */
  nestedType,
};

enum AttrTrait : uint8_t {
  isLogged = 1,
  isVirtual = 2,
  isOrdered = 4,
  isDefaultCollection = 8,
};

/** A parameter of a constructor, of a function, or of the creation of a child. */
struct ArgumentTable {
  char const* name = nullptr;
  char const* typeName = nullptr;
};
using ArgumentTables = std::array<ArgumentTable, 3>;

struct AttrTable {
  AttributeId id;
  char const* name;
  AttrKind kind;
  uint8_t traits = 0;
  /** Of an element, where the attribute is a collection; the result of a function. */
  TypeGetter valueType = nullptr;
  TypeGetter keyType = nullptr;
  /** The attribute of the children that is their key. */
  char const* elementKey = nullptr;
  ArgumentTables arguments{};
  /** As the model writes it. */
  char const* initial = nullptr;
  AttrAccess access{};
  TypeTable* nested = nullptr;
  /** The registered attribute, looked up once when the library is loaded. */
  MoxAttr const* handle = nullptr;

  bool has(AttrTrait trait) const { return traits & trait; }
};

struct EnumConstant {
  char const* name;
  uint32_t value;
};

enum class TypeKind : uint8_t { entity, object, value, enumeration };

struct TypeTable {
  char const* fullName;
  /** Without the namespace, but with the classes around a nested type. */
  char const* localName;
  TypeKind kind;
  ModuleTable* module;
  uint32_t size;
  TypeGetter base = nullptr;
  /** The key under which collections keep objects of this type. */
  TypeGetter keyType = nullptr;
  bool isReplicated = false;
  bool isNotifying = false;
  ArgumentTables arguments{};
  /** Makes an object from its arguments; see AttrAccess for their form. Null without a factory. */
  Ptr<PtrInterface> (*create)(void const* const* arguments) = nullptr;
  /** The descriptor makes one from a name alone. */
  bool isCreatedByName = false;
  std::span<AttrTable> attributes{};
  std::span<EnumConstant const> constants{};
  ValueOps const* valueOps = nullptr;

  /** Built at the first call of `fwkType()`. */
  MoxType* descriptor = nullptr;

  /** The descriptor. The first call for a type of the module declares the whole module. */
  MoxType* fwkType();
  char const* shortName() const;
  /** Null for an unknown id. */
  AttrTable const* attribute(AttributeId id) const;
};

/** The text form of a value of a value type: its fields by name. Without fields there is none. */
String8 valueText(TypeTable const& type, void const* value);
/** Reads that form into a value that holds the defaults. Fields may stand in any order, or be
 * missing. */
void readValue(TypeTable const& type, void* value, String8::IteratorConst& it,
               String8::IteratorConst const& end);

/** The number of a constant, or a range error that names the enumeration. */
uint32_t enumInstance(TypeTable const& type, uint32_t number);
uint32_t enumInstance(TypeTable const& type, String8 const& name);
/** The name of a constant; any other number behind the enumeration's name. */
String8 enumString(TypeTable const& type, uint32_t value);

/** A block of types in one namespace. Nested types are not among them. */
struct NamespaceTable {
  char const* name;
  std::span<TypeTable* const> types;
};

struct ModuleTable {
  char const* name;
  std::span<NamespaceTable const> namespaces;
  /** Types that are written by hand. */
  std::span<TypeGetter const> externalTypes{};
  bool isRegistered = false;

  /** Declares the module to the introspection reactor, once, and only while introspection is on. */
  void registerSchema();
  /** What the load of the library does for the module: its type nodes, attribute handles and
   * schema. */
  void load();
};

}  // namespace Mox
