// The packet path of one port: which VLAN a frame belongs to, and which frames are dropped.
#pragma once

#include "framework/attributes/WeakPtr.h"
#include "framework/types/TypeTable.h"
#include "platform/VlanPktMultiplexer.h"

namespace Kivu {

class PortVlanPamManager;

class PortVlanMultiplexer : public VlanPktMultiplexer, public Mox::HashMapLink {
 public:
  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }

  PortVlanMultiplexer(IntfId intf, PortVlanPamManager* pamManager);
  /** Makes a multiplexer and switches its notification on. */
  static Mox::Ptr<PortVlanMultiplexer> PortVlanMultiplexerIs(IntfId intf,
                                                             PortVlanPamManager* pamManager);
  Mox::MoxType* fwkType() const override { return _fwkType(); }
  IntfId fwkKey() const { return intf(); }

  void handleRxPkt() override;
  void handleTxPkt(Bridging::VlanId vlan, Mox::Ptr<Pkt> const& frame) override;

  /** The manager that gets the arriving frames. They are dropped when it is null or has died. */
  PortVlanPamManager* pamManager() const;

  /** The counts of frames that were dropped because their VLAN is blocked, or they have none. */
  uint32_t txErrors() const { return txErrors_; }
  virtual uint32_t txErrorsInc(uint32_t n) { return txErrors_ += n; }
  virtual void txErrorsIs(uint32_t value) { txErrors_ = value; }
  uint32_t rxErrors() const { return rxErrors_; }
  virtual uint32_t rxErrorsInc(uint32_t n) { return rxErrors_ += n; }
  virtual void rxErrorsIs(uint32_t value) { rxErrors_ = value; }

  /** The VLAN of untagged frames. Without one, 0, they are dropped. */
  uint16_t defaultVlan() const { return defaultVlan_; }
  virtual void defaultVlanIs(uint16_t value) { defaultVlan_ = value; }

  /** The serial number of the `DefaultVlanSm::SwitchIntfSm` that has last set the default VLAN, or
   * 0. By it the state machine knows a new port, even one at the address of a port that is gone. */
  uint64_t nativeVlanCopier() const { return nativeVlanCopier_; }
  void nativeVlanCopierIs(uint64_t serial) { nativeVlanCopier_ = serial; }

 private:
  static Mox::AttrTable moxAttributes[];

  Mox::WeakPtr<PortVlanPamManager> pamManager_;
  uint64_t nativeVlanCopier_ = 0;
  uint32_t txErrors_ = 0;
  uint32_t rxErrors_ = 0;
  uint16_t defaultVlan_ = 0;
};

}  // namespace Kivu
