// The wrappers apart from the attributes of their types: what they hold, what all of them answer,
// and how they are made.

#include "reflection/GenericIf.h"

#include <malloc.h>
#include <pthread.h>

#include <thread>

#include "IgmpProfile.h"
#include "IgmpSnoopingStatus.h"
#include "ProxyTypes.h"
#include "reflection/testing/Samples.h"

namespace Mox {
namespace {

using namespace Bridging::IgmpSnooping;
using Bridging::VlanId;
using IgmpProfile::Range;
using Kivu::IntfId;
using Kivu::IpAddr;

IntfId const port1("Ethernet1");
constexpr char constError[] = "constInstance attempting to modify a const instance";

// Asks by number, without the lookup that `attributeId` makes of a name, so a test can send an id
// that no name leads to. The index is optional and there is never an argument.
Wrapper askById(Wrapper const& wrapper, AttributeId id, int32_t op, Wrapper const& index = {}) {
  return wrapper->attributeOp(Op(id, op), index, nullptr);
}

// Each step starts from text: a type is found by its name, keys and values are read from strings,
// and the attributes are found by name. No C++ type of the configuration is needed until the
// result is checked.
TEST(GenericIf, CarriesARequestFromTheNameOfATypeToAClient) {
  MoxType const* const type = MoxType::typeNode("Bridging::IgmpSnooping::Config");
  Wrapper const name = MoxType::typeNode("Mox::Name")->genericIf("snooping", false);
  Wrapper const config = type->genericIf(listOf({name}).ptr(), false);
  AttributeId const vlanConfig = config->attributeId("vlanConfig");

  Wrapper const key = MoxType::typeNode("Bridging::VlanId")->genericIf("10", false);
  // For a collection, op 128 takes its key in a list of arguments and not as the index, and gives
  // back the new member. For the plain attribute `maxGroups` below, the same op takes the value
  // itself and answers with null.
  Wrapper const vlan = config->attributeOp(Op(vlanConfig, 128), nullptr, listOf({key}));
  AttributeId const maxGroups = vlan->attributeId("maxGroups");

  // This second wrapper is reached by key and stands for the same entity as `vlan`. That is why
  // the client on either one hears the change that is made through `vlan`, and `again` reads back
  // 100.
  Wrapper const again = get(config, "vlanConfig", key);
  Ptr<RecordingClient> const clients[] = {RecordingClient::of(vlan), RecordingClient::of(again)};
  Wrapper const limit = MoxType::typeNode("unsigned short")->genericIf("100", false);
  EXPECT_EQ(vlan->attributeOp(Op(maxGroups, 128), nullptr, limit), nullptr);
  for (auto const& client : clients) EXPECT_EQ(client->heard(), Changes{"maxGroups"});
  EXPECT_EQ(textOf(get(again, "maxGroups")), "100");
}

TEST(GenericIf, WrapsAndUnwrapsWithoutConverting) {
  EXPECT_EQ(unwrap<double>(wrap(Seconds(1.5))), 1.5);
  EXPECT_EQ(unwrap<VlanState>(wrap(VlanState(7))), VlanState(7));
  // The type must match exactly: 7 would fit into 16 bits, but an unsigned int is not narrowed.
  // The error names the type that is held, not the one that was asked for.
  EXPECT_REFUSED(unwrap<uint16_t>(wrap(7u)), "type unsigned int");
  EXPECT_REFUSED(unwrap<String8>(wrap(Name("n"))), "type Name");
  EXPECT_REFUSED(unwrap<uint32_t>(wrap(vlanStateDisabled)), "type VlanState");
  // An empty wrapper holds no type, so here the error names the wanted type. For an object, as
  // with `VlanConfig` below, an empty wrapper is no error and unwraps to null.
  EXPECT_REFUSED(unwrap<VlanId>(Wrapper()), "type VlanId");

  auto const vlan = vlanConfigFactory(10);
  // Whether a wrapper is const follows from the pointer it is made from: a pointer to a const
  // object gives a const wrapper, and it makes no difference whether the pointer counts
  // references.
  EXPECT_FALSE(wrap(vlan)->isConst() || wrap(vlan.ptr())->isConst());
  EXPECT_TRUE(wrap(Ptr<VlanConfig const>(vlan))->isConst() &&
              wrap(&std::as_const(*vlan))->isConst());
  EXPECT_EQ(wrap(Ptr<VlanConfig>()), nullptr);
  EXPECT_EQ(unwrap<VlanConfig>(Wrapper()), nullptr);
  // The object is wrapped through a pointer to its base and still unwraps as `VlanConfig`, so the
  // wrapper goes by the type of the object and not by that of the pointer.
  EXPECT_EQ(unwrap<VlanConfig const>(wrap(Ptr<Entity>(vlan))), vlan);
  EXPECT_EQ(wrap(vlan)->voidPtrIs(Entity::_fwkType()), vlan.ptr());
  EXPECT_REFUSED(unwrap<Config>(wrap(vlan)), "type VlanConfig");
  EXPECT_REFUSED(unwrap<VlanId>(wrap(vlan)), "type VlanConfig");
  EXPECT_REFUSED(unwrap<Entity>(wrap(make<IntfCollection>())), "type IntfCollection");
  EXPECT_REFUSED(unwrap<PtrInterface>(wrap(Range())), "type Range");
  EXPECT_REFUSED(unwrap<Kivu::EthDevPam>(wrap(make<Kivu::MemoryPam>())), "type Pam");
}

TEST(GenericIf, ReadsWhatEveryEntityHas) {
  auto const config = configFactory("snooping");
  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  vlan->maxGroupsIs(5);
  // The child is wrapped as const, and the parent read through it is const as well. Otherwise a
  // reader could change the tree by going up one level.
  Wrapper const parent = get(MoxType::genericIf(vlan.ptr(), true), "parent");
  EXPECT_TRUE(parent->isConst());
  EXPECT_EQ(unwrap<Name>(get(parent, "name")), "snooping");
  // An entity at the root answers with null for its parent and does not refuse the question.
  EXPECT_EQ(get(parent, "parent"), nullptr);
  EXPECT_EQ(unwrap<uint32_t>(get(wrap(vlan), "version")), vlan->writeCounter());
  EXPECT_TRUE(unwrap<bool>(askById(parent, 154, Op::get)));
  EXPECT_FALSE(unwrap<bool>(askById(wrap(make<Bogon>()), 154, Op::get)));
  EXPECT_EQ(parent->attributeString(131), "parent");
  EXPECT_REFUSED(set(wrap(config), "name", wrap(Name("other"))), "opNotSupported name 128");

  // This object does not have what entities share: `name` and attribute 154 are both unknown to
  // it, while number 130 is an attribute of its own.
  Wrapper const object = wrap(Proxy::sourceCountFactory());
  EXPECT_EQ(object->attributeString(130), "starGCount");
  EXPECT_REFUSED(object->attributeId("name"), "unknownAttr name");
  EXPECT_REFUSED(askById(object, 154, Op::get), "unknownAttr SourceCount");
}

TEST(GenericIf, RefusesWhatItsTypeDoesNotHave) {
  for (Wrapper const& wrapper :
       {wrap(vlanConfigFactory(10)), wrap(make<IntfCollection>()), wrap(make<Kivu::MemoryPam>()),
        wrap(Range()), wrap(7u), wrap(vlanStateDisabled), listOf({})}) {
    std::string const unknown = std::string("unknownAttr ") + wrapper->type()->name().charPtr();
    // The ids include both ends of the range: 0, which no type here can get although values use it
    // for `equals`, and -1u, which wraps round to the largest unsigned number.
    for (AttributeId const id : {0u, 129u, 300u, -1u}) {
      EXPECT_REFUSED(askById(wrapper, id, Op::get), unknown);
      EXPECT_REFUSED(wrapper->attributeString(id), unknown);
      EXPECT_REFUSED(wrapper->attributeIteratorConst(id), unknown);
      EXPECT_REFUSED(wrapper->attributeIteratorKeyConst(id, wrap(true)), unknown);
    }
    // The list of wrappers includes one that holds this very constant, yet the name of a constant
    // is not an attribute, not even of its own enumeration.
    EXPECT_REFUSED(wrapper->attributeId("vlanStateDisabled"), "unknownAttr vlanStateDisabled");
    EXPECT_REFUSED(wrapper->attributeId(""), "unknownAttr ");
  }
  Wrapper const vlan = MoxType::genericIf(vlanConfigFactory(10).ptr(), true);
  // The check for const comes before the lookup of the id: 300 does not exist, but a change
  // through a const wrapper is refused as such and not as `unknownAttr`.
  EXPECT_REFUSED(askById(vlan, 300, Op::set), constError);
  // The attribute exists but is not a collection. An iterator over it is refused with the same
  // error as an unknown id, while an op such as `count` gets the message that it is not supported.
  EXPECT_REFUSED(vlan->attributeIteratorConst(vlan->attributeId("maxGroups")),
                 "unknownAttr VlanConfig");
  EXPECT_THAT([&] { ask(vlan, "maxGroups", Op::count); },
              testing::ThrowsMessage<GenericIfException>("maxGroups does not support count"));
}

TEST(GenericIf, ResolvesEveryRegisteredNameAndAgreesWithItsDescriptor) {
  for (TypeTable* const table : allTypes()) {
    if (table->kind == TypeKind::enumeration) continue;
    Wrapper const wrapper = sample(table->fwkType(), 0);
    for (MoxType::AttributeQueue::IteratorConst it(table->fwkType()->attributeQ()); it.entry;
         ++it) {
      MoxAttr const& attr = *it.ptr();
      SCOPED_TRACE(table->fullName + ("." + attr.name()));
      EXPECT_EQ(wrapper->attributeId(attr.name()), attr.id());
      // For an attribute with id 0 just the lookup of its name is checked; the checks below need
      // an id that can be asked for.
      if (attr.id() == 0) continue;
      std::string const needsList = "type Mox::GenericIf::List_";
      // Op 0 is sent without arguments. A function then complains that its list of arguments is
      // missing; an attribute that is not a function may refuse too, but not with this text.
      EXPECT_EQ(attr.isFunction(), refusal([&] { askById(wrapper, attr.id(), 0); }) == needsList);
      AttrTable const* const row = table->attribute(attr.id());
      // An attribute may lack a row in the table, and must then not claim to own objects. One that
      // has arguments needs a row, since the loop below reads it without a check.
      EXPECT_EQ(attr.ownsObjects(), row && row->ownsObjects());
      for (size_t i = 0; i < attr.arguments().size(); ++i) {
        EXPECT_EQ(attr.arguments()[i].type(), row->arguments.begin()[i].type());
      }
    }
  }
  EXPECT_EQ(VlanConfig::_fwkType()->constructorArgs().at(0).type(), VlanId::_fwkType());
}

TEST(GenericIf, GivesTheZeroOfItsTypeForAnAbsentKey) {
  Wrapper const config = wrap(configFactory("snooping"));
  Wrapper const ordered = wrap(make<OrderedIntfCollection>());
  // Deleting what is absent answers just as reading it does: 0 for a number, the constant `router`
  // for the enumeration, and null for an entity. The answer alone therefore can't tell an absent
  // key from a stored zero.
  for (int32_t const op : {Op::get, Op::del}) {
    EXPECT_EQ(unwrap<uint32_t>(ask(config, "intfRestartQueryTime", op, wrap(7u))), 0u);
    EXPECT_EQ(textOf(ask(ordered, "intf", op, wrap(port1))), "'router'");
    EXPECT_EQ(ask(config, "vlanConfig", op, wrap(VlanId(10))), nullptr);
    EXPECT_EQ(ask(config, "globalQuerierConfig", op), nullptr);
  }
  // `contains` does tell them apart. It also shows that the reads and deletions above have not
  // added a member for key 10.
  EXPECT_FALSE(unwrap<bool>(ask(config, "vlanConfig", Op::contains, wrap(VlanId(10)))));
}

TEST(GenericIf, KeepsItsObjectAndSharesItWithAClone) {
  auto const config = configFactory("snooping");
  Wrapper const vlan = MoxType::genericIf(config->vlanConfigIs(10).ptr(), true);
  Ptr<GenericIf const> const clone = std::as_const(*vlan).clone();
  // The collection lets go of the entity, but the wrapper holds a reference of its own, so the
  // attributes can still be read and the clone still leads to the same object.
  config->vlanConfigDel(10);
  EXPECT_EQ(textOf(get(vlan, "vlanId")), "10");
  EXPECT_TRUE(clone->isConst());
  EXPECT_EQ(unwrap<VlanConfig>(clone), unwrap<VlanConfig>(vlan));
  EXPECT_FALSE(wrap(config)->clone()->isConst() || wrap(7u)->clone()->isConst());

  // The clone of a list is shallow: its first element is the same wrapper, not a clone of it.
  Wrapper const list = listOf({vlan});
  EXPECT_EQ(ptrCast<GenericIf::List_>(list->clone())->list().head->value, vlan);
}

// A wrapper of an object can be given another object, or none. Once it is empty, a request must
// end in the `type` error and not in a read through a null pointer.
TEST(GenericIf, RaisesTheTypeErrorOnceItIsEmptied) {
  auto const other = configFactory("of another type");
  struct Case {
    ObjectPtr first, second;
    char const* collection;
  };
  for (Case const& c : {Case{vlanConfigFactory(1), vlanConfigFactory(2), "routerIntf"},
                        Case{make<Bogon>(), make<Bogon>(), "ipGroup"},
                        Case{make<IntfCollection>(), make<IntfCollection>(), "intf"}}) {
    auto const wrapper = ptrCast<GenericIfObject>(MoxType::genericIf(c.first.ptr(), true));
    std::string const error = std::string("type ") + c.first->fwkType()->name().charPtr();
    // An object of another type empties the wrapper just as null does. The second round begins
    // with an empty wrapper, so it also shows that `objIs` can fill it again.
    for (PtrInterface* const none : {static_cast<PtrInterface*>(nullptr), ObjectPtr(other).ptr()}) {
      // The wrapper is const, but that protects the object and not the choice of the object, so
      // `objIs` is still allowed.
      wrapper->objIs(c.second.ptr());
      EXPECT_EQ(unwrap<PtrInterface>(wrapper), c.second);
      wrapper->objIs(none);
      EXPECT_REFUSED(ask(wrapper, c.collection, Op::count), error);
      EXPECT_REFUSED(ask(wrapper->clone(), c.collection, Op::count), error);
      EXPECT_REFUSED(wrapper->attributeIteratorConst(wrapper->attributeId(c.collection)), error);
      EXPECT_REFUSED(wrapper->voidPtrIs(wrapper->type()), error);
      EXPECT_EQ(wrapper->strRep(), "null");
    }
    // Each object is left with the one reference in `c`, 1 + 1 = 2, while the wrapper is still
    // alive. A count above 2 would mean that `objIs` had kept an object it was told to drop.
    EXPECT_EQ(c.first->references() + c.second->references(), 2u);
  }
  Wrapper const vlan = wrap(vlanConfigFactory(1));
  // `notifierIs` follows the same rule: a notifier of the wrong type leaves the wrapper empty.
  vlan->notifierIs(other);
  EXPECT_REFUSED(get(vlan, "unlimitedGroups"), "type VlanConfig");
}

TEST(GenericIf, ReachesTheBaseOfAMultiplexerAndTheOverridesOfAHost) {
  struct Port : Kivu::PortVlanMultiplexer {
    Port() : PortVlanMultiplexer(port1, nullptr) {}
    // Adds one so that the result shows which function ran: 7 is set through the wrapper and 8 is
    // stored, so the call has gone through the override.
    void defaultVlanIs(uint16_t vlan) override { PortVlanMultiplexer::defaultVlanIs(vlan + 1); }
    void handleTxPkt(VlanId vlan, Ptr<Kivu::Pkt> const& frame) override {
      sent.push_back({vlan, frame});
    }
    std::vector<std::pair<VlanId, Ptr<Kivu::Pkt>>> sent;
  };
  auto const port = make<Port>();
  set(wrap(port), "defaultVlan", wrap(uint16_t{7}));
  EXPECT_EQ(port->defaultVlan(), 8);

  auto const wrapper = ptrCast<GenericIfPtrInterface>(MoxType::genericIf(port.ptr(), true));
  // The base wrapper stands for the same object and stays const, but it knows just the attributes
  // of the base type and does not lead back to the derived one.
  Wrapper const base = wrapper->baseGenericIf();
  EXPECT_TRUE(base->isConst());
  EXPECT_EQ(unwrap<Kivu::VlanPktMultiplexer>(wrapper), port);
  EXPECT_REFUSED(base->voidPtrIs(Port::_fwkType()), "type VlanPktMultiplexer");
  EXPECT_REFUSED(base->attributeId("defaultVlan"), "unknownAttr defaultVlan");
  Wrapper const frame = sample(Kivu::Pkt::_fwkType(), 0);
  get(wrapper, "handleTxPkt", listOf({wrap(VlanId(5)), frame}));
  get(base, "handleTxPkt", listOf({wrap(VlanId(6))}));
  // Both calls end in the override of `Port`, even the one made through the base wrapper. The
  // second call leaves out its last argument, which arrives as a null pointer. A const wrapper
  // does not prevent these calls, as they are sent as reads.
  EXPECT_EQ(port->sent, decltype(port->sent)({{5, unwrap<Kivu::Pkt>(frame)}, {6, nullptr}}));
}

TEST(GenericIf, NeedsTheConfigurationOfAContextStatus) {
  auto const protocol = igmpProtocolStatusFactory("igmp");
  // The configuration is checked before anything is added, so the refusal leaves the map empty.
  EXPECT_REFUSED(set(wrap(protocol), "contextStatus", listOf({nullptr})), "type config");
  EXPECT_EQ(protocol->contextStatusMap().count, 0u);

  // The direct C++ call does accept a null configuration. Such a status reads 0 for the configured
  // value, and refuses to set it because there is no place to store it.
  Wrapper const bare = wrap(protocol->contextStatusIs(nullptr));
  EXPECT_EQ(unwrap<uint32_t>(get(bare, "configuredRobustness")), 0u);
  EXPECT_REFUSED(set(bare, "configuredRobustness", wrap(4u)), "type configuredRobustness");

  auto const config = make<IgmpContextConfig>(nullptr, 10);
  Wrapper const context = set(wrap(protocol), "contextStatus", listOf({wrap(config)}));
  auto const client = RecordingClient::of(context);
  set(context, "configuredRobustness", wrap(4u));
  // The status passes the value on to its configuration, and its own `robustness` then follows: 4
  // in both places.
  EXPECT_EQ(config->robustness(), 4u);
  EXPECT_EQ(unwrap<uint32_t>(get(context, "robustness")), 4u);
  // This is a different object with the same number 10, so it collides with the status that
  // already exists. The error is the one from the factory, not a `GenericIfException`.
  Wrapper const another = wrap(make<IgmpContextConfig>(nullptr, 10));
  EXPECT_THROW(set(wrap(protocol), "contextStatus", listOf({another})), NameInUseException);
  unwrap<IgmpContextStatus>(context)->robustnessIs(9);
  EXPECT_EQ(client->heard(), Changes{"robustness"}) << "only the entity's own mutator announces it";
}

TEST(GenericIf, ComparesAndChangesItsOwnCopyOfAValue) {
  Range const range(IpAddr(1), IpAddr(9));
  Wrapper const wrapper = Range::_fwkType()->genericIf(&range, true);
  // Equality is that of the type itself: ranges that start at 1 and at 5 are equal because both
  // end at 9, while 1 to 8 differs from 1 to 9.
  Wrapper const isEqual = askById(wrapper, 0, Op::equals, wrap(Range(IpAddr(5), IpAddr(9))));
  EXPECT_TRUE(unwrap<bool>(isEqual) && isEqual->isConst());
  EXPECT_FALSE(unwrap<bool>(askById(wrapper, 0, Op::equals, wrap(Range(IpAddr(1), IpAddr(8))))));
  // The other operand of `equals` belongs in the index. Given as the argument instead, it is not
  // looked at and the operand counts as missing.
  EXPECT_REFUSED(wrapper->attributeOp(Op(0, Op::equals), nullptr, wrapper), "type moxOpArg");
  EXPECT_REFUSED(askById(wrapper, 0, Op::equals, wrap(true)), "type bool");
  // The wrapper is compared with itself and still is not equal, because NaN differs from NaN. A
  // shortcut that compares addresses first would break this.
  Wrapper const notANumber = wrap(IgmpV3ModeState({}, std::numeric_limits<double>::quiet_NaN()));
  EXPECT_FALSE(unwrap<bool>(askById(notANumber, 0, Op::equals, notANumber)));

  Wrapper const clone = wrapper->clone();
  // `valIs` replaces the whole value even in a const wrapper. The clone has a copy of its own and
  // keeps 1 to 9, and a value of another type is refused without a conversion.
  wrapper->valIs(Range());
  EXPECT_REFUSED(wrapper->valIs(7u), "type Range");
  EXPECT_EQ(unwrap<Range>(wrapper).highAddr(), IpAddr());
  EXPECT_TRUE(clone->isConst() && unwrap<Range>(clone) == range);

  Wrapper const key = Proxy::PortKey::_fwkType()->genericIf("Vlan10Ethernet1", true);
  get(key, "handleInit", listOf({wrap(String8("Vlan20Ethernet2"))}));
  // VLAN 0 is out of range. The failed call must leave the key as it was, which the text below
  // confirms with VLAN 20 and not 10 or 0.
  EXPECT_THROW(get(key, "handleInit", listOf({wrap(String8("Vlan0"))})), RangeException);
  EXPECT_EQ(textOf(key), "Vlan20Ethernet2");

  Ptr<GenericIf const> const heard = key->clone();
  EXPECT_EQ(unwrap<VlanId>(heard->attributeOp(Op(2, Op::get), nullptr, nullptr)), VlanId(20));
  // The wrapper itself is not const, but it is reached through a pointer to const. That alone is
  // enough to refuse a change, while a read as above is allowed.
  Ptr<GenericIf const> const notConst = wrap(Proxy::PortKey());
  EXPECT_REFUSED(notConst->attributeOp(Op(2, Op::set), nullptr, wrap(VlanId(5))), constError);
}

TEST(GenericIf, AnswersEveryOpOnAnEnumerationWithACopy) {
  VlanState const number = VlanState(7);
  Wrapper const wrapper = typeOf<VlanState>()->genericIf(&number, true);
  // The op, the index and the argument are all ignored here, even with op 128: the answer is a new
  // wrapper that is not const, and the original keeps its number.
  for (int32_t const op : {0, 1, 100, 128, 129}) {
    Wrapper const copy = ask(wrapper, "value", op, wrap(true), wrap(vlanStateDisabled));
    EXPECT_EQ(textOf(copy), "'VlanState(7)'");
    EXPECT_TRUE(copy != wrapper && !copy->isConst());
  }
  EXPECT_EQ(unwrap<VlanState>(wrapper), number);
  EXPECT_REFUSED(askById(wrapper, 0, Op::equals, wrapper), "unknownAttr VlanState");

  // The number 7 is stored although it has no name among the constants, and it comes back as 7.
  // Code that reads such an attribute can't rely on finding a named constant.
  Wrapper const vlan = wrap(vlanConfigFactory(10));
  set(vlan, "enabled", wrapper);
  EXPECT_EQ(textOf(get(get(vlan, "enabled")->clone(), "value")), "'VlanState(7)'");
}

TEST(Factories, RefuseWhatATypeIsNotMadeFrom) {
  auto const vlan = vlanConfigFactory(10);
  void const* const noAddress = nullptr;
  // A value can't be made from a null address, so this is refused. An enumeration below takes the
  // same null and gives a default constant.
  EXPECT_REFUSED(VlanConfig::_fwkType()->genericIf(noAddress, false), "type VlanConfig");
  EXPECT_REFUSED(Range::_fwkType()->genericIf_(vlan.ptr(), false), "type Range");
  EXPECT_REFUSED(GenericIf::List::_fwkType()->genericIf("", false), "type List");
  // An object of another type gives null here and not an error, the same answer as for a null
  // object. A caller must check the result before using it.
  EXPECT_EQ(Config::_fwkType()->genericIf_(vlan.ptr(), false), nullptr);
  EXPECT_EQ(Config::_fwkType()->genericIf_(nullptr, false), nullptr);

  EXPECT_EQ(textOf(typeOf<MulticastRouterType>()->genericIf(noAddress, false)),
            "'multicastRouterTypePim'");
  // An empty list of arguments makes the default value, which for both types is VLAN 1. Values
  // that take no arguments refuse a list with one in it, and the error names the type.
  EXPECT_EQ(textOf(Proxy::PortKey::_fwkType()->genericIf(listOf({}).ptr(), false)), "Vlan1");
  EXPECT_EQ(textOf(VlanId::_fwkType()->genericIf(listOf({}).ptr(), false)), "1");
  EXPECT_REFUSED(VlanId::_fwkType()->genericIf(listOf({wrap(7u)}).ptr(), false),
                 "unknownArg VlanId");
}

TEST(Factories, FindAnObjectByItsTextWhileItLives) {
  MoxType const* const type = VlanConfig::_fwkType();
  auto vlan = vlanConfigFactory(10);
  String8 const text = wrap(vlan)->strRep();
  // The text of an object carries its type, so it is refused by any other type than its own, even
  // while the object is alive.
  EXPECT_THROW(Config::_fwkType()->genericIf(text, false), RangeException);
  EXPECT_REFUSED(
      type->genericIf(text + "x", false),
      format("range junk at column %u deserializing %sx", text.length(), text.charPtr()).charPtr());
  // This drops the last reference, as the wrapper that gave the text was a temporary. The text is
  // still well formed, so it now reads as null and not as an error.
  vlan = nullptr;
  EXPECT_EQ(type->genericIf(text, false), nullptr);
  EXPECT_EQ(type->genericIf("null", false), nullptr);
}

TEST(Factories, ReadEveryTextBackAndSurviveEveryPartOfIt) {
  std::vector<MoxType const*> types = {
      typeOf<bool>(),      typeOf<uint8_t>(),  typeOf<uint16_t>(),
      typeOf<uint32_t>(),  typeOf<double>(),   typeOf<String8>(),
      typeOf<Name>(),      typeOf<IpAddr>(),   typeOf<Kivu::EthAddr>(),
      typeOf<IntfId>(),    typeOf<VlanId>(),   typeOf<Bridging::VlanIdOrNone>(),
      typeOf<Kivu::Pam>(), typeOf<Kivu::Pkt>()};
  for (TypeTable* const table : allTypes()) {
    bool const hasNoFields = table->kind == TypeKind::value && table->arguments.size() == 0;
    if (!hasNoFields) types.push_back(table->fwkType());
  }
  for (MoxType const* const type : types) {
    for (int const n : {0, 1}) {
      Wrapper const original = sample(type, n);
      // `original` must stay alive until the text is read back, since the text of an object finds
      // it just while it lives. That is also why the held values can be compared: an object is
      // found again, not copied.
      String8 const text = original->strRep();
      SCOPED_TRACE(text);
      Wrapper const read = type->genericIf(text, n == 1);
      EXPECT_EQ(read->type(), type);
      EXPECT_EQ(read->isConst(), n == 1);
      EXPECT_EQ(read->strRep(), text);
      EXPECT_EQ(read->heldValue(), original->heldValue());
      // The interface of a port key takes all the rest of its text.
      if (type != Proxy::PortKey::_fwkType()) {
        EXPECT_THROW(type->genericIf(text + ")", false), RangeException) << "junk is refused";
      }
      // Cuts the text at each length from 0 up. A part may be valid by itself, as "1" is of "10",
      // or be refused with a range error; a different error, or a read past the end, is what this
      // guards against.
      for (uint32_t length = 0; length < text.length(); ++length) {
        EXPECT_THAT(refusal([&] { type->genericIf(text.substr(0, length), false); }),
                    testing::AnyOf("", testing::StartsWith("range ")));
      }
    }
  }
}

TEST(WrapperMemory, IsGivenBackAtTheEndOfAThread) {
  auto const useWrappers = [](void*) {
    // All 40 are alive at once, so their memory can't be one block used again and again, and they
    // are released together when the function returns.
    std::vector<Wrapper> wrappers(40);
    for (Wrapper& wrapper : wrappers) wrapper = wrap(7u);
  };
  pthread_key_t cleanUp;
  // The function runs at the end of a thread that has set a value other than null for the key,
  // which is why the second thread stores an address it never reads.
  ASSERT_EQ(pthread_key_create(&cleanUp, useWrappers), 0);
  std::function<void()> const threads[] = {
      [&] { useWrappers(nullptr); },
      // This thread makes its first wrapper when its `thread_local` variables are gone.
      [&] { pthread_setspecific(cleanUp, &cleanUp); },
  };
  for (auto const& thread : threads) {
    // The first run is not measured. It takes up what is allocated once for the whole process,
    // which would otherwise count as a loss.
    std::thread(thread).join();
    size_t const before = mallinfo2().uordblks;
    for (int n = 0; n < 100; ++n) std::thread(thread).join();
    // The limit is less than one wrapper for each of the 100 threads. Keeping a single wrapper per
    // thread would already reach it, and keeping all 40 would exceed it 40 times.
    EXPECT_LT(mallinfo2().uordblks, before + 100 * sizeof(GenericIfValue));
  }
  // The key may go just now that all threads have been joined: without it, their function would
  // not run.
  pthread_key_delete(cleanUp);
}

}  // namespace
}  // namespace Mox
