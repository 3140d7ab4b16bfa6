#include "compiler/Order.h"

namespace compiler {
namespace {

/** One type's use of another. */
struct Use {
  Type const* user;
  TypeReference const* used;
  /** The user holds a value of the other type, or makes objects of it. */
  bool needsDefinition;
};

/** The uses by a type and by the types that are nested in it. */
std::vector<Use> usesOf(Type const& type) {
  std::vector<Use> uses;
  visitWithNested(type, [&](Type const& user) {
    auto const add = [&](TypeReference const& used, bool needsDefinition) {
      if (used.type && used.type->isGenerated()) uses.push_back({&user, &used, needsDefinition});
    };
    for (auto const& a : user.attributes) {
      bool const isHeld = !a.isFunction() && a.type.type && !a.type.type->isCounted();
      add(a.type, isHeld || a.ownsObjects());
      add(a.keyType, true);
      for (auto const& parameter : a.parameters) add(parameter.type, false);
    }
  });
  return uses;
}

bool isOrEncloses(Type const& outer, Type const* type) {
  return type && (type == &outer || isOrEncloses(outer, type->enclosing));
}

/** Orders the types of one scope: those of the module, or those that are nested in one type. */
class Order {
 public:
  Order(std::vector<Type const*> types, std::string const& file, Errors& errors)
      : types_(std::move(types)), file_(file), errors_(errors) {}

  std::vector<Type const*> run() {
    for (Type const* const type : types_) place(*type);
    return order_;
  }

 private:
  /** Appends the type, behind all that it needs. */
  void place(Type const& type) {
    if (!begun_.insert(&type).second) return;
    if (type.isGenerated()) {
      for (Use const& use : usesOf(type)) placeUsed(type, use);
    }
    order_.push_back(&type);
  }

  void placeUsed(Type const& type, Use const& use) {
    Type const& used = *use.used->type;
    if (&used == &type) return needNotInItself(use);
    // A pointer needs no order, because the header first declares all classes that are not nested.
    if (!use.needsDefinition && used.isCounted() && !used.enclosing) return;
    auto const needed =
        std::ranges::find_if(types_, [&](Type const* t) { return isOrEncloses(*t, &used); });
    if (needed == types_.end() || *needed == &type) return;
    place(**needed);
    if (std::ranges::count(order_, *needed) == 0) {
      error(use, type.name + " and " + (*needed)->name + " need each other's definition");
    }
  }

  /** Reports a type that needs its own definition. Only an object may hold others of its type,
   *  because it holds them by pointers. */
  void needNotInItself(Use const& use) {
    Type const& used = *use.used->type;
    if (!use.needsDefinition || (used.isCounted() && use.user == &used)) return;
    error(use, used.name + " cannot be held inside its own definition");
  }

  /** Reports at the use. The file does not name the type of children's keys, so an error about that
   *  is reported at the owner. */
  void error(Use const& use, std::string const& message) {
    errors_.add(file_, use.used->name.empty() ? use.user->place : use.used->place, message);
  }

  std::vector<Type const*> const types_;
  std::string const& file_;
  Errors& errors_;
  std::set<Type const*> begun_;
  std::vector<Type const*> order_;
};

}  // namespace

void orderDefinitions(Module& module, Errors& errors) {
  std::vector<Type const*> types;
  for (auto const& block : module.blocks) {
    for (auto const& type : block.types) types.push_back(type.get());
  }
  module.definitionOrder = Order(types, module.file, errors).run();
  module.forEachType([&](Type& type) {
    std::vector<Type const*> nested;
    for (auto const& a : type.attributes) {
      if (a.nested) nested.push_back(a.nested.get());
    }
    type.definitionOrder = Order(nested, module.file, errors).run();
  });
}

}  // namespace compiler
