// What is left when an allocation fails. This is a program of its own, because it replaces the
// allocator.

#include <gmock/gmock.h>

#include "IgmpSnoopingStatus.h"
#include "model/testing/FailingAllocator.h"
#include "model/testing/Recorder.h"

namespace Bridging::IgmpSnooping {
namespace {

using Mox::make;
using Mox::Ptr;

// A failed replacement must change nothing: the querier with address 1 stays in place, still has
// its parent, and neither the write counter nor the recorder shows a trace of address 2.
TEST(OutOfMemory, LeavesTheChildThatWasToBeReplaced) {
  auto const context = make<IgmpContextStatus>(nullptr);
  Ptr<MulticastRouter> const querier = context->querierIs(Kivu::IpAddr(1));
  auto const recorder = make<Recorder<IgmpContextStatus>>(context);
  // Read after the first querier is set, so that only the failed call could move it.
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
      // Throws for want of memory once the call is counted, so `calls` becomes 1 while `copy`
      // stays null.
      copy = configFactory("copy");
    }
    int calls = 0;
    Ptr<Config> copy;
  };
  auto const config = configFactory("snooping");
  // With two listeners, whichever is called first fails before the other has its turn.
  Ptr<Listener> const listeners[] = {make<Listener>(), make<Listener>()};
  for (auto const& listener : listeners) {
    listener->notifierIs(config);
    listener->isRegisteredNotifieeIs(true);
  }
  // The setter itself must succeed, although both handlers fail inside it.
  EXPECT_TRUE(succeedsWithoutMemory([&] { config->robustnessIs(3); }));
  for (auto const& listener : listeners) {
    EXPECT_EQ(listener->calls, 1);
    EXPECT_EQ(listener->copy, nullptr);
  }
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
