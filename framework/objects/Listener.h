// Listeners, the list in which an object keeps those that hear of its changes, and the dispatch
// that calls them.
#pragma once

#include "framework/base/Collection.h"
#include "framework/base/Exception.h"
#include "framework/objects/AttributeId.h"

namespace Mox {

class ActivityConfig;
class ActivitySm;
class ListRaw;

/** Base of every listener. A listener has at most one notifier, which it keeps alive unless the
 * listener is weak. It is told of the notifier's changes while it is registered. */
class PtrInterface::NotifieeConst : public PtrInterface {
 public:
  /** Notification flags, and state that subclasses keep in the same word. */
  class Mox_BitSet {
   public:
    /** Stream adapters keep their state in these two. */
    static constexpr uint32_t lazyFlowOutBit = 1 << 20;
    static constexpr uint32_t scheduledFlowOutBit = 1 << 22;
    /** These are kept for subclasses too, but no class of the library uses them. */
    static constexpr uint32_t unusedSubclassBits = 1 << 21 | 1 << 24;
    /** Every listener of the model starts with this. A stream adapter writes only while it is set.
     */
    static constexpr uint32_t writableNotificationBit = 1 << 26;

    constexpr Mox_BitSet(uint32_t bits = 0) : bits_(bits) {}
    /** The notification flags are all bits but those in which subclasses keep their own state. */
    static constexpr Mox_BitSet notificationBitMask() {
      return ~(lazyFlowOutBit | scheduledFlowOutBit | unusedSubclassBits | writableNotificationBit);
    }

    uint32_t bits() const { return bits_; }
    bool has(uint32_t bit) const { return bits_ & bit; }
    void bitIs(uint32_t bit, bool on) { bits_ = on ? bits_ | bit : bits_ & ~bit; }
    /** Takes over the notification flags of `f`, and leaves the state of subclasses alone. */
    void notificationFlagsIs(Mox_BitSet f) {
      uint32_t const mask = notificationBitMask().bits_;
      bits_ = (bits_ & ~mask) | (f.bits_ & mask);
    }

   private:
    uint32_t bits_;
  };

  ~NotifieeConst() override;

  /** Switching off takes the listener out of its notifier's list, switching on puts it back. */
  void hasNotificationActiveIs(bool on) override;
  bool hasNotificationActive() const { return hasFlag(notificationActiveBit); }

  /** The object that the listener serves: itself, unless it is an adapter. */
  virtual Ptr<NotifieeConst const> moxReactor() const { return this; }
  virtual NotifieeConst const* moxRawReactor() const { return this; }
  virtual bool isStreamAdapter() const { return false; }
  bool servesStreamAdapter() const {
    NotifieeConst const* const reactor = moxRawReactor();
    return reactor && reactor->isStreamAdapter();
  }

  virtual void isRegisteredNotifieeIs(bool registered) const;
  bool isRegisteredNotifiee() const { return state_ & registeredBit; }
  virtual void mox_bitSetIs(Mox_BitSet flags) { flags_.notificationFlagsIs(flags); }
  Mox_BitSet mox_bitSet() const { return flags_; }
  /** The notifier's name, if it has one. */
  virtual String8 name() const { return {}; }
  virtual void notifierIs(Ptr<PtrInterface const> const& notifier) {
    notifierMove(notifier.ptr(), nullptr);
  }
  Ptr<PtrInterface const> notifier() const { return notifier_; }
  PtrInterface const* rawNotifier() const { return notifier_; }

  /** A weak listener keeps no reference on its notifier, and loses it when the notifier dies. */
  void isWeakReferenceIs(bool weak);
  bool isWeakReference() const { return state_ & weakBit; }

  /** Every change arrives here; `key` points to the key of a collection's entry. The classes of the
   *  model pass it to the handler of the attribute. Override it to hear all changes in one place.
   */
  virtual void handleChange(AttributeId id, void const* key);

  // This group is for hosts that drive listeners through activities. The library has no activities,
  // so the getters return null, and a listener of the model gets none of these calls. Only the
  // wrappers of access by name, which are listeners too, use `handleNotification` and
  // `onAttribute`.
  virtual void handleNotification(ActivityConfig*) {}
  virtual void handleDefault(ActivityConfig*, AttributeId, bool) {}
  virtual void onAttribute(AttributeId) {}
  virtual void onNotification() {}
  virtual void onCollectionNotification(String8) {}
  virtual ActivityConfig* activityPtr() const { return nullptr; }
  virtual ActivityConfig* moxFwkActivity() { return nullptr; }
  virtual ActivityConfig const* moxFwkActivity() const { return nullptr; }
  virtual ActivitySm* actsm() { return nullptr; }

  /** A handler of this listener has thrown. The dispatch calls this while the exception is being
   *  handled. The default traces it and raises nothing, so that the later listeners are told. */
  virtual void onNotificationException();
  virtual void onNotificationException(AttributeId id);
  virtual void handleNotificationException(AttributeId id) { onNotificationException(id); }
  virtual void handleNotificationException() { onNotificationException(); }

  /** The notifier has lost its last reference. */
  virtual void onZeroReferences() {}
  /** The notifier has left its parent. Only the listeners of stream adapters are told. */
  virtual void moxOnParentLost() {}

 protected:
  explicit NotifieeConst(Mox_BitSet flags = {}, bool isRegistered = false)
      : flags_(flags), state_(isRegistered ? registeredBit : 0) {
    flagIs(notificationActiveBit, true);
  }

  /** Changes any bit of the flag word, also one that is no notification flag. */
  void mox_bitIs(uint32_t bit, bool on) { flags_.bitIs(bit, on); }

  /** Leaves the old notifier and its list, then joins the new ones. `newList` is null for a
   * notifier that keeps no listeners. */
  void notifierMove(PtrInterface const* notifier, ListRaw* newList);
  /** Does the same faster for a listener that is new, not registered and not weak. */
  inline void firstNotifierIs(Ptr<PtrInterface const> notifier, ListRaw& list);

 private:
  friend ListRaw;
  friend class SnapshotIterator;
  static constexpr uint32_t wasRegisteredBit = 1 << 19;
  static constexpr uintptr_t weakBit = 1;
  static constexpr uintptr_t registeredBit = 2;
  static constexpr uintptr_t stateBits = weakBit | registeredBit;

  /** The notifier's list. Null without a notifier, or with one that keeps no listeners. */
  ListRaw* list() const { return reinterpret_cast<ListRaw*>(state_ & ~stateBits); }
  void listIs(ListRaw* list) { state_ = reinterpret_cast<uintptr_t>(list) | (state_ & stateBits); }
  void stateBitIs(uintptr_t bit, bool on) const { state_ = on ? state_ | bit : state_ & ~bit; }

  /** A weak listener counts its notifier too if that has no list, because it would never learn of
   *  the notifier's death. */
  bool countsNotifier() const { return !isWeakReference() || !list(); }

  Mox_BitSet flags_;
  PtrInterface const* notifier_ = nullptr;
  /** The address of the list, with `stateBits` in the low bits that its alignment leaves free. They
   *  share a word because every replicated entity has a listener. */
  mutable uintptr_t state_ = 0;
  /** The neighbours on whichever of the list's two chains the listener stands. */
  mutable NotifieeConst const* next_ = nullptr;
  mutable NotifieeConst const* previous_ = nullptr;
};

class PtrInterface::Notifiee : public PtrInterface::NotifieeConst {
 protected:
  using NotifieeConst::NotifieeConst;
};

/** The listeners of one object, in the order in which they are called. It holds no reference on
 * them: a listener leaves before it dies. Weak listeners that are not registered stand on a chain
 * of their own, so that they too are told when the object dies. */
class ListRaw : public BaseRefCollection<PtrInterface::NotifieeConst> {
 public:
  using L = PtrInterface::NotifieeConst;
  class LrIterator;

  uint32_t version = 0;
  uint32_t count = 0;
  L const* head = nullptr;
  L const* tail = nullptr;

  ~ListRaw() override { deleteAll(); }

  /** Calls every listener. The notifier may lose its last other reference meanwhile, so the caller
   *  touches nothing of it afterwards. */
  void notify(PtrInterface const& notifier, AttributeId id, void const* key = nullptr) const {
    if (count != 0) dispatch(notifier, id, key);
  }

  /** The owner is going away: every listener loses its notifier. Calls no handler. */
  void deleteAll();

  /** Tells the listeners of stream adapters that the owner has left its parent. The caller keeps
   *  the owner alive. */
  void parentLost() const;

  void enter(L const& listener);
  /** Takes constant time. Does nothing when the listener is not in this list. */
  void leave(L const& listener);

 private:
  friend class SnapshotIterator;

  void dispatch(PtrInterface const& notifier, AttributeId id, void const* key) const;
  void enterAtHead(L const& listener);
  void enterAtTail(L const& listener);
  static void prepend(L const& listener, L const*& first);
  static void forget(L const* first);

  L const* silent_ = nullptr;
};

inline void PtrInterface::NotifieeConst::firstNotifierIs(Ptr<PtrInterface const> notifier,
                                                         ListRaw& list) {
  notifier_ = notifier.release();
  listIs(&list);
  if (notifier_->isBeingDisposed()) list.enter(*this);
}

class ListRaw::LrIterator : public BaseIteratorConst<L const, true> {
 public:
  explicit LrIterator(ListRaw const& list) : BaseIteratorConst{&list, list.head} {}
  void advance() { entry = Ptr<L const>(entry->next_); }
};

/** Marks the span of one handler's call. It has no effect in this library. */
class Expect {
 public:
  explicit Expect(uint32_t /*exceptionId*/) {}
};

}  // namespace Mox
