// Entities: objects with a name, a parent and counters of what was written and read.
#pragma once

#include <optional>

#include "framework/objects/Listener.h"

namespace Mox {

class MoxAttr;

/** Objects that can be referred to in text. The first reference gives the object a number, which
 * its death strikes out. */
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
  /** From the root on: `root/vlanConfig[10]`. */
  virtual String8 fullName() const;
  /** An attribute's name, empty for an unknown id. */
  virtual String8 attributeString(AttributeId id) const;
  virtual void handleParent(Ptr<Entity> const&) {}
  virtual bool moxHasAttrLogInterface() const { return false; }

  /** Changes so far, of this entity and of its place among its siblings. */
  uint32_t writeCounter() const { return writeCounter_; }
  uint32_t accessCounter() const { return accessCounter_; }
  void writeCounterInc() const { ++writeCounter_; }
  void accessCounterInc(uint32_t n = 1) const { accessCounter_ += n; }

 protected:
  explicit Entity(Name name) : name_(std::move(name)) {}

  /** The key under which a collection keeps this entity, as a text, if the type has one. */
  virtual std::optional<String8> moxKeyText() const { return std::nullopt; }

 private:
  Name name_;
  mutable uint32_t writeCounter_ = 0;
  mutable uint32_t accessCounter_ = 0;
  Entity* parent_ = nullptr;
  AttributeId parentAttrId_ = 0;
};

/** Base of the listener classes of entities. */
class Entity::NotifieeConst : public PtrInterface::Notifiee {
 public:
  String8 name() const override;
  virtual void onParent() {}
  virtual void onVersion() {}

 protected:
  using PtrInterface::Notifiee::Notifiee;
};

class Entity::MoxNboAttrLogSa : public PtrInterface::Notifiee {};

}  // namespace Mox
