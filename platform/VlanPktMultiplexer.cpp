#include "platform/VlanPktMultiplexer.h"

namespace Kivu {

class VlanPktMultiplexer::MoxInnerPam
    : public Mox::Reactor<VlanPktMultiplexer, Pam::NotifieeConst> {
 public:
  using Reactor::Reactor;

  void onRxReady() override {
    tell([](VlanPktMultiplexer& owner) { owner.handleRxPkt(); });
  }
  Mox::ActivityConfig* moxFwkActivity() override {
    return owner() ? owner()->moxFwkActivity().ptr() : nullptr;
  }
};

VlanPktMultiplexer::VlanPktMultiplexer(Mox::Ptr<Mox::ActivityConfig> const& activity, IntfId intf)
    : activity_(activity), intf_(std::move(intf)) {}

VlanPktMultiplexer::~VlanPktMultiplexer() = default;

Mox::Ptr<Pam> VlanPktMultiplexer::innerPam() const {
  return innerPam_.ptr();
}
void VlanPktMultiplexer::innerPamDel() {
  innerPam_.del();
}
void VlanPktMultiplexer::innerPamIs(Mox::Ptr<Pam> const& pam) {
  innerPam_.is(*this, pam.ptr());
}

void VlanPktMultiplexer::hasNotificationActiveIs(bool on) {
  if (on == hasFlag(notificationActiveBit)) return;
  Object::hasNotificationActiveIs(on);
  innerPam_.hasNotificationActiveIs(on);
}

void VlanPktMultiplexer::moxDoZombieReactors(bool on) {
  if (on == moxMarkedForDeletion()) return;
  innerPam_.moxDoZombieReactors(on);
  moxMarkedForDeletionIs(on);
}

void VlanPktMultiplexer::handleVerifiedTxPkt(Bridging::VlanId vlan, Mox::Ptr<Pkt> const& frame,
                                             bool tag) {
  auto const pam = innerPam();
  if (!pam) return;
  if (!tag && !copyPktBeforeTx_) return pam->txPkt(frame);
  // The frame is copied, because the caller may send it through other ports too.
  auto const copy = frame->copy();
  if (tag) addPktVlanTag(copy, vlan.value());
  pam->txPkt(copy);
}

}  // namespace Kivu
