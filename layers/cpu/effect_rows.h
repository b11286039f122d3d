#pragma once

// The arithmetic of the image effects, one row at a time, in loops that the compiler can vectorise.
// It is compiled once for each instruction set, so it includes nothing and has no name outside its
// source file. Settings are the records of effect_settings.h.
namespace zem {
namespace {

constexpr float kRadiansPerDegree = 0.01745329f;
// A table of cosines has the whole degrees from -360 to 360.
constexpr int kCosTableSize = 721;

struct Rgb {
  float r, g, b;
};

struct Yuv {
  float y, u, v;
};

struct RgbRow {
  const float *r, *g, *b;
};

// Bounds whose values g++ doesn't know. It clamps to known ones with comparisons and masks, up to
// four times the instructions of a minimum and a maximum.
struct Range {
  Range(float from, float to) : least(from), most(to) { asm("" : "+x"(least), "+x"(most)); }

  [[gnu::always_inline]] float Clamp(float value) const {  // NaN becomes the least
    value = value > least ? value : least;
    return value < most ? value : most;
  }
  [[gnu::always_inline]] float ClampKeepingNan(float value) const {
    value = least > value ? least : value;
    return most < value ? most : value;
  }

  float least, most;
};

// ---- distances from the key colour

// Pixels as they are, or as the bytes that the plain layers take them for; NaN is 0 then.
enum class Pixels { kFloats, kBytes };

template <Pixels kPixels>
struct PixelReader {
  [[gnu::always_inline]] float Read(float value) const {
    return kPixels == Pixels::kFloats ? value : static_cast<int>(bytes.Clamp(value));
  }
  [[gnu::always_inline]] Rgb operator[](int x) const {
    return {Read(row.r[x]), Read(row.g[x]), Read(row.b[x])};
  }

  RgbRow row;
  Range bytes = {0, 255};
};

// BT.709, limited range, from 0 to 1.
[[gnu::always_inline]] inline Yuv ToYuv(Rgb p) {
  constexpr float k = 1.0f / 255;
  return {(p.g * 0.614231f + p.r * 0.182586f + p.b * 0.062007f + 15.999974f) * k,
          (p.r * -0.100644f - p.g * 0.338572f + p.b * 0.439216f + 128.00005f) * k,
          (p.r * 0.439216f - p.g * 0.398942f - p.b * 0.040274f + 128.00005f) * k};
}

// In degrees. `slack` is added to the divisor, so that grey gives 0; the default changes no other
// pixel of bytes.
[[gnu::always_inline]] inline float Hue(Rgb p, float slack = 1e-30f) {
  constexpr float k = 0.00392156f;
  const float r = p.r * k, g = p.g * k, b = p.b * k;
  const float high = g > b ? g : b, low = g < b ? g : b;
  const float most = r > high ? r : high, least = r < low ? r : low;
  // Choices of two, one after the other: nested ones become many masks.
  const float other_rise = g < b ? r - g : b - r;
  const float other_start = g < b ? 4 : 2;
  const float red_start = g < b ? 6 : 0;
  const float rise = r < high ? other_rise : g - b;
  const float start = r < high ? other_start : red_start;
  return (rise / (most - least + slack) + start) * 60;
}

[[gnu::always_inline]] inline float YuvTerm(Rgb pixel, const auto& key) {
  const Yuv p = ToYuv(pixel);
  const float y = p.y - key.y_value, u = p.u - key.u_value, v = p.v - key.v_value;
  return 0.7f * __builtin_sqrtf((u * u + v * v) * key.neg_luma_weight + y * y * key.luma_weight);
}

template <Pixels kPixels>
void SuvDistanceRow(const auto key, RgbRow in, float* out, int width) {
  const PixelReader<kPixels> pixels = {in};
  const float hue_term = key.h_weight * key.h_value;
#pragma GCC ivdep
  for (int x = 0; x < width; ++x) out[x] = YuvTerm(pixels[x], key) + hue_term;
}

// A piece of a row at a time: first, in a loop that is vectorised, all but the cosines, of which
// only the argument is made; then these.
template <Pixels kPixels>
void UvDistancePieces(const auto key, RgbRow in, float* out, int width, auto argument_of,
                      auto cosine) {
  constexpr int kPiece = 256;
  const PixelReader<kPixels> pixels = {in};
  decltype(argument_of(Rgb{})) arguments[kPiece];
  for (int first = 0; first < width; first += kPiece) {
    const int count = width - first < kPiece ? width - first : kPiece;
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
      const Rgb pixel = pixels[first + i];
      arguments[i] = argument_of(pixel);
      out[first + i] = YuvTerm(pixel, key);
    }
#pragma GCC ivdep
    for (int i = 0; i < count; ++i)
      out[first + i] += (1 - cosine(arguments[i])) * 0.02f * key.h_weight;
  }
}

template <Pixels kPixels>
void UvDistanceRow(const auto key, RgbRow in, float* out, int width) {
  UvDistancePieces<kPixels>(
      key, in, out, width,
      [=](Rgb pixel) { return (Hue(pixel) - key.h_value) * kRadiansPerDegree; },
      [=](float angle) { return __builtin_cosf(angle); });
}

// The same with the difference in hue rounded to whole degrees.
void UvDistanceRowByTable(const auto key, const float* cos_table, RgbRow in, float* out,
                          int width) {
  const Range table = {0, kCosTableSize - 1};
  UvDistancePieces<Pixels::kFloats>(
      key, in, out, width,
      [=](Rgb pixel) -> int { return table.Clamp(Hue(pixel, 1e-6f) - key.h_value + 360.5f); },
      [=](int index) { return cos_table[index]; });
}

// ---- mattes

// Finite for the narrowest ramp too, or its foot would be NaN.
inline float Slope(float rise, float run) {
  const float slope = rise / run;
  return slope < __FLT_MAX__ ? slope : __FLT_MAX__;
}

// t to the power of 1.5, between 0 and 1. NaN stays NaN.
[[gnu::always_inline]] inline float Ramp(Range unit, float t) {
  t = unit.ClampKeepingNan(t);
  return t * __builtin_sqrtf(t);
}

void AlphaAdjustRow(const auto ramps, const float* distance, float* out, int width) {
  const Range unit = {0, 1};
  const float slope = Slope(1, ramps.smoothness);
#pragma GCC ivdep
  for (int x = 0; x < width; ++x)
    out[x] = 255 * Ramp(unit, (distance[x] - ramps.similarity) * slope);
}

// Pulls pixels near the key colour towards their own grey.
void RemoveSpillRow(const auto ramps, RgbRow in, const float* distance, float* r, float* g,
                    float* b, int width) {
  const Range unit = {0, 1};
  const PixelReader<Pixels::kFloats> pixels = {in};
  const float slope = Slope(1, ramps.spill);
#pragma GCC ivdep
  for (int x = 0; x < width; ++x) {
    const Rgb p = pixels[x];
    const float kept = Ramp(unit, (distance[x] - ramps.similarity) * slope);
    const float grey = (p.g * 0.7152f + p.r * 0.2126f + p.b * 0.0722f) * (1 - kept);
    r[x] = kept * p.r + grey;
    g[x] = kept * p.g + grey;
    b[x] = kept * p.b + grey;
  }
}

// NaN becomes 255, and so does a value on two equal bounds. `in` may be `out`.
void AlphaMapRow(const auto bounds, const float* in, float* out, int width) {
  const float slope = Slope(255, bounds.upper - bounds.lower);
#pragma GCC ivdep
  for (int x = 0; x < width; ++x) {
    const float value = in[x];
    out[x] = value < bounds.lower ? 0 : value < bounds.upper ? (value - bounds.lower) * slope : 255;
  }
}

// ---- filters in space and time

template <int kCount, bool kContinue>
void AddWeightedRows(auto& next_row, const float* weights, float* out, int width) {
  const float* rows[kCount];
  float factors[kCount];
#pragma GCC unroll 9
  for (int k = 0; k < kCount; ++k) {
    rows[k] = next_row();
    factors[k] = weights[k];
  }
#pragma GCC ivdep
  for (int x = 0; x < width; ++x) {
    float sum = kContinue ? out[x] : 0;
#pragma GCC unroll 9
    for (int k = 0; k < kCount; ++k) sum += rows[k][x] * factors[k];
    out[x] = sum;
  }
}

// Adds as many of `count` rows as fit the registers, and answers how many.
template <bool kContinue>
int AddSomeRows(long long count, auto& next_row, const float* weights, float* out, int width) {
  if (count >= 9) return AddWeightedRows<9, kContinue>(next_row, weights, out, width), 9;
  if (count >= 6) return AddWeightedRows<6, kContinue>(next_row, weights, out, width), 6;
  if (count >= 3) return AddWeightedRows<3, kContinue>(next_row, weights, out, width), 3;
  return AddWeightedRows<1, kContinue>(next_row, weights, out, width), 1;
}

// The weighted sum of the `count` rows, at least one, that next_row() gives, added in that order.
void WeightedSumRow(long long count, auto next_row, const float* weights, float* out, int width) {
  long long done = AddSomeRows<false>(count, next_row, weights, out, width);
  while (done < count)
    done += AddSomeRows<true>(count - done, next_row, weights + done, out, width);
}

// row_at(dy) is the input's row for a tap dy below this one, column_at(x, dx) the column for one dx
// to the right of x; that is only asked where the window crosses the border.
void FilterRow(const auto taps, auto row_at, auto column_at, float* out, int width) {
  const int above = (taps.kernel_h - 1) / 2, left = (taps.kernel_w - 1) / 2;
  const int inner = width >= taps.kernel_w ? width - taps.kernel_w + 1 : 0;
  if (inner > 0) {
    const auto next_tap = [&, i = 0, j = 0]() mutable {
      const float* row = row_at(i - above) + j;
      if (++j == taps.kernel_w) j = 0, ++i;
      return row;
    };
    WeightedSumRow(1LL * taps.kernel_w * taps.kernel_h, next_tap, taps.weights, out + left, inner);
  }
  const auto at_border = [&](int x) {
    const float* weight = taps.weights;
    float sum = 0;
    for (int i = 0; i < taps.kernel_h; ++i) {
      const float* row = row_at(i - above);
      for (int j = 0; j < taps.kernel_w; ++j) sum += row[column_at(x, j - left)] * *weight++;
    }
    out[x] = sum;
  };
  for (int x = 0; x < left && x < width; ++x) at_border(x);
  for (int x = left + inner; x < width; ++x) at_border(x);
}

}  // namespace
}  // namespace zem
