/*
 * Frames records behind the committed bytes and takes sent bytes off the front. Lengths are
 * written as 0 and filled in when their section or record ends.
 */
#include "attrlog/Out.h"

#include <algorithm>

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {

Out::Out(Name peerName, Ptr<In> in, Ptr<Demuxer> demuxer)
    : peerName_(std::move(peerName)), in_(std::move(in)), demuxer_(std::move(demuxer)) {}

Out::~Out() = default;

void Out::currentPayloadSectionIs(PayloadSection section) {
  closeLength(sectionLengthAt_);
  *this << static_cast<uint8_t>(section) << uint32_t{0};
  sectionLengthAt_ = size() - 4;
}

void Out::nextPieceIs(String8::IteratorConst& position) {
  // The header already written counts against the record's limit, as does the flag byte. An empty
  // text makes one piece that is both first and last.
  size_t const room = maxMessageSize() - (size() - committed_) - sizeof(PieceFlag);
  std::string_view const rest = position.text().view().substr(position.index());
  std::string_view const piece = rest.substr(0, room);
  int const flags =
      (position.index() == 0 ? firstPiece : 0) | (piece.size() == rest.size() ? lastPiece : 0);
  *this << static_cast<uint8_t>(flags);
  append(std::as_bytes(std::span(piece)));
  position.indexInc(static_cast<int32_t>(piece.size()));
}

uint32_t Out::freeSpace() const {
  if (!hasRoom()) return 0;
  // With 250,000 of 262,144 bytes committed, 12,144 are left, but 49,152 are reported.
  return static_cast<uint32_t>(
      std::clamp<size_t>(capacity_ - committed_, leastFreeSpace, UINT32_MAX));
}

void Out::waitingDel(size_t n) {
  if (n > committed_) throwRangeException("more output is deleted than there is");
  // An unfinished record is dropped first, since moving the front would make its length positions
  // wrong.
  truncate(committed_);
  frontDel(n);
  committed_ -= n;
  lengthAt_ = sectionLengthAt_ = noLength;
}

void Out::waitingDelAll() {
  waitingDel(committed_);
  clear();
}

}  // namespace Mox::NboAttrLog
