/*
 * Picks the generator for a type by its kind and supplies the pieces that the generators share.
 * Nested types make this recursive: a generator calls nestedCode, which calls codeOf for each
 * inner type, and that may come back to the same generator. The results are strings sorted by
 * where they will stand, so inner and outer code can be joined part by part.
 */
#include "compiler/TypeCode.h"

#include "compiler/Names.h"
#include "compiler/Text.h"

namespace compiler {
namespace {

constexpr char head[] = R"(    .fullName = "${fullName}",
    .localName = "${Q}",
    .kind = Mox::TypeKind::${kind},
    .module = &mox${Module}Module,
    .size = sizeof(${Q}),
)";

constexpr char nestedTypeRow[] = R"(    {.id = 0,
     .name = "${X}",
     .kind = Mox::AttrKind::nestedType,
     .nested = &${table}},
)";

char const* kindName(TypeKind kind) {
  switch (kind) {
    case TypeKind::entity: return "entity";
    case TypeKind::object: return "object";
    case TypeKind::value: return "value";
    default: return "enumeration";
  }
}

}  // namespace

TypeCode codeOf(Module const& module, Type const& type) {
  // A type with an external header gets no code here, not even a table name.
  if (!type.externalHeader.empty()) return {};
  TypeCode const code = type.kind == TypeKind::enumeration ? enumerationCode(module, type)
                        : type.kind == TypeKind::value     ? valueCode(module, type)
                                                           : classCode(module, type);
  if (type.classHeader.empty()) return code;
  // With a class header, just the tables and their name are kept; definition, functions and source
  // are dropped.
  return {"", "", code.tables, "", code.table};
}

TypeCode nestedCode(Module const& module, Type const& type) {
  TypeCode all;
  for (Type const* const nested : type.definitionOrder) {
    TypeCode const code = codeOf(module, *nested);
    // Only the definition is indented, because it stands inside the outer class. The other parts
    // stay at namespace level.
    all.definition += indented(code.definition) + "\n";
    all.functions += code.functions;
    all.tables += code.tables;
    all.source += code.source;
  }
  return all;
}

std::string nestedRow(Module const& module, Type const& nested) {
  // Generates the nested type's whole code again just to learn the name of its table.
  return fill(nestedTypeRow, {{"X", nested.name}, {"table", codeOf(module, nested).table}});
}

std::string tableHead(Module const& module, Type const& type) {
  return fill(head, {{"fullName", type.fullName()},
                     {"Q", localName(type)},
                     {"kind", kindName(type.kind)},
                     {"Module", module.name}});
}

}  // namespace compiler
