// Calls that must not compile. Each test compiles one of them, and looks for the message that tells
// what to write instead.

#include "reflection/GenericIf.h"

namespace Mox {

void misuse(Ptr<GenericIf> const& wrapper) {
#if defined(UnwrapOfAPointer)
  unwrap<Ptr<PtrInterface>>(wrapper);
#elif defined(ValIsWithAPointer)
  wrapper->valIs(Ptr<PtrInterface>());
#endif
}

}  // namespace Mox
