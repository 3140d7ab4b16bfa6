// What most tests of replication begin with.
#pragma once

#include <gmock/gmock.h>

#include "IgmpSnoopingConfig.h"
#include "attrlog/testing/Wire.h"
#include "model/testing/Recorder.h"

/** Has an attribute of every kind, and grandchildren. */
inline Mox::Ptr<Bridging::IgmpSnooping::Config> filledConfig() {
  using namespace Bridging::IgmpSnooping;
  using Kivu::IntfId;
  using Kivu::IpAddr;
  auto const config = configFactory("snooping");
  config->robustnessIs(3);
  config->restartQueryIntervalIs(1.5);
  config->globalQuerierConfigIs()->ipAddrIs(IpAddr("10.0.0.1"));
  config->switchPortIs(IntfId("Ethernet1"), true);
  config->intfRestartQueryTimeIs(7, 700);
  config->intfConfigIs(IntfId("Ethernet2"))->profileNameIs("video");
  for (uint32_t const number : {1, 10, 4094}) {
    Mox::Ptr<VlanConfig> const vlan = config->vlanConfigIs(number);
    vlan->enabledIs(vlanStateDisabled);
    vlan->vlanQuerierConfigIs()->mtuConfiguredIs(number);
    vlan->routerIntfIs(IntfId("Ethernet3"), false);
    vlan->ipGroupIs(IpAddr("224.1.1.1"))->intfIs(IntfId("Ethernet4"), true);
  }
  return config;
}

/** A listener that runs `action` after each change, with the id of the attribute. */
template <class X>
auto listenTo(Mox::Ptr<X> const& entity, std::function<void(Mox::AttributeId)> action) {
  struct Listener : Recorder<X> {
    using Recorder<X>::Recorder;
    void handleChange(Mox::AttributeId id, void const* key) override {
      Recorder<X>::handleChange(id, key);
      action(id);
    }
    std::function<void(Mox::AttributeId)> action;
  };
  auto const listener = Mox::make<Listener>(entity);
  listener->action = std::move(action);
  return listener;
}

template <class X>
auto recorderOf(Mox::Ptr<X> const& entity) {
  return Mox::make<Recorder<X>>(entity);
}

/** Two ends, and what is traced. */
class LinkTest : public testing::Test, public Link {
 protected:
  LinkTest() {
    Mox::traceSinkIs([](Mox::TraceRecord const& record) {
      traces_ += std::string(record.handle) + ": " + std::string(record.text) + "\n";
    });
  }
  /** A trace that no test has asked for is a failure that nobody has noticed. */
  ~LinkTest() override {
    a = b = nullptr;
    EXPECT_EQ(traces(), "");
    Mox::traceSinkIs(nullptr);
  }

  /** Since the last call. */
  static std::string traces() { return std::exchange(traces_, {}); }

  /** `a` publishes, `b` follows, and all has arrived. */
  void replicate(Mox::Ptr<Mox::Entity> const& root, Mox::Ptr<Mox::Entity> const& replica) {
    a->publish(root);
    b->follow(replica);
    drain();
  }

  void reconnect(End::Writers atA = End::Writers::both, End::Writers atB = End::Writers::both) {
    a = Mox::make<End>("b", atA);
    b = Mox::make<End>("a", atB);
  }

  /** Gives `b` the bytes, and tells why it has refused exactly one record. */
  std::string refusalOf(Wire const& bytes) {
    uint64_t const before = b->demuxer()->refusedRecords();
    b->receive(bytes);
    EXPECT_EQ(b->demuxer()->refusedRecords(), before + 1);
    return traces();
  }

 private:
  static inline std::string traces_;
};

/** An empty configuration under id 4, and its replica. The next id is 8. */
class ConfigTest : public LinkTest {
 protected:
  using Config = Bridging::IgmpSnooping::Config;

  ConfigTest() { replicate(config, replica); }

  void expectEqualOnceDrained() {
    drain();
    EXPECT_EQ(stateOf(replica), stateOf(config));
  }

  Mox::Ptr<Config> const config = Bridging::IgmpSnooping::configFactory("snooping");
  Mox::Ptr<Config> const replica = Bridging::IgmpSnooping::configFactory("snooping");
};
