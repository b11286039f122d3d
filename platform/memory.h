#pragma once

#include <cstddef>

namespace zem::platform {

inline constexpr size_t kLargePage = 2 << 20;

// A block that begins on a cache line, or null. One of a megabyte or more comes from the system, on
// large pages where it has any, and goes back there at once when it is freed: the host's allocator
// would keep it for the thread that took it. Unless `zeroed`, the caller is about to fill it: then a
// large block takes all its memory at once, or else as it is touched.
void* TakeBlock(size_t bytes, bool zeroed);
// `bytes` as when it was taken.
void FreeBlock(void* block, size_t bytes);

// For an array that is about to go back to the host's allocator: from a megabyte on, what its pages
// hold is lost, and they take no memory until somebody touches them again.
void EmptyPages(void* array, size_t bytes);

}  // namespace zem::platform
