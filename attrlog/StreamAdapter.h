// The stream adapter: it stands between one entity and one connection, writes the entity's changes
// as records, and applies the peer's records to it. This one class serves every replicated type,
// through the type's `TypeLog`. Hosts use `Connection`, and need none of this.
//
// A change:   mutator -> notifiee -> doNotification -> a record, or a mark in the flow-out
// A flush:    scheduler -> handleAttrFlowOut -> the records of what is marked
// A record:   demuxer -> handleAttrDeserialization -> mutator -> notifiee -> doNotification
//
// The last step must not send the change back. So the reader sets the active flag, and the first
// writer that finds it takes it away and writes nothing. The flag is a token, not a scope: what a
// listener changes in answer, inside the same call, goes out. And if the flag is still there after
// the mutator, the reader knows that nothing has changed.
#pragma once

#include "attrlog/FlowIn.h"
#include "attrlog/FlowOut.h"
#include "attrlog/Out.h"

namespace Mox {

namespace NboAttrLog {
class AdapterTable;
}

class Entity::MoxNboAttrLogSa : public PtrInterface::NotifieeConst {
 public:
  using Attribute = NboAttrLog::LoggedAttribute;
  using Demuxer = NboAttrLog::Demuxer;
  using FlowOut = NboAttrLog::FlowOut;
  using In = NboAttrLog::In;
  using Out = NboAttrLog::Out;
  using SignedId = NboAttrLog::SignedAttributeId;
  using TypeLog = NboAttrLog::TypeLog;

  class MoxNboAttrLogSaAdapter_;
  class IsActiveAnchor;
  class FlagAnchor;
  class HandlingScheduledFlowOutAnchor;

  enum Flag : uint32_t {
    /** A change at this end is not written, but traced as an error. */
    readOnlyFlag = 0x4,
    /** The peer's records are refused. */
    readOnlyPeerFlag = 0x8,
    /** The next change comes from the peer. */
    activeFlag = 0x10,
    /** The parent's collection is being sent again, and this child has not come yet. */
    transactionMark = 0x20,
    /** The adapter does not keep its entity alive. */
    weakFlag = 0x40,
    /** Changes are not written. */
    suppressionFlag = 0x100,
    /** A received sync mode is being passed on to this adapter. */
    syncModePropagationFlag = 0x2000,
    /** There is no flow-out. */
    lazyFlowOutFlag = Mox_BitSet::lazyFlowOutBit,
    /** A flush of this adapter is running. */
    scheduledFlowOutFlag = Mox_BitSet::scheduledFlowOutBit,
    /** A child that has an adapter is not announced again. */
    noAnnouncementFlag = 0x2000000,
    /** Changes are written only while this is set. */
    writableNotificationFlag = Mox_BitSet::writableNotificationBit,
    /** Changes wait for the next flush, even while there is room. */
    holdFlag = 0x8000000,
  };

  enum class SyncMode : uint8_t { none, synced, resynchronising };
  enum class AttrTransactionType : uint8_t { begin, abort, end };
  /** There are no options yet. */
  struct DeserializationOptions {};

  /** Why the entity is on the connection. All but a child are roots. */
  enum class Role : uint8_t { child, published, followed, orphan, adoptedOrphan };

  // Life. See StreamAdapter.cpp.

  /** The adapter is silent until `moxOnInit` gives it an id, or `doEntityIdIs` the peer's. Beside
   *  `flags` it always has the read-only flags of its connection. */
  MoxNboAttrLogSa(Mox_BitSet flags, Entity& entity, TypeLog const& log, Ptr<Out> out,
                  PtrInterface* channelEntry);
  /** Makes an adapter and switches it on. */
  static Ptr<StreamAdapter> MoxNboAttrLogSaIs(Mox_BitSet flags, Entity& entity, TypeLog const& log,
                                              Ptr<Out> out, PtrInterface* channelEntry);
  ~MoxNboAttrLogSa() override;

  /** The adapter of the entity that serves the stream, or null. */
  static StreamAdapter* find(Entity const& entity, TypeTable const& type, Out const* out);
  /** The first adapter of the entity, on whichever stream, for which `matches` is true. */
  template <class Matches>
  static StreamAdapter* findIf(Entity const& entity, TypeTable const& type, Matches matches);

  void moxOnInit();
  /** Binds the adapter to an id that the peer has announced. The peer has the entity's state. */
  void doEntityIdIs(EntityId id);
  /** Moves the adapter to another stream, or to none, and takes those of its children off the old
   *  one. It has no id there, and writes nothing until its entity is announced. Raises a range
   *  error if the entity has an adapter there already. */
  void doRemountSelf(Ptr<Out> const& out);
  /** Takes a child's adapter off a stream, unless a reference there has named the child. */
  static Ptr<StreamAdapter> childNboAttrLogAdapterDel(Attribute const& a, Entity const& child,
                                                      Out const& out);

  bool isStreamAdapter() const override { return true; }
  void mox_bitSetIs(Mox_BitSet flags) override;
  void notifierIs(Ptr<PtrInterface const> const& notifier) override;
  void hasNotificationActiveIs(bool on) override;
  void moxDoZombieReactors(bool on);
  void onZeroReferences() override;
  void moxOnParentLost() override;
  using NotifieeConst::onNotificationException;
  void onNotificationException(AttributeId id) override;

  /** Null after a weak adapter has lost it. */
  Entity* moxNotifierEntity() const {
    return static_cast<Entity*>(const_cast<PtrInterface*>(rawNotifier()));
  }
  TypeLog const& log() const { return log_; }
  /** Both are null without a stream, and once its connection is closed. */
  Out* nboAttrLogOut() const { return out_ && !out_->isClosed() ? out_.ptr() : nullptr; }
  Demuxer* streamDemuxer() const { return out_ ? out_->reverseLog()->demuxer() : nullptr; }

  /** The id under which the adapter writes. */
  EntityId entityId() const { return id_; }
  /** If both ends have announced the entity, the adapter writes under the peer's id. This is the
   * one that this end gave, to which the adapter still answers. */
  EntityId formerEntityId() const { return formerId_; }
  bool hasUnifiedEntityId() const { return id_.isUnified(); }
  /** False while the peer cannot know the id. */
  bool isAnnounced() const { return id_ && !(flowOut_ && flowOut_->owesAnnouncement); }

  Role role() const { return role_; }
  void roleIs(Role role) { role_ = role; }
  /** A reference on this connection has named the entity, so it stays when its parent goes. */
  void isNamedIs(bool on) { isNamed_ = on; }
  /** This end has written such a reference, and writes it again if the entity loses its id. */
  bool isNamedHere() const { return isNamedHere_; }
  void isNamedHereIs(bool on) { isNamedHere_ = on; }
  /** The id of this root may have ended at the peer, or never have arrived there. A withdrawal then
   *  only answers a reference, and does not say that the peer's host wants the entity no more. */
  bool mayBeUnknownAtPeer() const { return mayBeUnknownAtPeer_; }
  void mayBeUnknownAtPeerIs(bool on) { mayBeUnknownAtPeer_ = on; }
  /** The entity dies if the adapter becomes weak and was the last to count it. */
  void isWeakIs(bool on);

  bool has(Flag flag) const { return mox_bitSet().has(flag); }
  void flagIs(Flag flag, bool on) { mox_bitIs(flag, on); }
  /** The flags that a child's adapter takes over from its parent's. It leaves out those that tell
   *  what is happening to the parent at the moment, and three bits that have no use yet. */
  static constexpr Mox_BitSet inheritedFlagsMask() {
    constexpr uint32_t reservedBits = 0x400 | 0x800 | 0x1000;
    return ~(activeFlag | transactionMark | syncModePropagationFlag | reservedBits);
  }
  Mox_BitSet childFlags() const {
    return mox_bitSet().bits() & inheritedFlagsMask().bits() &
           Mox_BitSet::notificationBitMask().bits();
  }

  /** What a host has given the adapter of the root, usually null. See MsgChannel.h. */
  PtrInterface* channelEntry() const { return channelEntry_; }
  void msgChannelIs(PtrInterface* entry) { channelEntry_ = entry; }

  // Writing. See Writer.cpp.

  /** Handles a change of the attribute with this id, or its negation. `key` is a collection's. */
  void doNotification(AttributeId id, void const* key);
  /** Writes the state of the attribute, or of one key of it, or notes that it is owed. */
  void onChange(Attribute const& a, Value key);
  /** Gives a child its adapter, if it has none, and announces it. While the peer does not know this
   *  entity, the announcement is left to the whole state that follows this entity's own. */
  Ptr<StreamAdapter> childNboAttrLogAdapterIs(Attribute const& a, Mox_BitSet flags, Entity& child);
  /** Announces the child at once if the flow-out owes that. It does nothing during a first state,
   *  which reaches every child by itself. */
  void announceIfOwed(Entity& child);
  /** Announces the entity without a parent. The first time that makes it a published root. */
  void doSerializeOrphan();
  /** Announces the children again. */
  void moxInstantiateSerialize();
  /** Owes the whole state, unless the peer has it, is getting it, or knows no id for it. */
  void doThis();
  /** Lets a child that was just announced owe its whole state. That is a first state if this
   *  adapter is sending one. */
  void oweStateOf(StreamAdapter& child);
  /** Notes that the state of the attribute, or of one key of it, is owed. */
  FlowOut& defer(Attribute const& a, Value key);
  void sendTransactionMarker(AttributeId id, AttrTransactionType type, uint32_t count);
  void sendSyncMode(SyncMode mode);

  // Flushing. See Flush.cpp.

  FlowOut* flowOut() const { return flowOut_.ptr(); }
  /** For the scheduler: installs a flow-out that owes the attributes from `start` on. */
  FlowOut& flowOutIs(AttributeId start);
  void flowOutDel();
  /** False while a flush could write nothing. */
  bool canFlush() const;
  static constexpr AttributeId noAttribute = 0;
  /** Sends what is owed, from this attribute on, and returns the one at which to go on. It returns
   *  `noAttribute` both when it has finished and when it cannot flush; `canFlush` tells which. */
  AttributeId handleAttrFlowOut(AttributeId fromId);
  /** Writes the announcement that the flow-out owes. False if it has to wait for an entity id. */
  bool flushAnnouncement();
  /** Forgets how far the flush has got in the attribute that it was handling last. */
  void freeResyncState(FlowOut& flow);
  bool continueFlowOut() const { return out_->hasRoom(); }

  // Reading. See Reader.cpp and Transaction.cpp.

  /** Applies a record, whose payload is in the input of the adapter's own connection. If another
   *  input is given, the record is read from there and answered with the entity's own state. */
  void handleAttrDeserialization(AttributeId id, DeserializationOptions options, unsigned length,
                                 Ptr<In> const& in);
  void handleAttrTransaction(AttributeId id, AttrTransactionType type, unsigned count);
  /** Raises an error if the peer may not write this attribute. */
  void needWritablePeer(AttributeId id);
  SyncMode syncMode() const { return syncMode_; }
  /** While the adapter is active this begins or ends a transaction of every collection. */
  void syncModeIs(SyncMode mode);
  /** Raises a range error for a number that is no mode. */
  static SyncMode SyncModeInstance(uint32_t number);

  // A derived class may name further echoes, and allow writes in spite of the read-only flags. This
  // class does neither.

  virtual bool handlingFlowInFor(AttributeId) const { return false; }
  virtual bool convertedToWritable(bool) { return false; }
  virtual bool readOnlyRemoteOk(AttributeId) const { return false; }

 private:
  friend Demuxer;
  friend NboAttrLog::AdapterTable;
  class Reader;

  Entity& entity() const { return *moxNotifierEntity(); }
  /** Null if the child has none on this adapter's stream. */
  StreamAdapter* adapterOf(Attribute const& a, Entity const& child) const {
    return find(child, a.childLog->table(), out_.ptr());
  }
  void leaveStream();
  void takeConnectionFlags();

  bool isEcho(Attribute const& a) const;
  bool isSilent() const {
    return has(suppressionFlag) || !has(writableNotificationFlag) || !id_ || !nboAttrLogOut() ||
           !moxNotifierEntity();
  }
  void needWritable(Attribute const& a);
  [[noreturn]] void doThrowReadOnly(Attribute const& a) const;
  bool prepareImmediateTransmission() const { return has(scheduledFlowOutFlag); }
  bool mustDefer() const;
  void write(Attribute const& a, Value key);
  void writeScalar(Attribute const& a);
  void writeEntry(Attribute const& a, Value key);
  void writeDelete(Attribute const& a, Value key);
  void moxHandleSerializeSing(Attribute const& a, Value key, Value value);
  void writeChild(Attribute const& a, Entity& child);
  void doFixChildFlags(StreamAdapter& child);
  void sendChildAnew(Attribute const& a, Value key);
  void bindChild(Attribute const& a, Value key);
  bool moxHandleSerialize(Attribute const& a);
  void writePiece(Attribute const& a, String8::IteratorConst& position);

  bool sendWhatGoesFirst(FlowOut& flow);
  AttributeId walkAttributes(AttributeId fromId, FlowOut& flow);
  AttributeId idAfter(Attribute const& a, FlowOut const& flow) const;
  bool flushAttribute(Attribute const& a, FlowOut& flow);
  bool moxHandleSerializeColl(Attribute const& a, FlowOut& flow);
  bool copyCollection(Attribute const& a, FlowOut& flow);
  bool sendDirtyKeys(Attribute const& a, FlowOut& flow);

  void sweep();
  void noteTransaction(AttributeId id, AttrTransactionType type);
  void markEntries(Attribute const& a);
  void markChildren(Attribute const& a, bool on);
  bool isMarked(Attribute const& a, AnyEntry entry) const;
  void deleteMarked(Attribute const& a);

  // The members that every record needs come first, so that they share a cache line.
  EntityId id_;
  Ptr<StreamAdapter> nextInTable_;
  TypeLog const& log_;
  Ptr<Out> out_;
  Ptr<MoxNboAttrLogSaAdapter_> notifiee_;
  Ptr<FlowOut> flowOut_;
  PtrInterface* channelEntry_;
  EntityId formerId_;
  SyncMode syncMode_ = SyncMode::none;
  Role role_ = Role::child;
  bool isNamed_ = false;
  bool isNamedHere_ = false;
  bool mayBeUnknownAtPeer_ = false;
  /** The peer has the entity's state, or it is on its way. */
  bool isSent_ = false;
};

/** The adapter's listener. It stands at the head of the entity's list, so that replication hears of
 * a change before anybody who may answer it. It keeps neither entity nor adapter alive. */
class StreamAdapter::MoxNboAttrLogSaAdapter_ final : public Entity::NotifieeConst {
 public:
  MoxNboAttrLogSaAdapter_(Entity& entity, StreamAdapter& adapter);

  /** Null once the adapter has gone. */
  StreamAdapter* moxReactorAdapter() const { return adapter_; }
  void moxReactorAdapterIs(StreamAdapter* adapter) { adapter_ = adapter; }
  Ptr<PtrInterface::NotifieeConst const> moxReactor() const override { return adapter_; }
  PtrInterface::NotifieeConst const* moxRawReactor() const override { return adapter_; }

  void notifierIs(Ptr<PtrInterface const> const& notifier) override;
  void hasNotificationActiveIs(bool on) override;
  void moxDoZombieReactors(bool on);

  void handleChange(AttributeId id, void const* key) override;
  void onZeroReferences() override;
  void moxOnParentLost() override;
  using Entity::NotifieeConst::onNotificationException;
  void onNotificationException(AttributeId id) override;

 private:
  StreamAdapter* adapter_;
};

/** Sets the active flag of an adapter, and sees to it that the flag does not outlast the scope. */
class StreamAdapter::IsActiveAnchor {
 public:
  explicit IsActiveAnchor(StreamAdapter* adapter = nullptr) { telIs(adapter); }
  IsActiveAnchor(IsActiveAnchor const&) = delete;
  IsActiveAnchor& operator=(IsActiveAnchor const&) = delete;
  ~IsActiveAnchor() { telIs(nullptr); }

  void telIs(StreamAdapter* adapter) {
    if (adapter_) adapter_->flagIs(activeFlag, false);
    adapter_.ptrAssign(adapter);
    if (adapter_) adapter_->flagIs(activeFlag, true);
  }

 private:
  Ptr<StreamAdapter> adapter_;
};

/** Gives a flag of an adapter a value for one scope, and then its old one again. */
class StreamAdapter::FlagAnchor {
 public:
  FlagAnchor(StreamAdapter& adapter, Flag flag, bool on)
      : adapter_(&adapter), flag_(flag), saved_(adapter.has(flag)) {
    adapter.flagIs(flag, on);
  }
  FlagAnchor(FlagAnchor const&) = delete;
  FlagAnchor& operator=(FlagAnchor const&) = delete;
  ~FlagAnchor() { adapter_->flagIs(flag_, saved_); }

 private:
  Ptr<StreamAdapter> const adapter_;
  Flag const flag_;
  bool const saved_;
};

class StreamAdapter::HandlingScheduledFlowOutAnchor : FlagAnchor {
 public:
  HandlingScheduledFlowOutAnchor(StreamAdapter& adapter, bool on)
      : FlagAnchor(adapter, scheduledFlowOutFlag, on) {}
};

template <class Matches>
StreamAdapter* StreamAdapter::findIf(Entity const& entity, TypeTable const& type, Matches matches) {
  for (ListRaw::LrIterator it(type.listeners(entity)); it.entry; it.advance()) {
    auto const* const reactor = it.entry->moxRawReactor();
    // The listeners of adapters stand before all others.
    if (!reactor || !reactor->isStreamAdapter()) break;
    auto& adapter = const_cast<StreamAdapter&>(static_cast<StreamAdapter const&>(*reactor));
    if (matches(adapter)) return &adapter;
  }
  return nullptr;
}

}  // namespace Mox
