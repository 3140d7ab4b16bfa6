// Entities and other reference-counted types, with their listener classes and factories.

#include "compiler/AttributeCode.h"
#include "compiler/Names.h"
#include "compiler/Text.h"
#include "compiler/TypeCode.h"

namespace compiler {
namespace {

// The slots that stand at the start of a line have no line end of their own here. Each piece
// brings its own, so that an empty one leaves no gap.
constexpr char definition[] = R"(${comment}class ${X} : public ${bases} {
 public:
${listenerNames}${nested}${entries}  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }

  explicit ${X}(${declaredParameters});
  ~${X}() override;
  Mox::MoxType* fwkType() const override { return _fwkType(); }
${replicated}${key}${accessors}
 private:
  static Mox::AttrTable moxAttributes[];

${keyText}${childNotify}${members}};

)";

constexpr char listenerNames[] = "  class NotifieeConst;\n";
constexpr char entityListenerNames[] = "  class NotifieeConst;\n  class Notifiee;\n";
constexpr char replicated[] = "  bool moxHasAttrLogInterface() const override { return true; }\n";
constexpr char keyText[] =
    R"(  std::optional<Mox::String8> moxKeyText() const override { return Mox::keyText(${key}); }
)";

// The lines for virtual notifications run first, and the base then gets the same id and key, so an
// override adds to the base's work and does not replace it.
constexpr char childNotify[] =
    R"(  void moxChildNotify(Mox::AttributeId id, void const* key) override {
${virtualNotifications}    Attributes::moxChildNotify(id, key);
  }
)";

constexpr char listener[] = R"(/** Hears of the changes of a `${X}`.
 *  A notifier of another type is taken for none.${inheritedNote} */
class ${Q}::NotifieeConst : public Mox::ListenerOf<${Q}, ${ListenerBase}> {
 public:
  ~NotifieeConst() override;
  void handleChange(Mox::AttributeId id, void const* key) override;

${handlers}${pendingKeys}};
)";
constexpr char inheritedNote[] =
    "\n *  The library never calls the inherited `onVersion` and `onParent`.";
constexpr char entityListener[] = "class ${Q}::Notifiee : public ${Q}::NotifieeConst {};\n";

constexpr char factory[] = "Mox::Ptr<${Q}> ${factory}(${parameters});\n";

// With constinit the C++ compiler refuses a table that needs code to run at start-up, so each row
// has to be a constant expression.
constexpr char attributeTable[] = R"(${ids}constinit Mox::AttrTable ${Q}::moxAttributes[] = {
${rows}};
)";
constexpr char tables[] = R"(constinit Mox::TypeTable ${Q}::moxTable{
${head}${tableFields}};

)";

// The slot is parameters and not declaredParameters, because C++ does not let a definition repeat
// the default values that the class has already declared.
constexpr char constructor[] = R"(${Q}::${X}(${parameters}) : ${initializers} {}

)";

// A destructor drops the listeners first, because an object that an attribute refers to may find
// its way back to this one through them.
constexpr char plainDestructor[] = "${Q}::~${X}() { moxNotifieesDelAll(); }\n\n";
// The teardown lines run in the destructor's body, while the members that they use still exist.
constexpr char parentDestructor[] = R"(${Q}::~${X}() {
  moxTeardown([this](auto del) {
${teardown}  });
}

)";

// Each case has to return by itself, or it would run on into the next one. Ids without a case go
// to ListenerOf.
constexpr char listenerSource[] = R"(${Q}::NotifieeConst::~NotifieeConst() = default;

void ${Q}::NotifieeConst::handleChange(Mox::AttributeId id, void const* key) {
  switch (id) {
${cases}    default: return ListenerOf::handleChange(id, key);
  }
}

)";

constexpr char factorySource[] = R"(Mox::Ptr<${Q}> ${factory}(${parameters}) {
  return Mox::make<${Q}>(${arguments});
}

)";

// The constructor gathers every piece of text in words_, and code() only fills the templates from
// it. It keeps a reference to the type, which has to outlive it.
class ClassCode {
 public:
  ClassCode(Module const& module, Type const& type)
      : type_(type), from_(namespaceOf(type)), nested_(nestedCode(module, type)) {
    for (auto const& attribute : type.attributes) {
      if (attribute.nested) {
        // A nested type adds only its row here, because its code has already been made by
        // nestedCode(). Rows keep the order of declaration for both sorts.
        words_["rows"] += nestedRow(module, *attribute.nested);
      } else {
        add(codeOf(type, attribute));
      }
    }
    // merge() keeps an entry that is already there, so a name that add() or the initial words_
    // uses must not be used again in this list: its value would be dropped silently.
    words_.merge(Words{
        {"nested", nested_.definition},
        {"comment", documentation(type.comment, "")},
        {"X", type.name},
        {"Q", localName(type)},
        {"bases", frameworkBase() + (isKeyed() ? ", public Mox::HashMapLink" : "")},
        {"parameters", parameterList(type, type.arguments, from_)},
        {"declaredParameters", declaredParameters(type)},
        {"initializers", initializers()},
        {"ListenerBase",
         isEntity() ? "Mox::Entity::NotifieeConst" : "Mox::PtrInterface::NotifieeConst"},
        {"inheritedNote", isEntity() ? inheritedNote : ""},
        {"listenerNames", type.isSilent ? ""
                          : isEntity()  ? entityListenerNames
                                        : listenerNames},
        {"replicated", type.isReplicated ? replicated : ""},
        {"key", isKeyed() ? key() : ""},
        {"keyText", isEntity() && !ownKey().empty() ? fill(keyText, {{"key", ownKey()}}) : ""},
        {"head", tableHead(module, type)},
        {"tableFields", tableFields()},
        {"factory", factoryName()},
        {"arguments", argumentNames()},
    });
    // This has to follow the loop, which collects the lines. Without any, the override is left out
    // and the base's own function serves.
    words_["childNotify"] = words_["virtualNotifications"].empty() ? "" : fill(childNotify, words_);
    // The access label is added once and only if there are keys, so a listener without postponed
    // changes has no empty section.
    if (!words_["pendingKeys"].empty())
      words_["pendingKeys"] = "\n protected:\n" + words_["pendingKeys"];
  }

  TypeCode code() const {
    // The copy brings the tables, functions and sources of the nested types, to which those of
    // this class are appended. Only the definition is replaced, because the nested ones already
    // stand inside it through the slot nested.
    TypeCode code = nested_;
    code.definition = fill(definition, words_);
    // C++ has no array without elements, so a type without rows gets no definition of
    // moxAttributes. The declaration in the class may stay alone as long as nothing uses it.
    if (!words_.at("rows").empty()) code.tables += fill(attributeTable, words_);
    code.tables += fill(tables, words_);
    code.source += fill(constructor, words_) +
                   fill(words_.at("teardown").empty() ? plainDestructor : parentDestructor, words_);
    code.table = localName(type_) + "::moxTable";
    // The same flag leaves out the listener's declaration in the class and its field in the table.
    // The three places have to agree, or a class would be defined that was never declared.
    if (!type_.isSilent) {
      code.functions +=
          fill(listener, words_) + (isEntity() ? fill(entityListener, words_) : "") + "\n";
      code.source += fill(listenerSource, words_);
    }
    if (type_.hasFactory) {
      code.functions += fill(factory, words_) + "\n";
      code.source += fill(factorySource, words_);
    }
    return code;
  }

 private:
  bool isEntity() const { return type_.kind == TypeKind::entity; }
  std::string factoryName() const { return lowerFirst(type_.name) + "Factory"; }
  bool isKeyed() const { return !type_.key.name.empty(); }

  // Accessors get a blank line in front of each non-empty piece. The other pieces are joined as
  // they are.
  void add(AttributeCode const& code) {
    words_["accessors"] += (code.accessors.empty() ? "" : "\n") + code.accessors;
    words_["entries"] += code.entry;
    words_["members"] += code.member;
    words_["handlers"] += code.handlers;
    words_["cases"] += code.handlerCase;
    words_["pendingKeys"] += code.pendingKey;
    words_["teardown"] += code.teardown;
    words_["virtualNotifications"] += code.virtualNotification;
    words_["rows"] += code.tableRow;
    words_["ids"] += code.idDefinition;
  }

  // A silent object gives Mox::SilentObject, and an entity with listeners gives
  // Mox::NotifyingEntity.
  std::string frameworkBase() const {
    return std::string("Mox::") + (type_.isSilent ? "Silent" : "Notifying") +
           (isEntity() ? "Entity" : "Object");
  }

  bool hasNameArgument() const {
    return isEntity() && !type_.arguments.empty() && type_.arguments[0].name == "name";
  }

  std::string argumentNames() const {
    std::vector<std::string> names;
    for (auto const& argument : type_.arguments) names.push_back(argument.name);
    return join(names, ", ");
  }

  std::string initializers() const {
    std::vector<std::string> list;
    // The base comes before the members, as C++ initialises them. An entity hands its name to the
    // base, or an empty one if its first argument is not the name.
    if (isEntity()) list.push_back(hasNameArgument() ? "Attributes(name)" : "Attributes(\"\")");
    for (auto const& member : memberInitializers(type_)) list.push_back(member);
    // The template writes a colon in front of this text, so it must not be empty. An object
    // without members therefore names its base.
    return list.empty() ? "Attributes()" : join(list, ", ");
  }

  /** The expression that tells an object from its siblings: its key, or else its one argument. */
  std::string ownKey() const {
    if (isKeyed()) return "fwkKey()";
    // An entity Vlan(vlan) with a u16 vlan gives vlan_. With several arguments no single one is
    // enough, and a lone argument of another kind, such as a reference, gives no key text either.
    if (type_.arguments.size() != 1) return "";
    Attribute const* const argument = type_.attribute(type_.arguments[0].name);
    return argument && argument->kind == Kind::argument ? argument->name + "_" : "";
  }

  std::string key() const {
    if (type_.key.name == "name") return "  Mox::Name fwkKey() const { return name(); }\n";
    // This relies on the checks: a key that the type lacks has been reported, and such a module
    // must not get this far.
    Attribute const& attribute = *type_.attribute(type_.key.name);
    std::string const keyType = cppType(*attribute.type.type, from_);
    // A derived key is computed at each call and so returned by value. With k derived from x,
    // fwkKey() returns kFrom(x_), and a reference to that result would dangle. Other keys are
    // members and can be returned by reference.
    if (attribute.kind == Kind::derivedKey) {
      return "  " + keyType + " fwkKey() const { return " + attribute.name + "From(" +
             attribute.source.name + "_); }\n";
    }
    return "  " + keyType + " const& fwkKey() const { return " + attribute.name + "_; }\n";
  }

  std::string tableFields() const {
    // Designated initialisers have to follow the order in which the table's struct declares its
    // fields, so these calls cannot be moved around freely.
    std::string fields;
    auto const add = [&](char const* field, std::string const& value) {
      fields += std::string("    .") + field + " = " + value + ",\n";
    };
    if (!type_.isBaseHidden) add("base", baseDescriptor());
    if (isKeyed()) add("keyType", keyDescriptor());
    if (type_.isReplicated) add("isReplicated", "true");
    if (!type_.isSilent) add("listeners", "Mox::listenersOf<" + localName(type_) + ">");
    fields += constructorFields(type_);
    if (type_.hasFactory) add("hasFactory", "true");
    if (type_.isCreatedByName) add("isCreatedByName", "true");
    return fields + attributeFields(type_);
  }

  std::string baseDescriptor() const {
    if (type_.base.type) return cppDescriptor(*type_.base.type, from_);
    // These name the functions without calling them, which keeps the table a constant expression.
    return isEntity() ? "Mox::Entity::_fwkType" : "Mox::PtrInterface::_fwkType";
  }

  std::string keyDescriptor() const {
    Attribute const* const attribute = type_.attribute(type_.key.name);
    // A key without an attribute is the framework's name, as in key().
    return attribute ? cppDescriptor(*attribute->type.type, from_) : "Mox::Name::_fwkType";
  }

  Type const& type_;
  std::string const from_;
  // These entries have to exist from the start. A type without attributes never reaches add(), and
  // code() is const and reads rows and teardown with at(), which throws for a missing entry.
  Words words_{{"accessors", ""}, {"entries", ""}, {"members", ""},
               {"handlers", ""},  {"cases", ""},   {"pendingKeys", ""},
               {"teardown", ""},  {"rows", ""},    {"ids", ""}};
  TypeCode nested_;
};

}  // namespace

TypeCode classCode(Module const& module, Type const& type) {
  return ClassCode(module, type).code();
}

}  // namespace compiler
