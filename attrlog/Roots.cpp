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

bool isOwnerType(Entity const& entity, TypeLog const& childLog) {
  auto const attributes = TypeLog::of(*entity.fwkType())->attributes();
  return std::ranges::count(attributes, &childLog, &LoggedAttribute::childLog) != 0;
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
  if (flags_ & forbidden) throwRangeException("the connection's writers do not allow that");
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
  adapter ? adapter->isWeakIs(false) : announce(root, log, false);
}

/** The announcement waits for the flush if there is no room, or if it refers to an entity that is
 * on its way. That of a weak root needs no room, because a record that has room is waiting for it.
 */
void Roots::announce(Entity& root, TypeLog const& log, bool isWeak) {
  uint32_t const flags = flags_ | (isWeak ? StreamAdapter::weakFlag : 0u);
  auto const adapter = StreamAdapter::MoxNboAttrLogSaIs(flags, root, log, &demuxer_.out(), nullptr);
  try {
    adapter->roleIs(Role::published);
    adapter->moxOnInit();
    unsynced_.insert(adapter->entityId());
    adapter->doThis();
    demuxer_.scheduler().firstStateIs(*adapter);
    adapter->flowOut()->owesAnnouncement = true;
    if (isWeak || demuxer_.out().hasRoom()) adapter->flushAnnouncement();
  } catch (...) {
    adapter->doRemountSelf(nullptr);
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
  // Another connection may have brought it as an orphan, and must now leave its children alone.
  StreamAdapter::findIf(replica, log.table(), [](StreamAdapter& other) {
    if (other.role() == Role::orphan) other.roleIs(Role::adoptedOrphan);
    return false;
  });
}

void Roots::withdraw(Entity& root) {
  std::erase(followed_, &root);
  StreamAdapter* const adapter = demuxer_.adapter(root);
  if (adapter && adapter->role() != Role::child) withdraw(*adapter);
}

// What the adapters ask for.

EntityId Roots::entityId(Entity& entity) {
  if (!demuxer_.adapter(entity)) {
    Ptr<Entity> top(&entity);
    while (top->parent() && top->parent()->moxHasAttrLogInterface()) top = top->parent();
    TypeLog const* const log = TypeLog::of(*top->fwkType());
    if (!log) throw AttrLogEntityException();
    // An ancestor that is dying is about to let go of the entity, which is then published itself.
    bool const isOnItsWay = demuxer_.adapter(*top) || isFollowed(*top) || top->isBeingDisposed();
    if (!isOnItsWay) announce(*top, *log, true);
  }
  StreamAdapter* const adapter = demuxer_.adapter(entity);
  if (!adapter || !adapter->isAnnounced()) throw EntityIdUnavailableException();
  adapter->isNamedIs(true);
  adapter->isNamedHereIs(true);
  return adapter->entityId();
}

void Roots::withdraw(StreamAdapter& adapter) {
  if (adapter.isNamedHere() && adapter.role() == Role::published) {
    withdrawnAlive_.insert(adapter.moxNotifierEntity());
  }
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

void Roots::sendOwedWithdrawals() {
  // The peer hears first what is missing here, and then what was refused for that reason.
  for (std::set<EntityId>* const ids : {&disowned_, &refused_}) {
    for (; !ids->empty() && demuxer_.out().hasRoom(); ids->erase(ids->begin())) {
      sendWithdrawal(*ids->begin());
    }
  }
}

void Roots::resendReferences() {
  while (!withdrawnAlive_.empty()) {
    std::vector<Ptr<StreamAdapter>> staleRoots;
    for (EntityId const id : referrers_) {
      StreamAdapter* const referrer = demuxer_.adapter(id);
      if (!referrer || !referrer->moxNotifierEntity()) continue;
      if (Entity const* const argument = withdrawnArgumentOf(*referrer)) {
        // A former child that counts its owner stays, or an owner could never be withdrawn.
        if (isOwnerType(*argument, referrer->log())) {
          outdated_.insert(id);
        } else {
          staleRoots.emplace_back(referrer);
        }
      }
      for (LoggedAttribute const& a : referrer->log().attributes()) {
        if (a.hasReferences()) resendReferences(*referrer, a);
      }
    }
    withdrawnAlive_.clear();
    for (auto const& root : staleRoots) announceAgain(*root);
  }
}

/** The constructor argument of a root of this end that was withdrawn alive, or null. */
Entity const* Roots::withdrawnArgumentOf(StreamAdapter const& root) const {
  if (root.role() != Role::published || !root.isAnnounced()) return nullptr;
  ArgumentLog const& arguments = root.log().constructorArguments();
  for (size_t i = 0; i < arguments.count(); ++i) {
    if (!arguments.isReference(i)) continue;
    PtrInterface const* const object = arguments.of(*root.moxNotifierEntity(), i).object();
    if (withdrawnAlive_.contains(object)) return static_cast<Entity const*>(object);
  }
  return nullptr;
}

/** A constructor argument cannot change, so the peer has to make the entity anew. */
void Roots::announceAgain(StreamAdapter& root) {
  if (!root.nboAttrLogOut()) return;
  Ptr<Entity> const entity = root.moxNotifierEntity();
  bool const isWeak = root.isWeakReference();
  withdraw(root);
  // A weak root comes back with the references to it.
  if (!isWeak) announce(*entity, root.log(), false);
}

void Roots::resendReferences(StreamAdapter& referrer, LoggedAttribute const& a) {
  Entity const& entity = *referrer.moxNotifierEntity();
  auto const resendIfStale = [&](Value key, PtrInterface const* object) {
    if (!object || !refersToWithdrawn(a, *object)) return;
    referrer.defer(a, key);
    // The peer makes such a child anew, so it needs a new id and its whole state.
    if (a.hasChildren()) {
      StreamAdapter::childNboAttrLogAdapterDel(a, static_cast<Entity const&>(*object),
                                               demuxer_.out());
    }
  };
  if (!a.isCollection()) return resendIfStale({}, a.child(entity, {}));
  for (auto it = a.table->collection(entity).begin(); it; it.advance()) {
    resendIfStale(it.entry().key(), it.entry().value().object());
  }
}

bool Roots::refersToWithdrawn(LoggedAttribute const& a, PtrInterface const& object) const {
  if (!a.hasChildren()) return withdrawnAlive_.contains(&object);
  for (size_t i = 0; i < a.arguments.count(); ++i) {
    if (!a.arguments.isReference(i)) continue;
    AnyValue const argument = a.arguments.of(static_cast<Entity const&>(object), i);
    if (withdrawnAlive_.contains(argument.object())) return true;
  }
  return false;
}

void Roots::sendSyncModes() {
  for (; !unsynced_.empty(); unsynced_.erase(unsynced_.begin())) {
    demuxer_.adapter(*unsynced_.begin())->sendSyncMode(StreamAdapter::SyncMode::synced);
  }
}

// What the peer sends.

Ptr<Entity> Roots::readAnnouncement(In& in) {
  Announcement const announcement = readSections(in);
  Name const typeName = ByteIn(announcement.type).nextString();
  if (flags_ & StreamAdapter::readOnlyPeerFlag) {
    throwReadOnlyPeer(typeName, demuxer_.out().peerName());
  }
  MoxType const* const type = MoxType::typeNode(typeName);
  TypeLog const* const log = type ? TypeLog::of(*type) : nullptr;
  if (!log) throwRangeException("there is no replicated type " + typeName);
  in.unreadIs(announcement.entityId);
  EntityId const id = in.nextEntityId();
  if (!demuxer_.adapter(id)) demuxer_.needIdFor(nullptr, id);
  in.unreadIs(announcement.arguments);
  Ptr<Entity> const announced = readEntity(in, *type, id);

  if (StreamAdapter const* const bound = demuxer_.adapter(id)) {
    Entity const* const entity = bound->moxNotifierEntity();
    bool const isSame = entity && &bound->log() == log && bound->role() != Role::child &&
                        log->constructorArguments().areEqual(*entity, *announced);
    demuxer_.needIdFor(isSame ? entity : nullptr, id);
    return nullptr;
  }
  Entity* const replica = replicaFor(*announced, *log);
  auto const adapter = StreamAdapter::MoxNboAttrLogSaIs(flags_, replica ? *replica : *announced,
                                                        *log, &demuxer_.out(), nullptr);
  adapter->roleIs(replica ? Role::followed : Role::orphan);
  adapter->doEntityIdIs(id);
  return replica ? nullptr : announced;
}

Ptr<Entity> Roots::readEntity(In& in, MoxType const& type, EntityId id) {
  uint64_t const crossed = crossedReferences_;
  try {
    return type.newEntity(&in, flags_, 1, nullptr);
  } catch (RangeException const&) {
    // The peer would go on writing to an entity that this end has never made.
    if (crossedReferences_ != crossed && !demuxer_.adapter(id)) refused_.insert(id);
    throw;
  }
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
  EntityId const id = adapter.entityId();
  // An earlier withdrawal may be the reason for this one.
  if (id.isGivenHere()) resendReferences();
  if (!adapter.nboAttrLogOut()) return;
  // What the peer has chosen not to hold of this end's entities is not pressed on it again.
  if (adapter.isNamedHere() && (!id.isGivenHere() || outdated_.contains(id))) {
    withdrawnAlive_.insert(adapter.moxNotifierEntity());
  }
  letGo(adapter);
}

void Roots::handleUnknownReference(EntityId id) {
  if (!demuxer_.hasGiven(id)) return;
  disowned_.insert(id);
  ++crossedReferences_;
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

void Roots::handleEntityId(EntityId id, TypeLog const& log) {
  if (log.hasReferences() || log.constructorArguments().hasReferences()) referrers_.insert(id);
}

void Roots::handleEntityIdDel(EntityId id) {
  referrers_.erase(id);
  unsynced_.erase(id);
  outdated_.erase(id);
}

void Roots::clear() {
  unsynced_.clear();
  referrers_.clear();
  withdrawnAlive_.clear();
  disowned_.clear();
  refused_.clear();
  outdated_.clear();
  // The end of a replica calls its listeners, which may come back here.
  auto const replicas = std::move(followed_);
}

}  // namespace Mox::NboAttrLog
