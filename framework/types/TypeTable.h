// The tables in which the model compiler describes each type. Everything that treats all types
// alike works over them: registration, texts, replication and access by name.
//
//   AttrTable const& maxGroups = *tableOf(vlan)->attribute(264);
//   AnyValue const limit = maxGroups.get(vlan);
//   maxGroups.set(otherVlan, limit);
#pragma once

#include <initializer_list>

#include "framework/types/AttrAccess.h"
#include "framework/types/Introspection.h"

namespace Mox {

struct ModuleTable;
struct TypeTable;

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
  char const* name;
  /** The name of the type as the schema spells it. */
  char const* typeName;
  TypeGetter type;
  /** Of an object: a client may not pass none. The tables themselves let that through. */
  bool isRequired = false;
};
using ArgumentTables = std::initializer_list<ArgumentTable>;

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
  /** What a client is told that it has left out when it gives no key. Null for the usual name. */
  char const* indexName = nullptr;
  ArgumentTables arguments{};
  /** As the model writes it. */
  char const* initial = nullptr;
  AttrAccess access{};
  TypeTable* nested = nullptr;
  /** The registered attribute, looked up once when the library is loaded. */
  MoxAttr const* handle = nullptr;

  bool has(AttrTrait trait) const { return traits & trait; }
  bool isCollection() const { return access.collection != nullptr; }
  bool ownsObjects() const { return kind == AttrKind::child || kind == AttrKind::childMap; }

  // The operations are those of the class, and count and notify as they do. The kind tells which of
  // them an attribute has. A value of a wrong type raises an error before anything changes.

  /** Without a key for a single attribute. An absent key gives the default value, or no object. */
  AnyValue get(Instance o, Value key = {}) const { return access.get(o, key); }
  void set(Instance o, Value value) const { access.set(o, {}, value); }
  void set(Instance o, Value key, Value value) const { access.set(o, key, value); }
  /** Returns what was there. */
  AnyValue del(Instance o, Value key = {}) const { return access.del(o, key); }
  /** The child with these arguments, made if there is none. */
  ObjectPtr create(Instance o, Arguments given) const { return call(o, given).object(); }
  /** The result of a function, empty if it has none. */
  AnyValue call(Instance o, Arguments given) const { return access.call(o, given); }
  AnyCollection collection(Instance o) const { return access.collection(o); }
  /** The key that a notification of this attribute points to, empty if there is none. */
  Value notifiedKey(void const* key) const { return key ? Value(*access.keyOps, key) : Value(); }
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
  /** The listeners of an object. Null for a type that nobody can listen to. */
  ListRaw& (*listeners)(PtrInterface const& object) = nullptr;
  ArgumentTables arguments{};
  /** Makes an object or a value from its arguments. Null for objects that are written by hand. */
  AnyValue (*construct)(Arguments) = nullptr;
  /** Hosts may make one that has no owner. */
  bool hasFactory = false;
  /** The descriptor makes one from a name alone. */
  bool isCreatedByName = false;
  std::span<AttrTable> attributes{};
  /** An attribute that is numbered in order stands in the row `id - idOfFirstRow`. */
  AttributeId idOfFirstRow = 0;
  std::span<EnumConstant const> constants{};
  ValueOps const* valueOps = nullptr;

  /** Built at the first call of `fwkType()`. */
  MoxType* descriptor = nullptr;

  /** The descriptor. The first call for a type of the module declares the whole module. */
  MoxType* fwkType() { return descriptor ? descriptor : firstFwkType(); }
  char const* shortName() const;
  /** Null for an unknown id. */
  AttrTable const* attribute(AttributeId id) const {
    size_t const row = id - idOfFirstRow;
    bool const isInItsRow = id != 0 && row < attributes.size() && attributes[row].id == id;
    return isInItsRow ? &attributes[row] : findAttribute(id);
  }
  /** Searches, so it is for code that runs once. Null for an unknown name. */
  AttrTable const* attribute(std::string_view name) const;

 private:
  MoxType* firstFwkType();
  AttrTable const* findAttribute(AttributeId id) const;
};

/** Null for an object of a class that the model does not describe. */
inline TypeTable const* tableOf(PtrInterface const& object) {
  return object.fwkType()->table();
}

[[noreturn]] void throwWrongObject(PtrInterface const& given, MoxType const& wanted);
[[noreturn]] void throwWrongArgumentCount();

/** The text form of a value of a value type: its fields by name. Without fields there is none. */
String8 valueText(TypeTable const& type, void const* value);
/** Reads that form into a value that holds the defaults. Fields may stand in any order, or be
 * missing. */
void readValue(TypeTable const& type, void* value, String8::IteratorConst& it,
               String8::IteratorConst const& end);

/** The byte form of a value of a value type: its fields in order. Reading raises a range error for
 * a field that is no constant of its enumeration. */
ByteOut& writeValue(TypeTable const& type, void const* value, ByteOut& out);
void readValue(TypeTable const& type, void* value, ByteIn& in);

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
