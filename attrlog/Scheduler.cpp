#include "attrlog/Scheduler.h"

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {

FlowOut& Scheduler::flowOutIs(StreamAdapter& adapter, AttributeId start) {
  if (!adapter.flowOut()) enqueue(adapter.flowOutIs(start));
  return *adapter.flowOut();
}

void Scheduler::flowOutDel(StreamAdapter& adapter) {
  hasBeenThrough(*adapter.flowOut());
  adapter.flowOut()->leave();
  adapter.flowOutDel();
  if (!firstStates_.first() && !others_.first() && !aside_.first()) notedKeys_ = 0;
}

void Scheduler::wholeStateIs(StreamAdapter& adapter) {
  if (adapter.flowOut()) adapter.flowOut()->allFromIs(0);
  flowOutIs(adapter, 0).resumeId = 0;
}

void Scheduler::firstStateIs(StreamAdapter& adapter) {
  FlowOut* const flow = adapter.flowOut();
  if (!flow || std::exchange(flow->isFirstState, true)) return;
  ++owedFirstStates_;
  enqueue(*flow);
}

void Scheduler::hasBeenThrough(FlowOut& flow) {
  if (std::exchange(flow.isFirstState, false)) --owedFirstStates_;
}

void Scheduler::flush() {
  Out& out = demuxer_.out();
  if (out.isFlushing()) return;
  out.isFlushingIs(true);
  try {
    sendSyncModes();
    demuxer_.referenceRepair().sendOwedWithdrawals();
    // Another round follows only if this one has written a record, so the loop cannot spin.
    uint64_t records;
    do {
      records = out.records();
      while (aside_.first()) enqueue(static_cast<FlowOut&>(*aside_.first()));
      flushQueues();
    } while (out.records() != records && aside_.first() && out.hasRoom());
  } catch (...) {
    demuxer_.handleWriteFailure("a flush has failed");
  }
  out.isFlushingIs(false);
}

void Scheduler::flushQueues() {
  while (demuxer_.out().hasRoom()) {
    demuxer_.referenceRepair().resendReferences();
    if (!firstStates_.first() && !others_.first()) return;
    flushNext();
    sendSyncModes();
  }
}

/** The turn goes to the queue that has written less. Plain alternation would not do: one turn may
 * write a single record, and the next fill all the room. */
void Scheduler::flushNext() {
  bool const areBothWaiting = firstStates_.first() && others_.first();
  bool const isFirstState = areBothWaiting ? lead_ <= 0 : firstStates_.first() != nullptr;
  QueueLink const& queue = isFirstState ? firstStates_ : others_;
  size_t const before = demuxer_.out().waiting().size();
  flushOne(static_cast<FlowOut&>(*queue.first()).streamAdapter());
  auto const written = static_cast<int64_t>(demuxer_.out().waiting().size() - before);
  lead_ = areBothWaiting ? lead_ + (isFirstState ? written : -written) : 0;
}

void Scheduler::flushOne(StreamAdapter& adapter) {
  Ptr<StreamAdapter> const hold(&adapter);
  Ptr<FlowOut> const flow = adapter.flowOut();
  // The flow-out stays aside if the adapter is silent, or if the flush raises an error.
  aside_.append(*flow);
  if (!adapter.canFlush()) return;
  uint64_t const records = demuxer_.out().records();
  AttributeId const next = adapter.handleAttrFlowOut(flow->resumeId);
  if (adapter.flowOut() != flow) return;
  if (!flow->hasDirtyAttributes()) return flowOutDel(adapter);
  if (next == StreamAdapter::noAttribute) hasBeenThrough(*flow);
  // After a stop the next turn starts at the first attribute, because the stop may last.
  flow->resumeId = flow->isStopped() ? 0 : next;
  // A flow-out that writes nothing in two turns stays aside. One such turn is normal: it may have
  // begun behind all that is owed.
  bool const isIdle = demuxer_.out().records() == records;
  bool const isStuck = std::exchange(flow->wasIdle, isIdle) && isIdle;
  if (!flow->isStopped() && !isStuck) enqueue(*flow);
}

void Scheduler::sendSyncModes() {
  if (owedFirstStates_ == 0) demuxer_.roots().sendSyncModes();
}

}  // namespace Mox::NboAttrLog
