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

/** What an attribute is. Registration.cpp derives the schema's flag words from the kind. */
enum class AttrKind : uint8_t {
  value,
  /** The getter is written by hand, and the mutator only tells the listeners of a change. */
  computed,
  /** A value without a mutator or a handler. The mutator of another attribute writes it. */
  silent,
  reference,
  valueMap,
  referenceMap,
  childMap,
  child,
  /** The next five are constructor arguments. The object listens to a followed one, and that one
   *  may be replaced. */
  argument,
  referenceArgument,
  followedReference,
  pointerArgument,
  followedPointer,
  /** The constructor argument that is the object around this one. */
  owner,
  derivedKey,
  constant,
  readOnly,
  /** Stands for an attribute of a child, or of an object that is referred to. */
  alias,
  /** The text from which a value is built. */
  textArgument,
  /** A field of a value that is built from a text. */
  part,
  activity,
  function,
  /** A function of the framework that the class overrides. Only the schema has it. */
  frameworkFunction,
  /** The row is no attribute, but a type that is declared among the attributes. */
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
  /** Access by name refuses a missing object for this parameter. The table's operations do not. */
  bool isRequired = false;
};
using ArgumentTables = std::initializer_list<ArgumentTable>;

/** One row of a type's table: an attribute, and the operations on it. */
struct AttrTable {
  AttributeId id;
  char const* name;
  AttrKind kind;
  uint8_t traits = 0;
  /** For a collection this is the type of an element, and for a function that of the result. */
  TypeGetter valueType = nullptr;
  TypeGetter keyType = nullptr;
  /** The attribute of the children that is their key. */
  char const* elementKey = nullptr;
  /** The name in the error for a missing key, where the model gives one with `indexed as`. */
  char const* indexName = nullptr;
  ArgumentTables arguments{};
  /** The initial value, as the model writes it. */
  char const* initial = nullptr;
  AttrAccess access{};
  TypeTable* nested = nullptr;
  /** The registered attribute, looked up once when the library is loaded. */
  MoxAttr const* handle = nullptr;

  bool has(AttrTrait trait) const { return traits & trait; }
  /** In a value type: whether the attribute is stored, and so stands in the text and the bytes. */
  bool isField() const { return access.set != nullptr; }
  bool isCollection() const { return access.collection != nullptr; }
  bool ownsObjects() const { return kind == AttrKind::child || kind == AttrKind::childMap; }

  // These operations call the class's own accessors, which count and notify. The kind tells which
  // of them an attribute has. A value of a wrong type raises an error before anything changes.

  /** Only a collection takes a key. An absent key gives the type's zero, or no object. */
  AnyValue get(Instance o, Value key = {}) const { return access.get(o, key); }
  void set(Instance o, Value value) const { access.set(o, {}, value); }
  void set(Instance o, Value key, Value value) const { access.set(o, key, value); }
  /** Returns the value or the child that was removed. */
  AnyValue del(Instance o, Value key = {}) const { return access.del(o, key); }
  /** Returns the child with these arguments, and makes it if there is none. */
  ObjectPtr create(Instance o, Arguments given) const { return call(o, given).object(); }
  /** Calls a function. The result is empty if the function returns nothing. */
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
  /** The name without its namespace, but with the classes around a nested type. */
  char const* localName;
  TypeKind kind;
  ModuleTable* module;
  uint32_t size;
  TypeGetter base = nullptr;
  /** The type of the key under which collections keep these objects. */
  TypeGetter keyType = nullptr;
  bool isReplicated = false;
  /** Gives the listeners of an object. It is null for a type that nobody can listen to. */
  ListRaw& (*listeners)(PtrInterface const& object) = nullptr;
  ArgumentTables arguments{};
  /** Makes an object or a value from its arguments. Null for objects that are written by hand. */
  AnyValue (*construct)(Arguments) = nullptr;
  /** Hosts may make an object of this type that has no owner. */
  bool hasFactory = false;
  /** The descriptor's `newEntity` makes an entity from a name alone. */
  bool isCreatedByName = false;
  std::span<AttrTable> attributes{};
  /** An attribute that is numbered in order stands in the row `id - idOfFirstRow`. */
  AttributeId idOfFirstRow = 0;
  std::span<EnumConstant const> constants{};
  ValueOps const* valueOps = nullptr;

  /** The first call of `fwkType()` builds the descriptor. */
  MoxType* descriptor = nullptr;

  /** The descriptor. The first call for a type of the module declares the whole module. */
  MoxType* fwkType() { return descriptor ? descriptor : firstFwkType(); }
  char const* shortName() const;
  /** Gives null for an unknown id. */
  AttrTable const* attribute(AttributeId id) const {
    size_t const row = id - idOfFirstRow;
    bool const isInItsRow = id != 0 && row < attributes.size() && attributes[row].id == id;
    return isInItsRow ? &attributes[row] : findAttribute(id);
  }
  /** Gives null for an unknown name. It searches, so it is for code that runs once. */
  AttrTable const* attribute(std::string_view name) const;

 private:
  MoxType* firstFwkType();
  AttrTable const* findAttribute(AttributeId id) const;
};

/** Gives null for an object of a class that the model does not describe. */
inline TypeTable const* tableOf(PtrInterface const& object) {
  return object.fwkType()->table();
}

[[noreturn]] void throwWrongObject(PtrInterface const& given, MoxType const& wanted);
[[noreturn]] void throwWrongArgumentCount();

/** Writes a value of the model as a text that names its fields. Without fields it is empty. */
String8 valueText(TypeTable const& type, void const* value);
/** Reads such a text into a value that holds the defaults. Fields may stand in any order, or be
 *  missing. */
void readValue(TypeTable const& type, void* value, String8::IteratorConst& it,
               String8::IteratorConst const& end);

/** The bytes of a value of the model are those of its fields, in order. Reading raises a range
 * error for a field that is no constant of its enumeration. */
ByteOut& writeValue(TypeTable const& type, void const* value, ByteOut& out);
void readValue(TypeTable const& type, void* value, ByteIn& in);

/** Gives the number of a constant, or raises a range error that names the enumeration. */
uint32_t enumInstance(TypeTable const& type, uint32_t number);
uint32_t enumInstance(TypeTable const& type, String8 const& name);
/** Gives the name of a constant, and for any other number a text such as `VlanState(7)`. */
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
  /** Builds the module's descriptors, looks up its attribute handles, and registers its schema. */
  void load();
};

}  // namespace Mox
