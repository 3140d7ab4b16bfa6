// What the collections of counted elements and their iterators have in common.
#pragma once

#include "framework/base/Ptr.h"
#include "framework/base/PtrInterface.h"

namespace Mox {

/** Root of the collections whose position can be copied without knowing the element type. */
class BaseCollection {
 public:
  /** A position; while `element` is not null it owns a reference on it. */
  struct StrepIterator {
    BaseCollection const* collection = nullptr;
    PtrInterface* element = nullptr;
  };

  BaseCollection() = default;
  BaseCollection(BaseCollection const&) = delete;
  BaseCollection& operator=(BaseCollection const&) = delete;
  virtual ~BaseCollection() = default;

  /** Drops the reference of a position that is going away. */
  virtual void iteratorDelete(StrepIterator& it) const = 0;
  /** The element for a copy of the position, with a reference of its own. */
  virtual void* iteratorSpaceCopy(StrepIterator const& source) const = 0;
};

template <class T>
class BaseRefCollection : public BaseCollection {
 public:
  void iteratorDelete(StrepIterator& it) const override {
    if (it.element) it.element->referencesDec();
  }
  void* iteratorSpaceCopy(StrepIterator const& source) const override {
    if (source.element) source.element->referencesInc();
    return source.element;
  }
};

/** Base of the iterators: keeps the current entry alive, also after it has left the collection. */
template <class T, bool isCounted>
class BaseIteratorConst;

template <class T>
class BaseIteratorConst<T, true> {
 public:
  /** The iterator does not keep its collection alive, and may not be used after that is gone. */
  BaseCollection const* collection = nullptr;
  /** The current entry; null at the end. */
  Ptr<T> entry;
};

}  // namespace Mox
