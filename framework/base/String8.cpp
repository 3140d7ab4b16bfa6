/*
 * Builds the shared blocks behind the texts, hashes them, and cuts, prints and formats texts.
 * Joining, cutting and formatting all end in `Data::make`, which allocates one block and copies
 * the bytes into it. An empty result has no block: its null pointer is read as the static empty
 * data.
 */
#include "framework/base/String8.h"

#include <cstdarg>
#include <cstdio>
#include <new>
#include <ostream>
#include <stdexcept>
#include <string>

namespace Mox {

using Data = StringN<unsigned char>::Data;

// Constant initialization makes the empty text usable by initializers that run before main.
constinit Data const StringN<unsigned char>::nullStringData_(0);

Ptr<Data const> Data::make(std::string_view head, std::string_view tail) {
  static_assert(sizeof(Data) == charsOffset + sizeof(Data::firstChars_));
  size_t const length = head.size() + tail.size();
  if (length == 0) return nullptr;
  if (length > INT32_MAX || length < head.size()) throw std::length_error("Mox::String8");
  // Short texts still need room for a whole `Data`: one byte would take 12 + 1 + 1 = 14, but 16
  // are allocated. The constructor clears `firstChars_`, so the characters are copied after it.
  void* const memory = ::operator new(std::max(sizeof(Data), charsOffset + length + 1));
  auto const data = Ptr<Data const>::adopt(new (memory) Data(static_cast<uint32_t>(length)));
  char* const chars = static_cast<char*>(memory) + charsOffset;
  std::copy(head.begin(), head.end(), chars);
  std::copy(tail.begin(), tail.end(), chars + head.size());
  chars[length] = '\0';
  return data;
}

uint32_t Data::fillReversedHash() const {
  uint32_t fnv = 2166136261u;
  for (char const c : view()) fnv = (fnv ^ static_cast<unsigned char>(c)) * 16777619u;
  uint32_t const hash = mix(fnv);
  // Racing threads store the same value, so relaxed order is enough.
  reversedHash_.store(hash, std::memory_order_relaxed);
  return hash;
}

std::ostream& operator<<(std::ostream& out, StringN<unsigned char> const& text) {
  return out << text.view();
}

String8 String8::substr(long long from, uint32_t length) const {
  if (from < 0 || from > this->length()) throwRangeException("String8::substr outside the text");
  return String8(view().substr(static_cast<size_t>(from), length));
}

String8 format(char const* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  char shortText[256];
  va_list again;
  // The first pass uses up `arguments`; a text of 256 bytes or more needs a second pass over the
  // copy.
  va_copy(again, arguments);
  int const length = std::vsnprintf(shortText, sizeof shortText, pattern, arguments);
  va_end(arguments);
  std::string text(shortText, std::min<size_t>(std::max(length, 0), sizeof shortText - 1));
  if (length >= static_cast<int>(sizeof shortText)) {
    text.resize(static_cast<size_t>(length));
    std::vsnprintf(text.data(), text.size() + 1, pattern, again);
  }
  va_end(again);
  return String8(std::string_view(text));
}

}  // namespace Mox
