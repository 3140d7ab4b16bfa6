#include "compiler/Checker.h"

#include <algorithm>
#include <charconv>

namespace compiler {
namespace {

/** A class of the platform has used up the lower numbers for its own attributes. */
uint32_t firstId(Type const& type) {
  if (type.base.type) return 258;
  switch (type.kind) {
    case TypeKind::entity: return 258;
    case TypeKind::object: return 130;
    default: return 2;
  }
}

template <class Number>
bool isNumber(std::string const& text) {
  Number number;
  char const* const end = text.data() + text.size();
  auto const read = std::from_chars(text.data(), end, number);
  return read.ec == std::errc() && read.ptr == end;
}

/** Whether the text stands for a value of the type. */
bool hasValue(Type const& type, std::string const& text) {
  if (type.kind == TypeKind::enumeration) {
    return std::ranges::count(type.constants, text, &Constant::name) != 0;
  }
  // How classes are written is their own business.
  if (type.kind != TypeKind::builtin) return true;
  if (type.name == "bool") return text == "true" || text == "false";
  if (type.name == "u8") return isNumber<uint8_t>(text);
  if (type.name == "u16") return isNumber<uint16_t>(text);
  if (type.name == "u32") return isNumber<uint32_t>(text);
  if (type.name == "String8" || type.name == "Name") return text.starts_with('"');
  return isNumber<double>(text) || text == "infinity";
}

class Checker {
 public:
  Checker(Program& program, Module& module, Errors& errors) : module_(module), errors_(errors) {
    for (auto const& builtin : program.builtins) visible_.push_back(builtin.get());
    for (auto const& import : module.imports) addTypes(*program.modules.at(import.name));
    addTypes(module);
  }

  void run() {
    // The arguments come first: the creation of a child asks for those of the child's type.
    forEachType([&](Type& type) { header(type); });
    forEachType([&](Type& type) { attributes(type); });
  }

 private:
  template <class Visit>
  static void visitWithNested(Type& type, Visit visit) {
    visit(type);
    for (auto& a : type.attributes) {
      if (!a.nested) continue;
      a.nested->enclosing = &type;
      a.nested->classHeader = type.classHeader;
      visitWithNested(*a.nested, visit);
    }
  }
  template <class Visit>
  void forEachType(Visit visit) {
    for (auto& block : module_.blocks) {
      for (auto& type : block.types) visitWithNested(*type, visit);
    }
  }
  void addTypes(Module& module) {
    for (auto& block : module.blocks) {
      for (auto& type : block.types) {
        visitWithNested(*type, [&](Type& t) { visible_.push_back(&t); });
      }
    }
  }

  // Names.

  void resolve(TypeReference& reference, Type const& from) {
    if (reference.name.empty()) return;
    std::string scope = from.fullName();
    while (true) {
      std::string const full = scope.empty() ? reference.name : scope + "::" + reference.name;
      if ((reference.type = find(full))) return;
      if (scope.empty()) break;
      size_t const colon = scope.rfind("::");
      scope.resize(colon == std::string::npos ? 0 : colon);
    }
    reference.type = findShort(reference);
  }

  Type const* find(std::string const& fullName) const {
    for (Type const* type : visible_) {
      if (type->fullName() == fullName) return type;
    }
    return nullptr;
  }

  /** A type of another namespace needs no namespace while only one has its name. */
  Type const* findShort(TypeReference const& reference) {
    Type const* found = nullptr;
    for (Type const* type : visible_) {
      if (type->name != reference.name) continue;
      if (found) {
        error(reference.place, "'" + reference.name + "' is " + found->fullName() + " or " +
                                   type->fullName() + ": write the namespace");
        return nullptr;
      }
      found = type;
    }
    if (!found) error(reference.place, "there is no type '" + reference.name + "'");
    return found;
  }

  Attribute const* needAttribute(Type const& type, Reference const& reference) {
    Attribute const* const found = type.attribute(reference.name);
    if (!found && !type.isIncomplete) {
      error(reference.place, type.name + " has no attribute '" + reference.name + "'");
    }
    return found;
  }

  // Types.

  void header(Type& type) {
    if (std::ranges::count_if(visible_, [&](Type const* other) {
          return other->fullName() == type.fullName();
        }) > 1) {
      error(type.place, "there are two types '" + type.fullName() + "'");
    }
    resolve(type.base, type);
    for (auto& a : type.attributes) {
      resolve(a.type, type);
      resolve(a.keyType, type);
      for (auto& parameter : a.parameters) resolve(parameter.type, type);
    }
    for (auto const& argument : type.arguments) {
      if (isNameArgument(type, argument)) continue;
      auto const found = std::ranges::find(type.attributes, argument.name, &Attribute::name);
      if (found == type.attributes.end()) {
        needAttribute(type, argument);
      } else {
        found->kind = argumentKind(*found);
      }
    }
    for (auto const& constant : type.constants) {
      if (&*std::ranges::find(type.constants, constant.name, &Constant::name) != &constant) {
        error(type.place, "there are two constants '" + constant.name + "'");
      }
    }
    if (!type.key.name.empty() && type.key.name != "name") needAttribute(type, type.key);
    if (!type.comparedBy.name.empty()) needAttribute(type, type.comparedBy);
  }

  /** An entity may be made with its name, which is no attribute of its own. */
  static bool isNameArgument(Type const& type, Reference const& argument) {
    return type.kind == TypeKind::entity && argument.name == "name";
  }

  Kind argumentKind(Attribute const& a) {
    switch (a.kind) {
      case Kind::value: return Kind::argument;
      case Kind::reference: return a.isFollowed ? Kind::followedReference : Kind::referenceArgument;
      case Kind::pointerArgument:
        return a.isFollowed ? Kind::followedPointer : Kind::pointerArgument;
      case Kind::owner:
      case Kind::textArgument: return a.kind;
      default: error(a.place, "'" + a.name + "' cannot be a constructor argument"); return a.kind;
    }
  }

  void attributes(Type& type) {
    uint32_t next = firstId(type);
    std::set<std::string> names;
    for (auto& a : type.attributes) {
      if (!names.insert(a.name).second) error(a.place, "there are two members '" + a.name + "'");
      if (a.kind == Kind::nestedType) continue;
      if (!a.hasFixedId && isNumbered(a.kind)) a.id = next++;
      a.isLogged = type.isReplicated && !a.isLocal && isReplicatedKind(a.kind);
      if (a.kind == Kind::childMap) childMap(type, a);
      if (a.kind == Kind::child) createArguments(type, a);
      if (a.kind == Kind::derivedKey || a.kind == Kind::alias) source(type, a);
      initial(type, a);
      needFittingType(a);
      bool const isFunction = a.kind == Kind::function || a.kind == Kind::frameworkFunction;
      if (a.type.name.empty() && !isFunction && a.kind != Kind::handler) {
        error(a.place, "'" + a.name + "' has no type");
      }
    }
  }

  /** Objects are owned or referred to, everything else is copied. */
  void needFittingType(Attribute const& a) {
    static std::set<Kind> const ofObjects = {Kind::child, Kind::childMap, Kind::reference,
                                             Kind::referenceMap, Kind::referenceArgument};
    static std::set<Kind> const ofValues = {Kind::value, Kind::valueMap, Kind::argument,
                                            Kind::constant};
    if (!a.type.type) return;
    bool const isObject = a.type.type->isCounted();
    if (ofObjects.contains(a.kind) && !isObject) error(a.type.place, a.type.name + " is no object");
    if (ofValues.contains(a.kind) && isObject) {
      error(a.type.place, a.type.name + " is an object: write 'child' or 'ref' in front");
    }
  }

  /** What an attribute is derived from, and the attribute there that an alias stands for. */
  void source(Type const& type, Attribute const& a) {
    bool const isAlias = a.kind == Kind::alias;
    if (a.source.name.empty() || (isAlias && a.target.name.empty())) {
      return error(a.place, "'" + a.name + "' does not say what it is from");
    }
    Attribute const* const source = needAttribute(type, a.source);
    if (isAlias && source && source->type.type) needAttribute(*source->type.type, a.target);
  }

  static bool isNumbered(Kind kind) {
    return kind != Kind::owner && kind != Kind::activity && kind != Kind::frameworkFunction &&
           kind != Kind::handler;
  }

  static bool isReplicatedKind(Kind kind) {
    switch (kind) {
      case Kind::value:
      case Kind::counter:
      case Kind::valueMap:
      case Kind::referenceMap:
      case Kind::childMap:
      case Kind::child: return true;
      default: return false;
    }
  }

  void childMap(Type const& owner, Attribute& a) {
    createArguments(owner, a);
    if (!a.type.type) return;
    if (a.elementKey.name == "name") {
      a.keyType.type = find("Mox::Name");
    } else if (Attribute const* const key = needAttribute(*a.type.type, a.elementKey)) {
      a.keyType.type = key->type.type;
      // A hand-written class makes its children itself.
      bool const isKnown = key->kind == Kind::derivedKey || !owner.classHeader.empty() ||
                           std::ranges::count(a.createArguments, key->name, &Reference::name) != 0;
      if (!isKnown) {
        error(a.elementKey.place, a.type.name + " is not made from its '" + key->name + "'");
      }
    }
  }

  /** Unless they are named: all constructor arguments of the child but its owner. */
  void createArguments(Type const& owner, Attribute& a) {
    if (!a.type.type) return;
    Type const& child = *a.type.type;
    if (!a.createArguments.empty()) {
      for (auto const& argument : a.createArguments) {
        if (argument.name != "name") needAttribute(child, argument);
      }
      return;
    }
    for (auto const& argument : child.arguments) {
      Attribute const* const attribute = child.attribute(argument.name);
      if (!attribute || attribute->type.type != &owner) a.createArguments.push_back(argument);
    }
  }

  /** A constant of the same type may stand for its value. */
  void initial(Type const& type, Attribute& a) {
    if (a.initial.empty() || !a.type.type) return;
    Attribute const* const constant = type.attribute(a.initial);
    if (constant && constant->kind == Kind::constant && constant != &a) {
      a.initial = constant->initial;
    }
    if (!hasValue(*a.type.type, a.initial)) {
      error(a.initialPlace, a.type.name + " has no value '" + a.initial + "'");
    }
  }

  void error(Place place, std::string const& message) { errors_.add(module_.file, place, message); }

  Module& module_;
  Errors& errors_;
  std::vector<Type const*> visible_;
};

std::unique_ptr<Type> builtin(std::string scope, std::string name, bool isPassedByReference) {
  auto type = std::make_unique<Type>();
  type->kind = TypeKind::builtin;
  type->scope = std::move(scope);
  type->name = std::move(name);
  type->isPassedByReference = isPassedByReference;
  return type;
}

}  // namespace

void check(Program& program, Module& module, Errors& errors) {
  Checker(program, module, errors).run();
}

std::vector<std::unique_ptr<Type>> builtinTypes() {
  std::vector<std::unique_ptr<Type>> types;
  for (char const* name : {"bool", "u8", "u16", "u32"}) types.push_back(builtin("", name, false));
  types.push_back(builtin("", "double", true));
  types.push_back(builtin("Mox", "Seconds", true));
  types.push_back(builtin("Mox", "String8", false));
  types.push_back(builtin("Mox", "Name", false));
  return types;
}

}  // namespace compiler
