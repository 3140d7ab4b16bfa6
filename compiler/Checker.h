// Resolves the names of a program and derives what follows from its declarations: the kinds and
// numbers of attributes, the keys of collections, and what is replicated.
#pragma once

#include "compiler/Model.h"

namespace compiler {

/** Checks one module. What it imports is checked before. */
void check(Program& program, Module& module, Errors& errors);

/** The types of the language and of the framework. */
std::vector<std::unique_ptr<Type>> builtinTypes();

}  // namespace compiler
