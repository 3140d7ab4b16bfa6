// The entities that are on a connection in their own right, not as somebody's child: those that
// this end publishes, the replicas that it follows, and the peer's orphans.
#pragma once

#include <unordered_set>

#include "attrlog/StreamAdapter.h"

namespace Mox::NboAttrLog {

class Roots {
 public:
  /** `flags` are those of every root's adapter. */
  Roots(Demuxer& demuxer, uint32_t flags) : demuxer_(demuxer), flags_(flags) {}

  // What the host asks for. See Connection.h.

  void publish(Entity& root);
  void follow(Entity& replica);
  void withdraw(Entity& root);

  // What the adapters ask for.

  /** The id for a reference. An entity that will not get one through its parents is published. */
  EntityId entityId(Entity& entity);
  /** Tells the peer to forget the entity, and takes its tree off the connection. */
  void withdraw(StreamAdapter& adapter);
  void withdrawDying(StreamAdapter& adapter);
  /** The entries and roots that refer to entities which were withdrawn alive are owed again. The
   *  peer's would otherwise keep copies that follow no change any more. */
  void resendReferences();
  /** Whether that is still to be done for what the attribute holds: a child with its arguments, or
   *  the reference itself. */
  bool refersToWithdrawn(LoggedAttribute const& a, PtrInterface const& object) const;
  /** Sends the withdrawals that crossed references have made necessary, as far as there is room. */
  void sendOwedWithdrawals();
  /** Tells the peer that the roots which were published since the last call are there whole. */
  void sendSyncModes();

  // What the peer sends.

  /** Returns the entity if it is an orphan. */
  Ptr<Entity> readAnnouncement(In& in);
  void handleWithdrawal(StreamAdapter& adapter);
  /** The peer's reference may have crossed the deletion of the entity. The peer then keeps the
   *  entity until it is withdrawn, so that is owed. */
  void handleUnknownReference(EntityId id);

  // What the demuxer tells.

  void handleEntityId(EntityId id, TypeLog const& log);
  void handleEntityIdDel(EntityId id);
  void clear();

  /** An orphan whose children count it would never die. */
  static void deleteChildrenThatCountOwner(Entity& entity, TypeLog const& log);

 private:
  TypeLog const& needRoot(Entity const& entity, StreamAdapter::Flag forbidden) const;
  bool isFollowed(Entity const& entity) const;
  void announce(Entity& root, TypeLog const& log, bool isWeak);
  void sendWithdrawal(EntityId id);
  void letGo(StreamAdapter& adapter);
  Ptr<Entity> readEntity(In& in, MoxType const& type, EntityId id);
  Entity* replicaFor(Entity const& announced, TypeLog const& log) const;
  void resendReferences(StreamAdapter& referrer, LoggedAttribute const& a);
  Entity const* withdrawnArgumentOf(StreamAdapter const& root) const;
  void announceAgain(StreamAdapter& root);

  Demuxer& demuxer_;
  uint32_t const flags_;
  std::vector<Ptr<Entity>> followed_;
  /** The roots that this end has published, and not yet called synced. */
  std::set<EntityId> unsynced_;
  /** The entities of the types that have references. */
  std::set<EntityId> referrers_;
  /** Only compared, never used: an entity may die before the references are sent again. */
  std::unordered_set<PtrInterface const*> withdrawnAlive_;
  /** Ids of this end that have ended, and that the peer has still used in a reference. */
  std::set<EntityId> disowned_;
  uint64_t crossedReferences_ = 0;
  /** Ids of the peer whose announcements had such a reference. */
  std::set<EntityId> refused_;
  /** Roots of this end whose former owner was withdrawn, so the peer may have had to refuse them.
   */
  std::set<EntityId> outdated_;
};

/** The error for a peer that writes although it may not. */
[[noreturn]] void throwReadOnlyPeer(String8 const& fullName, Name const& peerName);

}  // namespace Mox::NboAttrLog
