// Times and intervals.
#pragma once

namespace Mox {

using Seconds = double;

/** The monotonic clock: not set back when an operator sets the time of day. */
Seconds now();

}  // namespace Mox
