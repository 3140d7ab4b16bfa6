// The memory of wrappers. Most of them live for one statement, so each thread keeps the blocks of a
// few that it has dropped for the next ones that it makes.

#include <algorithm>

#include "reflection/GenericIf.h"

#if defined(__SANITIZE_ADDRESS__)
#define MOX_ADDRESS_SANITIZER
#elif defined(__has_feature)
#if __has_feature(address_sanitizer)
#define MOX_ADDRESS_SANITIZER
#endif
#endif

namespace Mox {
namespace {

// The address sanitizer would not see the use of a wrapper whose block is kept.
#ifdef MOX_ADDRESS_SANITIZER
constexpr uint32_t sparesPerThread = 0;
#else
constexpr uint32_t sparesPerThread = 16;
#endif

constexpr size_t blockSize = std::max(sizeof(GenericIfValue), sizeof(GenericIfEntity));

struct Block {
  Block* next;
};

struct Spares {
  Block* first = nullptr;
  /** It is 0 while there is no `Keeper` that would free the blocks. */
  uint32_t room = 0;
};

// This model spares each access a call into the dynamic linker.
[[gnu::tls_model("initial-exec")]] constinit thread_local Spares spares;

/** Lets a thread keep blocks, and frees them at its end. `Spares` does not do that itself, because
 *  each access to a variable with a destructor first asks whether it was constructed. */
struct Keeper {
  Keeper() { spares.room = sparesPerThread; }
  ~Keeper() {
    spares.room = 0;
    while (spares.first) ::operator delete(std::exchange(spares.first, spares.first->next));
  }
};

[[gnu::noinline]] void* newBlock(size_t size) {
  void* const block = ::operator new(std::max(size, blockSize));
  thread_local Keeper const keeper;
  return block;
}

}  // namespace

void* GenericIf::operator new(size_t size) {
  if (size > blockSize || !spares.first) return newBlock(size);
  ++spares.room;
  return std::exchange(spares.first, spares.first->next);
}

void GenericIf::operator delete(void* memory, size_t size) {
  if (size > blockSize || spares.room == 0) return ::operator delete(memory);
  --spares.room;
  spares.first = ::new (memory) Block{spares.first};
}

}  // namespace Mox
