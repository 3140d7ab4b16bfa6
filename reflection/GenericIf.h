// Access by name: wrappers through which a client reads, changes, walks and hears objects and
// values whose types it does not know. This is the one header that such a client needs, and
// docs/access-by-name.md is its guide.
//
//   using Op = GenericIf::AttributeOp;
//   Ptr<GenericIf> const vlan = wrap(vlanConfig);
//   AttributeId const id = vlan->attributeId("maxGroups");
//   vlan->attributeOp(Op(id, Op::set), nullptr, wrap(uint16_t{100}));
//   uint16_t const limit = unwrap<uint16_t>(vlan->attributeOp(Op(id, Op::get), nullptr, nullptr));
#pragma once

#include <optional>

#include "framework/types/AnyCollection.h"
#include "reflection/GenericIfException.h"

namespace Mox {

class GenericAttr;

/** Tells whether `T` is a plain or a counted pointer to an object. */
template <class T>
inline constexpr bool isObjectPointer = std::is_convertible_v<T, Ptr<PtrInterface const>>;

/** The base of every wrapper. `wrap` and the descriptors' `genericIf` make them. */
class GenericIf : public PtrInterface::Notifiee {
 public:
  class AttributeOp;
  class AttributeIteratorConst;
  class Client;
  class List;
  class List_;
  struct Walk;

  // What the wrapper stands for.

  /** A const wrapper refuses set, create and delete, and what it hands out is const too. */
  bool isConst() const { return isConst_; }
  virtual MoxType const* type() const = 0;
  /** The address of the value or the object. Raises the type error unless it is of that type. */
  virtual void const* voidPtrIs(Ptr<MoxType const> const& type) const = 0;
  /** The wrapper's own copy of a value. It is empty for an object or a list. */
  inline Value heldValue() const;
  /** Replaces that copy, in a const wrapper too. */
  template <class T>
  requires(!std::is_base_of_v<PtrInterface, T>) void valIs(T const& value) {
    static_assert(!isObjectPointer<T>,
                  "valIs takes a value: for an object write objIs(pointer) of a GenericIfObject");
    *static_cast<T*>(const_cast<void*>(voidPtrIs(typeOf<T>()))) = value;
  }
  /** The text that the type's descriptor reads back. */
  virtual String8 strRep() const { return {}; }
  /** Makes another wrapper of the same object, or of a copy of the value. A clone has no client. */
  Ptr<GenericIf> clone() { return newClone(); }
  Ptr<GenericIf const> clone() const { return newClone(); }

  // Attributes. An unknown name or id raises the unknown-attribute error.

  virtual AttributeId attributeId(String8 const& name) const;
  virtual String8 attributeString(AttributeId id) const;
  /** `index` is the key of a member, the arguments of a function, or what `equals` compares with.
   *  `operand` is the new value, or the arguments of a creation. The result is null after a set,
   *  and where there is no object. */
  virtual Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                     Ptr<GenericIf> const& operand);
  /** Answers every op but set and delete through a pointer to const, such as the key that a
   *  client is given. */
  Ptr<GenericIf const> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                                   Ptr<GenericIf> const& operand) const;

  // Walks. A walk that starts at an absent key is at its end.

  virtual AttributeIteratorConst attributeIteratorConst(AttributeId id) const;
  virtual AttributeIteratorConst attributeIteratorKeyConst(AttributeId id,
                                                           Ptr<GenericIf const> const& key) const;
  AttributeIteratorConst attributeIterator(AttributeId id);
  AttributeIteratorConst attributeIteratorKey(AttributeId id, Ptr<GenericIf const> const& key);

  // The steps of a walk, which an iterator's own operations call.
  inline bool attributeIterator_nonNull(AttributeIteratorConst const& it) const;
  Ptr<GenericIf> attributeIterator_iterKey(AttributeIteratorConst const& it) const;
  Ptr<GenericIf> attributeIterator_iterObj(AttributeIteratorConst const& it) const;
  inline Ptr<GenericIf> attributeIterator_iterInc(AttributeIteratorConst const& it) const;
  std::optional<Walk> attributeIterator_iterClone(AttributeIteratorConst const& it) const;
  /** Leaves the iterator at its end. */
  Ptr<GenericIf> attributeIterator_iterDel(AttributeIteratorConst const& it) const;

  // Changes. Only the wrapper of an entity that has listeners tells of any.

  /** When this id is pending, a replay tells of every attribute that may have changed. */
  static constexpr AttributeId anyAttribute = -1u;
  /** Like `anyAttribute`, but the replay also tells of every collection, without a key. */
  static constexpr AttributeId anyAttributeAndKey = -2u;

  /** The wrapper keeps its client alive. If the client keeps the wrapper too, neither is freed
   *  before `clientIs(nullptr)`. */
  void clientIs(Ptr<Client> const& client);
  /** While this is on, changes are merged and not delivered. Switching it off replays them. */
  void holdBackIs(bool on);
  /** Adds to what the next replay delivers. */
  void pendingAttributeIs(AttributeId id);
  /** The id is 0 when nothing is pending. */
  AttributeId pendingAttribute() const { return pending_; }
  /** While changes are held back, notes one for the replay and returns true. For a collection it
   *  also raises `pendingCount`, which stops at 2. */
  bool moxOnAttribute(AttributeId id, uint8_t* pendingCount);
  /** Replays what is pending. */
  void handleNotification(ActivityConfig*) override { pending_ = 0; }
  /** A replay of all attributes calls this before each. It does nothing, because the whole replay
   *  runs at once, in the caller's thread. */
  void redispatch(ActivitySm*) {}
  /** Tells the client. */
  void onAttribute(AttributeId id) override { onAttribute(id, nullptr); }
  void onAttribute(AttributeId id, Ptr<GenericIf const> const& key);
  /** Marks the wrapper for deletion, or revives it. */
  virtual void moxDoZombieReactors(bool on) { moxMarkedForDeletionIs(on); }

  // Each raises a `GenericIfException` with the given name.
  [[noreturn]] static void throwConstException(char const* name);
  [[noreturn]] static void throwBadIndexAttrException(char const* name);
  [[noreturn]] static void throwOpNotSupportedException(char const* name, int32_t opId, bool);
  [[noreturn]] static void throwTypeException(char const* name);
  [[noreturn]] static void throwUnknownArgException(char const* name);
  [[noreturn]] static void throwUnknownAttrException(char const* name);

  // Each thread reuses the memory of a few wrappers, because every result needs a new one.
  static void* operator new(size_t size);
  static void operator delete(void* memory, size_t size);

 protected:
  explicit GenericIf(bool isConst, bool isRegistered = true)
      : Notifiee({}, isRegistered), isConst_(isConst) {}

  virtual Ptr<GenericIf> newClone() const = 0;
  /** Starts to listen to the wrapped entity, if any. `clientIs` and `holdBackIs` call it. */
  virtual void listen() {}

  inline void needPermission(AttributeOp const& op) const;
  [[noreturn]] static void throwIsConst();
  [[noreturn]] void throwIsNot(MoxType const* wanted) const;
  [[noreturn]] void throwHasNo(AttributeId id, char const* what = "attribute") const;

 private:
  friend class GenericIfValue;

  Ptr<Client> client_;
  AttributeId pending_ = 0;
  bool const isConst_;
  bool isHoldingBack_ = false;
  bool holdsValue_ = false;
};

/** What is asked of which attribute. */
class GenericIf::AttributeOp {
 public:
  enum OpId : int32_t {
    /** This op also calls a function. */
    get = 0,
    count = 1,
    version = 2,
    contains = 3,
    /** This op is asked of the attribute 0, which stands for a value as a whole. */
    equals = 100,
    /** This op also creates a child. */
    set = 128,
    del = 129,
  };

  AttributeOp(AttributeId id, int32_t op) : attributeId_(id), opId_(OpId(op)) {}

  AttributeId attributeId() const { return attributeId_; }
  OpId opId() const { return opId_; }
  bool isChange() const { return opId_ >= set; }

 private:
  AttributeId attributeId_;
  OpId opId_;
};

/** Hears of the changes of an entity. Its handler may do anything, also drop the wrapper. */
class GenericIf::Client : public PtrInterface {
 public:
  /** `key` is null for a single attribute, and for a collection of which any member may have
   *  changed. */
  virtual void onAttribute(GenericIf& source, AttributeId id, Ptr<GenericIf const> const& key) = 0;
};

/** Arguments, in the order of the parameters. */
class GenericIf::List : public LinkedQueue<GenericIf> {
 public:
  using MoxGenericIf = LinkedQueue<GenericIf>::Node;

  static MoxType* _fwkType();
};

/** Wraps a list of arguments, so that it can be the index or the operand of a request. */
class GenericIf::List_ : public GenericIf {
 public:
  List_() : GenericIf(false) {}

  List const& list() const { return list_; }
  List& list() { return list_; }

  MoxType const* type() const override { return List::_fwkType(); }
  void const* voidPtrIs(Ptr<MoxType const> const& type) const override;

 private:
  Ptr<GenericIf> newClone() const override;

  List list_;
};

/** The wrapper of a value holds a copy of it. */
class GenericIfValue : public GenericIf {
 public:
  /** `make` returns the `AnyValue`, so that it is built in its place and not copied. */
  template <class Make>
  GenericIfValue(Make const& make, bool isConst) : GenericIf(isConst), value_(make()) {
    holdsValue_ = true;
  }

  MoxType const* type() const override { return value_.type(); }
  void const* voidPtrIs(Ptr<MoxType const> const& type) const override;
  String8 strRep() const override { return value_.text(); }
  using GenericIf::attributeOp;
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& operand) override;

 private:
  friend GenericIf;
  Ptr<GenericIf> newClone() const override;
  template <class Make>
  static Ptr<GenericIf> reused(Ptr<GenericIfValue>& last, Make const& make, bool isConst);

  AnyValue value_;
};

/** The wrapper of an enumeration may hold any number, also one that is none of its constants. */
class GenericIfEnum : public GenericIfValue {
 public:
  using GenericIfValue::GenericIfValue;

  using GenericIf::attributeOp;
  /** Answers every op on the one attribute, `value`, with a copy that is not const. */
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& operand) override;
};

/** The state of an iterator. */
struct GenericIf::Walk {
  /** The walk keeps the owner of the collection, because the wrapper may move on to another. */
  ObjectPtr object;
  GenericAttr const* attribute;
  AnyCollection::Iterator position;
  /** The wrappers that were handed out last. The walk reuses them if nobody else holds them. */
  Ptr<GenericIfValue> key{};
  Ptr<GenericIfValue> value{};
};

/** Walks a collection, whatever happens to it meanwhile:
 *
 *      for (auto it = wrapper->attributeIteratorConst(id); it.nonNull(); it.iterInc()) ...
 */
class GenericIf::AttributeIteratorConst {
 public:
  /** Without a state the iterator is at its end. */
  AttributeIteratorConst(GenericIf const& owner, AttributeId id, std::optional<Walk> state)
      : owner_(&owner), id_(id), state_(std::move(state)) {}
  AttributeIteratorConst(AttributeIteratorConst const& other);
  AttributeIteratorConst& operator=(AttributeIteratorConst other);
  ~AttributeIteratorConst() { owner_->attributeIterator_iterDel(*this); }

  Ptr<GenericIf const> const& owner() const { return owner_; }
  AttributeId attributeId() const { return id_; }

  /** Tells whether the iterator stands on a member. */
  bool nonNull() const { return owner_->attributeIterator_nonNull(*this); }
  /** The key is always const. At the end there is none. */
  Ptr<GenericIf> iterKey() const { return owner_->attributeIterator_iterKey(*this); }
  /** The member can be read also after it has left the collection. At the end there is none. */
  Ptr<GenericIf> iterObj() const { return owner_->attributeIterator_iterObj(*this); }
  /** Moves to the next member. An iterator at its end stays there. */
  void iterInc() { owner_->attributeIterator_iterInc(*this); }

 private:
  friend GenericIf;

  Ptr<GenericIf const> owner_;
  AttributeId id_;
  mutable std::optional<Walk> state_;
};

/** What the wrappers of entities and of other counted objects share. They keep their object. */
class GenericIfObject : public GenericIf {
 public:
  GenericIfObject(GenericType const& type, ObjectPtr object, bool isConst);

  /** Makes the wrapper, a const one too, stand for another object. Null or an object of another
   *  type leaves it empty, and then every use of an attribute raises the type error. */
  virtual void objIs(PtrInterface* object);
  /** Wraps the object as the base of this wrapper's type. A type without a base gives null. */
  Ptr<GenericIf> baseGenericIf() const;

  MoxType const* type() const override;
  void const* voidPtrIs(Ptr<MoxType const> const& type) const override;
  AttributeId attributeId(String8 const& name) const override;
  using GenericIf::attributeOp;
  Ptr<GenericIf> attributeOp(AttributeOp const& op, Ptr<GenericIf const> const& index,
                             Ptr<GenericIf> const& operand) override;
  AttributeIteratorConst attributeIteratorConst(AttributeId id) const override;
  AttributeIteratorConst attributeIteratorKeyConst(AttributeId id,
                                                   Ptr<GenericIf const> const& key) const override;

 protected:
  GenericType const& genericType() const { return type_; }
  /** Tells whether the object is held as the wrapper's notifier, and not in `object_`. That is so
   *  for an entity that has listeners. */
  bool holdsNotifier() const { return holdsNotifier_; }
  PtrInterface* object() const {
    return holdsNotifier_ ? const_cast<PtrInterface*>(rawNotifier()) : object_.ptr();
  }

 private:
  Ptr<GenericIf> newClone() const override;
  PtrInterface& needObject() const {
    if (!object()) throwIsEmpty();
    return *object();
  }
  [[noreturn]] void throwIsEmpty() const;
  GenericAttr const& needCollection(AttributeId id) const;

  bool const holdsNotifier_;
  GenericType const& type_;
  ObjectPtr object_;
};

/** The wrapper of an entity also reads `name`, `parent` and `version`. */
class GenericIfEntity : public GenericIfObject {
 public:
  using GenericIfObject::GenericIfObject;
  ~GenericIfEntity() override;

  Entity* obj() const { return static_cast<Entity*>(object()); }
  void objIs(PtrInterface* entity) override;
  /** Does what `objIs` does, if the entities of the wrapper's type have listeners. */
  void notifierIs(Ptr<PtrInterface const> const& entity) override;
  String8 strRep() const override { return valueToStrepOfRawPtr(obj(), typeid(Entity)); }

  /** While this is off, new changes are neither delivered nor held back. */
  void hasNotificationActiveIs(bool on) override;
  /** Marking switches the notification off, and reviving switches it on. */
  void moxDoZombieReactors(bool on) override;
  void handleNotification(ActivityConfig*) override;

 private:
  class Adapter;

  void listen() override;

  /** The wrapper owns a reference on the adapter, which is made when somebody first listens. */
  Adapter* adapter_ = nullptr;
};

/** The wrapper of a counted object that is no entity. It tells of no change. */
class GenericIfPtrInterface : public GenericIfObject {
 public:
  using GenericIfObject::GenericIfObject;

  PtrInterface* obj() const { return object(); }
  String8 strRep() const override { return valueToStrepOfRawPtr(obj(), typeid(PtrInterface)); }
};

/** Wraps a copy of a value as exactly its type, or the object behind a pointer. Only the wrapper of
 *  a const object is const, and a null pointer has none. */
template <class T>
Ptr<GenericIf> wrap(T const& value) {
  if constexpr (std::is_convertible_v<T, ObjectPtr>) {
    return MoxType::genericIf(ObjectPtr(value).ptr(), false);
  } else if constexpr (isObjectPointer<T>) {
    return MoxType::genericIf(Ptr<PtrInterface const>(value).ptr());
  } else {
    static_assert(!std::is_base_of_v<PtrInterface, T>, "an object is wrapped by its pointer");
    return typeOf<T>()->genericIf(static_cast<void const*>(&value), false);
  }
}

/** Returns what `voidPtrIs` does. A null wrapper raises the type error with the name of `type`. */
void const* addressIn(GenericIf const* wrapper, MoxType const& type);

/** Gives a copy of the value, or for a class of objects a `Ptr<T>`, which is null for no wrapper.
 *  Nothing is converted: any other type raises the type error. */
template <class T>
auto unwrap(GenericIf const* wrapper) {
  static_assert(!isObjectPointer<T>, "for an object write unwrap<X>, which gives a Ptr<X>");
  if constexpr (std::is_base_of_v<PtrInterface, T>) {
    if (!wrapper) return Ptr<T>();
    auto const* const object = static_cast<PtrInterface const*>(wrapper->voidPtrIs(typeOf<T>()));
    // The class is checked too, because a host's subclass shares the descriptor of its base.
    Ptr<T> const found = dynamic_cast<T*>(const_cast<PtrInterface*>(object));
    if (!found) GenericIf::throwTypeException(wrapper->type()->name().charPtr());
    return found;
  } else {
    Value const held = wrapper ? wrapper->heldValue() : Value();
    return *static_cast<T const*>(held.is<T>() ? held.ptr() : addressIn(wrapper, *typeOf<T>()));
  }
}
template <class T, class Wrapper>
auto unwrap(Ptr<Wrapper> const& wrapper) {
  return unwrap<T>(wrapper.ptr());
}
template <class T>
auto unwrap(GenericIf const& wrapper) {
  return unwrap<T>(&wrapper);
}

inline Value GenericIf::heldValue() const {
  return holdsValue_ ? Value(static_cast<GenericIfValue const*>(this)->value_) : Value();
}

inline void GenericIf::needPermission(AttributeOp const& op) const {
  if (isConst_ && op.isChange()) throwIsConst();
}

inline bool GenericIf::attributeIterator_nonNull(AttributeIteratorConst const& it) const {
  return it.state_ && it.state_->position;
}

inline Ptr<GenericIf> GenericIf::attributeIterator_iterInc(AttributeIteratorConst const& it) const {
  if (it.state_) it.state_->position.advance();
  return nullptr;
}

}  // namespace Mox
