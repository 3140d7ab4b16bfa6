/*
 * Routes the records that arrive on a connection to stream adapters by entity id, and keeps the
 * bookkeeping for those ids. Opening has to come first, because records are read through the
 * reverse log of the output; closing empties the tables and lets the adapters go. Exceptions
 * raised while a record is applied end in the dispatcher, which turns them into a counter or the
 * mark of a lost change. Ids of this end and of the peer share one table. A process-wide manager
 * lists the open demuxers behind a mutex.
 */
#include "attrlog/Demuxer.h"

#include "attrlog/Connection.h"

namespace Mox {

NboAttrLog::DemuxerManager* globalNboAttrLogDemuxerManager() {
  // Never destroyed: connections may outlive the static objects of this file.
  static auto* const manager = new NboAttrLog::DemuxerManager;
  return manager;
}

namespace NboAttrLog {

Demuxer::~Demuxer() = default;

void Demuxer::open(Connection& connection, Out& out) {
  globalNboAttrLogDemuxerManager()->demuxerIs(this);
  connection_ = &connection;
  out_ = &out;
  peerName_ = out.peerName();
  out.reverseLog()->demuxerIs(this);
}

void Demuxer::close() {
  globalNboAttrLogDemuxerManager()->demuxerDel(this);
  // Needs the output, so it has to run before the pointer is cleared.
  out_->reverseLog()->demuxerIs(nullptr);
  connection_ = nullptr;
  out_ = nullptr;
  flowIns_.clear();
  // No listener is called before every adapter has left, so they find the connection closed.
  std::vector<Ptr<StreamAdapter>> const adapters = table_.takeAll();
  for (auto const& adapter : adapters) adapter->leaveStream();
  // The local vector still holds the adapters although the table is empty, and the entity pointer
  // below holds an orphan while its children are deleted.
  for (auto const& adapter : adapters) {
    if (adapter->role() != StreamAdapter::Role::orphan) continue;
    Ptr<Entity> const entity = adapter->moxNotifierEntity();
    if (!entity) continue;
    TypeLog const& log = adapter->log();
    contained("the release of an orphan",
              [&] { Roots::deleteChildrenThatCountOwner(*entity, log); });
  }
  referenceRepair_.clear();
  roots_.clear();
}

// Rethrows the current exception to sort it by type: want of memory marks a lost change, anything
// else is only traced. The first check matters because a bare throw without a current exception
// would terminate the process.
void Demuxer::handleWriteFailure(char const* what) noexcept {
  if (!std::current_exception()) return;
  traceFailure(what, peerName_);
  try {
    throw;
  } catch (std::bad_alloc const&) {
    hasLostChange_ = true;
  } catch (...) {
  }
}

// Records.

void Demuxer::prefetch(std::span<Record const> records) const {
  EntityId last;
  for (Record const& record : records) {
    // Neighbouring records for one entity cost one lookup: ids 5, 5, 7, 5 lead to lookups of 5, 7
    // and 5.
    if (record.header.entityId == last) continue;
    last = record.header.entityId;
    if (StreamAdapter const* const addressed = adapter(last)) {
      __builtin_prefetch(addressed);
      __builtin_prefetch(&addressed->out_);
      __builtin_prefetch(addressed->rawNotifier());
      __builtin_prefetch(addressed->notifiee_.ptr());
    }
  }
}

void Demuxer::dispatch(MsgHeader const& header, Bytes payload) {
  In& in = *out_->reverseLog();
  in.unreadIs(payload);
  try {
    apply(header, in);
  } catch (std::bad_alloc const&) {
    hasLostChange_ = true;
    traceFailure("a record was not applied", peerName_);
  } catch (...) {
    ++refusedRecords_;
    traceFailure("a record is refused", peerName_);
  }
  // Reached after failures too, since both handlers swallow the exception, so the input keeps no
  // view of this payload.
  in.unreadIs({});
}

inline void Demuxer::apply(MsgHeader const& header, In& in) {
  if (header.entityId == orphanAddress && header.kind == RecordKind::plain) {
    if (header.attributeId == withdrawalId) return applyWithdrawal(in);
    if (header.attributeId == orphanId) {
      Ptr<Entity> const orphan = roots_.readAnnouncement(in);
      return orphan ? callHook(&Connection::onOrphan, orphan) : void();
    }
  }
  StreamAdapter* const addressed = adapter(header.entityId);
  // An adapter whose entity is gone counts as a stray, just like an unknown id.
  if (addressed && addressed->moxNotifierEntity()) return applyToAdapter(*addressed, header, in);
  ++strayRecords_;
}

inline void Demuxer::applyToAdapter(StreamAdapter& adapter, MsgHeader const& header, In& in) {
  auto const id = static_cast<AttributeId>(header.attributeId);
  if (header.kind == RecordKind::transactionMarker) {
    adapter.needWritablePeer(id);
    auto const type = static_cast<StreamAdapter::AttrTransactionType>(in.nextU8());
    uint32_t const count = in.nextU32();
    if (!adapter.log().attribute(id)) throwRangeException("a marker names no logged attribute");
    return adapter.handleAttrTransaction(id, type, count);
  }
  if (header.kind != RecordKind::plain && header.kind != RecordKind::childAnnouncement) {
    throwRangeException("a record is of an unknown kind");
  }
  // Taken before the adapter consumes the input, so that a sync mode can be decoded a second time
  // below, from its first byte.
  Bytes const payload = in.unread();
  adapter.handleAttrDeserialization(id, {}, static_cast<unsigned>(payload.size()), nullptr);
  if (header.attributeId != syncModeId) return;
  // A listener may have dropped the adapter.
  StreamAdapter const* const root = this->adapter(header.entityId);
  auto const mode = StreamAdapter::SyncModeInstance(ByteIn(payload).nextU32());
  if (root && root->role() != StreamAdapter::Role::child &&
      mode == StreamAdapter::SyncMode::synced) {
    callHook(&Connection::onSynced, root->moxNotifierEntity());
  }
}

void Demuxer::applyWithdrawal(In& in) {
  StreamAdapter* const withdrawn = adapter(in.nextEntityId());
  if (withdrawn) return roots_.handleWithdrawal(*withdrawn);
  ++strayRecords_;
}

// Swallows whatever the host's hook throws. Otherwise the dispatcher would count a valid record as
// refused, or take the host's want of memory for a lost change.
void Demuxer::callHook(void (Connection::*hook)(Ptr<Entity> const&), Ptr<Entity> const& entity) {
  try {
    (connection_->*hook)(entity);
  } catch (...) {
    traceFailure("a hook of the connection has failed", peerName_);
  }
}

// The table of adapters.

StreamAdapter* Demuxer::adapter(Entity const& entity) const {
  TypeTable const* const type = tableOf(entity);
  if (!type || !type->isReplicated) return nullptr;
  StreamAdapter* const found = StreamAdapter::find(entity, *type, out_);
  return found && found->entityId() ? found : nullptr;
}

void Demuxer::newReactor(StreamAdapter& adapter) {
  // The last id only grows, so an id is not given twice, and hasGiven() can tell by comparison.
  lastId_.value += EntityId::step;
  reactorIs(lastId_, adapter);
}

void Demuxer::reactorIs(EntityId id, StreamAdapter& adapter) {
  // Checked before anything changes, so a duplicate id leaves the adapter and the bookkeeping as
  // they were.
  if (table_.find(id)) throwRangeException("an entity id is in use");
  referenceRepair_.handleEntityId(id, adapter.log());
  // Has to be read before the table overwrites it. If the peer's id P is followed by its id Q,
  // what was kept under P is dropped; an id of this end is spared.
  EntityId const old = adapter.entityId();
  table_.idIs(adapter, id);
  if (old && !old.isGivenHere()) entityIdDel(old);
}

Ptr<StreamAdapter> Demuxer::reactorDel(EntityId id) {
  StreamAdapter* const found = adapter(id);
  if (!found) return nullptr;
  // Both ids are cleaned up, whichever of them the caller passed. The raw pointer is good until
  // the table hands over its reference in the last step.
  entityIdDel(found->entityId());
  if (found->formerEntityId()) entityIdDel(found->formerEntityId());
  return table_.adapterDel(*found);
}

// Leaves the table alone; the callers update that themselves.
void Demuxer::entityIdDel(EntityId id) {
  flowInDel(id);
  roots_.handleEntityIdDel(id);
  referenceRepair_.handleEntityIdDel(id);
}

// An id in use passes only for the entity bound to it, so a null entity, meaning a new one, is
// refused. An unused id must be non-null and from the peer's range.
void Demuxer::needIdFor(Entity const* entity, EntityId id) const {
  StreamAdapter const* const bound = adapter(id);
  if (bound && (!entity || bound->moxNotifierEntity() != entity)) {
    throwRangeException("an announcement has the id of another entity");
  }
  if (!bound && (!id || id.isGivenHere())) {
    throwRangeException("an announcement has an id that is not the peer's to give");
  }
}

bool Demuxer::checkEphemeralEntityDeletion(Entity const& child, EntityId id) const {
  StreamAdapter const* const old = adapter(child);
  if (!old || id == old->entityId() || id == old->formerEntityId()) return false;
  // A child under this end's id stays: the peer has not replaced it, but made one at the same time.
  return !old->entityId().isGivenHere();
}

// The manager.

void DemuxerManager::demuxerIs(Demuxer* demuxer) {
  std::lock_guard const lock(mutex_);
  demuxers_.insert(demuxer);
}

void DemuxerManager::demuxerDel(Demuxer* demuxer) {
  std::lock_guard const lock(mutex_);
  demuxers_.erase(demuxer);
}

/** The next demuxer can be counted safely, because its connection holds it while it is listed. */
Ptr<Demuxer> DemuxerManager::after(Demuxer* demuxer) {
  std::lock_guard const lock(mutex_);
  // Searches by address, not by a stored iterator, so the walk goes on even if the current demuxer
  // was erased meanwhile. One that is added at a lower address is not visited. The result is
  // counted before the lock is released.
  auto const next = demuxers_.upper_bound(demuxer);
  return next == demuxers_.end() ? nullptr : *next;
}

}  // namespace NboAttrLog
}  // namespace Mox
