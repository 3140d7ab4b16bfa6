// A host of the library: it configures IGMP snooping, publishes a status and runs a port, and
// listeners tell what they hear.

#include <iostream>

#include "IgmpProfile.h"
#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"
#include "PortVlanPam.h"
#include "src-includes/IgmpSnooping/IgmpSnoopingTypes.h"

using namespace Bridging::IgmpSnooping;

namespace {

/** Hears of the changes of one VLAN. */
class VlanPrinter : public VlanConfig::Notifiee {
 public:
  // The listener keeps only a bare pointer for reading values back. It owns nothing through
  // `vlan_`.
  explicit VlanPrinter(Mox::Ptr<VlanConfig> const& vlan) : vlan_(vlan.ptr()) {
    notifierIs(vlan);
    isRegisteredNotifieeIs(true);
  }

  void onMaxGroups() override { std::cout << "  maxGroups is " << vlan_->maxGroups() << '\n'; }
  // The call brings the interface but not its new value, so the state is read back from the VLAN.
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

  // The second argument is ignored, so the text names the attribute but not the element of a
  // collection that changed.
  void handleChange(Mox::AttributeId id, void const*) override {
    std::cout << "  " << config_->fullName() << '.' << config_->attributeString(id)
              << " has changed\n";
  }

 private:
  Config const* const config_;
};

// Each listener exists before the changes that it is to report. The VLAN's own listener can only
// come after `vlanConfigIs(10)`, so the making of the VLAN is left to the root's listener.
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
  // The status is made from the configuration object itself, not from a copy of its values. That
  // is why nothing is called on `context` between the first two printouts.
  Mox::Ptr<IgmpContextStatus> const context = status->contextStatusIs(config);
  printTimers("as configured first", *context);
  config->queryIntervalIs(60);
  printTimers("configured anew", *context);
  // Stands for a query that was heard with an interval of 30 seconds, against the 60 configured,
  // so the last printout shows which one the status goes by.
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
  // With both ends counted in, the first two ranges overlap and join to .1 to .20. Cutting out .8
  // to .10 then leaves two: .1 to .7 and .11 to .20.
  profile->addRange(range("224.1.1.1", "224.1.1.9"));
  profile->addRange(range("224.1.1.5", "224.1.1.20"));
  profile->removeRange(range("224.1.1.8", "224.1.1.10"));
  std::cout << "\nRanges of the profile " << profile->name() << ":\n";
  for (IgmpProfile::Profile::RangesMap::IteratorConst it(profile->rangesMap()); it.entry;
       it.advance()) {
    std::cout << "  " << it.entry->key.lowAddr() << " to " << it.entry->key.highAddr() << '\n';
  }
}

// Two addresses of 6 bytes and a type of 2, without a VLAN tag.
constexpr uint16_t ethernetBytes = 14;

/** An IGMPv3 report that asks for the groups, as a port receives it. */
Mox::Ptr<Kivu::Pkt> reportOn(std::initializer_list<Kivu::IpAddr> groups) {
  // The Ethernet header stays zero, its type included, because `doRxPkt` reads nothing from it.
  std::string frame(ethernetBytes, '\0');
  // 0x45 is version 4 with a header of 5 words, so 20 bytes and no options. The total length is
  // filled in at the end, when the size is known.
  frame += '\x45' + std::string(Kivu::IpHdr::minHeaderLen - 1, '\0');
  // The type is followed by six zero bytes: a reserved byte, the checksum, two more reserved bytes
  // and the high byte of the group count. Only the low byte is written, so the count holds for up
  // to 255 groups.
  frame += '\x22' + std::string(6, '\0') + static_cast<char>(groups.size());
  for (Kivu::IpAddr const group : groups) {
    Kivu::NetU32 const address(group.number());
    // Record type 4 changes to exclude mode. With no auxiliary data and no sources it excludes
    // nobody, which is how a host joins a group. Each record takes 8 bytes, so a report on two
    // groups is a frame of 14 + 20 + 8 + 16 = 58 bytes.
    frame += '\4' + std::string(3, '\0');
    frame.append(reinterpret_cast<char const*>(&address), sizeof address);
  }
  auto const pkt = Mox::make<Kivu::Pkt>(frame.data(), frame.size());
  // The header object works on the packet's own bytes, so the length lands in the frame. For 58
  // bytes it is 44.
  Kivu::IpHdr(pkt->data() + ethernetBytes)
      .totalLenIs(static_cast<uint16_t>(frame.size() - ethernetBytes));
  return pkt;
}

/** Hands reports on to the router, without the groups that it filters. */
class ReportForwarder : public Kivu::PortVlanPamManager {
 public:
  explicit ReportForwarder(Kivu::IntfId router)
      : PortVlanPamManager("forwarder"), router_(std::move(router)) {}

  void doRxPkt(Bridging::VlanId vlan, Kivu::IntfId intf,
               Mox::Ptr<Kivu::Pkt> const& frame) override {
    std::cout << "  " << frame->dataBytes() << " bytes from " << intf << " in VLAN " << vlan
              << '\n';
    // The fixed part of the IP header must be there before it is read, so a frame under 34 bytes
    // is dropped.
    if (frame->dataBytes() < ethernetBytes + Kivu::IpHdr::minHeaderLen) return;
    auto const header = Mox::make<Kivu::IpHdr>(frame->data() + ethernetBytes);
    // Moves the front to the IGMP message, at 34 when the header has no options. The editor gets
    // the IP header separately.
    frame->offsetFrontIs(static_cast<uint16_t>(ethernetBytes + header->headerLen()));
    // When the editor returns false, nothing is sent.
    if (doIgmpV3MembershipReportFilterEdit(frame, filtered, header)) doTxPkt(vlan, router_, frame);
  }
  bool tagOnEgress(Bridging::VlanId, Kivu::IntfId intf) const override { return intf == router_; }

  // Public, so that the owner can change the filter after construction. The pointer is fixed, the
  // list is not.
  Mox::Ptr<Ombu::Igmp::GroupList> const filtered = Mox::make<Ombu::Igmp::GroupList>();

 private:
  Kivu::IntfId const router_;
};

/** Frames without a tag are in the native VLAN of their port. */
void forwardReports() {
  std::cout << "\nReports:\n";
  Kivu::IntfId const port("Ethernet1"), router("Ethernet2");
  auto const forwarder = Mox::make<ReportForwarder>(router);
  // These take the place of real ports: `receive` puts a frame in, and `takeSent` takes out what
  // was sent.
  auto const portPam = Mox::make<Kivu::MemoryPam>();
  auto const routerPam = Mox::make<Kivu::MemoryPam>();
  forwarder->multiplexerIs(port, forwarder.ptr())->innerPamIs(portPam);
  forwarder->multiplexerIs(router, forwarder.ptr())->innerPamIs(routerPam);
  auto const bridging = Mox::make<Bridging::Config>("bridging");
  // Ties the bridging configuration to the forwarder. It is not named again, but is held until the
  // function ends, while the native VLAN is set and frames pass.
  auto const defaultVlans = DefaultVlanSm::DefaultVlanSmIs(bridging, forwarder.ptr());
  bridging->switchIntfConfigIs(port)->nativeVlanIs(30);

  Kivu::IpAddr const news("224.1.1.1"), films("224.1.1.2");
  // The first report still has `news` to ask for, while the second names nothing but the filtered
  // group.
  forwarder->filtered->groupIs(films, true);
  portPam->receive(reportOn({news, films}));
  portPam->receive(reportOn({films}));
  // A null result means that no sent frame is left, and ends the loop.
  while (auto const sent = routerPam->takeSent()) {
    std::cout << "  " << sent->dataBytes() << " bytes to the router, tagged with VLAN "
              << vlanIdFromEthPkt(sent) << '\n';
  }
}

void printRegistered(char const* typeName) {
  // The name must belong to a registered type, as the result is used at once.
  auto const* const type = Mox::MoxType::typeNode(typeName);
  std::cout << "\nAttributes of " << type->fullName() << ":\n";
  for (Mox::MoxType::AttributeQueue::IteratorConst it(type->attributeQ()); it.entry; it.advance()) {
    std::cout << "  " << it.ptr()->id() << ' ' << it.ptr()->name() << ": "
              << it.ptr()->valueType()->fullName() << '\n';
  }
}

}  // namespace

// The steps pass nothing to each other. Their order is that of the output.
int main() {
  configure();
  publishStatus();
  mergeRanges();
  forwardReports();
  printRegistered("Bridging::IgmpSnooping::VlanConfig");
}
