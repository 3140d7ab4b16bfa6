// The entities that are on a connection in their own right, not as somebody's child: those that
// this end publishes, the replicas that it follows, and the peer's orphans.
#pragma once

#include "attrlog/StreamAdapter.h"

namespace Mox::NboAttrLog {

class Roots {
 public:
  explicit Roots(Demuxer& demuxer) : demuxer_(demuxer) {}

  // What the host asks for. See Connection.h.

  void publish(Entity& root);
  void follow(Entity& replica);
  void withdraw(Entity& root);

  // What the rest of the connection asks for.

  /** The id for a reference. An entity that will not get one through its parents is published. */
  EntityId entityId(Entity& entity);
  /** Publishes the entity of an adapter that the host has made, and announces it at once. */
  void publish(StreamAdapter& adapter);
  /** Lets the peer make a published root anew, because a constructor argument cannot change. */
  void announceAgain(StreamAdapter& root);
  /** Tells the peer to forget the entity, and takes its tree off the connection. */
  void withdraw(StreamAdapter& adapter);
  void withdrawDying(StreamAdapter& adapter);
  void sendWithdrawal(EntityId id);
  /** Tells the peer that the roots which were published since the last call are there whole. */
  void sendSyncModes();

  // What the peer sends.

  /** Returns the entity if it is an orphan. */
  Ptr<Entity> readAnnouncement(In& in);
  void handleWithdrawal(StreamAdapter& adapter);

  // What the demuxer tells.

  void handleEntityIdDel(EntityId id) { unsynced_.erase(id); }
  void clear();

  /** The root that a reference to the entity publishes: its topmost ancestor that is replicated. */
  static Ptr<Entity> topOf(Entity const& entity);
  /** Deletes the children that count their owner. An orphan that has one would never die. */
  static void deleteChildrenThatCountOwner(Entity& entity, TypeLog const& log);

 private:
  TypeLog const& needRoot(Entity const& entity, StreamAdapter::Flag forbidden) const;
  bool isFollowed(Entity const& entity) const;
  Ptr<StreamAdapter> adapterIs(Entity& root, TypeLog const& log, bool isWeak);
  void announce(StreamAdapter& adapter, bool isAtOnce);
  void announceOutOfTurn(Entity& entity);
  void letGo(StreamAdapter& adapter);
  Entity* replicaFor(Entity const& announced, TypeLog const& log) const;

  Demuxer& demuxer_;
  std::vector<Ptr<Entity>> followed_;
  /** The roots that this end has published, and not yet called synced. */
  std::set<EntityId> unsynced_;
};

/** The error for a peer that writes although it may not. */
[[noreturn]] void throwReadOnlyPeer(String8 const& fullName, Name const& peerName);

}  // namespace Mox::NboAttrLog
