/*
 * Links the listeners of an object into intrusive lists and calls them when an attribute changes.
 * Registered listeners form the list from head to tail, which dispatch walks; silent weak ones sit
 * on a second list that only serves to clear their pointers. Since registered_ and weak_ decide
 * where a listener belongs, a method that changes either first leaves the list and then enters
 * again. Handlers may change the list during a dispatch, because it works on a counted snapshot.
 */
#include "framework/Listener.h"

#include "framework/Entity.h"
#include "framework/Trace.h"

namespace Mox {

PtrInterface::NotifieeConst::~NotifieeConst() {
  if (list_) list_->leave(*this);
  if (notifier_ && countsNotifier()) notifier_->referencesDec();
}

void PtrInterface::NotifieeConst::hasNotificationActiveIs(bool on) {
  if (on == hasNotificationActive()) return;
  flagIs(notificationActiveBit, on);
  if (on) {
    if (flags_.has(wasRegisteredBit)) isRegisteredNotifieeIs(true);
    return;
  }
  // Saved before the next call clears registered_; otherwise switching notification on again could
  // not restore the registration.
  flags_.bitIs(wasRegisteredBit, registered_);
  isRegisteredNotifieeIs(false);
}

void PtrInterface::NotifieeConst::isRegisteredNotifieeIs(bool registered) const {
  if (registered == registered_) return;
  if (list_) list_->leave(*this);
  registered_ = registered;
  if (list_) list_->enter(*this);
}

void PtrInterface::NotifieeConst::notifierMove(PtrInterface const* notifier, ListRaw* list) {
  if (notifier == notifier_) return;
  // The old notifier lives until the listener has left its list, and dies at the end if this was
  // its last holder.
  Ptr<PtrInterface const> const old(notifier_);
  if (list_) list_->leave(*this);
  if (old && countsNotifier()) old->referencesDec();
  notifier_ = notifier;
  list_ = list;
  if (notifier && countsNotifier()) notifier->referencesInc();
  if (list_) list_->enter(*this);
}

void PtrInterface::NotifieeConst::isWeakReferenceIs(bool weak) {
  if (weak == weak_) return;
  // Keeps the notifier alive while the counting changes. countsNotifier() is asked on both sides
  // of the change of weak_, so the reference of the old mode is given back and that of the new
  // mode taken.
  Ptr<PtrInterface const> const notifier(notifier_);
  if (list_) list_->leave(*this);
  if (notifier && countsNotifier()) notifier->referencesDec();
  weak_ = weak;
  if (notifier && countsNotifier()) notifier->referencesInc();
  if (list_) list_->enter(*this);
}

void PtrInterface::NotifieeConst::handleChange(AttributeId id, void const*) {
  if (id == zeroReferencesId) onZeroReferences();
}

void PtrInterface::NotifieeConst::onNotificationException() {
  traceException("a listener");
}

void PtrInterface::NotifieeConst::onNotificationException(AttributeId id) {
  traceException(format("a listener's handler of attribute %u", id).charPtr());
}

void ListRaw::enter(L const& listener) {
  if (!listener.registered_) {
    // A silent weak listener stays linked so that deleteAll can clear its pointer to the notifier.
    // A silent strong one is on neither list.
    if (!listener.weak_) return;
    listener.next_ = silentWeak_;
    silentWeak_ = &listener;
    return;
  }
  // Replication hears of a change before anybody who may react to it.
  auto const* const entity = dynamic_cast<Entity const*>(listener.notifier_);
  bool const isReplicated = entity && entity->moxHasAttrLogInterface();
  if (isReplicated && ptrCast<Entity::MoxNboAttrLogSa const>(listener.moxReactor())) {
    enterAtHead(listener);
  } else {
    enterAtTail(listener);
  }
  // Both numbers cover registered listeners only; count also sizes the snapshot, so it must match
  // the list.
  ++version;
  ++count;
}

void ListRaw::enterAtHead(L const& listener) {
  listener.next_ = head;
  head = &listener;
  if (!tail) tail = &listener;
}

void ListRaw::enterAtTail(L const& listener) {
  listener.next_ = nullptr;
  (tail ? tail->next_ : head) = &listener;
  tail = &listener;
}

// Walks by the address of each link, so that removing the first entry updates the list's head as
// well. A listener that is not found changes nothing. If B leaves the list A, B, then A becomes
// the tail; if A was alone, the tail becomes null.
void ListRaw::leave(L const& listener) {
  L const** link = listener.registered_ ? &head : &silentWeak_;
  L const* previous = nullptr;
  while (*link && *link != &listener) {
    previous = *link;
    link = &previous->next_;
  }
  if (!*link) return;
  *link = listener.next_;
  listener.next_ = nullptr;
  if (!listener.registered_) return;
  if (tail == &listener) tail = previous;
  ++version;
  --count;
}

void ListRaw::deleteAll() {
  forget(head);
  forget(silentWeak_);
  head = tail = silentWeak_ = nullptr;
  count = 0;
  ++version;
}

// Clears notifier_ and list_ without touching any count, so the destructor of a forgotten listener
// skips both leave and referencesDec.
void ListRaw::forget(L const* first) {
  while (first) {
    auto& listener = const_cast<L&>(*first);
    first = listener.next_;
    listener.next_ = nullptr;
    listener.notifier_ = nullptr;
    listener.list_ = nullptr;
  }
}

void ListRaw::dispatch(PtrInterface const& notifier, AttributeId id, void const* key) const {
  // Keeps the notifier alive even if a handler drops the last other reference to it. An exception
  // from a handler goes to that listener's onNotificationException, and the walk goes on.
  Ptr<PtrInterface const> const hold(&notifier);
  for (SnapshotIterator it(*this); it; it.advance()) {
    try {
      Expect const guard(0);
      (*it).handleChange(id, key);
    } catch (...) {
      (*it).onNotificationException(id);
    }
  }
}

// Holds a reference to each registered listener, in list order; the heap array is needed only when
// more than `room` of them exist.
SnapshotIterator::SnapshotIterator(ListRaw const& list)
    : outside_(list.count > room ? new Entry[list.count] : nullptr),
      cursor_(outside_ ? outside_.get() : inside_.data()),
      end_(cursor_) {
  for (auto const* listener = list.head; listener; listener = listener->next_) {
    listener->referencesInc();
    *end_++ = const_cast<Entry>(listener);
  }
}

SnapshotIterator::~SnapshotIterator() {
  while (cursor_ != end_) (*cursor_++)->referencesDec();
}

// A count of 1 means that only the snapshot still holds the listener, so it is released without
// being called. One that was merely unregistered meanwhile is still called.
void SnapshotIterator::advance() {
  // The next entry is looked at only after this one is released, which may drop references to it.
  (*cursor_++)->referencesDec();
  while (cursor_ != end_ && (*cursor_)->references() == 1) (*cursor_++)->referencesDec();
}

}  // namespace Mox
