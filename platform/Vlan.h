// VLAN numbers.
#pragma once

#include <compare>

#include "framework/base/Bytes.h"
#include "framework/types/Text.h"

namespace Bridging {

/** A 16-bit VLAN number from `min` to 4094. `raw` makes one without checking the range, because
 *  collections and peers also carry other numbers. */
template <class Derived, uint16_t min, uint16_t initial>
class VlanNumber {
 public:
  static Derived raw(uint16_t number) {
    Derived vlan;
    vlan.value_ = number;
    return vlan;
  }

  uint16_t value() const { return value_; }
  uint32_t reversedHash() const { return value_ * 0x9E3779B1u; }
  uint32_t hash() const { return Mox::bitReverse(reversedHash()); }
  Mox::String8 stringValue() const { return Mox::format("%u", value_); }

  friend bool operator==(Derived const& a, Derived const& b) { return a.value_ == b.value_; }
  friend std::strong_ordering operator<=>(Derived const& a, Derived const& b) {
    return a.value_ <=> b.value_;
  }
  friend Mox::ByteOut& operator<<(Mox::ByteOut& out, Derived const& vlan) {
    return out << vlan.value_;
  }

 protected:
  VlanNumber() = default;
  VlanNumber(uint32_t number, char const* error) : value_(static_cast<uint16_t>(number)) {
    if (number < min || number > 4094) Mox::throwRangeException(error);
  }

 private:
  uint16_t value_ = initial;
};

class VlanId : public VlanNumber<VlanId, 1, 1> {
 public:
  static Mox::MoxType* _fwkType();

  VlanId() = default;
  VlanId(uint32_t number) : VlanNumber(number, "VlanId::value < 1 or > 4094 not allowed") {}
  explicit VlanId(Mox::String8 const& text);
  VlanId(Mox::ByteIn* in, Mox::StreamBogon) : VlanId(in->nextU16()) {}
};

/** A VLAN number, or 0 for no VLAN, which is the default. */
class VlanIdOrNone : public VlanNumber<VlanIdOrNone, 0, 0> {
 public:
  static Mox::MoxType* _fwkType();

  VlanIdOrNone() = default;
  VlanIdOrNone(uint32_t number) : VlanNumber(number, "VlanIdOrNone::value > 4094 not allowed") {}
  explicit VlanIdOrNone(Mox::String8 const& text);
  VlanIdOrNone(Mox::ByteIn* in, Mox::StreamBogon) : VlanIdOrNone(in->nextU16()) {}
};

std::ostream& operator<<(std::ostream& out, VlanId const& value);
std::ostream& operator<<(std::ostream& out, VlanIdOrNone const& value);

Mox::String8 valueToStrep(VlanId const& value);
Mox::String8 valueToStrep(VlanIdOrNone const& value);

VlanId sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       VlanId*);
VlanIdOrNone sequenceToValue(Mox::String8::IteratorConst& it,
                             Mox::String8::IteratorConst const& end, VlanIdOrNone*);

}  // namespace Bridging
