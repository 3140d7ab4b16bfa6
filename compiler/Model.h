// The one data structure of the model compiler: the parser fills it from a module's file, the
// checker resolves what refers to something else, and the emitters read it.
//
// docs/model-language.md describes the language.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace compiler {

struct Type;

/** A place in a file. Lines and columns count from 1. */
struct Place {
  int line = 0;
  int column = 0;
};

/** A name that stands for something declared elsewhere. */
struct Reference {
  std::string name;
  Place place;
  /** The default value, where the name is that of a constructor argument that may be left out. */
  std::string initial{};
};

inline bool contains(std::vector<Reference> const& references, std::string const& name) {
  return std::ranges::find(references, name, &Reference::name) != references.end();
}

struct TypeReference : Reference {
  /** The checker finds the type. It stays null if there is none of that name. */
  Type const* type = nullptr;
};

/** A parameter of a function. */
struct Parameter {
  std::string name;
  TypeReference type;
  /** The object is passed as a plain pointer, not as a counted one. */
  bool isPointer = false;
  /** The parameter is an object that access by name does not let a client leave out. */
  bool isRequired = false;
};

enum class Kind {
  value,
  counter,
  /** A counter that also counts down. */
  count,
  computed,
  silent,
  reference,
  valueMap,
  countMap,
  referenceMap,
  childMap,
  child,
  argument,
  referenceArgument,
  followedReference,
  pointerArgument,
  followedPointer,
  owner,
  derivedKey,
  constant,
  readOnly,
  alias,
  textArgument,
  part,
  activity,
  function,
  frameworkFunction,
  /** A handler of the listeners, for a change that the library never makes. */
  handler,
  nestedType,
};

/** A line inside a type: an attribute, a function, a handler or a nested type. */
struct Attribute {
  Place place;
  /** The lines of the comment above the attribute. */
  std::vector<std::string> comment;
  std::string name;
  Kind kind = Kind::value;
  /** The word that gave the attribute its kind, for messages. A plain value has none. */
  std::string kindWord;

  // The words in front of the name set these flags.
  bool isVirtual = false;
  bool isOrdered = false;
  bool isDefaultCollection = false;
  /** The attribute is not replicated, although its type is. */
  bool isLocal = false;
  /** The argument is held through a listener, and may change. */
  bool isFollowed = false;
  /** The function leaves the object as it is. */
  bool isConst = false;
  /** The mutator is written by hand. */
  bool isHandWritten = false;

  /** The type of the value, of an element of a collection, or of a function's result. */
  TypeReference type;
  /** The type of a collection's keys. For children the checker takes it from the element key. */
  TypeReference keyType;
  /** The attribute of the children that is their key. */
  Reference elementKey;
  /** The constructor arguments of a child that its creation takes. */
  std::vector<Reference> createArguments;
  std::vector<Parameter> parameters;
  /** The value behind "=". The checker replaces the name of a constant by that constant's value. */
  std::string initial;
  Place initialPlace;
  /** The names in "from source.target". The source is an attribute of this type. Only an alias has
   *  a target, which is an attribute of the source. */
  Reference source;
  Reference target;
  /** The name that the listeners' handler has in place of the attribute's own. */
  std::string heardAs;
  /** What access by name calls the key of a collection, where that is not the usual name. */
  std::string indexedAs;
  std::unique_ptr<Type> nested;

  /** The checker numbers the attributes to which the model gives no id. */
  uint32_t id = 0;
  bool hasFixedId = false;
  /** The checker has found that changes of the attribute are replicated. */
  bool isLogged = false;

  bool isFunction() const { return kind == Kind::function || kind == Kind::frameworkFunction; }
  bool ownsObjects() const { return kind == Kind::child || kind == Kind::childMap; }
  bool isCollection() const {
    return kind == Kind::valueMap || kind == Kind::countMap || kind == Kind::referenceMap ||
           kind == Kind::childMap;
  }
};

enum class TypeKind { entity, object, value, enumeration, builtin };

struct Constant {
  std::string name;
  Place place;
  uint32_t value;
};

struct Type {
  Place place;
  std::vector<std::string> comment;
  TypeKind kind = TypeKind::entity;
  std::string name;
  /** The namespaces, and for a nested type the classes around it. */
  std::string scope;
  Type const* enclosing = nullptr;

  /** The constructor's arguments, which are attributes, or `name` for an entity that has one. */
  std::vector<Reference> arguments;
  /** The base class where it is not the framework's. */
  TypeReference base;
  bool isReplicated = false;
  bool isSilent = false;
  bool hasFactory = false;
  bool isCreatedByName = false;
  /** The descriptor has no base. */
  bool isBaseHidden = false;
  /** The key under which collections keep objects of this type. */
  Reference key;
  /** The one field that counts when two values are compared. Without it all fields count. */
  Reference comparedBy;

  std::vector<Attribute> attributes;
  /** An attribute is missing because its line is broken. */
  bool isIncomplete = false;
  std::vector<Constant> constants;
  /** The nested types, in the order in which the class has to define them. */
  std::vector<Type const*> definitionOrder;

  /** The header of an `extern` type, which the model only uses and does not describe. */
  std::string externalHeader;
  /** The header of a class that is written by hand, and whose members the model describes. */
  std::string classHeader;
  bool isPassedByReference = false;

  std::string fullName() const { return scope.empty() ? name : scope + "::" + name; }
  bool isCounted() const { return kind == TypeKind::entity || kind == TypeKind::object; }
  bool isGenerated() const {
    return kind != TypeKind::builtin && externalHeader.empty() && classHeader.empty();
  }
  /** Finds an attribute of this type or of its base. Null if there is none. */
  Attribute const* attribute(std::string const& attributeName) const {
    for (auto const& a : attributes) {
      if (a.name == attributeName) return &a;
    }
    return base.type ? base.type->attribute(attributeName) : nullptr;
  }
};

/** Visits a type and then the types that are nested in it, at any depth. */
template <class T, class Visit>
void visitWithNested(T& type, Visit const& visit) {
  visit(type);
  for (auto& a : type.attributes) {
    if (a.nested) visitWithNested<T>(*a.nested, visit);
  }
}

/** Types that stand in one namespace, in the order of the file. */
struct Block {
  std::string name;
  Place place;
  std::vector<std::unique_ptr<Type>> types;
};

struct Module {
  std::string name;
  std::string file;
  std::vector<Reference> imports;
  std::vector<Block> blocks;
  /** The types of all blocks, in the order in which the header has to define them. */
  std::vector<Type const*> definitionOrder;

  /** Visits all types of the module, the nested ones too. */
  template <class Visit>
  void forEachType(Visit const& visit) const {
    for (auto const& block : blocks) {
      for (auto const& type : block.types) visitWithNested(*type, visit);
    }
  }
};

/** The module to compile, and all that it imports. */
struct Program {
  /** The modules that were found sound, by their names. */
  std::map<std::string, std::unique_ptr<Module>> modules;
  std::vector<std::unique_ptr<Type>> builtins;
  /** The full names that the generated code declares, each with its origin: "the attribute x". */
  std::map<std::string, std::string> cppNames;
};

/** Collects errors, so that one run shows all of a file. */
class Errors {
 public:
  void add(std::string const& file, Place place, std::string const& message);
  int count() const { return count_; }

 private:
  int count_ = 0;
};

}  // namespace compiler
