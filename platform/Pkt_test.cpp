#include "platform/Pkt.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/IpHdr.h"
#include "platform/Pam.h"

namespace Kivu {
namespace {

Mox::Ptr<Pkt> frame(std::string const& bytes) {
  return Mox::make<Pkt>(bytes.data(), bytes.size());
}
std::string bytesOf(Mox::Ptr<Pkt> const& frame) {
  return {frame->data(), frame->dataBytes()};
}

TEST(Pkt, KeepsItsPartInsideTheData) {
  auto const pkt = frame("0123456789");
  pkt->offsetFrontIs(3);
  pkt->trailingBytesIs(2);
  pkt->delSharedTailData(1);
  EXPECT_EQ(bytesOf(pkt), "012345678");
  EXPECT_THROW(pkt->delSharedTailData(5), Mox::RangeException);
  EXPECT_THROW(pkt->delFrontData(8), Mox::RangeException);
  pkt->delFrontData(4);
  EXPECT_EQ(pkt->offsetFront(), 0);
  pkt->offsetFrontIs(100);
  EXPECT_EQ(pkt->offsetFront(), 3);
  pkt->trailingBytesIs(100);
  EXPECT_EQ(pkt->trailingBytes(), 2);
  EXPECT_EQ(bytesOf(pkt), "45678");
  EXPECT_EQ(frame("")->dataBytes(), 0u);
}

TEST(Pkt, HasAVlanTagOrNone) {
  std::string const addresses = "receiversend";
  auto const pkt = frame(addresses + "contents");
  pkt->offsetFrontIs(14);
  addPktVlanTag(pkt, 0x123);
  EXPECT_EQ(bytesOf(pkt), addresses + std::string("\x81\x00\x01\x23", 4) + "contents");
  EXPECT_EQ(pkt->offsetFront(), 18);
  EXPECT_EQ(vlanIdFromEthPkt(pkt), 0x123);
  for (int i = 0; i < 2; ++i) {
    stripPktVlanTag(pkt);
    EXPECT_EQ(bytesOf(pkt), addresses + "contents");
    EXPECT_EQ(pkt->offsetFront(), 14);
    EXPECT_EQ(vlanIdFromEthPkt(pkt), 0);
  }

  // The frame ends inside the tag.
  std::string const cut = addresses + std::string("\x81\x00\x01", 3);
  for (size_t size = 0; size <= cut.size(); ++size) {
    auto const runt = frame(cut.substr(0, size));
    EXPECT_EQ(vlanIdFromEthPkt(runt), 0);
    stripPktVlanTag(runt);
    EXPECT_EQ(runt->dataBytes(), size);
  }
  EXPECT_THROW(addPktVlanTag(frame("short"), 1), Mox::RangeException);
}

TEST(IpChecksum, CoversOddLengthsAndWhatWasAddedBefore) {
  char const bytes[] = "\x00\x01\xf2\x03\xf4\xf5\xf6\xf7\x80";
  EXPECT_EQ(ipChecksumCalc(bytes, 8, 0).value(), 0x220d);
  EXPECT_EQ(ipChecksumCalc(bytes, 9, 0).value(), 0xa20c);
  EXPECT_EQ(ipChecksumCalc(bytes + 2, 6, 1).value(), 0x220d);
  EXPECT_EQ(ipChecksumCalc(bytes, 0, 0xffffffff).value(), 0);
}

TEST(MemoryPam, AlsoDeliversWhatCameBeforeAnybodyListened) {
  struct Taker : Pam::NotifieeConst {
    void onRxReady() override { taken += bytesOf(pam->rxPkt()); }
    Mox::Ptr<MemoryPam> pam = Mox::make<MemoryPam>();
    std::string taken;
  };
  auto const taker = Mox::make<Taker>();
  taker->pam->receive(frame("a"));
  taker->pam->receive(frame("b"));
  taker->notifierIs(taker->pam);
  taker->isRegisteredNotifieeIs(true);
  taker->pam->receive(frame("c"));
  EXPECT_EQ(taker->taken, "abc");
  EXPECT_EQ(taker->pam->rxPkt(), nullptr);
  EXPECT_EQ(taker->pam->takeSent(), nullptr);
}

TEST(MemoryPam, MayBeDroppedByTheHandlerOfAFrame) {
  struct Dropper : Pam::NotifieeConst {
    void onRxReady() override {
      ++heard;
      notifierIs(nullptr);
    }
    int heard = 0;
  };
  auto const dropper = Mox::make<Dropper>();
  {
    auto const pam = Mox::make<MemoryPam>();
    pam->receive(frame("a"));
    dropper->notifierIs(pam);
  }
  dropper->isRegisteredNotifieeIs(true);
  auto* const pam = static_cast<MemoryPam*>(const_cast<Mox::PtrInterface*>(dropper->rawNotifier()));
  pam->receive(frame("b"));
  EXPECT_EQ(dropper->heard, 1);
}

}  // namespace
}  // namespace Kivu
