#include "platform/Addresses.h"

#include <charconv>
#include <ostream>

#include "framework/types/MoxType.h"
#include "framework/types/Value.h"

namespace Kivu {
namespace {

/** Reads as many numbers as there are bytes, with a separator between them and nothing else. */
template <size_t count>
std::array<uint8_t, count> readBytes(std::string_view text, char separator, int base,
                                     size_t maxDigits, char const* typeName) {
  std::array<uint8_t, count> bytes;
  for (size_t i = 0; i < count; ++i) {
    if (i > 0) {
      if (!text.starts_with(separator)) Mox::throwRangeException(typeName);
      text.remove_prefix(1);
    }
    auto const end = text.data() + std::min(text.size(), maxDigits);
    auto const read = std::from_chars(text.data(), end, bytes[i], base);
    if (read.ec != std::errc()) Mox::throwRangeException(typeName);
    text.remove_prefix(static_cast<size_t>(read.ptr - text.data()));
  }
  if (!text.empty()) Mox::throwRangeException(typeName);
  return bytes;
}

Mox::String8 token(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end) {
  return Mox::sequenceToValue(it, end, static_cast<Mox::String8*>(nullptr));
}

}  // namespace

IpAddr::IpAddr(Mox::String8 const& text) {
  auto const bytes = readBytes<4>(text.view(), '.', 10, 3, "IpAddr");
  std::memcpy(&networkOrder_, bytes.data(), bytes.size());
}

Mox::String8 IpAddr::stringValue() const {
  uint32_t const n = number();
  return Mox::format("%u.%u.%u.%u", n >> 24, n >> 16 & 0xff, n >> 8 & 0xff, n & 0xff);
}

EthAddr::EthAddr(Mox::String8 const& text)
    : bytes_(readBytes<6>(text.view(), ':', 16, 2, "EthAddr")) {}

Mox::String8 EthAddr::stringValue() const {
  auto const& b = bytes_;
  return Mox::format("%02x:%02x:%02x:%02x:%02x:%02x", b[0], b[1], b[2], b[3], b[4], b[5]);
}

std::ostream& operator<<(std::ostream& out, IpAddr const& value) {
  return out << value.stringValue();
}
std::ostream& operator<<(std::ostream& out, EthAddr const& value) {
  return out << value.stringValue();
}
std::ostream& operator<<(std::ostream& out, IntfId const& value) {
  return out << value.stringValue();
}

Mox::String8 valueToStrep(IpAddr const& value) {
  return Mox::valueToStrep(value.stringValue());
}
Mox::String8 valueToStrep(EthAddr const& value) {
  return Mox::valueToStrep(value.stringValue());
}
Mox::String8 valueToStrep(IntfId const& value) {
  return Mox::valueToStrep(value.stringValue());
}

IpAddr sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       IpAddr*) {
  return IpAddr(token(it, end));
}
EthAddr sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                        EthAddr*) {
  return EthAddr(token(it, end));
}
IntfId sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       IntfId*) {
  return IntfId(token(it, end));
}

Mox::MoxType* IpAddr::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Kivu::IpAddr", &Mox::valueOps<IpAddr>);
}
Mox::MoxType* EthAddr::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Kivu::EthAddr", &Mox::valueOps<EthAddr>);
}
Mox::MoxType* IntfId::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Kivu::IntfId", &Mox::valueOps<IntfId>);
}

}  // namespace Kivu
