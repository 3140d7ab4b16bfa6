// How a stream adapter sends what its flow-out owes: attribute by attribute, for as long as there
// is room. A flush calls no listener, so the entity does not change under it.

#include "attrlog/Demuxer.h"

namespace Mox {

using namespace NboAttrLog;

namespace {

/** Whether a walk over at most `size` keys has sent far more than that. New keys then come ahead of
 * it as fast as it goes, as ascending ones do in an ordered collection. Such a walk is finished at
 * once, room or not, because it would never end otherwise. */
bool isOutrun(size_t sent, size_t size) {
  return sent >= 2 * size + 16;
}

}  // namespace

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
  if (!flow || !canFlush()) return noAttribute;
  HandlingScheduledFlowOutAnchor const anchor(*this, true);
  flow->moxDataBits &= ~FlowOut::stopBit;
  return sendWhatGoesFirst(*flow) ? walkAttributes(fromId, *flow) : AttributeId{orphanId};
}

/** Sends the aborts and the entity's own announcement. False if the announcement has to wait. */
bool StreamAdapter::sendWhatGoesFirst(FlowOut& flow) {
  while (Attribute const* const aborted = flow.pendingAbortDel()) {
    sendTransactionMarker(aborted->id, AttrTransactionType::abort, 0);
  }
  return !flow.owesAnnouncement || flushAnnouncement();
}

bool StreamAdapter::flushAnnouncement() {
  FlowOut& flow = *flowOut_;
  try {
    doSerializeOrphan();
  } catch (EntityIdUnavailableException const&) {
    flow.moxDataBits |= FlowOut::stopBit;
  }
  return !flow.owesAnnouncement;
}

/** Flushes one attribute after the other, up to the last one, a stop, or the end of the room. */
AttributeId StreamAdapter::walkAttributes(AttributeId fromId, FlowOut& flow) {
  std::span<Attribute const> const all = log_.attributes();
  if (all.empty()) return noAttribute;
  bool const isFromStart = static_cast<SignedId>(fromId) < static_cast<SignedId>(all.front().id);
  if (isFromStart && !continueFlowOut()) return all.front().id;
  for (Attribute const* a = isFromStart ? all.data() : log_.attribute(fromId); a; ++a) {
    flow.attrId = a->id;
    bool const isComplete = flushAttribute(*a, flow) && !flow.isStopped();
    if (a == &all.back() || flow.isStopped() || !continueFlowOut()) {
      return isComplete ? idAfter(*a, flow) : a->id;
    }
  }
  return noAttribute;
}

/** Where the next flush goes on when this one ends behind a complete attribute. */
AttributeId StreamAdapter::idAfter(Attribute const& a, FlowOut const& flow) const {
  if (&a == &log_.attributes().back()) return noAttribute;
  bool const isSingle = a.kind == Attribute::scalar || a.kind == Attribute::singleChild;
  return isSingle || flow.hasDirtyAttributes() ? std::next(&a)->id : noAttribute;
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
  if (flow.hasSynced(a) && !flow.dirtyKeys(a) && !flow.owesCopyAfterWalk(a)) return true;
  if (isEcho(a)) return false;
  needWritable(a);
  bool const isCopy = !flow.hasSynced(a);
  if (isCopy) {
    if (!(flow.moxDataBits & FlowOut::noFullCopyBit) && !copyCollection(a, flow)) return false;
    sendTransactionMarker(a.id, AttrTransactionType::end, 0);
    flow.hasSyncedIs(a, true);
    flow.freeResyncState(a);
  }
  if (flow.owesCopyAfterWalk(a)) {
    // The collection counts as complete for now, so that the later attributes get their turn first.
    flow.fullCopyIs(a);
    return true;
  }
  // A first state leaves the dirty keys to its next turn, or they would hold back the sync mode.
  return (isCopy && flow.isFirstState) || sendDirtyKeys(a, flow);
}

/** Sends the entries from the bookmark on. Returns false if it has left another bookmark. */
bool StreamAdapter::copyCollection(Attribute const& a, FlowOut& flow) {
  AnyCollection const collection = a.table->collection(entity());
  Value const bookmark = flow.bookmark(a);
  if (!bookmark) sendTransactionMarker(a.id, AttrTransactionType::begin, 0);
  auto it = collection.begin(bookmark);
  bool const hasDirtyKeys = flow.dirtyKeys(a) != nullptr;
  size_t sent = flow.sentKeys(a);
  while (it) {
    AnyValue const key = it.entry().key();
    if (hasDirtyKeys) flow.dirtyKeyDel(a, key);
    moxHandleSerializeSing(a, key, it.entry().value());
    if (flow.isStopped()) break;
    ++sent;
    it.advance();
    if (!continueFlowOut() && !isOutrun(sent, collection.count())) break;
  }
  if (it) flow.bookmarkIs(a, it.entry().key(), sent);
  return !it;
}

/** The walk goes on from its bookmark and ends at the last key, whatever has become dirty behind
 * it. Otherwise a few restless keys would hold up all the others, and the later attributes. */
bool StreamAdapter::sendDirtyKeys(Attribute const& a, FlowOut& flow) {
  size_t const mostKeys = a.table->collection(entity()).count() + Scheduler::usualSurplus;
  AnyValue key(flow.bookmark(a));
  size_t sent = flow.sentKeys(a);
  flow.freeResyncState(a);
  for (; FlowOut::KeySet const* const keys = flow.dirtyKeys(a); ++sent) {
    auto const next = key ? keys->lower_bound(key) : keys->begin();
    if (next == keys->end()) break;
    key = *next;
    if (!continueFlowOut() && !isOutrun(sent, mostKeys)) {
      flow.bookmarkIs(a, key, sent);
      return false;
    }
    flow.dirtyKeyDel(a, key);
    write(a, key);
    if (flow.isStopped()) return false;
  }
  return true;
}

}  // namespace Mox
