// Entities: objects with a name, a parent and counters of what was written and read.
#pragma once

#include <optional>

#include "framework/objects/Listener.h"

namespace Mox {

class GenericIfEntity;
class MoxAttr;
struct EntityId;
namespace NboAttrLog {
class Out;
}

/** Base of the objects that a text can refer to. An object gets a number when it is first written
 * as a text, and its death strikes that number out of the table. */
class Printable {
 public:
  Printable(Printable const&) = delete;
  Printable& operator=(Printable const&) = delete;

 protected:
  Printable() = default;
  ~Printable() {
    if (number_ != 0) strikeOut();
  }

 private:
  friend class ObjectTable;
  void strikeOut() const;

  mutable uint32_t number_ = 0;
};

class Entity : public PtrInterface, public Printable {
 public:
  class NotifieeConst;
  /** The stream adapter through which an entity is replicated. */
  class MoxNboAttrLogSa;
  /** The wrapper through which an entity is used by name. */
  using GenericIf_ = GenericIfEntity;

  static MoxType* _fwkType();

  MoxType* fwkType() const override { return _fwkType(); }

  virtual Name name() const { return name_; }
  virtual Ptr<Entity const> parent() const { return parent_; }
  virtual Ptr<Entity> parent() { return parent_; }
  /** The parent owns its children, and is not counted by them. */
  virtual void parentIs(Ptr<Entity> const& parent);
  /** The attribute of the parent that holds this entity. */
  virtual Ptr<MoxAttr const> parentAttr() const;
  virtual AttributeId parentAttrId() const { return parentAttrId_; }
  virtual void parentAttrIdIs(AttributeId id) { parentAttrId_ = id; }
  virtual EntityUriPath uriPath() const { return EntityUriPath(fullName()); }
  /** The path from the root to this entity: `root/vlanConfig[10]`. */
  virtual String8 fullName() const;
  /** An attribute's name, empty for an unknown id. */
  virtual String8 attributeString(AttributeId id) const;
  virtual void handleParent(Ptr<Entity> const&) {}
  virtual bool moxHasAttrLogInterface() const { return false; }
  /** True while the mutator that has made this child announces it, so that nothing but its
   *  constructor has written to it. */
  bool moxIsBeingCreated() const { return isBeingCreated_; }
  void moxIsBeingCreatedIs(bool on) { isBeingCreated_ = on; }

  // The stream adapters of this entity, one for each stream. attrlog/ defines these operations.

  /** The adapter that serves the stream, or null. */
  Ptr<MoxNboAttrLogSa> moxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out);
  Ptr<MoxNboAttrLogSa const> moxNboAttrLogSa(Ptr<NboAttrLog::Out const> const& out) const;
  /** Another adapter on the message channel of the given one, or null. */
  Ptr<MoxNboAttrLogSa> moxNboAttrLogSaForMsgChannel(Ptr<MoxNboAttrLogSa> const& adapter) const;
  /** The adapter for the stream, made if there is none. Nothing is written. */
  ValidPtr<MoxNboAttrLogSa> moxNboAttrLogSaIs(PtrInterface::NotifieeConst::Mox_BitSet flags,
                                              unsigned count, Ptr<NboAttrLog::Out> const& out,
                                              PtrInterface* channelEntry);
  /** Takes the adapter out of its demuxer's table. It works on while somebody holds it. */
  Ptr<MoxNboAttrLogSa> moxNboAttrLogSaDel(Ptr<NboAttrLog::Out const> const& out);
  /** The id by which a record on the stream refers to this entity, which is published if need be.
   *  Raises `EntityIdUnavailableException` while its announcement is still to come. */
  EntityId entityId(Ptr<NboAttrLog::Out const> const& out);

  /** Counts the changes of this entity, and of its link to the next sibling in a collection. */
  uint32_t writeCounter() const { return writeCounter_; }
  /** Reads of attributes so far. */
  uint32_t accessCounter() const {
    return std::atomic_ref(accessCounter_).load(std::memory_order_relaxed);
  }
  void writeCounterInc() const { ++writeCounter_; }
  void accessCounterInc(uint32_t n = 1) const { accessCounter_ += n; }

 protected:
  explicit Entity(Name name) : name_(std::move(name)) {}

  /** Counts accesses to an entity that all threads read, as they do the descriptors. */
  void sharedAccessCounterInc(uint32_t n = 1) const {
    std::atomic_ref(accessCounter_).fetch_add(n, std::memory_order_relaxed);
  }

  /** The key under which a collection keeps this entity, as a text, if the type has one. */
  virtual std::optional<String8> moxKeyText() const { return std::nullopt; }

 private:
  Name name_;
  mutable uint32_t writeCounter_ = 0;
  mutable uint32_t accessCounter_ = 0;
  Entity* parent_ = nullptr;
  AttributeId parentAttrId_ : 31 = 0;
  AttributeId isBeingCreated_ : 1 = false;
};

/** Base of the listener classes of entities. */
class Entity::NotifieeConst : public PtrInterface::Notifiee {
 public:
  String8 name() const override;
  // The library never calls these two.
  virtual void onParent() {}
  virtual void onVersion() {}

 protected:
  using PtrInterface::Notifiee::Notifiee;
};

}  // namespace Mox
