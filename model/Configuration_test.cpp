// What holds for every type of the model, shown on the configuration of snooping.

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <sstream>
#include <thread>

#include "IgmpProfile.h"
#include "IgmpQuerier.h"
#include "IgmpSnoopingConfig.h"
#include "IgmpSnoopingStatus.h"
#include "PortVlanPam.h"
#include "ProxyTypes.h"
#include "model/testing/Recorder.h"

namespace Bridging::IgmpSnooping {
namespace {

using Mox::make;
using Mox::Ptr;
using testing::ElementsAre;

Kivu::IntfId const port1("port1");
// The inner quotes belong to the text form that is parsed here.
Kivu::IpAddr const group1 = Mox::strepToValue<Kivu::IpAddr>("'225.0.0.1'");

// A child must know its parent and its attribute by the time the handler runs, so that a listener
// can use it at once.
TEST(Configuration, AnnouncesChildrenThatAreComplete) {
  struct Listener : Recorder<Config> {
    using Recorder::Recorder;
    void onVlanConfig(VlanId vlan) override {
      auto const config = Mox::ptrCast<Config const>(notifier());
      auto const child = config->vlanConfig(vlan);
      // Deletions call the same handler. The child can no longer be found then, and there is
      // nothing to check.
      if (!child) return;
      EXPECT_EQ(child->parent(), config);
      EXPECT_EQ(child->parentAttrId(), 266u);
      ++seen;
    }
    int seen = 0;
  };
  auto const config = configFactory("snooping");
  auto const listener = make<Listener>(config);

  Ptr<VlanConfig> const vlan = config->vlanConfigIs(10);
  EXPECT_EQ(config->vlanConfigIs(10), vlan);
  // 0 and 4095 are the ends of the 12-bit range of VLAN numbers. Both are kept and announced like
  // other keys.
  config->vlanConfigIs(VlanId::raw(0));
  config->vlanConfigIs(VlanId::raw(4095));
  EXPECT_EQ(config->vlanConfigDel(10), vlan);
  EXPECT_EQ(vlan->parent(), nullptr);
  EXPECT_EQ(config->vlanConfigDel(10), nullptr);
  // `vlan` still holds the deleted child, so its address cannot be used again and a different
  // pointer proves a new object.
  EXPECT_NE(config->vlanConfigIs(10), vlan);

  // The five calls that make or ask for a child count, and so does the first deletion. The second
  // deletion finds nothing and does not count.
  EXPECT_EQ(config->writeCounter(), 6u);
  // Seen for 10, 0, 4095 and the new 10. The list below has a fifth entry for the deletion of 10,
  // and none for the repeated `vlanConfigIs(10)`.
  EXPECT_EQ(listener->seen, 4);
  EXPECT_THAT(listener->heard(), ElementsAre("vlanConfig[10]", "vlanConfig[0]", "vlanConfig[4095]",
                                             "vlanConfig[10]", "vlanConfig[10]"));
}

TEST(Configuration, AnnouncesChildrenThatHaveLeftWithoutAParent) {
  struct Listener : Recorder<Config> {
    using Recorder::Recorder;
    void onVlanConfig(VlanId) override { EXPECT_EQ(vlan->parent(), nullptr); }
    void onGlobalQuerierConfig() override { EXPECT_EQ(querier->parent(), nullptr); }
    // These references keep the children alive after they have been removed, so that the handlers
    // can still ask for their parent.
    Ptr<VlanConfig> vlan;
    Ptr<GlobalQuerierConfig> querier;
  };
  auto const config = configFactory("snooping");
  // Both children are made before the listener exists. Otherwise the handlers would run while
  // `vlan` and `querier` are still null.
  config->vlanConfigIs(10);
  config->globalQuerierConfigIs();
  auto const listener = make<Listener>(config);
  listener->vlan = config->vlanConfig(10);
  listener->querier = config->globalQuerierConfig();
  config->vlanConfigDel(10);
  config->globalQuerierConfigDel();
  EXPECT_THAT(listener->heard(), ElementsAre("vlanConfig[10]", "globalQuerierConfig"));
}

// The steps run in order on one object, and each builds on the state that the earlier ones left.
// Writing the present value does nothing: 2 is the initial robustness, and -0.0 equals the 0 that
// is stored, whose sign therefore stays. NaN does not equal itself, so writing it twice counts and
// announces twice.
TEST(Configuration, CountsAndAnnouncesOnlyWhatChanges) {
  struct {
    std::function<void(Config&)> act;
    uint32_t writes;
    uint32_t accesses;
    // Null stands for a step that must not notify.
    char const* heard = nullptr;
  } const steps[] = {
      {[](auto& c) { c.robustnessIs(2); }, 0, 0},
      {[](auto& c) { c.robustnessIs(0); }, 1, 0, "robustness"},
      {[](auto& c) { EXPECT_EQ(c.robustness(), 0u); }, 0, 1},
      {[](auto& c) { EXPECT_EQ(c.robustnessDefault(), 2u); }, 0, 1},
      {[](auto& c) { c.restartQueryIntervalIs(-0.0); }, 0, 0},
      {[](auto& c) { EXPECT_FALSE(std::signbit(c.restartQueryInterval())); }, 0, 1},
      {[](auto& c) { c.restartQueryIntervalIs(NAN); }, 1, 0, "restartQueryInterval"},
      {[](auto& c) { c.restartQueryIntervalIs(NAN); }, 1, 0, "restartQueryInterval"},

      // An entry may hold what a missing one reads as.
      {[](auto& c) { EXPECT_FALSE(c.switchPort(port1)); }, 0, 1},
      {[](auto& c) { c.switchPortIs(port1, false); }, 1, 0, "switchPort['port1']"},
      {[](auto& c) { c.switchPortIs(port1, false); }, 0, 0},
      {[](auto& c) { EXPECT_FALSE(c.switchPortDel(port1)); }, 1, 0, "switchPort['port1']"},
      {[](auto& c) { EXPECT_FALSE(c.switchPortDel(port1)); }, 0, 0},
      {[](auto& c) { c.intfRestartQueryTimeIs(7, 9); }, 1, 0, "intfRestartQueryTime[7]"},
      {[](auto& c) { EXPECT_EQ(c.intfRestartQueryTime(8), 0u); }, 0, 1},
      {[](auto& c) { EXPECT_EQ(c.intfRestartQueryTimeDel(7), 9u); }, 1, 0,
       "intfRestartQueryTime[7]"},

      // To ask for a child that is there counts, but is no news.
      {[](auto& c) { EXPECT_FALSE(c.vlanConfig(10)); }, 0, 1},
      {[](auto& c) { c.globalQuerierConfigIs(); }, 1, 0, "globalQuerierConfig"},
      {[](auto& c) { c.globalQuerierConfigIs(); }, 1, 0},
      {[](auto& c) { EXPECT_TRUE(c.globalQuerierConfigDel()); }, 1, 0, "globalQuerierConfig"},
      {[](auto& c) { EXPECT_FALSE(c.globalQuerierConfigDel()); }, 0, 0},
      {[](auto& c) { c.vlanConfigDelAll(); }, 0, 0},
      {[](auto& c) { c.zeroReferencesIs(false); }, 0, 0, "5"},
  };
  auto const config = configFactory("snooping");
  auto const listener = make<Recorder<Config>>(config);
  for (auto const& step : steps) {
    // Adds the index of the step to a failure message, since the steps have no names.
    SCOPED_TRACE(&step - steps);
    // The counters keep growing over the steps, so the differences are compared.
    uint32_t const writes = config->writeCounter();
    uint32_t const accesses = config->accessCounter();
    step.act(*config);
    EXPECT_EQ(config->writeCounter() - writes, step.writes);
    EXPECT_EQ(config->accessCounter() - accesses, step.accesses);
    // `heard()` hands over what came since its last call, so each step is compared with its own
    // notifications alone.
    EXPECT_EQ(listener->heard(), step.heard ? Heard{step.heard} : Heard{});
  }
}

// A listener behind the one that changes the value again hears twice, and reads the last value.
TEST(Configuration, MayBeWrittenByAHandler) {
  struct Listener : Recorder<Config> {
    Listener(Ptr<Config> const& c, Heard& h, char const* l)
        : Recorder(c), config(c.ptr()), heard(h), label(l) {}
    void onRobustness() override {
      heard.push_back(label + std::to_string(config->robustness()));
      // The condition on 3 ends the recursion: the nested call arrives here with 5 and writes
      // nothing more.
      if (label == "a" && config->robustness() == 3) config->robustnessIs(5);
    }
    Config* const config;
    Heard& heard;
    std::string const label;
  };
  auto const config = configFactory("snooping");
  Heard heard;
  // `a` is registered first and hears first. The order of the expected texts rests on this.
  auto const a = make<Listener>(config, heard, "a");
  auto const b = make<Listener>(config, heard, "b");
  config->robustnessIs(3);
  // Writing 3 calls `a`, which writes 5 and so starts a nested round that gives a5 and b5. The
  // outer round then goes on to `b`, which reads 5 again.
  EXPECT_THAT(heard, ElementsAre("a3", "a5", "b5", "b5"));
  EXPECT_EQ(config->writeCounter(), 2u);
}

// Iterators keep what they stand on, also when it has left.
TEST(Configuration, DeletesAnEntryOnceThroughAnIterator) {
  auto const config = configFactory("snooping");
  auto const listener = make<Recorder<Config>>(config);
  config->vlanConfigIs(10);
  config->switchPortIs(port1, true);
  // Both iterators are placed on their entries before anything is deleted.
  Config::VlanConfigMap::Iterator vlan(config->vlanConfigMap());
  Config::SwitchPortMap::Iterator port(config->switchPortMap());
  uint32_t const writes = config->writeCounter();
  EXPECT_TRUE(config->vlanConfigDel(vlan));
  EXPECT_TRUE(config->switchPortDel(port));
  // The iterator still holds the entry that has left. The deletion must notice that it is no
  // longer in the collection, return nothing and leave the counter alone.
  EXPECT_FALSE(config->vlanConfigDel(vlan));
  EXPECT_FALSE(config->switchPortDel(port));
  EXPECT_EQ(config->writeCounter(), writes + 2);
  // Two for making the entries and two for deleting them. The repeated deletions are silent.
  EXPECT_EQ(listener->heard().size(), 4u);
}

TEST(Configuration, TellsEveryListenerTheKeyOfAnEntryThatIsGone) {
  struct Listener : Recorder<Config> {
    using Recorder::Recorder;
    // Drops the iterator's hold on the entry in the middle of the announcement, while the second
    // listener has yet to receive the key.
    void onSwitchPort(Kivu::IntfId) override { it->entry = nullptr; }
    Config::SwitchPortMap::Iterator* it = nullptr;
  };
  auto const config = configFactory("snooping");
  // The entry is made before the listeners, so the deletion is the one event that they hear, and
  // `it` is not null when the handler runs.
  config->switchPortIs(Kivu::IntfId("a port with a long name"), true);
  // The order matters: `first` must let go of the entry before `second` turns the key into text.
  auto const first = make<Listener>(config);
  auto const second = make<Recorder<Config>>(config);
  Config::SwitchPortMap::Iterator it(config->switchPortMap());
  first->it = &it;
  EXPECT_TRUE(config->switchPortDel(it));
  EXPECT_THAT(second->heard(), ElementsAre("switchPort['a port with a long name']"));
}

// Keys that are passed by reference may be those of the entry itself.
TEST(Configuration, TellsEveryListenerTheKeyOfAnEntryThatAHandlerDeletes) {
  using Proxy::AdapterVlanConfig;
  struct Listener : Recorder<AdapterVlanConfig> {
    Listener(Ptr<AdapterVlanConfig> const& c) : Recorder(c), config(c.ptr()) {}
    // Deletes the entry whose key is being announced. The deletion calls this handler again, but
    // then finds no entry and stays silent, which ends the recursion.
    void onHostKey(Proxy::PortKey const& key) override { config->hostKeyDel(key); }
    AdapterVlanConfig* const config;
  };
  // Two ways to start an announcement: a change of the value, and a notification without a change.
  std::function<void(AdapterVlanConfig&, Proxy::PortKey const&)> const announcements[] = {
      [](auto& config, auto& key) { config.hostKeyIs(key, true); },
      [](auto& config, auto& key) { config.hostKeyNotify(key); },
  };
  for (auto const& announce : announcements) {
    auto const config = make<AdapterVlanConfig>(10);
    Proxy::PortKey const key("Vlan10Ethernet1");
    // The entry starts as false, so that writing true is a change. It exists before the listeners,
    // which keeps its creation out of what they hear.
    config->hostKeyIs(key, false);
    auto const first = make<Listener>(config);
    auto const second = make<Recorder<AdapterVlanConfig>>(config);
    // Passes the key inside the entry and not the local `key`. The reference would dangle if the
    // deletion freed the entry while the announcement still used it.
    announce(*config, config->hostKeyMap()[key]->key);
    EXPECT_EQ(config->hostKeyMap().count, 0u);
    // The nested deletion reaches `second` first, and the announcement that caused it follows.
    // Both must give the same readable key.
    EXPECT_EQ(second->heard(), Heard(2, "hostKey[" + std::string(valueToStrep(key).view()) + "]"));
  }
}

/** Answers the first deletions of VLANs with new ones, and keeps those. */
struct Replacing : Recorder<Config> {
  Replacing(Ptr<Config> const& c, int n) : Recorder(c), config(c.ptr()), left(n) {}
  void onVlanConfig(VlanId vlan) override {
    // The handler hears additions too. A VLAN that can be found was added and needs no answer.
    // `left` bounds the replacements, without which deleting a replacement could go on for ever.
    if (config->vlanConfig(vlan) || left == 0) return;
    // Lowered before the new VLAN is made, because making it may call this handler again.
    --left;
    // Deleting 7 adds 107, and deleting 107 would add 207. A replacement thus never takes the
    // number of the VLAN that has just left.
    added.emplace_back(config->vlanConfigIs(VlanId::raw(vlan.value() + 100)));
  }
  Config* const config;
  int left;
  std::vector<Ptr<VlanConfig>> added;
};

TEST(Configuration, MayChangeWhileItIsEmptied) {
  auto const config = configFactory("snooping");
  for (uint16_t vlan = 1; vlan <= 20; ++vlan) config->vlanConfigIs(vlan);
  auto const listener = make<Replacing>(config, 20);
  config->vlanConfigDelAll();
  // The original numbers must be gone. Replacements start at 101 and cannot be mistaken for them.
  for (uint16_t vlan = 1; vlan <= 20; ++vlan) EXPECT_FALSE(config->vlanConfig(vlan));
  for (auto const& vlan : listener->added) {
    // A replacement may or may not be caught by the same call. Either is accepted, as long as its
    // parent agrees with its place in the collection.
    bool const isThere = config->vlanConfig(vlan->vlanId()) == vlan;
    EXPECT_EQ(vlan->parent(), isThere ? config.ptr() : nullptr);
  }
  // Without further replacements the second call must leave nothing behind.
  listener->left = 0;
  config->vlanConfigDelAll();
  EXPECT_EQ(config->vlanConfigMap().count, 0u);
}

TEST(Configuration, LivesUntilACollectionIsEmptied) {
  auto withChildren = configFactory("snooping");
  auto withValues = configFactory("snooping");
  // With two entries there is still one to delete after the first announcement, when the object
  // must not have died yet.
  for (uint16_t const key : {2, 1}) {
    withChildren->vlanConfigIs(key);
    withValues->intfRestartQueryTimeIs(key, 1);
  }
  // The "5" is the notification of `zeroReferences`. It has to come last, after both deletions,
  // which shows that the object outlived the loop over its children.
  EXPECT_THAT(heardByLastHolder(std::move(withChildren), [](auto& c) { c.vlanConfigDelAll(); }),
              ElementsAre("vlanConfig[2]", "vlanConfig[1]", "5"));
  // The same must hold for a collection of plain values.
  EXPECT_THAT(
      heardByLastHolder(std::move(withValues), [](auto& c) { c.intfRestartQueryTimeDelAll(); }),
      ElementsAre("intfRestartQueryTime[2]", "intfRestartQueryTime[1]", "5"));
}

TEST(Configuration, LeavesNoChildWithADeadParent) {
  auto config = configFactory("snooping");
  for (uint16_t vlan = 1; vlan <= 20; ++vlan) config->vlanConfigIs(vlan);
  auto const listener = make<Replacing>(config, 20);
  // A weak listener does not keep the object alive, so the assignment below drops the last
  // reference.
  listener->isWeakReferenceIs(true);
  config = nullptr;
  // Each of the 20 deletions during the destruction was answered by a new VLAN. Without this check
  // the loop below could pass over an empty list.
  ASSERT_EQ(listener->added.size(), 20u);
  // These children were added while their parent was dying and outlive it. A parent pointer that
  // is left in them would dangle.
  for (auto const& vlan : listener->added) EXPECT_EQ(vlan->parent(), nullptr);
}

TEST(Configuration, OwnsASingleChildThatIsMadeDirectly) {
  auto config = configFactory("snooping");
  Ptr<GlobalQuerierConfig> const old = config->globalQuerierConfigIs();
  auto const listener = make<Recorder<Config>>(config);
  listener->isWeakReferenceIs(true);
  // Making the child directly puts it in the place of `old`, but it is neither counted nor
  // announced: the one write below comes from `globalQuerierConfigIs()`.
  auto const child = config->newGlobalQuerierConfig();
  EXPECT_EQ(config->globalQuerierConfig(), child);
  EXPECT_EQ(child->parent(), config);
  EXPECT_EQ(old->parent(), nullptr);
  EXPECT_EQ(config->writeCounter(), 1u);
  EXPECT_THAT(listener->heard(), ElementsAre());
  // The child outlives its parent here, and must be told that the parent is gone.
  config = nullptr;
  EXPECT_EQ(child->parent(), nullptr);
}

TEST(Configuration, MakesWholeContextsWhenAListenerHasRevivedIt) {
  struct Reviving : Recorder<IgmpProtocolConfig> {
    using Recorder::Recorder;
    void onZeroReferences() override {
      if (!dying) return;
      // Taking a counted reference in the handler brings the object back to life. `dying` is
      // cleared in the same step, so a later call of the handler does nothing.
      revived = std::exchange(dying, nullptr);
      revived->contextConfigIs(10);
    }
    IgmpProtocolConfig* dying = nullptr;
    Ptr<IgmpProtocolConfig> revived;
  };
  auto protocol = igmpProtocolConfigFactory("igmp");
  auto const listener = make<Reviving>(protocol);
  listener->dying = protocol.ptr();
  listener->isWeakReferenceIs(true);
  protocol = nullptr;
  ASSERT_TRUE(listener->revived);
  // The context was made after the last reference had been dropped, yet it refers to its protocol
  // like any other, because the protocol survived.
  EXPECT_EQ(listener->revived->contextConfigDel(10)->protocol(), listener->revived);
}

// A context made during its protocol's destruction gets none: it would keep a half destroyed one.
TEST(Configuration, LeavesNoContextWithADeadProtocol) {
  struct Keeping : Recorder<IgmpProtocolConfig> {
    using Recorder::Recorder;
    // Runs when the dying protocol removes its interfaces. `context` keeps the new object beyond
    // the end of the protocol.
    void onIntfConfig(Kivu::IntfId) override { context = dying->contextConfigIs(10); }
    IgmpProtocolConfig* dying = nullptr;
    Ptr<IgmpContextConfig> context;
  };
  auto protocol = igmpProtocolConfigFactory("igmp");
  // The interface comes before the listener. The handler would otherwise run at once, while
  // `dying` is null.
  protocol->intfConfigIs(port1);
  auto const listener = make<Keeping>(protocol);
  listener->dying = protocol.ptr();
  listener->isWeakReferenceIs(true);
  protocol = nullptr;
  // Shows that the handler ran and did get a context, although the protocol was being destroyed.
  ASSERT_TRUE(listener->context);
  EXPECT_EQ(listener->context->protocol(), nullptr);
  EXPECT_EQ(listener->context->parent(), nullptr);
}

// An exception that leaves a destructor ends the process.
TEST(Configuration, DiesInSpiteOfItsListeners) {
  struct Failing : Recorder<Config> {
    using Recorder::Recorder;
    // A bare `throw` passes on the exception that is being handled, so while the object lives a
    // failing handler reaches the caller of the setter.
    void onNotificationException(Mox::AttributeId) override { throw; }
    void onVlanConfig(VlanId) override { throw std::runtime_error("no"); }
    void onZeroReferences() override { throw std::runtime_error("never"); }
  };
  auto config = configFactory("snooping");
  config->vlanConfigIs(10);
  config->vlanConfigIs(20);
  config->switchPortIs(port1, true);
  auto const listener = make<Failing>(config);
  EXPECT_THROW(config->vlanConfigIs(30), std::runtime_error);
  // Listeners are called after the change, and their exception does not undo it.
  EXPECT_TRUE(config->vlanConfig(30)) << "the change has been made";
  // The result is dropped on purpose: this empties the record before the destruction begins.
  listener->heard();

  listener->isWeakReferenceIs(true);
  config = nullptr;
  // The three children and the lost last reference are each announced once, although these
  // handlers throw. The entry of `switchPort` goes without a notification. The order is left open.
  EXPECT_THAT(listener->heard(), testing::UnorderedElementsAre("5", "vlanConfig[10]",
                                                               "vlanConfig[20]", "vlanConfig[30]"));
}

TEST(Configuration, LosesItsListenersBeforeItsAttributes) {
  struct Watching : Recorder<IgmpProtocolConfig> {
    using Recorder::Recorder;
    // Asks whether the context still has its listener at the moment when the protocol loses its
    // last reference.
    void onZeroReferences() override { isContextThere = contextListener->notifier() != nullptr; }
    Ptr<Recorder<IgmpContextConfig>> contextListener;
    // Starts as true, so the test also fails if the handler does not run.
    bool isContextThere = true;
  };
  auto protocol = igmpProtocolConfigFactory("igmp");
  auto context = make<IgmpContextConfig>(protocol, 10);
  auto const listener = make<Watching>(protocol);
  listener->contextListener = make<Recorder<IgmpContextConfig>>(context);
  listener->contextListener->isWeakReferenceIs(true);
  listener->isWeakReferenceIs(true);
  // The context still refers to the protocol, which therefore lives on. The next line destroys the
  // context, and the protocol dies as the context releases its attributes. By then the context
  // must have let go of its listeners.
  protocol = nullptr;
  context = nullptr;
  EXPECT_FALSE(listener->isContextThere) << "it was half destroyed when it dropped the protocol";
}

TEST(Configuration, OfAProtocolLivesUntilItsContextsAreDeleted) {
  auto protocol = igmpProtocolConfigFactory("igmp");
  auto const listener = make<Recorder<IgmpProtocolConfig>>(protocol);
  listener->isWeakReferenceIs(true);
  Ptr<IgmpContextConfig> context = protocol->contextConfigIs(10);
  protocol->contextConfigIs(20);
  EXPECT_EQ(protocol->contextConfigDel(10), context);
  EXPECT_EQ(context->parent(), nullptr);
  // Deletion takes the context out of the collection but leaves its reference to the protocol,
  // which is what the rest of the test relies on.
  EXPECT_EQ(context->protocol(), protocol);

  // A plain pointer, so that the object can still be reached without being kept alive by the test.
  IgmpProtocolConfig* const dropped = protocol.ptr();
  protocol = nullptr;
  // The protocol owns context 20, which refers back to it. This circle keeps both alive after the
  // last outside reference has gone, and the held context 10 does so too.
  EXPECT_EQ(listener->notifier(), dropped);
  // Breaks the circle by deleting context 20. The protocol now lives through `context` alone.
  dropped->contextConfigDelAll();
  EXPECT_EQ(listener->notifier(), dropped);
  context = nullptr;
  EXPECT_EQ(listener->notifier(), nullptr);
}

// Owners never share an element, because an element has only one link to stand in a collection.
TEST(Configuration, HasElementsThatSeveralTypesOwn) {
  auto const config = configFactory("snooping");
  auto const protocol = igmpProtocolConfigFactory("igmp");
  auto const vlan = vlanConfigFactory(10);
  auto const bogon = make<Bogon>();
  struct {
    Ptr<Mox::Entity> owner;
    Ptr<Mox::Entity> element;
    char const* attribute;
    char const* path;
  } const cases[] = {
      {config, config->intfConfigIs(port1), "intfConfig", "snooping/intfConfig[port1]"},
      {protocol, protocol->intfConfigIs(port1), "intfConfig", "igmp/intfConfig[port1]"},
      {vlan, vlan->ipGroupIs(group1), "ipGroup", "/ipGroup[225.0.0.1]"},
      {bogon, bogon->ipGroupIs(group1), "ipGroup", "/ipGroup[225.0.0.1]"},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(c.element->parent(), c.owner);
    // The row is looked up by name at run time, and its id must be the one that the element
    // carries.
    EXPECT_EQ(c.element->parentAttrId(), Mox::tableOf(*c.owner)->attribute(c.attribute)->id);
    // The path is the owner's name, the attribute and the key. The last two owners contribute an
    // empty name, so their paths begin with the slash.
    EXPECT_EQ(c.element->fullName(), c.path);
    // The one write is the call that made the element in the table above. Asking for parents and
    // paths does not count as writing.
    EXPECT_EQ(c.owner->writeCounter(), 1u);
  }
}

TEST(Configuration, ReplacesAnElementThatIsMadeAgain) {
  auto const config = configFactory("snooping");
  Ptr<VlanConfig> const old = config->vlanConfigIs(10);
  // `newVlanConfig` makes an object even if the key is taken. The old one leaves the collection,
  // so the count stays at 1.
  auto const vlan = config->newVlanConfig(10);
  EXPECT_EQ(config->vlanConfig(10), vlan);
  EXPECT_EQ(config->vlanConfigMap().count, 1u);
  EXPECT_EQ(old->parent(), nullptr);

  auto const intfs = make<OrderedIntfCollection>();
  // The names are added out of order, so the "abc" below shows that the collection sorts by key.
  for (char const* name : {"c", "a", "b"}) intfs->intfIs(Kivu::IntfId(name), router);
  // Replaces the value under "b" without adding a second "b" to the names collected below.
  intfs->newIntf(Kivu::IntfId("b"), group);
  std::string names;
  for (OrderedIntfCollection::IntfMap::Iterator it(intfs->intfMap()); it.entry; it.advance()) {
    names += it.entry->key.stringValue().view();
  }
  EXPECT_EQ(names, "abc");
  EXPECT_EQ(intfs->intfDel(Kivu::IntfId("b")), group);
  // The entry has gone, so this gives what a missing entry reads as. An older "b" hidden behind
  // the new one would have shown up in the names.
  EXPECT_EQ(intfs->intfDel(Kivu::IntfId("b")), router);
  intfs->intfDelAll();
  EXPECT_EQ(intfs->intfMap().count, 0u);
}

TEST(Configuration, CanBeMadeInSeveralThreads) {
  // The flag is shared by the whole process. It is set before the first thread starts and reset
  // after the last one has been joined, so it never changes while they run.
  Mox::VFPtrInterface::enableThreadSafePointers = true;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      // Each thread fills a configuration of its own.
      auto const config = configFactory("snooping");
      for (uint16_t vlan = 1; vlan <= 100; ++vlan) {
        config->vlanConfigIs(vlan)->routerIntfIs(Kivu::IntfId("Ethernet2"), true);
      }
      EXPECT_EQ(config->vlanConfigMap().count, 100u);
    });
  }
  for (auto& thread : threads) thread.join();
  Mox::VFPtrInterface::enableThreadSafePointers = false;
}

TEST(Descriptor, MakesRootsFromTheirNames) {
  auto const config = Config::_fwkType()->newEntity("snooping", nullptr);
  ASSERT_TRUE(Mox::ptrCast<Config>(config));
  EXPECT_EQ(config->name(), "snooping");
  EXPECT_EQ(config->fwkType(), Config::_fwkType());
  // A VLAN is not made from a name alone: its table does not set `isCreatedByName`, so the
  // descriptor returns null.
  EXPECT_EQ(VlanConfig::_fwkType()->newEntity("10", nullptr), nullptr);
}

TEST(Descriptor, NamesAttributes) {
  auto const vlan = vlanConfigFactory(10);
  EXPECT_EQ(vlan->attributeString(258), "vlanId");
  Mox::AttributeId last = 0;
  for (auto const& attribute : VlanConfig::moxTable.attributes) {
    // Such a row declares a type and is no attribute, so it has no name to look up by id.
    if (attribute.nested) continue;
    EXPECT_EQ(vlan->attributeString(attribute.id), attribute.name);
    // Keeps the highest id without relying on the order of the rows. One more than it belongs to
    // no row, and must give an empty name.
    last = std::max(last, attribute.id);
  }
  EXPECT_EQ(vlan->attributeString(last + 1), "");
  EXPECT_EQ(vlan->attributeString(Mox::nameId), "name");
}

// Access to any attribute through the table of its type.

std::string singleValues(Mox::PtrInterface const& object, Mox::TypeTable const& type) {
  std::string text;
  for (auto const& attribute : type.attributes) {
    // The order of the tests matters: `valueType` is null by default and is called only after
    // nested types have been ruled out. Rows with a key are collections and have no single value,
    // and a type without `ValueOps` cannot be read as one.
    if (attribute.nested || attribute.keyType || !attribute.valueType()->valueOps()) continue;
    Mox::AnyValue const value = attribute.get(object);
    text += std::string(attribute.name) + ' ' + value.text().charPtr() + '\n';
  }
  return text;
}

/** Each expected line is a name and a value. The object may have more attributes than these. */
void expectValues(Mox::PtrInterface const& object, char const* expected) {
  Mox::TypeTable const& type = *Mox::tableOf(object);
  // The added line break lets the first line be found like the others.
  std::string const found = '\n' + singleValues(object, type);
  std::istringstream lines(expected);
  for (std::string line; std::getline(lines, line);) {
    // Line breaks on both sides make whole lines match: "robustness 2" is not found in "robustness
    // 20".
    EXPECT_THAT(found, testing::HasSubstr('\n' + line + '\n')) << type.fullName;
  }
}

TEST(AttributeTable, ReadsWhatNewObjectsHold) {
  expectValues(*configFactory("snooping"), R"(vlanDefaultEnabled true
vlanDefaultEnabledDefault true
robustness 2
robustnessDefault 2
restartQueryInterval 0
globalReportFloodingEnabled false
immediateLeave true
immediateLeaveDefault true
intfRestartQueryTimeDefault 2000
)");
  expectValues(*vlanConfigFactory(100), R"(vlanId 100
enabled 'vlanStateDefault'
unlimitedGroups 65535
maxGroups 65535
immediateLeave 'immediateLeaveDefaultState'
immediateLeaveDefault 'immediateLeaveDefaultState'
reportFloodingConfig 'vlanReportFloodingDefault'
)");
  // The context is made without a protocol, so these values do not come from one.
  expectValues(*make<IgmpContextConfig>(nullptr, 100), R"(proxyEnabled false
vlanId 100
flushNonce 0
queryInterval 125
robustness 2
restartQueryInterval 0
immediateLeave true
confidenceDelay false
unlimitedGroups 65535
maxGroups 65535
)");
  expectValues(*globalQuerierConfigFactory(), R"(enabled false
ipAddr '0.0.0.0'
queryIntervalDefault 125
queryInterval 125
queryResponseIntervalDefault 10
queryResponseInterval 10
querierVersionDefault 'igmpVersion2'
querierVersion 'igmpVersion2'
lastMemberQueryIntervalDefault 1
lastMemberQueryInterval 1
lastMemberQueryCount 0
startupQueryInterval 0
startupQueryCount 0
mtuDefault 1500
mtu 1500
)");
  // The settings of a single VLAN start as zero or unset, whereas the global ones above start with
  // usable numbers: a query interval of 0 here against 125 there.
  expectValues(*vlanQuerierConfigFactory(), R"(enabledConfigured 'vlanQuerierDefault'
ipAddrConfigured '0.0.0.0'
queryIntervalConfigured 0
queryResponseIntervalConfigured 0
querierVersionConfigured 'igmpVersionUnset'
lastMemberQueryCountConfigured 0
lastMemberQueryIntervalConfigured 0
startupQueryCountConfigured 0
startupQueryIntervalConfigured 0
mtuConfigured 0
)");
}

/** The single values of a new object, without those that are zero, false or empty. */
template <class X, class... Arguments>
std::string presetValues(Arguments const&... arguments) {
  // Compared with the whole text of a value, so "10" is not blank. Enumerations print as names and
  // therefore stay in the result, and so does a value with fields, even if each field is blank.
  std::set<std::string> const blank = {"0", "false", "''", "'0.0.0.0'", "'00:00:00:00:00:00'"};
  std::istringstream lines(singleValues(*make<X>(arguments...), X::moxTable));
  std::string preset;
  for (std::string line; std::getline(lines, line);) {
    // Names contain no space, so the value begins after the first one: "vlanId 10" gives "10".
    if (!blank.contains(line.substr(line.find(' ') + 1))) preset += line + "; ";
  }
  return preset;
}

TEST(AttributeTable, ReadsThePresetValuesOfTheOtherTypes) {
  Kivu::IpAddr const addr;
  Kivu::IntfId const intf;
  // An empty expectation means that a new object of the type has nothing but blank values. A
  // preset value that is added to the model has to be added here as well.
  std::pair<std::string, char const*> const cases[] = {
      {presetValues<IntfConfig>(intf), ""},
      {presetValues<CounterConfig>(""), ""},
      {presetValues<SwForceConfig>(""), ""},
      {presetValues<HwConfig>(""), ""},
      {presetValues<IgmpSourceMembership>(addr), ""},
      {presetValues<IgmpMembership>(addr),
       "state 'membersPresent'; igmpVersion 'igmpVersionUnset'; filterMode 'filterModeInclude'; "},
      {presetValues<IgmpIntfStatus>(intf), "lowestVersion 'igmpVersionUnset'; "},
      {presetValues<MulticastRouter>(addr), "routerType 'multicastRouterTypeUnknown'; "},
      {presetValues<IgmpContextIntfCounter>(""), ""},
      {presetValues<IgmpContextStatus>(nullptr),
       "vlanId 1; noQuerierLogInfo "
       "Value('Bridging::IgmpSnooping::IgmpContextStatus::NoQuerierLogInfo', "
       "** {'source': '0.0.0.0', 'interface': '', 'destination': '0.0.0.0'}); "
       "querierVersion 'igmpVersionUnset'; queryResponseInterval 10; "
       "defaultQueryResponseInterval 10; groupMembershipInterval 10; "
       "otherQuerierPresentInterval 5; glueState 'igmpSnoopingStateDisabled'; "
       "querierNotPresentExpire inf; "},
      {presetValues<SyncQuerierStatus>(addr), ""},
      {presetValues<ReporterStatus>(addr),
       "mode Value('Bridging::IgmpSnooping::IgmpV3ModeState', "
       "** {'mode': 'filterModeInclude', 'time': 0}); "},
      {presetValues<VlanStatus>(10), "vlanId 10; useVlanFloodset true; "},
      {presetValues<Status>(""), ""},
      {presetValues<Igmp::QuerierConfig>(""),
       "mtu 1500; direction 'trafficBoth'; primaryVlanQuerier '0'; sendQuery true; "},
      {presetValues<IgmpProfile::Profile>(""), "action 'deny'; "},
      {presetValues<Igmp::Snooping::Proxy::Config>(""), ""},
      {presetValues<Proxy::SourceCount>(), ""},
      {presetValues<SwitchIntfConfig>(intf), "nativeVlan 1; "},
      {presetValues<Kivu::PortVlanMultiplexer>(intf, nullptr), ""},
  };
  for (auto const& [found, expected] : cases) EXPECT_EQ(found, expected);
}

TEST(Enumeration, ConvertsItsConstants) {
  EXPECT_EQ(VlanStateInstance(1), vlanStateDisabled);
  EXPECT_EQ(VlanQuerierStateInstance("vlanQuerierEnabled"), vlanQuerierEnabled);
  EXPECT_EQ(stringValue(vlanReportFloodingDisabled), "vlanReportFloodingDisabled");
  // A number without a constant still has a text, and is printed as signed.
  EXPECT_EQ(stringValue(VlanState(~0u)), "VlanState(-1)");
  // The text form of a value puts quotes around the name, while `stringValue` and the stream
  // operator do not. Parsing such a text expects the quotes.
  EXPECT_EQ(valueToStrep(router), "'router'");
  EXPECT_EQ((std::ostringstream() << immediateLeaveEnabled).str(), "immediateLeaveEnabled");
  EXPECT_EQ(Mox::strepToValue<VlanState>("'vlanStateDisabled'"), vlanStateDisabled);
}

TEST(Enumeration, RefusesWhatIsNoConstant) {
  // Refused are an unknown number, a wrong first letter, a leading space, quotes around a plain
  // name, a number given as text, and a quoted name that is no constant.
  std::function<void()> const conversions[] = {
      [] { VlanStateInstance(2); },
      [] { VlanStateInstance("VlanStateDefault"); },
      [] { VlanStateInstance(" vlanStateDefault"); },
      [] { VlanStateInstance("'vlanStateDefault'"); },
      [] { VlanStateInstance("1"); },
      [] { Mox::strepToValue<VlanState>("'vlanStateEnabled'"); },
  };
  for (auto const& conversion : conversions) {
    try {
      conversion();
      // A conversion that returns has accepted a wrong input, which would otherwise go unnoticed.
      ADD_FAILURE() << "nothing was raised";
    } catch (Mox::RangeException const& error) {
      // The message names the enumeration and leaves out the refused input, whichever way the
      // conversion was called.
      EXPECT_EQ(error.message(), "VlanState");
    }
  }
}

}  // namespace
}  // namespace Bridging::IgmpSnooping
