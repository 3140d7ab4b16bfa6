/*
 * Turns a key into text and back, and writes it to streams. stringvalue() builds the text, and
 * sequenceToValue() takes it apart again for handleInit().
 */
#include "model/PortKey.h"

#include <ostream>

namespace Bridging::IgmpSnooping::Proxy {

Mox::String8 PortKey::stringvalue() const {
  return "Vlan" + vlanId_.stringValue() + intfId_.stringValue();
}

void PortKey::handleInit(Mox::String8 text) {
  Mox::String8::IteratorConst it(text, 0);
  Mox::String8::IteratorConst const end(text, static_cast<int32_t>(text.length()));
  *this = sequenceToValue(it, end, this);
}

std::ostream& operator<<(std::ostream& out, PortKey const& value) {
  return out << value.stringvalue();
}

Mox::ByteOut& operator<<(Mox::ByteOut& out, PortKey const& value) {
  return Mox::writeValue(PortKey::moxTable, &value, out);
}

Mox::String8 valueToStrep(PortKey const& value) {
  return value.stringvalue();
}

PortKey sequenceToValue(Mox::String8::IteratorConst& it, Mox::String8::IteratorConst const& end,
                        PortKey*) {
  constexpr int32_t wordLength = 4;
  if (it.index() >= end.index()) return {};
  // A text shorter than the word is skipped to its end: "Vl" moves on by 2, not 4.
  it.indexInc(std::min(wordLength, end.index() - it.index()));
  VlanId const vlanId(Mox::dectol(it, end));
  uint32_t const restLength = static_cast<uint32_t>(end.index() - it.index());
  Kivu::IntfId const intfId(it.text().substr(it.index(), restLength));
  it.indexInc(static_cast<int32_t>(restLength));
  return {vlanId, intfId};
}

}  // namespace Bridging::IgmpSnooping::Proxy
