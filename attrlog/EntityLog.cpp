// The operations that entities and descriptors have for the attribute log. The framework only
// declares them.

#include "attrlog/Demuxer.h"

namespace Mox {

using namespace NboAttrLog;

Ptr<StreamAdapter> Entity::moxNboAttrLogSa(Ptr<Out const> const& out) {
  // The interface check comes first because the table is dereferenced without a test of its own.
  return moxHasAttrLogInterface() ? StreamAdapter::find(*this, *tableOf(*this), out.ptr())
                                  : nullptr;
}

Ptr<StreamAdapter const> Entity::moxNboAttrLogSa(Ptr<Out const> const& out) const {
  return const_cast<Entity*>(this)->moxNboAttrLogSa(out);
}

Ptr<StreamAdapter> Entity::moxNboAttrLogSaForMsgChannel(Ptr<StreamAdapter> const& adapter) const {
  if (!moxHasAttrLogInterface()) return nullptr;
  // If the given adapter has no channel entry, one with any entry will do; otherwise the entries
  // must be the same.
  PtrInterface const* const entry = ValidPtr<StreamAdapter>(adapter)->channelEntry();
  return StreamAdapter::findIf(*this, *tableOf(*this), [&](StreamAdapter const& other) {
    Out const* const out = other.nboAttrLogOut();
    bool const isOnChannel = other.hasUnifiedEntityId() && out && out->reverseLog()->isMsgChannel();
    return isOnChannel && adapter != &other && (!entry || other.channelEntry() == entry);
  });
}

ValidPtr<StreamAdapter> Entity::moxNboAttrLogSaIs(PtrInterface::NotifieeConst::Mox_BitSet flags,
                                                  unsigned, Ptr<Out> const& out,
                                                  PtrInterface* channelEntry) {
  ValidPtr<Out> const stream(out);
  // An adapter that is already on the stream only gets the new flags. Its channel entry stays, and
  // the one passed in is used just for a new adapter.
  if (Ptr<StreamAdapter> const adapter = moxNboAttrLogSa(stream)) {
    adapter->mox_bitSetIs(flags);
    return adapter;
  }
  return StreamAdapter::MoxNboAttrLogSaIs(flags, *this, TypeLog::need(*fwkType()), stream,
                                          channelEntry);
}

Ptr<StreamAdapter> Entity::moxNboAttrLogSaDel(Ptr<Out const> const& out) {
  // No demuxer is found for a null output or after the connection was closed, and then the result
  // is null.
  Demuxer* const demuxer = out ? demuxFor(out->reverseLog()) : nullptr;
  Ptr<StreamAdapter> const adapter = demuxer ? moxNboAttrLogSa(out) : nullptr;
  // The local pointer keeps the adapter alive for the caller once the table has let go of it.
  if (adapter) demuxer->reactorDel(adapter->entityId());
  return adapter;
}

EntityId Entity::entityId(Ptr<Out const> const& out) {
  // A missing or closed stream raises an exception, so callers never get an empty id for that
  // reason.
  if (!out || out->isClosed()) throw EntityIdUnavailableException();
  return out->demuxer().roots().entityId(*this);
}

Ptr<Entity> MoxType::newEntity(Ptr<In> const& in, PtrInterface::NotifieeConst::Mox_BitSet, unsigned,
                               PtrInterface*) const {
  TypeLog const& log = TypeLog::need(*this);
  // Read before the object exists, because its constructor takes them. The flags, the number and
  // the last pointer of the signature are not used.
  ReadArguments const arguments = log.constructorArguments().read(*ValidPtr<In>(in), nullptr);
  return static_cast<Entity*>(log.table().construct(arguments).object());
}

void MoxType::childAttrLogIs(Ptr<MoxAttr const> const& attr, Ptr<PtrInterface> const& child,
                             Ptr<Out> const& out) const {
  TypeLog const* const log = TypeLog::of(*this);
  AttrTable const* const named = log ? log->table().attribute(attr->name().view()) : nullptr;
  LoggedAttribute const* const a = named ? log->attribute(named->id) : nullptr;
  // A type without a log, an unknown name and an attribute without children are treated alike: the
  // base type is asked, and at the end of that chain the call does nothing.
  if (!a || !a->hasChildren()) {
    if (base()) base()->childAttrLogIs(attr, child, out);
    return;
  }
  ValidPtr<Entity> const entity(ptrCast<Entity>(child));
  Ptr<Entity> const parent = entity->parent();
  // The null test has to stay in front, as the parent is dereferenced right after it.
  bool const isChild = parent && parent->fwkType() == this && entity->parentAttrId() == a->id;
  Ptr<StreamAdapter> const adapter = isChild ? parent->moxNboAttrLogSa(out) : nullptr;
  if (!adapter || !adapter->nboAttrLogOut()) {
    throwRangeException(entity->fullName() + " is not the child of an entity on the stream");
  }
  // Only the parent had to be on the stream already; the child's adapter is obtained here through
  // the parent's.
  adapter->oweStateOf(*adapter->childNboAttrLogAdapterIs(*a, adapter->childFlags(), *entity));
}

}  // namespace Mox
