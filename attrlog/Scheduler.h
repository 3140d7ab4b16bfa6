// Decides which adapter of a connection is flushed next. Those that owe something wait in one
// queue and take turns, so that an entity that never rests holds up no other.
#pragma once

#include "attrlog/StreamAdapter.h"

namespace Mox::NboAttrLog {

class Scheduler {
 public:
  explicit Scheduler(Demuxer& demuxer) : demuxer_(demuxer) {}

  /** The adapter's flow-out. A new one owes the attributes from `start` on, and joins the queue. */
  FlowOut& flowOutIs(StreamAdapter& adapter, AttributeId start);
  void flowOutDel(StreamAdapter& adapter);
  /** The adapter owes its whole state. No root counts as synced until that has been sent. */
  void wholeStateIs(StreamAdapter& adapter);

  /** Sends what is owed, as far as there is room. */
  void flush();
  /** Gives one adapter its turn. */
  void flushOne(StreamAdapter& adapter);

 private:
  void flushQueue();
  void hasBeenThrough(FlowOut& flow);
  void sendSyncModes();

  Demuxer& demuxer_;
  QueueLink waiting_;
  /** Flow-outs that could not go on. They are tried again after another one has written. */
  QueueLink aside_;
  size_t wholeStates_ = 0;
};

}  // namespace Mox::NboAttrLog
