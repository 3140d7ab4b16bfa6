// Value types: copied as a whole, compared by their fields, and with a text form that names them.

#include "compiler/AttributeCode.h"
#include "compiler/Names.h"
#include "compiler/Text.h"
#include "compiler/TypeCode.h"

namespace compiler {
namespace {

constexpr char definition[] = R"(${comment}class ${X} {
 public:
  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }
  Mox::MoxType* fwkType() const { return _fwkType(); }

  ${X}() = default;
${constructor}  /** Reads the text form. */
  ${X}(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end) {
    Mox::readValue(moxTable, this, it, end);
  }

${comparison}${accessors}
 private:
  static Mox::AttrTable moxAttributes[];

${members}};
)";

constexpr char fieldConstructor[] = "  ${X}(${parameters}) : ${initializers} {}\n";

constexpr char comparisonByAll[] = "  bool operator==(${X} const&) const = default;\n\n";
constexpr char comparisonByOne[] =
    R"(  bool operator==(${X} const& o) const { return ${by}_ == o.${by}_; }
  auto operator<=>(${X} const& o) const { return ${by}_ <=> o.${by}_; }

)";

constexpr char functions[] = R"(std::ostream& operator<<(std::ostream& out, ${Q} const& value);
Mox::String8 valueToStrep(${Q} const& value);
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*);

)";

constexpr char tables[] = R"(constinit Mox::AttrTable ${Q}::moxAttributes[] = {
${rows}};
constinit Mox::TypeTable ${Q}::moxTable{
${head}${tableFields}    .valueOps = &Mox::valueOps<${Q}>};

)";

constexpr char source[] =
    R"(std::ostream& operator<<(std::ostream& out, ${Q} const& value) { return out << valueToStrep(value); }
Mox::String8 valueToStrep(${Q} const& value) { return Mox::valueText(${Q}::moxTable, &value); }
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*) {
  return ${Q}(it, end);
}

)";

}  // namespace

TypeCode valueCode(Module const& module, Type const& type) {
  std::string accessors, members, rows;
  std::vector<std::string> initializers;
  for (auto const& attribute : type.attributes) {
    AttributeCode const code = codeOf(type, attribute);
    accessors += code.accessors;
    members += code.member;
    rows += code.tableRow;
  }
  for (auto const& argument : type.arguments) {
    initializers.push_back(argument.name + "_(" + argument.name + ")");
  }
  Words words = {
      {"comment", documentation(type.comment, "")},
      {"X", type.name},
      {"Q", localName(type)},
      {"by", type.comparedBy.name},
      {"parameters", parameterList(type, type.arguments, namespaceOf(type))},
      {"initializers", join(initializers, ", ")},
      {"accessors", accessors},
      {"members", members},
      {"rows", rows},
      {"head", tableHead(module, type)},
      {"tableFields", constructorFields(type) + attributeFields(type)},
  };
  words["constructor"] = type.arguments.empty() ? "" : fill(fieldConstructor, words);
  words["comparison"] =
      fill(type.comparedBy.name.empty() ? comparisonByAll : comparisonByOne, words);
  return {fill(definition, words), fill(functions, words), fill(tables, words), fill(source, words),
          localName(type) + "::moxTable"};
}

}  // namespace compiler
