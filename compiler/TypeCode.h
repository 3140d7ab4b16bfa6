// The code of one type.
#pragma once

#include <string>

#include "compiler/Model.h"

namespace compiler {

struct TypeCode {
  /** The definition, which stands in the namespace or in the class around it. */
  std::string definition;
  /** What the header declares behind the definition, in the namespace. */
  std::string functions;
  /** The tables and the bodies of the functions, which go into the source file. */
  std::string tables;
  std::string source;
  /** The name of the type's table in the source file. */
  std::string table;
};

TypeCode codeOf(Module const& module, Type const& type);

TypeCode enumerationCode(Module const& module, Type const& type);
TypeCode valueCode(Module const& module, Type const& type);
/** The code of an entity or another reference-counted type. */
TypeCode classCode(Module const& module, Type const& type);

/** The code of all types that are nested in a class, for the code of that class to begin with. */
TypeCode nestedCode(Module const& module, Type const& type);
/** The row of a nested type among those of the attributes around it. */
std::string nestedRow(Module const& module, Type const& nested);

/** The lines of a table that all kinds of types have. */
std::string tableHead(Module const& module, Type const& type);

}  // namespace compiler
