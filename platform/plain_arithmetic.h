#pragma once

#include <pmmintrin.h>

#include <cfenv>
#include <utility>

namespace zem::platform {

// Whether tiny numbers become 0 on this thread, as two bits of MXCSR.
inline constexpr unsigned kTinyNumbers = _MM_FLUSH_ZERO_MASK | _MM_DENORMALS_ZERO_MASK;
inline unsigned TinyNumbers() { return _mm_getcsr() & kTinyNumbers; }
inline void SetTinyNumbers(unsigned tiny) {
  if (TinyNumbers() != tiny) _mm_setcsr((_mm_getcsr() & ~kTinyNumbers) | tiny);
}
// The same function, with tiny numbers as on this thread whoever runs it.
template <typename Function>
auto WithTinyNumbersOfHere(Function function) {
  return [function = std::move(function), tiny = TinyNumbers()] {
    SetTinyNumbers(tiny);
    return function();
  };
}

// While it lives, numbers on this thread round to the nearest and no calculation raises a signal,
// whatever the host has set. Whether tiny numbers become 0 stays the host's choice. A thread begins
// with what holds where it is started.
class PlainArithmetic {
 public:
  PlainArithmetic() {
    if (is_plain_) return;  // nearly always, and changing it takes longer than asking
    std::feholdexcept(&host_);
    std::fesetround(FE_TONEAREST);
  }
  ~PlainArithmetic() {
    if (!is_plain_) std::fesetenv(&host_);
  }
  PlainArithmetic(const PlainArithmetic&) = delete;
  PlainArithmetic& operator=(const PlainArithmetic&) = delete;

 private:
  const bool is_plain_ =
      (_mm_getcsr() & (_MM_MASK_MASK | _MM_ROUND_MASK)) == (_MM_MASK_MASK | _MM_ROUND_NEAREST);
  std::fenv_t host_;
};

}  // namespace zem::platform
