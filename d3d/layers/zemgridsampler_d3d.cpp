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

// A place between two pixels of an axis. One that lies outside weighs nothing, and the nearest
// pixel stands in for it.
struct Between {
  Between(float value, int size) {
    const float place = ((value + 1) * size - 1) * 0.5f;
    // While it is a float: neither NaN nor a place far away has an integer.
    const float at = (place > -1) & (place < size) ? place : -1;
    const int low = at < 0 ? -1 : static_cast<int>(at);
    const float part = at - low;
    first = std::max(low, 0);
    second = std::min(low + 1, size - 1);
    first_weight = low < 0 ? 0 : 1 - part;
    second_weight = low + 1 < size ? part : 0;
  }

  int first, second;
  float first_weight, second_weight;
};

// The weights of SampleAt, without its branches, so that several places are worked out at a time.
void Locate(const float* across, const float* down, int count, int width, int height,
            Samples& samples) {
#pragma GCC ivdep
  for (int i = 0; i < count; ++i) {
    const Between x(across[i], width);
    const Between y(down[i], height);
    samples.offset[0][i] = y.first * width + x.first;
    samples.offset[1][i] = y.first * width + x.second;
    samples.offset[2][i] = y.second * width + x.first;
    samples.offset[3][i] = y.second * width + x.second;
    samples.weight[0][i] = x.first_weight * y.first_weight;
    samples.weight[1][i] = x.second_weight * y.first_weight;
    samples.weight[2][i] = x.first_weight * y.second_weight;
    samples.weight[3][i] = x.second_weight * y.second_weight;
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
