// Two ends of a stream in one process, and the bytes between them.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include "attrlog/Connection.h"
#include "model/Load.h"

/** A connection that notes the calls of its hooks. */
class End : public Mox::Connection {
 public:
  using Connection::Connection;

  void onOrphan(Mox::Ptr<Mox::Entity> const& entity) override { orphans.push_back(entity); }
  void onSynced(Mox::Ptr<Mox::Entity> const& root) override { synced.push_back(root); }

  std::vector<Mox::Ptr<Mox::Entity>> orphans;
  std::vector<Mox::Ptr<Mox::Entity>> synced;
};

/** Moves at most `limit` bytes of what waits, and returns how many. */
inline size_t carry(Mox::Connection& from, Mox::Connection& to, size_t limit = SIZE_MAX) {
  Mox::Bytes const waiting = from.output();
  std::vector<std::byte> const bytes(waiting.begin(),
                                     waiting.begin() + std::min(waiting.size(), limit));
  from.outputDel(bytes.size());
  to.receive(bytes);
  return bytes.size();
}

struct Link {
  /** Carries bytes both ways, `cut` at a time, until neither end has anything to say. */
  void drain(size_t cut = SIZE_MAX) const {
    while (carry(*a, *b, cut) + carry(*b, *a, cut) != 0) continue;
  }

  Mox::Ptr<End> a = Mox::make<End>("b");
  Mox::Ptr<End> b = Mox::make<End>("a");
};

/** The entity's id at `from`, as the peer reads it; 0 if it is not on the connection. */
inline Mox::EntityId idAtPeer(Mox::Entity const& entity, Mox::Connection const& from) {
  auto const* const adapter = from.demuxer()->adapter(entity);
  return adapter ? Mox::EntityId::fromPeer(adapter->entityId().value) : Mox::EntityId();
}

/** The entity at `to` that has the id of this one at `from`, or null. */
inline Mox::Ptr<Mox::Entity> copyOf(Mox::Entity const& entity, Mox::Connection const& from,
                                    Mox::Connection const& to) {
  auto const* const adapter = to.demuxer()->adapter(idAtPeer(entity, from));
  return adapter ? adapter->moxNotifierEntity() : nullptr;
}

/** What a host does before it lets go of a tree: children that count their owner keep it alive. */
inline void breakCycles(Mox::Entity& entity) {
  using namespace Mox::NboAttrLog;
  Roots::deleteChildrenThatCountOwner(entity, *TypeLog::of(*entity.fwkType()));
}

inline std::vector<Mox::TypeTable const*> replicatedTypes() {
  std::vector<Mox::TypeTable const*> types;
  for (auto module = moxModules; *module; ++module) {
    for (auto const& block : (*module)->namespaces) {
      std::ranges::copy_if(block.types, std::back_inserter(types), &Mox::TypeTable::isReplicated);
    }
  }
  return types;
}

/** All that is replicated of an entity, as a text: equal trees have equal texts. A reference stands
 * as the text of what it points to. */
inline std::string stateOf(Mox::PtrInterface const* object, std::string const& indent = "") {
  if (!object) return "null\n";
  auto const textOf = [&](Mox::Value value) {
    if (value.is<Mox::ObjectPtr>()) return stateOf(value.object(), indent + "  ");
    return std::string(value.text().view()) + "\n";
  };
  auto const& entity = static_cast<Mox::Entity const&>(*object);
  Mox::TypeTable const& type = *Mox::tableOf(entity);
  std::string text = std::string(type.fullName) + " '" + entity.name().charPtr() + "'\n";
  for (auto const& a : type.attributes) {
    std::string const label = indent + "  " + a.name;
    if (a.kind == Mox::AttrKind::referenceArgument) {
      // An owner is told by its name, because its tree may hold this entity.
      auto const* const target = static_cast<Mox::Entity const*>(a.get(entity).object());
      bool const isOwner = target && Mox::tableOf(*target)->isCreatedByName;
      text += label + ": " +
              (isOwner ? target->name().charPtr() + std::string("\n") : textOf(a.get(entity)));
    } else if (a.has(Mox::isLogged) && a.isCollection()) {
      for (auto it = a.collection(entity).begin(); it; it.advance()) {
        text +=
            label + "[" + it.entry().key().text().charPtr() + "]: " + textOf(it.entry().value());
      }
    } else if (a.has(Mox::isLogged) || a.kind == Mox::AttrKind::argument) {
      text += label + ": " + textOf(a.get(entity));
    }
  }
  return text;
}

template <class X>
std::string stateOf(Mox::Ptr<X> const& entity) {
  return stateOf(entity.ptr());
}
