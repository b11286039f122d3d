#pragma once

#include <cmath>

#include "d3d/layers/lut_d3d.h"
#include "d3d/powers.h"
#include "d3d/texels.h"
#include "layers/cpu/effect_rows.h"

// What the layers with a colour table do to a row of pixels, whose colours go from 0 to 1. Each
// step is a loop of its own, so that all but the fetching of table entries is vectorised.
namespace zem {
namespace {

// Neighbours lie this far away at most, sampling included. Rows of green have such margins.
constexpr int kReach = 17;

[[gnu::always_inline]] inline float ByteOf(uint32_t texel, int lane) {
  return static_cast<int>(texel >> 8 * lane & 255);
}

[[gnu::always_inline]] inline float Mix(float from, float to, float part) {
  return from + part * (to - from);
}

class ColourSteps {
 public:
  // The Levels are in b0. `table` is square and has bytes.
  ColourSteps(ProgramPass& pass, const DeviceView& table, int width)
      : levels_(pass.bound.Constants<Levels>(0)),
        table_(table),
        width_(width),
        rows_(pass.Scratch(int64_t{6} * width)) {}

  // Red, green and blue, which the steps change, and a spare row behind them.
  float* operator[](int channel) const { return rows_ + int64_t{channel} * width_; }
  bool smoothes() const { return levels_.beauty > 0.1f; }

  // The blur of green is a weighted mean. It begins with some of the pixel's own green, and with a
  // weight.
  void BeginBlur(float own_part, float weight) const {
    MapRow((*this)[1], sums(), width_, [=](float green) { return own_part * green; });
    std::fill_n(weights(), width_, weight);
  }

  // Adds neighbour(x) to it, the less the more that differs.
  void AddNeighbour(float factor, auto neighbour) const {
    const Range unit = {0, 1};
    const float* green = (*this)[1];
    float *sum = sums(), *total = weights();
#pragma GCC ivdep
    for (int x = 0, width = width_; x < width; ++x) {
      const float value = neighbour(x);
      const float apart = 3.6f * std::fabs(green[x] - value);
      const float weight = factor * (1 - (apart < unit.most ? apart : unit.most));
      sum[x] += weight * value;
      total[x] += weight;
    }
  }

  // Takes out of the colours what sets green apart from its blur.
  void Smooth() const {
    const Range unit = {0, 1};
    // Not from 0: the logarithm needs more, and subnormal results would be slow.
    const Range bases = {1e-12f, 1e12f};
    const auto power = [=](float base, float exponent) {
      return Exp2(exponent * Log2(base > bases.least ? base : bases.least));
    };
    float *green = (*this)[1], *detail = sums(), *blurred = weights();
    MapRows(
        blurred, width_, [](float sum, float weight) { return sum / weight; }, sums(), weights());
    MapRows(detail, width_, Detail, green, blurred);
    float *lift = blurred, *part = (*this)[3];
    MapRow(blurred, lift, width_, [=](float s) { return 0.09f * power(s, 0.3f); });
    MapRow(green, part, width_,
           [=, beauty = levels_.beauty](float g) { return beauty * power(g, 0.33f + 0.39f); });
    for (int channel = 0; channel < 3; ++channel) {
      float* colour = (*this)[channel];
      MapRows(
          colour, width_,
          [=](float p, float lift, float detail, float part) {
            return Mix(p, unit.Clamp(p * (1 + lift) - lift * detail), part);
          },
          colour, lift, detail, part);
      MapRow(colour, colour, width_, [=](float mixed) { return power(mixed, 0.96f); });
    }
  }

  // Moves the colours towards the table's.
  void Whiten() const {
    if (levels_.whitening == 0) return;
    for (int first = 0; first < width_; first += kPiece) {
      WhitenPiece(first, std::min(kPiece, width_ - first));
    }
  }

 private:
  static constexpr int kPiece = 128;

  // Where some pixels lie in one tile: the four entries around each, and how far between them.
  struct Cells {
    int32_t place[kPiece];
    float across[kPiece];
    float down[kPiece];
    uint32_t corners[4][kPiece];

    [[gnu::always_inline]] float Sample(int i, int lane) const {
      const auto entry = [&](int corner) { return ByteOf(corners[corner][i], lane); };
      return Mix(Mix(entry(0), entry(1), across[i]), Mix(entry(2), entry(3), across[i]), down[i]);
    }
  };

  static constexpr auto Detail = [](float green, float blurred) {
    float h = green - blurred + 0.5f;
#pragma GCC unroll 5
    for (int round = 0; round < 5; ++round) h = h <= 0.5f ? 2 * h * h : 1 - 2 * (1 - h) * (1 - h);
    return h;
  };

  // 8 x 8 tiles, one for each of 64 levels of blue; red goes across a tile and green down. Whatever
  // the table's size, it is read as the sampler would.
  void FindCells(const int32_t* tiles, int first, int count, Cells& cells) const {
    const int size = table_.width;
    const int step = size > 1;
    const Range inside = {0, size - 1.0f}, corner = {0, size - 1.0f - step};
    const auto position = [=](int tile, float colour) {
      return inside.Clamp((tile * 0.125f + 0.5f / 512 + 0.123046875f * colour) * size - 0.5f);
    };
    const float *red = (*this)[0] + first, *green = (*this)[1] + first;
#pragma GCC ivdep
    for (int i = 0; i < count; ++i) {
      const float x = position(tiles[i] & 7, red[i]), y = position(tiles[i] >> 3, green[i]);
      const int left = corner.Clamp(x), top = corner.Clamp(y);
      cells.place[i] = top * size + left;
      cells.across[i] = x - left;
      cells.down[i] = y - top;
    }
    const auto* upper = reinterpret_cast<const uint32_t*>(table_.row(0, 0));
    const auto* lower = upper + step * size;
    for (int i = 0; i < count; ++i) {
      const int64_t place = cells.place[i];
      cells.corners[0][i] = upper[place];
      cells.corners[1][i] = upper[place + step];
      cells.corners[2][i] = lower[place];
      cells.corners[3][i] = lower[place + step];
    }
  }

  void WhitenPiece(int first, int count) const {
    const Range levels = {0, 1e6f};  // smoothing can leave a colour above 1
    int32_t tiles[2][kPiece];
    float between[kPiece];
    const float* blue = (*this)[2] + first;
    for (int i = 0; i < count; ++i) {
      const float level = levels.Clamp(63 * blue[i]);
      tiles[0][i] = level;
      between[i] = level - tiles[0][i];
      tiles[1][i] = tiles[0][i] + (between[i] > 0);
    }
    Cells cells[2];
    for (int k = 0; k < 2; ++k) FindCells(tiles[k], first, count, cells[k]);
    const float whitening = levels_.whitening;
#pragma GCC unroll 3
    for (int lane = 0; lane < 3; ++lane) {
      float* colour = (*this)[lane] + first;
#pragma GCC ivdep
      for (int i = 0; i < count; ++i) {
        const float entry = Mix(cells[0].Sample(i, lane), cells[1].Sample(i, lane), between[i]);
        colour[i] = Mix(colour[i], entry * (1.0f / 255), whitening);
      }
    }
  }

  float* sums() const { return (*this)[4]; }
  float* weights() const { return (*this)[5]; }

  Levels levels_;
  const DeviceView& table_;
  int width_;
  float* rows_;
};

}  // namespace
}  // namespace zem
