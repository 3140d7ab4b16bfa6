/*
 * Turns the attributes of a model's types into pieces of C++ source text: accessors, members,
 * table rows, handlers and constructor arguments. Each kind of attribute has a constant template
 * with `${word}` placeholders, and `AttributeWords` computes one set of words from the owner and
 * the attribute. `codeOf` picks the template, fills its parts with those same words and returns
 * the pieces separately, so that its caller can place them. The functions after it work on whole
 * types and share `parametersOf` with the child creation code, so that constructors, tables and
 * `xIs` methods agree about the argument types.
 */
#include "compiler/AttributeCode.h"

#include <algorithm>

#include "compiler/Names.h"
#include "compiler/Text.h"

namespace compiler {
namespace {

/** The templates for the code of one kind of attribute. */
struct KindTemplate {
  // Printed behind `Mox::AttrKind::` in the table row, so it must name an enumerator there.
  // Several templates may share one: counters use the row kind of a plain value.
  char const* tableKind;
  char const* accessors;
  // An empty text means that nothing is generated for this part. An empty `access` also removes
  // the `.access` field from the row, because `tableRow` leaves out empty values.
  char const* member = "";
  char const* access = "";
  // Decides which handler texts `codeOf` adds. The enumerators have the same names as the text
  // constants `oneHandler` and `keyedHandlers` below, so uses outside the struct must say
  // `KindTemplate::` when they mean the enumerator.
  enum { noHandler, oneHandler, keyedHandlers } handlers = noHandler;
};

// The access texts become template arguments in the attribute's table row. They take the addresses
// of accessors, so the accessors they name must be declared with matching signatures, whether
// generated or written by hand.
constexpr char getterAccess[] = "Mox::accessBy<&${Owner}::${x}>()";
constexpr char valueAccess[] = "Mox::accessBy<&${Owner}::${x}, &${Owner}::${x}Is>()";
// A lambda without captures wraps the constant, since there may be no object at hand when the
// table is built and the text needs nothing from one.
constexpr char constantAccess[] = "Mox::constantAccess([]() -> ${T} { return ${value}; })";
constexpr char derivedAccess[] =
    "Mox::derivedAccess<&${Owner}::${x}, &${Owner}::${x}From, ${from}>()";
// `xDel` is overloaded for a key and for an iterator, so its bare address would be ambiguous.
// `Mox::taking` names the parameter type and thereby selects the overload that takes a key.
constexpr char valueMapAccess[] =
    "Mox::valueMapAccess<&${Owner}::${x}_, &${Owner}::${x}, &${Owner}::${x}Is, "
    "Mox::taking<${PK}>(&${Owner}::${x}Del)>()";
constexpr char childMapAccess[] =
    "Mox::childMapAccess<&${Owner}::${x}_, &${Owner}::${x}, &${Owner}::${x}Is, "
    "Mox::taking<${PK}>(&${Owner}::${x}Del)>()";
constexpr char childAccess[] =
    "Mox::childAccess<&${Owner}::${x}, &${Owner}::${x}Is, &${Owner}::${x}Del>()";
// The parameter types select one overload here too. They come from `parameterTypes`, without the
// parameter names.
constexpr char functionAccess[] =
    "Mox::functionAccess<Mox::taking<${parameterTypes}>(&${Owner}::${x})>()";

// The setter passes the attribute's id along with the member, so the id in the accessor, in the
// handler case and in the table row must be the same number. All three are filled from `a.id`.
constexpr KindTemplate valueTemplate{"value",
                                     R"(  ${T} ${x}() const { return moxGet(${x}_); }
  void ${x}Is(${P} value) { moxSet(${x}_, value, ${id}); }
)",
                                     "  ${T} ${x}_${initial};\n", valueAccess,
                                     KindTemplate::oneHandler};

// The setter is only declared, and its body is written elsewhere. The member text therefore also
// defines `xId`, so that this body can use the id by name instead of repeating a number that may
// change.
constexpr KindTemplate handWrittenValueTemplate{
    "value",
    R"(  ${T} ${x}() const { return moxGet(${x}_); }
  void ${x}Is(${P} value);
)",
    "  static constexpr Mox::AttributeId ${x}Id = ${id};\n  ${T} ${x}_${initial};\n", valueAccess,
    KindTemplate::oneHandler};

// The member holds the value that was given last, only to compare it with the next one. The row
// uses `getterAccess`, so the setter is not reachable through the table.
constexpr KindTemplate computedTemplate{"computed",
                                        R"(  ${T} ${x}() const;
  /** Notifies if the value differs from the one that was given last. The getter ignores it. */
  void ${x}Is(${P} value) { moxSet(${x}_, value, ${id}); }
)",
                                        "  ${T} ${x}_${initial};\n", getterAccess,
                                        KindTemplate::oneHandler};

// Has neither a setter nor a handler, so the owner's own code changes `x_` directly and no
// notification is generated for it.
constexpr KindTemplate silentTemplate{"silent", "  ${T} ${x}() const { return moxGet(${x}_); }\n",
                                      "  ${T} ${x}_${initial};\n", getterAccess};

constexpr KindTemplate referenceTemplate{"reference",
                                         R"(  Mox::Ptr<${T}> ${x}() const { return moxGet(${x}_); }
  void ${x}Is(${P} value) { moxSet(${x}_, value, ${id}); }
)",
                                         "  Mox::Ptr<${T}> ${x}_;\n", valueAccess,
                                         KindTemplate::oneHandler};

// Shared by maps of values and maps of references. `${V}` is what an entry holds and what a lookup
// returns, while `${P}` is how a value is passed in, so the two differ for references.
constexpr char valueMapAccessors[] =
    R"(  ${V} ${x}(${PK} key) const { return moxValue(${x}_, key); }
  void ${x}Is(${PK} key, ${P} value) { moxValueIs(${x}_, key, value, ${id}); }
  /** A step of `${x}Is`. Called alone, it tells no listener and no peer. */
  Mox::Ptr<Mox${X}> new${X}(${PK} key, ${P} value) { return moxNewValue(${x}_, key, value); }
  ${V} ${x}Del(${PK} key) { return moxValueDel(${x}_, key, ${id}); }
  ${V} ${x}Del(${Map}::Iterator& it) { return moxValueDel(${x}_, it, ${id}); }
  void ${x}DelAll() { moxValueDelAll(${x}_, ${id}); }
  void ${x}Notify(${PK} key) { moxEntryNotify(key, ${id}); }
  ${Map} const& ${x}Map() const { return ${x}_; }
  ${Map}& ${x}Map() { return ${x}_; }
)";

constexpr KindTemplate valueMapTemplate{"valueMap", valueMapAccessors, "  ${Map} ${x}_;\n",
                                        valueMapAccess, KindTemplate::keyedHandlers};

constexpr KindTemplate referenceMapTemplate{"referenceMap", valueMapAccessors, "  ${Map} ${x}_;\n",
                                            valueMapAccess, KindTemplate::keyedHandlers};

// Counters have these operations beside those of a value.
constexpr char increment[] = "  ${T} ${x}Inc(${T} n) { return moxAdd(${x}_, n, ${id}); }\n";
// Only `count` and `countMap` get a decrement; a `counter` gets just the increment. It adds `-n`
// through the same call, so both directions notify in the same way.
constexpr char decrement[] = "  ${T} ${x}Dec(${T} n) { return moxAdd(${x}_, -n, ${id}); }\n";
constexpr char keyedIncrement[] =
    "  ${T} ${x}Inc(${PK} key, ${T} n) { return moxValueAdd(${x}_, key, n, ${id}); }\n";
constexpr char keyedDecrement[] =
    "  ${T} ${x}Dec(${PK} key, ${T} n) { return moxValueAdd(${x}_, key, -n, ${id}); }\n";

// `xIs` hands over the key, a lambda that makes the child, and, if there is one, a lambda that
// checks an existing child. The child is made only when the lambda is called, and it goes through
// `newX`. `xDelAll` calls `xDel` for each entry instead of clearing the map, so an override of a
// virtual `xDel` sees every deletion.
constexpr char childMapAccessors[] =
    R"(  Mox::Ptr<${T}> ${x}(${PK} key) const { return moxChild(${x}_, key); }
  ${virtual}Mox::${Ptr}<${T}> ${x}Is(${create}) {
    return moxChildIs(${x}_, ${key}, ${id}, [&] { return new${X}(${arguments}); }${check});
  }
  /** A step of `${x}Is`. Called alone, it tells no listener and no peer. */
  Mox::Ptr<${T}> new${X}(${create}) {
    return moxNewChild(${x}_, Mox::make<${T}>(${construct}), ${id});
  }
  ${virtual}Mox::Ptr<${T}> ${x}Del(${PK} key) { return moxChildDel(${x}_, key, ${id}); }
  ${virtual}Mox::Ptr<${T}> ${x}Del(${Map}::Iterator& it) { return moxChildDel(${x}_, it, ${id}); }
  void ${x}DelAll() {
    moxChildDelAll(${x}_, [this](auto& it) { ${x}Del(it); });
  }
  ${virtual}void ${x}Notify(${PK} key) { moxEntryNotify(key, ${id}); }
  ${Map} const& ${x}Map() const { return ${x}_; }
  ${Map}& ${x}Map() { return ${x}_; }
)";

constexpr KindTemplate childMapTemplate{"childMap", childMapAccessors, "  ${Map} ${x}_;\n",
                                        childMapAccess, KindTemplate::keyedHandlers};

// A single child has no key, so `isSame` compares the old child's arguments with the new ones. For
// the create arguments `name` and `size` the lambda returns `old.name() == name && old.size() ==
// size`; without arguments it returns true and its parameter stays unnamed.
constexpr KindTemplate childTemplate{"child",
                                     R"(  Mox::Ptr<${T}> ${x}() const { return moxGet(${x}_); }
  Mox::ValidPtr<${T}> ${x}Is(${create}) {
    return moxChildIs(${x}_, ${id}, [&](${T}&${old}) { return ${isSame}; },
                      [&] { return new${X}(${arguments}); });
  }
  /** A step of `${x}Is`. Called alone, it tells no listener and no peer. */
  Mox::Ptr<${T}> new${X}(${create}) {
    return moxNewChild(${x}_, Mox::make<${T}>(${construct}), ${id});
  }
  Mox::Ptr<${T}> ${x}Del() { return moxChildDel(${x}_, ${id}); }
)",
                                     "  Mox::Ptr<${T}> ${x}_;\n", childAccess,
                                     KindTemplate::oneHandler};

// The member is const, so it can only be set in the constructor's initializer list, which
// `memberInitializers` writes.
constexpr KindTemplate argumentTemplate{"argument",
                                        "  ${T} ${x}() const { return moxGet(${x}_); }\n",
                                        "  ${T} const ${x}_;\n", getterAccess};

constexpr KindTemplate referenceArgumentTemplate{
    "referenceArgument", "  Mox::Ptr<${T}> ${x}() const { return moxGet(${x}_); }\n",
    "  Mox::Ptr<${T}> const ${x}_;\n", getterAccess};

// There is no member, because the getter reads the key from `fwkKey()`. `xFrom` is static, since
// `keyOf` calls it before the child exists.
constexpr KindTemplate derivedKeyTemplate{"derivedKey",
                                          R"(  ${T} ${x}() const { return moxGet(fwkKey()); }
  /** The key of an object that is made from this argument. */
  static ${T} ${x}From(${from} ${source});
)",
                                          "", derivedAccess};

constexpr KindTemplate constantTemplate{
    "constant", "  ${T} ${x}() const { return moxGet<${T}>(${value}); }\n", "", constantAccess};

constexpr KindTemplate readOnlyTemplate{"readOnly", "  ${T} ${x}() const;\n", "", getterAccess};

// Generates no accessors. Its row reaches the target's getter and setter through the object that
// the source attribute refers to.
constexpr KindTemplate aliasTemplate{
    "alias", "", "",
    "Mox::accessThrough<&${Owner}::${source}, &${Target}::${target}, &${Target}::${target}Is>()"};

constexpr KindTemplate functionTemplate{
    "function", "  ${virtual}${T} ${x}(${parameters})${const};\n", "", functionAccess};

// Values have no counters, and are changed as a whole.

constexpr KindTemplate fieldTemplate{"argument", "  ${T} ${x}() const { return ${x}_; }\n",
                                     "  ${T} ${x}_${initial};\n",
                                     "Mox::fieldAccess<&${Owner}::${x}_>()"};

// `constexpr` is dropped for class types, as decided by `isClass`, and kept for numbers and
// enumerations.
constexpr KindTemplate valueConstantTemplate{
    "constant", "  ${constexpr}${T} ${x}() const { return ${value}; }\n", "", constantAccess};

// In classes that are written by hand only the access is generated.

constexpr KindTemplate accessorValueTemplate{"value", "", "", valueAccess};
constexpr KindTemplate accessorReferenceTemplate{"reference", "", "", valueAccess};
constexpr KindTemplate partTemplate{"part", "", "", valueAccess};
constexpr KindTemplate textArgumentTemplate{"textArgument", "", "", getterAccess};
constexpr KindTemplate followedReferenceTemplate{"followedReference", "", "", getterAccess};
constexpr KindTemplate followedPointerTemplate{"followedPointer", "", "", getterAccess};
constexpr KindTemplate pointerArgumentTemplate{"pointerArgument", "", "", getterAccess};
// These kinds have a row in the table without an `.access` field, and no accessors or members.
constexpr KindTemplate ownerTemplate{"owner", ""};
constexpr KindTemplate activityTemplate{"activity", ""};
constexpr KindTemplate frameworkFunctionTemplate{"frameworkFunction", ""};

// The checks before the lookup are ordered from the most special case to the plain one: the first
// that fits wins. The result refers to a constant of static storage, so callers may keep the
// reference.
KindTemplate const& templateOf(Type const& owner, Attribute const& a) {
  // `Kind::handler` is absent on purpose of the flow: `codeOf` returns before it asks for a
  // template. A kind that is missing here makes `at` throw, so a new kind needs an entry.
  static std::map<Kind, KindTemplate const*> const templates = {
      {Kind::value, &valueTemplate},
      {Kind::counter, &valueTemplate},
      {Kind::count, &valueTemplate},
      {Kind::computed, &computedTemplate},
      {Kind::silent, &silentTemplate},
      {Kind::reference, &referenceTemplate},
      {Kind::valueMap, &valueMapTemplate},
      {Kind::countMap, &valueMapTemplate},
      {Kind::referenceMap, &referenceMapTemplate},
      {Kind::childMap, &childMapTemplate},
      {Kind::child, &childTemplate},
      {Kind::argument, &argumentTemplate},
      {Kind::referenceArgument, &referenceArgumentTemplate},
      {Kind::followedReference, &followedReferenceTemplate},
      {Kind::pointerArgument, &pointerArgumentTemplate},
      {Kind::followedPointer, &followedPointerTemplate},
      {Kind::owner, &ownerTemplate},
      {Kind::derivedKey, &derivedKeyTemplate},
      {Kind::constant, &constantTemplate},
      {Kind::readOnly, &readOnlyTemplate},
      {Kind::alias, &aliasTemplate},
      {Kind::textArgument, &textArgumentTemplate},
      {Kind::part, &partTemplate},
      {Kind::activity, &activityTemplate},
      {Kind::function, &functionTemplate},
      {Kind::frameworkFunction, &frameworkFunctionTemplate},
  };
  // A class with its own header already declares its values and references, so these get templates
  // with access only. This comes before the `isHandWritten` check, which would otherwise add a
  // setter declaration and a member. Other kinds continue below.
  if (!owner.classHeader.empty()) {
    if (a.kind == Kind::value || a.kind == Kind::counter) return accessorValueTemplate;
    if (a.kind == Kind::reference) return accessorReferenceTemplate;
  }
  if (a.isHandWritten) return handWrittenValueTemplate;
  if (owner.kind == TypeKind::value && a.kind == Kind::argument) return fieldTemplate;
  if (owner.kind == TypeKind::value && a.kind == Kind::constant) return valueConstantTemplate;
  return *templates.at(a.kind);
}

// Declares the map type and its entry type together. The accessors use both, `${X}Map` for the
// member and `Mox${X}` for what `newX` returns, so this text must come before them in the class.
constexpr char valueEntry[] = R"(  using ${X}Map = Mox::${ordered}ValueMap<${K}, ${V}>;
  using Mox${X} = Mox::${ordered}ValueEntry<${K}, ${V}>;
)";
constexpr char childEntry[] = "  using ${X}Map = Mox::ChildMap<${K}, ${T}>;\n";
// Used when the child's type declares no key of its own. The entry then wraps the child and reads
// the key through the member named by `elementKey`.
constexpr char wrapperEntry[] = R"(  using Mox${X} = Mox::WrapperEntry<${T}, &${T}::${elementKey}>;
  using ${X}Map = Mox::HashMap<Mox${X}, ${K}, ${T}>;
)";

// The text starts a line comment in the generated code, so it may only stand at the end of a line.
// Anything put after it on that line would be lost.
constexpr char neverCalled[] = "  // The library never calls this.";
constexpr char oneHandler[] = "  virtual void on${H}() {}${handlerNote}\n";
// All three overloads are virtual with empty bodies, so a host overrides just what it needs. The
// two without a key carry the note that the library never calls them.
constexpr char keyedHandlers[] = R"(  virtual void on${H}(${PK}) {}${handlerNote}
  virtual void on${H}moxImmediate() {}${neverCalled}
  virtual void on${H}() {}${neverCalled}
)";
constexpr char oneCase[] = "    case ${id}: return on${H}();\n";
// The key arrives without its type, and the id alone tells what it is. The cast is valid only if
// the notifier passed a key of exactly type `K` with this id.
constexpr char keyedCase[] = "    case ${id}: return on${H}(*static_cast<${K} const*>(key));\n";
constexpr char pendingKey[] = "  Mox::PendingKey<${K}> ${x}Pending;\n";
constexpr char virtualNotification[] =
    "    if (id == ${id}) return ${x}Notify(*static_cast<${K} const*>(key));\n";
constexpr char idDefinition[] = "constinit Mox::AttributeId const ${Owner}::${x}Id = ${id};\n";
constexpr char teardown[] = "    del(${x}_, ${id});\n";

// Gives the types without names, in the order of the parameters. Each parameter needs a resolved
// type, because the pointer is followed without a test. A pointer parameter is spelled as the
// plain type with `*` instead of the usual parameter form.
std::vector<std::string> parameterTypes(std::vector<Parameter> const& parameters,
                                        std::string const& from) {
  std::vector<std::string> list;
  for (auto const& parameter : parameters) {
    Type const& type = *parameter.type.type;
    list.push_back(parameter.isPointer ? cppType(type, from) + "*" : cppParameter(type, from));
  }
  return list;
}

/** The words of an attribute that fill its templates. */
class AttributeWords {
 public:
  // The words that suit every kind are set first, and those that depend on the kind are added or
  // replaced afterwards. `from_` must be ready before this, which the order of the members
  // ensures.
  AttributeWords(Type const& owner, Attribute const& a)
      : owner_(owner), a_(a), from_(namespaceOf(owner)) {
    words_ = {
        {"Owner", cppType(owner, from_)},
        {"x", a.name},
        {"X", upperFirst(a.name)},
        {"H", upperFirst(a.heardAs.empty() ? a.name : a.heardAs)},
        {"neverCalled", neverCalled},
        {"handlerNote", a.kind == Kind::handler ? neverCalled : ""},
        {"id", std::to_string(a.id)},
        {"virtual", a.isVirtual ? "virtual " : ""},
        {"const", a.isConst ? " const" : ""},
        // A virtual `xIs` returns a plain `Ptr`, because that is what a host's override writes.
        {"Ptr", a.isVirtual ? "Ptr" : "ValidPtr"},
        {"ordered", a.isOrdered ? "Ordered" : ""},
        {"elementKey", a.elementKey.name},
        {"T", a.type.type ? cppType(*a.type.type, from_) : "void"},
        {"P", a.type.type ? cppParameter(*a.type.type, from_) : ""},
        {"initial", a.initial.empty() ? defaultInitial() : " = " + literal()},
        {"value", a.initial.empty() ? "" : literal()},
        {"constexpr", a.type.type && isClass(*a.type.type) ? "" : "constexpr "},
    };
    // Depends on `T`, so it is computed once the table of words exists. For a reference map with
    // the class `Port` as `T`, `V` becomes `Mox::Ptr<Port>`, while other kinds keep `T` itself.
    words_["V"] = a.kind == Kind::referenceMap ? "Mox::Ptr<" + words_["T"] + ">" : words_["T"];
    // `K`, `PK` and `Map` exist only for attributes with a key type, so only templates of keyed
    // kinds may use them.
    if (a.keyType.type) {
      words_["K"] = cppType(*a.keyType.type, from_);
      words_["PK"] = cppParameter(*a.keyType.type, from_);
      words_["Map"] = upperFirst(a.name) + "Map";
    }
    if (a.kind == Kind::function) signature();
    if (a.kind == Kind::derivedKey) source();
    if (a.kind == Kind::alias) alias();
    if (a.ownsObjects()) creation();
  }

  Words const& words() const { return words_; }

 private:
  /** Numbers start at 0; classes know their own default. */
  std::string defaultInitial() const {
    // An attribute without a type gets no initializer. An enumeration gets `{}`, since a bare 0
    // does not convert to it, and a `bool` gets `= false`, so that a member reads `bool x_ =
    // false;`.
    if (!a_.type.type) return "";
    Type const& type = *a_.type.type;
    if (type.kind == TypeKind::enumeration) return "{}";
    return isClass(type) ? "" : type.name == "bool" ? " = false" : " = 0";
  }

  // Among the builtin types only `String8` and `Name` count as classes. Of the others, everything
  // but an enumeration does.
  static bool isClass(Type const& type) {
    if (type.kind == TypeKind::builtin) return type.name == "String8" || type.name == "Name";
    return type.kind != TypeKind::enumeration;
  }

  // Needs both a type and a non-empty initial value, so callers test `initial` first.
  std::string literal() const { return cppLiteral(*a_.type.type, a_.initial, from_); }

  void signature() {
    std::vector<std::string> list;
    for (auto const& parameter : a_.parameters) {
      list.push_back(cppParameter(*parameter.type.type, from_) + " " + parameter.name);
    }
    // Functions return counted objects as a `Mox::Ptr`. `T` is replaced here, after the common
    // words, because the accessors and the row both have to see the final return type.
    if (a_.type.type && a_.type.type->isCounted()) words_["T"] = "Mox::Ptr<" + words_["T"] + ">";
    words_["parameters"] = join(list, ", ");
    words_["parameterTypes"] = join(parameterTypes(a_.parameters, from_), ", ");
  }

  // The attribute named as source must exist in the owner, as the result of the lookup is
  // dereferenced without a test. The same holds in `alias`.
  void source() {
    Attribute const& source = *owner_.attribute(a_.source.name);
    words_["source"] = source.name;
    words_["from"] = cppParameter(*source.type.type, from_);
  }

  void alias() {
    Attribute const& source = *owner_.attribute(a_.source.name);
    words_["source"] = source.name;
    words_["Target"] = cppType(*source.type.type, from_);
    words_["target"] = a_.target.name;
  }

  /** The words that say how a child is made, found again, and told from another one. */
  void creation() {
    Type const& child = *a_.type.type;
    std::vector<std::string> arguments, construct, same;
    std::string checks;
    for (auto const& argument : a_.createArguments) {
      arguments.push_back(argument.name);
      same.push_back("old." + argument.name + "() == " + argument.name);
      Attribute const* const attribute = child.attribute(argument.name);
      // Arguments of counted types get a check against the existing child. Arguments without an
      // attribute in the child, or of other types, get none.
      if (attribute && attribute->type.type->isCounted()) {
        checks += fill(checkArgument, {{"a", argument.name}});
      }
    }
    // Follows the child's own argument list, as its constructor expects that order. An argument
    // that the caller of `xIs` does not give is filled with the owner. With the child arguments
    // `parent, name` and only `name` given, `construct` is `this, name`, or starts with the
    // conditional if `parent` is counted.
    for (auto const& argument : child.arguments) {
      bool const isGiven = std::ranges::find(arguments, argument.name) != arguments.end();
      construct.push_back(isGiven ? argument.name : ownerFor(child, argument));
    }
    words_["create"] = parameterList(child, a_.createArguments, from_);
    words_["arguments"] = join(arguments, ", ");
    words_["construct"] = join(construct, ", ");
    words_["isSame"] = same.empty() ? "true" : join(same, " && ");
    // The leading space separates the name from `&` in `(T& old)`. Without arguments the parameter
    // has no name, because the body would not use it.
    words_["old"] = same.empty() ? "" : " old";
    words_["key"] = keyOf(child);
    // With no checks the word is empty, so the call ends after the creating lambda. Otherwise the
    // text brings its own leading comma.
    words_["check"] = checks.empty() ? "" : fill(check, {{"checks", checks}});
  }

  /** The owner as an argument of a new child. A child that would count an owner which is being
   *  destroyed gets null, because it may outlive that owner. */
  static std::string ownerFor(Type const& child, Reference const& argument) {
    Attribute const* const attribute = child.attribute(argument.name);
    bool const isCounted = attribute && attribute->kind == Kind::referenceArgument;
    return isCounted ? "isBeingDestroyed() ? nullptr : this" : "this";
  }

  /** The key of the child that is to be made: one of its arguments, or what follows from one. */
  std::string keyOf(Type const& child) const {
    Attribute const* const key = child.attribute(a_.elementKey.name);
    // A derived key is computed from the argument by a static function. With a key `id` derived
    // from `name` in `Port`, the result is `Port::idFrom(name)`; an ordinary key gives just its
    // argument's name.
    if (!key || key->kind != Kind::derivedKey) return a_.elementKey.name;
    return cppType(child, from_) + "::" + key->name + "From(" + key->source.name + ")";
  }

  // The lambda is generic, because the class of an argument may be defined further down.
  static constexpr char check[] = R"(,
                      [&](auto& old) {
${checks}                      })";
  static constexpr char checkArgument[] =
      R"(                        Mox::needSameArgument(old, "${a}", ${a}, old.${a}());
)";

  Type const& owner_;
  Attribute const& a_;
  std::string const from_;
  Words words_;
};

// Gives an empty text if no trait applies, and the row then has no `.traits` field.
std::string traits(Attribute const& a) {
  std::vector<std::string> names;
  if (a.isLogged) names.push_back("Mox::isLogged");
  if (a.isVirtual) names.push_back("Mox::isVirtual");
  if (a.isOrdered) names.push_back("Mox::isOrdered");
  if (a.isDefaultCollection) names.push_back("Mox::isDefaultCollection");
  return join(names, " | ");
}

/** The attribute's row in the table of its type. */
std::string tableRow(Type const& owner, Attribute const& a, KindTemplate const& kind,
                     Words const& words) {
  std::string const from = namespaceOf(owner);
  // The fields are designated initializers, which C++ accepts only in the order of the members'
  // declaration. A new field must be added at its place in that order, not simply at the end.
  std::vector<std::string> fields{".id = " + std::to_string(a.id), ".name = \"" + a.name + "\"",
                                  std::string(".kind = Mox::AttrKind::") + kind.tableKind};
  auto const add = [&](char const* field, std::string const& value) {
    if (!value.empty()) fields.push_back(std::string(field) + " = " + value);
  };
  add(".traits", traits(a));
  // This field is written even when there is no type, as for a function that returns nothing; the
  // descriptor of `void*` then stands in for it.
  add(".valueType",
      a.type.type ? cppDescriptor(*a.type.type, from) : "Mox::Builtin<void*>::_fwkType");
  add(".keyType", a.keyType.type ? cppDescriptor(*a.keyType.type, from) : "");
  add(".elementKey", a.elementKey.name.empty() ? "" : "\"" + a.elementKey.name + "\"");
  add(".indexName", a.indexedAs.empty() ? "" : "\"" + a.indexedAs + "\"");
  // Creating arguments and function parameters fill the same field. An attribute must not have
  // both, because a designator may appear only once.
  if (a.type.type && !a.createArguments.empty()) {
    add(".arguments", argumentTable(parametersOf(*a.type.type, a.createArguments), from));
  }
  if (!a.parameters.empty()) add(".arguments", argumentTable(a.parameters, from));
  // The row stores the initial value as text. An initial of 5 becomes `"5"`, while one that
  // already starts with a quote is used as it is. An empty one stays empty and is left out.
  bool const isQuoted = a.initial.empty() || a.initial[0] == '"';
  add(".initial", isQuoted ? a.initial : "\"" + a.initial + "\"");
  add(".access", fill(kind.access, words));
  return "    {" + join(fields, ",\n     ") + "},\n";
}

}  // namespace

AttributeCode codeOf(Type const& owner, Attribute const& a) {
  // The words must be copied here. `words()` returns a reference into the temporary
  // `AttributeWords`, which is gone at the end of this statement.
  Words const words = AttributeWords(owner, a).words();
  AttributeCode code;
  // A handler consists of its virtual functions only. It has no table row, and `attributeFields`
  // skips it for the same reason when it counts rows.
  if (a.kind == Kind::handler) {
    code.handlers = fill(a.keyType.type ? keyedHandlers : oneHandler, words);
    return code;
  }
  KindTemplate const& kind = templateOf(owner, a);
  code.accessors = documentation(a.comment, "  ") + fill(kind.accessors, words);
  if (a.kind == Kind::counter || a.kind == Kind::count) code.accessors += fill(increment, words);
  if (a.kind == Kind::count) code.accessors += fill(decrement, words);
  if (a.kind == Kind::countMap) {
    code.accessors += fill(keyedIncrement, words) + fill(keyedDecrement, words);
  }
  code.member = fill(kind.member, words);
  code.tableRow = tableRow(owner, a, kind, words);
  if (a.keyType.type) {
    bool const isChildMap = a.kind == Kind::childMap;
    // Children whose type has a key can be entries of the map themselves. Others need a wrapper
    // entry, and values always have an entry of their own.
    bool const isLinked = isChildMap && !a.type.type->key.name.empty();
    code.entry = fill(!isChildMap ? valueEntry : isLinked ? childEntry : wrapperEntry, words);
  }
  if (a.ownsObjects()) code.teardown = fill(teardown, words);
  // Keyed attributes of a class with its own header get their `xId` defined outside the class. The
  // definition needs a matching declaration there.
  if (a.keyType.type && !owner.classHeader.empty()) code.idDefinition = fill(idDefinition, words);
  // Only the `xNotify` of a child map can be virtual. The extra line sends a notification for this
  // id through that function, so that an override is called.
  if (a.kind == Kind::childMap && a.isVirtual && !owner.isSilent) {
    code.virtualNotification = fill(virtualNotification, words);
  }
  if (kind.handlers == KindTemplate::oneHandler) {
    code.handlers = fill(oneHandler, words);
    code.handlerCase = fill(oneCase, words);
  }
  if (kind.handlers == KindTemplate::keyedHandlers) {
    code.handlers = fill(keyedHandlers, words);
    code.handlerCase = fill(keyedCase, words);
    code.pendingKey = fill(pendingKey, words);
  }
  return code;
}

// Looks up each argument's type in the attribute of the same name and keeps the order and number
// of the arguments. An argument without such an attribute is taken to be a `Name`. The last value
// is true if a derived key is computed from the argument.
std::vector<Parameter> parametersOf(Type const& type, std::vector<Reference> const& arguments) {
  // Static, because the returned parameters keep a pointer to it after the function has returned.
  static auto const name = [] {
    Type builtin;
    builtin.kind = TypeKind::builtin;
    builtin.name = "Name";
    return builtin;
  }();
  std::vector<Parameter> parameters;
  for (auto const& argument : arguments) {
    Attribute const* const attribute = type.attribute(argument.name);
    bool const isPointer = attribute && (attribute->kind == Kind::pointerArgument ||
                                         attribute->kind == Kind::followedPointer);
    bool const givesKey = std::ranges::any_of(type.attributes, [&](Attribute const& a) {
      return a.kind == Kind::derivedKey && a.source.name == argument.name;
    });
    parameters.push_back(
        {argument.name, {{}, attribute ? attribute->type.type : &name}, isPointer, givesKey});
  }
  return parameters;
}

std::string parameterList(Type const& type, std::vector<Reference> const& arguments,
                          std::string const& from) {
  std::vector<std::string> list = parameterTypes(parametersOf(type, arguments), from);
  // Pairs types and names by position, which works because `parametersOf` gives exactly one
  // parameter for each argument.
  for (size_t i = 0; i < list.size(); ++i) list[i] += " " + arguments[i].name;
  return join(list, ", ");
}

// Handles one argument at a time so that a default can follow its own parameter, as in `int size =
// 4`. C++ needs defaults at the end of the list, so arguments with an initial value must come last
// in the model.
std::string declaredParameters(Type const& type) {
  std::string const from = namespaceOf(type);
  std::vector<std::string> list;
  for (auto const& argument : type.arguments) {
    list.push_back(parameterList(type, {argument}, from));
    if (argument.initial.empty()) continue;
    Type const& argumentType = *parametersOf(type, {argument})[0].type.type;
    list.back() += " = " + cppLiteral(argumentType, argument.initial, from);
  }
  return join(list, ", ");
}

// Goes through the attributes and not the arguments, so the list has the order of the attributes.
// An argument without an attribute has no member to initialize and is skipped.
std::vector<std::string> memberInitializers(Type const& type) {
  std::vector<std::string> list;
  for (auto const& a : type.attributes) {
    if (contains(type.arguments, a.name)) list.push_back(a.name + "_(" + a.name + ")");
  }
  return list;
}

// Each argument becomes a row such as `{"name", registered type name, descriptor}`, with `true`
// added if it is required. An empty list gives `{}`.
std::string argumentTable(std::vector<Parameter> const& parameters, std::string const& from) {
  std::vector<std::string> list;
  for (auto const& parameter : parameters) {
    Type const& type = *parameter.type.type;
    list.push_back("{\"" + parameter.name + "\", \"" + registeredName(type) + "\", " +
                   cppDescriptor(type, from) + (parameter.isRequired ? ", true}" : "}"));
  }
  return "{" + join(list, ", ") + "}";
}

std::string constructorFields(Type const& type) {
  std::string const from = namespaceOf(type);
  std::vector<Parameter> const parameters = parametersOf(type, type.arguments);
  std::string fields;
  if (!parameters.empty()) fields = "    .arguments = " + argumentTable(parameters, from) + ",\n";
  // An object that is written by hand may need more than the model tells.
  if (type.isCounted() && !type.classHeader.empty()) return fields;
  std::vector<std::string> types = parameterTypes(parameters, from);
  // `constructorOf` takes the type to be made first, and then the types of its constructor's
  // parameters.
  types.insert(types.begin(), localName(type));
  return fields + "    .construct = Mox::constructorOf<" + join(types, ", ") + ">,\n";
}

// The id of a row is found by adding its position to `idOfFirstRow`. Rows with the ids 0, 0, 12
// and 13 give 12 - 2 = 10, and 13 - 3 = 10 again. This works only if the numbered ids rise by one
// from row to row; the last one decides the result, and without any it is 0.
std::string attributeFields(Type const& type) {
  uint32_t rows = 0;
  uint32_t idOfFirstRow = 0;
  for (auto const& a : type.attributes) {
    if (a.kind == Kind::handler) continue;
    if (a.id != 0) idOfFirstRow = a.id - rows;
    ++rows;
  }
  if (rows == 0) return {};
  return "    .attributes = moxAttributes,\n    .idOfFirstRow = " + std::to_string(idOfFirstRow) +
         ",\n";
}

}  // namespace compiler
