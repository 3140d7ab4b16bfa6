// Keeps the default VLAN of every port's multiplexer equal to the port's configured native VLAN.
#pragma once

#include "BridgingTypes.h"
#include "framework/attributes/Reactor.h"
#include "framework/attributes/WeakPtr.h"
#include "framework/objects/Activity.h"

namespace Kivu {
class PortVlanMultiplexer;
class PortVlanPamManager;
}  // namespace Kivu

namespace Bridging::IgmpSnooping {

/** Follows a bridging configuration and a packet-access manager, and keeps a `SwitchIntfSm` for
 * each interface that both know. The host makes one and keeps it. */
class DefaultVlanSm : public Mox::NotifyingObject {
 public:
  class SwitchIntfSm;
  using SwitchIntfSmMap = Mox::ChildMap<Kivu::IntfId, SwitchIntfSm>;

  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }

  DefaultVlanSm(Mox::Ptr<Bridging::Config const> const& bridgingConfig,
                Kivu::PortVlanPamManager* pamManager);
  /** Makes a state machine and switches its notification on. */
  static Mox::Ptr<DefaultVlanSm> DefaultVlanSmIs(
      Mox::Ptr<Bridging::Config const> const& bridgingConfig, Kivu::PortVlanPamManager* pamManager);
  ~DefaultVlanSm() override;

  /** While notification is off, no change is followed. */
  void hasNotificationActiveIs(bool on) override;
  Mox::MoxType* fwkType() const override { return _fwkType(); }
  virtual void moxDoZombieReactors(bool on);

  Mox::ActivityConfig* moxFwkActivity() const { return nullptr; }

  Mox::Ptr<Bridging::Config const> bridgingConfig() const;
  void bridgingConfigIs(Mox::Ptr<Bridging::Config const> const& config);
  Mox::Ptr<Bridging::Config const> bridgingConfigDel();

  /** The state machine does not keep the manager alive, and this is null after its death. */
  Kivu::PortVlanPamManager* pamManager() const;
  void pamManagerIs(Kivu::PortVlanPamManager* manager);
  Kivu::PortVlanPamManager* pamManagerDel();

  Mox::Ptr<SwitchIntfSm> switchIntfSm(Kivu::IntfId intf) const;
  /** Raises an error if the interface's child follows another configuration. */
  Mox::ValidPtr<SwitchIntfSm> switchIntfSmIs(Mox::Ptr<SwitchIntfConfig const> const& config);
  Mox::Ptr<SwitchIntfSm> newSwitchIntfSm(Mox::Ptr<SwitchIntfConfig const> const& config);
  Mox::Ptr<SwitchIntfSm> switchIntfSmDel(Kivu::IntfId intf);
  Mox::Ptr<SwitchIntfSm> switchIntfSmDel(SwitchIntfSmMap::Iterator& it);
  void switchIntfSmDelAll();
  void switchIntfSmNotify(Kivu::IntfId) {}
  SwitchIntfSmMap const& switchIntfSmMap() const { return switchIntfSm_; }
  SwitchIntfSmMap& switchIntfSmMap() { return switchIntfSm_; }

  /** Makes, redirects or removes the child of one interface, or the children of all that have a
   *  multiplexer. */
  void handleIntf(Kivu::IntfId intf);
  void handleIntf();

 private:
  class MoxBridgingConfig;
  class MoxPamManager;
  static Mox::AttrTable moxAttributes[];
  static Mox::AttributeId const switchIntfSmId;

  Mox::Followed<Bridging::Config const, MoxBridgingConfig> bridgingConfig_;
  Mox::Followed<Kivu::PortVlanPamManager, MoxPamManager> pamManager_;
  SwitchIntfSmMap switchIntfSm_;
};

/** Hands the native VLAN of one interface on to its multiplexer. */
class DefaultVlanSm::SwitchIntfSm : public Mox::SilentObject, public Mox::HashMapLink {
 public:
  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }

  SwitchIntfSm(Mox::Ptr<SwitchIntfConfig const> const& switchIntfConfig, DefaultVlanSm* parent);
  /** Makes a child and switches its notification on. */
  static Mox::Ptr<SwitchIntfSm> SwitchIntfSmIs(
      Mox::Ptr<SwitchIntfConfig const> const& switchIntfConfig, DefaultVlanSm* parent);
  ~SwitchIntfSm() override;

  /** While notification is off, no change is followed. */
  void hasNotificationActiveIs(bool on) override;
  Mox::MoxType* fwkType() const override { return _fwkType(); }
  virtual void moxDoZombieReactors(bool on);

  Mox::ActivityConfig* moxFwkActivity() const { return nullptr; }

  /** The configuration that is followed. The native VLAN of a new one is copied at once. */
  Mox::Ptr<SwitchIntfConfig const> switchIntfConfig() const;
  void switchIntfConfigIs(Mox::Ptr<SwitchIntfConfig const> const& config);
  Mox::Ptr<SwitchIntfConfig const> switchIntfConfigDel();

  /** The interface of the configuration that is followed; empty without one. */
  Kivu::IntfId intf() const;
  /** The interface for which this child was made, whatever it follows now. */
  Kivu::IntfId fwkKey() const { return key_; }

  /** Copies the native VLAN to the interface's multiplexer, as its default VLAN. */
  void handleNativeVlan();
  bool hasCopiedTo(Kivu::PortVlanMultiplexer const& port) const;

 private:
  class MoxSwitchIntfConfig;
  static Mox::AttrTable moxAttributes[];

  Kivu::IntfId const key_;
  /** Tells this child from all others of the process. */
  uint64_t const serial_;
  Mox::Followed<SwitchIntfConfig const, MoxSwitchIntfConfig> switchIntfConfig_;
  Mox::WeakPtr<DefaultVlanSm> const parent_;
};

}  // namespace Bridging::IgmpSnooping
