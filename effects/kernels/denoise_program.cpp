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

// What the taps of a row's pixels have given so far, and behind that those of its edge. Differences
// are summed, not values, so that a flat area stays exactly as it is.
struct Sums {
  Sums From(int x) const { return {differences + x, weights + x}; }

  float* differences;
  float* weights;
};

// Adds one row of the windows of `count` pixels, whose taps lie kApart from each other.
// keep(tap, x, weight) sees every weight.
template <int kApart>
void AddTaps(const float* centres, const float* taps, int dy, Sums sums, int count, auto keep) {
  const Range exponents = {-60, 0};  // smaller weights change nothing, and subnormal ones are slow
  float spatial[kSide];
  for (int j = 0; j < kSide; ++j) spatial[j] = -kFall * ((j - kRadius) * (j - kRadius) + dy * dy);
#pragma GCC ivdep
  for (int64_t x = 0; x < count; ++x) {
    float sum = sums.differences[x], total = sums.weights[x];
#pragma GCC unroll 11
    for (int j = 0; j < kSide; ++j) {
      const float apart = taps[x + j * kApart] - centres[x];
      const float exponent = spatial[j] - apart * apart;
      const float weight = Exp2<true>(exponent > exponents.least ? exponent : exponents.least);
      keep(j, x, weight);
      sum += weight * apart;
      total += weight;
    }
    sums.differences[x] = sum;
    sums.weights[x] = total;
  }
}

// Two pixels weigh the same in each other's windows, so one power serves both rows. That holds for
// taps that aren't mirrored: what this adds in the edge's columns is not used. `kept` has room for
// kSide rows.
void AddEachOther(const float* upper, const float* lower, int dy, Sums upper_sums, Sums lower_sums,
                  int64_t width, float* kept) {
  AddTaps<1>(upper, lower - kRadius, dy, upper_sums, width,
             [=](int j, int64_t x, float weight) { kept[j * width + x] = weight; });
#pragma GCC ivdep
  for (int64_t x = kRadius; x < width - kRadius; ++x) {
    float sum = lower_sums.differences[x], total = lower_sums.weights[x];
#pragma GCC unroll 11
    for (int j = 0; j < kSide; ++j) {
      const int64_t other = x + kRadius - j;
      sum += kept[j * width + other] * (upper[other] - lower[x]);
      total += kept[j * width + other];
    }
    lower_sums.differences[x] = sum;
    lower_sums.weights[x] = total;
  }
}

// Adds the taps that AddEachOther doesn't serve, and leaves in the differences how far the
// bilateral mean lies from each pixel.
void FinishRow(auto row_at, int y, int width, int height, Sums sums) {
  const auto forget = [](int, int64_t, float) {};
  const float* own = row_at(y);
  for (int dy = -kRadius; dy <= kRadius; ++dy) {
    const float* other = row_at(MirroredTap(y, dy, height));
    if (dy == 0 || y + dy < 0 || y + dy >= height) {
      AddTaps<1>(own + kRadius, other, dy, sums.From(kRadius), width - 2 * kRadius, forget);
    }
    AddTaps<kEdge>(own + width + kRadius * kEdge, other + width, dy, sums.From(width), kEdge,
                   forget);
  }
  for (int i = 0; i < 2 * kRadius; ++i) {
    sums.differences[EdgeColumn(i, width)] = sums.differences[width + i];
    sums.weights[EdgeColumn(i, width)] = sums.weights[width + i];
  }
  MapRows(
      sums.differences, width, [](float sum, float weight) { return sum / (weight * kRootOfFall); },
      sums.differences, sums.weights);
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
  RowCache rows(pass, kSide, kRadius + w + kSide * kEdge, [&](int64_t y, float* row) {
    std::fill_n(row, kRadius, 0.0f);  // AddEachOther reads that far in front
    PrepareRow(upload + y * w, w, row + kRadius);
  });
  const auto row_at = [&](int y) { return rows[y] + kRadius; };
  float* kept = pass.Scratch(int64_t{kSide} * w);
  // Of this row and those below it that its windows reach.
  constexpr int kOpenRows = kRadius + 1;
  const int64_t length = w + kEdge;
  float* open = pass.Scratch(kOpenRows * 2 * length);
  std::fill_n(open, kOpenRows * 2 * length, 0.0f);
  const auto sums_of = [&](int y) {
    float* first = open + y % kOpenRows * 2 * length;
    return Sums{first, first + length};
  };
  // From above the share, so that each row gets its taps in the same order in any.
  for (int y = std::max(pass.y.first - kRadius, 0); y < std::min(pass.y.end, h); ++y) {
    const Sums sums = sums_of(y);
    for (int below = std::max(y + 1, pass.y.first); below <= y + kRadius && below < h; ++below) {
      AddEachOther(row_at(y), row_at(below), below - y, sums, sums_of(below), w, kept);
    }
    if (y >= pass.y.first) {
      FinishRow(row_at, y, w, h, sums);
      FollowRow(pass.bound, params, int64_t{y} * w, sums.differences);
    }
    std::fill_n(sums.differences, 2 * length, 0.0f);
  }
}

double Work(const Bindings& bound) {
  constexpr int kInstructionsOfTap = 13;
  return bound.u[kUploadSlot].width / 8.0 * kSide * kSide * kInstructionsOfTap;
}

}  // namespace

constinit const Program g_denoise_program = {
    .group = {32, 32, 1}, .run = Twice<Denoise>, .work = Work};

}  // namespace zem
