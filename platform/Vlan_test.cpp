/*
 * Checks the two VLAN number types, VlanId and VlanIdOrNone: which numbers and texts each accepts,
 * how refusals are worded, and how values print, compare and hash. Refused input goes through
 * errorOf, which turns the constructor's RangeException into its text.
 */
#include "platform/Vlan.h"

#include <gtest/gtest.h>

#include <sstream>

namespace Bridging {
namespace {

static_assert(sizeof(VlanId) == 2 && sizeof(VlanIdOrNone) == 2);

template <class Vlan>
std::string errorOf(auto const& argument) {
  try {
    Vlan const vlan(argument);
  } catch (Mox::RangeException const& e) {
    return e.what();
  }
  return {};
}

TEST(VlanId, IsBetween1And4094) {
  EXPECT_EQ(VlanId().value(), 1);
  EXPECT_EQ(VlanId(4094).value(), 4094);
  EXPECT_EQ(VlanId("17").value(), 17);
  char const* const error = "VlanId::value < 1 or > 4094 not allowed";
  // Cut to 16 bits, 65537 would be 1 and pass, so the range check must see the full number.
  for (uint32_t number : {0u, 4095u, 65537u, ~0u}) EXPECT_EQ(errorOf<VlanId>(number), error);
  // 4294967297 is 2^32 + 1 and would pass as 1 if it were cut to 32 bits.
  for (char const* text : {"0", "4095", "4294967297", "", "x"}) {
    EXPECT_EQ(errorOf<VlanId>(Mox::String8(text)), error) << text;
  }
  EXPECT_EQ(errorOf<VlanId>(Mox::String8("17 ")), "junk at column 2 deserializing 17 ");
}

TEST(VlanIdOrNone, MayBe0) {
  EXPECT_EQ(VlanIdOrNone().value(), 0);
  EXPECT_EQ(VlanIdOrNone("0"), VlanIdOrNone());
  // The low 16 bits of 65536 are 0, which this type would accept.
  for (uint32_t number : {4095u, 65536u}) {
    EXPECT_EQ(errorOf<VlanIdOrNone>(number), "VlanIdOrNone::value > 4094 not allowed");
  }
}

TEST(VlanId, LetsAnyRawNumberPass) {
  EXPECT_EQ(VlanId::raw(0).value(), 0);
  EXPECT_EQ(VlanId::raw(4095).value(), 4095);
  EXPECT_EQ(VlanIdOrNone::raw(65535).value(), 65535);
}

TEST(VlanId, HasATextAnOrderAndAHash) {
  std::ostringstream out;
  out << VlanId(10) << VlanIdOrNone(0);
  EXPECT_EQ(out.str(), "100");
  EXPECT_EQ(valueToStrep(VlanId(10)), "10");
  EXPECT_LT(VlanId(9), VlanId(10));
  EXPECT_EQ(VlanId(10).reversedHash(), 10 * 0x9E3779B1u);
  EXPECT_EQ(VlanIdOrNone(10).hash(), VlanId(10).hash());
}

}  // namespace
}  // namespace Bridging
