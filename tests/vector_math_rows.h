#pragma once

#include <cstdint>

// The kernels' vector functions on arrays of 8, for tests that are ordinary code.
namespace zem::test {

enum class VectorFunction { kExp, kExpFused, kLog, kAtan, kSin, kCos, kReciprocal };

void Apply8(VectorFunction function, const float* in, float* out);
float Sum8(const float* lanes);
int32_t Sum8(const int32_t* lanes);

}  // namespace zem::test
