// What the attribute log derives from the table of a replicated type: which attributes travel, in
// which order and in what kind of record, and which bit of a flow-out stands for each.
#pragma once

#include <vector>

#include "attrlog/Out.h"
#include "framework/types/TypeTable.h"

namespace Mox {
using StreamAdapter = Entity::MoxNboAttrLogSa;
}

namespace Mox::NboAttrLog {

class TypeLog;

/** A value, a key or an argument, as an item of a payload. */
class Item {
 public:
  Item() = default;
  explicit Item(MoxType const& type);

  bool isReference() const { return !ops_; }
  /** Not 0 for the three types that a payload of fixed length is made of. */
  uint32_t fixedSize() const;

  /** The id of a reference must be at hand: see `resolve`. */
  void write(Out& out, Value value) const {
    isReference() ? writeReference(out, value) : value.writeTo(out);
  }
  /** Gives a referenced entity its id, which may write records and so comes before one is opened.
   */
  void resolve(Out& out, Value value) const;
  /** A number outside its enumeration is kept, and counted by the demuxer of the adapter that reads
   * it, or without an adapter by that of the input. */
  AnyValue read(In& in, StreamAdapter const* reader) const {
    return isPlain_ ? ops_->fromBytes(in) : readChecked(in, reader);
  }
  /** Whether two equal values also agree in the fields that their comparison leaves out. */
  bool isIdentical(Value a, Value b) const;
  bool hasFields() const { return table_ && table_->kind == TypeKind::value; }

 private:
  static void writeReference(Out& out, Value value);
  AnyValue readChecked(In& in, StreamAdapter const* reader) const;

  MoxType const* type_ = nullptr;
  ValueOps const* ops_ = nullptr;
  TypeTable const* table_ = nullptr;
  /** Neither a reference nor an enumeration, which need a look at the connection. */
  bool isPlain_ = false;
};

/** The arguments that an announcement has brought. The usual single one needs no allocation. */
class ReadArguments {
 public:
  operator Arguments() const {
    return more_.empty() ? Arguments(static_cast<Value const*>(&first_), first_ ? 1 : 0) : views_;
  }

 private:
  friend class ArgumentLog;
  ReadArguments(In& in, StreamAdapter const* reader, std::span<Item const> items);

  AnyValue const first_;
  std::vector<AnyValue> more_;
  std::vector<Value> views_;
};

/** The arguments that an entity is made with: those of its constructor, or of its parent's mutator.
 */
class ArgumentLog {
 public:
  ArgumentLog() = default;
  ArgumentLog(TypeTable const& entityType, ArgumentTables arguments);

  bool hasReferences() const;
  /** The argument at this position, as the entity tells it. */
  AnyValue of(Entity const& entity, size_t position) const;
  bool areOf(Entity const& entity, Arguments arguments) const;
  bool areEqual(Entity const& a, Entity const& b) const;
  size_t count() const { return items_.size(); }
  bool isReference(size_t position) const { return items_[position].isReference(); }

  void resolve(Out& out, Entity const& entity) const;
  void write(Out& out, Entity const& entity) const;
  ReadArguments read(In& in, StreamAdapter const* reader) const {
    return ReadArguments(in, reader, items_);
  }

 private:
  std::vector<Item> items_;
  /** The attributes that hold the arguments. Null stands for the entity's name. */
  std::vector<AttrTable const*> holders_;
};

struct LoggedAttribute {
  enum Kind : uint8_t { scalar, string, singleChild, valueCollection, childCollection };

  AttrTable const* table = nullptr;
  AttributeId id = 0;
  /** A collection of references is one of values, whose `value` is a reference. */
  Kind kind = scalar;
  /** Its bit in the dirty word of a flow-out. */
  uint64_t bit = 0;
  /** Of the records that set and that delete. */
  PayloadLength setLength{};
  PayloadLength deleteLength{};
  Item key{};
  Item value{};

  // Of children.
  TypeLog const* childLog = nullptr;
  ArgumentLog arguments{};
  /** The argument that is the key, or else the attribute that derives the key from the arguments.
   */
  size_t keyPosition = 0;
  AttrTable const* derivedKey = nullptr;
  /** The children count their owner, which therefore never dies while it has one. */
  bool childrenCountOwner = false;

  bool isCollection() const { return kind == valueCollection || kind == childCollection; }
  bool hasChildren() const { return kind == singleChild || kind == childCollection; }
  bool hasReferences() const;

  MsgHeader setHeader(EntityId entity) const {
    return {entity, static_cast<SignedAttributeId>(id), setLength,
            hasChildren() ? RecordKind::childAnnouncement : RecordKind::plain};
  }
  MsgHeader deleteHeader(EntityId entity) const {
    return {entity, -static_cast<SignedAttributeId>(id), deleteLength};
  }

  /** The key of the child with these arguments. A single child has none. */
  AnyValue keyOf(Arguments given) const;
  AnyValue keyOf(Entity const& child) const;
  /** The child under the key, or the single one; null if there is none. It counts an access. */
  Entity* child(Entity const& owner, Value key) const {
    return static_cast<Entity*>(table->get(owner, key).object());
  }
  /** Calls `visit` with each child. It may delete children. */
  template <class Visit>
  void forEachChild(Entity const& owner, Visit visit) const {
    if (kind == singleChild) {
      if (Ptr<Entity> const single = child(owner, {})) visit(*single);
    } else if (kind == childCollection) {
      for (auto it = table->collection(owner).begin(); it; it.advance()) {
        visit(static_cast<Entity&>(*it.entry().value().object()));
      }
    }
  }
};

/** Made at its first use, by whichever thread, and never freed. */
class TypeLog {
 public:
  /** Null for a type that is not replicated. This locks, so adapters keep the result. */
  static TypeLog const* of(MoxType const& type);
  /** Raises a range error for such a type. */
  static TypeLog const& need(MoxType const& type);

  TypeTable const& table() const { return table_; }
  ArgumentLog const& constructorArguments() const { return constructorArguments_; }
  /** In the order of their ids, which is that of a flush. */
  std::span<LoggedAttribute const> attributes() const { return attributes_; }
  /** Null for an id that is not logged. */
  LoggedAttribute const* attribute(AttributeId id) const {
    size_t const index = id - firstId_;
    return index < byId_.size() ? byId_[index] : nullptr;
  }

  /** The bits of the collections. A dirty word that equals this owes nothing. */
  uint64_t hasSyncedBits() const { return hasSyncedBits_; }
  bool hasChildren() const { return hasChildren_; }
  bool hasReferences() const { return hasReferences_; }
  /** False for a type that has only scalars. */
  bool hasTransactions() const { return hasTransactions_; }

 private:
  class Registry;
  explicit TypeLog(TypeTable const& table);

  TypeTable const& table_;
  ArgumentLog const constructorArguments_;
  std::vector<LoggedAttribute> attributes_;
  AttributeId firstId_ = 0;
  std::vector<LoggedAttribute const*> byId_;
  uint64_t hasSyncedBits_ = 0;
  bool hasChildren_ = false;
  bool hasReferences_ = false;
  bool hasTransactions_ = false;
};

}  // namespace Mox::NboAttrLog
