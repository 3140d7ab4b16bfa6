// Decides which adapter of a connection is flushed next. Those that owe something wait in a queue
// and take turns, so that an entity that never rests holds up no other.
//
// A first state is the whole state of a root that was just published, or of a child that a first
// state announces. No root is called synced while one is owed. So first states have a queue of
// their own, which gets half of the bytes however many restless entities wait in the other.
#pragma once

#include "attrlog/StreamAdapter.h"

namespace Mox::NboAttrLog {

class Scheduler {
 public:
  explicit Scheduler(Demuxer& demuxer) : demuxer_(demuxer) {}

  /** The adapter's flow-out. A new one owes the attributes from `start` on, and joins the queue. */
  FlowOut& flowOutIs(StreamAdapter& adapter, AttributeId start);
  void flowOutDel(StreamAdapter& adapter);
  /** The adapter owes its whole state. */
  void wholeStateIs(StreamAdapter& adapter);
  /** What the adapter owes, if anything, is a first state. */
  void firstStateIs(StreamAdapter& adapter);

  /** Sends what is owed, as far as there is room. */
  void flush();
  /** Gives one adapter its turn. */
  void flushOne(StreamAdapter& adapter);

  // Keys come from packets, so behind a stalled peer there would be no end to the dirty ones. A
  // collection that has a surplus of them over its entries is therefore copied whole instead.

  /** The surplus is large, because a copy deletes at the peer what another writer has just added
   * there. */
  static constexpr size_t usualSurplus = 1024;
  /** Thousands of collections could each hold the usual surplus, so a connection that has noted
   *  many keys allows less until it has caught up. */
  size_t surplus() const { return notedKeys_ < manyKeys ? usualSurplus : tightSurplus; }
  void notedKeysInc() { ++notedKeys_; }

 private:
  static constexpr size_t tightSurplus = 16;
  static constexpr uint64_t manyKeys = 32768;

  void enqueue(FlowOut& flow) { (flow.isFirstState ? firstStates_ : others_).append(flow); }
  void flushQueues();
  void flushNext();
  void hasBeenThrough(FlowOut& flow);
  void sendSyncModes();

  Demuxer& demuxer_;
  QueueLink firstStates_;
  QueueLink others_;
  /** Flow-outs that could not go on. They are tried again after another one has written. */
  QueueLink aside_;
  /** Counts those that stand aside too. */
  size_t owedFirstStates_ = 0;
  /** How many bytes the first states have written more than the others, since both have waited. */
  int64_t lead_ = 0;
  /** The keys that have become dirty since the queues were last empty. */
  uint64_t notedKeys_ = 0;
};

}  // namespace Mox::NboAttrLog
