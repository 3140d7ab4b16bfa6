// Cuts a model file into tokens. The end of a line is a token too, because it ends an attribute.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "compiler/Model.h"

namespace compiler {

enum class TokenKind { name, number, text, symbol, endOfLine, endOfFile };

struct Token {
  TokenKind kind;
  /** A name with its namespaces; a text with its quotes. */
  std::string text;
  Place place;
  /** The comment lines directly above the token's line, for the first token of a line. */
  std::vector<std::string> comment;
};

std::vector<Token> tokensOf(std::string_view source, std::string const& file, Errors& errors);

}  // namespace compiler
