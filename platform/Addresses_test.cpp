#include "platform/Addresses.h"

#include <gtest/gtest.h>

#include <sstream>

#include "framework/types/MoxType.h"

namespace Kivu {
namespace {

template <class T>
std::string written(T const& value) {
  std::ostringstream out;
  out << value;
  return out.str();
}

// Hosts copy addresses from and to packets.
TEST(IpAddr, IsFourBytesInNetworkOrder) {
  static_assert(sizeof(IpAddr) == 4);
  IpAddr const address("10.0.2.255");
  EXPECT_EQ(std::memcmp(&address, "\x0a\x00\x02\xff", 4), 0);
  EXPECT_EQ(address.number(), 0x0a0002ffu);
  EXPECT_EQ(address, IpAddr(0x0a0002ff));
}

TEST(EthAddr, IsSixBytes) {
  static_assert(sizeof(EthAddr) == 6);
  EthAddr const address("00:1c:2d:0A:0b:ff");
  EXPECT_EQ(std::memcmp(&address, "\x00\x1c\x2d\x0a\x0b\xff", 6), 0);
  EXPECT_EQ(address, EthAddr("0:1c:2d:a:b:ff"));
}

TEST(Addresses, HaveTexts) {
  EXPECT_EQ(written(IpAddr("224.0.0.251")), "224.0.0.251");
  EXPECT_EQ(written(EthAddr("00:1c:2d:0a:0b:0c")), "00:1c:2d:0a:0b:0c");
  EXPECT_EQ(written(IntfId("Ethernet's")), "Ethernet's");
  EXPECT_EQ(valueToStrep(IpAddr()), "'0.0.0.0'");
  EXPECT_EQ(valueToStrep(IntfId("Ethernet's")), "'Ethernet\\'s'");
  EXPECT_EQ(Mox::strepToValue<IpAddr>(" '10.0.0.1'"), IpAddr("10.0.0.1"));
  EXPECT_EQ(Mox::strepToValue<EthAddr>("'00:00:00:00:00:00'"), EthAddr());
  EXPECT_EQ(Mox::strepToValue<IntfId>("''"), IntfId());
}

TEST(Addresses, RefuseOtherTexts) {
  for (char const* text :
       {"", "10.0.0", "10.0.0.1.2", "10.0.0.256", "10.0.0.0001", "10.0.0.", "10..0.1", " 10.0.0.1",
        "10.0.0.1 ", "10.0.0.-1", "10.0.0.0x1", "10,0,0,1"}) {
    EXPECT_THROW(IpAddr{text}, Mox::RangeException) << text;
  }
  for (char const* text : {"", "00:1c:2d:0a:0b", "00:1c:2d:0a:0b:0c:0d", "00:1c:2d:0a:0b:0g",
                           "00-1c-2d-0a-0b-0c", "001c2d0a0b0c", "000:1c:2d:0a:0b:0c"}) {
    EXPECT_THROW(EthAddr{text}, Mox::RangeException) << text;
  }
}

TEST(Addresses, AreInOrder) {
  EXPECT_LT(IpAddr("9.255.255.255"), IpAddr("10.0.0.0"));
  EXPECT_LT(IpAddr("127.0.0.1"), IpAddr("224.0.0.1"));
  EXPECT_LT(EthAddr("00:ff:00:00:00:00"), EthAddr("01:00:00:00:00:00"));
  EXPECT_LT(EthAddr("7f:00:00:00:00:00"), EthAddr("80:00:00:00:00:00"));
  EXPECT_LT(IntfId("Ethernet1"), IntfId("Ethernet10"));
}

// They decide in which order records are written, so they are the same in every process.
TEST(Addresses, HaveFixedHashes) {
  EXPECT_EQ(IpAddr("10.0.0.1").reversedHash(), Mox::mix(0x0a000001));
  EXPECT_EQ(EthAddr("00:1c:2d:0a:0b:0c").reversedHash(), Mox::mix(0x2d0a0b0c ^ 0x001c));
  EXPECT_EQ(IntfId("Ethernet1").hash(), Mox::String8("Ethernet1").hash());
  EXPECT_EQ(IpAddr("10.0.0.1").hash(), Mox::bitReverse(Mox::mix(0x0a000001)));
}

TEST(Addresses, HaveDescriptors) {
  EXPECT_EQ(IpAddr::_fwkType()->fullName(), "Kivu::IpAddr");
  EXPECT_EQ(IpAddr::_fwkType(), IpAddr::_fwkType());
  EXPECT_EQ(EthAddr::_fwkType()->name(), "EthAddr");
  EXPECT_EQ(IntfId::_fwkType()->size(), sizeof(IntfId));
}

}  // namespace
}  // namespace Kivu
