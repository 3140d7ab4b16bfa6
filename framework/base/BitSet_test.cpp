/*
 * Checks a set of 29 flags at its first and last positions, and just outside them.
 */
#include "framework/base/BitSet.h"

#include <gtest/gtest.h>

namespace Mox {
namespace {

using Flags = BitSet<29, uint32_t>;

TEST(BitSet, KeepsEachFlagByItself) {
  Flags flags;
  flags.set(0);
  flags.set(28);
  flags.reset(0);
  EXPECT_FALSE(flags.has(0));
  EXPECT_TRUE(flags.has(28));
}

TEST(BitSetDeathTest, RefusesPositionsOutside) {
  for (int const position : {-1, 29}) {
    // Bit 29 would still fit the 32-bit word, so only the assert refuses it; under NDEBUG this
    // test fails.
    EXPECT_DEATH(Flags().set(position), "pos >= 0 && pos < bits");
    EXPECT_DEATH(Flags().reset(position), "pos >= 0 && pos < bits");
  }
}

}  // namespace
}  // namespace Mox
