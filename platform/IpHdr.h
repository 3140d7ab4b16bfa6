// Numbers in network byte order, the Internet checksum, and the header of an IPv4 packet.
#pragma once

#include <array>

#include "framework/attributes/Attributes.h"

namespace Kivu {

/** A number as it stands in a frame: in network byte order, at any address. */
template <class T>
class NetNumber {
 public:
  constexpr NetNumber(T value = 0) { valueIs(value); }

  constexpr T value() const {
    T value = 0;
    for (uint8_t const byte : bytes_) value = static_cast<T>(value << 8 | byte);
    return value;
  }
  constexpr void valueIs(T value) {
    for (size_t i = sizeof(T); i-- > 0; value = static_cast<T>(value >> 8)) {
      bytes_[i] = static_cast<uint8_t>(value);
    }
  }

  constexpr bool operator==(NetNumber other) const { return value() == other.value(); }

 private:
  std::array<uint8_t, sizeof(T)> bytes_{};
};
using NetU16 = NetNumber<uint16_t>;
using NetU32 = NetNumber<uint32_t>;

using IpTotalLen = NetU16;
using IpChecksum = NetU16;

/** The Internet checksum of the bytes. `initial` is the sum of what else it covers. */
NetU16 ipChecksumCalc(char const* data, uint16_t length, uint32_t initial);

/** The IPv4 header of a frame. It works in the frame's own bytes, and may not outlive them. */
class IpHdr : public Mox::Object {
 public:
  static constexpr uint32_t minHeaderLen = 20;

  static Mox::MoxType* _fwkType();

  explicit IpHdr(void* bytes) : fields_(*static_cast<Fields*>(bytes)) {}
  Mox::MoxType* fwkType() const override { return _fwkType(); }

  char const* bytes() const { return reinterpret_cast<char const*>(&fields_); }
  uint32_t headerLen() const { return (fields_.versionAndLength & 0xf) * 4; }
  /** The bytes behind the header, by its total length. 0 when the header contradicts itself. */
  uint32_t payloadLen() const;

  IpTotalLen totalLen() const { return fields_.totalLen; }
  void totalLenIs(IpTotalLen length) { fields_.totalLen = length; }
  IpChecksum checksum() const { return fields_.checksum; }
  void checksumIs(IpChecksum checksum) { fields_.checksum = checksum; }
  /** The checksum of the header as it stands. To get a new checksum, set the old one to 0 first. */
  IpChecksum computedChecksum() const;

 private:
  struct Fields {
    uint8_t versionAndLength;
    uint8_t typeOfService;
    IpTotalLen totalLen;
    std::array<uint8_t, 6> identificationToProtocol;
    IpChecksum checksum;
    std::array<uint8_t, 8> addresses;
  };
  static_assert(sizeof(Fields) == minHeaderLen && alignof(Fields) == 1);

  Fields& fields_;
};

}  // namespace Kivu
