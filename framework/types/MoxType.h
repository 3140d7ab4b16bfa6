// Descriptors: what the framework knows of a type and of its attributes. They are built on first
// use and never freed, so that a descriptor's address identifies its type.
#pragma once

#include <vector>

#include "framework/collections/HashMap.h"
#include "framework/collections/LinkedQueue.h"

namespace Mox {

class Dir;
class GenericIf;
class GenericIfEnum;
class GenericIfValue;
class GenericType;
struct TypeTable;
struct ValueOps;
namespace NboAttrLog {
class In;
}

using TypeGetter = MoxType* (*)();

/** A named member of a descriptor's node. Attributes are one kind. */
class MoxConstraint : public Entity, public HashMapLink {
 public:
  explicit MoxConstraint(Name name) : Entity(std::move(name)) {}

  Name fwkKey() const { return name(); }
};

/** An attribute, or the node of a type, whose members are the type's attributes. */
class MoxAttr : public MoxConstraint {
 public:
  /** The two flag words that describe an attribute. Registration.cpp names their bits. */
  struct AttrFlags {
    uint32_t first = 0;
    uint32_t second = 0;
    bool operator==(AttrFlags const&) const = default;
  };

  /** Six flag bits. */
  class MoxAttrIntrospectionFlags {
   public:
    explicit MoxAttrIntrospectionFlags(uint32_t value) : value_(value) {
      if (value > 0x3f) throwRangeException("MoxAttrIntrospectionFlags::value > 0x3f not allowed");
    }
    uint32_t value() const { return value_; }

   private:
    uint32_t value_;
  };

  struct Argument {
    Name name;
    Name typeName;
    /** Called late, because the first call may declare another module. */
    TypeGetter typeGetter = nullptr;

    /** Null for an argument that was declared by the name of its type alone. */
    MoxType const* type() const { return typeGetter ? typeGetter() : nullptr; }
  };

  explicit MoxAttr(Name name) : MoxConstraint(std::move(name)) {}

  /** The member of that name, null if there is none or it is no attribute. */
  Ptr<MoxAttr const> attr(Name const& name) const { return find(name); }
  Ptr<MoxAttr> attr(Name const& name) { return find(name); }

  /** Makes a member; `keyAttr` is the attribute that holds the key of a collection's elements. */
  Ptr<MoxAttr> attrIs(Name name, MoxType const* valueType, MoxAttr* keyAttr, AttrFlags const& flags,
                      AttributeId id);
  /** Removes the member of that name, if there is one. */
  virtual Ptr<MoxAttr> attrDel(Name const& name);

  /** The same attribute for a derived type, entered into that type's node. */
  virtual Ptr<MoxAttr> copyFor(MoxType& type) const;
  virtual void keyTypeIs(MoxType const* type) { keyType_ = type; }
  virtual void argNameQEnq(Name name) { arguments_.push_back({std::move(name), {}}); }
  /** Gives a type to the argument whose name was added last. */
  virtual void argTypeQEnq(Name typeName) { arguments_.back().typeName = std::move(typeName); }
  void argTypeGetterIs(TypeGetter type) { arguments_.back().typeGetter = type; }
  /** The element's attribute that is its key, and where that stands among the arguments. */
  virtual void keyNameIs(Name name) { keyName_ = std::move(name); }
  virtual void keyPosIs(uint32_t position) { keyPos_ = position; }
  virtual void introspectionFlagsIs(MoxAttrIntrospectionFlags flags) {
    introspectionFlags_ = flags;
  }
  /** Keeps this attribute's names, and all its members, from ever being freed. */
  void neverDisposeOfParts() const;

  AttributeId id() const { return id_; }
  MoxType const* valueType() const { return valueType_; }
  MoxType const* keyType() const { return keyType_; }
  MoxAttr const* keyAttr() const { return keyAttr_.ptr(); }
  AttrFlags const& flags() const { return flags_; }
  MoxAttrIntrospectionFlags introspectionFlags() const { return introspectionFlags_; }
  std::vector<Argument> const& arguments() const { return arguments_; }
  Name const& keyName() const { return keyName_; }
  uint32_t keyPos() const { return keyPos_; }
  /** It is called with a list of arguments, not read. */
  bool isFunction() const;
  /** It holds one child or a collection of them, which are created and not set. */
  bool ownsObjects() const;

 private:
  Ptr<MoxAttr> find(Name const& name) const;

  AttributeId id_ = 0;
  MoxType const* valueType_ = nullptr;
  MoxType const* keyType_ = nullptr;
  Ptr<MoxAttr> keyAttr_;
  AttrFlags flags_;
  MoxAttrIntrospectionFlags introspectionFlags_{0};
  std::vector<Argument> arguments_;
  Name keyName_;
  uint32_t keyPos_ = 0;
  HashMap<MoxConstraint, Name, MoxConstraint> members_;
};

/** The node of a type. */
class MoxTypeAttr : public MoxAttr {
 public:
  explicit MoxTypeAttr(MoxType& type);
  /** Takes the attribute out of the type's queue too. */
  Ptr<MoxAttr> attrDel(Name const& name) override;

 private:
  MoxType& type_;
};

class MoxType : public Entity {
 public:
  using MoxAttributeQ = LinkedQueueNode<MoxAttr>;
  using AttributeQueue = LinkedQueue<MoxAttr>;

  /** The kind of a type, by bit number. */
  enum MoxTypeFlag { valueFlag = 0, enumFlag = 4, entityFlag = 59, genericIfFlag = 61 };

  MoxType(Name name, MoxType* base, TypeTable const* table = nullptr);

  /** Registers the descriptor under the full name of its type. A second one under the same name is
   * an internal error. */
  static void typeNodeIs(MoxType const* type, Name const& fullName);
  /** Null when nothing is registered under the name. */
  static MoxType const* typeNode(Name const& fullName);
  /** The descriptors are complete, and any thread may read them: no part is freed from now on. */
  static void typeNodesAreComplete();

  /** The name with its namespaces; the short name until the type is registered. */
  String8 fullName() const override { return fullName_.length() ? fullName_ : name(); }
  MoxType* base() const { return base_; }
  /** Whether the objects of this type are objects of `base` too. */
  bool isKindOf(MoxType const* base) const;
  /** Null for the types that the model only uses: built-in ones, and those written by hand. */
  TypeTable const* table() const { return table_; }

  uint64_t typeFlags() const { return typeFlags_; }
  void isValueIs(bool on) { typeFlagIs(valueFlag, on); }
  void isEnumTypeIs(bool on) { typeFlagIs(enumFlag, on); }
  void isEntityIs(bool on) { typeFlagIs(entityFlag, on); }
  void hasGenericIfSupportIs(bool on) { typeFlagIs(genericIfFlag, on); }
  /** Called after each change of the flags. An enumeration gets its one attribute, `value`. */
  virtual void typeFlagsDoEmbeddedWriteConstraints();

  /** The node whose members are the type's attributes. */
  Ptr<MoxAttr> type_Attr() const {
    sharedAccessCounterInc();
    return node_;
  }
  AttributeQueue const& attributeQ() const { return attributeQ_; }
  virtual void attributeQEnq(Ptr<MoxAttr> const& attr) { attributeQ_.memberQEnq(attr); }
  virtual void attributeQDel(MoxAttr const* attr) { attributeQ_.memberQDel(attr); }

  uint32_t size() const { return size_; }
  virtual void sizeIs(uint32_t size) { size_ = size; }
  std::vector<MoxAttr::Argument> const& constructorArgs() const { return constructorArgs_; }
  virtual void constructorArgNameQEnq(Name name) {
    constructorArgs_.push_back({std::move(name), {}});
  }
  /** Gives a type to the argument whose name was added last. */
  virtual void constructorArgTypeQEnq(Name typeName) {
    constructorArgs_.back().typeName = std::move(typeName);
  }
  void constructorArgTypeGetterIs(TypeGetter type) { constructorArgs_.back().typeGetter = type; }
  Ptr<MoxAttr> defaultCollection() const { return defaultCollection_; }
  virtual void defaultCollectionIs(Ptr<MoxAttr> const& attr) { defaultCollection_ = attr; }
  MoxAttr* valAttr() const { return valAttr_; }
  virtual void valAttrIs(MoxAttr* attr) const { valAttr_ = attr; }
  std::vector<Ptr<MoxType>> const& derivedTypes() const { return derivedTypes_; }
  virtual void derivedTypeQEnq(Ptr<MoxType> const& type) { derivedTypes_.push_back(type); }

  /** The name of one of the type's own attributes, null for any other id. */
  virtual char const* attributeName(AttributeId) const { return nullptr; }

  /** What can be done with the values of a value type; null for other types. */
  ValueOps const* valueOps() const { return valueOps_; }
  void valueOpsIs(ValueOps const* ops) { valueOps_ = ops; }

  /** A new root entity, null when the type makes none from a name alone. */
  virtual Ptr<Entity> newEntity(Name const&, Dir*) const { return nullptr; }

  // For replicated types. attrlog/ defines these two.

  /** A new entity, from the constructor arguments that the input holds. */
  Ptr<Entity> newEntity(Ptr<NboAttrLog::In> const& in,
                        PtrInterface::NotifieeConst::Mox_BitSet flags, unsigned count,
                        PtrInterface* channelEntry) const;
  /** Announces a child of this attribute, whose parent has an adapter on the stream. */
  void childAttrLogIs(Ptr<MoxAttr const> const& attr, Ptr<PtrInterface> const& child,
                      Ptr<NboAttrLog::Out> const& out) const;

  // The factories of wrappers, which reflection/ defines; a client includes reflection/GenericIf.h.
  // A factory that the type lacks raises the type error.

  /** Wraps an object as its own type. There is no wrapper of null. */
  static Ptr<GenericIf> genericIf(PtrInterface* object, bool isConst);
  static Ptr<GenericIf> genericIf(PtrInterface const* object);
  /** Wraps an object as this type. There is no wrapper of an object of another one. */
  Ptr<GenericIf> genericIf_(PtrInterface* object, bool isConst) const;
  /** Wraps a copy of the value at the address, or for null the type's default value. */
  Ptr<GenericIf> genericIf(void const* address, bool isConst) const;
  /** Makes a value, or an object without an owner, from a list. The wrapper is never const. */
  Ptr<GenericIf> genericIf(GenericIf const* list, bool) const;
  /** Reads a value, or finds the object that the text refers to. */
  Ptr<GenericIf> genericIf(String8 const& text, bool isConst) const;
  Ptr<GenericIf> genericIf(char const* text, bool isConst) const;

  /** What the wrappers know of the type. */
  GenericType const& genericType() const {
    GenericType const* const known = genericType_.load(std::memory_order_acquire);
    return known ? *known : firstGenericType();
  }

 private:
  GenericType const& firstGenericType() const;
  void typeFlagIs(MoxTypeFlag flag, bool on);
  void neverDisposeOfParts() const;

  MoxType* base_;
  TypeTable const* table_;
  mutable Name fullName_;
  uint64_t typeFlags_ = 0;
  uint32_t size_ = 0;
  ValueOps const* valueOps_ = nullptr;
  mutable std::atomic<GenericType const*> genericType_ = nullptr;
  Ptr<MoxTypeAttr> node_;
  AttributeQueue attributeQ_;
  std::vector<MoxAttr::Argument> constructorArgs_;
  Ptr<MoxAttr> defaultCollection_;
  mutable MoxAttr* valAttr_ = nullptr;
  std::vector<Ptr<MoxType>> derivedTypes_;
};

/** The descriptors of the language's own types. */
template <class T>
struct Builtin {
  static MoxType* _fwkType();
};

/** Builds the descriptor of a value type that no model module declares, at the first call. `holder`
 *  keeps it. */
MoxType* valueType(MoxType*& holder, char const* fullName, ValueOps const* ops);
/** Like `valueType`, for a class of counted objects. */
MoxType* objectType(MoxType*& holder, char const* fullName,
                    MoxType* base = PtrInterface::_fwkType());

}  // namespace Mox
