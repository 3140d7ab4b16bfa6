// Frames and report editing: a host hands the IGMPv3 reports of a port on to a router, without the
// groups that it filters. It edits only such reports, and only after it has verified both
// checksums: the editor writes new ones, and would turn a damaged report into a valid one.

#include <iostream>

#include "PortVlanPam.h"
#include "src-includes/IgmpSnooping/IgmpSnoopingTypes.h"

using namespace Bridging::IgmpSnooping;

namespace {

/** An untagged frame up to the options of its IPv4 header. */
struct FrameStart {
  uint8_t ethernetAddresses[12];
  Kivu::NetU16 etherType;
  uint8_t versionAndLength;
  uint8_t typeOfService;
  Kivu::NetU16 totalLength;
  Kivu::NetU16 identification;
  Kivu::NetU16 fragment;
  uint8_t timeToLive;
  uint8_t protocol;
  Kivu::NetU16 checksum;
  Kivu::NetU32 source;
  Kivu::NetU32 destination;
};

constexpr uint16_t ethernetBytes = 14;
constexpr uint16_t ipv4 = 0x0800;
constexpr uint16_t fragmentBits = 0x3fff;
constexpr uint8_t igmp = 2;
constexpr uint8_t udp = 17;
constexpr uint8_t v3Report = 0x22;

Kivu::NetU16 checksumOf(char const* bytes, size_t count) {
  return Kivu::ipChecksumCalc(bytes, static_cast<uint16_t>(count), 0);
}

/** The IP header of a whole and undamaged IGMPv3 report. Null for any other frame. */
Mox::Ptr<Kivu::IpHdr> headerOfReport(Kivu::Pkt& frame) {
  if (frame.dataBytes() < sizeof(FrameStart)) return nullptr;
  auto const& start = *reinterpret_cast<FrameStart const*>(frame.data());
  if (start.etherType != ipv4 || start.versionAndLength >> 4 != 4) return nullptr;
  if (start.protocol != igmp || start.fragment.value() & fragmentBits) return nullptr;

  auto const header = Mox::make<Kivu::IpHdr>(frame.data() + ethernetBytes);
  if (header->payloadLen() == 0) return nullptr;
  if (header->totalLen().value() > frame.dataBytes() - ethernetBytes) return nullptr;
  char const* const message = header->bytes() + header->headerLen();
  // Bytes that include their own checksum have the checksum 0.
  bool const isIntact = checksumOf(header->bytes(), header->headerLen()) == 0 &&
                        checksumOf(message, header->payloadLen()) == 0;
  return isIntact && message[0] == v3Report ? header : nullptr;
}

class ReportForwarder : public Kivu::PortVlanPamManager {
 public:
  explicit ReportForwarder(Kivu::IntfId router)
      : PortVlanPamManager("forwarder"), router_(std::move(router)) {}

  void doRxPkt(Bridging::VlanId vlan, Kivu::IntfId, Mox::Ptr<Kivu::Pkt> const& frame) override {
    auto const header = headerOfReport(*frame);
    if (!header) return;
    frame->offsetFrontIs(static_cast<uint16_t>(ethernetBytes + header->headerLen()));
    if (doIgmpV3MembershipReportFilterEdit(frame, filtered, header)) doTxPkt(vlan, router_, frame);
  }
  bool tagOnEgress(Bridging::VlanId, Kivu::IntfId intf) const override { return intf == router_; }

  Mox::Ptr<Ombu::Igmp::GroupList> const filtered = Mox::make<Ombu::Igmp::GroupList>();

 private:
  Kivu::IntfId const router_;
};

std::string bytesOf(auto const& value) {
  return {reinterpret_cast<char const*>(&value), sizeof value};
}

/** A frame that carries a report which asks for the groups. */
std::string reportOn(std::initializer_list<Kivu::IpAddr> groups, uint8_t protocol = igmp) {
  std::string report = {v3Report, 0, 0, 0, 0, 0, 0, static_cast<char>(groups.size())};
  for (auto const group : groups) {
    report += std::string{4, 0, 0, 0} + bytesOf(Kivu::NetU32(group.number()));
  }
  report.replace(2, 2, bytesOf(checksumOf(report.data(), report.size())));

  FrameStart start{};
  start.etherType = ipv4;
  start.versionAndLength = 0x45;
  start.totalLength = static_cast<uint16_t>(Kivu::IpHdr::minHeaderLen + report.size());
  start.protocol = protocol;
  start.checksum = Kivu::IpHdr(&start.versionAndLength).computedChecksum();
  return bytesOf(start) + report;
}

std::string damagedAt(size_t place, std::string frame) {
  frame[place] ^= 1;
  return frame;
}

}  // namespace

int main() {
  Kivu::IntfId const port("Ethernet1"), router("Ethernet2");
  auto const forwarder = Mox::make<ReportForwarder>(router);
  auto const portPam = Mox::make<Kivu::MemoryPam>();
  auto const routerPam = Mox::make<Kivu::MemoryPam>();
  forwarder->multiplexerIs(port, forwarder.ptr())->innerPamIs(portPam);
  forwarder->multiplexerIs(router, forwarder.ptr())->innerPamIs(routerPam);

  // Frames without a tag are in the native VLAN of their port.
  auto const bridging = Mox::make<Bridging::Config>("bridging");
  auto const defaultVlans = DefaultVlanSm::DefaultVlanSmIs(bridging, forwarder.ptr());
  bridging->switchIntfConfigIs(port)->nativeVlanIs(30);

  Kivu::IpAddr const news("224.1.1.1"), films("224.1.1.2");
  forwarder->filtered->groupIs(films, true);
  std::pair<char const*, std::string> const frames[] = {
      {"news and films", reportOn({news, films})},
      {"films alone", reportOn({films})},
      {"a UDP datagram", reportOn({news}, udp)},
      {"a damaged IP header", damagedAt(sizeof(FrameStart) - 1, reportOn({news}))},
      {"a damaged report", damagedAt(sizeof(FrameStart) + 1, reportOn({news}))},
  };
  for (auto const& [what, bytes] : frames) {
    portPam->receive(Mox::make<Kivu::Pkt>(bytes.data(), bytes.size()));
    std::cout << what << ", " << bytes.size() << " bytes: ";
    if (auto const sent = routerPam->takeSent()) {
      std::cout << sent->dataBytes() << " bytes go to the router, tagged with VLAN "
                << vlanIdFromEthPkt(sent) << '\n';
    } else {
      std::cout << "dropped\n";
    }
  }
}
