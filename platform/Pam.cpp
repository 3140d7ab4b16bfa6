#include "platform/Pam.h"

#include "framework/types/MoxType.h"

namespace Kivu {

void Pam::NotifieeConst::handleChange(Mox::AttributeId id, void const* key) {
  id == rxReadyId ? onRxReady() : ListenerOf::handleChange(id, key);
}

void MemoryPam::receive(Mox::Ptr<Pkt> const& frame) {
  // A handler may drop the last reference to this packet access.
  Mox::Ptr<MemoryPam> const hold(this);
  received_.push_back(frame);
  // The frames that came while nobody listened are announced too.
  for (size_t waiting = received_.size(); waiting > 0; --waiting) rxReady();
}

Mox::Ptr<Pkt> MemoryPam::take(Queue& queue) {
  if (queue.empty()) return nullptr;
  Mox::Ptr<Pkt> const frame = queue.front();
  queue.pop_front();
  return frame;
}

Mox::MoxType* Pam::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::objectType(type, "Kivu::Pam");
}

}  // namespace Kivu
