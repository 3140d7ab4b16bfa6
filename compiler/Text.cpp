/*
 * Builds generated C++ as plain strings: templates are filled with words, shifted to the right,
 * broken where a line passes 100 characters, and given comments. The functions keep no state and
 * return new strings. Both indenting and wrapping walk the code through one line loop, which ends
 * each line with a newline. Wrapping looks for its break points in a copy of the line with the
 * literals blotted out, then cuts the real line at the same positions.
 */
#include "compiler/Text.h"

#include <algorithm>
#include <cctype>
#include <stdexcept>

namespace compiler {

std::string fill(std::string_view text, Words const& words) {
  std::string result;
  // Inserted words are not searched again, so a `${` inside a word comes out as it is. Whoever
  // nests one template in another must fill the inner one first.
  while (true) {
    size_t const start = text.find("${");
    result += text.substr(0, start);
    if (start == text.npos) return result;
    size_t const end = text.find('}', start);
    std::string_view const name = text.substr(start + 2, end - start - 2);
    auto const word = words.find(name);
    if (word == words.end()) throw std::logic_error("no word for ${" + std::string(name) + "}");
    result += word->second;
    text.remove_prefix(end + 1);
  }
}

std::string upperFirst(std::string name) {
  // The cast matters because toupper is undefined for negative char values. An empty name stays
  // empty, since name[0] is then the terminating zero.
  name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
  return name;
}

std::string lowerFirst(std::string name) {
  name[0] = static_cast<char>(std::tolower(static_cast<unsigned char>(name[0])));
  return name;
}

std::string join(std::vector<std::string> const& parts, std::string_view separator) {
  std::string result;
  for (auto const& part : parts) {
    // The test is on the text so far, not on the position, so empty parts at the front get no
    // separator: {"", "a"} gives "a".
    if (!result.empty()) result += separator;
    result += part;
  }
  return result;
}

static constexpr size_t maxLength = 100;

template <class Change>
static std::string eachLine(std::string_view code, Change change) {
  std::string result;
  while (!code.empty()) {
    std::string_view const line = code.substr(0, code.find('\n'));
    // Empty lines skip the change, so indenting leaves no trailing blanks on them.
    result += line.empty() ? "" : change(line);
    result += '\n';
    // The last line may lack its newline, and then size + 1 would reach past the end.
    code.remove_prefix(std::min(line.size() + 1, code.size()));
  }
  return result;
}

std::string indented(std::string_view code) {
  return eachLine(code, [](std::string_view line) { return "  " + std::string(line); });
}

/** Blots out the string literals of a line, because no break may fall inside one. */
static std::string withoutTexts(std::string_view line) {
  // The copy keeps its length, so a position found in it also holds in the line.
  std::string result(line);
  bool isInText = false;
  for (char& c : result) {
    if (c == '"') isInText = !isInText;
    if (isInText) c = '"';
  }
  return result;
}

/** Breaks a line behind the last comma that fits, or before a list of initialisers. */
static std::string brokenLine(std::string_view line) {
  if (line.size() <= maxLength || line.starts_with("//")) return std::string(line);
  std::string const code = withoutTexts(line);
  size_t const comma = code.rfind(", ", maxLength - 2);
  size_t const colon = code.rfind(" : ", maxLength);
  // A colon wins over a comma. The comma stays on the first line, hence + 1, while the colon opens
  // the next one; the blank at the split is dropped.
  size_t const split = colon != line.npos ? colon : comma != line.npos ? comma + 1 : line.npos;
  size_t const indentation = line.find_first_not_of(' ') + 4;
  // A split beyond the new indentation makes the rest shorter than the line, which is what ends
  // the recursion.
  if (split == line.npos || split <= indentation) return std::string(line);
  std::string const rest = std::string(indentation, ' ') + std::string(line.substr(split + 1));
  return std::string(line.substr(0, split)) + "\n" + brokenLine(rest);
}

std::string wrapped(std::string_view code) {
  return eachLine(code, [](std::string_view line) {
    // A long one-line body becomes three lines. For "f() { a; }", open is 3, and the body starts
    // at 6 with 10 - 3 - 5 = 2 characters: "a;".
    size_t const open = withoutTexts(line).find(" { ");
    if (line.size() <= maxLength || open == line.npos || !line.ends_with(" }")) {
      return brokenLine(line);
    }
    std::string const indentation(line.find_first_not_of(' '), ' ');
    return brokenLine(line.substr(0, open + 2)) + "\n" +
           brokenLine(indentation + "  " +
                      std::string(line.substr(open + 3, line.size() - open - 5))) +
           "\n" + indentation + "}";
  });
}

std::string documentation(std::vector<std::string> const& lines, std::string_view indentation) {
  if (lines.empty()) return {};
  std::string const newLine = "\n" + std::string(indentation) + " * ";
  std::string text = join(lines, newLine);
  // Neither the end nor the start of a comment may stand inside one.
  for (char const* const mark : {"*/", "/*"}) {
    for (size_t at = text.find(mark); at != text.npos; at = text.find(mark, at))
      text.insert(at + 1, " ");
  }
  return std::string(indentation) + "/** " + text + " */\n";
}

}  // namespace compiler
