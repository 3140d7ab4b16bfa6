// That UnusualModel.mox compiles is most of the test. The rest is that its code means what it says.

#include "UnusualModel.h"

#include <gtest/gtest.h>

namespace Unusual {

Speed Chassis::bestSpeed() const {
  return speed_;
}
// The small arguments are widened before adding, so the sum is not cut to 8 or 16 bits.
uint32_t Chassis::sum(uint8_t a, uint16_t b, uint32_t c, uint32_t d, uint32_t e) {
  return a + b + c + d + e;
}
Mox::Ptr<Slot> Chassis::firstSlot() const {
  return slot(1);
}
// Makes index 3 appear as 4 in the lane's name, which a test below relies on.
uint32_t Lane::numberFrom(uint32_t index) {
  return index + 1;
}

namespace {

TEST(UnusualModel, KeepsItsDefaults) {
  auto const chassis = chassisFactory("chassis");
  EXPECT_EQ(chassis->speed(), fast);
  EXPECT_EQ(chassis->lamp(), Lamp::amber);
  EXPECT_EQ(chassis->vlan(), Bridging::VlanId(10));
  // The label holds the very marks at which long lines are broken, so it shows that no break falls
  // inside a literal.
  EXPECT_EQ(chassis->label(),
            "a text that is too long for its line, and has commas, a colon : and braces { in it }");
  // The fifth argument, watts, is left out here and must come out as 40.
  EXPECT_EQ(Mox::make<Slot>(1, slow, nullptr, nullptr)->watts(), 40u);
}

TEST(UnusualModel, MakesChildrenFromManyArguments) {
  auto const chassis = chassisFactory("chassis");
  auto const left = Parts::fanFactory(Length(1));
  auto const right = Parts::fanFactory(Length(2));
  Mox::Ptr<Slot> const slot = chassis->slotIs(1, fast, left, right, 60);
  EXPECT_EQ(chassis->firstSlot(), slot);
  EXPECT_EQ(slot->right(), right);
  EXPECT_EQ(slot->watts(), 60u);
  // Slot 1 already exists with left and right. This call and the next each change just one fan,
  // and both must fail.
  EXPECT_THROW(chassis->slotIs(1, fast, right, right, 60), Mox::NameInUseException);
  EXPECT_THROW(chassis->slotIs(1, fast, left, left, 60), Mox::NameInUseException);

  // Index 3 passes through numberFrom, which gives 4.
  EXPECT_EQ(chassis->laneIs(3, slow)->fullName(), "chassis/lane[4]");
}

TEST(UnusualModel, TablesKnowMoreThanThreeArguments) {
  auto const chassis = chassisFactory("chassis");
  uint8_t const a = 1;
  uint16_t const b = 20;
  // Each argument fills its own decimal digit, so a lost or truncated one shows in the sum 54321.
  uint32_t const c = 300, d = 4000, e = 50000;
  using Mox::Value;
  Value const arguments[] = {Value::of(a), Value::of(b), Value::of(c), Value::of(d), Value::of(e)};
  Mox::AttrTable const& sum = *Mox::tableOf(*chassis)->attribute("sum");
  EXPECT_EQ(sum.arguments.size(), 5u);
  EXPECT_EQ(sum.call(*chassis, arguments).as<uint32_t>(), 54321u);
}

// The constructor takes watts before colour, but the text lists colour first. Reading back must
// therefore match the fields by name or by the table's order, not by the constructor's.
TEST(UnusualModel, ReadsBackAValueWithANestedEnumeration) {
  Lamp const lamp(5, Lamp::green, true, "power");
  Mox::String8 const text = valueToStrep(lamp);
  EXPECT_EQ(
      text,
      "Value('Unusual::Lamp', ** {'colour': 'green', 'watts': 5, 'isOn': true, 'label': 'power'})");
  EXPECT_EQ(Mox::strepToValue<Lamp>(text), lamp);
}

}  // namespace
}  // namespace Unusual
