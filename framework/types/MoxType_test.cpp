/*
 * Tests the descriptors: their flags, their lookup by short and by full name, the copying of
 * attributes, and the replacement of the reactor that declares them. `define` declares attributes
 * through the global reactor, so whichever reactor is in place receives them. The descriptors made
 * here are never freed, and the registered names, like the global reactor, are shared by the whole
 * process. A test that replaces the reactor therefore has to bring the first one back.
 */
#include "framework/types/MoxType.h"

#include <gmock/gmock.h>

#include <thread>

#include "framework/types/Introspection.h"

namespace Mox {
namespace {

using testing::ElementsAre;

// Counts the calls of the hook, which has to run once for each real change of the flags.
struct Type : MoxType {
  explicit Type(Name name, MoxType* base = nullptr) : MoxType(std::move(name), base) {}
  void typeFlagsDoEmbeddedWriteConstraints() override {
    ++flagChanges;
    MoxType::typeFlagsDoEmbeddedWriteConstraints();
  }
  int flagChanges = 0;
};

/** Descriptors live as long as the process. */
Type& newType(char const* name, MoxType* base = nullptr) {
  // The descriptors are not registered here, so two of them may have the same name, and
  // `fullName()` gives just that name.
  static auto& types = *new std::vector<Type*>;
  types.push_back(new Type(name, base));
  return *types.back();
}

// Reads the queue and not the node, so the names come in the order of declaration.
std::vector<std::string> attributes(MoxType const& type) {
  std::vector<std::string> names;
  for (MoxType::AttributeQueue::IteratorConst it(type.attributeQ()); it.entry; it.advance()) {
    names.emplace_back(it.ptr()->name().view());
  }
  return names;
}

Ptr<MoxAttr> define(MoxType& type, char const* name, AttributeId id) {
  return IntrospectionReactor::global()->defNoninstantiatingAttr(
      type, name, Builtin<bool>::_fwkType(), Builtin<uint32_t>::_fwkType(), {1, 2},
      MoxAttr::MoxAttrIntrospectionFlags(2), id);
}

TEST(MoxType, KeepsItsKindInFlags) {
  Type& type = newType("Flags");
  struct {
    void (MoxType::*setter)(bool);
    uint64_t bit;
  } const cases[] = {{&MoxType::isValueIs, 1},
                     {&MoxType::isEnumTypeIs, 1 << 4},
                     {&MoxType::isEntityIs, uint64_t{1} << 59},
                     {&MoxType::hasGenericIfSupportIs, uint64_t{1} << 61}};
  uint64_t expected = 0;
  for (auto const& c : cases) {
    type.flagChanges = 0;
    // The second call changes nothing, so the hook must not run again.
    for (int i = 0; i < 2; ++i) (type.*c.setter)(true);
    EXPECT_EQ(type.typeFlags(), expected |= c.bit);
    EXPECT_EQ(type.flagChanges, 1);
  }
  for (auto const& c : cases) {
    (type.*c.setter)(false);
    EXPECT_EQ(type.typeFlags(), expected &= ~c.bit);
  }
  // The enum flag is off again by now, but the attribute that it brought stays.
  EXPECT_EQ(type.type_Attr()->attr("value")->id(), enumValueId);
}

TEST(Entity, NamesItsAttributes) {
  struct Node : Entity {
    explicit Node(Name name) : Entity(std::move(name)) {}
  };
  auto const node = make<Node>("node");
  EXPECT_EQ(node->attributeString(parentId), "parent");
  EXPECT_EQ(node->attributeString(9999), "");

  auto const child = make<Node>("");
  EXPECT_EQ(child->parentAttr(), nullptr);
  child->parentIs(node);
  EXPECT_EQ(child->parentAttr(), nullptr) << "it is in no collection";
  // The parent's type turns this id into the name "parent", which its node holds, so the lookup
  // succeeds.
  child->parentAttrIdIs(parentId);
  EXPECT_EQ(child->parentAttr()->name(), "parent");
}

// Threads that have no object in common still share the descriptors.
TEST(MoxType, CountsTheAccessesOfAllThreads) {
  constexpr uint32_t threadCount = 4, rounds = 100'000;
  MoxType const& type = newType("Shared");
  auto const node = type.type_Attr();
  // Each `type_Attr()` hands out a counted pointer, so the threads change the node's references at
  // the same time. A lost count must not free the node.
  node->neverDispose();
  uint32_t const accesses = type.accessCounter();
  std::vector<std::thread> threads;
  while (threads.size() < threadCount) {
    threads.emplace_back([&] {
      for (uint32_t i = 0; i < rounds; ++i) type.type_Attr()->attr("");
    });
  }
  for (auto& thread : threads) thread.join();
  // Each round asks the type for its node, which counts 1, and the node for a name, which counts
  // 2. With 4 threads of 100,000 rounds that is 400,000 for the type and 800,000 for the node.
  EXPECT_EQ(type.accessCounter(), accesses + threadCount * rounds);
  EXPECT_EQ(node->accessCounter(), 2 * threadCount * rounds);
}

TEST(MoxType, FindsAttributesByName) {
  Type& type = newType("Owner");
  auto const first = define(type, "first", 258);
  define(type, "second", 259);
  EXPECT_THAT(attributes(type), ElementsAre("first", "second"));

  auto const node = type.type_Attr();
  uint32_t const accesses = node->accessCounter();
  EXPECT_EQ(node->attr("first"), first);
  EXPECT_EQ(node->attr("third"), nullptr);
  // Two lookups count 2 each, also the one that finds nothing.
  EXPECT_EQ(node->accessCounter(), accesses + 4);

  // The call reaches `MoxTypeAttr::attrDel`, which takes the attribute out of the queue too.
  EXPECT_EQ(node->attrDel("first"), first);
  EXPECT_EQ(node->attrDel("first"), nullptr);
  EXPECT_EQ(node->attr("first"), nullptr);
  EXPECT_THAT(attributes(type), ElementsAre("second"));
}

TEST(MoxType, CopiesAttributesForDerivedTypes) {
  Type& base = newType("Base");
  auto const attr = define(base, "vlan", 258);
  attr->argNameQEnq("vlanId");
  // This needs the line before it, because the type goes to the argument added last.
  attr->argTypeQEnq("Bridging::VlanId");
  attr->keyNameIs("vlanId");
  Type& derived = newType("Derived", &base);
  auto const copy = attr->copyFor(derived);
  EXPECT_EQ(derived.type_Attr()->attr("vlan"), copy);
  EXPECT_EQ(copy->id(), 258u);
  EXPECT_EQ(copy->valueType(), Builtin<bool>::_fwkType());
  EXPECT_EQ(copy->keyType(), Builtin<uint32_t>::_fwkType());
  EXPECT_EQ(copy->flags(), (MoxAttr::AttrFlags{1, 2}));
  EXPECT_EQ(copy->introspectionFlags().value(), 2u);
  EXPECT_EQ(copy->keyName(), "vlanId");
  ASSERT_EQ(copy->arguments().size(), 1u);
  EXPECT_EQ(copy->arguments()[0].typeName, "Bridging::VlanId");
}

TEST(MoxType, IsKnownByItsFullName) {
  Type& type = newType("Known");
  EXPECT_EQ(type.fullName(), "Known");
  MoxType::typeNodeIs(&type, "Test::Known");
  // Registering the same descriptor twice is allowed; another one under the same name throws.
  MoxType::typeNodeIs(&type, "Test::Known");
  EXPECT_EQ(type.fullName(), "Test::Known");
  EXPECT_EQ(MoxType::typeNode("Test::Known"), &type);
  EXPECT_EQ(MoxType::typeNode("Known"), nullptr);
  EXPECT_THROW(MoxType::typeNodeIs(&newType("Known"), "Test::Known"), InternalException);
  EXPECT_EQ(MoxType::typeNode("Test::Known"), &type);
}

// Threads without a common object share the descriptors, so their counts may go wrong.
TEST(MoxType, OutlivesItsCount) {
  // The constructor calls `neverDispose()`, so a count that falls far too low must not free the
  // descriptor.
  Type& type = newType("Immortal");
  // As when threads that count at the same time lose counts.
  for (int i = 0; i < 100; ++i) type.referencesDec();
  EXPECT_EQ(type.name(), "Immortal");
  EXPECT_FALSE(type.isBeingDisposed());
}

TEST(MoxType, DescribesWhatAllEntitiesHave) {
  MoxType const& type = *Entity::_fwkType();
  EXPECT_THAT(attributes(type), ElementsAre("name", "parent", "version"));
  EXPECT_EQ(type.type_Attr()->attr("parent")->id(), parentId);
  EXPECT_EQ(MoxType::typeNode("Mox::Entity"), &type);
  EXPECT_EQ(type.base(), PtrInterface::_fwkType());
}

TEST(MoxAttr, HasSixIntrospectionFlags) {
  // 0x3f is 63, with all six bits set; 0x40 is the first value that needs a seventh.
  EXPECT_EQ(MoxAttr::MoxAttrIntrospectionFlags(0x3f).value(), 0x3fu);
  EXPECT_THROW(MoxAttr::MoxAttrIntrospectionFlags(0x40), RangeException);
}

// Introspection must be on from the start, because no host can switch it on before the load.
TEST(IntrospectionReactor, IsActiveFromTheStart) {
  EXPECT_TRUE(IntrospectionReactor::isActive());
}

TEST(IntrospectionReactor, CanBeReplaced) {
  struct Watching : IntrospectionReactor {
    Ptr<MoxAttr> defNoninstantiatingAttr(MoxType&, Name const& name, MoxType const*, MoxType const*,
                                         MoxAttr::AttrFlags const&,
                                         MoxAttr::MoxAttrIntrospectionFlags, AttributeId) override {
      seen = name;
      return nullptr;
    }
    Name seen;
  };
  auto const first = IntrospectionReactor::global();
  auto const watching = make<Watching>();
  // The global keeps a reference of its own beside `watching`. Passing null later drops it, which
  // leaves the single reference that the last line expects.
  IntrospectionReactor::globalIs(watching);
  define(newType("Watched"), "attribute", 258);
  EXPECT_EQ(watching->seen, "attribute");
  IntrospectionReactor::globalIs(nullptr);
  EXPECT_EQ(IntrospectionReactor::global(), first);
  EXPECT_EQ(watching->references(), 1u);
}

}  // namespace
}  // namespace Mox
