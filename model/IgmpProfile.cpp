// The hand-written parts of the profile model: ranges of addresses are merged and cut.

#include "IgmpProfile.h"

#include <algorithm>

namespace IgmpProfile {
namespace {

using Ranges = std::vector<Range>;

/** The stored ranges that share an address with `range`, in ascending order. */
Ranges overlapping(Profile::RangesMap const& stored, Range const& range) {
  Ranges found;
  Range const first(range.lowAddr(), range.lowAddr());
  for (Profile::RangesMap::IteratorConst it(stored, first); it.entry; it.advance()) {
    Range const& candidate = it.entry->key;
    bool const reachesBeyond = candidate.highAddr() > range.highAddr();
    if (reachesBeyond && candidate.lowAddr() > range.highAddr()) break;
    found.push_back(candidate);
    if (reachesBeyond) break;
  }
  return found;
}

Kivu::IpAddr next(Kivu::IpAddr addr) {
  return Kivu::IpAddr(addr.number() + 1);
}
Kivu::IpAddr previous(Kivu::IpAddr addr) {
  return Kivu::IpAddr(addr.number() - 1);
}

/** Stores what is left of a range that was cut. A shorter range with the same end is deleted first:
 *  it has the same key, so `rangesIs` would keep its start. */
void storeRemainder(Profile& profile, Range const& remainder) {
  auto const* const sameEnd = profile.rangesMap()[remainder];
  if (sameEnd && sameEnd->key.lowAddr() > remainder.lowAddr()) profile.rangesDel(sameEnd->key);
  profile.rangesIs(remainder, true);
}

}  // namespace

uint32_t Range::hash() const {
  return lowAddr_.hash() ^ highAddr_.hash();
}

void Profile::addRange(Range const& range) {
  if (range.lowAddr() > range.highAddr()) return;
  Mox::Ptr<Profile> const hold(this);
  Kivu::IpAddr low = range.lowAddr();
  Kivu::IpAddr high = range.highAddr();
  for (Range const& old : overlapping(ranges_, range)) {
    low = std::min(low, old.lowAddr());
    high = std::max(high, old.highAddr());
    rangesDel(old);
  }
  rangesIs(Range(low, high), true);
}

void Profile::removeRange(Range const& range) {
  // The addresses are copied, because a handler may change `range`, or it may be the key of an
  // entry that is deleted here.
  Kivu::IpAddr const low = range.lowAddr();
  Kivu::IpAddr const high = range.highAddr();
  if (low > high) return;
  Mox::Ptr<Profile> const hold(this);
  Ranges const cut = overlapping(ranges_, range);
  if (cut.empty()) return;
  for (Range const& old : cut) rangesDel(old);
  // Where stored ranges overlap, the one that ends first need not begin first.
  Kivu::IpAddr const lowest = std::ranges::min(cut, {}, &Range::lowAddr).lowAddr();
  Kivu::IpAddr const highest = cut.back().highAddr();
  if (lowest < low) storeRemainder(*this, Range(lowest, previous(low)));
  if (highest > high) storeRemainder(*this, Range(next(high), highest));
}

}  // namespace IgmpProfile
