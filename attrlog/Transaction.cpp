// How a stream adapter follows the full copy of a collection. The begin marks what is there, each
// entry that arrives loses its mark, and the end deletes what still has one. So listeners hear
// only the differences.

#include "attrlog/Demuxer.h"

namespace Mox {

using namespace NboAttrLog;

void StreamAdapter::handleAttrTransaction(AttributeId id, AttrTransactionType type, unsigned) {
  if (!log_.hasTransactions() || !nboAttrLogOut() || !moxNotifierEntity()) return;
  Ptr<StreamAdapter> const hold(this);
  Ptr<Entity> const holdEntity(moxNotifierEntity());
  noteTransaction(id, type);
  Attribute const* const a = log_.attribute(id);
  if (!a) return;
  if (type == AttrTransactionType::begin) {
    a->kind == Attribute::valueCollection ? markEntries(*a) : markChildren(*a, true);
  } else if (type == AttrTransactionType::end) {
    // A single child is not deleted but loses its mark, with which it would stay silent for ever.
    a->isCollection() ? deleteMarked(*a) : markChildren(*a, false);
  }
}

/** Keeps the entity's flow-in up to date. */
void StreamAdapter::noteTransaction(AttributeId id, AttrTransactionType type) {
  Demuxer& demuxer = *streamDemuxer();
  FlowIn* const flow = demuxer.flowIn(id_);
  if (type == AttrTransactionType::begin) {
    if (!flow && !has(syncModePropagationFlag)) demuxer.flowInIs(id_).aid = id;
    return;
  }
  if (!flow || type > AttrTransactionType::end) return;
  if (flow->aid == id) flow->aid = 0;
  flow->halfStrings.erase(id);
  if (flow->isEmpty()) demuxer.flowInDel(id_);
}

void StreamAdapter::markEntries(Attribute const& a) {
  a.table->collection(entity()).forEachUnordered(
      [](AnyEntry entry) { entry.ptr()->moxMarkedForDeletionIs(true); });
}

/** A child's mark is in its adapter, because other connections have nothing to do with it. */
void StreamAdapter::markChildren(Attribute const& a, bool on) {
  a.forEachChild(entity(), [&](Entity& child) {
    if (StreamAdapter* const adapter = adapterOf(a, child)) adapter->flagIs(transactionMark, on);
  });
}

inline bool StreamAdapter::isMarked(Attribute const& a, AnyEntry entry) const {
  if (!a.hasChildren()) return entry.ptr()->moxMarkedForDeletion();
  StreamAdapter const* const adapter = adapterOf(a, static_cast<Entity&>(*entry.value().object()));
  return !adapter || adapter->has(transactionMark);
}

void StreamAdapter::deleteMarked(Attribute const& a) {
  AnyCollection const collection = a.table->collection(entity());
  // A fast look in any order comes first, because mostly nothing is left to delete.
  bool hasMarked = false;
  collection.forEachUnordered([&](AnyEntry entry) { hasMarked |= isMarked(a, entry); });
  if (!hasMarked) return;
  // The entries are chosen first. What listeners add meanwhile stays, or this might never end.
  std::vector<AnyCollection::Iterator> stale;
  for (auto it = collection.begin(); it; it.advance()) {
    if (isMarked(a, it.entry())) stale.push_back(it);
  }
  for (auto const& it : stale) {
    if (!nboAttrLogOut()) return;
    AnyValue const key = it.entry().key();
    if (collection.find(key).ptr() != it.entry().ptr() || !isMarked(a, it.entry())) continue;
    IsActiveAnchor const anchor(this);
    a.table->del(entity(), key);
  }
}

// Sync mode.

StreamAdapter::SyncMode StreamAdapter::SyncModeInstance(uint32_t number) {
  if (number > static_cast<uint32_t>(SyncMode::resynchronising)) throwRangeException("SyncMode");
  return static_cast<SyncMode>(number);
}

void StreamAdapter::syncModeIs(SyncMode mode) {
  syncMode_ = mode;
  sweep();
}

void StreamAdapter::sweep() {
  if (!has(activeFlag) || !streamDemuxer() || streamDemuxer()->sweepCounter() > 1) return;
  auto const type = syncMode_ == SyncMode::resynchronising ? AttrTransactionType::begin
                                                           : AttrTransactionType::end;
  for (Attribute const& a : log_.attributes()) {
    if (a.isCollection() || a.hasChildren()) handleAttrTransaction(a.id, type, 0);
  }
}

}  // namespace Mox
