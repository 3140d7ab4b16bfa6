// Which names a model may give. They become names in C++, beside those that the generated code and
// the framework's base classes declare.
#pragma once

#include "compiler/Model.h"

namespace compiler {

/** Reports the names of a module that are reserved or taken, and adds the others to the program's.
 */
void checkNames(Program& program, Module const& module, Errors& errors);

}  // namespace compiler
