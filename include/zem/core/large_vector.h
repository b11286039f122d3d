#pragma once

#include <cstddef>
#include <new>
#include <vector>

#include "zem_core.h"

namespace zem {

// What TakeArray throws. Its text is that of any std::bad_alloc.
struct ZEM_API ArrayTooLarge : std::bad_alloc {
  explicit ArrayTooLarge(size_t bytes) : bytes(bytes) {}
  size_t bytes;
};
ZEM_API void* TakeArray(size_t bytes);
ZEM_API void FreeArray(void* array, size_t bytes) noexcept;

template <typename T>
struct LargeAllocator {
  using value_type = T;

  LargeAllocator() = default;
  template <typename Other>
  LargeAllocator(const LargeAllocator<Other>&) {}
  bool operator==(const LargeAllocator&) const = default;

  T* allocate(size_t count) { return static_cast<T*>(TakeArray(count * sizeof(T))); }
  void deallocate(T* array, size_t count) noexcept { FreeArray(array, count * sizeof(T)); }
};

// For weights, and whatever else may have megabytes: those go back to the system as soon as they
// are freed. Begins on a cache line.
template <typename T>
using LargeVector = std::vector<T, LargeAllocator<T>>;

}  // namespace zem
