// The input of a connection as a reader sees it: the payload of one record, and nothing else.
#pragma once

#include "attrlog/Record.h"
#include "framework/objects/Entity.h"

namespace Mox::NboAttrLog {

class Demuxer;

class In : public PtrInterface, public ByteIn {
 public:
  /** Without a demuxer no reference can be read but the null one. */
  explicit In(Bytes payload = {}, Demuxer* demuxer = nullptr)
      : ByteIn(payload), demuxer_(demuxer) {}

  EntityId nextEntityId() { return EntityId::fromPeer(swapWords(nextU64())); }
  /** Leaves the id in the input. */
  EntityId peekEntityId() {
    Bytes const before = unread();
    EntityId const id = nextEntityId();
    unreadIs(before);
    return id;
  }

  /** Reads a reference. Only 0 is null: an id that is not in use raises a range error. */
  Ptr<Entity> nextEntity();
  /** Raises `AttrLogEntityException` for an entity of another type. */
  Ptr<Entity> nextEntity(MoxType const& type);
  template <class T>
  Ptr<T> nextEntity() {
    return static_cast<T*>(nextEntity(*T::_fwkType()).ptr());
  }

  /** Null once the connection is closed. */
  Demuxer* demuxer() const { return demuxer_; }
  void demuxerIs(Demuxer* demuxer) { demuxer_ = demuxer; }

  /** A host sets this where the connection serves a message channel. */
  bool isMsgChannel() const { return isMsgChannel_; }
  void isMsgChannelIs(bool on) { isMsgChannel_ = on; }

 private:
  Demuxer* demuxer_;
  bool isMsgChannel_ = false;
};

}  // namespace Mox::NboAttrLog
