// The one data structure of the model compiler: the parser fills it from a module's file, the
// checker resolves what refers to something else, and the emitters read it.
//
// docs/model-language.md describes the language.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace compiler {

struct Type;

/** A place in the file, from 1. */
struct Place {
  int line = 0;
  int column = 0;
};

/** A name that stands for something declared elsewhere. */
struct Reference {
  std::string name;
  Place place;
  /** Of a constructor argument that may be left out. */
  std::string initial{};
};

struct TypeReference : Reference {
  /** Set by the checker; null after an error. */
  Type const* type = nullptr;
};

/** A parameter of a function. */
struct Parameter {
  std::string name;
  TypeReference type;
  /** Passed as a plain pointer. */
  bool isPointer = false;
  /** An object that access by name does not let a client leave out. */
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

struct Attribute {
  Place place;
  /** The comment above it, a line each. */
  std::vector<std::string> comment;
  std::string name;
  Kind kind = Kind::value;

  // As the words before the name say.
  bool isVirtual = false;
  bool isOrdered = false;
  bool isDefaultCollection = false;
  /** Not replicated, although its type is. */
  bool isLocal = false;
  /** An argument that is held through a listener, and may change. */
  bool isFollowed = false;
  /** A function that leaves the object as it is. */
  bool isConst = false;
  /** The mutator is written by hand. */
  bool isHandWritten = false;

  /** Of the value, of an element of a collection, or of a function's result. */
  TypeReference type;
  /** Of a collection of values. For children it follows from the element key. */
  TypeReference keyType;
  /** The attribute of the children that is their key. */
  Reference elementKey;
  /** The constructor arguments of a child that its creation takes. */
  std::vector<Reference> createArguments;
  std::vector<Parameter> parameters;
  /** As written; for a constant's name the checker puts its value. */
  std::string initial;
  Place initialPlace;
  /** The attribute that a derived one is computed from, or the object that has an alias's target.
   */
  Reference source;
  Reference target;
  /** For the name of its handler, where that is another one. */
  std::string heardAs;
  /** What access by name calls the key of a collection, where that is not the usual name. */
  std::string indexedAs;
  std::unique_ptr<Type> nested;

  /** As written, or else set by the checker. */
  uint32_t id = 0;
  bool hasFixedId = false;
  /** Set by the checker. */
  bool isLogged = false;
};

enum class TypeKind { entity, object, value, enumeration, builtin };

struct Constant {
  std::string name;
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
  /** The fields that count in a comparison of two values; all where there is none. */
  Reference comparedBy;

  std::vector<Attribute> attributes;
  /** An attribute is missing because its line is broken. */
  bool isIncomplete = false;
  std::vector<Constant> constants;

  /** Written by hand in this header. Such a type is only used by the model. */
  std::string externalHeader;
  /** The class is written by hand in this header, for the members that the model describes. */
  std::string classHeader;
  bool isPassedByReference = false;

  std::string fullName() const { return scope.empty() ? name : scope + "::" + name; }
  bool isCounted() const { return kind == TypeKind::entity || kind == TypeKind::object; }
  /** Also one of the base class. */
  Attribute const* attribute(std::string const& attributeName) const {
    for (auto const& a : attributes) {
      if (a.name == attributeName) return &a;
    }
    return base.type ? base.type->attribute(attributeName) : nullptr;
  }
};

/** Types that stand in one namespace, in the order of the file. */
struct Block {
  std::string name;
  std::vector<std::unique_ptr<Type>> types;
};

struct Module {
  std::string name;
  std::string file;
  std::vector<Reference> imports;
  std::vector<Block> blocks;
};

/** The module to compile, and all that it imports. */
struct Program {
  /** By name. */
  std::map<std::string, std::unique_ptr<Module>> modules;
  std::vector<std::unique_ptr<Type>> builtins;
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
