// The hand-written part of packet access: the way of a frame through a port, and what decides the
// default VLAN there.

#include "PortVlanPam.h"

namespace {

Mox::TraceHandle const& defaultTrace() {
  static Mox::TraceHandle const handle("IgmpSnooping::Proxy::ProxySm", false);
  return handle;
}

// Numbers start at 1, as the static counter begins at 0 and is raised before it is returned. That
// leaves 0 for a port to which nothing has been copied.
uint64_t nextSerial() {
  static std::atomic<uint64_t> last;
  return ++last;
}

}  // namespace

namespace Kivu {

PortVlanMultiplexer::PortVlanMultiplexer(IntfId intf, PortVlanPamManager* pamManager)
    : VlanPktMultiplexer(nullptr, std::move(intf)), pamManager_(pamManager) {}

Mox::Ptr<PortVlanMultiplexer> PortVlanMultiplexer::PortVlanMultiplexerIs(
    IntfId intf, PortVlanPamManager* pamManager) {
  auto multiplexer = Mox::make<PortVlanMultiplexer>(std::move(intf), pamManager);
  multiplexer->hasNotificationActiveIs(true);
  return multiplexer;
}

PortVlanPamManager* PortVlanMultiplexer::pamManager() const {
  return pamManager_.ptr();
}

// Takes one frame from the inner packet access and settles its VLAN before the host sees it. With
// a default VLAN of 10, an untagged frame arrives in VLAN 10 and one tagged 20 in VLAN 20.
void PortVlanMultiplexer::handleRxPkt() {
  MOX_TRACE(defaultTrace(), 8,
            "virtual void Kivu::PortVlanMultiplexer::handleRxPkt() on " << intf());
  auto const pam = innerPam();
  auto const frame = pam ? pam->rxPkt() : nullptr;
  if (!frame) return;

  uint16_t number = vlanIdFromEthPkt(frame);
  // A tag has 12 bits for the VLAN, so this catches 4095. It is dropped without raising rxErrors_,
  // unlike the two drops below.
  if (number > 4094) {
    MOX_TRACE(defaultTrace(), 3,
              "Dropping packet with out of range vlan " << number << " on port " << intf());
    return;
  }
  // A tag with VLAN 0 is treated like no tag at all, so such frames also land in the default VLAN.
  if (number == 0) number = defaultVlan_;
  if (number == 0) {
    MOX_TRACE(defaultTrace(), 3, "Dropping untagged pkt on trunk with native vlan tagging ");
    rxErrorsInc(1);
    return;
  }
  Bridging::VlanId const vlan(number);
  if (blocked(vlan)) {
    MOX_TRACE(defaultTrace(), 9, " vlan " << number << " blocked on port " << intf());
    rxErrorsInc(1);
    return;
  }
  stripPktVlanTag(frame);
  MOX_TRACE(defaultTrace(), 9, "Delivering pkt for vlan " << number);
  // The strong pointer keeps the manager alive during doRxPkt(), as the port itself holds it
  // weakly. Without a manager the frame is dropped uncounted.
  if (Mox::Ptr<PortVlanPamManager> const manager = pamManager()) {
    manager->doRxPkt(vlan, intf(), frame);
  }
}

// The block is checked before the manager is looked up, so a frame for a blocked VLAN counts as an
// error even when the manager has died. A null frame returns first and is not counted.
void PortVlanMultiplexer::handleTxPkt(Bridging::VlanId vlan, Mox::Ptr<Pkt> const& frame) {
  MOX_TRACE(defaultTrace(), 8,
            "virtual void Kivu::PortVlanMultiplexer::handleTxPkt(Bridging::VlanId, const Ptr&) on "
                << intf() << " for vlan " << vlan);
  if (!frame) return;
  if (blocked(vlan)) {
    MOX_TRACE(defaultTrace(), 9, " vlan " << vlan << " blocked on port " << intf());
    txErrorsInc(1);
    return;
  }
  MOX_TRACE(defaultTrace(), 8, "About to handleVerifiedTxPkt at " << Mox::now());
  Mox::Ptr<PortVlanPamManager> const manager = pamManager();
  // The manager decides by VLAN and port whether the frame leaves with a tag. Without a manager it
  // is not sent, and txErrors_ stays as it was.
  if (manager) handleVerifiedTxPkt(vlan, frame, manager->tagOnEgress(vlan, intf()));
}

bool PortVlanPamManager::tagOnEgress(Bridging::VlanId, IntfId) const {
  return false;
}

void PortVlanPamManager::doRxPkt(Bridging::VlanId, IntfId, Mox::Ptr<Pkt> const&) {}

void PortVlanPamManager::doTxPkt(Bridging::VlanId vlanId, IntfId intf, Mox::Ptr<Pkt> const& pkt) {
  if (auto const port = multiplexer(std::move(intf))) port->handleTxPkt(vlanId, pkt);
}

}  // namespace Kivu

namespace Bridging::IgmpSnooping {

class DefaultVlanSm::MoxBridgingConfig
    : public Mox::Reactor<DefaultVlanSm, Bridging::Config::NotifieeConst> {
 public:
  using Reactor::Reactor;

  void onSwitchIntfConfig(Kivu::IntfId intf) override {
    tell([&](DefaultVlanSm& owner) { owner.handleIntf(intf); });
  }
};

class DefaultVlanSm::MoxPamManager
    : public Mox::Reactor<DefaultVlanSm, Kivu::PortVlanPamManager::Notifiee> {
 public:
  MoxPamManager(DefaultVlanSm& owner, Mox::Ptr<Mox::PtrInterface const> const& manager)
      : Reactor(owner, manager) {
    // The reactor must not keep the manager alive. With a strong reference the count would not
    // fall to zero, and onZeroReferences() would have nothing to report.
    isWeakReferenceIs(true);
  }

  void onMultiplexer(Kivu::IntfId intf) override {
    tell([&](DefaultVlanSm& owner) { owner.handleIntf(intf); });
  }
  void onZeroReferences() override {
    tell([](DefaultVlanSm& owner) { owner.pamManagerDel(); });
  }
};

class DefaultVlanSm::SwitchIntfSm::MoxSwitchIntfConfig
    : public Mox::Reactor<SwitchIntfSm, SwitchIntfConfig::NotifieeConst> {
 public:
  using Reactor::Reactor;

  void onSwitchportModeAndNativeVlan() override {
    tell([](SwitchIntfSm& owner) { owner.handleNativeVlan(); });
  }
};

DefaultVlanSm::DefaultVlanSm(Mox::Ptr<Bridging::Config const> const& bridgingConfig,
                             Kivu::PortVlanPamManager* pamManager) {
  bridgingConfigIs(bridgingConfig);
  pamManagerIs(pamManager);
  handleIntf();
  // The ports are walked twice, because a host's override of `defaultVlanIs` may have added some.
  handleIntf();
}

Mox::Ptr<DefaultVlanSm> DefaultVlanSm::DefaultVlanSmIs(
    Mox::Ptr<Bridging::Config const> const& bridgingConfig, Kivu::PortVlanPamManager* pamManager) {
  auto sm = Mox::make<DefaultVlanSm>(bridgingConfig, pamManager);
  sm->hasNotificationActiveIs(true);
  return sm;
}

// The reactors are put to rest first, so that removing the children cannot set off a handler that
// works on the half-emptied map.
DefaultVlanSm::~DefaultVlanSm() {
  moxDoZombieReactors(true);
  moxTeardown([this](auto del) { del(switchIntfSm_, switchIntfSmId); });
}

// Passes the switch on to both reactors and to each child. Changes made while it was off are not
// made up for here: a native VLAN that went from 10 to 20 meanwhile leaves the port at 10.
void DefaultVlanSm::hasNotificationActiveIs(bool on) {
  if (on == hasFlag(notificationActiveBit)) return;
  Object::hasNotificationActiveIs(on);
  bridgingConfig_.hasNotificationActiveIs(on);
  pamManager_.hasNotificationActiveIs(on);
  for (SwitchIntfSmMap::Iterator it(switchIntfSm_); it.entry; it.advance()) {
    it.entry->hasNotificationActiveIs(on);
  }
}

// Unlike hasNotificationActiveIs(), this leaves the children alone, so they still copy native
// VLANs while this object no longer hears of ports. Passing false undoes it.
void DefaultVlanSm::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  bridgingConfig_.moxDoZombieReactors(on);
  pamManager_.moxDoZombieReactors(on);
  moxMarkedForDeletionIs(on);
}

Mox::Ptr<Bridging::Config const> DefaultVlanSm::bridgingConfig() const {
  return bridgingConfig_.ptr();
}
void DefaultVlanSm::bridgingConfigIs(Mox::Ptr<Bridging::Config const> const& config) {
  bridgingConfig_.is(*this, config.ptr());
}
Mox::Ptr<Bridging::Config const> DefaultVlanSm::bridgingConfigDel() {
  return bridgingConfig_.del();
}

Kivu::PortVlanPamManager* DefaultVlanSm::pamManager() const {
  return pamManager_.ptr();
}
// Only attaches to the manager. A caller that replaces one must run handleIntf() to reach the
// ports that are already there.
void DefaultVlanSm::pamManagerIs(Kivu::PortVlanPamManager* manager) {
  pamManager_.is(*this, manager);
}
Kivu::PortVlanPamManager* DefaultVlanSm::pamManagerDel() {
  return pamManager_.del().ptr();
}

Mox::Ptr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::switchIntfSm(Kivu::IntfId intf) const {
  return moxChild(switchIntfSm_, intf);
}

// Finds or makes the child for the configuration's interface. The same configuration again returns
// the existing child, but a different one for that interface throws. To replace it, handleIntf()
// uses the child's switchIntfConfigIs().
Mox::ValidPtr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::switchIntfSmIs(
    Mox::Ptr<SwitchIntfConfig const> const& config) {
  if (!config) {
    Mox::throwRangeException(
        "null switchIntfConfig parameter to mutator for "
        "Bridging::IgmpSnooping::DefaultVlanSm::switchIntfSm not allowed\"");
  }
  return moxChildIs(
      switchIntfSm_, config->intf(), switchIntfSmId, [&] { return newSwitchIntfSm(config); },
      [&](SwitchIntfSm& old) {
        Mox::needSameArgument(old, "switchIntfConfig", config, old.switchIntfConfig());
      });
}

Mox::Ptr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::newSwitchIntfSm(
    Mox::Ptr<SwitchIntfConfig const> const& config) {
  // The argument is built first, and the child's constructor already copies the native VLAN. The
  // port's defaultVlanIs() therefore runs before the child is in the map.
  return moxNewChild(switchIntfSm_, SwitchIntfSm::SwitchIntfSmIs(config, this), switchIntfSmId);
}

Mox::Ptr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::switchIntfSmDel(Kivu::IntfId intf) {
  return moxChildDel(switchIntfSm_, intf, switchIntfSmId);
}
Mox::Ptr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::switchIntfSmDel(
    SwitchIntfSmMap::Iterator& it) {
  return moxChildDel(switchIntfSm_, it, switchIntfSmId);
}
void DefaultVlanSm::switchIntfSmDelAll() {
  moxChildDelAll(switchIntfSm_, [this](auto& it) { switchIntfSmDel(it); });
}

void DefaultVlanSm::handleIntf() {
  // A port's defaultVlanIs() may drop the last outside reference to this object, so it holds
  // itself until the walk is over.
  Mox::Ptr<DefaultVlanSm> const hold(this);
  MOX_TRACE(defaultTrace(), 8, "void Bridging::IgmpSnooping::DefaultVlanSm::handleIntf()");
  Mox::Ptr<Kivu::PortVlanPamManager> const manager = pamManager();
  if (!manager) return;
  using Map = Kivu::PortVlanPamManager::MultiplexerMap;
  for (Map::IteratorConst it(manager->multiplexerMap()); it.entry; it.advance()) {
    handleIntf(it.entry->intf());
  }
}

// Compares what exists for the interface and acts on the difference: a missing port removes the
// child, a missing configuration changes nothing, and with both present a child is made or brought
// up to date.
void DefaultVlanSm::handleIntf(Kivu::IntfId intf) {
  Mox::Ptr<DefaultVlanSm> const hold(this);
  MOX_TRACE(defaultTrace(), 8,
            "void Bridging::IgmpSnooping::DefaultVlanSm::handleIntf(Kivu::IntfId)" << intf);
  Mox::Ptr<Kivu::PortVlanPamManager> const manager = pamManager();
  auto const config = bridgingConfig();
  if (!manager || !config) return;
  auto const port = manager->multiplexer(intf);
  if (!port) {
    switchIntfSmDel(intf);
    return;
  }
  Mox::Ptr<SwitchIntfConfig const> const intfConfig = config->switchIntfConfig(intf);
  // The child stays with the old configuration, and the port keeps its VLAN. If that was 30,
  // untagged frames still go to 30 until a new configuration comes.
  if (!intfConfig) return;
  auto const child = switchIntfSm(intf);
  if (!child) {
    switchIntfSmIs(intfConfig);
    return;
  }
  // The native VLAN is copied again only if the configuration or the port has been replaced.
  // Otherwise the port keeps whatever default VLAN the host has given it since.
  child->switchIntfConfigIs(intfConfig);
  if (!child->hasCopiedTo(*port)) child->handleNativeVlan();
}

// The serial and the parent are set before the body runs, because switchIntfConfigIs() calls
// handleNativeVlan(), which needs both. key_ is taken from the first configuration, whereas intf()
// asks the current one.
DefaultVlanSm::SwitchIntfSm::SwitchIntfSm(Mox::Ptr<SwitchIntfConfig const> const& switchIntfConfig,
                                          DefaultVlanSm* parent)
    : key_(switchIntfConfig ? switchIntfConfig->intf() : Kivu::IntfId()),
      serial_(nextSerial()),
      parent_(parent) {
  switchIntfConfigIs(switchIntfConfig);
}

Mox::Ptr<DefaultVlanSm::SwitchIntfSm> DefaultVlanSm::SwitchIntfSm::SwitchIntfSmIs(
    Mox::Ptr<SwitchIntfConfig const> const& switchIntfConfig, DefaultVlanSm* parent) {
  auto sm = Mox::make<SwitchIntfSm>(switchIntfConfig, parent);
  sm->hasNotificationActiveIs(true);
  return sm;
}

DefaultVlanSm::SwitchIntfSm::~SwitchIntfSm() = default;

void DefaultVlanSm::SwitchIntfSm::hasNotificationActiveIs(bool on) {
  if (on == hasFlag(notificationActiveBit)) return;
  Object::hasNotificationActiveIs(on);
  switchIntfConfig_.hasNotificationActiveIs(on);
}

void DefaultVlanSm::SwitchIntfSm::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  switchIntfConfig_.moxDoZombieReactors(on);
  moxMarkedForDeletionIs(on);
}

Mox::Ptr<SwitchIntfConfig const> DefaultVlanSm::SwitchIntfSm::switchIntfConfig() const {
  return switchIntfConfig_.ptr();
}
void DefaultVlanSm::SwitchIntfSm::switchIntfConfigIs(
    Mox::Ptr<SwitchIntfConfig const> const& config) {
  // Setting the same configuration again must not copy, or each walk would overwrite a default
  // VLAN that the host has chosen.
  if (config == switchIntfConfig_.ptr()) return;
  // This child is kept alive, because the release of the old configuration may run handlers that
  // delete it.
  Mox::Ptr<SwitchIntfSm> const hold(this);
  switchIntfConfig_.is(*this, config.ptr());
  if (config && !moxMarkedForDeletion()) handleNativeVlan();
}
Mox::Ptr<SwitchIntfConfig const> DefaultVlanSm::SwitchIntfSm::switchIntfConfigDel() {
  return switchIntfConfig_.del();
}

Kivu::IntfId DefaultVlanSm::SwitchIntfSm::intf() const {
  auto const config = switchIntfConfig();
  return config ? config->intf() : Kivu::IntfId();
}

bool DefaultVlanSm::SwitchIntfSm::hasCopiedTo(Kivu::PortVlanMultiplexer const& port) const {
  return port.nativeVlanCopier() == serial_;
}

// Does nothing when the parent or its manager is gone, so a child that outlives them can still be
// called.
void DefaultVlanSm::SwitchIntfSm::handleNativeVlan() {
  MOX_TRACE(
      defaultTrace(), 8,
      "void Bridging::IgmpSnooping::DefaultVlanSm::SwitchIntfSm::handleNativeVlan()" << intf());
  Mox::Ptr<DefaultVlanSm> const parent = parent_.ptr();
  Mox::Ptr<Kivu::PortVlanPamManager> const manager = parent ? parent->pamManager() : nullptr;
  auto const config = switchIntfConfig();
  if (!manager || !config) return;
  if (auto const port = manager->multiplexer(config->intf())) {
    // The mark goes first, because defaultVlanIs() is virtual and may lead back into handleIntf(),
    // which would find the port unmarked and copy again. It may also release the state machine, so
    // no member is used after it.
    port->nativeVlanCopierIs(serial_);
    port->defaultVlanIs(config->nativeVlan());
  }
}

}  // namespace Bridging::IgmpSnooping
