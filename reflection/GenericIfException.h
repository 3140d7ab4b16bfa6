// The error with which a wrapper refuses a request.
#pragma once

#include "framework/base/Exception.h"

namespace Mox {

/** A request that is refused with this error has changed nothing. */
class GenericIfException : public Exception {
 public:
  enum Kind {
    /** A const wrapper is asked for a change. */
    constInstance,
    /** An index is given where none is taken. */
    badIndex,
    opNotSupported,
    /** Something is missing, or is of another type than the one that is needed. */
    type,
    /** There are more arguments than parameters. */
    unknownArg,
    unknownAttr,
  };

  GenericIfException(Kind kind, String8 name, String8 message, int32_t opId = 0)
      : Exception(std::move(message)), kind_(kind), name_(std::move(name)), opId_(opId) {}

  Kind kind() const { return kind_; }
  /** The name of the attribute, the parameter or the type that the error is about. */
  String8 const& name() const { return name_; }
  /** The op that is not supported; 0 for the other kinds. */
  int32_t opId() const { return opId_; }

 private:
  Kind kind_;
  String8 name_;
  int32_t opId_;
};

}  // namespace Mox
