#include "attrlog/WeakEntitySet.h"

#include "framework/types/TypeTable.h"

namespace Mox::NboAttrLog {

/** A weak listener of one entity of the set. For want of memory it may not hear of the death, but
 * it loses its notifier all the same. So the notifier decides, and not the key of the map. */
class WeakEntitySet::Watch : public Entity::NotifieeConst {
 public:
  Watch(WeakEntitySet& set, Entity const& entity) : set_(set) {
    isWeakReferenceIs(true);
    isRegisteredNotifieeIs(true);
    notifierMove(&entity, &tableOf(entity)->listeners(entity));
  }

  void onZeroReferences() override { set_.erase(rawNotifier()); }

 private:
  WeakEntitySet& set_;
};

bool WeakEntitySet::contains(PtrInterface const* entity) const {
  auto const found = watches_.find(entity);
  return found != watches_.end() && found->second->rawNotifier();
}

std::vector<Entity const*> WeakEntitySet::entities() const {
  std::vector<Entity const*> living;
  for (auto const& [address, watch] : watches_) {
    if (watch->rawNotifier()) living.push_back(static_cast<Entity const*>(address));
  }
  return living;
}

void WeakEntitySet::insert(Entity const& entity) {
  if (!contains(&entity)) watches_.insert_or_assign(&entity, make<Watch>(*this, entity));
}

}  // namespace Mox::NboAttrLog
