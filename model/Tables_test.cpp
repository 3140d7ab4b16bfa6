// The model as an engine sees it: through the tables of its types, without their classes.

#include <gtest/gtest.h>

#include "IgmpProfile.h"
#include "IgmpSnoopingStatus.h"
#include "PortVlanPam.h"
#include "model/Load.h"

namespace {

using namespace Bridging::IgmpSnooping;
using Bridging::VlanId;
using Kivu::IntfId;
using Kivu::IpAddr;
using Mox::AnyValue;
using Mox::make;
using Mox::Value;

IntfId const port1("Ethernet1");

// The lookup goes through the table of the object's type, and its result is dereferenced
// unchecked, so the name must be one that this table has.
Mox::AttrTable const& attributeOf(Mox::PtrInterface const& object, char const* name) {
  return *Mox::tableOf(object)->attribute(name);
}

TEST(Tables, LeadToEveryTypeAndAttributeAndMakeEveryReplicatedType) {
  // The list of modules ends with a null pointer, so the walk needs no count.
  for (auto module = moxModules; *module; ++module) {
    for (auto const& block : (*module)->namespaces) {
      for (Mox::TypeTable* const type : block.types) {
        SCOPED_TRACE(type->fullName);
        EXPECT_EQ(type->fwkType()->table(), type);
        if (type->valueOps) {
          EXPECT_EQ(type->valueOps->initial().type(), type->fwkType());
        }
        for (auto const& attribute : type->attributes) {
          // The lookup by id must return this very entry and not merely an equal one, so two
          // attributes of a type that shared an id would fail here. Id 0 is the exception: it must
          // find nothing.
          EXPECT_EQ(type->attribute(attribute.id), attribute.id ? &attribute : nullptr);
        }
        if (!type->isReplicated) continue;
        std::vector<AnyValue> held;
        for (auto const& argument : type->arguments) {
          // An argument gets the initial value of its type, or a null object pointer where the
          // type has no value operations. Replicated types therefore have to be constructible from
          // such arguments.
          auto const* const ops = argument.type()->valueOps();
          held.push_back(ops ? ops->initial() : AnyValue::of(Mox::ObjectPtr()));
        }
        std::vector<Value> const arguments(held.begin(), held.end());
        EXPECT_EQ(Mox::tableOf(*type->construct(arguments).object()), type);
      }
    }
  }
}

TEST(Tables, WriteValuesAndRefuseOtherTypes) {
  auto const vlan = vlanConfigFactory(10);
  auto const& maxGroups = attributeOf(*vlan, "maxGroups");
  maxGroups.set(*vlan, AnyValue::of<uint16_t>(100));
  // The number 7 would fit into 16 bits, but the type has to match exactly. Reading 100 afterwards
  // shows that the refused write changed nothing.
  EXPECT_THROW(maxGroups.set(*vlan, AnyValue::of<uint32_t>(7)), Mox::InternalException);
  EXPECT_EQ(vlan->maxGroups(), 100);
  for (char const* fixed : {"vlanId", "unlimitedGroups"}) {
    EXPECT_EQ(attributeOf(*vlan, fixed).access.set, nullptr);
  }

  auto const& routerIntf = attributeOf(*vlan, "routerIntf");
  routerIntf.set(*vlan, Value::of(port1), Value::of(true));
  EXPECT_TRUE(vlan->routerIntf(port1));
  EXPECT_EQ(routerIntf.get(*vlan, Value::of(port1)), Value::of(true));
  // Deletion returns the value that was stored, so this has to come after the reads and before the
  // count of what is left.
  EXPECT_EQ(routerIntf.del(*vlan, Value::of(port1)), Value::of(true));
  EXPECT_EQ(routerIntf.collection(*vlan).count(), 0u);
}

TEST(Tables, MakeAndDeleteChildren) {
  auto const protocol = igmpProtocolConfigFactory("igmp");
  auto const& contextConfig = attributeOf(*protocol, "contextConfig");
  AnyValue const vlan = AnyValue::of(VlanId(10));
  Value const arguments[] = {vlan};
  auto const context = contextConfig.create(*protocol, arguments);
  EXPECT_EQ(protocol->contextConfig(10), context);
  EXPECT_EQ(context, contextConfig.collection(*protocol).find(vlan).value().object());
  EXPECT_EQ(protocol, attributeOf(*context, "protocol").get(*context).object());

  auto const status = igmpProtocolStatusFactory("igmp");
  auto const& contextStatus = attributeOf(*status, "contextStatus");
  AnyValue const wrong = AnyValue::of<Mox::ObjectPtr>(protocol);
  // The successful call below passes a context; here a protocol takes its place, and then the
  // argument is left out.
  EXPECT_THROW(contextStatus.create(*status, {{wrong}}), Mox::InternalException);
  EXPECT_THROW(contextStatus.create(*status, {}), Mox::InternalException);
  contextStatus.create(*status, {{Value::of(context)}});
  // The status is created from the context object alone, yet its entry is found under VLAN 10, the
  // key of that context in the protocol's configuration.
  EXPECT_EQ(contextStatus.collection(*status).begin().entry().key(), vlan);

  // Deletion hands back the child itself, and getting the absent key then yields a null object
  // instead of throwing.
  EXPECT_EQ(context, contextConfig.del(*protocol, vlan).object());
  EXPECT_EQ(contextConfig.get(*protocol, vlan).object(), nullptr);

  auto const config = configFactory("snooping");
  auto const& querier = attributeOf(*config, "globalQuerierConfig");
  // This attribute holds a single child, so create gets an empty argument list, and del and get
  // take no key.
  auto const child = querier.create(*config, {});
  EXPECT_EQ(config->globalQuerierConfig(), child);
  EXPECT_EQ(child, querier.del(*config).object());
  EXPECT_EQ(querier.get(*config).object(), nullptr);
}

TEST(Tables, WalkHashedAndOrderedCollectionsWhileEntriesLeave) {
  auto const context = make<IgmpContextStatus>(nullptr);
  for (uint32_t n = 1; n <= 40; ++n) {
    context->groupListIs(IpAddr(n), true);
    context->routerIs(IpAddr(n));
    context->groupIs(IpAddr(n));
  }
  for (char const* name : {"groupList", "router", "group"}) {
    auto const& attribute = attributeOf(*context, name);
    Mox::AnyCollection const collection = attribute.collection(*context);
    EXPECT_EQ(collection.begin(AnyValue::of(IpAddr(7))).entry().key().as<IpAddr>(), IpAddr(7));
    uint32_t sum = 0;
    for (auto it = collection.begin(); it; it.advance()) {
      // The key is kept in a variable of its own because it is still needed for the search after
      // its entry has been deleted.
      AnyValue const key = it.entry().key();
      sum += key.as<IpAddr>().number();
      if (sum % 2 == 0) continue;
      // C++ leaves open which of the two arguments is evaluated first, so the iterator must still
      // give the value of an entry that has already left the collection. It must also be able to
      // advance from there.
      EXPECT_EQ(attribute.del(*context, key), it.entry().value()) << name;
      EXPECT_FALSE(collection.find(key)) << name;
    }
    // 1 + 2 + ... + 40 = 40 * 41 / 2 = 820 in whatever order the entries come. An entry that is
    // skipped or visited twice because of a deletion changes the sum.
    EXPECT_EQ(sum, 820u) << name;
  }
}

TEST(Tables, CallFunctionsAndTheOverridesOfAHost) {
  struct Manager : Kivu::PortVlanPamManager {
    Manager() : PortVlanPamManager("ports") {}
    bool tagOnEgress(VlanId vlan, IntfId) const override { return vlan == VlanId(7); }
    Mox::Ptr<Kivu::PortVlanMultiplexer> multiplexerDel(IntfId intf) override {
      // The count proves that deletion through the table goes through this override; the base
      // method, called next, does the actual removal.
      ++deletions;
      return PortVlanPamManager::multiplexerDel(intf);
    }
    int deletions = 0;
  };
  struct Port : Kivu::PortVlanMultiplexer {
    Port() : PortVlanMultiplexer(port1, nullptr) {}
    // The VLAN passed in is ignored and 9 is used instead. A write for VLAN 7 through the table
    // therefore shows up under 9 only if the table calls the override.
    void blockedIs(VlanId, bool value) override { PortVlanMultiplexer::blockedIs(9, value); }
  };

  auto const manager = make<Manager>();
  VlanId const tagged = 7;
  Value const arguments[] = {Value::of(tagged), Value::of(port1)};
  EXPECT_TRUE(attributeOf(*manager, "tagOnEgress").call(*manager, arguments).as<bool>());
  auto const multiplexer = manager->multiplexerIs(port1, manager.ptr());
  EXPECT_EQ(multiplexer, attributeOf(*manager, "multiplexer").del(*manager, arguments[1]).object());
  EXPECT_EQ(manager->deletions, 1);

  auto const port = make<Port>();
  auto const& blocked = *Kivu::VlanPktMultiplexer::moxTable.attribute("blocked");
  blocked.set(*port, Value::of(tagged), Value::of(true));
  EXPECT_TRUE(blocked.del(*port, AnyValue::of(VlanId(9))).as<bool>());
}

}  // namespace
