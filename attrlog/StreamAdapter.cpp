// The life of a stream adapter and of its listener.

#include "attrlog/StreamAdapter.h"

#include "attrlog/Demuxer.h"

namespace Mox {
namespace {

/** Null for an object of another type. */
ListRaw* listenersIf(PtrInterface const* object, TypeTable const& type) {
  return object && tableOf(*object) == &type ? &type.listeners(*object) : nullptr;
}

}  // namespace

StreamAdapter::MoxNboAttrLogSa(Mox_BitSet flags, Entity& entity, TypeLog const& log, Ptr<Out> out,
                               PtrInterface* channelEntry)
    : NotifieeConst(flags.bits() | writableNotificationFlag | lazyFlowOutFlag),
      log_(log),
      out_(std::move(out)),
      notifiee_(make<MoxNboAttrLogSaAdapter_>(entity, *this)),
      channelEntry_(channelEntry) {
  takeConnectionFlags();
  isWeakReferenceIs(has(weakFlag));
  notifierMove(&entity, &log.table().listeners(entity));
  sweep();
}

Ptr<StreamAdapter> StreamAdapter::MoxNboAttrLogSaIs(Mox_BitSet flags, Entity& entity,
                                                    TypeLog const& log, Ptr<Out> out,
                                                    PtrInterface* channelEntry) {
  auto adapter = make<StreamAdapter>(flags, entity, log, std::move(out), channelEntry);
  adapter->hasNotificationActiveIs(true);
  return adapter;
}

StreamAdapter::~MoxNboAttrLogSa() {
  if (flowOut_) out_->demuxer().scheduler().flowOutDel(*this);
  // A notification that is under way may keep the listener for a moment longer.
  notifiee_->notifierIs(nullptr);
  notifiee_->moxReactorAdapterIs(nullptr);
}

StreamAdapter* StreamAdapter::find(Entity const& entity, TypeTable const& type, Out const* out) {
  StreamAdapter* unified = nullptr;
  StreamAdapter* const found = findIf(entity, type, [&](StreamAdapter& adapter) {
    if (adapter.out_ == out) return true;
    if (!adapter.hasUnifiedEntityId() || !adapter.out_) return false;
    if (!out) return adapter.out_->reverseLog()->isMsgChannel();
    // An odd id also finds an adapter that is not listening at the moment.
    StreamAdapter* const same = out->demuxer().adapter(adapter.id_);
    if (same && same->moxNotifierEntity() == &entity) unified = same;
    return unified != nullptr;
  });
  return unified ? unified : found;
}

void StreamAdapter::moxOnInit() {
  if (!id_ && streamDemuxer()) streamDemuxer()->newReactor(*this);
}

void StreamAdapter::doEntityIdIs(EntityId id) {
  isSent_ = true;
  Demuxer* const demuxer = streamDemuxer();
  if (demuxer && id != id_ && id != formerId_) demuxer->reactorIs(id, *this);
}

void StreamAdapter::doRemountSelf(Ptr<Out> const& out) {
  Ptr<StreamAdapter> const hold(this);
  Ptr<Out> const old = out_;
  if (out == old) return;
  if (out && moxNotifierEntity() && find(entity(), log_.table(), out.ptr())) {
    throwRangeException(entity().fullName() + " has an adapter on that stream");
  }
  leaveStream();
  role_ = Role::child;
  out_ = out;
  takeConnectionFlags();
  if (!old || !moxNotifierEntity()) return;
  for (Attribute const& a : log_.attributes()) {
    a.forEachChild(entity(), [&](Entity& child) { childNboAttrLogAdapterDel(a, child, *old); });
  }
}

/** The caller holds the adapter, because the demuxer lets go of it. */
void StreamAdapter::leaveStream() {
  if (!out_) return;
  Demuxer& demuxer = out_->demuxer();
  if (flowOut_) demuxer.scheduler().flowOutDel(*this);
  if (demuxer.adapter(id_) == this) demuxer.reactorDel(id_);
  out_ = nullptr;
  id_ = formerId_ = {};
  isNamed_ = isNamedHere_ = mayBeUnknownAtPeer_ = isSent_ = false;
  mox_bitIs(transactionMark | demuxer.readOnlyFlags(), false);
}

void StreamAdapter::takeConnectionFlags() {
  if (out_) mox_bitIs(out_->demuxer().readOnlyFlags(), true);
}

void StreamAdapter::mox_bitSetIs(Mox_BitSet flags) {
  NotifieeConst::mox_bitSetIs(flags);
  takeConnectionFlags();
}

Ptr<StreamAdapter> StreamAdapter::childNboAttrLogAdapterDel(Attribute const& a, Entity const& child,
                                                            Out const& out) {
  Ptr<StreamAdapter> const adapter = find(child, a.childLog->table(), &out);
  if (adapter) adapter->moxOnParentLost();
  return adapter;
}

void StreamAdapter::moxOnParentLost() {
  // The mark is cleared here, because no announcement as a child will come to clear it.
  flagIs(transactionMark, false);
  if (role_ != Role::child) return;
  if (!isNamed_) return doRemountSelf(nullptr);
  // Records may still refer to the entity, so it stays as a root until it dies at the end that has
  // given its id.
  bool const isGivenHere = id_.isGivenHere() || formerId_;
  role_ = isGivenHere ? Role::published : Role::orphan;
  // The reference may not have reached the peer yet, which then lets the id end with the child.
  mayBeUnknownAtPeer_ = true;
  isWeakIs(isGivenHere);
}

void StreamAdapter::isWeakIs(bool on) {
  flagIs(weakFlag, on);
  isWeakReferenceIs(on);
}

void StreamAdapter::onZeroReferences() {
  if (Demuxer* const demuxer = streamDemuxer()) demuxer->roots().withdrawDying(*this);
}

void StreamAdapter::onNotificationException(AttributeId) {
  if (out_) out_->demuxer().handleWriteFailure("a change was not written");
}

void StreamAdapter::notifierIs(Ptr<PtrInterface const> const& notifier) {
  notifiee_->notifierIs(notifier);
  ListRaw* const list = listenersIf(notifier.ptr(), log_.table());
  notifierMove(list ? notifier.ptr() : nullptr, list);
}

void StreamAdapter::hasNotificationActiveIs(bool on) {
  if (on == hasNotificationActive()) return;
  NotifieeConst::hasNotificationActiveIs(on);
  notifiee_->hasNotificationActiveIs(on);
}

void StreamAdapter::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  notifiee_->moxDoZombieReactors(on);
  moxMarkedForDeletionIs(on);
}

// The listener.

using Notifiee = StreamAdapter::MoxNboAttrLogSaAdapter_;

Notifiee::MoxNboAttrLogSaAdapter_(Entity& entity, StreamAdapter& adapter)
    : Entity::NotifieeConst(writableNotificationFlag), adapter_(&adapter) {
  isWeakReferenceIs(true);
  isRegisteredNotifieeIs(true);
  // This joins the list at its head, because the half-made adapter already says that it is one.
  notifierMove(&entity, &adapter.log_.table().listeners(entity));
}

void Notifiee::notifierIs(Ptr<PtrInterface const> const& notifier) {
  ListRaw* const list = adapter_ ? listenersIf(notifier.ptr(), adapter_->log_.table()) : nullptr;
  notifierMove(list ? notifier.ptr() : nullptr, list);
}

void Notifiee::hasNotificationActiveIs(bool on) {
  if (on == hasNotificationActive()) return;
  Entity::NotifieeConst::hasNotificationActiveIs(on);
  if (adapter_ && !moxMarkedForDeletion()) adapter_->hasNotificationActiveIs(on);
}

void Notifiee::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  if (rawNotifier()) hasNotificationActiveIs(!on);
  moxMarkedForDeletionIs(on);
}

void Notifiee::handleChange(AttributeId id, void const* key) {
  if (id == zeroReferencesId) return onZeroReferences();
  if (adapter_) adapter_->doNotification(id, key);
}

void Notifiee::onZeroReferences() {
  if (adapter_) adapter_->onZeroReferences();
  hasNotificationActiveIs(false);
}

void Notifiee::moxOnParentLost() {
  if (adapter_) adapter_->moxOnParentLost();
}

void Notifiee::onNotificationException(AttributeId id) {
  if (adapter_) adapter_->onNotificationException(id);
}

}  // namespace Mox
