#pragma once

#include <cstdint>

#include "zem_core.h"

// Views of a buffer's memory for the loops that compute: plain numbers, no owner. Files built for
// one instruction set include this header, so everything here must be inlined wherever it is used:
// a shared copy compiled for AVX could end up in a plain machine's hands.
#define ZEM_ALWAYS_INLINE [[gnu::always_inline]] inline

namespace zem {

class ZEMBuff;

struct ZEMBuffProxy {
  int32_t n = 0;
  int32_t c = 0;
  int32_t h = 0;
  int32_t w = 0;
};

// Planar floats. Rows are padded, so plane_stride is a multiple of vector_width.
struct ZEMBuffFp32Proxy : ZEMBuffProxy {
  int32_t vector_width = 8;
  int64_t batch_stride = 0;
  int64_t plane_stride = 0;
  int64_t row_stride = 0;
  float* data = nullptr;

  ZEM_ALWAYS_INLINE float* plane(int64_t b, int64_t ch) const {
    return data + b * batch_stride + ch * plane_stride;
  }
  ZEM_ALWAYS_INLINE float* row(int64_t b, int64_t ch, int64_t y) const {
    return plane(b, ch) + y * row_stride;
  }
};

struct ZEMBuffFp32Nc4hw4Proxy : ZEMBuffProxy {
  int64_t batch_stride = 0;
  int64_t plane_stride = 0;  // from one block of 4 channels to the next
  int64_t row_stride = 0;
  float* data = nullptr;
};

struct ZEMBuffInt8Proxy : ZEMBuffProxy {
  int64_t batch_stride = 0;
  int64_t plane_stride = 0;
  int64_t row_stride = 0;
  int8_t* data = nullptr;
  int32_t layout_code = 0;
};

struct ZEMBuffNhwcFp32Proxy : ZEMBuffProxy {
  int64_t batch_stride = 0;
  int64_t pixel_stride = 0;
  int64_t row_stride = 0;  // left at 0: rows follow each other
  float* data = nullptr;
  int32_t layout_code = 1;
};

struct ZEMBuffNhwc4UInt8Proxy : ZEMBuffProxy {
  uint8_t zero_point = 0;  // set by the layer, as scale is
  float scale = 0.0f;
  int64_t batch_stride = 0;
  int64_t pixel_stride = 0;
  int64_t row_stride = 0;
  uint8_t* data = nullptr;
  int32_t layout_code = 2;
};

// The buffer must be of the view's layout and outlive the view.
ZEM_API void FillBuffFp32Proxy(ZEMBuff& buffer, ZEMBuffFp32Proxy& view);
ZEM_API void FillBuffFp32Nc4hw4Proxy(ZEMBuff& buffer, ZEMBuffFp32Nc4hw4Proxy& view);
ZEM_API void FillBuffInt8Proxy(ZEMBuff& buffer, ZEMBuffInt8Proxy& view);
ZEM_API void FillBuffNhwcFp32Proxy(ZEMBuff& buffer, ZEMBuffNhwcFp32Proxy& view);
ZEM_API void FillBuffNhwc4UInt8Proxy(ZEMBuff& buffer, ZEMBuffNhwc4UInt8Proxy& view);

ZEM_ALWAYS_INLINE ZEMBuffFp32Proxy Fp32View(ZEMBuff& buffer) {
  ZEMBuffFp32Proxy view;
  FillBuffFp32Proxy(buffer, view);
  return view;
}

}  // namespace zem
