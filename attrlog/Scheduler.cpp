#include "attrlog/Scheduler.h"

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {

FlowOut& Scheduler::flowOutIs(StreamAdapter& adapter, AttributeId start) {
  if (!adapter.flowOut()) waiting_.append(adapter.flowOutIs(start));
  return *adapter.flowOut();
}

void Scheduler::flowOutDel(StreamAdapter& adapter) {
  hasBeenThrough(*adapter.flowOut());
  adapter.flowOut()->leave();
  adapter.flowOutDel();
}

void Scheduler::wholeStateIs(StreamAdapter& adapter) {
  if (adapter.flowOut()) adapter.flowOut()->allFromIs(0);
  FlowOut& flow = flowOutIs(adapter, 0);
  flow.resumeId = 0;
  if (!std::exchange(flow.isWholeState, true)) ++wholeStates_;
}

void Scheduler::hasBeenThrough(FlowOut& flow) {
  if (std::exchange(flow.isWholeState, false)) --wholeStates_;
}

void Scheduler::flush() {
  Out& out = demuxer_.out();
  if (out.isFlushing()) return;
  out.isFlushingIs(true);
  try {
    sendSyncModes();
    demuxer_.roots().sendOwedWithdrawals();
    // Each further round needs a record from the one before, so this cannot spin.
    uint64_t records;
    do {
      records = out.records();
      waiting_.appendAll(aside_);
      flushQueue();
    } while (out.records() != records && aside_.first() && out.hasRoom());
  } catch (...) {
    demuxer_.handleWriteFailure("a flush has failed");
  }
  out.isFlushingIs(false);
}

void Scheduler::flushQueue() {
  while (demuxer_.out().hasRoom()) {
    demuxer_.roots().resendReferences();
    if (!waiting_.first()) return;
    flushOne(static_cast<FlowOut&>(*waiting_.first()).streamAdapter());
    sendSyncModes();
  }
}

void Scheduler::flushOne(StreamAdapter& adapter) {
  Ptr<StreamAdapter> const hold(&adapter);
  Ptr<FlowOut> const flow = adapter.flowOut();
  // It stays there if it is silent, or if the flush raises an error.
  aside_.append(*flow);
  if (!adapter.canFlush()) return;
  uint64_t const records = demuxer_.out().records();
  AttributeId const next = adapter.handleAttrFlowOut(flow->resumeId);
  if (adapter.flowOut() != flow) return;
  if (!flow->hasDirtyAttributes()) return flowOutDel(adapter);
  if (next == 0) hasBeenThrough(*flow);
  // A stop may last, and must not keep back the attributes before it.
  flow->resumeId = flow->isStopped() ? 0 : next;
  // One turn may write nothing because it began behind all that is owed. Two in a row are stuck.
  bool const isIdle = demuxer_.out().records() == records;
  bool const isStuck = std::exchange(flow->wasIdle, isIdle) && isIdle;
  if (!flow->isStopped() && !isStuck) waiting_.append(*flow);
}

void Scheduler::sendSyncModes() {
  if (wholeStates_ == 0) demuxer_.roots().sendSyncModes();
}

}  // namespace Mox::NboAttrLog
