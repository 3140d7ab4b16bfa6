/*
 * Resolves the type names of one module against the built-in types, its direct imports and itself,
 * and writes what it derives back into the model: attribute kinds, ids, child keys, creation
 * arguments and initial values. Three passes run over the types, and the last needs the bases,
 * types and argument kinds that the first two have stored. A fault is added to the shared errors
 * and the work goes on, so later steps have to cope with a type that stayed null. The checks of
 * rules, names and definition order then run on the same module.
 */
#include "compiler/Checker.h"

#include <algorithm>

#include "compiler/NameRules.h"
#include "compiler/Names.h"
#include "compiler/Order.h"
#include "compiler/Rules.h"

namespace compiler {
namespace {

/** The id of a type's first attribute. The lower ones belong to the framework or to the base. */
uint32_t firstId(Type const& type) {
  // A resolved base outweighs the kind, so an object with a base starts at 258 and not at 130.
  // This is why the bases have to be resolved before ids are given out.
  if (type.base.type) return 258;
  switch (type.kind) {
    case TypeKind::entity: return 258;
    case TypeKind::object: return 130;
    default: return 2;
  }
}

class Checker {
 public:
  Checker(Program& program, Module& module, Errors& errors) : module_(module), errors_(errors) {
    // The order of visible_ decides in find(), which returns the first match: built-in types, then
    // imports, then the module's own. Only direct imports are added, so the types of an import's
    // imports stay unknown here.
    for (auto const& builtin : program.builtins) visible_.push_back(builtin.get());
    for (auto const& import : module.imports) addTypes(*program.modules.at(import.name));
    addTypes(module);
  }

  void run() {
    module_.forEachType([&](Type& type) { base(type); });
    // The arguments come first: the creation of a child asks for those of the child's type.
    module_.forEachType([&](Type& type) { typesAndArguments(type); });
    module_.forEachType([&](Type& type) { attributes(type); });
  }

 private:
  void addTypes(Module const& module) {
    module.forEachType([&](Type& type) {
      visible_.push_back(&type);
      for (auto& a : type.attributes) {
        if (!a.nested) continue;
        // This happens before any name is resolved. For an imported module it only repeats what
        // the check of that module has stored.
        a.nested->enclosing = &type;
        a.nested->classHeader = type.classHeader;
      }
    });
  }

  // Names.

  void resolve(TypeReference& reference, Type const& from) {
    if (reference.name.empty()) return;
    for (auto const& prefix : prefixesOf(from)) {
      if ((reference.type = find(prefix + reference.name))) break;
    }
    // The short name is tried only when no enclosing scope has the type. findShort() reports its
    // own failure, so a null type needs no second message.
    if (!reference.type) reference.type = findShort(reference);
    if (reference.type) needUnhidden(reference, from);
  }

  /** The scopes in which a name is sought, from the inside out: "A::B::", "A::", "". */
  static std::vector<std::string> prefixesOf(Type const& type) {
    std::vector<std::string> prefixes;
    std::string const name = type.fullName() + "::";
    // Test::A becomes "Test::A::", which gives the prefixes "Test::A::" and "Test::", and the line
    // after the loop adds the empty one.
    for (size_t colon = name.rfind("::"); colon != name.npos; colon = name.rfind("::", colon - 1)) {
      prefixes.push_back(name.substr(0, colon + 2));
    }
    prefixes.emplace_back();
    return prefixes;
  }

  /** Reports a type that a nearer one of the same name would hide in the generated code. */
  void needUnhidden(TypeReference const& reference, Type const& from) {
    std::string const spelled = cppType(*reference.type, namespaceOf(from));
    // C++ looks up only the first part of a qualified name from the inside out and stays with the
    // first scope that has it. That part alone decides what is hidden.
    std::string const first = spelled.substr(0, spelled.find(':'));
    for (auto const& prefix : prefixesOf(from)) {
      if (prefix.empty() || prefix + spelled == reference.type->fullName()) return;
      if (std::ranges::any_of(visible_, [&](Type const* other) {
            // The added colons make whole names match, so Test::Ab is not taken for Test::A, while
            // a namespace that holds a visible type counts too. If a type Test::A has its own E,
            // its use of Test::E is reported as hidden by Test::A::E.
            return (other->fullName() + "::").starts_with(prefix + first + "::");
          })) {
        return error(reference.place, prefix + first + " hides " + reference.type->fullName());
      }
    }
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

  // Types.

  /** A circle of bases is cut, because every search for an attribute follows the bases. */
  void base(Type& type) {
    resolve(type.base, type);
    // The walk ends because earlier circles are already cut. With A: B and B: A, the chain of A
    // still stops at B, whose base is not yet resolved, so the circle is found and reported at B.
    for (Type const* base = type.base.type; base; base = base->base.type) {
      if (base != &type) continue;
      type.base.type = nullptr;
      return error(type.base.place, type.name + " is its own base");
    }
  }

  void typesAndArguments(Type& type) {
    for (auto& a : type.attributes) {
      resolve(a.type, type);
      resolve(a.keyType, type);
      for (auto& parameter : a.parameters) resolve(parameter.type, type);
      if (contains(type.arguments, a.name)) a.kind = argumentKind(a);
    }
  }

  // The result replaces the attribute's kind, so this may run only once for each type: a value
  // that has become an argument would be refused the second time.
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
    for (auto& a : type.attributes) {
      if (a.kind == Kind::nestedType) continue;
      // Ids follow the order of declaration, so a new attribute in the middle shifts the later
      // ones. A fixed id uses up no number: after x with the fixed id 258, a plain y as the next
      // attribute still gets 258, and the clash has to be reported.
      if (!a.hasFixedId && isNumbered(a.kind)) a.id = next++;
      // The kind is the one that the second pass left, so a value that became a constructor
      // argument is not logged.
      a.isLogged = type.isReplicated && !a.isLocal && isReplicatedKind(a.kind);
      if (a.ownsObjects() && a.type.type) children(type, a);
      // A constant that names an earlier constant gets the final value, since that one has been
      // replaced by then. The arguments follow after the loop for the same reason.
      a.initial = valueOf(type, a.initial);
    }
    for (auto& argument : type.arguments) argument.initial = valueOf(type, argument.initial);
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

  /** Finds the type of the children's key and, unless the model names them, the arguments that make
   *  a child: all of its constructor but the owner. */
  void children(Type const& owner, Attribute& a) {
    Type const& child = *a.type.type;
    if (Attribute const* const key = child.attribute(a.elementKey.name)) {
      a.keyType.type = key->type.type;
    } else if (a.elementKey.name == "name") {
      a.keyType.type = find("Mox::Name");
    }
    if (!a.createArguments.empty()) return;
    for (auto const& argument : child.arguments) {
      Attribute const* const attribute = child.attribute(argument.name);
      // The owner is recognised by its type, so every argument of that type is dropped. An
      // argument without an attribute, such as the framework's name, is kept.
      if (!attribute || attribute->type.type != &owner) a.createArguments.push_back(argument);
    }
  }

  /** The name of a constant of the same type stands for that constant's value. */
  static std::string valueOf(Type const& type, std::string const& text) {
    Attribute const* const constant = type.attribute(text);
    return constant && constant->kind == Kind::constant ? constant->initial : text;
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
  // No step stops the next one, so one call gathers the errors of all four.
  Checker(program, module, errors).run();
  checkRules(module, errors);
  checkNames(program, module, errors);
  orderDefinitions(module, errors);
}

std::vector<std::unique_ptr<Type>> builtinTypes() {
  // Each type has its own allocation, so the plain pointers that a Checker keeps to it survive the
  // growth of this vector.
  std::vector<std::unique_ptr<Type>> types;
  for (char const* name : {"bool", "u8", "u16", "u32"}) types.push_back(builtin("", name, false));
  types.push_back(builtin("", "double", true));
  types.push_back(builtin("Mox", "Seconds", true));
  types.push_back(builtin("Mox", "String8", false));
  types.push_back(builtin("Mox", "Name", false));
  return types;
}

}  // namespace compiler
