// The receiver of the schema: each model module declares its types and attributes to it.
#pragma once

#include "framework/types/MoxType.h"

namespace Mox {

/** Builds the descriptors of what is declared. A host may put one of its own in its place, which
 * sees every declaration. */
class IntrospectionReactor : public PtrInterface {
 public:
  static Ptr<IntrospectionReactor> global();
  /** Replaces the reactor. Null brings the first one back. */
  static void globalIs(Ptr<IntrospectionReactor> reactor);

  /** Whether modules declare their schema. It is on from the start, because the modules declare it
   *  while the library is loaded, before a host could switch anything on. */
  static bool isActive();
  static void isActiveIs(bool on);

  virtual void handleNameSpace(char const*) {}
  virtual void handleType(Ptr<MoxType const> const& /*type*/, Ptr<MoxType const> const& /*base*/) {}
  /** Declares an attribute whose elements the owner does not create. */
  virtual Ptr<MoxAttr> defNoninstantiatingAttr(
      MoxType& owner, Name const& name, MoxType const* valueType, MoxType const* keyType,
      MoxAttr::AttrFlags const& flags, MoxAttr::MoxAttrIntrospectionFlags introspectionFlags,
      AttributeId id);
  virtual void handleAttr(Ptr<MoxAttr> const&) {}
  virtual void handleAttrContextExit() {}
  /** Ends a type or a namespace. */
  virtual void handleScopeExit() {}
};

}  // namespace Mox
