/*
 * Turns values into text and reads them back, with each reader moving a shared position past what
 * it took and leaving the rest to its caller. Strings are the base for other forms: a bool is read
 * as a token, and the type name inside an object reference is written and read as a string.
 * Objects are written by number: the first writing enters the object in a locked table, reading
 * looks it up there, and striking it out removes it. Malformed input raises a range error, whereas
 * a reference to an object that is gone reads as null.
 */
#include "framework/types/Text.h"

#include <cxxabi.h>

#include <charconv>
#include <cstdlib>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>

#include "framework/types/MoxType.h"

namespace Mox {

/** The objects that a text has referred to, by number. A number is used again only after all others
 *  have been. The table is locked, because even threads that have no object in common share it. */
class ObjectTable {
 public:
  static ObjectTable& global() {
    // Never destroyed: objects may outlive the static ones of this file.
    static auto& table = *new ObjectTable;
    return table;
  }

  uint32_t numberOf(PtrInterface const* object, Printable const* printable) {
    std::lock_guard const lock(mutex_);
    if (printable->number_ == 0) {
      // Passes over 0, which stands for "no number yet", and over numbers still in the table.
      // After 4294967295 the counter wraps to 0, so a long-lived object may hold the next number;
      // emplace then fails and leaves its entry as it was.
      while (next_ == 0 || !objects_.emplace(next_, const_cast<PtrInterface*>(object)).second) {
        ++next_;
      }
      printable->number_ = next_++;
    }
    return printable->number_;
  }

  Ptr<PtrInterface> object(uint32_t number) {
    std::lock_guard const lock(mutex_);
    auto const found = objects_.find(number);
    // The count is raised under the lock, so that the entry cannot be struck out between the
    // lookup and the new reference. An object that is no longer held refuses, and reads as gone.
    // The returned pointer adopts the reference counted here.
    if (found == objects_.end() || !found->second->referencesIncIfHeld()) return nullptr;
    return Ptr<PtrInterface>::adopt(found->second);
  }

  void strikeOut(Printable const* printable) {
    std::lock_guard const lock(mutex_);
    // An object that was never written has number 0, which is never a key, so nothing is erased.
    objects_.erase(printable->number_);
  }

 private:
  std::mutex mutex_;
  uint32_t next_ = 1;
  // These pointers are not counted: an entry does not keep its object alive, and has to be struck
  // out before the object's memory goes.
  std::unordered_map<uint32_t, PtrInterface*> objects_;
};

void Printable::strikeOut() const {
  ObjectTable::global().strikeOut(this);
}

namespace {

bool isBlank(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

void skipBlanks(String8::IteratorConst& it, String8::IteratorConst const& end) {
  while (it.index() < end.index() && isBlank(*it)) it.indexInc();
}

std::string_view rest(String8::IteratorConst const& it, String8::IteratorConst const& end) {
  return it.text().view().substr(it.index(), end.index() - it.index());
}

/** Reads what std::from_chars understands. */
template <class T>
T readNumber(String8::IteratorConst& it, String8::IteratorConst const& end, char const* name) {
  // std::from_chars does not skip white space itself.
  skipBlanks(it, end);
  std::string_view const text = rest(it, end);
  T value{};
  auto const read = std::from_chars(text.data(), text.data() + text.size(), value);
  // Missing digits, a minus sign before an unsigned number and a value too large for T all end
  // here, as "256" does for uint8_t.
  if (read.ec != std::errc()) throwRangeException(name);
  it.indexInc(static_cast<int32_t>(read.ptr - text.data()));
  return value;
}

String8 readQuoted(String8::IteratorConst& it, String8::IteratorConst const& end) {
  std::string token;
  // The position must be at the opening quote, which the first step passes over.
  for (it.indexInc(); it.index() < end.index(); it.indexInc()) {
    if (*it == '\'') {
      it.indexInc();
      return String8(std::string_view(token));
    }
    // The character after a backslash is taken as it is, so \' gives a quote and \n gives the
    // letter n. A backslash may be the last character, so the end is checked again before reading.
    if (*it == '\\') it.indexInc();
    if (it.index() < end.index()) token += *it;
  }
  throwRangeException("a text has no closing quote");
}

}  // namespace

String8 valueToStrep(bool value) {
  return value ? "true" : "false";
}
String8 valueToStrep(uint8_t value) {
  // Widening selects the uint32_t overload; the plain argument would call this function again
  // without end.
  return valueToStrep(uint32_t{value});
}
String8 valueToStrep(uint16_t value) {
  return valueToStrep(uint32_t{value});
}
String8 valueToStrep(uint32_t value) {
  return format("%u", value);
}

String8 valueToStrep(double value) {
  // Only NaN differs from itself. It is handled apart because std::to_chars may write a sign
  // before it.
  if (value != value) return "nan";
  char text[32];
  // The shortest form of a double needs at most 24 characters, so the buffer suffices. No
  // terminating zero is written, hence the explicit length below.
  auto const end = std::to_chars(text, text + sizeof text, value).ptr;
  return String8(std::string_view(text, end - text));
}

String8 valueToStrep(String8 const& value) {
  std::string text = "'";
  for (char const c : value.view()) {
    // Escapes just the two characters that readQuoted treats specially; line breaks and other
    // bytes stay as they are.
    if (c == '\'' || c == '\\') text += '\\';
    text += c;
  }
  text += '\'';
  return String8(std::string_view(text));
}

bool sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, bool*) {
  // Reading a whole token first means that "trueish" is refused, and that a quoted 'true' is
  // accepted.
  String8 const token = sequenceToValue(it, end, static_cast<String8*>(nullptr));
  if (token == "true") return true;
  if (token == "false") return false;
  throwRangeException("bool");
}

uint8_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint8_t*) {
  return readNumber<uint8_t>(it, end, "unsigned char");
}
uint16_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint16_t*) {
  return readNumber<uint16_t>(it, end, "unsigned short");
}
uint32_t sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, uint32_t*) {
  return readNumber<uint32_t>(it, end, "unsigned int");
}
double sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, double*) {
  return readNumber<double>(it, end, "double");
}
double sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end,
                       long double*) {
  return readNumber<double>(it, end, "double");
}

String8 sequenceToValue(String8::IteratorConst& it, String8::IteratorConst const& end, String8*) {
  skipBlanks(it, end);
  std::string_view const text = rest(it, end);
  if (text.starts_with('\'')) return readQuoted(it, end);
  // Without a delimiter, find_first_of gives npos and the token is all the rest. At a delimiter,
  // as in "{abc", the token is empty and the position stays, without an error.
  std::string_view const token = text.substr(0, text.find_first_of(" \t\n\v\f\r,(){}'"));
  it.indexInc(static_cast<int32_t>(token.size()));
  return String8(token);
}

String8 valueToStrepOfRawPtr(PtrInterface const* object, std::type_info const& declaredType) {
  if (!object) return "null";
  auto const* const printable = dynamic_cast<Printable const*>(object);
  if (!printable) throw InternalException(String8("no text form for a ") + declaredType.name());
  uint32_t const number = ObjectTable::global().numberOf(object, printable);
  return "Object(" + valueToStrep(object->fwkType()->fullName()) + format(", %u)", number);
}

Ptr<PtrInterface> sequenceToValueOfPtr(String8::IteratorConst& it,
                                       String8::IteratorConst const& end, PtrInterface*) {
  skipBlanks(it, end);
  if (rest(it, end).starts_with("null")) {
    it.indexInc(4);
    return nullptr;
  }
  needString(it, end, "Object (");
  String8 const type = sequenceToValue(it, end, static_cast<String8*>(nullptr));
  needString(it, end, " , ");
  auto const object = ObjectTable::global().object(dectol(it, end));
  needString(it, end, " )");
  // After the counter has wrapped, the number may belong to a newer object. A different type name
  // reveals that, and the reference then reads as null.
  return object && object->fwkType()->fullName() == type ? object : nullptr;
}

void needString(String8::IteratorConst& it, String8::IteratorConst const& end,
                char const* pattern) {
  for (char const* expected = pattern; *expected; ++expected) {
    if (*expected == ' ') {
      skipBlanks(it, end);
    } else if (it.index() < end.index() && *it == *expected) {
      it.indexInc();
    } else {
      throwRangeException(
          format("expected \"%s\" at column %d of %s", pattern, it.index(), it.text().charPtr()));
    }
  }
}

uint32_t dectol(String8::IteratorConst& it, String8::IteratorConst const& end) {
  uint64_t value = 0;
  for (; it.index() < end.index() && *it >= '0' && *it <= '9'; it.indexInc()) {
    // Capping at each step keeps the product within 64 bits, and a capped value stays capped, so
    // the remaining digits are still consumed.
    value = std::min<uint64_t>(value * 10 + (*it - '0'), std::numeric_limits<uint32_t>::max());
  }
  return static_cast<uint32_t>(value);
}

void cannotConvert(String8::IteratorConst const& it, String8::IteratorConst const&,
                   std::type_info const& type) {
  int status = 0;
  // The demangled name is allocated with malloc, so it is released with std::free. If demangling
  // fails the pointer is null, and the message uses the raw name.
  std::unique_ptr<char, decltype(&std::free)> const name(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), std::free);
  throwRangeException(
      format("cannot convert %s to %s", it.text().charPtr(), name ? name.get() : type.name()));
}

void rethrowFromDeserializeAttr(RangeException const& error, String8 const& field) {
  // A new exception carries the longer message, and the ids are passed on unchanged.
  throw RangeException(field + ": " + error.message(), error.ids());
}

void needEnd(String8::IteratorConst const& it, String8::IteratorConst const& end) {
  // Trailing blanks count as junk too: "12 " read as a number stops at column 2.
  if (it.index() == end.index()) return;
  throwRangeException(format("junk at column %lld deserializing %s",
                             static_cast<long long>(it.index()), it.text().charPtr()));
}

}  // namespace Mox
