// A pointer that does not keep its target, and is null after the target's death.
#pragma once

#include "framework/attributes/Attributes.h"

namespace Mox {

/** The target must be of a type that can be listened to: the pointer learns of its death by
 * standing among its listeners, where it is never called. */
template <class T>
class WeakPtr {
 public:
  explicit WeakPtr(T* target) {
    link_.isWeakReferenceIs(true);
    if (target) link_.targetIs(*target, target->moxNotifiees());
  }

  T* ptr() const { return static_cast<T*>(const_cast<PtrInterface*>(link_.rawNotifier())); }

 private:
  class Link : public PtrInterface::NotifieeConst {
   public:
    void targetIs(PtrInterface const& target, ListRaw& list) { notifierMove(&target, &list); }
  };

  Link link_;
};

}  // namespace Mox
