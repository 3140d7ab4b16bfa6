/*
 * Checks how a setting turns into level bits, that words are evaluated only for levels that are
 * on, and that contained exceptions are traced and stopped. The fixture installs a sink that makes
 * one string of each record, which the tests compare. Its destructor restores the default sink,
 * also after a test has set its own.
 */
#include "framework/base/Trace.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

namespace Mox {
namespace {

TEST(TraceLevels, AreReadFromTheSetting) {
  // 0x100 is the fallback, so it marks settings that give A no slash. A range is cut off at level
  // 31, but 32 alone yields 0.
  struct {
    char const* setting;
    uint32_t levels;
  } const cases[] = {
      {"", 0x100},          {"B/3", 0x100},  {"A/3", 8},         {"A/0-8", 0x1ff},
      {"B/1,A/2,C/3", 4},   {"AA/1,A/0", 1}, {"A/31", 1u << 31}, {"A/0-99", 0xffffffff},
      {"A/32", 0},          {"A/", 0},       {"A/x", 0},         {"A/3-", 0},
      {"A/-3", 0},          {"A/5-2", 0},    {"A", 0x100},       {",,A/1,", 2},
      {"A/99999999999", 0},
  };
  for (auto const& c : cases) EXPECT_EQ(traceLevels(c.setting, "A", 0x100), c.levels) << c.setting;
}

class TraceTest : public testing::Test {
 protected:
  TraceTest() {
    texts.clear();
    traceSinkIs([](TraceRecord const& record) {
      texts.push_back(std::string(record.handle) + "/" + std::to_string(record.level) + " " +
                      record.function + ": " + std::string(record.text));
    });
  }
  ~TraceTest() override { traceSinkIs(nullptr); }

  // Static, because the sink is a plain function pointer and its lambda can capture nothing.
  static inline std::vector<std::string> texts;
};

TEST_F(TraceTest, PutsIntoWordsOnlyWhatIsSwitchedOn) {
  int calls = 0;
  auto const vlan = [&] { return ++calls; };
  setenv("MOX_TRACE", "Packet/2-3", 1);
  TraceHandle const packet("Packet", false);
  unsetenv("MOX_TRACE");
  TraceHandle const other("Other", true);
  MOX_TRACE(packet, 1, "vlan " << vlan());
  MOX_TRACE(packet, 2, "vlan " << vlan());
  MOX_TRACE(other, 1, "vlan " << vlan());
  MOX_TRACE(other, 0, "vlan " << vlan());
  // The numbers 1 and 2 show that the two statements whose level is off never called `vlan`.
  EXPECT_EQ(texts,
            (std::vector<std::string>{"Packet/2 TestBody: vlan 1", "Other/0 TestBody: vlan 2"}));
}

TEST_F(TraceTest, TellsOfContainedExceptions) {
  contained("here", [] { throw std::runtime_error("no memory"); });
  contained("there", [] { throw 7; });
  contained("nowhere", [] {});
  ASSERT_EQ(texts.size(), 2u);
  EXPECT_TRUE(texts[0].ends_with("here: no memory"));
  EXPECT_TRUE(texts[1].ends_with("there"));

  traceSinkIs([](TraceRecord const&) { throw std::bad_alloc(); });
  EXPECT_NO_THROW(contained("here", [] { throw 7; }));
}

}  // namespace
}  // namespace Mox
