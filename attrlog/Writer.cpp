// How a stream adapter turns a change into a record, or into a mark in its flow-out.

#include "attrlog/Demuxer.h"

namespace Mox {

using namespace NboAttrLog;

/** Every change comes through here, so the whole way to its record is inlined. */
[[gnu::flatten]] void StreamAdapter::doNotification(AttributeId id, void const* key) {
  auto const signedId = static_cast<SignedId>(id);
  Attribute const* const a = log_.attribute(magnitudeOf(signedId));
  if (!a) return;
  if (a->isCollection()) {
    if (key) onChange(*a, a->table->notifiedKey(key));
  } else if (signedId > 0) {
    onChange(*a, {});
  }
}

void StreamAdapter::onChange(Attribute const& a, Value key) {
  if (isEcho(a)) return;
  if (has(activeFlag)) {
    flagIs(activeFlag, false);
    if (a.hasChildren()) bindChild(a, key);
    return;
  }
  if (isSilent()) return;
  needWritable(a);
  if (!mustDefer()) return write(a, key);
  if (a.kind == Attribute::string && flowOut_) flowOut_->abort(a);
  defer(a, key);
}

bool StreamAdapter::isEcho(Attribute const& a) const {
  return has(syncModePropagationFlag) || (!has(activeFlag) && handlingFlowInFor(a.id));
}

void StreamAdapter::needWritable(Attribute const& a) {
  if (has(readOnlyFlag) && !convertedToWritable(false)) doThrowReadOnly(a);
}

void StreamAdapter::doThrowReadOnly(Attribute const& a) const {
  throw InternalException(String8("write to readonly proxy: ") + entity().fullName() +
                          " attribute: " + a.table->name);
}

inline bool StreamAdapter::mustDefer() const {
  // The peer may be about to delete a child that carries the mark, or to announce it again.
  if (has(transactionMark)) return true;
  // A change must not overtake the copy, or the announcement, that a flow-out still owes.
  if (!has(lazyFlowOutFlag)) return !prepareImmediateTransmission();
  return !has(scheduledFlowOutFlag) && (has(holdFlag) || !out_->hasSufficientBuffer());
}

FlowOut& StreamAdapter::defer(Attribute const& a, Value key) {
  if (!flowOut_) streamDemuxer()->createFlowOut(*this, FlowOut::nothingOwed).attrId = a.id;
  if (!a.isCollection()) {
    flowOut_->isDirtyIs(a, true);
    return *flowOut_;
  }
  // A flush comes here only to put back a key that it could not send, and that is no new one.
  if (flowOut_->dirtyKeyIs(a, key) && !has(scheduledFlowOutFlag)) {
    Scheduler& scheduler = streamDemuxer()->scheduler();
    scheduler.notedKeysInc();
    flowOut_->limitDirtyKeys(a, a.table->collection(entity()).count() + scheduler.surplus());
  }
  return *flowOut_;
}

/** Writes the state that the entity holds now. */
void StreamAdapter::write(Attribute const& a, Value key) {
  if (a.kind == Attribute::scalar) return writeScalar(a);
  if (a.kind == Attribute::string) return static_cast<void>(moxHandleSerialize(a));
  writeEntry(a, key);
}

/** A single child is an entry without a key. */
void StreamAdapter::writeEntry(Attribute const& a, Value key) {
  if (a.value.isReference()) {
    AnyValue const object = a.table->get(entity(), key);
    return object.object() ? moxHandleSerializeSing(a, key, object) : writeDelete(a, key);
  }
  AnyEntry const entry = a.table->collection(entity()).find(key);
  if (!entry) return writeDelete(a, key);
  // The stored key is sent, because keys with fields may compare equal and still differ.
  if (a.key.hasFields()) return moxHandleSerializeSing(a, entry.key(), entry.value());
  moxHandleSerializeSing(a, key, entry.value());
}

void StreamAdapter::writeScalar(Attribute const& a) {
  Out& out = *out_;
  out.nextHeaderIs(a.setHeader(id_));
  out << TransactToken::open;
  a.table->get(entity()).writeTo(out);
  out << TransactToken::commit;
}

void StreamAdapter::writeDelete(Attribute const& a, Value key) {
  Out& out = *out_;
  out.nextHeaderIs(a.deleteHeader(id_));
  out << TransactToken::open;
  if (key) key.writeTo(out);
  out << TransactToken::commit;
}

/** Writes one entry, or one child. If it refers to an entity that has no id yet, it stays owed and
 * the flow-out is stopped. */
void StreamAdapter::moxHandleSerializeSing(Attribute const& a, Value key, Value value) {
  Out& out = *out_;
  try {
    Expect const expected(Exception::entityIdUnavailable);
    if (a.hasChildren()) return writeChild(a, static_cast<Entity&>(*value.object()));
    if (a.value.isReference()) a.value.resolve(out, value);
  } catch (EntityIdUnavailableException const&) {
    defer(a, key).moxDataBits |= FlowOut::stopBit;
    return;
  }
  out.nextHeaderIs(a.setHeader(id_));
  out << TransactToken::open;
  key.writeTo(out);
  a.value.write(out, value);
  out << TransactToken::commit;
}

// Children.

void StreamAdapter::writeChild(Attribute const& a, Entity& child) {
  Ptr<StreamAdapter> const adapter = childNboAttrLogAdapterIs(a, childFlags(), child);
  doFixChildFlags(*adapter);
  bool const isFlush = has(scheduledFlowOutFlag);
  // A new child's state is not sent, because the peer makes it with the same constructor.
  if (child.moxIsBeingCreated() && !isFlush && syncMode_ != SyncMode::resynchronising) {
    adapter->isSent_ = true;
  }
  if (adapter->isSent_) return;
  oweStateOf(*adapter);
  if (isFlush && continueFlowOut() && adapter->flowOut_) {
    streamDemuxer()->scheduler().flushOne(*adapter);
  }
}

void StreamAdapter::oweStateOf(StreamAdapter& child) {
  child.doThis();
  if (flowOut_ && flowOut_->isFirstState) streamDemuxer()->scheduler().firstStateIs(child);
}

void StreamAdapter::announceIfOwed(Entity& child) {
  Attribute const* const a = log_.attribute(child.parentAttrId());
  if (!a || !flowOut_ || flowOut_->isFirstState || !canFlush()) return;
  if (!flowOut_->owes(*a, a->keyOf(child))) return;
  oweStateOf(*childNboAttrLogAdapterIs(*a, childFlags(), child));
}

Ptr<StreamAdapter> StreamAdapter::childNboAttrLogAdapterIs(Attribute const& a, Mox_BitSet flags,
                                                           Entity& child) {
  Out& out = *out_;
  a.arguments.resolve(out, child);
  // A child whose argument was withdrawn gets a new id, so that the peer makes it anew. The peer's
  // old one holds a copy of the argument that follows no change.
  if (a.arguments.hasReferences() && out.demuxer().referenceRepair().refersToWithdrawn(a, child)) {
    childNboAttrLogAdapterDel(a, child, out);
  }
  Ptr<StreamAdapter> adapter = adapterOf(a, child);
  if (adapter && adapter->role_ != Role::child) {
    // The child's old id ends first. A reference has kept it as a root while its parent was away.
    out.demuxer().roots().withdraw(*std::exchange(adapter, nullptr));
  }
  if (adapter) {
    adapter->mox_bitSetIs(flags);
    if (adapter->has(noAnnouncementFlag)) return adapter;
  } else {
    adapter = MoxNboAttrLogSaIs(flags, child, *a.childLog, out_, channelEntry_);
  }
  if (!isAnnounced()) return adapter;
  adapter->moxOnInit();
  out.nextHeaderIs(a.setHeader(id_));
  out << TransactToken::open;
  a.arguments.write(out, child);
  out << adapter->id_ << TransactToken::commit;
  return adapter;
}

/** Restores the child's weak flag, which the parent's flags have overwritten. */
void StreamAdapter::doFixChildFlags(StreamAdapter& child) {
  child.flagIs(weakFlag, child.isWeakReference());
}

/** Answers the peer's deletion of a child that stays here. The child's id has ended at the peer, so
 * the child comes back under a new one, with its whole state. */
void StreamAdapter::sendChildAnew(Attribute const& a, Value key) {
  if (isEcho(a) || isSilent()) return;
  needWritable(a);
  Entity const* const child = a.child(entity(), key);
  if (child) childNboAttrLogAdapterDel(a, *child, *out_);
  onChange(a, key);
}

/** Gives the child that the reader has made or found the peer's id, which is next in the input. */
void StreamAdapter::bindChild(Attribute const& a, Value key) {
  Entity* const child = nboAttrLogOut() ? a.child(entity(), key) : nullptr;
  if (!child) return;
  EntityId const id = out_->reverseLog()->nextEntityId();
  Ptr<StreamAdapter> adapter = adapterOf(a, *child);
  if (!adapter) adapter = MoxNboAttrLogSaIs(childFlags(), *child, *a.childLog, out_, channelEntry_);
  adapter->mox_bitSetIs(childFlags());
  adapter->role_ = Role::child;
  adapter->doEntityIdIs(id);
  doFixChildFlags(*adapter);
}

void StreamAdapter::moxInstantiateSerialize() {
  if (!moxNotifierEntity()) return;
  for (Attribute const& a : log_.attributes()) {
    if (a.kind == Attribute::singleChild) onChange(a, {});
    if (a.kind != Attribute::childCollection || has(activeFlag)) continue;
    for (auto it = a.table->collection(entity()).begin(); it; it.advance()) {
      onChange(a, it.entry().key());
    }
  }
}

// Strings.

/** Writes pieces of the string, and returns whether the last one is out. A flush goes on while
 * there is room; a change writes one piece, and leaves the rest to the flush. */
bool StreamAdapter::moxHandleSerialize(Attribute const& a) {
  auto const parked = flowOut_ ? flowOut_->valueIter(a) : std::nullopt;
  String8::IteratorConst position =
      parked ? *parked : String8::IteratorConst(a.table->get(entity()).as<String8>(), 0);
  bool const isFlush = has(scheduledFlowOutFlag);
  uint32_t const neededSpace = isFlush ? out_->maxMessageSize() : Out::leastFreeSpace;
  while (out_->freeSpace() >= neededSpace) {
    writePiece(a, position);
    if (position.eot()) {
      if (parked) flowOut_->freeResyncState(a);
      return true;
    }
    if (!isFlush) break;
  }
  FlowOut& flow = defer(a, {});
  if (position.index() != 0) flow.valueIterIs(a, position);
  return false;
}

void StreamAdapter::writePiece(Attribute const& a, String8::IteratorConst& position) {
  Out& out = *out_;
  out.nextHeaderIs(a.setHeader(id_));
  out << TransactToken::open;
  out.nextPieceIs(position);
  out << TransactToken::commit;
}

// The framework's own records.

void StreamAdapter::doSerializeOrphan() {
  Out& out = *ValidPtr<Out>(nboAttrLogOut());
  ArgumentLog const& arguments = log_.constructorArguments();
  arguments.resolve(out, entity());
  // Publishing gives the adapter its id and owes its state, and then calls this again.
  if (!isSent_) return out.demuxer().roots().publish(*this);
  out.nextHeaderIs({orphanAddress, orphanId});
  out << TransactToken::open;
  out.currentPayloadSectionIs(typeSection);
  out << TypeId{log_.table().fullName};
  out.currentPayloadSectionIs(argumentSection);
  arguments.write(out, entity());
  out.currentPayloadSectionIs(entityIdSection);
  out << id_ << TransactToken::commit;
  if (flowOut_) flowOut_->owesAnnouncement = false;
}

void StreamAdapter::doThis() {
  if (isSent_ || !id_ || !streamDemuxer()) return;
  streamDemuxer()->scheduler().wholeStateIs(*this);
  isSent_ = true;
}

void StreamAdapter::sendTransactionMarker(AttributeId id, AttrTransactionType type,
                                          uint32_t count) {
  Out& out = *out_;
  out.nextHeaderIs({id_, static_cast<SignedId>(id), PayloadLength::of(sizeof type + sizeof count),
                    RecordKind::transactionMarker});
  out << TransactToken::open << static_cast<uint8_t>(type) << count << TransactToken::commit;
}

void StreamAdapter::sendSyncMode(SyncMode mode) {
  Out& out = *out_;
  out.nextHeaderIs({id_, syncModeId, PayloadLength::of(sizeof(uint32_t))});
  out << TransactToken::open << static_cast<uint32_t>(mode) << TransactToken::commit;
}

}  // namespace Mox
