#include "compiler/Lexer.h"

#include <cctype>

namespace compiler {
namespace {

bool isNameStart(char c) {
  return std::isalpha(static_cast<unsigned char>(c)) || c == '_';
}
bool isNamePart(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}
bool isNumberStart(char c) {
  return std::isdigit(static_cast<unsigned char>(c)) || c == '-';
}
bool isNumberPart(char c) {
  return isNamePart(c) || c == '.';
}

class Lexer {
 public:
  Lexer(std::string_view source, std::string const& file, Errors& errors)
      : source_(source), file_(file), errors_(errors) {}

  std::vector<Token> run() {
    while (!rest().empty()) next();
    if (!isLineEmpty()) add(TokenKind::endOfLine, 0);
    add(TokenKind::endOfFile, 0);
    return std::move(tokens_);
  }

 private:
  std::string_view rest() const { return source_.substr(position_); }
  char at(size_t offset) const {
    return position_ + offset < source_.size() ? source_[position_ + offset] : '\0';
  }

  bool isLineEmpty() const {
    return tokens_.empty() || tokens_.back().kind == TokenKind::endOfLine;
  }

  void next() {
    char const c = at(0);
    if (c == '\n') return endLine();
    if (std::isspace(static_cast<unsigned char>(c))) return skip(1);
    if (rest().starts_with("//")) return comment();
    if (isNameStart(c)) return add(TokenKind::name, nameLength());
    if (isNumberStart(c)) return number();
    if (c == '"') return text();
    if (std::string_view("{}()[]:=,.").find(c) != std::string_view::npos) {
      return add(TokenKind::symbol, 1);
    }
    errors_.add(file_, place_, std::string("unexpected character '") + c + "'");
    skip(1);
  }

  void endLine() {
    bool const isBlank = isLineEmpty();
    if (!isBlank) add(TokenKind::endOfLine, 0);
    // A comment belongs to what stands directly below it.
    if (isBlank && !isCommentLine_) comment_.clear();
    isCommentLine_ = false;
    ++position_;
    place_ = {place_.line + 1, 1};
  }

  void comment() {
    size_t const length = rest().substr(0, rest().find('\n')).size();
    if (isLineEmpty()) {
      std::string_view words = rest().substr(2, length - 2);
      if (words.starts_with(' ')) words.remove_prefix(1);
      comment_.emplace_back(words);
      isCommentLine_ = true;
    }
    skip(length);
  }

  /** Refuses a leading zero, because C++ would read the number as an octal one. */
  void number() {
    size_t const first = at(0) == '-' ? 1 : 0;
    if (at(first) == '0' && std::isdigit(static_cast<unsigned char>(at(first + 1)))) {
      errors_.add(file_, place_, "a number has no leading zero");
    }
    add(TokenKind::number, lengthWhile(isNumberPart));
  }

  void text() {
    size_t const end = rest().find_first_of("\"\n", 1);
    if (end == std::string_view::npos || at(end) == '\n') {
      errors_.add(file_, place_, "the text has no closing quote");
      return add(TokenKind::text, rest().substr(0, end).size());
    }
    // The text goes into the generated code as it stands, where a backslash would start an escape.
    if (rest().find('\\') < end) errors_.add(file_, place_, "a text has no backslash");
    add(TokenKind::text, end + 1);
  }

  /** A name and its namespaces are one token. */
  size_t nameLength() const {
    size_t length = 0;
    do {
      if (length > 0) length += 2;
      while (isNamePart(at(length))) ++length;
    } while (at(length) == ':' && at(length + 1) == ':' && isNameStart(at(length + 2)));
    return length;
  }

  size_t lengthWhile(bool (*isPart)(char)) const {
    size_t length = 1;
    while (isPart(at(length))) ++length;
    return length;
  }

  void add(TokenKind kind, size_t length) {
    tokens_.push_back({kind, std::string(rest().substr(0, length)), place_, {}});
    tokens_.back().comment.swap(comment_);
    skip(length);
  }

  void skip(size_t length) {
    position_ += length;
    place_.column += static_cast<int>(length);
  }

  std::string_view source_;
  std::string const& file_;
  Errors& errors_;
  std::vector<Token> tokens_;
  std::vector<std::string> comment_;
  bool isCommentLine_ = false;
  size_t position_ = 0;
  Place place_{1, 1};
};

}  // namespace

std::vector<Token> tokensOf(std::string_view source, std::string const& file, Errors& errors) {
  return Lexer(source, file, errors).run();
}

}  // namespace compiler
