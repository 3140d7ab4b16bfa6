// The files that are generated for a module, and the one for all modules together.
#pragma once

#include <string>
#include <vector>

#include "compiler/Model.h"

namespace compiler {

std::string headerOf(Module const& module);
std::string sourceOf(Module const& module);

/** The source file that lists the modules in the order in which they are loaded, those of the
 *  platform first. It also fills the section of the library file that names the types of the
 *  other modules. */
std::string indexOf(std::vector<Module const*> const& platform,
                    std::vector<Module const*> const& modules);

}  // namespace compiler
