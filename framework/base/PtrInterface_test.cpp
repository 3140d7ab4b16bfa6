/*
 * Checks how the counted pointers take and give back references and what happens once the last one
 * is gone, on one thread and on several. Typically a test makes an object that counts its deaths
 * in a local variable, hangs hooks on the moments when its count reaches 0 and when its destructor
 * runs, and then drops the last pointer. What the hooks do meanwhile decides whether the object
 * dies, lives on or aborts the process. Those locals must outlive the object, which refers to
 * them.
 */
#include "framework/base/PtrInterface.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

#include "framework/base/Exception.h"
#include "framework/base/Ptr.h"

namespace Mox {
namespace {

// `atDestruction` runs while the members still exist and before the base destructor checks the
// count. `next` lets one object hold the only reference on another.
struct Object : PtrInterface {
  explicit Object(int& d) : deaths(d) {}
  ~Object() override {
    if (atDestruction) atDestruction(*this);
    ++deaths;
  }
  void zeroReferencesIs(bool) override {
    if (atZero) atZero(*this);
  }

  int& deaths;
  std::function<void(Object&)> atZero;
  std::function<void(Object&)> atDestruction;
  Ptr<Object> next;
};

void takeAndDrop(Object& object) {
  Ptr<Object> const first(&object);
  Ptr<Object> const second(first);
}

TEST(Ptr, OwnsOneReference) {
  int deaths = 0;
  auto object = make<Object>(deaths);
  EXPECT_EQ(object->references(), 1u);

  Ptr<PtrInterface const> base(object);
  EXPECT_EQ(object->references(), 2u);
  // The conversion makes a temporary that raises the count to 3; its move into `base` releases the
  // old reference, so 2 remain.
  base = object;
  EXPECT_EQ(object->references(), 2u) << "assigned what it held already";
  Ptr<PtrInterface const> const moved(std::move(base));
  EXPECT_EQ(base, nullptr);
  EXPECT_EQ(object->references(), 2u);

  auto& self = object;
  // The move assignment parks the target in a local pointer and swaps it back, so moving a pointer
  // to itself does not lose it.
  object = std::move(self);
  EXPECT_EQ(object, moved);
  object.ptrAssign(nullptr);
  EXPECT_EQ(moved->references(), 1u);
  EXPECT_EQ(deaths, 0);
}

TEST(Ptr, TakesATargetThatOnlyTheOldOneHeld) {
  int deaths = 0;
  auto object = make<Object>(deaths);
  object->next = make<Object>(deaths);
  // The old target dies here and drops its `next`. The new target survives because it was counted
  // first: its count goes from 1 to 2 and back to 1.
  object = object->next;
  EXPECT_EQ(deaths, 1);
  EXPECT_EQ(object->references(), 1u);
  object->next = make<Object>(deaths);
  object = std::move(object->next);
  EXPECT_EQ(deaths, 2);
  EXPECT_EQ(object->references(), 1u);
}

TEST(ValidPtr, KeepsItsTargetWhenItIsMoved) {
  int deaths = 0;
  ValidPtr<Object> valid(make<Object>(deaths));
  Ptr<Object> const same = std::move(valid);
  Ptr<PtrInterface const> const base = std::move(valid);
  ValidPtr<Object> const twin = std::move(valid);
  Ptr<Object> assigned;
  assigned = std::move(valid);
  Ptr<PtrInterface const> assignedBase;
  assignedBase = std::move(valid);
  ASSERT_TRUE(valid);
  // `valid` and the five pointers made from it: each move has copied.
  EXPECT_EQ(valid->references(), 6u);
}

TEST(ValidPtr, IsNeverNull) {
  int deaths = 0;
  auto const object = make<Object>(deaths);
  {
    ValidPtr<Object> const valid(object);
    EXPECT_EQ(object->references(), 2u);
  }
  EXPECT_EQ(object->references(), 1u);
  try {
    ValidPtr<Object> const invalid(nullptr);
    FAIL();
  } catch (RangeException const& e) {
    EXPECT_STREQ(e.what(), "null ValidPtr");
  }
}

TEST(Disposal, HappensOnceWhateverIsDoneMeanwhile) {
  int deaths = 0;
  int announcements = 0;
  auto object = make<Object>(deaths);
  object->atZero = [&](Object& o) {
    ++announcements;
    // The count goes 0, 1, 2, 1, 0. The second 0 starts no nested disposal, because
    // `doNotDisposeBit` is set by then.
    takeAndDrop(o);
  };
  object->atDestruction = takeAndDrop;
  object = nullptr;
  EXPECT_EQ(announcements, 1);
  EXPECT_EQ(deaths, 1);
}

TEST(Disposal, IsCalledOffWhenTheObjectIsTakenUpAgain) {
  int deaths = 0;
  Ptr<Object> keeper;
  auto object = make<Object>(deaths);
  object->atZero = [&](Object& o) { keeper = Ptr<Object>(&o); };
  object = nullptr;
  ASSERT_EQ(deaths, 0);
  EXPECT_EQ(keeper->references(), 1u);
  EXPECT_FALSE(keeper->isBeingDisposed());

  // With the hook in place, dropping `keeper` would fill it again and the object would not die.
  keeper->atZero = nullptr;
  keeper = nullptr;
  EXPECT_EQ(deaths, 1);
}

TEST(Disposal, BecomesFinalWithTheDestructors) {
  int deaths = 0;
  auto object = make<Object>(deaths);
  object->atZero = [](Object& o) { EXPECT_FALSE(o.isBeingDestroyed()); };
  object->atDestruction = [](Object& o) {
    Ptr<Object> const held(&o);
    EXPECT_TRUE(o.isBeingDestroyed());
    // `destructionBit` lies within the count bits, so `references` masks it out to give 1.
    EXPECT_EQ(o.references(), 1u);
  };
  object = nullptr;
  EXPECT_EQ(deaths, 1);
}

TEST(Disposal, IsNotStoppedByAnException) {
  int deaths = 0;
  auto object = make<Object>(deaths);
  object->atZero = [](Object&) { throw RangeException("out of order"); };
  testing::internal::CaptureStderr();
  object = nullptr;
  EXPECT_EQ(deaths, 1);
  EXPECT_NE(testing::internal::GetCapturedStderr().find("out of order"), std::string::npos);
}

TEST(Disposal, IgnoresTheOtherFlags) {
  int deaths = 0;
  Object* const object = make<Object>(deaths).release();
  object->hasNotificationActiveIs(true);
  object->moxMarkedForDeletionIs(true);
  object->referencesInc();
  EXPECT_EQ(object->references(), 2u);
  EXPECT_EQ(object->referencesDec(), 1u);
  EXPECT_EQ(object->referencesDec(), 0u);
  EXPECT_EQ(deaths, 1);
}

// The hook stores a reference that outlasts ~Object, and ~PtrInterface then finds a count of 1.
// The death happens in a child process.
TEST(Disposal, OfAnObjectThatIsStillReferredToIsFatal) {
  int deaths = 0;
  EXPECT_DEATH(
      {
        Ptr<Object> stale;
        auto object = make<Object>(deaths);
        object->atDestruction = [&](Object& o) { stale = Ptr<Object>(&o); };
        object = nullptr;
      },
      "references to it remain");
}

TEST(Disposal, DoesNotConcernAnObjectThatWasNeverFinished) {
  struct Unfinished : PtrInterface {
    Unfinished() {
      // The count goes from the creator's 1 to 2 and back, so no disposal starts. ~PtrInterface
      // accepts the remaining 1 because `doNotDisposeBit` is not set.
      Ptr<Unfinished> const self(this);
      throw RangeException("unfinished");
    }
  };
  EXPECT_THROW(make<Unfinished>(), RangeException);
}

class Threads : public testing::Test {
 protected:
  Threads() { VFPtrInterface::enableThreadSafePointers = true; }
  ~Threads() override { VFPtrInterface::enableThreadSafePointers = false; }
};

TEST_F(Threads, LoseNeitherCountsNorFlags) {
  int deaths = 0;
  auto object = make<Object>(deaths);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([object] {
      for (int n = 0; n < 20000; ++n) Ptr<Object> const copy(object);
    });
  }
  // Flags share the word with the count, so a plain load and store here could overwrite an
  // increment made by a copying thread.
  for (int n = 0; n < 20000; ++n) object->hasNotificationActiveIs(n % 2 == 0);
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(object->references(), 1u);
  object = nullptr;
  EXPECT_EQ(deaths, 1);
}

TEST_F(Threads, DisposeOnceOfAnObjectThatAnotherThreadTakesUpAndDrops) {
  for (int n = 0; n < 300; ++n) {
    int deaths = 0;
    std::thread other;
    auto object = make<Object>(deaths);
    object->atZero = [&](Object& o) {
      // The hook runs again if the thread drops its reference before the disposing loop clears its
      // flag. Assigning to a joinable thread would terminate the process.
      if (!other.joinable()) other = std::thread([taken = Ptr<Object>(&o)] {});
    };
    object = nullptr;
    // Either thread may run the destructor, so `deaths` is settled only after the join.
    other.join();
    ASSERT_EQ(deaths, 1);
  }
}

}  // namespace
}  // namespace Mox
