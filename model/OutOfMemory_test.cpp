// What is left when an allocation fails. This is a program of its own, because it replaces the
// allocator.

#include <gmock/gmock.h>

#include <cstdlib>
#include <new>

#include "IgmpSnoopingStatus.h"
#include "model/Recorder.h"

namespace {
bool isOutOfMemory = false;
}

// Out of line, or the compiler takes `free` for the wrong partner of `new`.
[[gnu::noinline]] void* operator new(size_t size, std::nothrow_t const&) noexcept {
  return isOutOfMemory ? nullptr : std::malloc(size ? size : 1);
}
[[gnu::noinline]] void* operator new(size_t size) {
  if (void* const memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
  std::free(memory);
}

namespace Bridging::IgmpSnooping {
namespace {

using Mox::make;
using Mox::Ptr;

/** Runs `action` while every allocation fails, and tells whether it came to its end. */
template <class Action>
bool succeedsWithoutMemory(Action action) {
  bool succeeds = true;
  isOutOfMemory = true;
  try {
    action();
  } catch (std::bad_alloc const&) {
    succeeds = false;
  }
  isOutOfMemory = false;
  return succeeds;
}

TEST(OutOfMemory, LeavesTheChildThatWasToBeReplaced) {
  auto const context = make<IgmpContextStatus>(nullptr);
  Ptr<MulticastRouter> const querier = context->querierIs(Kivu::IpAddr(1));
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  uint32_t const writes = context->writeCounter();
  EXPECT_FALSE(succeedsWithoutMemory([&] { context->querierIs(Kivu::IpAddr(2)); }));
  EXPECT_EQ(context->querier(), querier);
  EXPECT_EQ(querier->parent(), context);
  EXPECT_EQ(context->writeCounter(), writes);
  EXPECT_EQ(recorder->heard(), Heard{});
}

TEST(OutOfMemory, InAHandlerKeepsNoChangeFromTheLaterListeners) {
  struct Listener : Config::Notifiee {
    void onRobustness() override {
      ++calls;
      copy = configFactory("copy");
    }
    int calls = 0;
    Ptr<Config> copy;
  };
  auto const config = configFactory("snooping");
  Ptr<Listener> const listeners[] = {make<Listener>(), make<Listener>()};
  for (auto const& listener : listeners) {
    listener->notifierIs(config);
    listener->isRegisteredNotifieeIs(true);
  }
  EXPECT_TRUE(succeedsWithoutMemory([&] { config->robustnessIs(3); }));
  for (auto const& listener : listeners) {
    EXPECT_EQ(listener->calls, 1);
    EXPECT_EQ(listener->copy, nullptr);
  }
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
