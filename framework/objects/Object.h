// The base of the counted types of the model that are no entities.
#pragma once

#include "framework/objects/Entity.h"

namespace Mox {

class GenericIfPtrInterface;

/** An object has no name and no parent, and counts neither reads nor writes. */
class Object : public PtrInterface, public Printable {
 public:
  /** The wrapper through which an object is used by name. */
  using GenericIf_ = GenericIfPtrInterface;

  void writeCounterInc() const {}
  void accessCounterInc() const {}
};

}  // namespace Mox
