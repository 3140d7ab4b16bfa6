// What the wrappers know of a type: its attributes and those of its bases, by id and by name. It is
// gathered from the tables at the first use of the type, and never freed. Clients do not need it.
#pragma once

#include <vector>

#include "framework/types/TypeTable.h"

namespace Mox {

/** The shape of a type tells the class of its wrappers. */
enum class Shape : uint8_t { value, enumeration, object, entity };

inline bool isCounted(Shape shape) {
  return shape >= Shape::object;
}
Shape shapeOf(MoxType const& type);

/** A row of a table, and what follows from it for a wrapper. */
class GenericAttr : public AttrTable {
 public:
  /** The form decides which ops an attribute answers, and in which order a request is checked. */
  enum class Form : uint8_t { readable, settable, child, values, children, function };

  explicit GenericAttr(AttrTable const& row);

  bool isSingle() const { return form <= Form::child; }

  Form form;
  Shape valueShape;
  Shape keyShape;
  /** The listeners of the object hear of the attribute's changes. */
  bool isHeard;
  /** The number of a collection among those of its type. */
  uint8_t collectionNumber = 0;
};

class GenericType {
 public:
  explicit GenericType(MoxType const& type);
  GenericType(GenericType const&) = delete;
  GenericType& operator=(GenericType const&) = delete;

  MoxType const& descriptor() const { return descriptor_; }
  char const* shortName() const { return shortName_.charPtr(); }
  Shape shape() const { return shape_; }
  /** Only the wrappers of entities that have listeners forward changes. */
  bool forwardsChanges() const { return listeners_ != nullptr; }
  /** The listeners of an entity whose changes are forwarded; null for none. */
  ListRaw* listenersOf(PtrInterface const* entity) const {
    return entity ? &listeners_(*entity) : nullptr;
  }
  /** Gives the object if it is of this type, and null otherwise. */
  PtrInterface* cast(PtrInterface const* object) const;

  /** The type's own attributes come first, in the order of their declaration. */
  std::vector<GenericAttr> const& attributes() const { return attributes_; }
  uint8_t collectionCount() const { return collectionCount_; }
  /** Gives null for an unknown id. */
  GenericAttr const* attribute(AttributeId id) const {
    return id < byId_.size() ? byId_[id] : nullptr;
  }
  /** Raises the unknown-attribute error for an unknown name. */
  AttributeId attributeId(String8 const& name) const {
    uint32_t const hash = name.reversedHash();
    for (uint32_t slot = hash & slotMask_; !byName_[slot].name.empty();
         slot = (slot + 1) & slotMask_) {
      NameSlot const& known = byName_[slot];
      if (known.hash == hash && known.name == name.view()) return known.id;
    }
    return registeredId(name);
  }

 private:
  struct NameSlot {
    uint32_t hash = 0;
    AttributeId id = 0;
    /** The name is empty in a free slot. */
    std::string_view name;
  };

  void add(std::span<AttrTable const> rows, std::vector<NameSlot>& names);
  void indexNames(std::vector<NameSlot> const& names);
  AttributeId registeredId(String8 const& name) const;

  MoxType const& descriptor_;
  Name const shortName_;
  Shape const shape_;
  uint8_t collectionCount_ = 0;
  ListRaw& (*listeners_)(PtrInterface const&) = nullptr;
  std::vector<GenericAttr> attributes_;
  std::vector<GenericAttr const*> byId_;
  /** A hash table whose size is a power of two. If a name's slot is taken, it gets the next. */
  std::vector<NameSlot> byName_;
  uint32_t slotMask_ = 0;
};

}  // namespace Mox
