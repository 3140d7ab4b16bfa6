// The code of one type.
#pragma once

#include <string>

#include "compiler/Model.h"

namespace compiler {

struct TypeCode {
  /** Its definition, in the namespace or in the class around it. */
  std::string definition;
  /** What follows in the namespace. */
  std::string functions;
  /** For the source file: its tables, and the functions. */
  std::string tables;
  std::string source;
  /** The type's table, as the source file calls it. */
  std::string table;
};

TypeCode codeOf(Module const& module, Type const& type);

TypeCode enumerationCode(Module const& module, Type const& type);
TypeCode valueCode(Module const& module, Type const& type);
/** Of an entity or another reference-counted type. */
TypeCode classCode(Module const& module, Type const& type);

/** The lines of a table that all kinds of types have. */
std::string tableHead(Module const& module, Type const& type);

}  // namespace compiler
