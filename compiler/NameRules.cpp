/*
 * Checks the names that a module gives to its namespaces, types, constants, attributes and
 * parameters, and enters the accepted ones, parameters excepted, in a map that belongs to the
 * whole program. A name first passes the `isAllowed` family, which refuses reserved words, and
 * then `take`, which finds out whether something else declares the same qualified name. For an
 * attribute, `membersFor` lists the further members that come with it, and these are taken too.
 * Because the map outlives the check of one module, a clash between two modules is reported in the
 * one that is checked later.
 */
#include "compiler/NameRules.h"

#include <cctype>
#include <string_view>

#include "compiler/Names.h"
#include "compiler/Text.h"

namespace compiler {
namespace {

/** The keywords of C++, and the macros that look like ordinary names. */
constexpr std::string_view keywords =
    " alignas alignof and and_eq asm assert auto bitand bitor bool break case catch char char8_t"
    " char16_t char32_t class co_await co_return co_yield compl concept const const_cast consteval"
    " constexpr constinit continue decltype default delete do double dynamic_cast else enum EOF "
    "errno"
    " explicit export extern false float for friend goto if inline int linux long mutable namespace"
    " new noexcept not not_eq NULL nullptr operator or or_eq private protected public register"
    " reinterpret_cast requires return short signed sizeof static static_assert static_cast struct"
    " switch template this thread_local throw true try typedef typeid typename union unix unsigned"
    " using virtual void volatile wchar_t while xor xor_eq ";

/** Names that the generated code uses without a namespace, and that nothing may hide. */
constexpr std::string_view generatedCodeNames =
    " Attributes Entity HashMapLink ListenerOf Mox Notifiee NotifieeConst Notifying Object "
    "Printable"
    " PtrInterface Silent old sequenceToValue std stringValue uint8_t uint16_t uint32_t"
    " valueToStrep ";

/** The members of the framework's base classes, and the attributes that have a handler there. */
constexpr std::string_view objectMembers =
    " accessCounter accessCounterInc attribute auditErrors collectionNotification"
    " hasNotificationActive hasNotificationActiveIs isBeingDestroyed isBeingDisposed neverDispose"
    " notification notificationException references referencesDec referencesInc writeCounter"
    " writeCounterInc zeroReferences zeroReferencesIs ";
// `isAllowedIn` looks here for entities alone, so an object or a value may have an attribute with
// one of these names.
constexpr std::string_view entityMembers =
    " attributeString fullName handleParent name parentAttr parentAttrId parentAttrIdIs parentIs"
    " uriPath version ";

// The spaces around the name make whole words match: "in" is not found in " int ". Each list must
// therefore start and end with a space, and keep one wherever two of its literals meet.
bool isAmong(std::string_view names, std::string const& name) {
  return names.find(" " + name + " ") != names.npos;
}

/** The framework keeps the names of the forms `moxX`, `fwkX`, `_x` and `x_` for itself. */
bool hasFrameworkForm(std::string const& name) {
  // A match proves three characters, and for a name of just three, `name[3]` is the terminating
  // null, which is no capital. So "mox" and "moxie" are allowed, but "moxId" is not.
  bool const hasPrefix = name.starts_with("mox") || name.starts_with("fwk");
  return (hasPrefix && std::isupper(static_cast<unsigned char>(name[3]))) ||
         name.starts_with('_') || name.ends_with('_');
}

/** The members that the code of AttributeCode.cpp declares for an attribute, beside its getter. */
std::vector<std::string> membersFor(Attribute const& a) {
  // A count `users`, for example, gives usersIs, usersInc, usersDec and NotifieeConst::onUsers.
  // The list must follow what is really declared: a member that is left out here can clash without
  // a report.
  std::string const x = a.name;
  std::string const upper = upperFirst(x);
  std::vector<std::string> names;
  auto const add = [&](bool applies, std::vector<std::string> const& more) {
    if (applies) names.insert(names.end(), more.begin(), more.end());
  };
  bool const countsDown = a.kind == Kind::count || a.kind == Kind::countMap;
  bool const counts = countsDown || a.kind == Kind::counter;
  bool const hasEntries = a.isCollection() || a.kind == Kind::child;
  bool const changes = counts || hasEntries || a.kind == Kind::value || a.kind == Kind::computed ||
                       a.kind == Kind::reference;
  add(changes, {x + "Is"});
  add(counts, {x + "Inc"});
  add(countsDown, {x + "Dec"});
  add(hasEntries, {"new" + upper, x + "Del"});
  add(a.isCollection(), {x + "DelAll", x + "Notify", x + "Map", upper + "Map", "Mox" + upper});
  add(a.isHandWritten, {x + "Id"});
  add(a.kind == Kind::derivedKey, {x + "From"});
  // The handler is a member of a nested class, so its key has one more level and it clashes with
  // other handlers, such as those of two attributes that are `heard as` the same name.
  add(changes || a.kind == Kind::handler,
      {"NotifieeConst::on" + upperFirst(a.heardAs.empty() ? x : a.heardAs)});
  return names;
}

class NameRules {
 public:
  // Collects the type names of all modules before any check, so that a member cannot have the name
  // of a type that another module declares. The names have no namespace, and a module that is met
  // twice changes nothing in the set.
  NameRules(Program& program, Module const& module, Errors& errors)
      : taken_(program.cppNames), module_(module), errors_(errors) {
    auto const addType = [&](Type const& type) { typeNames_.insert(type.name); };
    module.forEachType(addType);
    for (auto const& [name, other] : program.modules) other->forEachType(addType);
  }

  // Namespaces are entered first, so a type with the name of a namespace in the same scope is the
  // one that gets the error.
  void run() {
    for (auto const& block : module_.blocks) namespaces(block);
    module_.forEachType([&](Type const& type) { this->type(type); });
  }

 private:
  // Enters each outer namespace too. "Mox::net" gives "Mox" with start 0 and end 3, then
  // "Mox::net" with start 5 and end 8. After the last part, `start` is beyond the size and the
  // loop ends.
  void namespaces(Block const& block) {
    for (size_t start = 0; start < block.name.size();) {
      size_t const end = std::min(block.name.find("::", start), block.name.size());
      std::string const name = block.name.substr(start, end - start);
      // The framework's own namespace is accepted as the outermost part alone. Further in, "Mox"
      // is refused as a name that generated code uses.
      if (start != 0 || name != "Mox") isAllowed(name, block.place);
      // This does not use `take`, because a namespace may be opened many times: an entry that is
      // already a namespace is no clash.
      auto const holder = taken_.emplace(block.name.substr(0, end), "a namespace").first;
      if (holder->second != "a namespace") clash(block.place, name, "a namespace", holder->second);
      start = end + 2;
    }
  }

  void type(Type const& type) {
    std::string const who = "the type " + type.name;
    // A type whose name is refused or taken is left here, so its attributes and constants are
    // neither checked nor entered.
    if (!isAllowed(type.name, type.place) || !take(type.scope, type.name, who, type.place)) return;
    // In C++ a member class cannot have the name of the class around it. The map does not show
    // this, since the keys "A" and "A::A" differ.
    if (type.enclosing && type.enclosing->name == type.name) clash(type.place, type.name, who, who);
    if (type.hasFactory) {
      // The factory stands in the namespace even if the type is nested, so nested types of one
      // name in two classes of a namespace clash here.
      take(namespaceOf(type), lowerFirst(type.name) + "Factory", who, type.place);
    }
    if (type.kind == TypeKind::enumeration) enumeration(type, who);
    for (auto const& a : type.attributes) {
      if (!a.nested) attribute(type, a);
    }
  }

  /** The constants stand beside their enumeration, not inside it. */
  void enumeration(Type const& type, std::string const& who) {
    take(type.scope, type.name + "Instance", who, type.place);
    for (auto const& [name, place, value] : type.constants) {
      // The constants of a nested enumeration become members of the class around it, so they must
      // also avoid the inherited members and the names of types.
      if (type.enclosing ? isAllowedIn(*type.enclosing, name, place) : isAllowed(name, place)) {
        take(type.scope, name, "a constant of " + type.name, place);
      }
    }
  }

  void attribute(Type const& type, Attribute const& a) {
    // The names of these kinds are not checked, because they are the framework's own.
    if (a.kind == Kind::owner || a.kind == Kind::activity || a.kind == Kind::frameworkFunction)
      return;
    if (!isAllowedIn(type, a.name, a.place)) return;
    if (!a.heardAs.empty() && !isAllowedIn(type, a.heardAs, a.place)) return;
    std::string const who = "the attribute " + a.name;
    // The first failure ends the check of this attribute, so one bad name does not bring an error
    // for each member derived from it.
    if (!take(type.fullName(), a.name, who, a.place)) return;
    for (auto const& member : membersFor(a)) {
      if (!take(type.fullName(), member, who, a.place)) return;
      if (typeNames_.contains(member)) return clash(a.place, member, who, "the type " + member);
    }
    parameters(a);
  }

  // Parameters are compared with each other and not entered in the map, so two functions may use
  // the same parameter name, and a parameter may be called like an attribute.
  void parameters(Attribute const& a) {
    std::set<std::string> names;
    for (auto const& parameter : a.parameters) {
      if (!isAllowedBesideTypes(parameter.name, a.place)) continue;
      if (names.insert(parameter.name).second) continue;
      error(a.place, "there are two parameters '" + parameter.name + "'");
    }
  }

  // Each of these reports a name that it does not allow.

  bool isAllowed(std::string const& name, Place place) {
    // The parser accepts a qualified name as one token wherever it expects a name, so the colon
    // has to be refused here.
    if (name.find(':') != name.npos) return refuse(place, name, "has a namespace");
    if (isAmong(keywords, name)) return refuse(place, name, "is a word of C++");
    if (isAmong(generatedCodeNames, name) || hasFrameworkForm(name)) return reserved(place, name);
    return true;
  }

  /** Also refuses the name of a type, which a member or a parameter of that name would hide. */
  bool isAllowedBesideTypes(std::string const& name, Place place) {
    if (typeNames_.contains(name)) return refuse(place, name, "is the name of a type");
    return isAllowed(name, place);
  }

  // "parent" is refused in every kind of type, values included. The other lists apply by kind.
  bool isAllowedIn(Type const& type, std::string const& name, Place place) {
    if (name == "parent" || (type.isCounted() && isAmong(objectMembers, name)) ||
        (type.kind == TypeKind::entity && isAmong(entityMembers, name))) {
      return reserved(place, name);
    }
    return isAllowedBesideTypes(name, place);
  }

  /** Notes that `who` declares the name in the scope, unless something else does already. */
  bool take(std::string const& scope, std::string const& name, std::string const& who,
            Place place) {
    // `emplace` keeps the first holder, so the error always names the earlier declaration, and the
    // return value tells the caller to stop.
    auto const [holder, isNew] = taken_.emplace(scope + "::" + name, who);
    if (!isNew) clash(place, name, who, holder->second);
    return isNew;
  }

  void clash(Place place, std::string const& name, std::string const& who,
             std::string const& holder) {
    // Equal descriptions mean two declarations of the same kind and name, for which "both declare"
    // would read oddly.
    error(place, who == holder ? "'" + name + "' is declared twice"
                               : who + " and " + holder + " both declare '" + name + "'");
  }
  bool reserved(Place place, std::string const& name) {
    return refuse(place, name, "is reserved for the framework");
  }
  bool refuse(Place place, std::string const& name, char const* why) {
    error(place, "'" + name + "' " + why);
    return false;
  }
  void error(Place place, std::string const& message) { errors_.add(module_.file, place, message); }

  // From the qualified C++ name to a description of what declares it, such as "net::Port" to "the
  // type Port". It refers to the program's map, so entries stay after this object is gone.
  std::map<std::string, std::string>& taken_;
  Module const& module_;
  Errors& errors_;
  std::set<std::string> typeNames_;
};

}  // namespace

// Call this once for each module: a second call would find the module's own types in the map and
// report them as declared twice.
void checkNames(Program& program, Module const& module, Errors& errors) {
  NameRules(program, module, errors).run();
}

}  // namespace compiler
