// The load of the model: every type is registered under its name, with its attributes.
#pragma once

#include "framework/types/TypeTable.h"

/** All modules in the order in which they are loaded, then null. The model compiler writes the
 * list. */
extern Mox::ModuleTable* const moxModules[];

/** Loads all modules. The library does so itself when a process loads it. */
void moxLoadModel();
