// What the generated listener classes are made of.
#pragma once

#include "framework/objects/Listener.h"

namespace Mox {

/** Base of the listeners of the type `X`. A notifier of another type is taken for none. */
template <class X, class Base>
class ListenerOf : public Base {
 public:
  void notifierIs(Ptr<PtrInterface const> const& notifier) override {
    auto const* const x = dynamic_cast<X const*>(notifier.ptr());
    this->notifierMove(x, x ? &x->moxNotifiees() : nullptr);
  }

 protected:
  ListenerOf() : Base(Base::Mox_BitSet::writableNotificationBit) {}
};

/** Where a listener that postpones the news of a collection keeps the key of what has changed. */
template <class K>
struct PendingKey {
  K key{};
  /** How many keys have changed: 0, 1, or 2 for several, of which only the last is kept. */
  uint8_t count = 0;
};

}  // namespace Mox
