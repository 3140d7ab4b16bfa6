#include "framework/objects/Listener.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "framework/objects/Entity.h"

namespace Mox {
namespace {

using testing::ElementsAre;

constexpr AttributeId attribute = 258;

struct Speaker : Entity {
  explicit Speaker(Name name = "") : Entity(std::move(name)) {}
  ~Speaker() override {
    if (atDestruction) atDestruction(*this);
  }
  bool moxHasAttrLogInterface() const override { return true; }
  void zeroReferencesIs(bool) override { say(zeroReferencesId); }
  void say(AttributeId id = attribute) const { listeners.notify(*this, id); }

  mutable ListRaw listeners;
  std::function<void(Speaker&)> atDestruction;
};

/** Who was told of which attribute. */
using Heard = std::vector<std::string>;

struct Listener : Entity::NotifieeConst {
  Listener(Heard& h, std::string l) : heard(h), label(std::move(l)) {}

  void notifierIs(Ptr<PtrInterface const> const& notifier) override {
    auto const* const speaker = dynamic_cast<Speaker const*>(notifier.ptr());
    notifierMove(speaker, speaker ? &speaker->listeners : nullptr);
  }
  void handleChange(AttributeId id, void const*) override {
    heard.push_back(id == attribute ? label : label + " " + std::to_string(id));
    if (then) then();
  }
  void onNotificationException(AttributeId id) override {
    heard.push_back(label + " failed " + std::to_string(id));
    if (rethrows) throw;
  }

  Heard& heard;
  std::string const label;
  std::function<void()> then;
  bool rethrows = false;
};

class ListenerTest : public testing::Test {
 protected:
  /** Registered, and held by nobody but the caller. */
  Ptr<Listener> listener(std::string label) {
    auto made = make<Listener>(heard, std::move(label));
    made->isRegisteredNotifieeIs(true);
    made->notifierIs(speaker);
    return made;
  }
  Heard heardOf(Speaker const& from) {
    heard.clear();
    from.say();
    return heard;
  }

  Heard heard;
  Ptr<Speaker> speaker = make<Speaker>("speaker");
};

using Dispatch = ListenerTest;

/** Overrides nothing. */
struct Plain : PtrInterface::Notifiee {};

TEST_F(Dispatch, CallsReplicationFirstThenTheOthersInOrder) {
  struct Adapter : Listener {
    using Listener::Listener;
    bool isStreamAdapter() const override { return true; }
  };
  auto const a = listener("a");
  auto const b = listener("b");
  Ptr<Listener> adapters[] = {make<Adapter>(heard, "stream 1"), make<Adapter>(heard, "stream 2")};
  for (auto& adapter : adapters) {
    adapter->isRegisteredNotifieeIs(true);
    adapter->notifierIs(speaker);
  }
  for (auto& weak : {adapters[0], a}) weak->isWeakReferenceIs(true);
  EXPECT_THAT(heardOf(*speaker), ElementsAre("stream 2", "stream 1", "a", "b"));
}

TEST_F(Dispatch, ToleratesWhatHandlersDoToTheList) {
  auto const a = listener("a");
  auto b = listener("b");
  auto c = listener("c");
  auto const d = listener("d");
  Ptr<Listener> late;
  a->then = [&] {
    b->isRegisteredNotifieeIs(false);
    c = nullptr;
    if (!late) late = listener("late");
  };
  EXPECT_THAT(heardOf(*speaker), ElementsAre("a", "b", "d"));
  EXPECT_THAT(heardOf(*speaker), ElementsAre("a", "d", "late"));
  EXPECT_EQ(speaker->listeners.count, 3u);
}

TEST_F(Dispatch, GoesOnAfterAnException) {
  auto const a = listener("a");
  auto const b = listener("b");
  a->then = [] { throw RangeException("no"); };
  EXPECT_THAT(heardOf(*speaker), ElementsAre("a", "a failed 258", "b"));

  a->rethrows = true;
  EXPECT_THROW(speaker->say(), RangeException);
  EXPECT_EQ(a->references(), 1u);
  EXPECT_EQ(b->references(), 1u);
}

TEST_F(Dispatch, ReachesMoreListenersThanItHasRoomFor) {
  std::vector<Ptr<Listener>> listeners;
  Heard expected;
  for (int i = 0; i < 20; ++i) {
    EXPECT_EQ(heardOf(*speaker), expected);
    expected.push_back(std::to_string(i));
    listeners.push_back(listener(expected.back()));
  }
}

TEST_F(Dispatch, KeepsTheNotifierUntilAllHaveHeard) {
  auto const a = listener("a");
  auto const b = listener("b");
  for (auto& weak : {a, b}) weak->isWeakReferenceIs(true);
  a->then = [&] { speaker = nullptr; };
  speaker->say();
  EXPECT_THAT(heard, ElementsAre("a", "b", "a 5", "b 5"));
  EXPECT_EQ(b->notifier(), nullptr);
}

TEST_F(Dispatch, PassesOverAListenerThatIsBeingDisposedOf) {
  struct Owner : Listener {
    using Listener::Listener;
    Ptr<Speaker> part = make<Speaker>();
  };
  auto owner = make<Owner>(heard, "owner");
  owner->isRegisteredNotifieeIs(true);
  owner->notifierIs(speaker);
  auto const other = listener("other");
  // The owner's handler would find its parts half destroyed.
  owner->part->atDestruction = [&](Speaker&) { speaker->say(); };
  owner = nullptr;
  EXPECT_THAT(heard, ElementsAre("other"));
}

TEST_F(ListenerTest, OutlivesAWeaklyHeldNotifier) {
  for (bool const registered : {false, true}) {
    auto const weak = listener("weak");
    weak->isRegisteredNotifieeIs(registered);
    weak->isWeakReferenceIs(true);
    EXPECT_EQ(speaker->references(), 1u);
    speaker = make<Speaker>();
    EXPECT_EQ(weak->notifier(), nullptr);
    EXPECT_EQ(weak->name(), "");

    weak->notifierIs(speaker);
    EXPECT_EQ(heardOf(*speaker).size(), registered ? 1 : 0);
  }
}

// Listeners that are not registered have a chain of their own, which others leave at any place.
TEST_F(ListenerTest, LosesAWeaklyHeldNotifierWhoeverHasLeftBefore) {
  std::vector<Ptr<Listener>> listeners;
  for (int i = 0; i < 7; ++i) {
    listeners.push_back(listener("weak"));
    listeners.back()->isRegisteredNotifieeIs(false);
    listeners.back()->isWeakReferenceIs(true);
  }
  for (int const leaving : {3, 2, 6, 0}) listeners[leaving] = nullptr;
  speaker = nullptr;
  for (int const staying : {1, 4, 5}) EXPECT_EQ(listeners[staying]->notifier(), nullptr);
}

TEST_F(ListenerTest, MayBeToldOfAnExceptionThatIsOver) {
  auto const plain = make<Plain>();
  auto const tell = [&] {
    plain->handleNotificationException();
    plain->handleNotificationException(attribute);
    std::_Exit(0);
  };
  EXPECT_EXIT(tell(), testing::ExitedWithCode(0), "");
}

TEST_F(ListenerTest, LeavesItsNotifierWhenItDies) {
  for (bool const registered : {false, true}) {
    for (bool const weak : {false, true}) {
      for (bool const marked : {false, true}) {
        auto dying = listener("dying");
        dying->isRegisteredNotifieeIs(registered);
        dying->isWeakReferenceIs(weak);
        dying->moxMarkedForDeletionIs(marked);
        dying = nullptr;
        EXPECT_EQ(speaker->references(), 1u);
        EXPECT_THAT(heardOf(*speaker), ElementsAre());
      }
    }
  }
  speaker = nullptr;
}

TEST_F(ListenerTest, MayAttachToANotifierThatIsDying) {
  for (bool const registered : {false, true}) {
    auto const late = make<Listener>(heard, "late");
    late->isRegisteredNotifieeIs(registered);
    speaker->atDestruction = [&](Speaker& dying) { late->notifierIs(Ptr<Speaker>(&dying)); };
    speaker = make<Speaker>();
    EXPECT_EQ(late->notifier(), nullptr);
  }
}

TEST_F(ListenerTest, MovesAwayFromANotifierThatItAloneHolds) {
  auto const a = listener("a");
  EXPECT_EQ(a->name(), "speaker");
  auto const other = make<Speaker>("other");
  speaker = nullptr;
  EXPECT_THAT(heard, ElementsAre());
  a->notifierIs(other);
  EXPECT_EQ(other->references(), 2u);
  EXPECT_EQ(a->name(), "other");
  a->notifierIs(make<Plain>());
  EXPECT_EQ(other->references(), 1u);
  EXPECT_EQ(a->notifier(), nullptr);
}

TEST_F(ListenerTest, IsRegisteredAgainWhenItIsSwitchedOn) {
  struct Counting : Listener {
    using Listener::Listener;
    void isRegisteredNotifieeIs(bool on) const override {
      ++calls;
      Listener::isRegisteredNotifieeIs(on);
    }
    mutable int calls = 0;
  };
  auto const a = make<Counting>(heard, "a");
  a->notifierIs(speaker);
  a->hasNotificationActiveIs(true);
  EXPECT_EQ(a->calls, 0) << "it was on";

  for (bool const registered : {true, false}) {
    a->isRegisteredNotifieeIs(registered);
    a->calls = 0;
    a->hasNotificationActiveIs(false);
    EXPECT_FALSE(a->isRegisteredNotifiee());
    EXPECT_EQ(a->calls, 1);
    EXPECT_THAT(heardOf(*speaker), ElementsAre());
    a->hasNotificationActiveIs(true);
    EXPECT_EQ(a->isRegisteredNotifiee(), registered);
    EXPECT_EQ(heardOf(*speaker).size(), registered ? 1 : 0);
  }
}

TEST_F(ListenerTest, KeepsTheStateOfSubclassesBesideItsFlags) {
  PtrInterface::NotifieeConst::Mox_BitSet flags(0x04400010);
  flags.notificationFlagsIs(0xffffffff);
  EXPECT_EQ(flags.bits(), 0xfecfffffu);
  flags.notificationFlagsIs(0);
  EXPECT_EQ(flags.bits(), 0x04400000u);
}

TEST_F(ListenerTest, IsCalledWhereItIsRegisteredWhateverHappensToTheOthers) {
  constexpr size_t listenerCount = 10;
  Ptr<Speaker> const speakers[] = {speaker, make<Speaker>()};
  Heard expected[2];
  std::vector<Ptr<Listener>> listeners;
  for (size_t i = 0; i < listenerCount; ++i) {
    listeners.push_back(make<Listener>(heard, std::to_string(i)));
  }
  auto const expectedAt = [&](Listener const& l) -> Heard* {
    if (!l.isRegisteredNotifiee() || !l.notifier()) return nullptr;
    return &expected[l.notifier() == speakers[1]];
  };

  std::mt19937 random(1);
  for (int step = 0; step < 3000; ++step) {
    auto& l = listeners[random() % listenerCount];
    Heard* const before = expectedAt(*l);
    switch (random() % 5) {
      case 0: l->isRegisteredNotifieeIs(!l->isRegisteredNotifiee()); break;
      case 1: l->isWeakReferenceIs(!l->isWeakReference()); break;
      case 2: l->notifierIs(nullptr); break;
      case 3: l->notifierIs(speakers[random() % 2]); break;
      case 4: l = make<Listener>(heard, l->label); break;
    }
    Heard* const after = expectedAt(*l);
    if (before != after) {
      if (before) std::erase(*before, l->label);
      if (after) after->push_back(l->label);
    }
    for (int i : {0, 1}) {
      ASSERT_EQ(heardOf(*speakers[i]), expected[i]) << "step " << step;
      ASSERT_EQ(speakers[i]->listeners.count, expected[i].size());
    }
  }
}

}  // namespace
}  // namespace Mox
