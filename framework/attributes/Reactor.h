// How an object follows another one: through a listener of its own, its reactor.
#pragma once

#include "framework/attributes/Attributes.h"

namespace Mox {

/** Passes what it hears to its owner. A notification that is under way may keep it for longer than
 *  its owner lives, and then it is silent. */
template <class Owner, class Listener>
class Reactor : public Listener {
 public:
  Reactor(Owner& owner, Ptr<PtrInterface const> const& notifier) : owner_(&owner) {
    this->notifierIs(notifier);
    this->isRegisteredNotifieeIs(true);
  }

  /** The owner lets go of it. */
  void ownerDel() {
    owner_ = nullptr;
    this->hasNotificationActiveIs(false);
  }

  /** A zombie is silent until the mark is taken away. */
  void moxDoZombieReactors(bool on) {
    if (on == this->moxMarkedForDeletion()) return;
    this->hasNotificationActiveIs(!on);
    this->moxMarkedForDeletionIs(on);
  }

 protected:
  /** Null when the owner has let go. */
  Owner* owner() const { return owner_; }

  /** Calls `handler` with the owner, which lives until that returns. */
  template <class Handler>
  void tell(Handler handler) const {
    if (this->moxMarkedForDeletion()) return;
    if (Ptr<Owner> const owner = owner_) handler(*owner);
  }

 private:
  Owner* owner_;
};

/** What an object follows through a reactor of the class `R`, or nothing. */
template <class Target, class R>
class Followed {
 public:
  Followed() = default;
  Followed(Followed const&) = delete;
  Followed& operator=(Followed const&) = delete;
  ~Followed() { del(); }

  Target* ptr() const {
    PtrInterface const* const notifier = reactor_ ? reactor_->rawNotifier() : nullptr;
    return static_cast<Target*>(const_cast<PtrInterface*>(notifier));
  }

  template <class Owner>
  void is(Owner& owner, Target* target) {
    if (target == ptr()) return;
    del();
    if (!target) return;
    reactor_ = make<R>(owner, target);
    reactor_->moxDoZombieReactors(owner.moxMarkedForDeletion());
  }

  /** Returns what was followed. */
  Ptr<Target> del() {
    Ptr<Target> const target(ptr());
    if (auto const reactor = std::move(reactor_)) reactor->ownerDel();
    return target;
  }

  void hasNotificationActiveIs(bool on) {
    if (reactor_) reactor_->hasNotificationActiveIs(on);
  }
  void moxDoZombieReactors(bool on) {
    if (reactor_) reactor_->moxDoZombieReactors(on);
  }

 private:
  Ptr<R> reactor_;
};

}  // namespace Mox
