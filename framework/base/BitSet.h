// A small set of flags in one word.
#pragma once

#include <cassert>

namespace Mox {

template <int bits, class Word>
class BitSet {
 public:
  void set(int pos) { word_ |= at(pos); }
  void reset(int pos) { word_ &= ~at(pos); }
  bool has(int pos) const { return word_ & at(pos); }

 private:
  static_assert(bits <= int{sizeof(Word)} * 8);

  static Word at(int pos) {
    assert(pos >= 0 && pos < bits);
    return Word{1} << pos;
  }

  Word word_ = 0;
};

}  // namespace Mox
