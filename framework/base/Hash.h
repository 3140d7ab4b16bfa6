// The hashing of keys. Maps order their entries by the reversed hash, see HashMap.h.
#pragma once

#include <cstdint>

namespace Mox {

/** Reverses the order of the bits: bit 0 becomes bit 31. */
constexpr uint32_t bitReverse(uint32_t x) {
  x = (x & 0x55555555) << 1 | (x >> 1 & 0x55555555);
  x = (x & 0x33333333) << 2 | (x >> 2 & 0x33333333);
  x = (x & 0x0f0f0f0f) << 4 | (x >> 4 & 0x0f0f0f0f);
  return __builtin_bswap32(x);
}

/** Spreads every bit of a number over all bits of the hash. It has no random seed, because hashes
 *  fix the order in which records are written. */
constexpr uint32_t mix(uint32_t x) {
  x = (x ^ x >> 16) * 0x85ebca6b;
  x = (x ^ x >> 13) * 0xc2b2ae35;
  return x ^ x >> 16;
}

}  // namespace Mox
