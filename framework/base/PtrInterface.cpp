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
    // `zeroReferencesIs` has taken a new reference, so the object lives on. If another thread has
    // released that one before the flag is cleared, nobody else will dispose of it: start over.
  } while ((flagIs(doNotDisposeBit, false) & zeroTestBits) == 0);
}

PtrInterface::~PtrInterface() {
  if (hasFlag(doNotDisposeBit) && references() != 0) {
    fatalError("an object is destroyed while references to it remain");
  }
}

}  // namespace Mox
