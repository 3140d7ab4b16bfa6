// What a connection does when an allocation fails. This is a program of its own, because it
// replaces the allocator.

#include "IgmpSnoopingStatus.h"
#include "attrlog/testing/Fixtures.h"
#include "model/testing/FailingAllocator.h"

namespace {

using namespace Bridging::IgmpSnooping;
using namespace testing;
using Kivu::IntfId;
using Mox::make;
using Mox::Ptr;

using ConnectionWithoutMemory = ConfigTest;

/** Runs `action` while `count` allocations fail, from the one after `good` on. Returns false if it
 *  has not come that far. */
template <class Action>
bool failsAfter(size_t good, size_t count, Action action) {
  goodAllocations = good;
  badAllocations = count;
  try {
    action();
  } catch (std::bad_alloc const&) {
  }
  // Resetting the count lets allocations succeed again. What was left of it shows a failure even
  // where the code under test caught the exception itself. An unchanged count means that `good`
  // allocations were enough.
  return std::exchange(badAllocations, 0) != count;
}

TEST_F(ConnectionWithoutMemory, ClosesWhenAChangeCannotBeNoted) {
  stall(*a);
  // The mutator must return normally: the failure falls on the connection, not on the caller who
  // changes the entity.
  EXPECT_TRUE(succeedsWithoutMemory([&] { config->robustnessIs(3); }));
  EXPECT_THAT(a->output(), IsEmpty());
  EXPECT_TRUE(a->isClosed());
  EXPECT_THAT(a->error().charPtr(), HasSubstr("memory"));
  traces();
}

TEST_F(ConnectionWithoutMemory, ClosesWhenAChangeCannotBeToldToItsManyListeners) {
  Link const other;
  other.a->publish(config);
  other.drain();
  std::vector<Ptr<Recorder<Config>>> listeners;
  while (config->moxNotifiees().count < 9) listeners.push_back(recorderOf(config));
  // True here proves that the change did try to allocate. Both connections that publish the entity
  // have to report the failure.
  EXPECT_TRUE(failsAfter(0, 1, [&] { config->robustnessIs(3); }));
  for (auto const& end : {a, other.a}) {
    end->output();
    EXPECT_THAT(end->error().charPtr(), HasSubstr("memory"));
  }
  traces();
}

TEST_F(ConnectionWithoutMemory, PublishesAHostsAdapterAtTheSecondTry) {
  bool hasFailed = true;
  // Each round lets one more allocation succeed, so the failure moves through the call until a
  // round runs without one.
  for (size_t good = 0; hasFailed; ++good) {
    reconnect();
    // A new value for each round, so the replica cannot match by what an earlier round left in it.
    config->robustnessIs(10 + good);
    auto const adapter = config->moxNboAttrLogSaIs(0, 1, a->out(), nullptr);
    hasFailed = failsAfter(good, 1, [&] { adapter->doSerializeOrphan(); });
    replicate(config, replica);
    // The second try has to keep the host's adapter and not put another in its place.
    EXPECT_EQ(a->demuxer()->adapter(*config), adapter.ptr());
    EXPECT_EQ(stateOf(replica), stateOf(config)) << good;
  }
}

TEST_F(ConnectionWithoutMemory, LosesNoChangeInSilenceWhereverTheWriterFails) {
  // Two records of 32,768 bytes, the default limit, cannot hold this, so the string takes three
  // pieces and can fail between them.
  Mox::String8 const longName(std::string_view(std::string(70'000, 'x')));
  IntfId const port("Ethernet2");
  // Either a single allocation fails and memory is back, or all fail for the rest of the call.
  for (size_t const count : {size_t{1}, SIZE_MAX}) {
    for (size_t const capacity : {1, 256 * 1024}) {
      bool hasFailed = true;
      for (size_t good = 0; hasFailed; ++good) {
        SCOPED_TRACE(Message() << count << " fail after " << good << ", capacity " << capacity);
        reconnect();
        auto const source = filledConfig();
        auto const status = igmpProtocolStatusFactory("igmp");
        auto const statusCopy = igmpProtocolStatusFactory("igmp");
        Ptr<IgmpContextConfig> context = make<IgmpContextConfig>(nullptr, 10);
        Wire sent;
        // Reserved before the failures start, so the test's own buffer does not allocate among
        // them while 262,144 bytes suffice.
        sent.reserve(1 << 18);
        auto const send = [&] {
          // Deleting the output makes room again, which a writer with a capacity of 1 needs before
          // it can go on.
          for (Mox::Bytes bytes; !(bytes = a->output()).empty(); a->outputDel(bytes.size())) {
            sent.insert(sent.end(), bytes.begin(), bytes.end());
          }
        };
        a->capacityIs(capacity);
        hasFailed = failsAfter(good, count, [&] {
          a->publish(source);
          a->publish(status);
          send();
          source->vlanConfigIs(20)->routerIntfIs(port, true);
          source->vlanConfigDel(10);
          source->intfConfig(port)->profileNameIs(longName);
          status->contextStatusIs(std::exchange(context, nullptr));
          send();
          status->contextStatusDel(10);
          a->withdraw(source);
        });
        traces();

        // A call that has raised an error can be made again.
        a->publish(source);
        a->publish(status);
        send();
        // Either the connection is closed, which only a failure excuses, or all that was sent has
        // to rebuild both states.
        if (a->isClosed()) {
          EXPECT_TRUE(hasFailed);
          continue;
        }
        b->follow(replica);
        b->follow(statusCopy);
        b->receive(sent);
        ASSERT_TRUE(stateOf(replica) == stateOf(source));
        ASSERT_EQ(stateOf(statusCopy), stateOf(status));
        ASSERT_EQ(b->demuxer()->adapters(), a->demuxer()->adapters());
      }
    }
  }
}

TEST_F(ConnectionWithoutMemory, ClosesWhereverTheReaderFailsAndIsMendedByAReconnect) {
  auto const source = filledConfig();
  reconnect();
  a->publish(source);
  Wire const stream = take(*a);
  for (size_t const count : {size_t{1}, SIZE_MAX}) {
    bool hasFailed = true;
    for (size_t good = 0; hasFailed; ++good) {
      SCOPED_TRACE(Message() << count << " fail after " << good);
      auto const copy = configFactory("snooping");
      copy->vlanConfigIs(2);
      auto const end = make<End>("a");
      // Keeps the test's own list from allocating when the root is synced.
      end->synced.reserve(1);
      end->follow(copy);
      hasFailed = failsAfter(good, count, [&] { end->receive(stream); });
      traces();
      // A follower may never call `output()`, so it has to know now.
      if (end->isClosed()) {
        EXPECT_THAT(end->error().charPtr(), HasSubstr("memory"));
        EXPECT_THAT(end->synced, IsEmpty());
        EXPECT_TRUE(hasFailed);
      } else {
        ASSERT_EQ(stateOf(copy), stateOf(source));
      }
      // Closing has to work without memory, since it is the answer to the lack of it.
      EXPECT_TRUE(succeedsWithoutMemory([&] { end->close(); }));
      reconnect();
      // The same copy is used again, so the new connection must also put right what a broken
      // transfer left in it.
      replicate(source, copy);
      ASSERT_EQ(stateOf(copy), stateOf(source));
    }
  }
}

}  // namespace
