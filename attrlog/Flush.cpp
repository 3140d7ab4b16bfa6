// How a stream adapter sends what its flow-out owes: attribute by attribute, for as long as there
// is room. A flush calls no listener, so the entity does not change under it.

#include "attrlog/Demuxer.h"

namespace Mox {

using namespace NboAttrLog;

FlowOut& StreamAdapter::flowOutIs(AttributeId start) {
  flowOut_ = make<FlowOut>(*this, log_, start);
  flagIs(lazyFlowOutFlag, false);
  return *flowOut_;
}

void StreamAdapter::flowOutDel() {
  flowOut_ = nullptr;
  flagIs(lazyFlowOutFlag, true);
}

bool StreamAdapter::canFlush() const {
  return !isSilent() && !has(transactionMark) && !has(activeFlag) && !has(syncModePropagationFlag);
}

void StreamAdapter::freeResyncState(FlowOut& flow) {
  if (Attribute const* const a = log_.attribute(flow.attrId)) flow.freeResyncState(*a);
}

AttributeId StreamAdapter::handleAttrFlowOut(AttributeId fromId) {
  Ptr<FlowOut> const flow = flowOut_;
  if (!flow || !canFlush()) return 0;
  HandlingScheduledFlowOutAnchor const anchor(*this, true);
  flow->moxDataBits &= ~FlowOut::stopBit;
  while (Attribute const* const aborted = flow->pendingAbortDel()) {
    sendTransactionMarker(aborted->id, AttrTransactionType::abort, 0);
  }
  if (flow->owesAnnouncement && !flushAnnouncement()) return orphanId;

  std::span<Attribute const> const all = log_.attributes();
  if (all.empty()) return 0;
  bool const isFromStart = static_cast<SignedId>(fromId) < static_cast<SignedId>(all.front().id);
  if (isFromStart && !continueFlowOut()) return all.front().id;
  for (Attribute const* a = isFromStart ? all.data() : log_.attribute(fromId); a; ++a) {
    flow->attrId = a->id;
    bool const isComplete = flushAttribute(*a, *flow);
    if (flow->isStopped()) return a->id;
    if (a == &all.back()) return isComplete ? 0 : a->id;
    if (continueFlowOut()) continue;
    if (!isComplete) return a->id;
    bool const isSingle = a->kind == Attribute::scalar || a->kind == Attribute::singleChild;
    return isSingle || flow->hasDirtyAttributes() ? a[1].id : 0;
  }
  return 0;
}

bool StreamAdapter::flushAnnouncement() {
  FlowOut& flow = *flowOut_;
  try {
    doSerializeOrphan();
    flow.owesAnnouncement = false;
  } catch (EntityIdUnavailableException const&) {
    flow.moxDataBits |= FlowOut::stopBit;
  }
  return !flow.owesAnnouncement;
}

/** Returns false if the attribute is to be taken up again where it was left. */
bool StreamAdapter::flushAttribute(Attribute const& a, FlowOut& flow) {
  if (a.isCollection()) return moxHandleSerializeColl(a, flow);
  if (!flow.isDirty(a)) return true;
  if (isEcho(a)) return a.kind != Attribute::string;
  needWritable(a);
  // A writer that cannot finish sets the bit again.
  flow.isDirtyIs(a, false);
  if (a.kind == Attribute::string) return moxHandleSerialize(a);
  write(a, {});
  return true;
}

/** Sends the full copy of a collection if that is owed, and then the keys that have changed. */
bool StreamAdapter::moxHandleSerializeColl(Attribute const& a, FlowOut& flow) {
  if (flow.hasSynced(a) && !flow.dirtyKeys(a)) return true;
  if (isEcho(a)) return false;
  needWritable(a);
  if (!flow.hasSynced(a)) {
    if (!(flow.moxDataBits & FlowOut::noFullCopyBit) && !copyCollection(a, flow)) return false;
    sendTransactionMarker(a.id, AttrTransactionType::end, 0);
    flow.hasSyncedIs(a, true);
    flow.freeResyncState(a);
  }
  return sendDirtyKeys(a, flow);
}

/** Sends the entries from the bookmark on. Returns false if it has left another bookmark. */
bool StreamAdapter::copyCollection(Attribute const& a, FlowOut& flow) {
  Value const bookmark = flow.bookmark(a);
  if (!bookmark) sendTransactionMarker(a.id, AttrTransactionType::begin, 0);
  auto it = a.table->collection(entity()).begin(bookmark);
  bool const hasDirtyKeys = flow.dirtyKeys(a) != nullptr;
  while (it) {
    AnyValue const key = it.entry().key();
    if (hasDirtyKeys) flow.dirtyKeyDel(a, key);
    moxHandleSerializeSing(a, key, it.entry().value());
    if (flow.isStopped()) break;
    it.advance();
    if (!continueFlowOut()) break;
  }
  if (it) flow.bookmarkIs(a, it.entry().key());
  return !it;
}

/** The walk goes on from its bookmark and ends at the last key, whatever has become dirty behind
 * it. Otherwise a few restless keys would hold up all the others, and the later attributes. */
bool StreamAdapter::sendDirtyKeys(Attribute const& a, FlowOut& flow) {
  AnyValue key(flow.bookmark(a));
  flow.freeResyncState(a);
  while (FlowOut::KeySet const* const keys = flow.dirtyKeys(a)) {
    auto const next = key ? keys->lower_bound(key) : keys->begin();
    if (next == keys->end()) break;
    key = *next;
    if (!continueFlowOut()) {
      flow.bookmarkIs(a, key);
      return false;
    }
    flow.dirtyKeyDel(a, key);
    write(a, key);
    if (flow.isStopped()) return false;
  }
  return true;
}

}  // namespace Mox
