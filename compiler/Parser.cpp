/*
 * Turns the tokens of a module into a tree of blocks, types and attributes by recursive descent,
 * with one method for each construct. All methods share one position in the token list and move it
 * forward as they accept tokens. The unit of recovery is the line: `fail` reports an error and
 * throws, and `line` catches it, goes back to the start of the line and skips it. References to
 * types are stored as a name, a place and a null pointer, which must be filled in before the rules
 * can check them.
 */
#include "compiler/Parser.h"

#include <charconv>

#include "compiler/Lexer.h"

namespace compiler {
namespace {

/** Thrown after an error is reported, to leave the broken line. */
struct BrokenLine {};

/** The words in front of an attribute's name that tell its kind. It has one of them at most. */
std::map<std::string, Kind> const kindWords = {
    {"const", Kind::constant},
    {"counter", Kind::counter},
    {"count", Kind::count},
    {"computed", Kind::computed},
    {"silent", Kind::silent},
    {"ref", Kind::reference},
    {"pointer", Kind::pointerArgument},
    {"child", Kind::child},
    {"children", Kind::childMap},
    {"derived", Kind::derivedKey},
    {"readonly", Kind::readOnly},
    {"alias", Kind::alias},
    {"function", Kind::function},
    {"override", Kind::frameworkFunction},
    {"owner", Kind::owner},
    {"activity", Kind::activity},
    {"part", Kind::part},
    {"handler", Kind::handler},
    {"text", Kind::textArgument},
};

/** The other words that may stand there. */
std::map<std::string, bool Attribute::*> const flagWords = {
    {"ordered", &Attribute::isOrdered},   {"default", &Attribute::isDefaultCollection},
    {"local", &Attribute::isLocal},       {"virtual", &Attribute::isVirtual},
    {"followed", &Attribute::isFollowed}, {"custom", &Attribute::isHandWritten},
};

// Serves for one run: the position only returns to the start of a broken line, and `run` gives the
// module away.
class Parser {
 public:
  Parser(std::vector<Token> tokens, std::string const& file, Errors& errors)
      : tokens_(std::move(tokens)), file_(file), errors_(errors), module_(new Module) {
    module_->file = file;
  }

  std::unique_ptr<Module> run() {
    while (token().kind != TokenKind::endOfFile) {
      line([&] { declaration(); });
    }
    return std::move(module_);
  }

 private:
  // Lines.

  /** Reads one line by `read`. After an error it skips the line, and returns false. */
  template <class Read>
  bool line(Read read, bool isMember = false) {
    size_t const start = position_;
    bool isSound = true;
    try {
      read();
      // Catches whatever `read` left over, such as an attribute's clauses in the wrong order.
      if (!isEnd(isMember)) fail("expected the end of the line");
    } catch (BrokenLine) {
      // Going back to the start lets `skipLine` count every brace of the construct, also those
      // that were read before the error.
      position_ = start;
      skipLine(isMember);
      isSound = false;
    }
    if (token().kind == TokenKind::endOfLine) advance();
    return isSound;
  }

  /** The last member may share its line with the brace that closes the type. */
  bool isEnd(bool isMember) const {
    return token().kind == TokenKind::endOfLine || (isMember && token().text == "}");
  }

  /** If the broken line opens a type, the members of that type are skipped too. */
  void skipLine(bool isMember) {
    // Counts open braces, so that an end of line inside a body does not stop the skipping. A
    // member's line also stops before a closing brace at depth 0, which belongs to the type around
    // it and is still needed there.
    int depth = 0;
    while (token().kind != TokenKind::endOfFile && !(depth <= 0 && isEnd(isMember))) {
      if (token().text == "{") ++depth;
      if (token().text == "}") --depth;
      advance();
    }
  }

  void declaration() {
    // The comment and the place belong to the first token, so they are saved before it is
    // consumed.
    std::vector<std::string> comment = token().comment;
    Place const place = token().place;
    std::string const word = name("a declaration");
    if (word == "module") {
      module_->name = name("the module's name");
    } else if (word == "import") {
      module_->imports.push_back(reference("a module"));
    } else if (word == "namespace") {
      Reference const space = reference("a namespace");
      module_->blocks.push_back({space.name, space.place, {}});
    } else {
      // The place is given, because the current token is already the one after the word. The
      // namespace line opens a block, and types go to the latest one.
      if (module_->blocks.empty()) fail("a type needs a namespace above it", place);
      Block& block = module_->blocks.back();
      block.types.push_back(type(word, place, block.name));
      block.types.back()->comment = std::move(comment);
    }
  }

  // Types.

  std::unique_ptr<Type> type(std::string word, Place place, std::string const& scope) {
    auto type = std::make_unique<Type>();
    type->place = place;
    type->scope = scope;
    // `extern` stands in front of the kind, so a second word is read, while the place stays at
    // `extern`.
    bool const isExternal = word == "extern";
    if (isExternal) word = name("a kind of type");
    type->kind = typeKind(word, place);
    type->name = name("the type's name");
    if (isExternal) {
      external(*type);
    } else if (type->kind == TypeKind::enumeration) {
      constants(*type);
    } else {
      header(*type);
      // The body may be missing: a type can consist of its first line alone.
      if (accept("{")) members(*type);
    }
    return type;
  }

  TypeKind typeKind(std::string const& word, Place place) {
    if (word == "entity") return TypeKind::entity;
    if (word == "object") return TypeKind::object;
    if (word == "value") return TypeKind::value;
    if (word == "enum") return TypeKind::enumeration;
    fail("expected entity, object, value or enum, not '" + word + "'", place);
  }

  void external(Type& type) {
    if (type.kind == TypeKind::enumeration) fail("an enum cannot be extern", type.place);
    need("in");
    type.externalHeader = text("a header");
    type.isPassedByReference = acceptWord("byReference");
  }

  void constants(Type& type) {
    need("{");
    // The value of the next constant that has none of its own. "A, B = 5, C" gives 0, 5 and 6.
    uint32_t next = 0;
    do {
      while (token().kind == TokenKind::endOfLine) advance();
      // Allows a comma after the last constant, and also an empty list, which is left for the
      // rules to report.
      if (token().text == "}") break;
      Reference const constant = reference("a constant");
      if (accept("=")) {
        next = number();
      } else if (next == 0 && !type.constants.empty()) {
        // After the first constant, `next` can be 0 only if the increment wrapped around behind
        // 4294967295. The error is added without a throw, so the remaining constants are still
        // read.
        errors_.add(file_, constant.place, "'" + constant.name + "' would be above 4294967295");
      }
      type.constants.push_back({constant.name, constant.place, next++});
    } while (accept(","));
    while (token().kind == TokenKind::endOfLine) advance();
    need("}");
  }

  // The arguments and the base have fixed places, while the words after them may come in any
  // order.
  void header(Type& type) {
    if (accept("(")) type.arguments = references(")");
    if (accept(":")) type.base = {reference("a base class"), nullptr};
    while (token().kind == TokenKind::name) {
      Place const place = token().place;
      std::string const word = take().text;
      if (word == "replicated") {
        type.isReplicated = true;
      } else if (word == "silent") {
        type.isSilent = true;
      } else if (word == "factory") {
        type.hasFactory = true;
      } else if (word == "byName") {
        type.isCreatedByName = true;
      } else if (word == "keyed") {
        need("by");
        type.key = reference("an attribute");
      } else if (word == "withoutBase") {
        type.isBaseHidden = true;
      } else if (word == "in") {
        type.classHeader = text("a header");
      } else if (word == "compared") {
        need("by");
        type.comparedBy = reference("an attribute");
      } else {
        // Drops the rest of the words but does not throw, because leaving the line would skip the
        // whole body and lose its attributes.
        errors_.add(file_, place, "unknown word '" + word + "'");
        while (token().kind == TokenKind::name) advance();
      }
    }
  }

  void members(Type& type) {
    while (token().kind == TokenKind::endOfLine) advance();
    while (token().text != "}" && token().kind != TokenKind::endOfFile) {
      // A broken member marks the type as incomplete, which keeps later checks from reporting the
      // attributes that were lost with it. The other members are still read.
      if (!line([&] { type.attributes.push_back(member(type)); }, true)) type.isIncomplete = true;
    }
    need("}");
  }

  Attribute member(Type const& owner) {
    std::vector<std::string> comment = token().comment;
    Place const place = token().place;
    std::string const word = token().text;
    // These words open a nested type, which is stored as an attribute so that it keeps its
    // position among the members. Its scope is the full name of the owner.
    if (word == "enum" || word == "value" || word == "object") {
      advance();
      Attribute nested;
      nested.kind = Kind::nestedType;
      nested.nested = type(word, place, owner.fullName());
      nested.nested->comment = std::move(comment);
      if (!nested.nested->classHeader.empty()) {
        fail("a nested type stands in the header of the type around it", place);
      }
      nested.name = nested.nested->name;
      nested.place = place;
      return nested;
    }
    Attribute a = attribute();
    a.comment = std::move(comment);
    return a;
  }

  // Attributes: words, a name, and then what its kind needs.

  Attribute attribute() {
    Attribute a;
    // It is not known which name is the last until something else follows, so all are collected:
    // in "ordered count hits[u8]" the attribute is `hits`, and the two others are its words.
    // "from" ends the list, as it starts a clause.
    std::vector<Reference> words{reference("an attribute")};
    while (token().kind == TokenKind::name && token().text != "from") {
      words.push_back(reference("an attribute"));
    }
    a.name = words.back().name;
    a.place = words.back().place;
    words.pop_back();
    // The words must be applied first, because the clauses below depend on the kind: `key` changes
    // it, and `arguments` reads it.
    for (auto const& word : words) attributeWord(a, word);
    if (token().text == "[") key(a);
    if (a.kind == Kind::childMap && a.elementKey.name.empty()) {
      fail("'children' needs a key: " + a.name + "[key]", a.place);
    }
    if (token().text == "(") arguments(a);
    // From here on the clauses are optional but have a fixed order.
    if (accept(":")) a.type = {reference("a type"), nullptr};
    if (accept("=")) {
      a.initialPlace = token().place;
      a.initial = literal();
    }
    if (token().text == "from") source(a);
    if (acceptWord("heard")) {
      need("as");
      a.heardAs = name("a handler");
    }
    if (acceptWord("indexed")) {
      need("as");
      a.indexedAs = name("a name for the key");
    }
    if (acceptWord("id")) {
      a.id = number();
      // Needed beside the number, because an id of 0 that is written must differ from no id at
      // all.
      a.hasFixedId = true;
    }
    return a;
  }

  void attributeWord(Attribute& a, Reference const& word) {
    if (auto const flag = flagWords.find(word.name); flag != flagWords.end()) {
      a.*flag->second = true;
      return;
    }
    auto const kind = kindWords.find(word.name);
    if (kind == kindWords.end()) fail("unknown word '" + word.name + "'", word.place);
    // "const function" is the one pair of kind words. `const` first sets the kind to constant, and
    // `function` then replaces it and sets `isConst`. The reverse order, or a third kind word,
    // fails below.
    a.isConst = a.kind == Kind::constant && kind->second == Kind::function;
    if (!a.kindWord.empty() && !a.isConst) {
      fail("'" + word.name + "' cannot follow '" + a.kindWord + "'", word.place);
    }
    a.kind = kind->second;
    a.kindWord = word.name;
  }

  // A key turns a single attribute into a collection, so `count hits[u8]` becomes a countMap. A
  // handler and `children` keep their kind.
  void key(Attribute& a) {
    switch (a.kind) {
      case Kind::value: a.kind = Kind::valueMap; break;
      case Kind::count: a.kind = Kind::countMap; break;
      case Kind::reference: a.kind = Kind::referenceMap; break;
      case Kind::childMap:
      case Kind::handler: break;
      default: fail("'" + a.kindWord + "' takes no key");
    }
    need("[");
    if (a.kind == Kind::childMap) {
      // For children the brackets name an attribute of the child, and for the other kinds they
      // name a type.
      a.elementKey = reference("the children's key");
    } else {
      a.keyType = {reference("the type of the key"), nullptr};
    }
    need("]");
  }

  void arguments(Attribute& a) {
    // The same parentheses hold two things: a function declares parameters with types, while an
    // owner of objects lists the names of the child's arguments.
    if (!a.isFunction() && !a.ownsObjects()) fail("only functions and children take arguments");
    need("(");
    if (a.isFunction()) {
      a.parameters = parameters();
    } else {
      a.createArguments = references(")");
    }
  }

  void source(Attribute& a) {
    if (a.kind != Kind::derivedKey && a.kind != Kind::alias) {
      fail("'from' is for 'derived' and 'alias'");
    }
    need("from");
    a.source = reference("an attribute");
    // The target is optional here, so an alias without it is still parsed and has to be caught by
    // the rules.
    if (a.kind == Kind::alias && accept(".")) a.target = reference("an attribute");
  }

  std::string literal() {
    if (token().kind == TokenKind::symbol) fail("expected a value");
    return take().text;
  }

  std::vector<Parameter> parameters() {
    std::vector<Parameter> list;
    if (accept(")")) return list;
    do {
      bool const isRequired = acceptWord("required");
      std::string parameter = name("a parameter");
      need(":");
      list.push_back({std::move(parameter), {reference("a type"), nullptr}, false, isRequired});
    } while (accept(","));
    need(")");
    return list;
  }

  // Reads up to and including `end`. The opening bracket must already be consumed, and an empty
  // list is allowed.
  std::vector<Reference> references(std::string const& end) {
    std::vector<Reference> list;
    if (accept(end)) return list;
    do {
      list.push_back(reference("an argument"));
      if (accept("=")) list.back().initial = literal();
    } while (accept(","));
    need(end);
    return list;
  }

  // Tokens.

  Token const& token() const { return tokens_[position_]; }
  void advance() {
    // Stays on the end-of-file token, so the position cannot run past the list. The list must
    // therefore end with one.
    if (token().kind != TokenKind::endOfFile) ++position_;
  }
  // The reference stays valid, because the token list does not change after construction.
  Token const& take() {
    Token const& taken = token();
    if (taken.kind == TokenKind::endOfLine) fail("the line ends too early");
    advance();
    return taken;
  }
  bool accept(std::string_view text) {
    if (token().text != text) return false;
    advance();
    return true;
  }
  // Checks the kind as well as the text, so that no other token is taken for a keyword.
  bool acceptWord(std::string_view word) { return token().kind == TokenKind::name && accept(word); }
  void need(std::string const& text) {
    if (!accept(text)) fail("expected '" + text + "'");
  }
  std::string name(std::string const& what) { return reference(what).name; }
  std::string text(std::string const& what) {
    if (token().kind != TokenKind::text) fail("expected " + what + " in quotes");
    return take().text;
  }
  Reference reference(std::string const& what) {
    if (token().kind != TokenKind::name) fail("expected " + what);
    Place const place = token().place;
    return {take().text, place};
  }
  uint32_t number() {
    std::string const& text = token().text;
    uint32_t value = 0;
    auto const read = std::from_chars(text.data(), text.data() + text.size(), value);
    // Requires the whole token to be read, so "12x" fails. As the target is unsigned with 32 bits,
    // a sign or a value above 4294967295 fails too.
    if (read.ec != std::errc() || read.ptr != text.data() + text.size()) fail("expected a number");
    advance();
    return value;
  }

  // Does not return, and callers rely on this: the code after a call assumes that the condition
  // holds. Use `errors_.add` alone where parsing can go on.
  [[noreturn]] void fail(std::string const& message) { fail(message, token().place); }
  [[noreturn]] void fail(std::string const& message, Place place) {
    errors_.add(file_, place, message);
    throw BrokenLine();
  }

  std::vector<Token> tokens_;
  size_t position_ = 0;
  std::string const& file_;
  Errors& errors_;
  std::unique_ptr<Module> module_;
};

}  // namespace

// The text is split into tokens completely before parsing starts, and both steps report to the
// same `errors`.
std::unique_ptr<Module> parse(std::string_view source, std::string const& file, Errors& errors) {
  return Parser(tokensOf(source, file, errors), file, errors).run();
}

}  // namespace compiler
