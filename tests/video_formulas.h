/*
 * Computes reference results for the engines in plain scalar code. Both denoisers are recursive
 * filters: Process overwrites the frame and carries state for each pixel to the next call, so an
 * object belongs to one video of one size, with its frames in order. LowLightFormulas keeps only a
 * table and a scratch copy, so its frames are independent. Results are cut to bytes, not rounded,
 * so even a small change in the float arithmetic can change a byte.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

// The video engines' formulas, pixel by pixel and with every plane that they name: what the tests
// hold the engines to, byte for byte, and what the benchmarks time them against.
namespace zem::test {

using Frame = std::vector<uint8_t>;

// picture(x, y) with normal noise.
template <typename Picture>
Frame NoisyFrame(int width, int height, float deviation, std::mt19937& random, Picture picture) {
  std::normal_distribution<float> noise;
  Frame frame(width * height);
  for (int i = 0; i < width * height; ++i) {
    const float value = picture(i % width, i / width) + deviation * noise(random);
    frame[i] = std::clamp(std::lround(value), 0L, 255L);
  }
  return frame;
}

// The weights add up to 8. It reads the rows above and below and both neighbours, so the pixel
// must not lie on the frame's edge.
inline int CrossSum(const uint8_t* pixel, int width) {
  return pixel[-width] + pixel[width] + pixel[-1] + pixel[1] + 4 * pixel[0];
}

class DenoiseFormulas {
 public:
  DenoiseFormulas(int width, int height, bool v2)
      : width_(width),
        height_(height),
        v2_(v2),
        estimate_(width * height),
        gain_(estimate_),
        previous_(estimate_),
        age_(estimate_),
        variance_(estimate_),
        grid_(estimate_) {}

  float q() const { return q_; }

  void Process(Frame& f) {
    if (v2_) EstimateNoise(f);
    // Starts as a copy so that the edge pixels, which have no full cross, keep their own values.
    // Smoothing is finished before f is overwritten below.
    smoothed_ = f;
    for (int y = 1; y < height_ - 1; ++y) {
      for (int x = 1; x < width_ - 1; ++x) {
        smoothed_[y * width_ + x] = CrossSum(&f[y * width_ + x], width_) >> 3;
      }
    }
    for (int i = 0; i < width_ * height_; ++i) {
      const float s = smoothed_[i];
      const float d = previous_[i] - s;
      previous_[i] = s;
      // Uses the gain of the frame before, so it must come ahead of the new gain. The age grows by
      // nearly 1 a frame while the gain is small and is about halved when the gain is near 1.
      age_[i] = age_[i] / (gain_[i] + 1) + 1;
      const float p = v2_ ? d * q_ * d + 1 : d * 0.15f * d + variance_[i];
      // Falls as the change grows: 1 for d = 0, 0.3 for d = 10, 0.5 for d = -10. At 0 the gain
      // becomes 1 and the estimate is simply the smoothed pixel.
      const float g = v2_ ? std::clamp(d * -0.006f * d - d * 0.01f + 1, 0.0f, 1.0f) : 1;
      const float k = gain_[i] = p / (g * age_[i] + p);
      estimate_[i] = ((f[i] - estimate_[i]) * k + estimate_[i]) * (1 - k) + k * s;
      if (!v2_) variance_[i] = (1 - k) * p;
      f[i] = std::clamp(estimate_[i], 0.0f, 255.0f);
    }
  }

 private:
  // For videos of which every frame has samples that count, or none has.
  void EstimateNoise(const Frame& f) {
    const int phase = frames_++ % 60;
    // Only the second half of each 60 frames is sampled. Phase 30 merely refills grid_, as its
    // differences would be against a frame from long before.
    if (phase >= 30) {
      const int columns = width_ / 4;
      int sum = 0, count = 0;
      for (int i = 0; i < height_ / 12 * columns; ++i) {
        // Takes every fourth pixel of every fourth row in the top third, for widths divisible by
        // 4. With width 64, i = 17 gives 256 + 4 = 260, which is column 4 of row 4.
        const float v = f[i / columns * 16 * columns + i % columns * 4];
        const int e = (v - grid_[i]) * (v - grid_[i]);
        grid_[i] = v;
        // Differences of 20 or more are left out of the mean, but grid_ takes the new value all
        // the same.
        if (e < 400) sum += e, ++count;
      }
      if (phase > 30 && count > 0) mean_sum_ += static_cast<float>(sum) / count;
    }
    if (phase == 59) {
      history_.insert(history_.begin(), mean_sum_ / 30);
      mean_sum_ = noise_ = 0;
      const int n = history_.size();
      // The newest mean comes first. Up to four are averaged evenly; from five on the weights are
      // 5, 4, 3, 2, 1, which add up to 15.
      for (int k = 0; k < std::min(n, 5); ++k) noise_ += (n < 5 ? 1 : 5 - k) * history_[k];
      noise_ /= n < 5 ? n : 15;
    }
    if (noise_ <= 1) return;
    const float t = std::clamp(1 / (noise_ * 1.7f + 8.3f), 0.05f, 1.0f);
    // Moves by at most 0.002 a frame. A noise of 2 has the target 1 / 11.7 = 0.0855, which q_
    // approaches from 0.1 in seven steps, to 0.086.
    if (std::abs(t - q_) > 0.002f) q_ += std::copysign(0.002f, t - q_);
  }

  int width_, height_;
  bool v2_;
  // estimate_ has to stay first: members are initialised in this order, and the constructor copies
  // the next five from it.
  std::vector<float> estimate_, gain_, previous_, age_, variance_, grid_, history_;
  Frame smoothed_;
  int frames_ = 0;
  float mean_sum_ = 0, noise_ = 0, q_ = 0.1f;
};

// The device's denoiser.
template <typename Real>
class BilateralDenoiseFormulas {
 public:
  BilateralDenoiseFormulas(int width, int height)
      : width_(width), height_(height), pixels_(width * height) {}

  void Process(Frame& f) {
    // The blur reads neighbours that the loop would already have overwritten in f.
    const Frame in = f;
    for (int i = 0; i < width_ * height_; ++i) {
      auto& [previous, r, k, estimate, variance] = pixels_[i];
      const Real b = Blurred(in, i % width_, i / width_);
      const Real d = previous - b;
      previous = b;
      r = r / (k + 1) + 1;
      const Real q = Real(0.15) * d * d + variance;
      // The factor of r is 1 minus the fourth root of |d| / 255, so a change of 16 already halves
      // it. r is at least 1, so the divisor is not zero even where d and variance are.
      k = q / ((1 - std::sqrt(std::sqrt(std::abs(d) * Real(0.00392157)))) * r + q);
      estimate = (1 - k) * (k * (in[i] - estimate) + estimate) + k * b;
      variance = q * (1 - k);
      f[i] = std::clamp<Real>(estimate, 0, 255);
    }
  }

 private:
  static int Tap(int at, int offset, int size) {
    const bool inside = at + offset >= 0 && at + offset < size;
    // Mirrors a tap that falls outside: offset -2 at 0 reads 2. The clamp serves sizes smaller
    // than the reach, where the mirrored place is outside too.
    return inside ? at + offset : std::clamp(at - offset, 0, size - 1);
  }

  Real Blurred(const Frame& f, int x, int y) const {
    constexpr Real kFall = -0.0288539;
    const Real c = f[y * width_ + x];
    Real sum = 0, weight = 0;
    for (int dx = -5; dx <= 5; ++dx) {
      for (int dy = -5; dy <= 5; ++dy) {
        const Real p = f[Tap(y, dy, height_) * width_ + Tap(x, dx, width_)];
        const Real w =
            std::exp2(kFall * (dx * dx + dy * dy)) * std::exp2(kFall * (c - p) * (c - p));
        // The centre has weight 1, so the sum of weights can't be zero.
        sum += w * p;
        weight += w;
      }
    }
    return sum / weight;
  }

  int width_, height_;
  std::vector<std::array<Real, 5>> pixels_;
};

class LowLightFormulas {
 public:
  LowLightFormulas() {
    for (int c = 0; c < 256; ++c) {
      for (int m = 0; m < 256; ++m) {
        const float a = (c - 3.0f) / powf(m * 0.0039f + 0.044f, 0.7f) + 3.0f;
        // a is negative for dark pixels, about -24 for c = 0 and m = 0, and powf would give NaN
        // for it without the clamp.
        const float b = powf(std::clamp(a, 0.0f, 255.0f) / 255.0f, 1.22f) * 255.0f;
        table_[c * 256 + m] = std::clamp(b, 0.0f, 255.0f);
      }
    }
  }

  void Process(Frame& f, int width, int height, float strength) {
    if (width <= 3) return;
    copy_ = f;
    const uint8_t* const table = table_.data();
    const uint8_t* const in = copy_.data();
    uint8_t* const out = f.data();
    for (int y = 1; y < height - 1; ++y) {
      for (int i = y * width + 1; i < (y + 1) * width - 1; ++i) {
        // The factor is 0.85 / 8, so m is at most 216. In a flat frame of 60 it is 51, the table
        // gives 140, and 140 * 0.6 + 51 * 0.4 = 104.4 is stored as 104.
        const int m = CrossSum(in + i, width) * 0.10625f;
        float v = table[in[i] * 256 + m] * 0.6f + m * 0.4f;
        if (strength != 1) v = std::clamp(v * strength + in[i] * (1 - strength), 0.0f, 255.0f);
        // A negative strength may only darken. NaN fails both comparisons, so the pixel stays.
        if (strength >= 0 || v < in[i]) out[i] = v;
      }
    }
  }

 private:
  Frame table_ = Frame(256 * 256);
  Frame copy_;
};

}  // namespace zem::test
