// Resolves the names of a program and derives what follows from its declarations: the kinds and
// numbers of attributes, the keys of collections, and what is replicated.
#pragma once

#include "compiler/Model.h"

namespace compiler {

/** Checks one module, whose imports have been checked before. A module without errors gives code
 *  that compiles, provided that what is written by hand is as the model describes it. */
void check(Program& program, Module& module, Errors& errors);

/** The types of the language and of the framework. */
std::vector<std::unique_ptr<Type>> builtinTypes();

}  // namespace compiler
