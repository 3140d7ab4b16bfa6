// The platform's part of a port's packet path: it attaches to the packet access of the port's
// interface, knows which VLANs are blocked there, and sends.
#pragma once

#include "framework/attributes/Reactor.h"
#include "framework/objects/Activity.h"
#include "framework/types/TypeTable.h"
#include "platform/Addresses.h"
#include "platform/Pam.h"
#include "platform/Vlan.h"

namespace Kivu {

class VlanPktMultiplexer : public Mox::SilentObject {
 public:
  using BlockedMap = Mox::ValueMap<Bridging::VlanId, bool>;
  using MoxBlocked = Mox::ValueEntry<Bridging::VlanId, bool>;

  static Mox::TypeTable moxTable;
  static Mox::MoxType* _fwkType() { return moxTable.fwkType(); }

  VlanPktMultiplexer(Mox::Ptr<Mox::ActivityConfig> const& activity, IntfId intf);
  ~VlanPktMultiplexer() override;

  /** While notification is off, the multiplexer is not told of frames that arrive. */
  void hasNotificationActiveIs(bool on) override;
  Mox::MoxType* fwkType() const override { return _fwkType(); }

  /** Called when a frame waits at the inner packet access. */
  virtual void handleRxPkt() = 0;
  virtual void handleTxPkt(Bridging::VlanId vlan, Mox::Ptr<Pkt> const& frame) = 0;

  Mox::Ptr<Mox::ActivityConfig> moxFwkActivity() const { return activity_; }
  virtual void moxFwkActivityIs(Mox::Ptr<Mox::ActivityConfig> const& activity) {
    activity_ = activity;
  }

  IntfId intf() const { return intf_; }

  /** The port's packet access. Without one, no frame is received or sent. */
  Mox::Ptr<Pam> innerPam() const;
  virtual void innerPamDel();
  virtual void innerPamIs(Mox::Ptr<Pam> const& pam);
  virtual void innerEthDevPamIs(Mox::Ptr<EthDevPam> const& pam) { innerPamIs(pam); }

  bool blocked(Bridging::VlanId vlan) const { return moxValue(blocked_, vlan); }
  virtual void blockedDel(Bridging::VlanId vlan) { moxValueDel(blocked_, vlan, blockedId); }
  virtual void blockedDel(BlockedMap::Iterator& it) { moxValueDel(blocked_, it, blockedId); }
  virtual void blockedNotify(Bridging::VlanId) {}
  virtual void blockedIs(Bridging::VlanId vlan, bool value) {
    moxValueIs(blocked_, vlan, value, blockedId);
  }
  BlockedMap const& blockedMap() const { return blocked_; }
  BlockedMap& blockedMap() { return blocked_; }

  /** Whether every frame is copied before it is sent, for a packet access that changes frames. */
  bool copyPktBeforeTx() const { return copyPktBeforeTx_; }
  virtual void copyPktBeforeTxIs(bool on) { copyPktBeforeTx_ = on; }

  virtual void moxDoZombieReactors(bool on);

 protected:
  /** Sends the frame, with a VLAN tag if `tag` is set. The given frame stays as it is. */
  void handleVerifiedTxPkt(Bridging::VlanId vlan, Mox::Ptr<Pkt> const& frame, bool tag);

 private:
  class MoxInnerPam;
  static Mox::AttrTable moxAttributes[];
  static Mox::AttributeId const blockedId;

  Mox::Ptr<Mox::ActivityConfig> activity_;
  IntfId const intf_;
  Mox::Followed<Pam, MoxInnerPam> innerPam_;
  BlockedMap blocked_;
  bool copyPktBeforeTx_ = false;
};

}  // namespace Kivu
