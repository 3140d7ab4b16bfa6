#include "attrlog/Connection.h"

#include <gmock/gmock.h>

#include "IgmpSnoopingConfig.h"
#include "attrlog/Link.h"

namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::Ptr;

Ptr<Config> filledConfig() {
  auto const config = configFactory("snooping");
  config->robustnessIs(3);
  config->restartQueryIntervalIs(1.5);
  config->globalQuerierConfigIs()->ipAddrIs(IpAddr("10.0.0.1"));
  config->switchPortIs(IntfId("Ethernet1"), true);
  config->intfRestartQueryTimeIs(7, 700);
  config->intfConfigIs(IntfId("Ethernet2"))->profileNameIs("video");
  for (uint32_t const number : {1, 10, 4094}) {
    Ptr<VlanConfig> const vlan = config->vlanConfigIs(number);
    vlan->enabledIs(vlanStateDisabled);
    vlan->vlanQuerierConfigIs()->mtuConfiguredIs(number);
    vlan->routerIntfIs(IntfId("Ethernet3"), false);
    vlan->ipGroupIs(IpAddr("224.1.1.1"))->intfIs(IntfId("Ethernet4"), true);
  }
  return config;
}

TEST(Connection, SendsAFilledTreeWholeWhateverTheCapacityAndTheCuts) {
  struct Follower : End {
    using End::End;
    void onSynced(Ptr<Mox::Entity> const& root) override { states.push_back(stateOf(root)); }
    std::vector<std::string> states;
  };
  auto const config = filledConfig();
  for (size_t const capacity : {1, 2, 22, 23, 27, 60, 200, 1000, 256 * 1024}) {
    for (size_t const cut : {size_t{1}, size_t{7}, SIZE_MAX}) {
      SCOPED_TRACE(testing::Message() << "capacity " << capacity << ", cut " << cut);
      auto const follower = Mox::make<Follower>("a");
      Link const link{.b = follower};
      link.a->capacityIs(capacity);
      link.a->publish(config);
      follower->follow(configFactory("snooping"));
      link.drain(cut);
      EXPECT_THAT(follower->states, testing::ElementsAre(stateOf(config)));
      EXPECT_EQ(follower->out()->records(), 0u);
      EXPECT_EQ(follower->demuxer()->refusedRecords(), 0u);
    }
  }
}

}  // namespace
