#include "platform/Pkt.h"

#include <cstring>

#include "framework/types/MoxType.h"
#include "platform/IpHdr.h"

namespace Kivu {
namespace {

constexpr uint32_t addressBytes = 12;
constexpr uint16_t vlanTagType = 0x8100;

/** Stands between the addresses and the type of what the frame carries. */
struct VlanTag {
  NetU16 type;
  /** The number is in the low 12 bits, above it a priority. */
  NetU16 vlan;
};
static_assert(sizeof(VlanTag) == 4);

VlanTag* tagOf(Pkt& frame) {
  if (frame.dataBytes() < addressBytes + sizeof(VlanTag)) return nullptr;
  auto* const tag = reinterpret_cast<VlanTag*>(frame.data() + addressBytes);
  return tag->type == vlanTagType ? tag : nullptr;
}

void need(bool isInside, char const* error) {
  if (!isInside) Mox::throwRangeException(error);
}

}  // namespace

Pkt::Pkt(void const* data, uint32_t size)
    : buffer_(new char[headroom + size]), data_(buffer_.get() + headroom), dataBytes_(size) {
  if (size != 0) std::memcpy(data_, data, size);
}

void Pkt::offsetFrontIs(uint16_t offset) {
  offsetFront_ = static_cast<uint16_t>(std::min<uint32_t>(offset, dataBytes_ - trailingBytes_));
}

void Pkt::trailingBytesIs(uint16_t count) {
  trailingBytes_ = static_cast<uint16_t>(std::min<uint32_t>(count, dataBytes_ - offsetFront_));
}

Mox::Ptr<Pkt> Pkt::copy() const {
  auto const copy = Mox::make<Pkt>(data_, dataBytes_);
  copy->offsetFront_ = offsetFront_;
  copy->trailingBytes_ = trailingBytes_;
  return copy;
}

void Pkt::addFrontData(uint32_t count) {
  need(count <= static_cast<uint32_t>(data_ - buffer_.get()),
       "Pkt::addFrontData beyond the buffer not allowed");
  data_ -= count;
  dataBytes_ += count;
  offsetFront_ = static_cast<uint16_t>(offsetFront_ + count);
}

void Pkt::delFrontData(uint32_t count) {
  need(count <= dataBytes_ - trailingBytes_, "Pkt::delFrontData beyond the data not allowed");
  data_ += count;
  dataBytes_ -= count;
  offsetFront_ = static_cast<uint16_t>(offsetFront_ - std::min<uint32_t>(offsetFront_, count));
}

void Pkt::delSharedTailData(uint32_t count) {
  need(count <= dataBytes_ - offsetFront_ - trailingBytes_,
       "Pkt::delSharedTailData beyond the data not allowed");
  dataBytes_ -= count;
}

uint16_t vlanIdFromEthPkt(Mox::Ptr<Pkt> const& frame) {
  VlanTag const* const tag = tagOf(*frame);
  return tag ? tag->vlan.value() & 0xfff : 0;
}

void stripPktVlanTag(Mox::Ptr<Pkt> const& frame) {
  if (!tagOf(*frame)) return;
  frame->delFrontData(sizeof(VlanTag));
  std::memmove(frame->data(), frame->data() - sizeof(VlanTag), addressBytes);
}

void addPktVlanTag(Mox::Ptr<Pkt> const& frame, uint16_t vlan) {
  need(frame->dataBytes() >= addressBytes, "Ethernet frame without addresses not allowed");
  frame->addFrontData(sizeof(VlanTag));
  std::memmove(frame->data(), frame->data() + sizeof(VlanTag), addressBytes);
  auto* const tag = reinterpret_cast<VlanTag*>(frame->data() + addressBytes);
  *tag = {vlanTagType, vlan};
}

Mox::MoxType* Pkt::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::objectType(type, "Kivu::Pkt");
}

}  // namespace Kivu
