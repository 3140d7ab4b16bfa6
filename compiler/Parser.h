// Reads the text of a module into the model. It resolves no names.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "compiler/Model.h"

namespace compiler {

/** Reports every error and goes on with the next line. */
std::unique_ptr<Module> parse(std::string_view source, std::string const& file, Errors& errors);

}  // namespace compiler
