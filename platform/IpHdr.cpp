#include "platform/IpHdr.h"

#include "framework/types/MoxType.h"

namespace Kivu {

NetU16 ipChecksumCalc(char const* data, uint16_t length, uint32_t initial) {
  uint64_t sum = initial;
  auto const* const bytes = reinterpret_cast<uint8_t const*>(data);
  for (uint32_t i = 0; i < length; ++i) sum += i % 2 == 0 ? bytes[i] << 8 : bytes[i];
  while (sum > 0xffff) sum = (sum & 0xffff) + (sum >> 16);
  return static_cast<uint16_t>(~sum);
}

uint32_t IpHdr::payloadLen() const {
  uint32_t const total = totalLen().value();
  return headerLen() < minHeaderLen || total < headerLen() ? 0 : total - headerLen();
}

IpChecksum IpHdr::computedChecksum() const {
  return ipChecksumCalc(bytes(), static_cast<uint16_t>(headerLen()), 0);
}

Mox::MoxType* IpHdr::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::objectType(type, "Kivu::IpHdr");
}

}  // namespace Kivu
