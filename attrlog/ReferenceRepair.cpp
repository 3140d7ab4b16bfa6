#include "attrlog/ReferenceRepair.h"

#include <algorithm>

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {
namespace {

using Role = StreamAdapter::Role;

bool isOwnerType(Entity const& entity, TypeLog const& childLog) {
  auto const attributes = TypeLog::of(*entity.fwkType())->attributes();
  return std::ranges::count(attributes, &childLog, &LoggedAttribute::childLog) != 0;
}

/** The first of the entity's arguments that is a reference and `matches`, or null. */
Entity const* findArgument(ArgumentLog const& arguments, Entity const& entity, auto matches) {
  for (size_t i = 0; i < arguments.count(); ++i) {
    if (!arguments.isReference(i)) continue;
    auto const* const argument = static_cast<Entity const*>(arguments.of(entity, i).object());
    if (argument && matches(argument)) return argument;
  }
  return nullptr;
}

/** Whether `matches` is true of a root that a reference to the entity brings onto the connection.
 */
bool bringsAlong(Entity const& entity, auto const& matches) {
  Ptr<Entity const> const top = Roots::topOf(entity);
  if (matches(top.ptr())) return true;
  return findArgument(TypeLog::of(*top->fwkType())->constructorArguments(), *top,
                      [&](Entity const* argument) { return bringsAlong(*argument, matches); });
}

}  // namespace

// At the end that has written the reference.

void ReferenceRepair::handleOwnWithdrawal(StreamAdapter const& adapter) {
  if (adapter.role() != Role::published) {
    hasWithdrawnPeersRoot_ = true;
  } else if (adapter.isNamedHere() && adapter.moxNotifierEntity()) {
    withdrawnAlive_.insert(*adapter.moxNotifierEntity());
  }
}

void ReferenceRepair::handlePeerWithdrawal(StreamAdapter const& adapter) {
  bool const isGivenHere = adapter.entityId().isGivenHere();
  // An earlier withdrawal may be the reason for this one, and the adapter may leave over that.
  if (isGivenHere) resendReferences();
  Entity const* const entity = adapter.moxNotifierEntity();
  if (!entity || !adapter.nboAttrLogOut()) return;
  if (isGivenHere && !adapter.mayBeUnknownAtPeer()) declined_.insert(*entity);
  if (!adapter.isNamedHere()) return;
  // What the peer's host has chosen not to hold is not sent again unless this end's host asks.
  bool const mustWait = isGivenHere && isDeclined(*entity);
  (mustWait ? waiting_ : withdrawnAlive_).insert(*entity);
}

/** Whether a reference to the entity would bring back what the peer's host has withdrawn. */
bool ReferenceRepair::isDeclined(Entity const& entity) const {
  return declined_.contains(&entity) ||
         bringsAlong(entity, [&](Entity const* root) { return declined_.contains(root); });
}

void ReferenceRepair::handlePublish(Entity const& root) {
  declined_.erase(&root);
  auto const isRoot = [&](Entity const* other) { return other == &root; };
  for (Entity const* const entity : waiting_.entities()) {
    // The wait also ends for an entity that is no longer in a declined tree.
    if (isDeclined(*entity) && !bringsAlong(*entity, isRoot)) continue;
    withdrawnAlive_.insert(*entity);
    waiting_.erase(entity);
  }
}

void ReferenceRepair::resendReferences() {
  while (!withdrawnAlive_.empty()) {
    std::vector<Ptr<StreamAdapter>> staleRoots;
    for (EntityId const id : referrers_) {
      StreamAdapter* const referrer = demuxer_.adapter(id);
      if (!referrer || !referrer->moxNotifierEntity()) continue;
      if (Entity const* const argument = withdrawnArgumentOf(*referrer)) {
        // A deleted child whose argument is its former owner is not announced again. That would
        // bring the owner back, which then could never be withdrawn.
        if (isOwnerType(*argument, referrer->log())) {
          referrer->mayBeUnknownAtPeerIs(true);
        } else {
          staleRoots.emplace_back(referrer);
        }
      }
      for (LoggedAttribute const& a : referrer->log().attributes()) {
        if (a.hasReferences()) resendReferences(*referrer, a);
      }
    }
    withdrawnAlive_.clear();
    for (auto const& root : staleRoots) demuxer_.roots().announceAgain(*root);
  }
}

/** The constructor argument of a root of this end that was withdrawn alive, or null. */
Entity const* ReferenceRepair::withdrawnArgumentOf(StreamAdapter const& root) const {
  if (root.role() != Role::published || !root.isAnnounced()) return nullptr;
  return findArgument(root.log().constructorArguments(), *root.moxNotifierEntity(),
                      [&](Entity const* argument) { return withdrawnAlive_.contains(argument); });
}

void ReferenceRepair::resendReferences(StreamAdapter& referrer, LoggedAttribute const& a) {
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

bool ReferenceRepair::refersToWithdrawn(LoggedAttribute const& a,
                                        PtrInterface const& object) const {
  auto const isWithdrawn = [&](PtrInterface const* x) { return withdrawnAlive_.contains(x); };
  if (!a.hasChildren()) return isWithdrawn(&object);
  return findArgument(a.arguments, static_cast<Entity const&>(object), isWithdrawn);
}

// At the end that reads it.

void ReferenceRepair::handleUnknownReference(EntityId id) {
  // An id that cannot have crossed its end is damage, and gets no answer.
  bool const mayHaveCrossed = id.isGivenHere() ? demuxer_.hasGiven(id) : hasWithdrawnPeersRoot_;
  if (!mayHaveCrossed) return;
  unknown_.insert(id);
  ++unknownReferences_;
}

Ptr<Entity> ReferenceRepair::readAnnouncedEntity(In& in, MoxType const& type, EntityId id) {
  uint64_t const before = unknownReferences_;
  try {
    return type.newEntity(&in, demuxer_.readOnlyFlags(), 1, nullptr);
  } catch (RangeException const&) {
    // The root is withdrawn too, or the peer would go on writing to an entity that was never made.
    if (unknownReferences_ != before && !demuxer_.adapter(id)) refused_.insert(id);
    throw;
  }
}

void ReferenceRepair::sendOwedWithdrawals() {
  // The peer hears first what is missing here, and then what was refused for that reason.
  for (std::set<EntityId>* const ids : {&unknown_, &refused_}) {
    for (; !ids->empty() && demuxer_.out().hasRoom(); ids->erase(ids->begin())) {
      demuxer_.roots().sendWithdrawal(*ids->begin());
    }
  }
}

// What the demuxer tells.

void ReferenceRepair::handleEntityId(EntityId id, TypeLog const& log) {
  if (log.hasReferences() || log.constructorArguments().hasReferences()) referrers_.insert(id);
}

void ReferenceRepair::clear() {
  referrers_.clear();
  withdrawnAlive_.clear();
  declined_.clear();
  waiting_.clear();
  unknown_.clear();
  refused_.clear();
}

}  // namespace Mox::NboAttrLog
