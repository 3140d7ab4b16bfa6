// The key of a port in a VLAN. Its text, "Vlan10Ethernet1", is what orders and hashes it; the two
// parts decide whether two keys are the same.
#pragma once

#include "framework/types/TypeTable.h"
#include "platform/Addresses.h"
#include "platform/Vlan.h"

namespace Bridging::IgmpSnooping::Proxy {

class PortKey {
 public:
  using GenericIf_ = Mox::GenericIfValue;

  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }
  Mox::MoxType* fwkType() const { return _fwkType(); }

  PortKey() = default;
  PortKey(VlanId const& vlanId, Kivu::IntfId const& intfId) : vlanId_(vlanId), intfId_(intfId) {}
  explicit PortKey(Mox::String8 text) { handleInit(std::move(text)); }
  PortKey(Mox::ByteIn* in, Mox::StreamBogon) { Mox::readValue(moxTable, this, *in); }

  VlanId vlanId() const { return vlanId_; }
  void vlanIdIs(VlanId value) { vlanId_ = value; }
  Kivu::IntfId intfId() const { return intfId_; }
  void intfIdIs(Kivu::IntfId value) { intfId_ = std::move(value); }

  Mox::String8 stringvalue() const;
  uint32_t hash() const { return stringvalue().hash(); }
  uint32_t reversedHash() const { return stringvalue().reversedHash(); }

  /** Takes over the parts from a text. The key stays as it was if that has no valid VLAN. */
  void handleInit(Mox::String8 text);

  bool operator==(PortKey const&) const = default;
  // Keys are ordered by their text, so that VLAN 10 comes before VLAN 2. Two keys with the same
  // text are not ordered.
  bool operator<(PortKey const& other) const { return stringvalue() < other.stringvalue(); }
  bool operator>(PortKey const& other) const { return other < *this; }
  bool operator<=(PortKey const& other) const { return !(other < *this); }
  bool operator>=(PortKey const& other) const { return !(*this < other); }

 private:
  static Mox::AttrTable moxAttributes[];

  VlanId vlanId_;
  Kivu::IntfId intfId_;
};

std::ostream& operator<<(std::ostream& out, PortKey const& value);
Mox::ByteOut& operator<<(Mox::ByteOut& out, PortKey const& value);
Mox::String8 valueToStrep(PortKey const& value);
/** Reads a key: any four characters in place of "Vlan", the number, and the rest as the interface.
 */
PortKey sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                        PortKey*);

}  // namespace Bridging::IgmpSnooping::Proxy

/** Gives maps an order also for different keys that have the same text, such as VLAN 1 with the
 *  interface "2x" and VLAN 12 with "x". */
template <>
struct Mox::KeyTraits<Bridging::IgmpSnooping::Proxy::PortKey> {
  using K = Bridging::IgmpSnooping::Proxy::PortKey;
  static uint32_t reversedHash(K const& key) { return key.reversedHash(); }
  static bool equal(K const& a, K const& b) { return a == b; }
  static bool less(K const& a, K const& b) {
    return a < b || (!(b < a) && a.vlanId() < b.vlanId());
  }
};
