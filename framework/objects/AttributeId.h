// The numbers of attributes.
#pragma once

#include <cstdint>

namespace Mox {

/** A type's own attributes are numbered in declaration order: an entity's from 258, another
 *  reference-counted type's from 130, a value type's from 2. The ids below belong to the framework.
 */
using AttributeId = uint32_t;

enum FrameworkAttributeId : AttributeId {
  fwkKeyId = 0,
  enumValueId = 1,
  zeroReferencesId = 5,
  nameId = 130,
  parentId = 131,
  versionId = 132,
  hasAttrLogInterfaceId = 154,
};

}  // namespace Mox
