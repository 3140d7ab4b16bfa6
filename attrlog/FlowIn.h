// What the reader keeps of an entity between two records: the transaction that is open, and the
// strings whose last piece is still to come. It exists only while there is either.
#pragma once

#include <map>
#include <string>

#include "framework/objects/AttributeId.h"

namespace Mox::NboAttrLog {

struct FlowIn {
  /** The attribute whose transaction has begun, or 0. */
  AttributeId aid = 0;
  /** By attribute. */
  std::map<AttributeId, std::string> halfStrings;

  bool isEmpty() const { return aid == 0 && halfStrings.empty(); }
};

}  // namespace Mox::NboAttrLog
