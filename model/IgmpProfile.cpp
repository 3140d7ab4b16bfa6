// The hand-written parts of the profile model: ranges of addresses are merged and cut.

#include "IgmpProfile.h"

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
  if (range.lowAddr() > range.highAddr()) return;
  Mox::Ptr<Profile> const hold(this);
  Ranges const cut = overlapping(ranges_, range);
  if (cut.empty()) return;
  for (Range const& old : cut) rangesDel(old);
  if (cut.front().lowAddr() < range.lowAddr()) {
    rangesIs(Range(cut.front().lowAddr(), previous(range.lowAddr())), true);
  }
  if (cut.back().highAddr() > range.highAddr()) {
    rangesIs(Range(next(range.highAddr()), cut.back().highAddr()), true);
  }
}

}  // namespace IgmpProfile
