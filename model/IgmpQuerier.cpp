// The hand-written part of the querier model.

#include "IgmpQuerier.h"

namespace Igmp {

void QuerierConfig::primaryVlanIs(Bridging::VlanIdOrNone value) {
  if (value == primaryVlan_) return;
  // The VLAN and its text are both in place before anybody hears of the change.
  primaryVlanQuerier_ = value.stringValue();
  moxSet(primaryVlan_, value, primaryVlanId);
}

}  // namespace Igmp
