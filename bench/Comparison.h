// Measures this library beside a public peer, and says how the two compare.
#pragma once

#include <benchmark/benchmark.h>

#include <functional>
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

}  // namespace bench
