// Fills templates that look like the code that comes out of them.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace compiler {

using Words = std::map<std::string_view, std::string>;

/** Puts the words in place of `${name}`. */
std::string fill(std::string_view text, Words const& words);

/** These turn "ipGroup" into "IpGroup", and back. */
std::string upperFirst(std::string name);
std::string lowerFirst(std::string name);

std::string join(std::vector<std::string> const& parts, std::string_view separator);

/** Moves every line two columns to the right. */
std::string indented(std::string_view code);

/** Breaks lines that are too long. */
std::string wrapped(std::string_view code);

/** Turns the lines of a comment in the model into a C++ comment. */
std::string documentation(std::vector<std::string> const& lines, std::string_view indentation);

}  // namespace compiler
