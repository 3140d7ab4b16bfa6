// Packet access: where the frames of an interface come from, and where they go.
#pragma once

#include <deque>

#include "platform/Pkt.h"

namespace Kivu {

/** The packet access of one interface. A host derives its own from it. */
class Pam : public Mox::Notifying<Mox::Object> {
 public:
  class NotifieeConst;

  static Mox::MoxType* _fwkType();
  Mox::MoxType* fwkType() const override { return _fwkType(); }

  /** The next frame that waits, or null. */
  virtual Mox::Ptr<Pkt> rxPkt() = 0;
  /** Sends a frame. It begins at `frame->data()`, with the Ethernet addresses, and has
   * `dataBytes()` bytes, wherever its front offset stands. */
  virtual void txPkt(Mox::Ptr<Pkt> const& frame) = 0;

  /** The derived class calls this once for each frame that has arrived. */
  void rxReady() { moxNotify(rxReadyId); }

 private:
  static constexpr Mox::AttributeId rxReadyId = 130;
};

/** The packet access of a network device. */
class EthDevPam : public Pam {};

/** Hears of the frames that arrive. */
class Pam::NotifieeConst : public Mox::ListenerOf<Pam, Mox::PtrInterface::NotifieeConst> {
 public:
  void handleChange(Mox::AttributeId id, void const* key) override;

  virtual void onRxReady() {}
};

/** Packet access without a device: a host puts frames in, and takes out those that were sent. */
class MemoryPam : public Pam {
 public:
  Mox::Ptr<Pkt> rxPkt() override { return take(received_); }
  void txPkt(Mox::Ptr<Pkt> const& frame) override { sent_.push_back(frame); }

  /** Lets a frame arrive, and tells the listeners. */
  void receive(Mox::Ptr<Pkt> const& frame);
  /** Takes out the oldest frame that was sent. Null if there is none. */
  Mox::Ptr<Pkt> takeSent() { return take(sent_); }

 private:
  using Queue = std::deque<Mox::Ptr<Pkt>>;
  static Mox::Ptr<Pkt> take(Queue& queue);

  Queue received_;
  Queue sent_;
};

}  // namespace Kivu
