#include "framework/objects/Listener.h"

#include <array>
#include <memory>

#include "framework/base/Trace.h"
#include "framework/objects/Entity.h"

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
  Ptr<PtrInterface const> const notifier(notifier_);
  // A registered listener keeps its place among those that are called.
  bool const changesChain = list_ && !registered_;
  if (changesChain) list_->leave(*this);
  if (notifier && countsNotifier()) notifier->referencesDec();
  weak_ = weak;
  if (notifier && countsNotifier()) notifier->referencesInc();
  if (changesChain) list_->enter(*this);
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
    // One that counts its notifier keeps it alive, unless that is being destroyed already.
    if (!listener.weak_ && !listener.notifier_->isBeingDisposed()) return;
    listener.next_ = silent_;
    silent_ = &listener;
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

void ListRaw::leave(L const& listener) {
  L const** link = listener.registered_ ? &head : &silent_;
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
  forget(silent_);
  head = tail = silent_ = nullptr;
  count = 0;
  ++version;
}

void ListRaw::forget(L const* first) {
  while (first) {
    auto& listener = const_cast<L&>(*first);
    first = listener.next_;
    listener.next_ = nullptr;
    // A listener that counts it has come while the notifier was being destroyed.
    if (listener.countsNotifier()) listener.notifier_->referencesDec();
    listener.notifier_ = nullptr;
    listener.list_ = nullptr;
  }
}

/** A copy of a listener list, through which a change is announced while handlers register,
 * unregister and destroy listeners. */
class SnapshotIterator {
 public:
  using Entry = PtrInterface::NotifieeConst*;

  explicit SnapshotIterator(ListRaw const& list)
      : outside_(list.count > room ? new Entry[list.count] : nullptr),
        begin_(outside_ ? outside_.get() : inside_.data()),
        end_(begin_) {
    Entry* end = begin_;
    for (auto const* listener = list.head; listener; listener = listener->next_) {
      // Its handlers would find it half destroyed.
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

  std::array<Entry, room> inside_;
  std::unique_ptr<Entry[]> outside_;
  Entry* begin_;
  Entry* end_;
};

void ListRaw::dispatch(PtrInterface const& notifier, AttributeId id, void const* key) const {
  Ptr<PtrInterface const> const hold(&notifier);
  SnapshotIterator const snapshot(*this);
  for (SnapshotIterator::Entry& listener : snapshot) {
    // An earlier handler may have dropped it, so that nobody else holds it any more.
    if (listener->references() > 1) {
      try {
        Expect const guard(0);
        listener->handleChange(id, key);
      } catch (...) {
        listener->onNotificationException(id);
      }
    }
    std::exchange(listener, nullptr)->referencesDec();
  }
}

}  // namespace Mox
