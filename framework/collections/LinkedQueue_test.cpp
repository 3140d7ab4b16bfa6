/*
 * Checks the queue against plain lists of numbers, above all that a walk goes on correctly while
 * the queue changes under it. `append` fills a queue with consecutive numbers, and `numbers` reads
 * them back through an iterator and checks the count and the tail. The last test keeps a vector in
 * step with the queue and predicts from it where the iterator must stand next.
 */
#include "framework/collections/LinkedQueue.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <vector>

namespace Mox {
namespace {

using testing::ElementsAre;

struct Number : PtrInterface {
  explicit Number(int n) : number(n) {}
  int const number;
};
using Queue = LinkedQueue<Number>;

void append(Queue& queue, int from, int to) {
  for (int n = from; n <= to; ++n) queue.memberQEnq(make<Number>(n));
}

std::vector<int> numbers(Queue const& queue) {
  std::vector<int> found;
  for (Queue::IteratorConst it(queue); it.entry; ++it) found.push_back(it.ptr()->number);
  EXPECT_EQ(queue.count, found.size());
  EXPECT_EQ(queue.tail == nullptr, found.empty());
  return found;
}

TEST(LinkedQueue, SharesItsElementsWithCopies) {
  Queue queue;
  append(queue, 1, 3);
  Queue const copy(queue);
  EXPECT_THAT(numbers(copy), ElementsAre(1, 2, 3));
  EXPECT_EQ(copy.version, 0u);
  EXPECT_EQ(copy.head->value, queue.head->value);
  // One reference comes from each queue's node: the nodes are copied, the number is shared.
  EXPECT_EQ(copy.head->value->references(), 2u);

  Queue other;
  append(other, 4, 8);
  uint32_t const version = other.version;
  other = queue;
  EXPECT_THAT(numbers(other), ElementsAre(1, 2, 3));
  // Clearing and three insertions would add 4, so the assignment has to set the version itself.
  EXPECT_EQ(other.version, version + 1);
  auto const& self = other;
  other = self;
  EXPECT_THAT(numbers(other), ElementsAre(1, 2, 3));
  EXPECT_EQ(other.version, version + 1);
}

TEST(LinkedQueue, ReleasesALongQueueWithoutRecursion) {
  Queue queue;
  append(queue, 1, 200000);
  Queue::IteratorConst it(queue);
  queue.deleteAll();
  EXPECT_THAT(numbers(queue), ElementsAre());
  EXPECT_EQ(it.ptr()->number, 1);
  it.advance();
  EXPECT_EQ(it.entry, nullptr);
}

TEST(LinkedQueue, SaysWhenAnElementToRemoveIsNotThere) {
  struct Asking : Queue {
    void onDeleteMemberNotFound(Number const* number) override { missing = number->number; }
    int missing = 0;
  };
  Asking queue;
  append(queue, 1, 1);
  uint32_t const version = queue.version;
  // The temporary lives until the end of this statement, so the override can still read its
  // number.
  queue.memberQDel(make<Number>(7).ptr());
  EXPECT_EQ(queue.missing, 7);
  EXPECT_EQ(queue.version, version);
}

TEST(LinkedQueueIterator, MayStandOnNothing) {
  Queue const queue;
  for (Queue::IteratorConst it : {Queue::IteratorConst(), Queue::IteratorConst(queue)}) {
    EXPECT_EQ(it.entry, nullptr);
    EXPECT_FALSE(it.hasBookmark());
    it.advance();
    EXPECT_EQ(it.entry, nullptr);
  }
}

TEST(LinkedQueueIterator, GoesOnBehindItsPlaceAfterAnyChange) {
  // The second queue's keys wrap on the way.
  for (uint32_t const firstQkey : {1u, 0xfffffff0u}) {
    std::mt19937 random(firstQkey);
    for (int round = 0; round < 200; ++round) {
      Queue queue(firstQkey);
      std::vector<int> expected;
      int next = 0;
      auto const add = [&] {
        append(queue, next, next);
        expected.push_back(next++);
      };
      for (int i = 0; i < 20; ++i) add();
      int last = 0;
      for (Queue::IteratorConst it(queue); it.entry; it.advance()) {
        // From 0xfffffff0, the numbers 0 to 15 take the keys up to 0xffffffff, and 16 gets the key
        // 0, which is no bookmark.
        EXPECT_EQ(it.hasBookmark(), it.entry->fwkQkey() != 0);
        ASSERT_EQ(it.ptr()->number, last);
        for (uint32_t change = random() % 4; change > 0; --change) {
          if (random() % 3 == 0 && next < 30) add();
          if (expected.empty()) continue;
          size_t const victim = random() % expected.size();
          for (Queue::IteratorConst v(queue); v.entry; v.advance()) {
            // `v` holds the node, so the value outlives its removal. The version has changed, so
            // `v` then goes on by key.
            if (v.ptr()->number == expected[victim]) queue.memberQDel(v.ptr());
          }
          expected.erase(expected.begin() + static_cast<ptrdiff_t>(victim));
        }
        // `expected` stays sorted, as numbers are added in rising order. If 4 was current and 5
        // has gone, this finds 6; -1 means that the walk must end.
        auto const following = std::ranges::upper_bound(expected, last);
        last = following == expected.end() ? -1 : *following;
      }
      ASSERT_EQ(last, -1);
      ASSERT_EQ(numbers(queue), expected);
    }
  }
}

}  // namespace
}  // namespace Mox
