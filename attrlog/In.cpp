/*
 * Turns a reference read from a record into the live entity that the demuxer's adapter for its id
 * serves.
 */
#include "attrlog/In.h"

#include "attrlog/Demuxer.h"

namespace Mox::NboAttrLog {

Ptr<Entity> In::nextEntity() {
  return nextEntity(*Entity::_fwkType());
}

Ptr<Entity> In::nextEntity(MoxType const& type) {
  uint64_t const number = nextU64();
  if (number == 0) return nullptr;
  EntityId const id = EntityId::fromPeer(number);
  StreamAdapter* const adapter = demuxer_ ? demuxer_->adapter(id) : nullptr;
  // The repair is told of the unknown id before the range error ends the read.
  if (demuxer_ && !adapter) demuxer_->referenceRepair().handleUnknownReference(id);
  Entity* const entity = adapter ? adapter->moxNotifierEntity() : nullptr;
  if (!entity) throwRangeException("a reference names no entity");
  if (!entity->fwkType()->isKindOf(&type)) throw AttrLogEntityException();
  // Marked only after the type check, so a refused reference leaves the adapter as it was.
  adapter->isNamedIs(true);
  return entity;
}

}  // namespace Mox::NboAttrLog
