// The errors that the library raises.
#pragma once

#include <cstdint>
#include <exception>

#include "framework/base/String8.h"

namespace Mox {

class Exception : public std::exception {
 public:
  enum Id : uint32_t {
    rangeError = 12,
    nameInUse = 16,
    wrongEntity = 42,
    entityIdUnavailable = 48
  };

  /** A set of exception ids below 64. */
  class IdBitArray {
   public:
    IdBitArray() : bits_(0) {}
    void add(Id id) { bits_ |= uint64_t{1} << id; }
    bool has(Id id) const { return bits_ >> id & 1; }

   private:
    uint64_t bits_;
  };

  explicit Exception(String8 message, IdBitArray ids = {});

  char const* what() const noexcept override { return message_.charPtr(); }
  String8 const& message() const { return message_; }
  IdBitArray const& ids() const { return ids_->value; }

 protected:
  static IdBitArray with(IdBitArray ids, Id id) {
    ids.add(id);
    return ids;
  }

 private:
  /** The ids of an exception, which its copies share. */
  struct Ids : PtrInterface {
    explicit Ids(IdBitArray v) : value(v) {}
    IdBitArray const value;
  };

  String8 message_;
  Ptr<Ids const> ids_;
};

/** A value that its type does not allow. */
class RangeException : public Exception {
 public:
  explicit RangeException(String8 message, IdBitArray ids = {})
      : Exception(std::move(message), with(ids, rangeError)) {}
};

/** An entity that exists already is asked for with other constructor arguments. */
class NameInUseException : public Exception {
 public:
  explicit NameInUseException(String8 message, IdBitArray ids = {})
      : Exception(std::move(message), with(ids, nameInUse)) {}
};

/** The framework or a model module contradicts itself. */
class InternalException : public Exception {
 public:
  using Exception::Exception;
};

[[noreturn]] void throwRangeException(String8 const& message);

}  // namespace Mox
