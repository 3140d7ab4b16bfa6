#include "framework/base/PtrInterface.h"

#include "framework/base/Trace.h"

namespace Mox {

bool VFPtrInterface::enableThreadSafePointers = false;

void PtrInterface::handleZeroRef() const {
  auto* const self = const_cast<PtrInterface*>(this);
  do {
    flagIs(doNotDisposeBit, true);
    contained("zeroReferencesIs", [&] { self->zeroReferencesIs(true); });
    if (references() == 0) {
      flagIs(destructionBit, true);
      delete self;
      return;
    }
    // Somebody took the object up again. If that reference goes before the flag is cleared, its
    // release did nothing, and the disposal starts over here.
  } while ((flagIs(doNotDisposeBit, false) & zeroTestBits) == 0);
}

PtrInterface::~PtrInterface() {
  if (hasFlag(doNotDisposeBit) && references() != 0) {
    fatalError("an object is destroyed while references to it remain");
  }
}

}  // namespace Mox
