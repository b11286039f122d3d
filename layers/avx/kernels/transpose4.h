#pragma once

// Included inside a region.
namespace zem {
namespace {

// 4x4, in every four lanes of any vector type.
template <class I>
ZEM_ALWAYS_INLINE void Transpose4(typename I::V (&r)[4]) {
  const typename I::V a = I::UnpackLow(r[0], r[1]), b = I::UnpackHigh(r[0], r[1]);
  const typename I::V c = I::UnpackLow(r[2], r[3]), d = I::UnpackHigh(r[2], r[3]);
  r[0] = I::template Shuffle<0x44>(a, c);
  r[1] = I::template Shuffle<0xee>(a, c);
  r[2] = I::template Shuffle<0x44>(b, d);
  r[3] = I::template Shuffle<0xee>(b, d);
}

}  // namespace
}  // namespace zem
