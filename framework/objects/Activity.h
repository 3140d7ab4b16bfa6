// Activities: what a host drives its listeners with. The library only hands them on.
#pragma once

#include "framework/objects/Object.h"

namespace Mox {

class ActivityConfig : public Object {
 public:
  static MoxType* _fwkType();
  MoxType* fwkType() const override { return _fwkType(); }
};

}  // namespace Mox
