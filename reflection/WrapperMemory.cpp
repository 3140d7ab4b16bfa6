// The memory of wrappers. Most of them live for one statement, so each thread keeps the blocks of a
// few that it has dropped for the next ones that it makes.
//
// A thread finds its blocks by a pthread key, and not in a `thread_local` variable. Fast variables
// of that kind take room in a small reserve of the process, and `dlopen` fails when that is used
// up. Nor do their destructors run for a thread that makes its first wrapper while it is ending.

#include <pthread.h>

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

// No block is kept under the address sanitizer, which would miss the use of a dropped wrapper.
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
  uint32_t room = sparesPerThread;
};

void freeSpares(void* ofThread) {
  auto* const spares = static_cast<Spares*>(ofThread);
  while (spares->first) ::operator delete(std::exchange(spares->first, spares->first->next));
  delete spares;
}

/** Finds or makes this thread's spares. Gives null if the process has no key or no memory left. */
[[gnu::noinline]] Spares* sparesByKey() {
  static pthread_key_t key;
  static bool const hasKey = pthread_key_create(&key, freeSpares) == 0;
  if (!hasKey) return nullptr;
  if (void* const known = pthread_getspecific(key)) return static_cast<Spares*>(known);
  auto* const spares = new (std::nothrow) Spares;
  if (pthread_setspecific(key, spares) == 0) return spares;
  delete spares;
  return nullptr;
}

// The thread that loads the library finds its blocks without the key, which is faster, because it
// usually does all the work. Its blocks stay until the process ends.
void const* const loadingThread = __builtin_thread_pointer();
constinit Spares sparesOfLoadingThread;

Spares* sparesOfThisThread() {
  return __builtin_thread_pointer() == loadingThread ? &sparesOfLoadingThread : sparesByKey();
}

}  // namespace

void* GenericIf::operator new(size_t size) {
  Spares* const spares = sparesOfThisThread();
  if (size > blockSize || !spares || !spares->first) {
    return ::operator new(std::max(size, blockSize));
  }
  ++spares->room;
  return std::exchange(spares->first, spares->first->next);
}

void GenericIf::operator delete(void* memory, size_t size) {
  Spares* const spares = sparesOfThisThread();
  if (size > blockSize || !spares || spares->room == 0) return ::operator delete(memory);
  --spares->room;
  spares->first = ::new (memory) Block{spares->first};
}

}  // namespace Mox
