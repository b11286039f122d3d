// Included behind video_kernels.h, once for each instruction set. It includes nothing itself and
// names nothing outside its file, so that no AVX2 copy of a function can reach plain code. The
// compiler turns the loops along a row into vector code: keep them free of calls and branches.
namespace zem {
namespace {

// Eight times the weighted mean of a pixel and its four neighbours.
inline uint16_t CrossSum(const uint8_t* above, const uint8_t* row, const uint8_t* below, int x) {
  return above[x] + below[x] + row[x - 1] + row[x + 1] + 4 * row[x];
}

// Calls rewrite(y, above, row, below) from top to bottom, with three rows as they were before any
// was rewritten. `copies` has room for two. The first row has no `above`, the last no `below`.
template <typename Rewrite>
void ForEachRow(const uint8_t* luma, int64_t width, int height, uint8_t* copies, Rewrite rewrite) {
  const uint8_t* above = nullptr;
  for (int y = 0; y < height; ++y) {
    uint8_t* const row = copies + y % 2 * width;
    std::memcpy(row, luma + y * width, width);
    rewrite(y, above, row, y + 1 < height ? luma + (y + 1) * width : nullptr);
    above = row;
  }
}

// ---- denoising

// A gain says how far a pixel's estimate follows the new frame. `change` is that of its smoothed
// value since the last one.
struct GainV1 {
  float operator()(float change, float age, float* variances, int x) const {
    const float variance = change * 0.15f * change + variances[x];
    const float gain = variance / (age + variance);
    variances[x] = (1 - gain) * variance;
    return gain;
  }
};

struct GainV2 {
  float process_noise;

  float operator()(float change, float age, float*, int) const {
    const float variance = change * process_noise * change + 1;
    float stillness = change * -0.006f * change - change * 0.01f + 1;
    stillness = stillness > 0 ? stillness : 0;
    stillness = stillness < 1 ? stillness : 1;
    return variance / (stillness * age + variance);
  }
};

void SmoothRow(const uint8_t* above, const uint8_t* row, const uint8_t* below, int width,
               uint8_t* __restrict smoothed) {
  smoothed[0] = row[0];
  for (int x = 1; x < width - 1; ++x) smoothed[x] = CrossSum(above, row, below, x) >> 3;
  smoothed[width - 1] = row[width - 1];
}

// Where the picture has faded to black an estimate would sink into the denormal numbers and stay
// there, which many processors compute very slowly. No pixel can tell this from 0.
constexpr float kLeastEstimate = 1e-20f;

// Not inlined: the compiler would forget that the planes don't overlap.
template <typename Gain>
[[gnu::noinline]] void UpdateRow(Gain gain_of, const uint8_t* __restrict row,
                                 const uint8_t* __restrict smoothed, int width,
                                 float* __restrict estimates, float* __restrict ages,
                                 float* __restrict variances, uint8_t* __restrict previous,
                                 uint8_t* __restrict out) {
  for (int x = 0; x < width; ++x) {
    const float smooth = smoothed[x];
    const float gain = gain_of(previous[x] - smooth, ages[x], variances, x);
    previous[x] = smoothed[x];
    ages[x] = ages[x] / (gain + 1) + 1;
    float estimate = ((row[x] - estimates[x]) * gain + estimates[x]) * (1 - gain) + gain * smooth;
    estimate = estimate > kLeastEstimate ? estimate : 0;
    estimates[x] = estimate;
    out[x] = static_cast<int>(estimate);  // a blend of bytes: below 256
  }
}

template <typename Gain>
void Denoise(const DenoiseState& state, Gain gain, uint8_t* luma) {
  const int64_t width = state.width;
  uint8_t* const smoothed = state.rows + 2 * width;
  ForEachRow(luma, width, state.height, state.rows,
             [&](int y, const uint8_t* above, const uint8_t* row, const uint8_t* below) {
               const bool inner = above && below;
               if (inner) SmoothRow(above, row, below, width, smoothed);
               const int64_t at = y * width;
               UpdateRow(gain, row, inner ? smoothed : row, width, state.estimate + at,
                         state.age + at, state.variance ? state.variance + at : nullptr,
                         state.previous + at, luma + at);
             });
}

// ---- low light

// The look-ups can't be vector code, so their places are worked out in a loop of their own.
[[gnu::noinline]] void BrightenRow(const uint8_t* above, const uint8_t* row, const uint8_t* below,
                                   int width, const uint8_t* table, uint16_t* __restrict places,
                                   uint8_t* __restrict out) {
  for (int x = 1; x < width - 1; ++x) {
    // sum x 0.85 / 8, truncated as in floats for every sum; in two shifts it stays in 16 bits.
    const uint16_t scaled = CrossSum(above, row, below, x) * uint32_t{27853} >> 16;
    places[x] = row[x] << 8 | scaled >> 2;
  }
#pragma GCC unroll 8
  for (int x = 1; x < width - 1; ++x) out[x] = table[places[x]];
}

void Brighten(const LowLightState& state, uint8_t* luma) {
  const int64_t width = state.width;
  if (width <= 3) return;
  ForEachRow(luma, width, state.height, state.rows,
             [&](int y, const uint8_t* above, const uint8_t* row, const uint8_t* below) {
               if (!above || !below) return;
               BrightenRow(above, row, below, width, state.table, state.places, luma + y * width);
             });
}

}  // namespace
}  // namespace zem
