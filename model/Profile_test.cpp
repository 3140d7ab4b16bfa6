/*
 * Checks how adding and removing address ranges changes what a profile stores and what its
 * listeners hear. The fixture pairs a fresh profile with a recorder that turns each notice into a
 * short text by asking the profile for the range's current state. Tests put ranges in place,
 * change them and compare texts, write counts or stored keys. One test checks random changes
 * against a bitset; the last two alter the argument or drop the profile in the middle of a call.
 */
#include <gmock/gmock.h>

#include <bitset>
#include <random>

#include "IgmpProfile.h"
#include "model/testing/Recorder.h"

namespace IgmpProfile {
namespace {

using Mox::make;
using testing::ElementsAre;

constexpr uint32_t base = 0xe0010100;

/** From the last bytes of addresses in 224.1.1.0. */
Range range(uint32_t low, uint32_t high) {
  return {Kivu::IpAddr(base + low), Kivu::IpAddr(base + high)};
}

std::string text(Range const& range) {
  return std::to_string(range.lowAddr().number() - base) + "-" +
         std::to_string(range.highAddr().number() - base);
}

/** What its listeners are told of a profile: "+1-9" for a range that is there, else "-1-9". */
class RangeRecorder : public Profile::Notifiee {
 public:
  explicit RangeRecorder(Mox::Ptr<Profile> const& profile) : profile_(profile.ptr()) {
    notifierIs(profile);
    isRegisteredNotifieeIs(true);
  }
  // The notice carries just the range, so the sign comes from a lookup made while the handler
  // runs.
  void onRanges(Range const& range) override {
    heard_.push_back((profile_->ranges(range) ? "+" : "-") + text(range));
  }
  // Hands over the list and leaves it empty, so a check covers what came since the last call.
  Heard heard() { return std::exchange(heard_, {}); }

 private:
  Profile const* const profile_;
  Heard heard_;
};

class Ranges : public testing::Test {
 protected:
  Heard stored() const {
    Heard all;
    for (Profile::RangesMap::IteratorConst it(profile->rangesMap()); it.entry; it.advance()) {
      all.push_back(text(it.entry->key));
    }
    return all;
  }

  Mox::Ptr<Profile> profile = profileFactory("news");
  // Must stay behind profile: members are initialized in this order, and the recorder registers
  // with the profile.
  Mox::Ptr<RangeRecorder> recorder = make<RangeRecorder>(profile);
};

// Removals are heard ahead of additions. Adding 2-10 to 1-3, 5-7 and 9-12 touches all three: they
// go, and one range from the lowest start, 1, to the highest end, 12, comes. Adding 3-5 to 1-9
// still takes 1-9 out and puts it back.
TEST_F(Ranges, AreMergedAndCut) {
  using Pairs = std::vector<std::pair<uint32_t, uint32_t>>;
  auto const add = &Profile::addRange;
  auto const remove = &Profile::removeRange;
  struct {
    Pairs before;
    void (Profile::*change)(Range const&);
    std::pair<uint32_t, uint32_t> range;
    Heard heard;
  } const cases[] = {
      {{}, add, {1, 9}, {"+1-9"}},
      {{{1, 3}, {5, 7}, {9, 12}}, add, {2, 10}, {"-1-3", "-5-7", "-9-12", "+1-12"}},
      {{{1, 3}, {9, 12}}, add, {5, 7}, {"+5-7"}},
      {{{1, 9}}, add, {3, 5}, {"-1-9", "+1-9"}},
      // Ranges that share an address become one, neighbours do not.
      {{{1, 5}}, add, {5, 9}, {"-1-5", "+1-9"}},
      {{{5, 9}}, add, {1, 5}, {"-5-9", "+1-9"}},
      {{{1, 5}}, add, {6, 9}, {"+6-9"}},
      {{{5, 9}}, add, {1, 4}, {"+1-4"}},

      {{{1, 9}}, remove, {3, 5}, {"-1-9", "+1-2", "+6-9"}},
      {{{1, 9}}, remove, {1, 5}, {"-1-9", "+6-9"}},
      {{{1, 9}}, remove, {5, 9}, {"-1-9", "+1-4"}},
      {{{1, 3}, {5, 7}, {9, 12}}, remove, {2, 10}, {"-1-3", "-5-7", "-9-12", "+1-1", "+11-12"}},
      {{{1, 3}}, remove, {5, 7}, {}},
      {{{5, 7}}, remove, {1, 3}, {}},

      // Ranges that were stored directly may overlap. No other address gets lost.
      {{{5, 6}, {1, 9}}, add, {5, 6}, {"-5-6", "-1-9", "+1-9"}},
      {{{5, 6}, {1, 9}}, remove, {5, 6}, {"-5-6", "-1-9", "+1-4", "+7-9"}},
      {{{3, 4}, {1, 9}}, remove, {5, 6}, {"-1-9", "-3-4", "+1-4", "+7-9"}},
      {{{1, 4}, {3, 9}}, remove, {5, 6}, {"-3-9", "+7-9"}},

      // A range that ends before it begins has no addresses.
      {{{1, 9}}, add, {5, 3}, {}},
      {{{1, 9}}, remove, {5, 3}, {}},
  };
  for (auto const& c : cases) {
    profile->rangesDelAll();
    // Stores the ranges as given, without merging, which makes the overlapping rows possible.
    for (auto const& [low, high] : c.before) profile->rangesIs(range(low, high), true);
    // The setup notifies too, so its texts are thrown away.
    recorder->heard();
    uint32_t const writes = profile->writeCounter();
    (profile.ptr()->*c.change)(range(c.range.first, c.range.second));
    EXPECT_EQ(recorder->heard(), c.heard);
    EXPECT_EQ(profile->writeCounter() - writes, c.heard.size());
  }
}

// At both ends of the address space, where the next address would be the first one again.
TEST_F(Ranges, CoverWhatWasAddedAndNotRemoved) {
  constexpr uint32_t size = 64;
  // Values below 32 stand for themselves, the rest for the top of the space: 32 becomes 4294967264
  // and 63 becomes 4294967295. The order of n is kept, so a range from 10 to 40 spans the middle
  // and still matches bits 10 to 40.
  auto const address = [](uint32_t n) { return Kivu::IpAddr(n < size / 2 ? n : n - size); };
  std::bitset<size> expected;
  // The fixed seed repeats the same steps in every run.
  std::mt19937 random(1);
  for (int step = 0; step < 5000; ++step) {
    uint32_t low = random() % size;
    uint32_t high = random() % size;
    if (low > high) std::swap(low, high);
    bool const adds = random() % 2;
    Range const changed(address(low), address(high));
    adds ? profile->addRange(changed) : profile->removeRange(changed);
    for (uint32_t n = low; n <= high; ++n) expected[n] = adds;

    std::bitset<size> covered;
    for (Profile::RangesMap::IteratorConst it(profile->rangesMap()); it.entry; it.advance()) {
      ASSERT_TRUE(it.entry->value);
      for (uint32_t n = 0; n < size; ++n) {
        if (address(n) < it.entry->key.lowAddr() || address(n) > it.entry->key.highAddr()) continue;
        ASSERT_FALSE(covered[n]) << "two ranges share an address";
        covered[n] = true;
      }
    }
    ASSERT_EQ(covered, expected) << "step " << step;
  }
}

// The high address alone tells two ranges apart.
TEST_F(Ranges, AreFoundByTheirEnd) {
  profile->rangesIs(range(1, 9), true);
  recorder->heard();
  EXPECT_TRUE(profile->ranges(range(7, 9)));
  profile->rangesIs(range(3, 9), true);
  EXPECT_THAT(recorder->heard(), ElementsAre());
  // Switches off the entry 1-9, which has the same end. The notice names the range passed in,
  // while the stored key stays.
  profile->rangesIs(range(3, 9), false);
  EXPECT_THAT(recorder->heard(), ElementsAre("-3-9"));
  EXPECT_THAT(stored(), ElementsAre("1-9"));

  profile->removeRange(range(2, 8));
  EXPECT_TRUE(profile->ranges(range(1, 1)) && profile->ranges(range(9, 9)))
      << "what is left of a range is on";
  EXPECT_TRUE(profile->rangesDel(range(8, 9)));
  EXPECT_FALSE(profile->rangesDel(range(8, 9)));
  EXPECT_THAT(stored(), ElementsAre("1-1"));
  EXPECT_NE(range(1, 9).hash(), range(2, 9).hash());
}

TEST_F(Ranges, AreCutByARangeThatDoesNotLast) {
  struct Meddler : Profile::Notifiee {
    void onRanges(Range const&) override { argument = range(0, 255); }
    Range argument = range(3, 5);
  };
  profile->addRange(range(1, 9));
  auto const meddler = make<Meddler>();
  meddler->notifierIs(profile);
  meddler->isRegisteredNotifieeIs(true);
  // The argument refers to the meddler's field, which becomes 0-255 at the first notice. Bounds
  // read after that would remove everything.
  profile->removeRange(meddler->argument);
  EXPECT_THAT(stored(), ElementsAre("1-2", "6-9"));
  // Here the argument lives in the very entry that the call removes.
  profile->removeRange(profile->rangesMap()[range(6, 9)]->key);
  EXPECT_THAT(stored(), ElementsAre("1-2"));
}

// The last holder of a profile may let go of it when it hears of the first change.
TEST_F(Ranges, AreMergedAndCutToTheEnd) {
  struct {
    void (Profile::*change)(Range const&);
    // With 0-2, 4-6 and 8-10 in place, adding 1-9 removes three ranges and stores 0-10: four
    // steps. Removing 1-9 removes three and stores 0-0 and 10-10: five.
    size_t steps;
  } const cases[] = {{&Profile::addRange, 4}, {&Profile::removeRange, 5}};
  for (auto const& c : cases) {
    auto dropped = profileFactory("news");
    for (uint32_t n : {0, 4, 8}) dropped->addRange(range(n, n + 2));
    Heard const heard =
        heardByLastHolder(std::move(dropped), [&](Profile& p) { (p.*c.change)(range(1, 9)); });
    ASSERT_EQ(heard.size(), c.steps + 1);
    EXPECT_EQ(heard.back(), "5") << "the profile loses its last reference after the last step";
  }
}

}  // namespace
}  // namespace IgmpProfile
