/*
 * Builds exceptions and throws range errors out of line, so that inline code such as
 * `ByteIn::nextBytes` needs only a call.
 */
#include "framework/base/Exception.h"

namespace Mox {

Exception::Exception(String8 message, IdBitArray ids)
    : message_(std::move(message)), ids_(make<Ids>(ids)) {}

void throwRangeException(char const* message) {
  throw RangeException(message);
}
void throwRangeException(String8 const& message) {
  throw RangeException(message);
}

}  // namespace Mox
