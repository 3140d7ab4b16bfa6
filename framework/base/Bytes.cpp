#include "framework/base/Bytes.h"

#include <algorithm>
#include <new>

namespace Mox {

void ByteOut::clear() {
  memory_.reset();
  front_ = end_ = limit_ = nullptr;
}

void ByteOut::makeRoom(size_t n) {
  constexpr size_t leastCapacity = 256;
  size_t const used = size();
  auto capacity = static_cast<size_t>(limit_ - memory_.get());
  if (n > SIZE_MAX / 4 - used) throw std::bad_alloc();
  // The bytes move to the front of the memory only if that frees as much room as there is to copy.
  if (used + n <= capacity && used <= static_cast<size_t>(front_ - memory_.get())) {
    std::copy_n(front_, used, memory_.get());
  } else {
    capacity = std::max(used + std::max(used, n), leastCapacity);
    auto larger = std::make_unique_for_overwrite<std::byte[]>(capacity);
    std::copy_n(front_, used, larger.get());
    memory_ = std::move(larger);
  }
  front_ = memory_.get();
  end_ = front_ + used;
  limit_ = front_ + capacity;
}

ByteOut& operator<<(ByteOut& out, String8 const& text) {
  out << text.length();
  out.append(std::as_bytes(std::span(text.view())));
  return out;
}

String8 ByteIn::nextString() {
  return String8(charsOf(nextBytes(nextU32())));
}

}  // namespace Mox
