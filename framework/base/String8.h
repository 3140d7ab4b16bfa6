// Counted, shared, immutable texts: `String8` for values and messages, `Name` for names.
#pragma once

#include <compare>
#include <cstring>
#include <iosfwd>
#include <string_view>

#include "framework/base/Hash.h"
#include "framework/base/Ptr.h"
#include "framework/base/PtrInterface.h"

namespace Mox {

/** A text of `Char`s. Only the one of 8-bit characters is defined. */
template <class Char>
class StringN;

template <>
class StringN<unsigned char> {
 public:
  class Data;
  class IteratorBase;

  /** The data of the empty text, which holds a null pointer. It is never counted, so threads do not
   *  contend for its reference word. */
  static Data const nullStringData_;

  StringN() = default;

  inline Data const& data() const;
  inline uint32_t length() const;
  inline std::string_view view() const;
  /** The characters, with a NUL behind them. */
  inline char const* charPtr() const;
  inline uint32_t hash() const;
  inline uint32_t reversedHash() const;
  /** Keeps the text for ever, so that threads may copy it although counts are not atomic. */
  inline void neverDispose() const;

 protected:
  explicit StringN(Ptr<Data const> data) : data_(std::move(data)) {}

 private:
  Ptr<Data const> data_;
};

/** One block holds the reference word, the length, the cached hash, the characters and a NUL. */
class StringN<unsigned char>::Data : public VFPtrInterface {
 public:
  /** The data of `head` followed by `tail`; null for an empty text. Raises std::length_error above
   * 2^31 - 1 bytes. */
  static Ptr<Data const> make(std::string_view head, std::string_view tail = {});

  uint32_t length() const { return length_; }
  char const* chars() const { return reinterpret_cast<char const*>(this) + charsOffset; }
  std::string_view view() const { return {chars(), length_}; }

  uint32_t reversedHash() const {
    uint32_t const known = reversedHash_.load(std::memory_order_relaxed);
    return known ? known : fillReversedHash();
  }

  bool operator==(Data const& other) const { return this == &other || view() == other.view(); }
  /** Texts are ordered by their unsigned bytes; a prefix comes first. */
  bool operator<(Data const& other) const { return view() < other.view(); }

  void referencesDec() const {
    if ((referencesAdd(~0u) & zeroTestBits) == 0) ::operator delete(const_cast<Data*>(this));
  }

 private:
  friend class StringN;
  static constexpr size_t charsOffset = 12;

  constexpr explicit Data(uint32_t length) : length_(length) {}
  uint32_t fillReversedHash() const;

  uint32_t length_;
  mutable std::atomic<uint32_t> reversedHash_{0};
  char firstChars_[4] = {};
};

inline StringN<unsigned char>::Data const& StringN<unsigned char>::data() const {
  return data_ ? *data_ : nullStringData_;
}
inline uint32_t StringN<unsigned char>::length() const {
  return data_ ? data_->length() : 0;
}
inline std::string_view StringN<unsigned char>::view() const {
  return data().view();
}
inline char const* StringN<unsigned char>::charPtr() const {
  return data().chars();
}
inline uint32_t StringN<unsigned char>::reversedHash() const {
  return data().reversedHash();
}
inline void StringN<unsigned char>::neverDispose() const {
  if (data_) data_->neverDispose();
}
inline uint32_t StringN<unsigned char>::hash() const {
  return bitReverse(reversedHash());
}

inline bool operator==(StringN<unsigned char> const& a, StringN<unsigned char> const& b) {
  return a.data() == b.data();
}
inline std::strong_ordering operator<=>(StringN<unsigned char> const& a,
                                        StringN<unsigned char> const& b) {
  return a.view() <=> b.view();
}
/** A null pointer stands for the empty text. */
inline bool operator==(StringN<unsigned char> const& a, char const* b) {
  return a.view() == std::string_view(b ? b : "");
}
/** Writes the bare characters. */
std::ostream& operator<<(std::ostream& out, StringN<unsigned char> const& text);

class String8 : public StringN<unsigned char> {
 public:
  class Iterator;
  class IteratorConst;

  String8() = default;
  /** A null pointer stands for the empty text. */
  String8(char const* text) : String8(std::string_view(text ? text : "")) {}
  explicit String8(std::string_view text) : StringN(Data::make(text)) {}
  /** The rest of the iterator's text. */
  explicit String8(IteratorConst const& it);

  String8 operator+(String8 const& tail) const { return String8(Data::make(view(), tail.view())); }
  String8 operator+(char const* tail) const { return *this + String8(tail); }

  /** At most `length` bytes from `from` on, which must lie in the text or at its end. */
  String8 substr(long long from, uint32_t length) const;

 private:
  explicit String8(Ptr<Data const> data) : StringN(std::move(data)) {}
};

inline String8 operator+(char const* head, String8 const& tail) {
  return String8(head) + tail;
}

/** The name of an entity, or a key that is one. */
class Name : public String8 {
 public:
  static MoxType* _fwkType();

  using String8::String8;
  Name(String8 const& text) : String8(text) {}
};

/** A position in a text, counted in bytes. */
class StringN<unsigned char>::IteratorBase {
 public:
  String8 const& text() const { return text_; }
  int32_t index() const { return index_; }
  /** Whether the position is at or behind the end of the text. A negative one never is. */
  bool eot() const { return index_ >= 0 && static_cast<uint32_t>(index_) >= text_.length(); }
  char operator*() const { return text_.charPtr()[index_]; }
  void indexInc(int32_t n = 1) { index_ += n; }

 protected:
  IteratorBase() = default;
  IteratorBase(String8 text, int32_t index) : text_(std::move(text)), index_(index) {}

 private:
  String8 text_;
  int32_t index_ = 0;
};

class String8::Iterator : public StringN<unsigned char>::IteratorBase {
 public:
  Iterator() = default;
  Iterator(String8 text, int32_t index) : IteratorBase(std::move(text), index) {}
};

class String8::IteratorConst : public StringN<unsigned char>::IteratorBase {
 public:
  IteratorConst() = default;
  IteratorConst(String8 text, int32_t index) : IteratorBase(std::move(text), index) {}
};

inline String8::String8(IteratorConst const& it)
    : String8(it.text().substr(it.index(), 0xffffffff)) {}

/** The path of an entity from its root. */
class EntityUriPath {
 public:
  explicit EntityUriPath(String8 path) : path_(std::move(path)) {}
  String8 const& path() const { return path_; }

 private:
  String8 path_;
};

/** A text from a printf pattern. */
[[gnu::format(printf, 1, 2)]] String8 format(char const* pattern, ...);

}  // namespace Mox
