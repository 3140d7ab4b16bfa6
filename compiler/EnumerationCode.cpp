// Enumerations: their constants, and the functions that turn them into numbers and texts and back.

#include <algorithm>

#include "compiler/Names.h"
#include "compiler/Text.h"
#include "compiler/TypeCode.h"

namespace compiler {
namespace {

constexpr char definition[] = R"(${comment}enum ${E} : uint32_t {
${constants}};
/** The constant of that number or name. Any other raises a range error. */
${static}${E} ${E}Instance(uint32_t number);
${static}${E} ${E}Instance(Mox::String8 name);
${static}Mox::MoxType* _fwkType_${E}();
using ${E}_GenericIf_ = Mox::GenericIfEnum;
)";

constexpr char functions[] = R"(Mox::MoxType* moxTypeOf(${Q});
Mox::String8 stringValue(${Q} value);
std::ostream& operator<<(std::ostream& out, ${Q} const& value);
Mox::String8 valueToStrep(${Q} const& value);
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*);

)";

constexpr char tables[] = R"(static constexpr Mox::EnumConstant ${constantTable}[] = {
${rows}};
static constinit Mox::TypeTable ${table}{
${head}    .constants = ${constantTable},
    .valueOps = &Mox::valueOps<${Q}>};

)";

constexpr char source[] =
    R"(${Q} ${scope}${E}Instance(uint32_t number) { return ${Q}(Mox::enumInstance(${table}, number)); }
${Q} ${scope}${E}Instance(Mox::String8 name) { return ${Q}(Mox::enumInstance(${table}, name)); }
Mox::MoxType* ${scope}_fwkType_${E}() { return ${table}.fwkType(); }
Mox::MoxType* moxTypeOf(${Q}) { return ${table}.fwkType(); }
Mox::String8 stringValue(${Q} value) { return Mox::enumString(${table}, value); }
std::ostream& operator<<(std::ostream& out, ${Q} const& value) { return out << stringValue(value); }
Mox::String8 valueToStrep(${Q} const& value) { return "'" + stringValue(value) + "'"; }
${Q} sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end, ${Q}*) {
  return ${scope}${E}Instance(Mox::sequenceToValue(it, end, static_cast<Mox::String8*>(nullptr)));
}

)";

}  // namespace

TypeCode enumerationCode(Module const& module, Type const& type) {
  std::string const local = localName(type);
  std::string table = lowerFirst(local);
  std::erase(table, ':');
  std::string constants, rows;
  for (auto const& constant : type.constants) {
    std::string const value = std::to_string(constant.value);
    constants += "  " + constant.name + " = " + value + ",\n";
    rows += "    {\"" + constant.name + "\", " + value + "},\n";
  }
  Words const words = {
      {"comment", documentation(type.comment, "")},
      {"E", type.name},
      {"Q", local},
      {"scope", local.substr(0, local.size() - type.name.size())},
      {"static", type.enclosing ? "static " : ""},
      {"constants", constants},
      {"rows", rows},
      {"table", table + "Table"},
      {"constantTable", table + "Constants"},
      {"head", tableHead(module, type)},
  };
  return {fill(definition, words), fill(functions, words), fill(tables, words), fill(source, words),
          table + "Table"};
}

}  // namespace compiler
