// The network's value types: addresses and interface names.
#pragma once

#include <array>
#include <compare>

#include "framework/base/Bytes.h"
#include "framework/types/Text.h"

namespace Kivu {

/** An IPv4 address: 4 bytes in network order, compared as a number. */
class IpAddr {
 public:
  static Mox::MoxType* _fwkType();

  constexpr IpAddr() = default;
  /** Makes an address from its number: 0x0a000001 is 10.0.0.1. */
  constexpr explicit IpAddr(uint32_t number) : networkOrder_(__builtin_bswap32(number)) {}
  /** Raises a range error for anything but four numbers up to 255. */
  explicit IpAddr(Mox::String8 const& text);
  IpAddr(Mox::ByteIn* in, Mox::StreamBogon) : IpAddr(in->nextU32()) {}

  constexpr uint32_t number() const { return __builtin_bswap32(networkOrder_); }
  constexpr uint32_t reversedHash() const { return Mox::mix(number()); }
  constexpr uint32_t hash() const { return Mox::bitReverse(reversedHash()); }
  Mox::String8 stringValue() const;

  constexpr bool operator==(IpAddr const&) const = default;
  constexpr std::strong_ordering operator<=>(IpAddr const& o) const {
    return number() <=> o.number();
  }

 private:
  uint32_t networkOrder_ = 0;
};

/** An Ethernet address: 6 bytes. */
class EthAddr {
 public:
  using Bytes = std::array<uint8_t, 6>;

  static Mox::MoxType* _fwkType();

  constexpr EthAddr() = default;
  constexpr explicit EthAddr(Bytes const& bytes) : bytes_(bytes) {}
  /** Raises a range error for anything but six numbers between colons, each of one or two
   *  hexadecimal digits. */
  explicit EthAddr(Mox::String8 const& text);
  EthAddr(Mox::ByteIn* in, Mox::StreamBogon) {
    for (uint8_t& byte : bytes_) byte = in->nextU8();
  }

  constexpr Bytes const& bytes() const { return bytes_; }
  constexpr uint32_t reversedHash() const {
    uint64_t number = 0;
    for (uint8_t const byte : bytes_) number = number << 8 | byte;
    return Mox::mix(static_cast<uint32_t>(number) ^ static_cast<uint32_t>(number >> 32));
  }
  constexpr uint32_t hash() const { return Mox::bitReverse(reversedHash()); }
  Mox::String8 stringValue() const;

  constexpr auto operator<=>(EthAddr const&) const = default;

 private:
  Bytes bytes_{};
};

/** An interface, by its name. The empty name is the default. */
class IntfId {
 public:
  static Mox::MoxType* _fwkType();

  IntfId() = default;
  explicit IntfId(Mox::String8 name) : name_(std::move(name)) {}
  IntfId(Mox::ByteIn* in, Mox::StreamBogon) : name_(in->nextString()) {}

  uint32_t reversedHash() const { return name_.reversedHash(); }
  uint32_t hash() const { return name_.hash(); }
  Mox::String8 const& stringValue() const { return name_; }

  bool operator==(IntfId const& other) const { return name_ == other.name_; }
  std::strong_ordering operator<=>(IntfId const& other) const { return name_ <=> other.name_; }

 private:
  Mox::String8 name_;
};

std::ostream& operator<<(std::ostream& out, IpAddr const& value);
std::ostream& operator<<(std::ostream& out, EthAddr const& value);
std::ostream& operator<<(std::ostream& out, IntfId const& value);

inline Mox::ByteOut& operator<<(Mox::ByteOut& out, IpAddr const& value) {
  return out << value.number();
}
inline Mox::ByteOut& operator<<(Mox::ByteOut& out, EthAddr const& value) {
  out.append(std::as_bytes(std::span(value.bytes())));
  return out;
}
inline Mox::ByteOut& operator<<(Mox::ByteOut& out, IntfId const& value) {
  return out << value.stringValue();
}

Mox::String8 valueToStrep(IpAddr const& value);
Mox::String8 valueToStrep(EthAddr const& value);
Mox::String8 valueToStrep(IntfId const& value);

IpAddr sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       IpAddr*);
EthAddr sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                        EthAddr*);
IntfId sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       IntfId*);

}  // namespace Kivu
