// How a stream adapter reads a record and applies it through the entity's own mutators, so that the
// entity's listeners hear an ordinary change. They may do anything meanwhile: after each mutator
// the adapter may have left its stream, but it lives, and so does its entity.

#include "attrlog/Demuxer.h"
#include "attrlog/MsgChannel.h"

namespace Mox {

using namespace NboAttrLog;

/** Reads one record. */
class StreamAdapter::Reader {
 public:
  Reader(StreamAdapter& adapter, In& in, bool isResend)
      : adapter_(adapter), entity_(&adapter.entity()), in_(in), isResend_(isResend) {}

  void read(SignedId id, size_t length) {
    if ((id == envelopeId || id == -envelopeId) && adapter_.log_.hasChildren()) {
      id = openEnvelope(id);
    }
    Attribute const* const a = adapter_.log_.attribute(magnitudeOf(id));
    if (!a) return readUnlogged(id, length);
    if (id < 0) return readDelete(*a);
    switch (a->kind) {
      case Attribute::scalar: return readScalar(*a);
      case Attribute::string: return readPiece(*a, length);
      case Attribute::valueCollection: return readEntry(*a);
      case Attribute::singleChild:
      case Attribute::childCollection: return readChild(*a);
    }
  }

 private:
  AnyValue next(Item const& item) { return item.read(in_, &adapter_); }

  void readScalar(Attribute const& a) {
    AnyValue const value = next(a.value);
    if (isResend_) return adapter_.onChange(a, {});
    a.table->set(*entity_, value);
  }

  void readDelete(Attribute const& a) {
    if (!a.isCollection() && !a.hasChildren()) doBaseMoxNboAttrLogSaMsg(-a.id);
    AnyValue const key = a.isCollection() ? next(a.key) : AnyValue();
    if (isResend_ && a.hasChildren()) return adapter_.sendChildAnew(a, key);
    if (isResend_) return adapter_.onChange(a, key);
    a.table->del(*entity_, key);
  }

  void readEntry(Attribute const& a) {
    AnyValue const key = next(a.key);
    AnyValue const value = next(a.value);
    if (a.value.isReference()) channelModeIs(MsgChannel::Mode::applied);
    if (isResend_) return adapter_.onChange(a, key);
    if (AnyEntry const entry = a.table->collection(*entity_).find(key)) {
      entry.ptr()->moxMarkedForDeletionIs(false);
      // An entry whose key only compares equal goes first, or the mutator would keep that key.
      if (a.key.hasFields() && !a.key.isIdentical(entry.key(), key)) deleteForNew(a, key);
    }
    if (adapter_.nboAttrLogOut()) a.table->set(*entity_, key, value);
  }

  /** Deletes what is to be replaced, and sets the active flag again: the creation that follows is
   * the peer's change too. */
  void deleteForNew(Attribute const& a, Value key) {
    a.table->del(*entity_, key);
    adapter_.flagIs(activeFlag, true);
  }

  // Children.

  void readChild(Attribute const& a) {
    ReadArguments const arguments = a.arguments.read(in_, &adapter_);
    if (a.arguments.hasReferences()) channelModeIs(MsgChannel::Mode::applied);
    AnyValue const key = a.keyOf(arguments);
    skipToOffset();
    if (isResend_) return adapter_.onChange(a, key);

    EntityId const id = in_.peekEntityId();
    Demuxer& demuxer = *adapter_.streamDemuxer();
    Entity* const old = a.child(*entity_, key);
    bool const isSame = old && a.arguments.areOf(*old, arguments);
    demuxer.needIdFor(isSame ? old : nullptr, id);
    bool const isReplaced = isSame && demuxer.checkEphemeralEntityDeletion(*old, id);
    // A single child with other arguments is replaced by its mutator, in one change.
    if (isReplaced || (old && !isSame && a.isCollection())) deleteForNew(a, key);
    if (adapter_.nboAttrLogOut()) createChild(a, key, arguments, id);
  }

  void createChild(Attribute const& a, Value key, Arguments arguments, EntityId id) {
    ObjectPtr child;
    {
      MsgChannel::DeserializingEidAnchor const anchor(id, entity_.ptr());
      child = a.table->create(*entity_, arguments);
    }
    // An old child is bound here. For a new one the writer has done that, and taken the flag.
    if (adapter_.has(activeFlag)) adapter_.onChange(a, key);
    if (a.isCollection()) child->moxMarkedForDeletionIs(false);
    channelModeIs(MsgChannel::Mode::applied);
  }

  // Strings.

  void readPiece(Attribute const& a, size_t length) {
    channelModeIs(MsgChannel::Mode::applied);
    if (isResend_) return adapter_.onChange(a, {});
    if (auto const text = nextPiece(a.id, in_.nextBytes(length))) {
      a.table->set(*entity_, Value::of(*text));
    }
  }

  /** Returns the string if this piece completes it. */
  std::optional<String8> nextPiece(AttributeId id, Bytes piece) {
    Demuxer& demuxer = *adapter_.streamDemuxer();
    FlowIn* const flow = demuxer.flowIn(adapter_.id_);
    bool const hasHalf = flow && flow->halfStrings.contains(id);
    if (piece.empty()) return hasHalf ? std::nullopt : std::optional(String8());
    auto const flags = static_cast<uint8_t>(piece[0]);
    if (flags > (firstPiece | lastPiece)) throwRangeException("a string piece has unknown flags");
    if (!hasHalf && !(flags & firstPiece)) throwRangeException("a string lacks its first piece");

    // The half is taken out first: if this piece is lost, a later one must not complete the string.
    std::string text = hasHalf ? std::move(flow->halfStrings.extract(id).mapped()) : std::string();
    if (flow && flow->isEmpty()) demuxer.flowInDel(adapter_.id_);
    if (flags & firstPiece) text.clear();
    std::string_view const more = charsOf(piece.subspan(1));
    if (text.size() + more.size() > maxStringSize) throwRangeException("a string is too long");
    if (text.empty() && (flags & lastPiece)) return String8(more);
    text += more;
    if (flags & lastPiece) return String8(std::string_view(text));
    demuxer.flowInIs(adapter_.id_).halfStrings[id] = std::move(text);
    return std::nullopt;
  }

  // The side roads: what this library never writes, or what only a message channel hears.

  void readUnlogged(SignedId id, size_t length) {
    if (id == syncModeId) return readSyncMode();
    AttrTable const* const attribute =
        adapter_.log_.table().attribute(static_cast<AttributeId>(id));
    if (!attribute || attribute->kind != AttrKind::computed) doBaseMoxNboAttrLogSaMsg(id);
    // Each end computes such an attribute itself.
    in_.nextBytes(length);
  }

  [[noreturn]] void doBaseMoxNboAttrLogSaMsg(SignedId id) const {
    throwRangeException(format("%s has no record %d", adapter_.log_.table().fullName, id));
  }

  void readSyncMode() {
    SyncMode const mode = SyncModeInstance(in_.nextU32());
    if (adapter_.hasUnifiedEntityId()) propagate(mode);
    channelModeIs(MsgChannel::Mode::synced);
    auto const dir = ptrCast<Dir>(entity_->parent());
    if (mode != SyncMode::synced || !dir) return;
    adapter_.flagIs(activeFlag, false);
    auto const entry = dir->entry(entity_->name());
    if (entry && entry->entity() == entity_) entry->modeIs(MsgChannel::Mode::synced);
  }

  /** Gives the mode to every adapter that serves the entity under this id. */
  void propagate(SyncMode mode) {
    EntityId const id = adapter_.id_;
    for (auto it = globalNboAttrLogDemuxerManager()->nboDemuxerIterator(); it; it.advance()) {
      // The search starts from the entity, because the demuxer may be busy in another thread.
      Ptr<StreamAdapter> const other =
          findIf(*entity_, adapter_.log_.table(), [&](StreamAdapter& adapter) {
            return adapter.id_ == id && adapter.streamDemuxer() == it.demuxer();
          });
      if (!other) continue;
      FlagAnchor const propagating(*other, syncModePropagationFlag, true);
      other->syncModeIs(mode);
    }
  }

  /** An envelope lists attribute ids. Returns the first that is a child's, whose record follows. */
  SignedId openEnvelope(SignedId id) {
    payloadSize_ = in_.unread().size();
    size_t const length = in_.nextU16();
    offset_ = in_.nextU16();
    if (std::max(length, offset_) > payloadSize_) throwRangeException("an envelope is too long");
    while (consumed() < length) {
      SignedId const listed = in_.nextint();
      if (!isChildId(listed)) continue;
      id = listed;
      break;
    }
    if (consumed() > length) throwRangeException("an envelope is too short");
    in_.nextBytes(length - consumed());
    if (id > 0) in_.nextU32();
    return id;
  }

  bool isChildId(SignedId id) const {
    Attribute const* const a = adapter_.log_.attribute(magnitudeOf(id));
    return a && a->hasChildren();
  }

  size_t consumed() const { return payloadSize_ - in_.unread().size(); }

  void skipToOffset() {
    if (offset_ != 0 && offset_ > consumed()) in_.nextBytes(offset_ - consumed());
  }

  void channelModeIs(MsgChannel::Mode mode) const {
    if (!adapter_.channelEntry_) return;
    auto* const entry = dynamic_cast<MsgChannel::Constrainer::MoxEntry*>(adapter_.channelEntry_);
    if (entry) entry->modeIs(mode);
  }

  StreamAdapter& adapter_;
  Ptr<Entity> const entity_;
  In& in_;
  bool const isResend_;
  /** Of a record in an envelope: its size, and where in it the child's id stands. */
  size_t payloadSize_ = 0;
  size_t offset_ = 0;
};

void StreamAdapter::handleAttrDeserialization(AttributeId id, DeserializationOptions,
                                              unsigned length, Ptr<In> const& in) {
  if (!moxNotifierEntity()) return;
  if (in) {
    Ptr<StreamAdapter> const hold(this);
    return Reader(*this, *Ptr<In>(in), true).read(static_cast<SignedId>(id), length);
  }
  if (!nboAttrLogOut()) return;
  if (has(activeFlag)) throw InternalException("entity reactor is already active");
  Ptr<In> const own = out_->reverseLog();
  IsActiveAnchor const anchor(this);
  needWritablePeer(id);
  Reader(*this, *own, false).read(static_cast<SignedId>(id), length);
}

void StreamAdapter::needWritablePeer(AttributeId id) {
  if (!has(readOnlyPeerFlag) || readOnlyRemoteOk(id) || convertedToWritable(false)) return;
  throwReadOnlyPeer(entity().fullName(), out_->peerName());
}

}  // namespace Mox
