// The base of the counted types of the model that are no entities.
#pragma once

#include "framework/objects/Entity.h"

namespace Mox {

/** An object has no name and no parent, and counts neither reads nor writes. */
class Object : public PtrInterface, public Printable {
 public:
  void writeCounterInc() const {}
  void accessCounterInc() const {}
};

}  // namespace Mox
