// What the reader tells a host that runs a message channel or a directory of roots. The library has
// neither: all of this is idle until a host gives an entry to an adapter, or installs a
// constrainer.
#pragma once

#include "attrlog/Record.h"
#include "framework/objects/Entity.h"

namespace Mox {
namespace MsgChannel {

enum class Mode : uint32_t { applied = 1, synced = 3 };

/** Tells, while a child is made for an announcement, which id and parent it is for. */
class Constrainer : public PtrInterface {
 public:
  /** Given to an adapter with `msgChannelIs`, and handed down to its children. Not counted. */
  class MoxEntry : public PtrInterface {
   public:
    virtual void modeIs(Mode mode) = 0;
  };

  EntityId deserializingEid() const { return eid_; }
  void deserializingEidIs(EntityId eid) { eid_ = eid; }
  Entity* deserializingInParent() const { return parent_; }
  void deserializingInParentIs(Entity* parent) { parent_ = parent; }

 private:
  EntityId eid_;
  Entity* parent_ = nullptr;
};

/** One for the process, so for hosts whose connections share a thread. Null at first. */
Ptr<Constrainer> const& constrainer();
void constrainerIs(Ptr<Constrainer> const& constrainer);

/** Gives the constrainer, if there is one, an id and a parent for one scope. */
class DeserializingEidAnchor {
 public:
  DeserializingEidAnchor(EntityId eid, Entity* parent);
  DeserializingEidAnchor(DeserializingEidAnchor const&) = delete;
  DeserializingEidAnchor& operator=(DeserializingEidAnchor const&) = delete;
  ~DeserializingEidAnchor();

 private:
  Ptr<Constrainer> const constrainer_;
  EntityId savedEid_;
  Entity* savedParent_ = nullptr;
};

}  // namespace MsgChannel

/** A parent of roots. The entry of a root is told when the root is synced. */
class Dir : public Entity {
 public:
  class Entry : public MsgChannel::Constrainer::MoxEntry {
   public:
    virtual Ptr<Entity> entity() const = 0;
  };

  virtual Ptr<Entry> entry(Name const&) const { return nullptr; }

 protected:
  using Entity::Entity;
};

}  // namespace Mox
