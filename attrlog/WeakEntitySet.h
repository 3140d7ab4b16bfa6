// A set of entities that keeps none of them alive. An entity leaves the set when it dies, so that a
// new one at the same address is never taken for it.
#pragma once

#include <unordered_map>
#include <vector>

#include "framework/objects/Entity.h"

namespace Mox::NboAttrLog {

class WeakEntitySet {
 public:
  WeakEntitySet() = default;
  WeakEntitySet(WeakEntitySet const&) = delete;
  WeakEntitySet& operator=(WeakEntitySet const&) = delete;

  bool empty() const { return watches_.empty(); }
  bool contains(PtrInterface const* entity) const;
  /** They are not held, so use them before a listener is called. */
  std::vector<Entity const*> entities() const;

  /** The entity must be of a type that can be listened to. */
  void insert(Entity const& entity);
  void erase(PtrInterface const* entity) { watches_.erase(entity); }
  void clear() { watches_.clear(); }

 private:
  class Watch;

  std::unordered_map<PtrInterface const*, Ptr<PtrInterface::NotifieeConst>> watches_;
};

}  // namespace Mox::NboAttrLog
