/*
 * Checks how a change of an entity reaches the clients of its wrappers: at once, merged into a
 * replay after a hold, or not at all once a wrapper is dropped, switched off or moved to another
 * entity. Most tests change the fixture's VLAN configuration directly and compare what the
 * recording client has heard. Reading heard() also empties the record, so each expectation covers
 * only the changes since the last reading. Expected replays are built from the attribute table,
 * whose order a replay follows.
 */
#include "IgmpProfile.h"
#include "IgmpQuerier.h"
#include "IgmpSnoopingConfig.h"
#include "PortVlanPam.h"
#include "reflection/testing/Requests.h"

namespace Mox {
namespace {

using namespace Bridging::IgmpSnooping;
using Kivu::IntfId;
using Kivu::IpAddr;

IntfId const a("a"), b("b");

class Forwarding : public testing::Test {
 protected:
  // A wrapper listens through its adapter, so this counts the wrappers of the entity that have an
  // adapter and are switched on.
  uint32_t listeners() const { return vlan->moxNotifiees().count; }

  /** What a replay of any attribute tells, in the order of the model: every single attribute that
   *  can change, and the given changes of collections. */
  static Changes everything(Changes const& ofCollections) {
    Changes all;
    for (AttrTable const& a : VlanConfig::moxTable.attributes) {
      bool const isSetHere = a.access.set && !a.isCollection() && a.kind != AttrKind::alias;
      if (isSetHere || a.kind == AttrKind::child) all.push_back(a.name);
      for (std::string const& change : ofCollections) {
        // Compares the part before the bracket: "switchPort['b']" belongs to the attribute
        // switchPort. Without a bracket, find gives npos and the whole text is compared.
        if (change.substr(0, change.find('[')) == a.name) all.push_back(change);
      }
    }
    return all;
  }
  static Changes allCollections() {
    Changes names;
    for (AttrTable const& a : VlanConfig::moxTable.attributes) {
      if (a.isCollection()) names.push_back(a.name);
    }
    return names;
  }

  // The order of these members matters: the wrapper is made from the entity, and the client is
  // attached to the wrapper.
  Ptr<VlanConfig> const vlan = vlanConfigFactory(10);
  Wrapper wrapper = wrap(vlan);
  Ptr<RecordingClient> client = RecordingClient::of(wrapper);
};

TEST_F(Forwarding, ListensOnlyWhileAWrapperIsAskedTo) {
  // This wrapper gets no client and never holds back, so it has no adapter and is missing from the
  // counts below.
  Wrapper const idle = wrap(vlan);
  Wrapper const clone = wrapper->clone();
  EXPECT_EQ(listeners(), 1u);
  // Holding back calls listen(), which makes an adapter even though the clone has no client.
  clone->holdBackIs(true);
  EXPECT_EQ(listeners(), 2u);
  vlan->maxGroupsIs(1);
  clone->holdBackIs(false);
  EXPECT_EQ(client->heard(), Changes{"maxGroups"}) << "a clone has no client";

  wrapper = nullptr;
  vlan->maxGroupsIs(2);
  EXPECT_EQ(listeners(), 1u);
  EXPECT_EQ(client->heard(), Changes{});
  // Only the fixture's own pointer is left, so the dead wrapper has released its client.
  EXPECT_EQ(client->references(), 1u);
}

TEST_F(Forwarding, FollowsAWrapperToAnotherEntity) {
  auto const other = vlanConfigFactory(20);
  // The adapter moves along with the wrapper, so the client need not be attached again.
  wrapper->notifierIs(other);
  vlan->maxGroupsIs(1);
  other->routerIntfIs(a, true);
  EXPECT_EQ(client->heard(), Changes{"routerIntf['a']"});
  // Following null leaves the adapter and the client in place but unregistered, so a later
  // notifierIs can resume.
  wrapper->notifierIs(nullptr);
  EXPECT_EQ(other->moxNotifiees().count + listeners(), 0u);
  wrapper->notifierIs(vlan);
  vlan->maxGroupsIs(2);
  EXPECT_EQ(client->heard(), Changes{"maxGroups"});
}

TEST_F(Forwarding, TellsOfWhatFunctionsAndHandWrittenMutatorsChange) {
  auto const profile = IgmpProfile::profileFactory("profile");
  // A function is called with the op get, which is 0 and below set, 128. A const wrapper therefore
  // lets addRange through, and its client hears the change.
  Wrapper const constProfile = MoxType::genericIf(profile.ptr(), true);
  constProfile->clientIs(client);
  Wrapper const range = wrap(IgmpProfile::Range(IpAddr(1), IpAddr(9)));
  get(constProfile, "addRange", listOf({range}));
  EXPECT_EQ(client->heard(), Changes{"ranges[" + textOf(range) + "]"});

  Wrapper const querier = wrap(Igmp::querierConfigFactory("querier"));
  querier->clientIs(client);
  // The second round sets the value that is already there, and the client hears of one change
  // only.
  for (int n = 0; n < 2; ++n) set(querier, "primaryVlan", wrap(Bridging::VlanIdOrNone(10)));
  EXPECT_EQ(client->heard(), Changes{"primaryVlan"});
}

TEST_F(Forwarding, IsSwitchedOffAndOnAlsoAfterARevival) {
  uint16_t limit = 0;
  auto const hears = [&] {
    // The number rises with each call, because setting an equal value might not count as a change.
    vlan->maxGroupsIs(++limit);
    bool const hasHeard = !client->heard().empty();
    // A switched-off adapter leaves the entity's listeners, so the count is 1 when the change is
    // heard and 0 otherwise.
    EXPECT_EQ(listeners(), hasHeard);
    return hasHeard;
  };
  wrapper->moxDoZombieReactors(true);
  EXPECT_TRUE(wrapper->moxMarkedForDeletion());
  EXPECT_FALSE(hears());
  wrapper->moxDoZombieReactors(false);
  EXPECT_TRUE(hears());
  wrapper->hasNotificationActiveIs(false);
  // Returns early because the mark is already false. Otherwise reviving would switch the
  // notification on.
  wrapper->moxDoZombieReactors(false);
  EXPECT_FALSE(hears()) << "a wrapper that is not marked is not revived";
  wrapper->hasNotificationActiveIs(true);
  EXPECT_TRUE(hears());

  wrapper = wrap(vlan);
  wrapper->hasNotificationActiveIs(false);
  // The adapter is first made here and must take over the wrapper's state, which is already off.
  wrapper->clientIs(client);
  EXPECT_FALSE(hears());
  wrapper->hasNotificationActiveIs(true);
  EXPECT_TRUE(hears());
}

TEST_F(Forwarding, EndsWithTheEntityOfAWeakWrapper) {
  wrapper = wrap(vlanConfigFactory(20));
  wrapper->clientIs(client);
  set(wrapper, "vlanQuerierConfig", listOf({}));
  // The wrapper held the only counted reference, so making it weak ends the entity. The adapter's
  // onZeroReferences switches the notification off before the child created above is torn down.
  wrapper->isWeakReferenceIs(true);
  EXPECT_FALSE(wrapper->hasNotificationActive());
  EXPECT_EQ(client->heard(), Changes{"vlanQuerierConfig"}) << "the teardown is not heard";
  EXPECT_REFUSED(get(wrapper, "maxGroups"), "type VlanConfig");
}

TEST_F(Forwarding, MergesWhatIsHeldBack) {
  auto const routers = [&](int count) {
    // Notifies for a once and then for b. The counts 256 and 257 would wrap an 8-bit counter to 0
    // and 1: the change would be lost, or told with the key b alone. The held count stops at 2
    // instead.
    for (int n = 0; n < count; ++n) vlan->routerIntfNotify(n == 0 ? a : b);
  };
  auto const pend = [&](auto... ids) { (wrapper->pendingAttributeIs(ids), ...); };
  AttributeId const maxGroups = wrapper->attributeId("maxGroups");
  Changes const withoutKeys = everything(allCollections());
  // One pending id replays that attribute, two different ids become anyAttribute, and -2u outranks
  // both. A collection that is pending without a counted key, as after pend(routerIntf), has
  // nothing to tell unless -2u is pending.
  std::pair<std::function<void()>, Changes> const cases[] = {
      {[&] {}, {}},
      {[&] { vlan->maxGroupsIs(1), vlan->maxGroupsIs(2); }, {"maxGroups"}},
      {[&] { routers(1); }, {"routerIntf['a']"}},
      {[&] { routers(2); }, {"routerIntf"}},
      {[&] { routers(256); }, {"routerIntf"}},
      {[&] { routers(257); }, {"routerIntf"}},
      {[&] { routers(2), vlan->switchPortIs(b, true); },
       everything({"routerIntf", "switchPort['b']"})},
      {[&] { pend(maxGroups, maxGroups); }, {"maxGroups"}},
      {[&] { pend(wrapper->attributeId("vlanId")); }, {}},
      {[&] { pend(wrapper->attributeId("routerIntf")); }, {}},
      {[&] { pend(-1u, maxGroups); }, everything({})},
      {[&] { routers(1), pend(-2u); }, withoutKeys},
      {[&] { pend(-2u, -1u, maxGroups); }, withoutKeys},
  };
  for (auto const& [change, replay] : cases) {
    wrapper->holdBackIs(true);
    change();
    EXPECT_EQ(client->heard(), Changes{});
    wrapper->holdBackIs(false);
    EXPECT_EQ(client->heard(), replay);
    EXPECT_EQ(wrapper->pendingAttribute(), 0u);
  }
}

TEST_F(Forwarding, NeverHoldsBackTheChangeOfAWholeCollection) {
  wrapper->holdBackIs(true);
  // No key is passed, so there is none to merge, and the adapter delivers at once although the
  // wrapper holds back.
  vlan->moxNotifiees().notify(*vlan, wrapper->attributeId("routerIntf"));
  EXPECT_EQ(client->heard(), Changes{"routerIntf"});
}

TEST_F(Forwarding, LosesNoHeldKeyToWhatAHandlerDoesInAReplay) {
  auto const replayWith = [&](std::function<void()> const& action) {
    wrapper->holdBackIs(true);
    vlan->switchPortNotify(a);
    // Makes the replay visit all attributes, so that the action runs at the first of them, while
    // the key 'a' of switchPort is still held.
    wrapper->pendingAttributeIs(GenericIf::anyAttribute);
    client->atNextChange = action;
    wrapper->holdBackIs(false);
    return client->heard();
  };
  Changes expected = everything({"switchPort['a']"});
  EXPECT_EQ(replayWith([] { throw std::runtime_error("a client fails"); }), expected);

  // After the first change the rest is offered again and held back again, with its key. Several
  // ids are then pending, which makes anyAttribute, so the next replay tells of the first
  // attribute once more.
  EXPECT_EQ(replayWith([&] { wrapper->holdBackIs(true); }), Changes{expected.front()});
  wrapper->holdBackIs(false);
  EXPECT_EQ(client->heard(), expected);

  // Holding back is already off when the handler notifies, so 'b' is delivered at once, right
  // after the first change, and must not replace the held 'a'.
  expected.insert(expected.begin() + 1, "switchPort['b']");
  EXPECT_EQ(replayWith([&] { vlan->switchPortNotify(b); }), expected);
}

TEST_F(Forwarding, HandsAClientsExceptionToTheWrapperAndGoesOn) {
  // The variable is static because the sink is a lambda without captures.
  static Changes traces;
  traceSinkIs([](TraceRecord const& record) { traces.emplace_back(record.text); });
  Wrapper const later = wrap(vlan);
  auto const laterClient = RecordingClient::of(later);
  client->atNextChange = [&] {
    // The adapter's handleChange holds the wrapper until it returns, so the exception can still be
    // handed to it.
    wrapper = nullptr;
    throw std::runtime_error("a client fails");
  };
  vlan->maxGroupsIs(1);
  traceSinkIs(nullptr);
  std::string const id = std::to_string(later->attributeId("maxGroups"));
  EXPECT_THAT(std::exchange(traces, {}),
              testing::ElementsAre(testing::ContainsRegex(id + ".*a client fails")));
  EXPECT_EQ(laterClient->heard(), Changes{"maxGroups"});
}

TEST_F(Forwarding, LetsAHandlerDropEverything) {
  Wrapper key, operand;
  auto const request = [&](char const* name, int32_t op) {
    AttributeId const id = wrapper->attributeId(name);
    // The operand is passed by reference, so a handler that sets it to null empties the argument
    // while the op is still running.
    return wrapper->attributeOp(Op(id, op), op == Op::del ? key.ptr() : nullptr, operand);
  };
  std::function<void()> const ways[] = {
      [&] { unwrap<VlanConfig>(wrapper)->maxGroupsIs(1); },
      [&] {
        wrapper->pendingAttributeIs(GenericIf::anyAttributeAndKey);
        wrapper->holdBackIs(false);
      },
      [&] { EXPECT_EQ(textOf(get(request("ipGroup", Op::set), "addr")), "'0.0.0.2'"); },
      [&] { EXPECT_EQ(textOf(get(request("ipGroup", Op::del), "addr")), "'0.0.0.1'"); },
  };
  for (auto const& change : ways) {
    for (bool const replacesClient : {false, true}) {
      // The wrapper has the only reference on this entity, so dropping it in the handler may free
      // the entity in the middle of the change.
      wrapper = wrap(vlanConfigFactory(20));
      unwrap<VlanConfig>(wrapper)->ipGroupIs(IpAddr(1));
      String8 const reference = wrapper->strRep();
      key = wrap(IpAddr(1));
      operand = listOf({wrap(IpAddr(2))});
      client = RecordingClient::of(wrapper);
      client->atNextChange = [&] {
        if (replacesClient) wrapper->clientIs(make<RecordingClient>());
        wrapper = key = operand = nullptr;
      };
      change();
      EXPECT_EQ(wrapper, nullptr);
      // The second way replays many attributes, but the adapter finds its wrapper gone after the
      // first and stops.
      EXPECT_THAT(client->heard(), testing::SizeIs(1)) << "a dropped wrapper tells nothing more";
      // The text still refers to the old entity, and a null wrapper shows that it has been freed.
      EXPECT_EQ(VlanConfig::_fwkType()->genericIf(reference, false), nullptr) << "nothing leaks";
    }
  }
}

TEST_F(Forwarding, KeepsTheObjectOfADroppedWrapperUntilAHostsOverrideHasReturned) {
  static Changes events;
  struct Manager : Kivu::PortVlanPamManager {
    Manager() : PortVlanPamManager("ports") { multiplexerIs(a, this); }
    ~Manager() override { events.push_back("destroyed"); }
    Ptr<Kivu::PortVlanMultiplexer> multiplexerDel(IntfId intf) override {
      auto const removed = PortVlanPamManager::multiplexerDel(intf);
      // By now the client has dropped the wrapper. The request must still keep the manager alive,
      // or "destroyed" would come first.
      events.push_back("deleted");
      return removed;
    }
  };
  wrapper = wrap(make<Manager>());
  RecordingClient::of(wrapper)->atNextChange = [&] { wrapper = nullptr; };
  ask(wrapper, "multiplexer", Op::del, wrap(a));
  EXPECT_EQ(std::exchange(events, {}), (Changes{"deleted", "destroyed"}));
}

TEST_F(Forwarding, PassesOverAWrapperThatAnEarlierHandlerHasDroppedOrSwitchedOff) {
  Wrapper dropped = wrap(vlan);
  Wrapper const switchedOff = wrap(vlan);
  auto const laterClient = RecordingClient::of(dropped);
  switchedOff->clientIs(laterClient);
  // The fixture's client was attached first, so it is told before the other two wrappers, which
  // share laterClient.
  client->atNextChange = [&] {
    dropped = nullptr;
    switchedOff->hasNotificationActiveIs(false);
  };
  vlan->maxGroupsIs(1);
  EXPECT_EQ(laterClient->heard(), Changes{});
}

}  // namespace
}  // namespace Mox
