// Key types of the bridging configuration. This library needs them only to declare its listeners.
#pragma once

#include "platform/Vlan.h"

namespace Bridging {

/** A forwarding table. */
struct Fid {
  static Mox::MoxType* _fwkType();

  uint32_t value = 0;
};

/** A VLAN that is translated at an interface. */
struct VlanXlateKey {
  static Mox::MoxType* _fwkType();

  VlanId vlan;
};

}  // namespace Bridging
