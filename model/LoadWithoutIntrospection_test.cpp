// The load of the model while introspection is off. Only the first load of a process can show it,
// so this is a program of its own, linked without the file that loads the model at start.

#include <gtest/gtest.h>

#include "IgmpSnoopingConfig.h"
#include "model/Load.h"
#include "reflection/GenericIf.h"

namespace Mox {
namespace {

TEST(LoadWithoutIntrospection, KnowsTypesButNotTheirAttributes) {
  IntrospectionReactor::isActiveIs(false);
  moxLoadModel();

  for (auto module = moxModules; *module; ++module) {
    EXPECT_FALSE((*module)->isRegistered);
    for (auto const& block : (*module)->namespaces) {
      for (TypeTable const* const type : block.types) {
        ASSERT_NE(type->descriptor, nullptr) << type->fullName;
        EXPECT_EQ(MoxType::typeNode(type->fullName), type->descriptor);
        for (auto const& attribute : type->attributes) EXPECT_EQ(attribute.handle, nullptr);
      }
    }
  }

  auto const config = Bridging::IgmpSnooping::configFactory("snooping");
  auto const vlan = config->vlanConfigIs(10);
  EXPECT_EQ(vlan->fullName(), "snooping/vlanConfig[10]");
  EXPECT_EQ(vlan->parentAttr(), nullptr);

  // Access by name works over the tables, and needs no schema.
  auto const wrapper = wrap(vlan);
  EXPECT_EQ(wrapper->attributeId("fwkKey"), 0u);
  EXPECT_EQ(wrapper->attributeId("moxHasAttrLogInterface"), 154u);
  GenericIf::AttributeOp const get(wrapper->attributeId("enabled"), GenericIf::AttributeOp::get);
  auto const enabled = wrapper->attributeOp(get, nullptr, nullptr);
  EXPECT_EQ(enabled->strRep(), "'vlanStateDefault'");
  EXPECT_EQ(enabled->attributeId("value"), 1u);
}

}  // namespace
}  // namespace Mox
