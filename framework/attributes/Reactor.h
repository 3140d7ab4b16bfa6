// How an object follows another one: through a listener of its own, its reactor.
//
//   class PamReactor : public Reactor<Port, Pam::NotifieeConst> {
//     void onRxReady() override { tell([](Port& owner) { owner.handleRxPkt(); }); }
//   };
//
// The port has a member `Followed<Pam, PamReactor> pam_`, and starts with `pam_.is(*this, pam)`.
#pragma once

#include "framework/attributes/Attributes.h"

namespace Mox {

/** A listener that passes what it hears to its owner. A notification that is under way may keep the
 *  reactor for longer than its owner lives; the reactor is then silent. */
template <class Owner, class Listener>
class Reactor : public Listener {
 public:
  Reactor(Owner& owner, Ptr<PtrInterface const> const& notifier) : owner_(&owner) {
    this->notifierIs(notifier);
    this->isRegisteredNotifieeIs(true);
  }

  /** The owner calls this when it lets go of the reactor. */
  void ownerDel() {
    owner_ = nullptr;
    this->hasNotificationActiveIs(false);
  }

  /** Makes the reactor a zombie, which is marked for deletion and silent, or wakes it again. */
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

/** The member in which an object keeps the target that it follows, through a reactor of class `R`.
 */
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

  /** Follows `target`, or nothing for null. The old target is released last, because it may be all
   *  that keeps the new one, or the owner, alive. */
  template <class Owner>
  void is(Owner& owner, Target* target) {
    if (target == ptr()) return;
    Ptr<R> const reactor = target ? make<R>(owner, target) : nullptr;
    if (reactor) {
      reactor->moxDoZombieReactors(owner.moxMarkedForDeletion());
      if (isSwitchedOff_) reactor->hasNotificationActiveIs(false);
    }
    if (auto const old = std::exchange(reactor_, reactor)) old->ownerDel();
  }

  /** Stops following, and returns the old target. */
  Ptr<Target> del() {
    Ptr<Target> const target(ptr());
    if (auto const reactor = std::move(reactor_)) reactor->ownerDel();
    return target;
  }

  /** The owner calls this when its own notification is switched. Later targets inherit it. */
  void hasNotificationActiveIs(bool on) {
    isSwitchedOff_ = !on;
    if (reactor_) reactor_->hasNotificationActiveIs(on);
  }
  void moxDoZombieReactors(bool on) {
    if (reactor_) reactor_->moxDoZombieReactors(on);
  }

 private:
  Ptr<R> reactor_;
  /** Whether the owner has switched notification off. The owner's own flag cannot tell that: it is
   *  clear in a new owner too, whose reactors must work from the start. */
  bool isSwitchedOff_ = false;
};

}  // namespace Mox
