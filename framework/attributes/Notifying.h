// The bases that decide whether a type of the model can be listened to.
#pragma once

#include "framework/objects/Listener.h"

namespace Mox {

/** Adds a list of listeners to `Base`. */
template <class Base>
class Notifying : public Base {
 public:
  void zeroReferencesIs(bool) override { moxNotify(zeroReferencesId); }

  ListRaw& moxNotifiees() const { return notifiees_; }

 protected:
  using Base::Base;
  void moxNotify(AttributeId id, void const* key = nullptr) const {
    notifiees_.notify(*this, id, key);
  }
  /** Announces that a child has come or gone, through the collection's own operation where a host
   * may override that. */
  virtual void moxChildNotify(AttributeId id, void const* key) { moxNotify(id, key); }
  void moxNotifieesDelAll() { notifiees_.deleteAll(); }

 private:
  mutable ListRaw notifiees_;
};

/** Stands in for `Notifying` in the types that announce nothing. */
template <class Base>
class Silent : public Base {
 protected:
  using Base::Base;
  void moxNotify(AttributeId, void const* = nullptr) const {}
  void moxChildNotify(AttributeId, void const*) const {}
  void moxNotifieesDelAll() {}
};

}  // namespace Mox
