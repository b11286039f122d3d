#pragma once

// What kernels have in place of <algorithm>. Included inside a region.
namespace zem {
namespace {

ZEM_ALWAYS_INLINE int64_t Min(int64_t a, int64_t b) { return a < b ? a : b; }
ZEM_ALWAYS_INLINE int64_t Max(int64_t a, int64_t b) { return a > b ? a : b; }

// Calls run with n as a constant: 1 to kMost, which stands for all that is more.
template <int kMost, class Run>
ZEM_ALWAYS_INLINE void WithConstant(int64_t n, const Run& run) {
  if constexpr (kMost > 1) {
    if (n < kMost) return WithConstant<kMost - 1>(n, run);
  }
  run(std::integral_constant<int, kMost>());
}

}  // namespace
}  // namespace zem
