#include "attrlog/Roots.h"

#include <algorithm>

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {
namespace {

using Role = StreamAdapter::Role;

struct Announcement {
  Bytes type;
  Bytes arguments;
  Bytes entityId;
};

/** A section that is missing stays empty, and one with another number is passed over. */
Announcement readSections(In& in) {
  Announcement announcement;
  while (!in.unread().empty()) {
    uint8_t const section = in.nextU8();
    Bytes const content = in.nextBytes(in.nextU32());
    if (section == typeSection) announcement.type = content;
    if (section == argumentSection) announcement.arguments = content;
    if (section == entityIdSection) announcement.entityId = content;
  }
  return announcement;
}

}  // namespace

void throwReadOnlyPeer(String8 const& fullName, Name const& peerName) {
  throw InternalException("write-update from readonly proxy: " + fullName +
                          " peerName: " + peerName);
}

// What the host asks for.

TypeLog const& Roots::needRoot(Entity const& entity, StreamAdapter::Flag forbidden) const {
  TypeLog const& log = TypeLog::need(*entity.fwkType());
  if (entity.parent()) throwRangeException(entity.fullName() + " has a parent");
  if (demuxer_.readOnlyFlags() & forbidden) {
    throwRangeException("the connection's writers do not allow that");
  }
  return log;
}

bool Roots::isFollowed(Entity const& entity) const {
  return std::ranges::any_of(followed_, [&](auto const& replica) { return replica == &entity; });
}

void Roots::publish(Entity& root) {
  TypeLog const& log = needRoot(root, StreamAdapter::readOnlyFlag);
  StreamAdapter* const adapter = demuxer_.adapter(root);
  if (isFollowed(root) || (adapter && adapter->role() != Role::published)) {
    throwRangeException(root.fullName() + " comes from the peer");
  }
  demuxer_.referenceRepair().handlePublish(root);
  if (adapter) return adapter->isWeakIs(false);
  announce(*adapterIs(root, log, false), demuxer_.out().hasRoom());
}

void Roots::publish(StreamAdapter& adapter) {
  demuxer_.referenceRepair().handlePublish(*adapter.moxNotifierEntity());
  announce(adapter, true);
}

/** For an entity that has no id here. An adapter that the host has made for it is taken over. */
Ptr<StreamAdapter> Roots::adapterIs(Entity& root, TypeLog const& log, bool isWeak) {
  Out* const out = &demuxer_.out();
  Ptr<StreamAdapter> adapter = StreamAdapter::find(root, log.table(), out);
  if (!adapter) adapter = StreamAdapter::MoxNboAttrLogSaIs(0, root, log, out, nullptr);
  adapter->isWeakIs(isWeak);
  return adapter;
}

/** Makes the adapter that of a published root, which owes its announcement and its first state. The
 * announcement waits for the flush unless `isAtOnce`, and if it refers to an entity on its way. */
void Roots::announce(StreamAdapter& adapter, bool isAtOnce) {
  Ptr<StreamAdapter> const hold(&adapter);
  try {
    adapter.roleIs(Role::published);
    adapter.moxOnInit();
    unsynced_.insert(adapter.entityId());
    adapter.doThis();
    adapter.flowOut()->owesAnnouncement = true;
    demuxer_.scheduler().firstStateIs(adapter);
    if (isAtOnce) adapter.flushAnnouncement();
  } catch (...) {
    // The adapter loses its id. If it is the host's, the next try finds it again.
    adapter.doRemountSelf(nullptr);
    adapter.doRemountSelf(&demuxer_.out());
    throw;
  }
}

void Roots::follow(Entity& replica) {
  TypeLog const& log = needRoot(replica, StreamAdapter::readOnlyPeerFlag);
  if (isFollowed(replica)) return;
  StreamAdapter* const adapter = demuxer_.adapter(replica);
  if (adapter && adapter->role() == Role::published) {
    throwRangeException(replica.fullName() + " is published");
  }
  followed_.emplace_back(&replica);
  if (adapter) adapter->roleIs(Role::followed);
  // If another connection has brought the replica as an orphan, it no longer deletes its children.
  StreamAdapter::findIf(replica, log.table(), [](StreamAdapter& other) {
    if (other.role() == Role::orphan) other.roleIs(Role::adoptedOrphan);
    return false;
  });
}

void Roots::withdraw(Entity& root) {
  std::erase(followed_, &root);
  Ptr<StreamAdapter> const adapter = root.moxNboAttrLogSa(&demuxer_.out());
  if (adapter && (adapter->role() != Role::child || !root.parent())) withdraw(*adapter);
}

// What the rest of the connection asks for.

Ptr<Entity> Roots::topOf(Entity const& entity) {
  Ptr<Entity> top(const_cast<Entity*>(&entity));
  while (top->parent() && top->parent()->moxHasAttrLogInterface()) top = top->parent();
  return top;
}

EntityId Roots::entityId(Entity& entity) {
  if (!demuxer_.adapter(entity)) {
    Ptr<Entity> const top = topOf(entity);
    TypeLog const* const log = TypeLog::of(*top->fwkType());
    if (!log) throw AttrLogEntityException();
    // A dying ancestor is not published. The entity is about to lose it, and is published then.
    bool const isOnItsWay = demuxer_.adapter(*top) || isFollowed(*top) || top->isBeingDisposed();
    // No announcement here waits for room: the record that is being written needs the id now.
    isOnItsWay ? announceOutOfTurn(entity) : announce(*adapterIs(*top, *log, true), true);
  }
  StreamAdapter* const adapter = demuxer_.adapter(entity);
  if (!adapter || !adapter->isAnnounced()) throw EntityIdUnavailableException();
  adapter->isNamedIs(true);
  adapter->isNamedHereIs(true);
  return adapter->entityId();
}

/** Announces the entity and its ancestors, as far as their parents owe that. A child that is
 * replaced again and again might otherwise never have an id when the record that refers to it has
 * its turn. */
void Roots::announceOutOfTurn(Entity& entity) {
  Ptr<Entity> const parent = entity.parent();
  if (!parent || demuxer_.adapter(entity)) return;
  announceOutOfTurn(*parent);
  if (StreamAdapter* const adapter = demuxer_.adapter(*parent)) adapter->announceIfOwed(entity);
}

void Roots::withdraw(StreamAdapter& adapter) {
  demuxer_.referenceRepair().handleOwnWithdrawal(adapter);
  if (adapter.isAnnounced()) sendWithdrawal(adapter.entityId());
  letGo(adapter);
}

void Roots::withdrawDying(StreamAdapter& adapter) {
  if (adapter.isAnnounced()) sendWithdrawal(adapter.entityId());
  adapter.doRemountSelf(nullptr);
}

void Roots::sendWithdrawal(EntityId id) {
  Out& out = demuxer_.out();
  out.nextHeaderIs({orphanAddress, withdrawalId});
  out << TransactToken::open << id << TransactToken::commit;
}

void Roots::announceAgain(StreamAdapter& root) {
  if (!root.nboAttrLogOut()) return;
  Ptr<Entity> const entity = root.moxNotifierEntity();
  bool const isWeak = root.isWeakReference();
  withdraw(root);
  // A weak root comes back with the references to it.
  if (!isWeak) announce(*adapterIs(*entity, root.log(), false), demuxer_.out().hasRoom());
}

void Roots::sendSyncModes() {
  for (; !unsynced_.empty(); unsynced_.erase(unsynced_.begin())) {
    StreamAdapter* const root = demuxer_.adapter(*unsynced_.begin());
    if (root) root->sendSyncMode(StreamAdapter::SyncMode::synced);
  }
}

// What the peer sends.

Ptr<Entity> Roots::readAnnouncement(In& in) {
  Announcement const announcement = readSections(in);
  Name const typeName = ByteIn(announcement.type).nextString();
  if (demuxer_.readOnlyFlags() & StreamAdapter::readOnlyPeerFlag) {
    throwReadOnlyPeer(typeName, demuxer_.out().peerName());
  }
  MoxType const* const type = MoxType::typeNode(typeName);
  TypeLog const* const log = type ? TypeLog::of(*type) : nullptr;
  if (!log) throwRangeException("there is no replicated type " + typeName);
  in.unreadIs(announcement.entityId);
  EntityId const id = in.nextEntityId();
  if (!demuxer_.adapter(id)) demuxer_.needIdFor(nullptr, id);
  in.unreadIs(announcement.arguments);
  Ptr<Entity> const announced = demuxer_.referenceRepair().readAnnouncedEntity(in, *type, id);

  if (StreamAdapter const* const bound = demuxer_.adapter(id)) {
    Entity const* const entity = bound->moxNotifierEntity();
    bool const isSame = entity && &bound->log() == log && bound->role() != Role::child &&
                        log->constructorArguments().areEqual(*entity, *announced);
    demuxer_.needIdFor(isSame ? entity : nullptr, id);
    return nullptr;
  }
  Entity* const replica = replicaFor(*announced, *log);
  Ptr<StreamAdapter> const adapter = adapterIs(replica ? *replica : *announced, *log, false);
  adapter->roleIs(replica ? Role::followed : Role::orphan);
  adapter->doEntityIdIs(id);
  return replica ? nullptr : announced;
}

Entity* Roots::replicaFor(Entity const& announced, TypeLog const& log) const {
  auto const found = std::ranges::find_if(followed_, [&](Ptr<Entity> const& replica) {
    return tableOf(*replica) == &log.table() && !demuxer_.adapter(*replica) &&
           log.constructorArguments().areEqual(*replica, announced);
  });
  return found == followed_.end() ? nullptr : found->ptr();
}

void Roots::handleWithdrawal(StreamAdapter& adapter) {
  Ptr<StreamAdapter> const hold(&adapter);
  demuxer_.referenceRepair().handlePeerWithdrawal(adapter);
  if (adapter.nboAttrLogOut()) letGo(adapter);
}

void Roots::letGo(StreamAdapter& adapter) {
  Ptr<Entity> const entity = adapter.moxNotifierEntity();
  TypeLog const& log = adapter.log();
  bool const isOrphan = adapter.role() == Role::orphan;
  adapter.doRemountSelf(nullptr);
  if (isOrphan && entity) deleteChildrenThatCountOwner(*entity, log);
}

void Roots::deleteChildrenThatCountOwner(Entity& entity, TypeLog const& log) {
  for (LoggedAttribute const& a : log.attributes()) {
    if (a.hasChildren() && a.childLog->hasChildren()) {
      a.forEachChild(entity,
                     [&](Entity& child) { deleteChildrenThatCountOwner(child, *a.childLog); });
    }
    if (!a.childrenCountOwner) continue;
    if (!a.isCollection()) {
      a.table->del(entity);
      continue;
    }
    for (auto it = a.table->collection(entity).begin(); it; it.advance()) {
      a.table->del(entity, it.entry().key());
    }
  }
}

// What the demuxer tells.

void Roots::clear() {
  unsynced_.clear();
  // The list is emptied before a replica dies, because the replica's listeners may call this class.
  auto const replicas = std::move(followed_);
}

}  // namespace Mox::NboAttrLog
