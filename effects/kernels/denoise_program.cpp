#include "effects/kernels/denoise_program.h"

#include <cmath>

#include "d3d/powers.h"
#include "d3d/row_cache.h"
#include "d3d/texels.h"
#include "layers/cpu/effect_rows.h"
#include "layers/cpu/mirrored_tap.h"

namespace zem {
namespace {

constexpr int kRadius = 5;
constexpr int kSide = 2 * kRadius + 1;
// A tap weighs 2 to the power of -kFall x (dx^2 + dy^2 + difference^2). Pixels are kept multiplied
// by its root.
constexpr float kFall = 0.0288539f;
constexpr float kRootOfFall = 0.16986436f;

// The columns whose windows cross a border are computed together, like a small picture: behind each
// row lie their taps, kEdge for each dx.
constexpr int kEdge = 16;

int EdgeColumn(int i, int width) {
  return std::min(i < kRadius ? i : std::max(width - 2 * kRadius, 0) + i, width - 1);
}

void PrepareRow(const uint8_t* pixels, int width, float* row) {
  MapRows(
      row, width, [](uint8_t pixel) { return pixel * kRootOfFall; }, pixels);
  for (int j = 0; j < kSide; ++j) {
    for (int i = 0; i < kEdge; ++i) {
      row[width + j * kEdge + i] = row[MirroredTap(EdgeColumn(i, width), j - kRadius, width)];
    }
  }
}

// Adds one row of the windows of `count` pixels, whose taps lie kApart from each other. Differences
// are summed, not values, so that a flat area stays exactly as it is.
template <int kApart>
void AddTaps(const float* centres, const float* taps, int dy, float* sums, float* weights,
             int count) {
  const Range exponents = {-60, 0};  // smaller weights change nothing, and subnormal ones are slow
  float spatial[kSide];
  for (int j = 0; j < kSide; ++j) spatial[j] = -kFall * ((j - kRadius) * (j - kRadius) + dy * dy);
#pragma GCC ivdep
  for (int64_t x = 0; x < count; ++x) {
    float sum = sums[x], total = weights[x];
#pragma GCC unroll 11
    for (int j = 0; j < kSide; ++j) {
      const float apart = taps[x + j * kApart] - centres[x];
      const float exponent = spatial[j] - apart * apart;
      const float weight = Exp2(exponent > exponents.least ? exponent : exponents.least);
      sum += weight * apart;
      total += weight;
    }
    sums[x] = sum;
    weights[x] = total;
  }
}

// Leaves in `sums` how far the bilateral mean lies from each pixel. Both have the length of a row
// and its edge.
void BlurRow(const float* const (&window)[kSide], int width, float* sums, float* weights) {
  std::fill_n(sums, width + kEdge, 0.0f);
  std::fill_n(weights, width + kEdge, 0.0f);
  const float* own = window[kRadius];
  for (int i = 0; i < kSide; ++i) {
    AddTaps<1>(own + kRadius, window[i], i - kRadius, sums + kRadius, weights + kRadius,
               width - 2 * kRadius);
    AddTaps<kEdge>(own + width + kRadius * kEdge, window[i] + width, i - kRadius, sums + width,
                   weights + width, kEdge);
  }
  for (int i = 0; i < 2 * kRadius; ++i) {
    sums[EdgeColumn(i, width)] = sums[width + i];
    weights[EdgeColumn(i, width)] = weights[width + i];
  }
  MapRows(
      sums, width, [](float sum, float weight) { return sum / (weight * kRootOfFall); }, sums,
      weights);
}

// The filter in time, on the pixels from `first` on.
void FollowRow(const Bindings& bound, const DenoiseParams& params, int64_t first,
               const float* to_blurred) {
  const int width = params.width;
  const auto plane = [&](DenoiseSlot slot) {
    float* row = reinterpret_cast<float*>(bound.u[slot].row(0, 0)) + first;
    if (params.first_frame) std::fill_n(row, width, 0.0f);
    return row;
  };
  float *previous = plane(kBlurredSlot), *age = plane(kAgeSlot), *gain = plane(kGainSlot);
  float *estimate = plane(kEstimateSlot), *variance = plane(kVarianceSlot);
  const uint8_t* in = bound.u[kUploadSlot].row(0, 0) + first;
  uint8_t* out = bound.u[kResultSlot].row(0, 0) + first;
  const Range bytes = {0, 255};
#pragma GCC ivdep
  for (int x = 0; x < width; ++x) {
    const float pixel = in[x];
    const float blurred = pixel + to_blurred[x];
    const float change = previous[x] - blurred;
    const float r = age[x] / (gain[x] + 1) + 1;
    const float q = 0.15f * change * change + variance[x];
    const float stillness = 1 - std::sqrt(std::sqrt(std::fabs(change) * 0.00392157f));
    const float k = q / (stillness * r + q);
    const float value = (1 - k) * (k * (pixel - estimate[x]) + estimate[x]) + k * blurred;
    previous[x] = blurred;
    age[x] = r;
    gain[x] = k;
    estimate[x] = std::fabs(value) < 1e-20f ? 0 : value;  // black would end in subnormal numbers
    variance[x] = q * (1 - k);
    out[x] = static_cast<int>(bytes.Clamp(value));
  }
}

void Denoise(ProgramPass& pass) {
  const auto params = pass.bound.Constants<DenoiseParams>(0);
  const int w = params.width, h = params.height;
  const uint8_t* upload = pass.bound.u[kUploadSlot].row(0, 0);
  RowCache rows(pass, kSide, w + kSide * kEdge,
                [&](int64_t y, float* row) { PrepareRow(upload + y * w, w, row); });
  float* sums = pass.Scratch(w + kEdge);
  float* weights = pass.Scratch(w + kEdge);
  for (int y = pass.y.first; y < std::min(pass.y.end, h); ++y) {
    const float* window[kSide];
    for (int i = 0; i < kSide; ++i) window[i] = rows[MirroredTap(y, i - kRadius, h)];
    BlurRow(window, w, sums, weights);
    FollowRow(pass.bound, params, int64_t{y} * w, sums);
  }
}

double Work(const Bindings& bound) {
  constexpr int kInstructionsOfTap = 20;
  return bound.u[kUploadSlot].width / 8.0 * kSide * kSide * kInstructionsOfTap;
}

}  // namespace

constinit const Program g_denoise_program = {
    .group = {32, 32, 1}, .run = Twice<Denoise>, .work = Work};

}  // namespace zem
