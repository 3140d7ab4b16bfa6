// The output of a connection: the records that wait to be sent, and the room that is left for more.
//
//   out.nextHeaderIs({id, attribute});
//   out << TransactToken::open << key << value << TransactToken::commit;
//
// A record that is not committed leaves nothing behind.
#pragma once

#include "attrlog/In.h"

namespace Mox::NboAttrLog {

enum class TransactToken { open = 1, commit = 3 };

class Out : public PtrInterface, public ByteOut {
 public:
  static constexpr size_t initialCapacity = 256 * 1024;
  /** There is at least this much free space whenever there is room. */
  static constexpr uint32_t leastFreeSpace = 49152;

  Out(Name peerName, Ptr<In> in, Ptr<Demuxer> demuxer);
  ~Out() override;

  Name const& peerName() const { return peerName_; }
  /** The input of the same connection. */
  Ptr<In> const& reverseLog() const { return in_; }
  /** Also after the connection was closed. */
  Demuxer& demuxer() const { return *demuxer_; }
  bool isClosed() const { return !in_->demuxer(); }

  // Writing a record. It never fails for lack of room.

  void nextHeaderIs(MsgHeader const& header) {
    truncate(committed_);
    lengthAt_ = header.length.isVariable ? committed_ + MsgHeader::size : noLength;
    sectionLengthAt_ = noLength;
    std::byte* const at = extend(MsgHeader::size + (header.length.isVariable ? 4 : 0));
    storeBigEndian(at + MsgHeader::entityIdAt, swapWords(header.entityId.value));
    storeBigEndian(at + MsgHeader::attributeIdAt, static_cast<uint32_t>(header.attributeId));
    at[MsgHeader::flagAt] = std::byte{header.length.isVariable};
    storeBigEndian(at + MsgHeader::lengthAt, header.length.fixed);
    storeBigEndian(at + MsgHeader::kindAt, static_cast<uint32_t>(header.kind));
    at[MsgHeader::size - 1] = std::byte{0};
  }
  /** What is written from now on belongs to this section of an orphan announcement. */
  void currentPayloadSectionIs(PayloadSection section);
  /** Writes as much of the text as one record takes, and moves the position behind that. */
  void nextPieceIs(String8::IteratorConst& position);
  void tokenIs(TransactToken token) {
    if (token != TransactToken::commit) return;
    closeLength(sectionLengthAt_);
    closeLength(lengthAt_);
    committed_ = size();
    ++records_;
  }
  /** The size of the largest record that holds a piece of a string. */
  virtual uint32_t maxMessageSize() const { return 32768; }
  /** How many records were committed. */
  uint64_t records() const { return records_; }

  // Room.

  void capacityIs(size_t capacity) { capacity_ = capacity; }
  bool hasRoom() const { return committed_ < capacity_; }
  /** 0 without room. */
  uint32_t freeSpace() const;
  /** Whether a writer may write. Inside a flush it always may, and only the flush looks at the
   *  room. */
  bool hasSufficientBuffer() const { return hasRoom() || isFlushing_; }
  bool isFlushing() const { return isFlushing_; }
  void isFlushingIs(bool on) { isFlushing_ = on; }

  // Sending.

  Bytes waiting() const { return bytes().first(committed_); }
  void waitingDel(size_t n);
  void waitingDelAll();

 private:
  static constexpr size_t noLength = SIZE_MAX;

  /** Fills in a length: that of all that stands behind it. */
  void closeLength(size_t at) {
    if (at != noLength) overwrite(at, static_cast<uint32_t>(size() - at - 4));
  }

  Name const peerName_;
  Ptr<In> const in_;
  Ptr<Demuxer> const demuxer_;
  size_t capacity_ = initialCapacity;
  size_t committed_ = 0;
  size_t lengthAt_ = noLength;
  size_t sectionLengthAt_ = noLength;
  uint64_t records_ = 0;
  bool isFlushing_ = false;
};

template <class T>
Out& operator<<(Out& out, T const& item) {
  if constexpr (std::is_same_v<T, TransactToken>) {
    out.tokenIs(item);
  } else {
    static_cast<ByteOut&>(out) << item;
  }
  return out;
}

template <class T>
Ptr<Out> const& operator<<(Ptr<Out> const& out, T const& item) {
  *out << item;
  return out;
}

}  // namespace Mox::NboAttrLog
