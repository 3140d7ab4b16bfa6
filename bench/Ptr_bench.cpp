// Copying and dropping counted pointers.
#include <boost/smart_ptr/intrusive_ptr.hpp>
#include <boost/smart_ptr/intrusive_ref_counter.hpp>

#include "bench/Comparison.h"
#include "framework/base/Ptr.h"
#include "framework/base/PtrInterface.h"

namespace bench {
namespace {

// Times a copy of a counted pointer and its end, for Mox::Ptr and for boost::intrusive_ptr, on
// objects that hold little more than a count.
struct Ours : Mox::PtrInterface {};

// The count is a plain integer without atomic operations.
struct Peer : boost::intrusive_ref_counter<Peer, boost::thread_unsafe_counter> {
  virtual ~Peer() = default;
};

template <class Pointer>
void copyAndDrop(benchmark::State& state, Pointer const& original) {
  // The caller's pointer outlives the loop, so dropping a copy never deletes the object.
  for (auto _ : state) {
    Pointer copy(original);
    benchmark::DoNotOptimize(copy);
  }
}

[[maybe_unused]] bool const registered = [] {
  compare(
      "copy and drop a pointer", 2.0, [](auto& state) { copyAndDrop(state, Mox::make<Ours>()); },
      [](auto& state) { copyAndDrop(state, boost::intrusive_ptr<Peer>(new Peer)); });
  return true;
}();

}  // namespace
}  // namespace bench
