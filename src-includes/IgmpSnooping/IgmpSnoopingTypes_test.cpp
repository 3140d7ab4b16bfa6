#include "src-includes/IgmpSnooping/IgmpSnoopingTypes.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Bridging::IgmpSnooping {
namespace {

std::string number(uint32_t value, int bytes) {
  std::string text;
  while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
  return text;
}

/** A record with as many sources and words of auxiliary data. */
std::string record(char const* group, uint32_t sources = 0, uint32_t auxiliary = 0) {
  return number(4, 1) + number(auxiliary, 1) + number(sources, 2) +
         number(Kivu::IpAddr(group).number(), 4) + std::string(4 * sources, 's') +
         std::string(4 * auxiliary, 'a');
}

std::string report(std::vector<std::string> const& records) {
  std::string text = number(0x22000000, 4) + number(records.size(), 4);
  for (auto const& r : records) text += r;
  return text;
}

/** What the receiver checks: with their checksum, the bytes add up to all ones. */
bool verifies(std::string_view bytes) {
  uint32_t sum = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    uint32_t const byte = static_cast<uint8_t>(bytes[i]);
    sum += i % 2 ? byte : byte * 256;
  }
  return sum != 0 && sum % 0xffff == 0;
}

constexpr uint32_t ethernetBytes = 14;
constexpr uint32_t ipBytes = 24;
constexpr uint32_t reportOffset = ethernetBytes + ipBytes;

class ReportFilter : public testing::Test {
 protected:
  ReportFilter() { filtered->groupIs(Kivu::IpAddr("224.1.1.2"), true); }

  /** Whether the frame may be sent. `claimed` is what the IP header says of the report's length. */
  bool edit(std::string const& message, uint32_t claimed, uint32_t trailing = 0) {
    std::string const header = number(0x46c00000 + ipBytes + claimed, 4) + number(0, 4) +
                               number(0x01020000, 4) + number(0x0a000001, 4) +
                               number(0xe0000016, 4) + number(0x94040000, 4);
    std::string const frame = std::string(ethernetBytes, 'e') + header + message;
    pkt = Mox::make<Kivu::Pkt>(frame.data(), frame.size());
    pkt->offsetFrontIs(reportOffset);
    pkt->trailingBytesIs(static_cast<uint16_t>(trailing));
    return doIgmpV3MembershipReportFilterEdit(pkt, filtered,
                                              Mox::make<Kivu::IpHdr>(pkt->data() + ethernetBytes));
  }
  bool edit(std::string const& message) { return edit(message, message.size()); }

  std::string_view frame() const { return {pkt->data(), pkt->dataBytes()}; }
  /** What follows the IP header. The checksum is left out. */
  std::string message() const {
    std::string text(frame().substr(reportOffset));
    if (text.size() >= 4) text.replace(2, 2, 2, '\0');
    return text;
  }
  /** That a receiver takes the frame, and finds a report of so many bytes in it. */
  void expectValid(uint32_t reportBytes) const {
    std::string_view const header = frame().substr(ethernetBytes, ipBytes);
    EXPECT_TRUE(verifies(header));
    EXPECT_EQ(header.substr(2, 2), number(ipBytes + reportBytes, 2));
    ASSERT_LE(reportOffset + reportBytes, frame().size());
    EXPECT_TRUE(verifies(frame().substr(reportOffset, reportBytes)));
  }

  Mox::Ptr<Ombu::Igmp::GroupList> const filtered = Mox::make<Ombu::Igmp::GroupList>();
  Mox::Ptr<Kivu::Pkt> pkt;
};

std::string const a = record("224.1.1.1", 2);
std::string const b = record("224.1.1.2", 3, 1);
std::string const c = record("224.1.1.3", 0, 2);

TEST_F(ReportFilter, CutsOutFlaggedGroups) {
  filtered->groupIs(Kivu::IpAddr("224.1.1.3"), false);
  struct {
    std::vector<std::string> records;
    std::vector<std::string> kept;
  } const cases[] = {
      {{a, b, c}, {a, c}}, {{a, c}, {a, c}},       {{b, a}, {a}},
      {{c, b}, {c}},       {{b, b, a, b, b}, {a}}, {{a, b, c, b, a}, {a, c, a}},
  };
  for (auto const& test : cases) {
    EXPECT_TRUE(edit(report(test.records)));
    EXPECT_EQ(message(), report(test.kept));
    expectValid(report(test.kept).size());
  }
}

TEST_F(ReportFilter, KeepsWhatFollowsTheRecords) {
  std::string const message = report({a, b, c}) + "odd";
  EXPECT_TRUE(edit(message));
  EXPECT_EQ(this->message(), report({a, c}) + "odd");
  expectValid(report({a, c}).size() + 3);

  // Neither padding nor a trailer is part of the report.
  for (uint32_t trailing : {0, 4}) {
    EXPECT_TRUE(edit(report({a, b, c}) + "padding", report({a, b, c}).size(), trailing));
    EXPECT_EQ(this->message(), report({a, c}) + "padding");
    expectValid(report({a, c}).size());
  }
}

TEST_F(ReportFilter, RefusesAReportWithoutGroups) {
  for (auto const& records : {std::vector<std::string>{}, {b}, {b, b}}) {
    EXPECT_FALSE(edit(report(records)));
    EXPECT_EQ(frame().substr(reportOffset + 2, 2), number(0, 2));
    EXPECT_EQ(frame().size(), reportOffset + 8);
  }
}

TEST_F(ReportFilter, RefusesRecordsThatGoOnBehindTheReport) {
  std::string const whole = report({a, b, c});
  for (size_t size = 0; size < whole.size(); ++size) {
    EXPECT_FALSE(edit(whole.substr(0, size))) << size;
    EXPECT_FALSE(edit(whole, size)) << size;
    EXPECT_FALSE(edit(whole + "trailer", whole.size(), whole.size() + 7 - size)) << size;
  }
  std::string manySources = whole;
  manySources.replace(8 + a.size() + 2, 2, number(0x3fff, 2));
  EXPECT_FALSE(edit(manySources));
}

TEST_F(ReportFilter, LeavesAFrameAloneWhoseHeaderIsWrong) {
  std::string const whole = report({a, b, c});
  for (uint32_t claimed : {0u, 7u, uint32_t(whole.size()) + 1, 0xffffu - ipBytes}) {
    EXPECT_FALSE(edit(whole, claimed)) << claimed;
    EXPECT_EQ(frame().substr(reportOffset), whole) << claimed;
  }
  // A header that claims to reach into the report, and one that is too short to be one.
  ASSERT_TRUE(edit(whole));
  for (char const firstByte : {'\x4f', '\x44'}) {
    pkt->data()[ethernetBytes] = firstByte;
    std::string const before(frame());
    EXPECT_FALSE(doIgmpV3MembershipReportFilterEdit(
        pkt, filtered, Mox::make<Kivu::IpHdr>(pkt->data() + ethernetBytes)));
    EXPECT_EQ(frame(), before);
  }
  // The host may have taken the header off.
  ASSERT_TRUE(edit(whole));
  auto const header = Mox::make<Kivu::IpHdr>(pkt->data() + ethernetBytes);
  pkt->data()[ethernetBytes] = '\x4f';
  pkt->delFrontData(reportOffset);
  EXPECT_FALSE(doIgmpV3MembershipReportFilterEdit(pkt, filtered, header));
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
