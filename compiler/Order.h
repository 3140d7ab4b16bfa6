// A model may use a type above its declaration, but C++ may not. This finds the order in which a
// header defines the types. The tables, and with them the schema, keep the order of the model.
#pragma once

#include "compiler/Model.h"

namespace compiler {

/** Fills `definitionOrder` of the module and of its types, and reports types that need each other.
 */
void orderDefinitions(Module& module, Errors& errors);

}  // namespace compiler
