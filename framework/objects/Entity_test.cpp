#include "framework/objects/Entity.h"

#include <gtest/gtest.h>

namespace Mox {
namespace {

struct Node : Entity {
  explicit Node(Name name, std::optional<String8> k = {}) : Entity(std::move(name)), key(k) {}
  String8 attributeString(AttributeId id) const override {
    return id == 258 ? "vlanConfig" : Entity::attributeString(id);
  }
  std::optional<String8> moxKeyText() const override { return key; }
  void handleParent(Ptr<Entity> const& parent) override {
    EXPECT_EQ(this->parent(), parent);
    ++moves;
  }

  std::optional<String8> const key;
  int moves = 0;
};

TEST(Entity, KnowsItsParentWithoutCountingIt) {
  auto const parent = make<Node>("root");
  auto child = make<Node>("");
  EXPECT_EQ(child->parent(), nullptr);
  child->parentIs(parent);
  EXPECT_EQ(child->moves, 1);
  EXPECT_EQ(parent->references(), 1u);
  child->parentIs(nullptr);
  EXPECT_EQ(child->moves, 2);
  child->parentIs(parent);
  child = nullptr;
  EXPECT_EQ(parent->references(), 1u);
}

TEST(Entity, HasAFullNameFromTheRootOn) {
  auto const root = make<Node>("root");
  auto const vlan = make<Node>("", "10");
  auto const querier = make<Node>("");
  for (auto& child : {vlan, querier}) child->parentAttrIdIs(258);
  vlan->parentIs(root);
  querier->parentIs(vlan);
  EXPECT_EQ(root->fullName(), "root");
  EXPECT_EQ(vlan->fullName(), "root/vlanConfig[10]");
  EXPECT_EQ(querier->uriPath().path(), "root/vlanConfig[10]/vlanConfig");
}

}  // namespace
}  // namespace Mox
