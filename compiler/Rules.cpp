/*
 * Checks what a model means once it has been parsed: whether the words fit their types, keys can
 * be keys, values suit their types and children can be made from the arguments given. A `Rules`
 * object handles one type, first its opening line and ids and then each attribute that is no
 * nested type. Nothing is changed, and each finding goes to `errors` while the other checks go on.
 * The types must be linked and the kinds of constructor arguments set beforehand, since the parser
 * does neither. A reference whose type pointer is still null is passed over.
 */
#include "compiler/Rules.h"

#include <charconv>
#include <initializer_list>

namespace compiler {
namespace {

bool isOneOf(Kind kind, std::initializer_list<Kind> kinds) {
  return std::ranges::find(kinds, kind) != kinds.end();
}

std::string quoted(std::string const& name) {
  return "'" + name + "'";
}

// What the values of a type can do. A class that is written by hand is trusted to do all of it.

bool isFloating(Type const& type) {
  return type.kind == TypeKind::builtin && (type.name == "double" || type.name == "Seconds");
}

// The unsigned types are recognized by their first letter, so a new builtin whose name starts with
// 'u' would count as a number too.
bool isArithmetic(Type const& type) {
  return isFloating(type) || (type.kind == TypeKind::builtin && type.name.starts_with('u'));
}

// Decides what can be a key of an unordered collection. Builtins that are not floating,
// enumerations and external values can, but objects, double, Seconds and generated values cannot.
bool hasHash(Type const& type) {
  if (type.isCounted() || isFloating(type)) return false;
  return type.kind != TypeKind::value || !type.isGenerated();
}

// Wider than `hasHash`: it adds the floating types and values that are `compared by` a field. So
// double can be the key of an ordered collection only.
bool hasOrder(Type const& type) {
  return hasHash(type) || isFloating(type) || !type.comparedBy.name.empty();
}

template <class Number>
bool isNumber(std::string const& text) {
  Number number;
  char const* const end = text.data() + text.size();
  auto const read = std::from_chars(text.data(), end, number);
  // Both conditions are needed: the error code refuses "256" for uint8_t, and the comparison with
  // the end refuses "12x", of which just the digits are read.
  return read.ec == std::errc() && read.ptr == end;
}

/** C++ has no "inf" or "nan", and reads digits without a point as an integer first. */
bool isDouble(std::string const& text) {
  constexpr size_t exactDigits = 15;
  // A long run of digits is refused for lack of a point: "1234567890123456" has 16 characters and
  // fails, but "1234567890123456.0" passes.
  if (text.find_first_not_of("-0123456789") == text.npos && text.size() > exactDigits) return false;
  // `from_chars` would accept "inf" and "nan", so the characters are checked before it is asked.
  return text.find_first_not_of("-0123456789.eE") == text.npos && isNumber<double>(text);
}

/** Whether the text stands for a value of the type. */
bool hasValue(Type const& type, std::string const& text) {
  if (type.kind == TypeKind::enumeration) {
    return std::ranges::count(type.constants, text, &Constant::name) != 0;
  }
  if (type.kind != TypeKind::builtin) {
    // Enumerations and builtins are done, so `hasHash` is true here just for values that are not
    // generated. Those accept a quoted text or a number, and nothing else has a literal.
    return hasHash(type) && (text.starts_with('"') || isDouble(text));
  }
  if (type.name == "bool") return text == "true" || text == "false";
  if (type.name == "u8") return isNumber<uint8_t>(text);
  if (type.name == "u16") return isNumber<uint16_t>(text);
  if (type.name == "u32") return isNumber<uint32_t>(text);
  // What is left beside the floating types are the textual builtins, which need quotes.
  return isFloating(type) ? isDouble(text) || text == "infinity" : text.starts_with('"');
}

/** The rules for one type and its attributes. */
class Rules {
 public:
  Rules(Type const& type, std::string const& file, Errors& errors)
      : type_(type), file_(file), errors_(errors) {}

  // The checks do not depend on each other's results, so one type can get several errors in one
  // run.
  void run() {
    typeWords();
    base();
    arguments();
    key();
    comparedBy();
    ids();
    loggedCount();
    for (auto const& a : type_.attributes) {
      if (!a.nested) attribute(a);
    }
  }

 private:
  // The first line of the type.

  void typeWords() {
    // Reports a word that is written where it does not fit. A word can have several conditions,
    // each with its own call and message.
    auto const only = [&](bool isWritten, char const* word, bool fits, char const* what) {
      if (isWritten && !fits) error(type_.place, quoted(word) + " is for " + what);
    };
    bool const isEntity = type_.kind == TypeKind::entity;
    char const* const counted = "entities and objects";
    only(type_.isReplicated, "replicated", isEntity, "entities");
    only(type_.isSilent, "silent", type_.isCounted(), counted);
    only(type_.hasFactory, "factory", type_.isCounted(), counted);
    only(type_.isBaseHidden, "withoutBase", type_.isCounted(), counted);
    only(!type_.key.name.empty(), "keyed by", type_.isCounted(), counted);
    only(!type_.comparedBy.name.empty(), "compared by", !type_.isCounted(), "values");
    only(type_.hasFactory, "factory", type_.isGenerated(), "classes that are generated");
    only(type_.isCreatedByName, "byName", type_.hasFactory, "types with 'factory'");
    // "entity Port(name) factory byName" passes. A second argument, or a first one that is not
    // `name`, does not.
    only(type_.isCreatedByName, "byName", type_.arguments.size() == 1 && hasName(type_),
         "entities whose one argument is 'name'");
    if (type_.kind == TypeKind::enumeration && type_.constants.empty()) {
      error(type_.place, type_.name + " has no constants");
    }
  }

  void base() {
    Type const* const base = type_.base.type;
    // Null if no base is written, and also if its name was not resolved.
    if (!base) return;
    // Entities derive from entities and objects from objects. The kinds must be equal, and values
    // have no base at all.
    if (!base->isCounted() || base->kind != type_.kind) {
      error(type_.base.place, base->name + " cannot be the base of " + type_.name);
    } else if (type_.isGenerated()) {
      error(type_.base.place, "only a class that is written by hand has a base");
    }
  }

  // `name` is special for entities: they have it without declaring it, so it must not be looked up
  // among the attributes. In any other type it is an ordinary name.
  static bool isName(Type const& type, Reference const& reference) {
    return type.kind == TypeKind::entity && reference.name == "name";
  }
  static bool hasName(Type const& type) {
    return !type.arguments.empty() && isName(type, type.arguments[0]);
  }

  void arguments() {
    needNoneTwice(type_.arguments);
    bool followsDefault = false;
    for (auto const& argument : type_.arguments) {
      if (!isName(type_, argument)) {
        needAttribute(type_, argument);
      } else if (!hasName(type_)) {
        error(argument.place, "'name' must be the first argument");
      }
      if (!argument.initial.empty()) {
        defaultValue(argument);
      } else if (followsDefault) {
        error(argument.place, quoted(argument.name) + " needs a default, as the one before it has");
      }
      // Looks back one argument only. In (a = 1, b, c) the error is for `b`, and `c` is not
      // reported again.
      followsDefault = !argument.initial.empty();
    }
  }

  void defaultValue(Reference const& argument) {
    // Compares addresses to find the first argument, which works because the caller iterates over
    // the same vector by reference.
    if (!type_.isCounted() && &argument == &type_.arguments[0]) {
      error(argument.place, "a value's first argument has no default: give its field one");
    } else if (isName(type_, argument) && !argument.initial.starts_with('"')) {
      error(argument.place, "Name has no value " + quoted(argument.initial));
    } else if (Attribute const* const a = type_.attribute(argument.name)) {
      needValue(a->type, argument.initial, argument.place);
    }
  }

  void key() {
    if (type_.key.name.empty() || isName(type_, type_.key)) return;
    needKey(type_, type_.key);
  }

  /** A key never changes: it is a constructor argument, or follows from one. */
  Attribute const* needKey(Type const& type, Reference const& reference) {
    Attribute const* const key = needAttribute(type, reference);
    if (!key) return nullptr;
    bool const isFixed = isOneOf(key->kind, {Kind::argument, Kind::derivedKey}) ||
                         (key->kind == Kind::readOnly && !type.isGenerated());
    if (isFixed) return key;
    error(reference.place, quoted(key->name) + " cannot be a key: it is no value that " +
                               type.name + " is made from");
    return nullptr;
  }

  void comparedBy() {
    if (type_.comparedBy.name.empty()) return;
    Attribute const* const field = needAttribute(type_, type_.comparedBy);
    // A class written by hand may be compared by any attribute it has, so the checks below are for
    // generated ones.
    if (!field || !type_.isGenerated()) return;
    if (field->kind != Kind::argument) {
      error(type_.comparedBy.place, quoted(field->name) + " is no field");
    } else if (field->type.type && !hasOrder(*field->type.type)) {
      error(type_.comparedBy.place, field->type.name + " has no order");
    }
  }

  void ids() {
    // These repeat framework/objects/AttributeId.h, because the compiler knows nothing of the
    // library.
    std::map<uint32_t, std::string> taken{{0, "fwkKey"}};
    if (type_.isCounted()) taken.emplace(5, "zeroReferences");
    if (type_.kind == TypeKind::entity) {
      taken.insert(
          {{130, "name"}, {131, "parent"}, {132, "version"}, {154, "moxHasAttrLogInterface"}});
    }
    for (auto const& a : type_.attributes) {
      // An id of 0 that was not written means that there is none. A written "id 0" goes on and
      // clashes with fwkKey.
      if (a.id == 0 && !a.hasFixedId) continue;
      auto const [holder, isNew] = taken.emplace(a.id, a.name);
      if (isNew) continue;
      error(a.place, quoted(a.name) + " and " + quoted(holder->second) + " both have the id " +
                         std::to_string(a.id));
    }
  }

  /** Refuses more logged attributes than attrlog/TypeLog.cpp has bits for in its dirty word. */
  void loggedCount() {
    constexpr int limit = 63;
    int count = 0;
    for (auto const& a : type_.attributes) {
      // The order of the two conditions matters: `count` grows for logged attributes alone. The
      // 64th gives the error and ends the loop, so a type gets it once.
      if (!a.isLogged || ++count <= limit) continue;
      return error(a.place,
                   type_.name + " replicates more than " + std::to_string(limit) + " attributes");
    }
  }

  // Attributes.

  void attribute(Attribute const& a) {
    if (type_.isGenerated()) needGeneratedKind(a);
    attributeWords(a);
    valueType(a);
    keyType(a);
    initial(a);
    // A child whose type is no object has been reported by `valueType`, and `children` could not
    // check it sensibly.
    if (a.ownsObjects() && a.type.type && a.type.type->isCounted()) children(a);
    if (a.kind == Kind::derivedKey) derived(a);
    if (a.kind == Kind::alias) alias(a);
  }

  void needGeneratedKind(Attribute const& a) {
    if (isOneOf(a.kind, {Kind::part, Kind::textArgument, Kind::owner, Kind::activity,
                         Kind::frameworkFunction, Kind::pointerArgument, Kind::followedPointer,
                         Kind::followedReference})) {
      // For a followed argument the kind word is just 'ref' or 'pointer', so the word that makes
      // it unfit is named instead.
      return error(a.place, quoted(a.isFollowed ? "followed" : a.kindWord) +
                                " is for classes that are written by hand");
    }
    if (type_.kind != TypeKind::value) return;
    // A field of a value has to be set by the constructor, so one that is missing from the
    // arguments gets a message of its own.
    if (a.kind == Kind::value) {
      error(a.place, "the field " + quoted(a.name) + " must be an argument of " + type_.name);
    } else if (!isOneOf(a.kind, {Kind::argument, Kind::constant, Kind::readOnly, Kind::function})) {
      error(a.place, "a value has only fields, 'const', 'readonly' and 'function'");
    }
  }

  void attributeWords(Attribute const& a) {
    auto const only = [&](bool isWritten, char const* word, bool fits, char const* what) {
      if (isWritten && !fits) error(a.place, quoted(word) + " is for " + what);
    };
    only(a.isOrdered, "ordered", isOneOf(a.kind, {Kind::valueMap, Kind::countMap}),
         "collections of values");
    only(a.isDefaultCollection, "default", a.isCollection(), "collections");
    only(a.isHandWritten, "custom", a.kind == Kind::value, "single values that can change");
    only(a.isFollowed, "followed",
         isOneOf(a.kind, {Kind::followedReference, Kind::followedPointer}),
         "arguments with 'ref' or 'pointer'");
    // A class written by hand may use `virtual` on anything. For generated types it is limited to
    // the two kinds named here, and to entities and objects.
    bool const hasVirtualCode =
        type_.isCounted() && isOneOf(a.kind, {Kind::childMap, Kind::function});
    only(a.isVirtual, "virtual", hasVirtualCode || !type_.isGenerated(),
         "'children' and 'function' of entities and objects");
  }

  /** Objects are owned or referred to, everything else is copied. */
  void valueType(Attribute const& a) {
    // A function may return nothing and a handler has no value, so a missing type is no error for
    // them.
    if (a.isFunction() || a.kind == Kind::handler) return;
    if (a.type.name.empty()) return error(a.place, quoted(a.name) + " has no type");
    if (!a.type.type) return;
    bool const isObject = a.type.type->isCounted();
    bool const needsObject =
        isOneOf(a.kind, {Kind::child, Kind::childMap, Kind::reference, Kind::referenceMap,
                         Kind::referenceArgument, Kind::followedReference, Kind::pointerArgument,
                         Kind::followedPointer, Kind::owner, Kind::activity});
    if (isOneOf(a.kind, {Kind::counter, Kind::count, Kind::countMap})) {
      if (!isArithmetic(*a.type.type)) error(a.type.place, a.type.name + " is no number");
    } else if (needsObject && !isObject) {
      error(a.type.place, a.type.name + " is no object");
    } else if (!needsObject && isObject) {
      error(a.type.place, a.type.name + " is an object: write 'child' or 'ref' in front");
    }
  }

  void keyType(Attribute const& a) {
    // A handler can have a key as well, but it is no collection and stores nothing by it, so its
    // key needs neither hash nor order.
    if (!a.keyType.type || !a.isCollection()) return;
    Type const& key = *a.keyType.type;
    if (a.isOrdered ? hasOrder(key) : hasHash(key)) return;
    // The type of a children's key is not written in the model, so the error points at the name in
    // the brackets.
    error(a.kind == Kind::childMap ? a.elementKey.place : a.keyType.place,
          key.name + " cannot be this key: it has no " + (a.isOrdered ? "order" : "hash"));
  }

  void initial(Attribute const& a) {
    if (a.initial.empty()) {
      if (a.kind == Kind::constant)
        error(a.place, "the constant " + quoted(a.name) + " has no value");
    } else if (isOneOf(a.kind, {Kind::value, Kind::counter, Kind::count, Kind::computed,
                                Kind::silent, Kind::argument, Kind::constant})) {
      needValue(a.type, a.initial, a.initialPlace);
    } else {
      error(a.initialPlace, quoted(a.name) + " takes no value");
    }
  }

  void children(Attribute const& a) {
    Type const& child = *a.type.type;
    // The arguments are checked for a generated class only: one that is written by hand makes its
    // children in its own way.
    if (type_.isGenerated()) createArguments(a, child);
    // A logged attribute replicates its children, so their type must be replicated as well, unless
    // the attribute is `local`.
    if (a.isLogged && !child.isReplicated) {
      error(a.type.place,
            child.name + " is not 'replicated', so " + quoted(a.name) + " must be 'local'");
    }
    if (a.kind != Kind::childMap) return;
    Reference const& key = a.elementKey;
    // Null has two meanings here: the key is the entity's `name`, which needs no attribute, or
    // `needKey` refused it. The next line leaves in the second case alone.
    Attribute const* const attribute = isName(child, key) ? nullptr : needKey(child, key);
    if (!attribute && !isName(child, key)) return;
    // A child that declares its own key must be stored under that one and no other.
    if (!child.key.name.empty() && child.key.name != key.name) {
      return error(key.place, child.name + " is keyed by " + quoted(child.key.name));
    }
    if (&child == &type_ && child.key.name.empty()) {
      return error(key.place, "children of a type's own kind need 'keyed by " + key.name + "'");
    }
    // A derived key is not passed to the child but computed from its source. For children[key](id)
    // with "derived key from id", `id` must therefore be among the arguments, not `key`.
    bool const isDerived = attribute && attribute->kind == Kind::derivedKey;
    if (type_.isGenerated() &&
        !contains(a.createArguments, isDerived ? attribute->source.name : key.name)) {
      error(key.place, child.name + " is not made from its " + quoted(key.name));
    }
  }

  /** The caller gives every constructor argument of a child but the owner. */
  void createArguments(Attribute const& a, Type const& child) {
    if (!child.externalHeader.empty()) {
      return error(a.type.place, child.name + " is extern: the model cannot make one");
    }
    needNoneTwice(a.createArguments);
    for (auto const& argument : a.createArguments) {
      if (contains(child.arguments, argument.name)) continue;
      error(argument.place, child.name + " has no argument " + quoted(argument.name));
    }
    for (auto const& argument : child.arguments) {
      Attribute const* const attribute = child.attribute(argument.name);
      // An argument of this very type is taken to be the owner and need not be listed. `attribute`
      // is null for the `name` of an entity, which must be listed.
      bool const isOwner = attribute && attribute->type.type == &type_;
      if (isOwner || contains(a.createArguments, argument.name)) continue;
      error(a.place, child.name + " also needs its argument " + quoted(argument.name));
    }
  }

  void derived(Attribute const& a) {
    if (a.source.name.empty())
      return error(a.place, quoted(a.name) + " does not say what it is from");
    Attribute const* const source = needAttribute(type_, a.source);
    // The source must be a constructor argument, since the key has to be fixed when the object is
    // made.
    if (source && (!contains(type_.arguments, source->name) || !source->type.type)) {
      error(a.source.place, quoted(source->name) + " is no argument of " + type_.name);
    }
    if (type_.key.name != a.name) {
      error(a.place, "only the key is derived: write 'keyed by " + a.name + "'");
    }
  }

  void alias(Attribute const& a) {
    // This also covers an alias with a source but no ".target", which the parser lets through.
    if (a.target.name.empty())
      return error(a.place, quoted(a.name) + " does not say what it is from");
    Attribute const* const source = needAttribute(type_, a.source);
    if (!source) return;
    // The source must lead to exactly one object, so collections are refused. The target is then
    // looked up in that object's type.
    if (!isOneOf(source->kind, {Kind::child, Kind::reference, Kind::referenceArgument,
                                Kind::followedReference})) {
      return error(a.source.place, quoted(source->name) + " is no single 'child' or 'ref'");
    }
    if (!source->type.type) return;
    Attribute const* const target = needAttribute(*source->type.type, a.target);
    if (!target) return;
    if (!isOneOf(target->kind, {Kind::value, Kind::counter, Kind::count, Kind::computed})) {
      // The types are compared as pointers: equal types are the same object in the model.
      error(a.target.place, quoted(target->name) + " is no single value that can change");
    } else if (a.type.type && target->type.type != a.type.type) {
      error(a.type.place, quoted(target->name) + " has the type " + target->type.name);
    }
  }

  // What several rules need.

  Attribute const* needAttribute(Type const& type, Reference const& reference) {
    Attribute const* const found = type.attribute(reference.name);
    // An incomplete type lost members to syntax errors, so a missing attribute may be one of those
    // and is not reported again. Null is returned all the same, and callers must test for it.
    if (!found && !type.isIncomplete) {
      error(reference.place, type.name + " has no attribute " + quoted(reference.name));
    }
    return found;
  }

  void needValue(TypeReference const& type, std::string const& text, Place place) {
    // Without a resolved type nothing can be said about the value, so it passes.
    if (!type.type || hasValue(*type.type, text)) return;
    error(place, type.name + " has no value " + quoted(text));
  }

  void needNoneTwice(std::vector<Reference> const& arguments) {
    std::set<std::string> names;
    for (auto const& argument : arguments) {
      if (names.insert(argument.name).second) continue;
      error(argument.place, "there are two arguments " + quoted(argument.name));
    }
  }

  void error(Place place, std::string const& message) { errors_.add(file_, place, message); }

  Type const& type_;
  std::string const& file_;
  Errors& errors_;
};

}  // namespace

// Each type gets a `Rules` object of its own, so nothing carries over from one type to the next
// but the collected errors.
void checkRules(Module const& module, Errors& errors) {
  module.forEachType([&](Type const& type) { Rules(type, module.file, errors).run(); });
}

}  // namespace compiler
