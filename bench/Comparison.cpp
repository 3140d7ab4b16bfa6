// The benchmark program: runs the comparisons and prints their ratios beside the targets.
#include "bench/Comparison.h"

#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <iterator>
#include <map>
#include <vector>

namespace bench {
namespace {

// Collects pairs of benchmarks, times them over many rounds and prints how the two sides of each
// pair compare. compare, reportBytes and reportFigure fill three lists, which the benchmark files
// do from static initializers, so before main. main then runs all rounds with one Times object,
// which gathers the times of each benchmark under its name. At the end print joins the two sides
// of a pair again by the names that oursOf and peerOf build.
struct Comparison {
  std::string name;
  double target;
};

struct Size {
  std::string name;
  size_t bytes;
};

struct Figure {
  std::string name;
  std::function<double()> measure;
};

// A static inside a function is made at its first use. Registration runs during static
// initialization, whose order between files is not fixed, so a plain global list might not exist
// yet.
std::vector<Comparison>& comparisons() {
  static std::vector<Comparison> all;
  return all;
}

std::vector<Size>& sizes() {
  static std::vector<Size> all;
  return all;
}

std::vector<Figure>& figures() {
  static std::vector<Figure> all;
  return all;
}

std::string oursOf(std::string const& name) {
  return name + ", ours";
}
std::string peerOf(std::string const& name) {
  return name + ", peer";
}

/** Keeps the times of each benchmark, one from each round. */
class Times : public benchmark::BenchmarkReporter {
 public:
  bool ReportContext(Context const&) override { return true; }

  void ReportRuns(std::vector<Run> const& runs) override {
    for (Run const& run : runs) {
      // Leaves out aggregates such as a mean over repetitions, which would count as further
      // rounds.
      if (run.run_type == Run::RT_Iteration)
        of[run.benchmark_name()].push_back(run.GetAdjustedCPUTime());
    }
  }

  std::map<std::string, std::vector<double>> of;
};

// Works on a copy, because nth_element reorders the values. They must not be empty. Of 25 values
// this is the one at index 12; of an even number, the upper of the middle two.
double median(std::vector<double> values) {
  auto const middle = values.begin() + static_cast<ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

void print(Times const& times) {
  std::printf("%-44s %10s %10s %7s %7s\n", "nanoseconds", "ours", "peer", "ratio", "target");
  for (auto const& [name, target] : comparisons()) {
    auto const ours = times.of.find(oursOf(name));
    auto const peer = times.of.find(peerOf(name));
    // A filter on the command line may have left out either side.
    if (ours == times.of.end() || peer == times.of.end()) continue;
    std::vector<double> ratios;
    // Divides round by round, so that a slow moment hits both sides of a ratio. The printed ratio
    // is therefore not the quotient of the printed medians: 2, 4, 9 against 1, 4, 3 gives ratios
    // 2, 1, 3 and the median 2, while the medians are 4 and 3.
    std::transform(ours->second.begin(), ours->second.end(), peer->second.begin(),
                   std::back_inserter(ratios), std::divides<>());
    double const ratio = median(ratios);
    std::printf("%-44s %10.2f %10.2f %7.2f %7.2f%s\n", name.c_str(), median(ours->second),
                median(peer->second), ratio, target, ratio <= target ? "" : "  missed");
  }
  std::printf("\n%-44s\n", "bytes");
  for (auto const& [name, bytes] : sizes()) std::printf("%-44s %10zu\n", name.c_str(), bytes);
  std::printf("\n");
  for (auto const& [name, measure] : figures()) {
    std::printf("%-44s %10.0f\n", name.c_str(), measure());
  }
}

}  // namespace

void compare(std::string const& name, double target, Benchmark const& ours, Benchmark const& peer) {
  // Names must differ between comparisons, since times are gathered by name alone.
  comparisons().push_back({name, target});
  benchmark::RegisterBenchmark(oursOf(name).c_str(), ours);
  benchmark::RegisterBenchmark(peerOf(name).c_str(), peer);
}

void reportBytes(std::string const& name, size_t bytes) {
  sizes().push_back({name, bytes});
}

void reportFigure(std::string const& name, std::function<double()> measure) {
  figures().push_back({name, std::move(measure)});
}

size_t heapBytes() {
  auto const heap = mallinfo2();
  // Large blocks that malloc maps separately are counted in hblkhd, not in uordblks.
  return heap.uordblks + heap.hblkhd;
}

}  // namespace bench

int main(int argc, char** argv) {
  // The speed of a shared machine changes from second to second. So both sides of a comparison run
  // briefly, one after the other, and the ratio is the median of many rounds. The command line may
  // set another time.
  std::vector<char*> arguments(argv, argv + argc);
  std::string minTime = "--benchmark_min_time=0.01";
  // Goes before the user's own arguments, so that a later flag of the same name wins.
  arguments.insert(arguments.begin() + 1, minTime.data());
  int count = static_cast<int>(arguments.size());
  benchmark::Initialize(&count, arguments.data());
  if (benchmark::ReportUnrecognizedArguments(count, arguments.data())) return 1;
  bench::Times times;
  for (int round = 0; round < 25; ++round) benchmark::RunSpecifiedBenchmarks(&times);
  bench::print(times);
}
