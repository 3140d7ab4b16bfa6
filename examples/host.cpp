// A host of the library: it configures IGMP snooping and publishes a status, and listeners tell
// what they hear.

#include <iostream>

#include "IgmpProfile.h"
#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"

using namespace Bridging::IgmpSnooping;

namespace {

/** Hears of the changes of one VLAN. */
class VlanPrinter : public VlanConfig::Notifiee {
 public:
  explicit VlanPrinter(Mox::Ptr<VlanConfig> const& vlan) : vlan_(vlan.ptr()) {
    notifierIs(vlan);
    isRegisteredNotifieeIs(true);
  }

  void onMaxGroups() override { std::cout << "  maxGroups is " << vlan_->maxGroups() << '\n'; }
  void onRouterIntf(Kivu::IntfId intf) override {
    std::cout << "  router interface " << intf << " is " << (vlan_->routerIntf(intf) ? "on" : "off")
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
    std::cout << "  " << config_->fullName() << '.' << config_->attributeString(id)
              << " has changed\n";
  }

 private:
  Config const* const config_;
};

void configure() {
  auto const config = configFactory("snooping");
  auto const rootPrinter = Mox::make<RootPrinter>(config);

  std::cout << "Configuring:\n";
  config->robustnessIs(3);
  Mox::Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  auto const vlanPrinter = Mox::make<VlanPrinter>(vlan);
  vlan->maxGroupsIs(100);
  vlan->routerIntfIs(Kivu::IntfId("Ethernet1"), true);
  vlan->routerIntfIs(Kivu::IntfId("Ethernet1"), true);  // no change, so nobody is told
  std::cout << "The VLAN is " << vlan->fullName() << '\n';
}

void printTimers(char const* when, IgmpContextStatus const& context) {
  std::cout << "  " << when << ": query interval " << context.queryInterval() << ", robustness "
            << context.robustness() << ", members expire after "
            << context.groupMembershipInterval() << " seconds\n";
}

/** The timers of a VLAN follow its configuration until a querier is heard. */
void publishStatus() {
  std::cout << "\nTimers of VLAN 20:\n";
  auto const protocol = igmpProtocolConfigFactory("igmp");
  Mox::Ptr<IgmpContextConfig> const config = protocol->contextConfigIs(20);
  auto const status = igmpProtocolStatusFactory("igmp");
  Mox::Ptr<IgmpContextStatus> const context = status->contextStatusIs(config);
  printTimers("as configured first", *context);
  config->queryIntervalIs(60);
  printTimers("configured anew", *context);
  context->lastQueryQueryIntervalIs(30);
  printTimers("after a query", *context);
  // Contexts keep their owner alive until they are deleted.
  protocol->contextConfigDelAll();
}

void mergeRanges() {
  auto const range = [](char const* low, char const* high) {
    return IgmpProfile::Range(Kivu::IpAddr(low), Kivu::IpAddr(high));
  };
  auto const profile = IgmpProfile::profileFactory("news");
  profile->addRange(range("224.1.1.1", "224.1.1.9"));
  profile->addRange(range("224.1.1.5", "224.1.1.20"));
  profile->removeRange(range("224.1.1.8", "224.1.1.10"));
  std::cout << "\nRanges of the profile " << profile->name() << ":\n";
  for (IgmpProfile::Profile::RangesMap::IteratorConst it(profile->rangesMap()); it.entry;
       it.advance()) {
    std::cout << "  " << it.entry->key.lowAddr() << " to " << it.entry->key.highAddr() << '\n';
  }
}

void printRegistered(char const* typeName) {
  auto const* const type = Mox::MoxType::typeNode(typeName);
  std::cout << "\nAttributes of " << type->fullName() << ":\n";
  for (Mox::MoxType::AttributeQueue::IteratorConst it(type->attributeQ()); it.entry; it.advance()) {
    std::cout << "  " << it.ptr()->id() << ' ' << it.ptr()->name() << ": "
              << it.ptr()->valueType()->fullName() << '\n';
  }
}

}  // namespace

int main() {
  configure();
  publishStatus();
  mergeRanges();
  printRegistered("Bridging::IgmpSnooping::VlanConfig");
}
