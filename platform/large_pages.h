#pragma once

#include <cstddef>

namespace zem::platform {

inline constexpr size_t kLargePage = 2 << 20;

// Asks that memory which nobody has touched yet comes in large pages: the first touch of small ones
// is most of a light net's first frame. Both numbers are multiples of kLargePage. Only a wish.
void PreferLargePages(void* start, size_t bytes);

}  // namespace zem::platform
