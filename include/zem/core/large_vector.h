#pragma once

#include <cstddef>
#include <vector>

#include "zem_core.h"

namespace zem {

// Throws std::bad_alloc.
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
