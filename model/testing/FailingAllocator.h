// An allocator that fails on request. It replaces the allocator of the whole program, so a test
// that uses it is a program of its own, and includes it in one file only.
#pragma once

#include <malloc.h>

#include <cstdint>
#include <cstdlib>
#include <new>

/** So many more allocations succeed, and so many fail after them. */
inline size_t goodAllocations = 0;
inline size_t badAllocations = 0;
/** Of all that is allocated at the moment. */
inline size_t allocatedBytes = 0;

// Out of line, or the compiler takes `free` for the wrong partner of `new`.
[[gnu::noinline]] void* operator new(size_t size, std::nothrow_t const&) noexcept {
  if (goodAllocations != 0) {
    --goodAllocations;
  } else if (badAllocations != 0) {
    --badAllocations;
    return nullptr;
  }
  void* const memory = std::malloc(size ? size : 1);
  allocatedBytes += malloc_usable_size(memory);
  return memory;
}
[[gnu::noinline]] void* operator new(size_t size) {
  if (void* const memory = operator new(size, std::nothrow)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new[](size_t size, std::nothrow_t const&) noexcept {
  return operator new(size, std::nothrow);
}
[[gnu::noinline]] void* operator new[](size_t size) {
  return operator new(size);
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  allocatedBytes -= malloc_usable_size(memory);
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, size_t) noexcept {
  operator delete(memory);
}
[[gnu::noinline]] void operator delete[](void* memory) noexcept {
  operator delete(memory);
}
[[gnu::noinline]] void operator delete[](void* memory, size_t) noexcept {
  operator delete(memory);
}

/** Runs `action` while every allocation fails, and tells whether it came to its end. */
template <class Action>
bool succeedsWithoutMemory(Action action) {
  bool succeeds = true;
  goodAllocations = 0;
  badAllocations = SIZE_MAX;
  try {
    action();
  } catch (std::bad_alloc const&) {
    succeeds = false;
  }
  badAllocations = 0;
  return succeeds;
}
