// The byte form of values, in which they travel between processes. Numbers are big-endian.
//
// A class takes part with a writer and a constructor:
//
//   ByteOut& operator<<(ByteOut& out, IpAddr const& value);
//   IpAddr(ByteIn* in, StreamBogon);
#pragma once

#include <bit>
#include <cstring>
#include <memory>
#include <span>
#include <type_traits>

#include "framework/base/String8.h"

namespace Mox {

using Bytes = std::span<std::byte const>;

/** Selects the constructor that reads a value from bytes. */
enum class StreamBogon {};

/** Turns the machine's byte order into the big-endian one, and back. */
template <std::unsigned_integral T>
constexpr T bigEndian(T n) {
  if constexpr (std::endian::native == std::endian::big || sizeof n == 1) return n;
  if constexpr (sizeof n == 2) return __builtin_bswap16(n);
  if constexpr (sizeof n == 4) return __builtin_bswap32(n);
  if constexpr (sizeof n == 8) return __builtin_bswap64(n);
}

template <std::unsigned_integral T>
void storeBigEndian(std::byte* place, T n) {
  n = bigEndian(n);
  std::memcpy(place, &n, sizeof n);
}

template <std::unsigned_integral T>
T loadBigEndian(std::byte const* place) {
  T n;
  std::memcpy(&n, place, sizeof n);
  return bigEndian(n);
}

/** A queue of bytes: they are written at its end, and taken from its front. */
class ByteOut {
 public:
  /** Valid until the next change. */
  Bytes bytes() const { return {front_, end_}; }
  size_t size() const { return static_cast<size_t>(end_ - front_); }

  /** Appends `n` bytes, which the caller fills. */
  std::byte* extend(size_t n) {
    if (static_cast<size_t>(limit_ - end_) < n) makeRoom(n);
    return std::exchange(end_, end_ + n);
  }
  void append(Bytes bytes) {
    if (!bytes.empty()) std::memcpy(extend(bytes.size()), bytes.data(), bytes.size());
  }
  /** Replaces four bytes. It is for a length that is known only after its data has been written. */
  void overwrite(size_t position, uint32_t n) { storeBigEndian(front_ + position, n); }

  void truncate(size_t size) { end_ = front_ + size; }
  void frontDel(size_t n) {
    front_ += n;
    if (front_ == end_) front_ = end_ = memory_.get();
  }
  /** Drops all bytes, and frees the memory. */
  void clear();

 private:
  void makeRoom(size_t n);

  std::unique_ptr<std::byte[]> memory_;
  std::byte* front_ = nullptr;
  std::byte* end_ = nullptr;
  std::byte* limit_ = nullptr;
};

/** `bool` takes one byte, and an enumeration four. */
template <class T>
requires std::is_arithmetic_v<T> || std::is_enum_v<T> ByteOut& operator<<(ByteOut& out, T value) {
  if constexpr (std::is_same_v<T, bool>) {
    return out << static_cast<uint8_t>(value);
  } else if constexpr (std::is_enum_v<T>) {
    return out << static_cast<uint32_t>(value);
  } else if constexpr (std::is_floating_point_v<T>) {
    return out << std::bit_cast<uint64_t>(value);
  } else {
    storeBigEndian(out.extend(sizeof value), static_cast<std::make_unsigned_t<T>>(value));
    return out;
  }
}

/** The length as a `u32`, then the characters. */
ByteOut& operator<<(ByteOut& out, String8 const& text);

/** Reads bytes that live elsewhere. Reading past their end raises a range error. */
class ByteIn {
 public:
  explicit ByteIn(Bytes bytes = {}) : unread_(bytes) {}

  /** To look ahead, a reader notes what is unread and puts it back afterwards. */
  Bytes unread() const { return unread_; }
  void unreadIs(Bytes bytes) { unread_ = bytes; }

  Bytes nextBytes(size_t n) {
    if (n > unread_.size()) throwRangeException("premature end of input");
    return std::exchange(unread_, unread_.subspan(n)).first(n);
  }
  bool nextbool() { return nextU8() != 0; }
  uint8_t nextU8() { return next<uint8_t>(); }
  uint16_t nextU16() { return next<uint16_t>(); }
  uint32_t nextU32() { return next<uint32_t>(); }
  uint64_t nextU64() { return next<uint64_t>(); }
  int32_t nextint() { return static_cast<int32_t>(nextU32()); }
  double nextSeconds() { return std::bit_cast<double>(nextU64()); }
  String8 nextString();

  /** A value of any type that has a byte form. An enumeration's number is taken as it comes. */
  template <class T>
  T next() {
    if constexpr (std::is_same_v<T, bool>) {
      return nextbool();
    } else if constexpr (std::is_unsigned_v<T>) {
      return loadBigEndian<T>(nextBytes(sizeof(T)).data());
    } else if constexpr (std::is_enum_v<T>) {
      return static_cast<T>(nextU32());
    } else if constexpr (std::is_floating_point_v<T>) {
      return nextSeconds();
    } else if constexpr (std::is_base_of_v<String8, T>) {
      return nextString();
    } else {
      return T(this, StreamBogon());
    }
  }

 private:
  Bytes unread_;
};

template <class T>
concept HasByteForm = std::is_arithmetic_v<T> || std::is_enum_v<T> ||
    std::is_base_of_v<String8, T> || std::is_constructible_v<T, ByteIn*, StreamBogon>;

inline std::string_view charsOf(Bytes bytes) {
  return {reinterpret_cast<char const*>(bytes.data()), bytes.size()};
}

}  // namespace Mox
