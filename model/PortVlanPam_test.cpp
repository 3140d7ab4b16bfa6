/*
 * Tests the packet path of the ports and the state machine that copies native VLANs to them, using
 * frames held in memory. A test pushes a frame into the port's MemoryPam, and Host notes what
 * comes out as text such as "x in 10 from Ethernet1". Sent frames are fetched back from the same
 * MemoryPam. The second fixture adds a configuration and a state machine to the first, so that its
 * tests can change either side and watch the port's default VLAN.
 */
#include "PortVlanPam.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "model/testing/Recorder.h"

namespace {

using Bridging::IgmpSnooping::DefaultVlanSm;
using Kivu::IntfId;
using Kivu::Pkt;
using Kivu::PortVlanMultiplexer;
using Kivu::PortVlanPamManager;
using testing::ElementsAre;
using testing::IsEmpty;
using SwitchIntfSm = DefaultVlanSm::SwitchIntfSm;

/** Read when packet access traces for the first time. */
int const isTraced = setenv("MOX_TRACE", "IgmpSnooping::Proxy::ProxySm/0-9", 1);

IntfId const a("Ethernet1");
IntfId const b("Ethernet2");

// The helpers use the first 12 characters, as long as two Ethernet addresses of 6 bytes each.
constexpr char addresses[] = "receiversender";

/** A frame whose tag has this VLAN, and whose contents are the text. */
Mox::Ptr<Pkt> tagged(uint16_t vlan, std::string const& text) {
  // Builds an 802.1Q tag: 0x81 0x00, then 16 bits with the VLAN in the lower 12. The top three
  // bits are set as well, so that the code under test has to mask them off: VLAN 20 becomes e0 14,
  // and 4094 becomes ef fe. The zero byte is added as a character, since a string literal would
  // end there.
  std::string frame = std::string(addresses, 12) + "\x81";
  frame += {'\0', static_cast<char>(vlan >> 8 | 0xe0), static_cast<char>(vlan)};
  frame += text;
  return Mox::make<Pkt>(frame.data(), frame.size());
}
Mox::Ptr<Pkt> untagged(std::string const& text) {
  std::string const frame = std::string(addresses, 12) + text;
  return Mox::make<Pkt>(frame.data(), frame.size());
}

/** What follows the addresses, which is the text of an untagged frame. */
std::string textOf(Mox::Ptr<Pkt> const& frame) {
  std::string_view const bytes(frame->data(), frame->dataBytes());
  EXPECT_EQ(bytes.substr(0, 12), std::string(addresses, 12));
  return std::string(bytes.substr(12));
}

/** Notes the frames that it receives: "text in 10 from Ethernet1". */
struct Host : PortVlanPamManager {
  Host() : PortVlanPamManager("host") {}

  void doRxPkt(Bridging::VlanId vlan, IntfId intf, Mox::Ptr<Pkt> const& frame) override {
    heard.push_back(textOf(frame) + " in " + std::to_string(vlan.value()) + " from " +
                    intf.stringValue().charPtr());
  }
  bool tagOnEgress(Bridging::VlanId vlan, IntfId) const override { return vlan == taggedVlan; }

  // Hands over the notes and empties the list, so that a check sees just the frames since the last
  // one.
  Heard received() { return std::exchange(heard, {}); }

  Heard heard;
  Bridging::VlanId taggedVlan = 4094;
};

class PacketAccess : public testing::Test {
 protected:
  PacketAccess() {
    traced.clear();
    Mox::traceSinkIs([](Mox::TraceRecord const& record) {
      traced.push_back(std::to_string(record.level) + " " + std::string(record.text));
    });
  }
  ~PacketAccess() override { Mox::traceSinkIs(nullptr); }

  /** A port with packet access of its own. */
  Mox::Ptr<PortVlanMultiplexer> portIs(IntfId intf) {
    Mox::Ptr<PortVlanMultiplexer> const port = host->multiplexerIs(intf, host.ptr());
    pam = Mox::make<Kivu::MemoryPam>();
    port->innerPamIs(pam);
    return port;
  }

  static inline std::vector<std::string> traced;

  Mox::Ptr<Host> host = Mox::make<Host>();
  Mox::Ptr<Kivu::MemoryPam> pam;
};

TEST_F(PacketAccess, ReceivesInTheVlanOfTheFrame) {
  auto const port = portIs(a);
  port->defaultVlanIs(10);
  port->blockedIs(30, true);
  port->blockedIs(20, false);
  struct {
    Mox::Ptr<Pkt> frame;
    Heard received;
    uint32_t rxErrors;
  } const cases[] = {
      {untagged("x"), {"x in 10 from Ethernet1"}, 0},
      {tagged(0, "x"), {"x in 10 from Ethernet1"}, 0},
      {tagged(20, "x"), {"x in 20 from Ethernet1"}, 0},
      {tagged(4094, "x"), {"x in 4094 from Ethernet1"}, 0},
      {tagged(4095, "x"), {}, 0},
      {tagged(30, "x"), {}, 1},
      {Mox::make<Pkt>(addresses, 12), {" in 10 from Ethernet1"}, 0},
  };
  // The counter is reset after each frame, so every case states its own count. Tag 4095 is dropped
  // but not counted, while blocked VLAN 30 counts 1. Twelve bytes of bare addresses pass as an
  // untagged frame with an empty text.
  for (auto const& test : cases) {
    pam->receive(test.frame);
    EXPECT_EQ(host->received(), test.received);
    EXPECT_EQ(port->rxErrors(), test.rxErrors);
    port->rxErrorsIs(0);
  }

  port->defaultVlanIs(0);
  pam->receive(untagged("x"));
  EXPECT_EQ(port->rxErrors(), 1u);
  // 5000 is no valid VLAN, but a tagged frame does not use the default, so it still arrives.
  port->defaultVlanIs(5000);
  pam->receive(tagged(20, "x"));
  EXPECT_THAT(host->received(), ElementsAre("x in 20 from Ethernet1"));
  struct Waiting : Kivu::Pam {
    Mox::Ptr<Pkt> rxPkt() override { return untagged("x"); }
    void txPkt(Mox::Ptr<Pkt> const&) override {}
  };
  port->innerPamIs(Mox::make<Waiting>());
  // The untagged frame takes 5000, and making a VlanId of it throws before anything is counted.
  // The 1 below is from the frame that had no default VLAN.
  EXPECT_THROW(port->handleRxPkt(), Mox::RangeException);
  EXPECT_EQ(port->rxErrors(), 1u);
}

TEST_F(PacketAccess, SendsWithATagWhereTheHostWantsIt) {
  auto const port = portIs(a);
  auto const frame = untagged("x");
  host->taggedVlan = 20;
  host->doTxPkt(10, a, frame);
  // Without a tag the very same frame object goes out, not a copy.
  EXPECT_EQ(pam->takeSent(), frame);
  host->doTxPkt(20, a, frame);
  auto const sent = pam->takeSent();
  EXPECT_EQ(Kivu::vlanIdFromEthPkt(sent), 20);
  Kivu::stripPktVlanTag(sent);
  EXPECT_EQ(textOf(sent), "x");
  // Other ports may send it too.
  EXPECT_EQ(textOf(frame), "x");

  // Neither an interface without a port nor a null frame counts as an error.
  host->doTxPkt(10, b, frame);
  host->doTxPkt(10, a, nullptr);
  EXPECT_EQ(port->txErrors(), 0u);
  // One more drop on top of 4294967295 wraps the 32-bit counter to 0, which shows that the frame
  // was counted.
  port->txErrorsIs(~0u);
  port->blockedIs(10, true);
  host->doTxPkt(10, a, frame);
  EXPECT_EQ(port->txErrors(), 0u);
  EXPECT_EQ(pam->takeSent(), nullptr);
}

TEST_F(PacketAccess, EndsWithThePort) {
  auto const port = portIs(a);
  port->defaultVlanIs(10);
  EXPECT_EQ(host->multiplexerDel(a), port);
  // The test still holds the port, but its removal from the manager has switched it off, so it
  // does not hear the frame.
  pam->receive(untagged("x"));
  EXPECT_THAT(host->received(), IsEmpty());

  // The host may keep a port for longer than its manager.
  host = nullptr;
  EXPECT_EQ(port->pamManager(), nullptr);
  port->handleRxPkt();
  port->handleTxPkt(10, untagged("x"));
  EXPECT_EQ(pam->takeSent(), nullptr);

  // A manager that no host has derived drops what it gets.
  auto const plain = Kivu::portVlanPamManagerFactory("plain");
  plain->doRxPkt(10, a, untagged("x"));
  EXPECT_FALSE(plain->tagOnEgress(10, a));
}

TEST_F(PacketAccess, MayBeReplacedByOneThatOnlyTheOldOneHolds) {
  struct Wrapper : Kivu::MemoryPam {
    Mox::Ptr<Kivu::Pam> const device = Mox::make<Kivu::MemoryPam>();
  };
  auto const port = portIs(a);
  port->innerPamIs(Mox::make<Wrapper>());
  auto const& wrapper = static_cast<Wrapper&>(*port->innerPam());
  // The argument is a reference into the old Wrapper, which the port alone keeps alive. The port
  // must take hold of the new packet access before it lets go of the old one, or the reference
  // would dangle.
  port->innerPamIs(wrapper.device);
  Mox::ptrCast<Kivu::MemoryPam>(port->innerPam())->receive(tagged(20, "x"));
  EXPECT_THAT(host->received(), ElementsAre("x in 20 from Ethernet1"));
}

TEST_F(PacketAccess, IsNotHeardByAPortThatIsSwitchedOff) {
  auto const port = portIs(a);
  host->multiplexerDel(a);
  pam = Mox::make<Kivu::MemoryPam>();
  port->innerPamIs(pam);
  pam->receive(tagged(20, "x"));
  EXPECT_THAT(host->received(), IsEmpty());
  port->hasNotificationActiveIs(true);
  // The frame from before is still waiting, and this signal makes the port, now switched on, fetch
  // it.
  pam->rxReady();
  EXPECT_THAT(host->received(), ElementsAre("x in 20 from Ethernet1"));
}

TEST_F(PacketAccess, HasOneMultiplexerForAnInterface) {
  auto const recorder = Mox::make<Recorder<PortVlanPamManager>>(host);
  auto const port = host->multiplexerIs(a, host.ptr());
  EXPECT_EQ(host->multiplexerIs(a, host.ptr()), port);
  EXPECT_EQ(host->writeCounter(), 2u);
  auto const other = Mox::make<Host>();
  // A null manager is refused just like another one. The casts give both list elements the same
  // type.
  for (PortVlanPamManager* manager :
       {static_cast<PortVlanPamManager*>(other.ptr()), static_cast<PortVlanPamManager*>(nullptr)}) {
    try {
      host->multiplexerIs(a, manager);
      ADD_FAILURE();
    } catch (Mox::NameInUseException const& e) {
      EXPECT_EQ(e.message(),
                "Reinstantiating the pointer interface where constructor parameter attribute "
                "_pamManager has a different value of " +
                    Mox::valueToStrepOfRawPtr(manager, typeid(PortVlanPamManager)) +
                    " than the current value of " +
                    Mox::valueToStrepOfRawPtr(host.ptr(), typeid(PortVlanPamManager)) +
                    " not allowed");
    }
  }
  EXPECT_EQ(host->multiplexerDel(b), nullptr);
  EXPECT_EQ(host->writeCounter(), 2u);
  host->multiplexerIs(b, other.ptr());
  host->multiplexerDelAll();
  // Three more writes than before: one for the new port and two for the removals.
  EXPECT_EQ(host->writeCounter(), 5u);
  EXPECT_THAT(recorder->heard(), testing::UnorderedElementsAre(
                                     "multiplexer['Ethernet1']", "multiplexer['Ethernet2']",
                                     "multiplexer['Ethernet1']", "multiplexer['Ethernet2']"));
}

TEST_F(PacketAccess, LetsTheHostOverrideTheCollection) {
  struct Watchful : Host {
    using Host::multiplexerDel;
    // multiplexerDelAll() removes through this overload, whereas removal by name does not. That is
    // why "del" is noted only once.
    Mox::Ptr<PortVlanMultiplexer> multiplexerDel(MultiplexerMap::Iterator& it) override {
      heard.push_back("del");
      return Host::multiplexerDel(it);
    }
    void multiplexerNotify(IntfId intf) override { heard.push_back(intf.stringValue().charPtr()); }
  };
  auto const watchful = Mox::make<Watchful>();
  watchful->multiplexerIs(a, nullptr);
  watchful->multiplexerDel(a);
  watchful->multiplexerIs(b, nullptr);
  watchful->multiplexerDelAll();
  EXPECT_THAT(watchful->received(),
              ElementsAre("Ethernet1", "Ethernet1", "Ethernet2", "del", "Ethernet2"));
}

class DefaultVlan : public PacketAccess {
 protected:
  // The configuration and the port exist before the state machine, so its constructor already
  // copies VLAN 10.
  DefaultVlan() {
    config->switchIntfConfigIs(a)->nativeVlanIs(10);
    portIs(a);
    sm = DefaultVlanSm::DefaultVlanSmIs(config, host.ptr());
  }

  uint16_t defaultVlan(IntfId intf) const { return host->multiplexer(intf)->defaultVlan(); }

  Mox::Ptr<Bridging::Config> const config = Mox::make<Bridging::Config>("bridging");
  Mox::Ptr<DefaultVlanSm> sm;
};

TEST_F(DefaultVlan, IsTheNativeVlanOfThePort) {
  pam->receive(untagged("x"));
  config->switchIntfConfig(a)->nativeVlanIs(30);
  pam->receive(untagged("y"));
  // Deleting the configuration leaves the port at 30, so "z" still arrives there. The new
  // configuration object for the same interface is then picked up.
  config->switchIntfConfigDel(a);
  pam->receive(untagged("z"));
  config->switchIntfConfigIs(a)->nativeVlanIs(40);
  pam->receive(untagged("x"));
  EXPECT_THAT(host->received(), ElementsAre("x in 10 from Ethernet1", "y in 30 from Ethernet1",
                                            "z in 30 from Ethernet1", "x in 40 from Ethernet1"));
}

TEST_F(DefaultVlan, IsFollowedWhereAPortHasBothSides) {
  EXPECT_EQ(sm->switchIntfSm(a)->switchIntfConfig(), config->switchIntfConfig(a));
  config->switchIntfConfigIs(b)->nativeVlanIs(20);
  EXPECT_EQ(sm->switchIntfSm(b), nullptr);
  host->multiplexerIs(b, host.ptr());
  EXPECT_EQ(defaultVlan(b), 20);

  // A child that the host keeps does nothing more.
  auto const child = sm->switchIntfSm(a);
  auto const port = host->multiplexerDel(a);
  EXPECT_EQ(sm->switchIntfSm(a), nullptr);
  // The new port gets a new child and VLAN 10 before the host sets 5. With that child deleted as
  // well, the change to 50 no longer reaches the port.
  host->multiplexerIs(a, host.ptr())->defaultVlanIs(5);
  sm->switchIntfSmDel(a);
  config->switchIntfConfig(a)->nativeVlanIs(50);
  EXPECT_EQ(defaultVlan(a), 5);
  sm = nullptr;
  child->handleNativeVlan();
  EXPECT_EQ(defaultVlan(a), 5);
}

TEST_F(DefaultVlan, StaysAsTheHostHasSetIt) {
  // 0 is tested too, because a port that the host has set to 0 must not be taken for a new one.
  for (uint16_t const vlan : {5, 0}) {
    host->multiplexer(a)->defaultVlanIs(vlan);
    sm->handleIntf();
    host->multiplexerNotify(a);
    EXPECT_EQ(defaultVlan(a), vlan);
  }
}

// Otherwise the new port would drop every frame without a tag.
TEST_F(DefaultVlan, IsGivenToAPortThatReplacesAnother) {
  sm->hasNotificationActiveIs(false);
  host->multiplexerDel(a);
  portIs(a);
  sm->hasNotificationActiveIs(true);
  // Switching on does not catch up with the replaced port. The walk does, because the new port
  // lacks the child's serial number.
  EXPECT_EQ(defaultVlan(a), 0);
  sm->handleIntf();
  EXPECT_EQ(defaultVlan(a), 10);

  auto const other = Mox::make<Host>();
  auto const port = other->multiplexerIs(a, other.ptr());
  sm->pamManagerIs(other.ptr());
  sm->handleIntf(a);
  EXPECT_EQ(port->defaultVlan(), 10);
}

TEST_F(DefaultVlan, MayEndWhatSetsIt) {
  struct Port : PortVlanMultiplexer {
    using PortVlanMultiplexer::PortVlanMultiplexer;
    void defaultVlanIs(uint16_t vlan) override {
      PortVlanMultiplexer::defaultVlanIs(vlan);
      // Releases the test's only reference while the state machine is in the middle of its walk.
      if (vlan == 20) *sm = nullptr;
    }
    Mox::Ptr<DefaultVlanSm>* sm = nullptr;
  };
  host->multiplexerDel(a);
  auto const port = Mox::make<Port>(a, host.ptr());
  port->sm = &sm;
  // Goes into the map directly, since multiplexerIs() would make a port of its own. The state
  // machine is not told, so the walk below makes the first copy.
  host->multiplexerMap().newMember(port);
  config->switchIntfConfig(a)->nativeVlanIs(20);
  sm->handleIntf();
  EXPECT_EQ(sm, nullptr);
}

TEST_F(DefaultVlan, IsFollowedWhileThatIsSwitchedOn) {
  auto const change = [&](uint16_t vlan) {
    config->switchIntfConfig(a)->nativeVlanIs(vlan);
    return defaultVlan(a);
  };
  sm->hasNotificationActiveIs(false);
  EXPECT_EQ(change(20), 10);
  sm->hasNotificationActiveIs(true);
  EXPECT_EQ(change(30), 30);
  // Silences just the child, so the change to 40 leaves the port at 30. Passing false brings it
  // back.
  sm->switchIntfSm(a)->moxDoZombieReactors(true);
  EXPECT_EQ(change(40), 30);
  sm->switchIntfSm(a)->moxDoZombieReactors(false);
  EXPECT_EQ(change(50), 50);
  // Now the state machine misses the removal of the port, and so its child remains.
  sm->moxDoZombieReactors(true);
  host->multiplexerDel(a);
  EXPECT_NE(sm->switchIntfSm(a), nullptr);
}

TEST_F(DefaultVlan, LosesWhatItFollows) {
  for (bool const isOn : {true, false}) {
    sm->pamManagerIs(host.ptr());
    sm->hasNotificationActiveIs(isOn);
    EXPECT_EQ(sm->pamManager(), host.ptr());
    // The test's own reference is the only one, so the assignment below destroys the old host.
    EXPECT_EQ(host->references(), 1u);
    host = Mox::make<Host>();
    EXPECT_EQ(sm->pamManager(), nullptr);
    sm->handleIntf();
    sm->handleIntf(a);
    sm->switchIntfSm(a)->handleNativeVlan();
  }
  sm->pamManagerIs(host.ptr());
  EXPECT_EQ(sm->bridgingConfigDel(), config);
  portIs(a);
  sm->handleIntf(a);
  EXPECT_EQ(defaultVlan(a), 0);
  EXPECT_EQ(DefaultVlanSm::DefaultVlanSmIs(nullptr, nullptr)->bridgingConfig(), nullptr);
}

TEST_F(DefaultVlan, HasOneConfigurationForAnInterface) {
  auto const child = sm->switchIntfSm(a);
  EXPECT_EQ(sm->switchIntfSmIs(config->switchIntfConfig(a)), child);
  // The interface is the same but the configuration is another object, so it is refused rather
  // than swapped in.
  EXPECT_THROW(sm->switchIntfSmIs(Mox::make<Bridging::SwitchIntfConfig>(a)),
               Mox::NameInUseException);
  EXPECT_EQ(child->switchIntfConfigDel(), config->switchIntfConfig(a));
  EXPECT_EQ(child->intf(), IntfId());
  try {
    sm->switchIntfSmIs(nullptr);
    ADD_FAILURE();
  } catch (Mox::RangeException const& e) {
    EXPECT_EQ(e.message(),
              "null switchIntfConfig parameter to mutator for "
              "Bridging::IgmpSnooping::DefaultVlanSm::switchIntfSm not allowed\"");
  }
}

TEST_F(DefaultVlan, IsTraced) {
  traced.clear();
  sm = DefaultVlanSm::DefaultVlanSmIs(config, host.ptr());
  std::string const walk = "8 void Bridging::IgmpSnooping::DefaultVlanSm::handleIntf";
  std::string const intf = walk + "(Kivu::IntfId)Ethernet1";
  // There are two walks but one copy, as the second walk finds the port already marked with the
  // child's serial number.
  EXPECT_THAT(traced, ElementsAre(walk + "()", intf,
                                  "8 void Bridging::IgmpSnooping::DefaultVlanSm::SwitchIntfSm::"
                                  "handleNativeVlan()Ethernet1",
                                  walk + "()", intf));
  traced.clear();
  pam->receive(untagged("x"));
  pam->receive(tagged(4095, "x"));
  host->multiplexer(a)->blockedIs(10, true);
  pam->receive(untagged("x"));
  std::string const receive =
      "8 virtual void Kivu::PortVlanMultiplexer::handleRxPkt() on Ethernet1";
  EXPECT_THAT(traced, ElementsAre(receive, "9 Delivering pkt for vlan 10", receive,
                                  "3 Dropping packet with out of range vlan 4095 on port Ethernet1",
                                  receive, "9  vlan 10 blocked on port Ethernet1"));
}

}  // namespace
