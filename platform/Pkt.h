// Ethernet frames and their VLAN tags.
#pragma once

#include <memory>

#include "framework/attributes/Attributes.h"

namespace Kivu {

/** A frame in one buffer, which everybody who holds the frame shares. */
class Pkt : public Mox::Object {
 public:
  static Mox::MoxType* _fwkType();

  /** Copies the bytes. */
  Pkt(void const* data, uint32_t size);
  Mox::MoxType* fwkType() const override { return _fwkType(); }

  char* data() { return data_; }
  char const* data() const { return data_; }
  uint32_t dataBytes() const { return dataBytes_; }

  /** The front offset and the trailing count mark the part of the frame that its holder works on:
   *  where it begins, and how many bytes follow it. Values that do not fit make that part empty. */
  uint16_t offsetFront() const { return offsetFront_; }
  void offsetFrontIs(uint16_t offset);
  uint16_t trailingBytes() const { return trailingBytes_; }
  void trailingBytesIs(uint16_t count);

  /** A copy of the frame, in a buffer of its own. */
  Mox::Ptr<Pkt> copy() const;

  /** These add and remove bytes at the start. The front offset still points to the same byte. There
   *  is room to add the bytes that were removed before, and a VLAN tag. */
  void addFrontData(uint32_t count);
  void delFrontData(uint32_t count);
  /** Removes bytes at the end. The trailing count is kept, and now counts back from the new end. */
  void delSharedTailData(uint32_t count);

 private:
  static constexpr uint32_t headroom = 4;

  std::unique_ptr<char[]> const buffer_;
  char* data_;
  uint32_t dataBytes_;
  uint16_t offsetFront_ = 0;
  uint16_t trailingBytes_ = 0;
};

/** The VLAN number in the frame's tag. 0 without a tag. */
uint16_t vlanIdFromEthPkt(Mox::Ptr<Pkt> const& frame);
/** Removes the tag, if there is one, without moving the frame's contents. */
void stripPktVlanTag(Mox::Ptr<Pkt> const& frame);
void addPktVlanTag(Mox::Ptr<Pkt> const& frame, uint16_t vlan);

}  // namespace Kivu
