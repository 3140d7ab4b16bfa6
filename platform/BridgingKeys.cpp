#include "platform/BridgingKeys.h"

#include "framework/types/MoxType.h"

namespace Bridging {

Mox::MoxType* Fid::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Bridging::Fid", nullptr);
}
Mox::MoxType* VlanXlateKey::_fwkType() {
  static Mox::MoxType* type = nullptr;
  return Mox::valueType(type, "Bridging::VlanXlateKey", nullptr);
}

}  // namespace Bridging
