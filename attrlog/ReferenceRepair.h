// Keeps references right when the entity that they name leaves the connection but lives on. The end
// that has written such a reference writes it again, which brings the entity back under a new id.
//
// Below, A publishes a configuration with the context 8, and a status that refers to a context.
// Each id is shown as the end that gave it writes it.
//
// The context is withdrawn alive:
//   A  withdraw 8                    B's status now holds a copy that follows no change.
//   A  orphan 20, status -> 20       A's next flush writes the reference again.
//
// B publishes the status, and its reference crosses the deletion of the context:
//   B  status -> 8                   B keeps its context, because a reference has named it.
//   A  delete the context            A does not, and refuses the status: 8 has ended.
//   A  withdraw 8                    This answers the unknown reference.
//   B  orphan 12, status -> 12       B's context was withdrawn alive, as above.
// If the refused record announces a root, A withdraws that root too, after the context.
//
// B withdraws the configuration, and that crosses A's reference:
//   A  status -> 8
//   B  withdraw the configuration    B refuses the status: 8 has ended with its parent.
//   B  withdraw 8                    This answers the unknown reference.
//   A  orphan 20, ..., status -> 24  This waits until A's host publishes the configuration again.
// Without the wait a host that withdraws every orphan would be sent the same one for ever.
#pragma once

#include "attrlog/StreamAdapter.h"
#include "attrlog/WeakEntitySet.h"

namespace Mox::NboAttrLog {

class ReferenceRepair {
 public:
  explicit ReferenceRepair(Demuxer& demuxer) : demuxer_(demuxer) {}

  // At the end that has written the reference.

  /** This end, or the peer, withdraws the adapter's entity. The adapter still has its id. */
  void handleOwnWithdrawal(StreamAdapter const& adapter);
  void handlePeerWithdrawal(StreamAdapter const& adapter);
  /** The host publishes the root, so what the peer has withdrawn of it may be sent again. */
  void handlePublish(Entity const& root);
  /** Owes again the entries and roots that refer to entities which were withdrawn alive. */
  void resendReferences();
  /** Whether that is still to be done for what the attribute holds: a child with its arguments, or
   *  the reference itself. */
  bool refersToWithdrawn(LoggedAttribute const& a, PtrInterface const& object) const;

  // At the end that reads it.

  /** A record has named an id that is not in use, and is being refused. */
  void handleUnknownReference(EntityId id);
  /** Makes the root that the peer announces under the id, from the arguments in `in`. */
  Ptr<Entity> readAnnouncedEntity(In& in, MoxType const& type, EntityId id);
  /** Sends the answers to unknown references, as far as there is room. */
  void sendOwedWithdrawals();

  // What the demuxer tells.

  void handleEntityId(EntityId id, TypeLog const& log);
  void handleEntityIdDel(EntityId id) { referrers_.erase(id); }
  void clear();

 private:
  bool isDeclined(Entity const& entity) const;
  void resendReferences(StreamAdapter& referrer, LoggedAttribute const& a);
  Entity const* withdrawnArgumentOf(StreamAdapter const& root) const;

  Demuxer& demuxer_;
  /** The entities of the types that have references. */
  std::set<EntityId> referrers_;
  /** The references to these are written again by the next flush. */
  WeakEntitySet withdrawnAlive_;
  /** The roots of this end that the peer's host has withdrawn. */
  WeakEntitySet declined_;
  /** The references to these would bring such a root back, so they wait until it is published. */
  WeakEntitySet waiting_;

  /** Only from then on can a sound reference name an id of the peer that has ended here. */
  bool hasWithdrawnPeersRoot_ = false;
  /** Ids that have ended here, and that the peer has still used in a reference. */
  std::set<EntityId> unknown_;
  uint64_t unknownReferences_ = 0;
  /** The ids of roots whose announcements were refused for such a reference. */
  std::set<EntityId> refused_;
};

}  // namespace Mox::NboAttrLog
