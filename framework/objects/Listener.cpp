#include "framework/objects/Listener.h"

#include <array>
#include <cstdio>
#include <memory>

#include "framework/base/Trace.h"

namespace Mox {

static_assert(alignof(ListRaw) >= 4, "a listener keeps two bits beside the address of its list");
static_assert(sizeof(PtrInterface::NotifieeConst) <= 5 * sizeof(void*) + 8,
              "every replicated entity pays for a listener");

PtrInterface::NotifieeConst::~NotifieeConst() {
  if (list()) list()->leave(*this);
  if (notifier_ && countsNotifier()) notifier_->referencesDec();
}

void PtrInterface::NotifieeConst::hasNotificationActiveIs(bool on) {
  if (on == hasNotificationActive()) return;
  flagIs(notificationActiveBit, on);
  if (on) {
    if (flags_.has(wasRegisteredBit)) isRegisteredNotifieeIs(true);
    return;
  }
  flags_.bitIs(wasRegisteredBit, isRegisteredNotifiee());
  isRegisteredNotifieeIs(false);
}

void PtrInterface::NotifieeConst::isRegisteredNotifieeIs(bool registered) const {
  if (registered == isRegisteredNotifiee()) return;
  if (list()) list()->leave(*this);
  stateBitIs(registeredBit, registered);
  if (list()) list()->enter(*this);
}

void PtrInterface::NotifieeConst::notifierMove(PtrInterface const* notifier, ListRaw* newList) {
  if (notifier == notifier_) return;
  // The old notifier lives until the listener has left its list, and dies at the end if this was
  // its last holder.
  Ptr<PtrInterface const> const old(notifier_);
  if (list()) list()->leave(*this);
  if (old && countsNotifier()) old->referencesDec();
  notifier_ = notifier;
  listIs(newList);
  if (notifier && countsNotifier()) notifier->referencesInc();
  if (list()) list()->enter(*this);
}

void PtrInterface::NotifieeConst::isWeakReferenceIs(bool weak) {
  if (weak == isWeakReference()) return;
  Ptr<PtrInterface const> const notifier(notifier_);
  // A registered listener keeps its place among those that are called.
  bool const changesChain = list() && !isRegisteredNotifiee();
  if (changesChain) list()->leave(*this);
  if (notifier && countsNotifier()) notifier->referencesDec();
  stateBitIs(weakBit, weak);
  if (notifier && countsNotifier()) notifier->referencesInc();
  if (changesChain) list()->enter(*this);
}

void PtrInterface::NotifieeConst::handleChange(AttributeId id, void const*) {
  if (id == zeroReferencesId) onZeroReferences();
}

void PtrInterface::NotifieeConst::onNotificationException() {
  traceException("a listener");
}

void PtrInterface::NotifieeConst::onNotificationException(AttributeId id) {
  // The text is made on the stack, because the handler may have failed for want of memory.
  char where[64];
  std::snprintf(where, sizeof where, "a listener's handler of attribute %u", id);
  traceException(where);
}

void ListRaw::enter(L const& listener) {
  if (!listener.isRegisteredNotifiee()) {
    // An unregistered listener joins the silent chain only if its notifier can die under it: the
    // listener is weak, or the notifier is dying already.
    if (!listener.isWeakReference() && !listener.notifier_->isBeingDisposed()) return;
    return prepend(listener, silent_);
  }
  // Replication hears of a change before anybody who may react to it.
  if (listener.servesStreamAdapter()) {
    enterAtHead(listener);
  } else {
    enterAtTail(listener);
  }
  ++version;
  ++count;
}

void ListRaw::enterAtHead(L const& listener) {
  prepend(listener, head);
  if (!tail) tail = &listener;
}

void ListRaw::enterAtTail(L const& listener) {
  listener.previous_ = tail;
  (tail ? tail->next_ : head) = &listener;
  tail = &listener;
}

void ListRaw::prepend(L const& listener, L const*& first) {
  if (first) first->previous_ = &listener;
  listener.next_ = std::exchange(first, &listener);
}

void ListRaw::leave(L const& listener) {
  L const*& first = listener.isRegisteredNotifiee() ? head : silent_;
  bool const isChained = listener.previous_ || first == &listener;
  if (listener.list() != this || !isChained) return;
  L const* const previous = std::exchange(listener.previous_, nullptr);
  L const* const next = std::exchange(listener.next_, nullptr);
  (previous ? previous->next_ : first) = next;
  if (next) next->previous_ = previous;
  if (!listener.isRegisteredNotifiee()) return;
  if (tail == &listener) tail = previous;
  ++version;
  --count;
}

void ListRaw::parentLost() const {
  Ptr<L const> listener = head;
  while (listener && listener->servesStreamAdapter()) {
    // The listener may leave the list, and then has no neighbour any more.
    Ptr<L const> const current = std::exchange(listener, listener->next_);
    const_cast<L&>(*current).moxOnParentLost();
  }
}

void ListRaw::deleteAll() {
  forget(head);
  forget(silent_);
  head = tail = silent_ = nullptr;
  count = 0;
  ++version;
}

void ListRaw::forget(L const* first) {
  while (first) {
    auto& listener = const_cast<L&>(*first);
    first = listener.next_;
    listener.next_ = listener.previous_ = nullptr;
    // A listener that counts the notifier can only have come while that was being destroyed.
    if (listener.countsNotifier()) listener.notifier_->referencesDec();
    listener.notifier_ = nullptr;
    listener.listIs(nullptr);
  }
}

/** A copy of a listener list, through which a change is announced while handlers register,
 * unregister and destroy listeners. */
class SnapshotIterator {
 public:
  using Entry = PtrInterface::NotifieeConst*;

  SnapshotIterator(ListRaw const& list, AttributeId id)
      : outside_(list.count > room ? entriesFor(list, id) : nullptr),
        begin_(outside_ ? outside_.get() : inside_.data()),
        end_(begin_) {
    Entry* end = begin_;
    for (auto const* listener = list.head; listener; listener = listener->next_) {
      // A listener that is dying is passed over: its handlers would find it half destroyed.
      if (listener->isBeingDisposed()) continue;
      listener->referencesInc();
      *end++ = const_cast<Entry>(listener);
    }
    end_ = end;
  }
  SnapshotIterator(SnapshotIterator const&) = delete;
  SnapshotIterator& operator=(SnapshotIterator const&) = delete;
  /** Releases what an exception has left. */
  ~SnapshotIterator() {
    for (Entry const entry : *this) {
      if (entry) entry->referencesDec();
    }
  }

  Entry* begin() const { return begin_; }
  Entry* end() const { return end_; }

 private:
  static constexpr uint32_t room = 8;

  /** If this allocation fails, no listener hears of a change that is stored already. So the stream
   *  adapters get the error too, and their connections close instead of staying different. */
  static Entry* entriesFor(ListRaw const& list, AttributeId id) {
    try {
      return new Entry[list.count];
    } catch (std::bad_alloc const&) {
      for (auto const* l = list.head; l && l->servesStreamAdapter(); l = l->next_) {
        const_cast<Entry>(l)->onNotificationException(id);
      }
      throw;
    }
  }

  std::array<Entry, room> inside_;
  std::unique_ptr<Entry[]> outside_;
  Entry* begin_;
  Entry* end_;
};

namespace {

inline void tell(ListRaw::L const& listener, AttributeId id, void const* key) {
  auto& told = const_cast<ListRaw::L&>(listener);
  try {
    Expect const guard(0);
    told.handleChange(id, key);
  } catch (...) {
    told.onNotificationException(id);
  }
}

/** Out of line, so that a single listener does not pay for the snapshot's room on the stack. */
[[gnu::noinline]] void tellAll(ListRaw const& list, AttributeId id, void const* key) {
  SnapshotIterator const snapshot(list, id);
  for (SnapshotIterator::Entry& listener : snapshot) {
    // A listener that only the snapshot still holds was dropped by an earlier handler.
    if (listener->references() > 1) tell(*listener, id, key);
    std::exchange(listener, nullptr)->referencesDec();
  }
}

}  // namespace

void ListRaw::dispatch(PtrInterface const& notifier, AttributeId id, void const* key) const {
  Ptr<PtrInterface const> const hold(&notifier);
  if (count > 1) return tellAll(*this, id, key);
  if (!head->isBeingDisposed()) tell(*Ptr<L const>(head), id, key);
}

}  // namespace Mox
