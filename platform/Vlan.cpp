#include "platform/Vlan.h"

#include <ostream>

#include "framework/types/MoxType.h"
#include "framework/types/Value.h"

namespace Bridging {
namespace {

/** A number outside 32 bits is as wrong as 4095, and gives the same error. */
template <class Vlan>
Vlan read(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end) {
  Mox::needString(it, end, " ");
  return Vlan(Mox::dectol(it, end));
}

template <class Vlan>
Vlan fromText(Mox::String8 const& text) {
  return Mox::strepToValue<Vlan>(text);
}

}  // namespace

VlanId::VlanId(Mox::String8 const& text) : VlanId(fromText<VlanId>(text)) {}
VlanIdOrNone::VlanIdOrNone(Mox::String8 const& text) : VlanIdOrNone(fromText<VlanIdOrNone>(text)) {}

std::ostream& operator<<(std::ostream& out, VlanId const& value) {
  return out << value.value();
}
std::ostream& operator<<(std::ostream& out, VlanIdOrNone const& value) {
  return out << value.value();
}

Mox::String8 valueToStrep(VlanId const& value) {
  return value.stringValue();
}
Mox::String8 valueToStrep(VlanIdOrNone const& value) {
  return value.stringValue();
}

VlanId sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                       VlanId*) {
  return read<VlanId>(it, end);
}
VlanIdOrNone sequenceToValue(Mox::String8::IteratorConst& it,
                             Mox::String8::IteratorConst const& end, VlanIdOrNone*) {
  return read<VlanIdOrNone>(it, end);
}

Mox::MoxType* VlanId::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Bridging::VlanId", &Mox::valueOps<VlanId>);
}
Mox::MoxType* VlanIdOrNone::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Bridging::VlanIdOrNone", &Mox::valueOps<VlanIdOrNone>);
}

}  // namespace Bridging
