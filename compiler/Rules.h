// Which words, types and values of a model go together.
#pragma once

#include "compiler/Model.h"

namespace compiler {

/** Reports what makes no sense, or would not compile, in a module whose names are resolved. */
void checkRules(Module const& module, Errors& errors);

}  // namespace compiler
