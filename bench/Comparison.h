// Measures this library beside a public peer, and says how the two compare.
#pragma once

#include <benchmark/benchmark.h>

#include <functional>
#include <stdexcept>
#include <string>

namespace bench {

using Benchmark = std::function<void(benchmark::State&)>;

/** For hash tables of the peers: the hash that this library uses. */
struct Hash {
  size_t operator()(auto const& key) const noexcept { return key.reversedHash(); }
};

/** Both do the same work on the same data. `target` is the highest ratio ours / peer that will do.
 */
void compare(std::string const& name, double target, Benchmark const& ours, Benchmark const& peer);

/** A size in memory, printed below the comparisons. */
void reportBytes(std::string const& name, size_t bytes);

/** A figure without a peer. It is measured once, after the comparisons, and printed last. */
void reportFigure(std::string const& name, std::function<double()> measure);

/** In use on the heap, with what the allocator adds. */
size_t heapBytes();

/** Ends the program if a benchmark has not done its work, because its time would mean nothing. */
inline void need(bool isDone, char const* what) {
  if (!isDone) throw std::logic_error(std::string("a benchmark needs ") + what);
}

}  // namespace bench
