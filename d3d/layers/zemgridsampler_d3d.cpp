#include "d3d/layers/zemgridsampler_d3d.h"

#include <immintrin.h>

#include "d3d/texels.h"
#include "platform/half.h"

namespace zem {
namespace {

// The four neighbours of some places, in texels from a slice's first, and their weights.
struct Samples {
  static constexpr int kMost = 256;

  int32_t offset[4][kMost];
  float weight[4][kMost];
};

using Ints [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = int32_t;

// Four places, each between two pixels of an axis. A pixel outside weighs nothing, and the nearest
// one stands in for it. Vectors by hand: g++ makes branches of the scalar form.
struct Between {
  Between(const float* values, int size) {
    const float extent = size;
    const Texel place = ((*reinterpret_cast<const Texel*>(values) + 1) * extent - 1) * 0.5f;
    // While they are floats: neither NaN nor a place far away has an integer.
    const Texel at = (place > -1) & (place < extent) ? place : -1;
    const Ints before = at < 0;  // -1 where it holds
    const Ints low = __builtin_convertvector(at, Ints) | before;
    const Ints inside = low + 1 < size;
    const Texel part = at - __builtin_convertvector(low, Texel);
    pixel[0] = low & ~before;
    pixel[1] = low - inside;
    weight[0] = before ? 0 : 1 - part;
    weight[1] = inside ? part : 0;
  }

  Ints pixel[2];
  Texel weight[2];
};

// The weights of SampleAt, four places at a time.
void Locate(const float* across, const float* down, int count, int width, int height,
            Samples& samples) {
  for (int i = 0; i < count; i += 4) {
    const Between x(across + i, width);
    const Between y(down + i, height);
#pragma GCC unroll 4
    for (int k = 0; k < 4; ++k) {
      *reinterpret_cast<Ints*>(samples.offset[k] + i) = y.pixel[k / 2] * width + x.pixel[k % 2];
      *reinterpret_cast<Texel*>(samples.weight[k] + i) = x.weight[k % 2] * y.weight[k / 2];
    }
  }
}

// How one texel of a slice is read.
struct Floats {
  static __m128 At(const uint8_t* slice, int64_t offset) {
    return _mm_loadu_ps(reinterpret_cast<const float*>(slice) + 4 * offset);
  }
};
struct Halves {
  static __m128 At(const uint8_t* slice, int64_t offset) {
    const uint16_t* half = reinterpret_cast<const uint16_t*>(slice) + 4 * offset;
    return __m128{HalfToFloat(half[0]), HalfToFloat(half[1]), HalfToFloat(half[2]),
                  HalfToFloat(half[3])};
  }
};
struct HalvesWithF16c {
  [[gnu::target("f16c")]] static __m128 At(const uint8_t* slice, int64_t offset) {
    return _mm_cvtph_ps(_mm_loadu_si64(slice + 8 * offset));
  }
};

template <class Format>
void Blend(const uint8_t* slice, const Samples& samples, int count, float* out) {
  for (int i = 0; i < count; ++i) {
    const auto term = [&](int k) {
      return samples.weight[k][i] * Format::At(slice, samples.offset[k][i]);
    };
    __m128 sum = term(0) + term(1) + term(2) + term(3);
    // What weighs nothing must not count. It only does when it isn't finite, and then gives NaN.
    if (_mm_movemask_ps(_mm_cmpunord_ps(sum, sum))) [[unlikely]] {
      sum = _mm_setzero_ps();
      for (int k = 0; k < 4; ++k) {
        if (samples.weight[k][i] != 0) sum += term(k);
      }
    }
    _mm_storeu_ps(out + 4 * i, sum);
  }
}

template <class Format>
void SampleRows(ProgramPass& pass) {
  constexpr int kMost = Samples::kMost;
  const DeviceView& image = pass.bound.t[0];
  const DeviceView& grid = pass.bound.t[1];
  const DeviceView& out = pass.bound.u[2];
  Samples& samples = *pass.Scratch<Samples>(1);
  float* places = pass.Scratch(2 * kMost);
  float* spare = pass.Scratch(4 * kMost);
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    for (int x = 0; x < out.width; x += kMost) {
      const int count = std::min(kMost, out.width - x);
      // What a smaller grid leaves out is 0.
      const int given = y < grid.height ? std::clamp(grid.width - x, 0, count) : 0;
      TexelsToRows(grid.Read(y, 0, 4 * given, spare, 4 * x), given, 2, places, kMost);
      Locate(places, places + kMost, given, image.width, image.height, samples);
      for (int z = pass.z.first; z < pass.z.end; ++z) {
        float* row = out.Place(y, z, 4 * count, spare, 4 * x);
        Blend<Format>(image.row(0, z), samples, given, row);
        std::fill(row + 4 * given, row + 4 * count, 0.0f);
        out.Store(y, z, 4 * count, row, 4 * x);
      }
    }
  }
}

[[gnu::target("avx2,f16c"), gnu::flatten]] void SampleWithF16c(ProgramPass& pass) {
  SampleRows<HalvesWithF16c>(pass);
}

void Sample(ProgramPass& pass) {
  if (pass.bound.t[0].holds_floats()) return Twice<SampleRows<Floats>>(pass);
  UseAvx2() && HasF16c() ? SampleWithF16c(pass) : SampleRows<Halves>(pass);
}

constexpr Program kSample = {.run = Sample, .frame = {'u', 2}};

}  // namespace

constinit const ShaderTable kGridSamplerShaderMapRGBA = {{{"forword", kSample}}};

}  // namespace zem
