// Listening to a configuration: listeners tell what they hear while snooping is configured.

#include <iostream>

#include "IgmpSnoopingConfig.h"

using namespace Bridging::IgmpSnooping;

namespace {

/** Hears of the changes of one VLAN. */
class VlanPrinter : public VlanConfig::Notifiee {
 public:
  explicit VlanPrinter(Mox::Ptr<VlanConfig> const& vlan) : vlan_(vlan.ptr()) {
    notifierIs(vlan);
    isRegisteredNotifieeIs(true);
  }

  void onMaxGroups() override { std::cout << "maxGroups is " << vlan_->maxGroups() << '\n'; }
  void onRouterIntf(Kivu::IntfId intf) override {
    std::cout << "router interface " << intf << " is " << (vlan_->routerIntf(intf) ? "on" : "off")
              << '\n';
  }

 private:
  VlanConfig const* const vlan_;
};

/** Hears of every change of the root, whatever the attribute. */
class RootPrinter : public Config::Notifiee {
 public:
  explicit RootPrinter(Mox::Ptr<Config> const& config) : config_(config.ptr()) {
    notifierIs(config);
    isRegisteredNotifieeIs(true);
  }

  void handleChange(Mox::AttributeId id, void const*) override {
    std::cout << config_->fullName() << '.' << config_->attributeString(id) << " has changed\n";
  }

 private:
  Config const* const config_;
};

}  // namespace

int main() {
  auto const config = configFactory("snooping");
  auto const rootPrinter = Mox::make<RootPrinter>(config);

  config->robustnessIs(3);
  Mox::Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  auto const vlanPrinter = Mox::make<VlanPrinter>(vlan);
  vlan->maxGroupsIs(100);
  vlan->routerIntfIs(Kivu::IntfId("Ethernet1"), true);
  vlan->routerIntfIs(Kivu::IntfId("Ethernet1"), true);  // no change, so nobody is told
  std::cout << "The VLAN is " << vlan->fullName() << '\n';
}
