// Value types: copied as a whole, compared by their fields, and with a text form that names them.

#include "compiler/AttributeCode.h"
#include "compiler/Names.h"
#include "compiler/Text.h"
#include "compiler/TypeCode.h"

namespace compiler {
namespace {

// Nested types come first in the class, so that the constructor, accessors and members behind them
// can use their names.
constexpr char definition[] = R"(${comment}class ${X} {
 public:
${nested}  using GenericIf_ = Mox::GenericIfValue;

  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }
  Mox::MoxType* fwkType() const { return _fwkType(); }

  ${X}() = default;
${constructor}  /** Reads the text form. */
  ${X}(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end) {
    Mox::readValue(moxTable, this, it, end);
  }
  /** Reads the byte form. */
  ${X}(Mox::ByteIn* in, Mox::StreamBogon) { Mox::readValue(moxTable, this, *in); }

${comparison}${accessors}
 private:
  static Mox::AttrTable moxAttributes[];

${members}};
)";

constexpr char fieldConstructor[] = "  ${X}(${parameters}) : ${initializers} {}\n";

// Compares all fields, and offers equality but no ordering.
constexpr char comparisonByAll[] = "  bool operator==(${X} const&) const = default;\n\n";
// Values that agree in this one field count as equal even if others differ. Both operators are
// needed, because a <=> that is not defaulted brings no == with it.
constexpr char comparisonByOne[] =
    R"(  bool operator==(${X} const& o) const { return ${by}_ == o.${by}_; }
  auto operator<=>(${X} const& o) const { return ${by}_ <=> o.${by}_; }

)";

// The unnamed pointer parameter only selects the overload, as functions cannot be overloaded by
// return type alone. These stand outside the class and therefore use ${Q}.
constexpr char functions[] = R"(std::ostream& operator<<(std::ostream& out, ${Q} const& value);
Mox::ByteOut& operator<<(Mox::ByteOut& out, ${Q} const& value);
Mox::String8 valueToStrep(${Q} const& value);
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*);

)";

constexpr char attributeTable[] = R"(constinit Mox::AttrTable ${Q}::moxAttributes[] = {
${rows}};
)";
// constinit makes the build fail if a table needs code at start-up, so the tables are ready before
// any dynamic initialisation runs.
constexpr char tables[] = R"(constinit Mox::TypeTable ${Q}::moxTable{
${head}${tableFields}    .valueOps = &Mox::valueOps<${Q}>};

)";

// The bodies hold no logic for single fields; they pass the type's table and the value's address
// to shared functions. Printing goes through valueToStrep, so both give the same text.
constexpr char source[] =
    R"(std::ostream& operator<<(std::ostream& out, ${Q} const& value) { return out << valueToStrep(value); }
Mox::ByteOut& operator<<(Mox::ByteOut& out, ${Q} const& value) { return Mox::writeValue(${Q}::moxTable, &value, out); }
Mox::String8 valueToStrep(${Q} const& value) { return Mox::valueText(${Q}::moxTable, &value); }
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*) {
  return ${Q}(it, end);
}

)";

}  // namespace

TypeCode valueCode(Module const& module, Type const& type) {
  std::string accessors, members, rows;
  for (auto const& attribute : type.attributes) {
    // A nested type adds a row to the table but neither accessor nor member, so it must not reach
    // the attribute code below.
    if (attribute.nested) {
      rows += nestedRow(module, *attribute.nested);
      continue;
    }
    AttributeCode const code = codeOf(type, attribute);
    accessors += code.accessors;
    members += code.member;
    rows += code.tableRow;
  }
  // Starts with the code of the nested types. Their definition moves into the words and is
  // replaced below, while functions, tables and source are appended to, which puts the inner
  // types' code first.
  TypeCode code = nestedCode(module, type);
  Words words = {
      {"comment", documentation(type.comment, "")},
      {"nested", code.definition},
      {"X", type.name},
      {"Q", localName(type)},
      {"by", type.comparedBy.name},
      {"parameters", declaredParameters(type)},
      {"initializers", join(memberInitializers(type), ", ")},
      {"accessors", accessors},
      {"members", members},
      {"rows", rows},
      {"head", tableHead(module, type)},
      {"tableFields", constructorFields(type) + attributeFields(type)},
  };
  // The constructor and the comparison are filled before the definition, because fill does not
  // look into the words it inserts. A type without arguments gets no field constructor, which
  // would clash with the defaulted one.
  words["constructor"] = type.arguments.empty() ? "" : fill(fieldConstructor, words);
  words["comparison"] =
      fill(type.comparedBy.name.empty() ? comparisonByAll : comparisonByOne, words);
  code.definition = fill(definition, words);
  code.functions += fill(functions, words);
  // Without rows the array is left out, since C++ allows no array of size zero.
  code.tables += (rows.empty() ? "" : fill(attributeTable, words)) + fill(tables, words);
  code.source += fill(source, words);
  // The name that nestedRow puts behind "&" when this type is nested in another.
  code.table = localName(type) + "::moxTable";
  return code;
}

}  // namespace compiler
