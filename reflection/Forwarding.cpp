// The way of a change from an entity to the client of a wrapper, at once or held back.
//
// A wrapper is not among the entity's listeners itself. It puts an adapter there when it gets a
// client or begins to hold back. While changes are held back, the wrapper notes which attribute has
// changed, or that several have, and the adapter keeps a key and a count for each collection. If a
// handler begins to hold back again during a replay, the remaining changes wait for the next one.

#include "reflection/Results.h"

namespace Mox {

class GenericIfEntity::Adapter : public Entity::NotifieeConst {
 public:
  explicit Adapter(GenericIfEntity& wrapper)
      : Entity::NotifieeConst(Mox_BitSet::writableNotificationBit),
        wrapper_(&wrapper),
        type_(wrapper.genericType()),
        held_(type_.collectionCount()) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    hasNotificationActiveIs(wrapper.hasNotificationActive());
    follow(wrapper.obj());
  }

  void follow(PtrInterface const* entity) { notifierMove(entity, type_.listenersOf(entity)); }
  /** Forgets the dying wrapper. A notification or a replay under way may still hold the adapter. */
  void wrapperDel() {
    wrapper_ = nullptr;
    follow(nullptr);
  }

  Ptr<PtrInterface::NotifieeConst const> moxReactor() const override { return wrapper_; }
  PtrInterface::NotifieeConst const* moxRawReactor() const override { return wrapper_; }

  void hasNotificationActiveIs(bool on) override {
    if (on == hasNotificationActive()) return;
    Entity::NotifieeConst::hasNotificationActiveIs(on);
    if (wrapper_) wrapper_->hasNotificationActiveIs(on);
  }
  /** Stops forwarding when the entity dies, which only happens if the wrapper was made weak. */
  void onZeroReferences() override { hasNotificationActiveIs(false); }

  void handleChange(AttributeId id, void const* key) override {
    // An earlier listener of the same change may have dropped the wrapper, or switched it off.
    Ptr<GenericIf> const hold = wrapper_;
    if (!hold || !hasNotificationActive()) return;
    GenericAttr const* const attribute = type_.attribute(id);
    if (!attribute || !attribute->isHeard) return Entity::NotifieeConst::handleChange(id, key);
    if (attribute->isCollection() && !key) return deliver(*attribute, {});
    offer(*attribute, attribute->notifiedKey(key));
  }

  void replay(AttributeId pending) {
    Ptr<Adapter> const self = this;
    bool const isAny = pending == anyAttribute || pending == anyAttributeAndKey;
    for (GenericAttr const& attribute : type_.attributes()) {
      if (!attribute.isHeard || !(isAny || attribute.id == pending)) continue;
      // The wrapper is held for one attribute only, so that the replay ends if a handler drops it.
      Ptr<GenericIf> const hold = wrapper_;
      if (!hold) return;
      if (isAny) hold->redispatch(hold->actsm());
      if (attribute.isCollection()) {
        replayCollection(attribute, pending == anyAttributeAndKey);
      } else {
        offer(attribute, {});
      }
    }
  }

 private:
  /** The changes of one collection that are held back. */
  struct HeldChanges {
    AnyValue lastKey;
    /** The count stops at 2, which stands for several. */
    uint8_t count = 0;
  };

  void offer(GenericAttr const& attribute, Value key) {
    HeldChanges* const held = key ? &held_[attribute.collectionNumber] : nullptr;
    if (!wrapper_->moxOnAttribute(attribute.id, held ? &held->count : nullptr)) {
      return deliver(attribute, key);
    }
    if (held) held->lastKey = key;
  }

  void replayCollection(GenericAttr const& attribute, bool isOfAnyKey) {
    HeldChanges const held = std::exchange(held_[attribute.collectionNumber], {});
    if (isOfAnyKey || held.count > 1) return deliver(attribute, {});
    if (held.count == 1) offer(attribute, held.lastKey);
  }

  void deliver(GenericAttr const& attribute, Value key) const {
    try {
      wrapper_->onAttribute(
          attribute.id,
          key ? wrapperOfCopy(attribute.keyShape, key, wrapper_->isConst()) : nullptr);
    } catch (...) {
      wrapper_->onNotificationException(attribute.id);
    }
  }

  GenericIfEntity* wrapper_;
  GenericType const& type_;
  std::vector<HeldChanges> held_;
};

// What every wrapper has.

void GenericIf::clientIs(Ptr<Client> const& client) {
  listen();
  client_ = client;
}

void GenericIf::holdBackIs(bool on) {
  listen();
  isHoldingBack_ = on;
  if (!on) handleNotification(nullptr);
}

void GenericIf::pendingAttributeIs(AttributeId id) {
  if (id == 0 || id == pending_ || pending_ == anyAttributeAndKey) return;
  pending_ = pending_ == 0 || id == anyAttributeAndKey ? id : anyAttribute;
}

bool GenericIf::moxOnAttribute(AttributeId id, uint8_t* pendingCount) {
  if (!isHoldingBack_) return false;
  pendingAttributeIs(id);
  if (pendingCount && *pendingCount < 2) ++*pendingCount;
  return true;
}

void GenericIf::onAttribute(AttributeId id, Ptr<GenericIf const> const& key) {
  Ptr<GenericIf> const hold = this;
  if (Ptr<Client> const client = client_) client->onAttribute(*this, id, key);
}

// What the wrapper of an entity adds.

GenericIfEntity::~GenericIfEntity() {
  if (adapter_) Ptr<Adapter>::adopt(adapter_)->wrapperDel();
}

void GenericIfEntity::listen() {
  if (!adapter_ && holdsNotifier()) adapter_ = make<Adapter>(*this).release();
}

void GenericIfEntity::handleNotification(ActivityConfig* activity) {
  AttributeId const pending = pendingAttribute();
  GenericIf::handleNotification(activity);
  if (adapter_ && pending != 0) adapter_->replay(pending);
}

void GenericIfEntity::objIs(PtrInterface* entity) {
  holdsNotifier() ? notifierIs(entity) : GenericIfObject::objIs(entity);
}

void GenericIfEntity::notifierIs(Ptr<PtrInterface const> const& given) {
  if (!holdsNotifier()) return GenericIfObject::notifierIs(given);
  PtrInterface const* const entity = genericType().cast(given.ptr());
  if (adapter_) adapter_->follow(entity);
  isRegisteredNotifieeIs(false);
  notifierMove(entity, genericType().listenersOf(entity));
}

void GenericIfEntity::hasNotificationActiveIs(bool on) {
  GenericIfObject::hasNotificationActiveIs(on);
  if (adapter_) adapter_->hasNotificationActiveIs(on);
}

void GenericIfEntity::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  if (holdsNotifier()) hasNotificationActiveIs(!on);
  moxMarkedForDeletionIs(on);
}

}  // namespace Mox
