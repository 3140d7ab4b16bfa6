// A group profile: ranges of addresses are merged and cut.

#include <iostream>

#include "IgmpProfile.h"

int main() {
  auto const range = [](char const* low, char const* high) {
    return IgmpProfile::Range(Kivu::IpAddr(low), Kivu::IpAddr(high));
  };
  auto const profile = IgmpProfile::profileFactory("news");
  // The overlapping ranges become .1 to .20, and the cut from .8 to .10 splits that into .1 to .7
  // and .11 to .20, both ends counted in.
  profile->addRange(range("224.1.1.1", "224.1.1.9"));
  profile->addRange(range("224.1.1.5", "224.1.1.20"));
  profile->removeRange(range("224.1.1.8", "224.1.1.10"));
  std::cout << "Ranges of the profile " << profile->name() << ":\n";
  // The ranges are the keys of the map, and a null `entry` marks its end.
  for (IgmpProfile::Profile::RangesMap::IteratorConst it(profile->rangesMap()); it.entry;
       it.advance()) {
    std::cout << "  " << it.entry->key.lowAddr() << " to " << it.entry->key.highAddr() << '\n';
  }
}
