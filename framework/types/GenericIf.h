// Generic interfaces, through which clients use an object without knowing its type, and the lists
// in which they hand over arguments.
#pragma once

#include "framework/collections/LinkedQueue.h"
#include "framework/types/Text.h"

namespace Mox {

/** Base of every generic interface. */
class GenericIf : public PtrInterface::Notifiee {
 public:
  class List;
  class List_;

  /** The text form of what the interface stands for. */
  virtual String8 strRep() const { return {}; }
};

/** Over an entity. */
class GenericIfEntity : public GenericIf {
 public:
  virtual Entity* obj() const = 0;
  String8 strRep() const override { return valueToStrepOfRawPtr(obj(), typeid(Entity)); }
};

/** Over another reference-counted object. */
class GenericIfPtrInterface : public GenericIf {
 public:
  virtual PtrInterface* obj() const = 0;
  String8 strRep() const override { return valueToStrepOfRawPtr(obj(), typeid(PtrInterface)); }
};

/** Arguments, in the order of the parameters. */
class GenericIf::List : public LinkedQueue<GenericIf> {
 public:
  using MoxGenericIf = LinkedQueue<GenericIf>::Node;
};

/** The generic interface as which an argument list is handed over. */
class GenericIf::List_ : public GenericIf {
 public:
  List const& list() const { return list_; }
  List& list() { return list_; }

 private:
  List list_;
};

}  // namespace Mox
