// Announcing the change of an attribute.
#include <sigc++/sigc++.h>

#include <memory>
#include <vector>

#include "bench/Comparison.h"
#include "framework/objects/Entity.h"
#include "framework/objects/Listener.h"

namespace bench {
namespace {

// Compares two ways to tell listeners that a value has changed: the list of listeners in an
// entity, and a signal of sigc++. On both sides valueIs stores the number and announces it with
// the id 1, and each listener adds up the ids that it hears. One group of benchmarks times the
// announcement to 0, 1 and 8 listeners that stay; the other times a crowd that joins and leaves
// one notifier.
class Notifier : public Mox::Entity {
 public:
  Notifier() : Entity("notifier") {}

  // Announces without comparing, so that setting 1 again and again is a notification each time.
  // The peer does likewise.
  void valueIs(uint32_t value) {
    value_ = value;
    listeners.notify(*this, 1);
  }

  // Public, because a Listener joins this list from its own constructor.
  Mox::ListRaw listeners;

 private:
  uint32_t value_ = 0;
};

class Listener : public Mox::Entity::NotifieeConst {
 public:
  explicit Listener(Notifier* notifier) {
    notifierMove(notifier, &notifier->listeners);
    isRegisteredNotifieeIs(true);
  }
  void handleChange(Mox::AttributeId id, void const*) override { heard_ += id; }

 private:
  uint32_t heard_ = 0;
};

struct PeerNotifier {
  virtual ~PeerNotifier() = default;

  void valueIs(uint32_t newValue) {
    value = newValue;
    changed.emit(1, nullptr);
  }

  sigc::signal<void, uint32_t, void const*> changed;
  uint32_t value = 0;
};

struct PeerListener {
  void handleChange(uint32_t id, void const*) { heard += id; }

  uint32_t heard = 0;
};

void notifyOurs(benchmark::State& state, size_t count) {
  auto const notifier = Mox::make<Notifier>();
  // Declared after the notifier, so the listeners are destroyed before it.
  std::vector<Mox::Ptr<Listener>> listeners;
  while (listeners.size() < count) listeners.push_back(Mox::make<Listener>(notifier.ptr()));
  for (auto _ : state) {
    notifier->valueIs(1);
    benchmark::ClobberMemory();
  }
}

void notifyPeer(benchmark::State& state, size_t count) {
  auto const notifier = std::make_unique<PeerNotifier>();
  // Gets its full size at once. The connected slots refer to the elements, so the vector must not
  // grow and move them later.
  std::vector<PeerListener> listeners(count);
  for (auto& listener : listeners) {
    notifier->changed.connect(sigc::mem_fun(listener, &PeerListener::handleChange));
  }
  for (auto _ : state) {
    notifier->valueIs(1);
    benchmark::ClobberMemory();
  }
}

// The listeners of one notifier leave in the reverse order of their coming.

constexpr size_t crowd = 32'000;

void comeAndGoOurs(benchmark::State& state) {
  auto const notifier = Mox::make<Notifier>();
  std::vector<Mox::Ptr<Listener>> listeners;
  for (auto _ : state) {
    while (listeners.size() < crowd) listeners.push_back(Mox::make<Listener>(notifier.ptr()));
    while (!listeners.empty()) listeners.pop_back();
  }
}

void comeAndGoPeer(benchmark::State& state) {
  PeerNotifier notifier;
  // One listener is connected 32,000 times, since the signal keeps a slot for each connection
  // whatever object it calls.
  PeerListener listener;
  std::vector<sigc::connection> connections;
  for (auto _ : state) {
    while (connections.size() < crowd) {
      connections.push_back(
          notifier.changed.connect(sigc::mem_fun(listener, &PeerListener::handleChange)));
    }
    // Dropping a sigc::connection does not end the connection, so each is disconnected before it
    // is popped.
    for (; !connections.empty(); connections.pop_back()) connections.back().disconnect();
  }
}

[[maybe_unused]] bool const registered = [] {
  reportBytes("entity with one number and its listeners", sizeof(Notifier));
  for (size_t const count : {0, 1, 8}) {
    compare(
        "notify " + std::to_string(count) + " listeners", 1.0,
        [=](auto& state) { notifyOurs(state, count); },
        [=](auto& state) { notifyPeer(state, count); });
  }
  // The size of the base class alone, without the sum that Listener adds.
  reportBytes("listener", sizeof(Mox::Entity::NotifieeConst));
  compare("32,000 listeners come and go", 1.0, comeAndGoOurs, comeAndGoPeer);
  return true;
}();

}  // namespace
}  // namespace bench
