// What holds for every type of the model, shown on the configuration of snooping.

#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <limits>
#include <sstream>
#include <thread>

#include "IgmpSnoopingConfig.h"
#include "model/Recorder.h"

namespace Bridging::IgmpSnooping {
namespace {

using Mox::make;
using Mox::Ptr;
using testing::ElementsAre;
using testing::IsEmpty;

Kivu::IntfId const ethernet1("Ethernet1");
Kivu::IpAddr const group1 = Mox::strepToValue<Kivu::IpAddr>("'225.0.0.1'");

TEST(Configuration, AnnouncesChildrenThatAreComplete) {
  struct Listener : Recorder<Config> {
    using Recorder::Recorder;
    void onVlanConfig(VlanId vlan) override {
      auto const config = Mox::ptrCast<Config const>(notifier());
      auto const child = config->vlanConfig(vlan);
      if (!child) return;
      EXPECT_EQ(child->parent(), config);
      EXPECT_EQ(child->parentAttrId(), 266u);
      ++seen;
    }
    int seen = 0;
  };
  auto const config = configFactory("snooping");
  auto const listener = make<Listener>(config);

  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  EXPECT_EQ(config->vlanConfigIs(10), vlan);
  config->vlanConfigIs(VlanId::raw(0));
  config->vlanConfigIs(VlanId::raw(4095));
  EXPECT_EQ(config->vlanConfigDel(10), vlan);
  EXPECT_EQ(vlan->parent(), nullptr);
  EXPECT_EQ(config->vlanConfigDel(10), nullptr);
  EXPECT_NE(config->vlanConfigIs(10), vlan);

  EXPECT_EQ(config->writeCounter(), 6u);
  EXPECT_EQ(listener->seen, 4);
  EXPECT_THAT(listener->heard(), ElementsAre("vlanConfig[10]", "vlanConfig[0]", "vlanConfig[4095]",
                                             "vlanConfig[10]", "vlanConfig[10]"));
}

TEST(Configuration, CountsAndAnnouncesOnlyWhatChanges) {
  struct {
    char const* what;
    std::function<void(Config&)> act;
    uint32_t writes;
    uint32_t accesses;
    Heard heard;
  } const steps[] = {
      {"same value", [](auto& c) { c.robustnessIs(2); }, 0, 0, {}},
      {"new value", [](auto& c) { c.robustnessIs(0); }, 1, 0, {"robustness"}},
      {"negative zero", [](auto& c) { c.restartQueryIntervalIs(-0.0); }, 0, 0, {}},
      {"no number", [](auto& c) { c.restartQueryIntervalIs(NAN); }, 1, 0, {"restartQueryInterval"}},
      {"again", [](auto& c) { c.restartQueryIntervalIs(NAN); }, 1, 0, {"restartQueryInterval"}},
      {"getter", [](auto& c) { c.robustness(); }, 0, 1, {}},
      {"constant", [](auto& c) { c.robustnessDefault(); }, 0, 1, {}},

      {"missing value", [](auto& c) { EXPECT_FALSE(c.switchPort(ethernet1)); }, 0, 1, {}},
      {"false is a value",
       [](auto& c) { c.switchPortIs(ethernet1, false); },
       1,
       0,
       {"switchPort['Ethernet1']"}},
      {"same entry", [](auto& c) { c.switchPortIs(ethernet1, false); }, 0, 0, {}},
      {"delete it",
       [](auto& c) { EXPECT_FALSE(c.switchPortDel(ethernet1)); },
       1,
       0,
       {"switchPort['Ethernet1']"}},
      {"delete nothing", [](auto& c) { EXPECT_FALSE(c.switchPortDel(ethernet1)); }, 0, 0, {}},
      {"time",
       [](auto& c) { c.intfRestartQueryTimeIs(7, 2000); },
       1,
       0,
       {"intfRestartQueryTime[7]"}},
      {"no default", [](auto& c) { EXPECT_EQ(c.intfRestartQueryTime(8), 0u); }, 0, 1, {}},
      {"old value",
       [](auto& c) { EXPECT_EQ(c.intfRestartQueryTimeDel(7), 2000u); },
       1,
       0,
       {"intfRestartQueryTime[7]"}},

      {"missing child", [](auto& c) { EXPECT_FALSE(c.vlanConfig(10)); }, 0, 1, {}},
      {"child", [](auto& c) { c.globalQuerierConfigIs(); }, 1, 0, {"globalQuerierConfig"}},
      {"same child", [](auto& c) { c.globalQuerierConfigIs(); }, 1, 0, {}},
      {"delete child",
       [](auto& c) { EXPECT_TRUE(c.globalQuerierConfigDel()); },
       1,
       0,
       {"globalQuerierConfig"}},
      {"delete no child", [](auto& c) { EXPECT_FALSE(c.globalQuerierConfigDel()); }, 0, 0, {}},
      {"delete all of nothing", [](auto& c) { c.vlanConfigDelAll(); }, 0, 0, {}},
      {"last reference", [](auto& c) { c.zeroReferencesIs(false); }, 0, 0, {"5"}},
  };
  auto const config = configFactory("snooping");
  auto const listener = make<Recorder<Config>>(config);
  for (auto const& step : steps) {
    SCOPED_TRACE(step.what);
    uint32_t const writes = config->writeCounter();
    uint32_t const accesses = config->accessCounter();
    step.act(*config);
    EXPECT_EQ(config->writeCounter() - writes, step.writes);
    EXPECT_EQ(config->accessCounter() - accesses, step.accesses);
    EXPECT_EQ(listener->heard(), step.heard);
  }
}

TEST(Configuration, KeepsTheSignOfItsZero) {
  auto const config = configFactory("snooping");
  config->restartQueryIntervalIs(-0.0);
  EXPECT_FALSE(std::signbit(config->restartQueryInterval()));
}

// Whoever comes later hears of both changes, and finds the last value each time.
TEST(Configuration, MayBeWrittenByAHandler) {
  struct Listener : Recorder<Config> {
    Listener(Ptr<Config> const& c, Heard& h, char const* l) : Recorder(c), heard(h), label(l) {}
    void onRobustness() override {
      auto const config = Mox::ptrCast<Config>(
          Ptr<Mox::PtrInterface>(const_cast<Mox::PtrInterface*>(notifier().ptr())));
      heard.push_back(label + std::to_string(config->robustness()));
      if (label == "a" && config->robustness() == 3) config->robustnessIs(5);
    }
    Heard& heard;
    std::string const label;
  };
  auto const config = configFactory("snooping");
  Heard heard;
  auto const a = make<Listener>(config, heard, "a");
  auto const b = make<Listener>(config, heard, "b");
  config->robustnessIs(3);
  EXPECT_THAT(heard, ElementsAre("a3", "a5", "b5", "b5"));
  EXPECT_EQ(config->writeCounter(), 2u);
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
