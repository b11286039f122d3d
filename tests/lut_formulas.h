/*
 * Computes the results of the "Lut" and "Lutu8" layers with plain loops, in the precision chosen
 * by Real. OnPicture and OnFrame both blur green with 12 taps around a pixel, pass the result to
 * Smoothed if beauty is above 10, and then look the colour up in the table through Whitened. They
 * differ in how they gather the taps and in the pixel format. ColourTable builds a table in the
 * layout that Whitened reads.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <vector>

// The colour tables' formulas, pixel by pixel: what the tests hold the layers to, and what the
// benchmarks time them against.
namespace zem::test {

// entry(r, g, b) gives the bytes for each of the 64 x 64 x 64 colours, which go from 0 to 1.
template <typename Entry>
std::vector<uint8_t> ColourTable(Entry entry) {
  std::vector<uint8_t> table;
  for (int y = 0; y < 512; ++y) {
    for (int x = 0; x < 512; ++x) {
      // The table is a square of 8 x 8 tiles: red runs across a tile, green down it, and blue is
      // the tile's number. Column 70 of row 130 is red 6, green 2, tile 17, each over 63. An entry
      // must give three values from 0 to 1, as the fourth byte is added below.
      for (const double value : entry(x % 64 / 63.0, y % 64 / 63.0, (y / 64 * 8 + x / 64) / 63.0)) {
        table.push_back(std::lround(255 * value));
      }
      table.push_back(255);
    }
  }
  return table;
}

template <typename Real>
class LutFormulas {
 public:
  using Bytes = std::vector<uint8_t>;
  using Colour = std::array<Real, 3>;

  struct Texture {
    // Reads at most three lanes: a fourth is dropped, and lanes that are not there stay 0.
    Texture(const uint8_t* bytes, int w, int h, int lanes) : w(w), h(h), texels(w * h) {
      for (int i = 0; i < w * h; ++i) {
        for (int k = 0; k < std::min(lanes, 3); ++k)
          texels[i][k] = bytes[i * lanes + k] / Real(255);
      }
    }

    Colour Sample(Real u, Real v) const {
      // Pixel i has its centre at (i + 0.5) / w. A caller that passes i / w therefore lands at i -
      // 0.5, halfway between two pixels. The clamp repeats the edge and keeps the truncation below
      // equal to a floor.
      const Real x = std::clamp<Real>(u * w - Real(0.5), 0, w - 1);
      const Real y = std::clamp<Real>(v * h - Real(0.5), 0, h - 1);
      const int left = x, top = y, right = std::min(left + 1, w - 1),
                low = std::min(top + 1, h - 1);
      return Mix(Mix(texels[top * w + left], texels[top * w + right], x - left),
                 Mix(texels[low * w + left], texels[low * w + right], x - left), y - top);
    }

    int w, h;
    std::vector<Colour> texels;
  };

  LutFormulas(const Bytes& table, int size, int beauty, int whitening)
      : table_(table.data(), size, size, 4),
        beauty_(beauty / Real(100)),
        whitening_(whitening / Real(100)),
        smoothes_(beauty > 10) {}

  // "Lut", on RGBA.
  Bytes OnPicture(const Texture& in) const {
    // The first eight taps weigh 0.08 and the four nearer ones 0.1, scaled down by how far their
    // green differs. The centre's fixed 0.2 keeps the total above zero.
    constexpr Real kTaps[][2] = {{10, -16},  {16, -10},  {16, 10},  {10, 16},  {-10, 16}, {-16, 10},
                                 {-16, -10}, {-10, -16}, {0, -9.6}, {-9.6, 0}, {0, 9.6},  {9.6, 0}};
    Bytes out(4 * in.w * in.h, 255);
    for (int i = 0; i < in.w * in.h; ++i) {
      const Real x = i % in.w, y = i / in.w;
      Colour c = in.texels[i];
      if (smoothes_) {
        c = in.Sample(x / in.w, y / in.h);
        Real sum = Real(0.2) * c[1], total = 0.2;
        for (int k = 0; k < 12; ++k) {
          const Real n = in.Sample((x + kTaps[k][0]) / in.w, (y + kTaps[k][1]) / in.h)[1];
          const Real weight = Real(k < 8 ? 0.08 : 0.1) * Likeness(c[1], n);
          sum += weight * n;
          total += weight;
        }
        c = Smoothed(c, sum / total);
      }
      c = Whitened(c);
      for (int k = 0; k < 3; ++k) out[4 * i + k] = ToByte(c[k]);
    }
    return out;
  }

  // "Lutu8", on an NV12 frame.
  Bytes OnFrame(const Bytes& frame, int w, int h) const {
    // The brightness plane comes first, then pairs of u and v at half the width and height, so
    // both sizes must be even.
    const Texture luma(frame.data(), w, h, 1), chroma(&frame[w * h], w / 2, h / 2, 2);
    std::vector<Colour> rgb;
    for (int i = 0; i < w * h; ++i) {
      const Real x = Real(i % w) / w, y = Real(i / w) / h;
      const Real l = luma.Sample(x, y)[0];
      const Colour uv = chroma.Sample(x, y);
      const Real u = uv[0] - Real(0.5), v = uv[1] - Real(0.5);
      rgb.push_back({Unit(l + Real(1.402) * v), Unit(l - Real(0.34413) * u - Real(0.71414) * v),
                     Unit(l + Real(1.772) * u)});
    }
    Bytes out(frame.size());
    for (int i = 0; i < w * h; ++i) {
      const int x = i % w, y = i / w;
      // If no tap is alike, the weights are all 0 and the tiny start value avoids 0 / 0; the
      // blurred green is then 0, not the pixel's own.
      Real sum = 0, total = 0.000001;
      for (int dy = -16; dy <= 16; dy += 8) {
        // The steps form a diamond of 1, 3, 5, 3 and 1 points, 12 without the centre. Taps outside
        // the frame count as green 0, whereas OnPicture repeats the edge.
        for (int dx = std::abs(dy) - 16; dx <= 16 - std::abs(dy); dx += 8) {
          if (dx == 0 && dy == 0) continue;
          const bool inside = x + dx >= 0 && x + dx < w && y + dy >= 0 && y + dy < h;
          const Real n = inside ? rgb[i + dy * w + dx][1] : 0;
          const Real weight = Real(0.08) * Likeness(rgb[i][1], n);
          sum += weight * n;
          total += weight;
        }
      }
      const auto [r, g, b] = Whitened(smoothes_ ? Smoothed(rgb[i], sum / total) : rgb[i]);
      out[i] = ToByte(0.299 * r + 0.587 * g + 0.114 * b);
      // One u and v pair serves four pixels and is taken from the top left one, not from their
      // mean.
      if (x % 2 != 0 || y % 2 != 0) continue;
      out[(h + y / 2) * w + x] = ToByte(-0.1687 * r - 0.3313 * g + 0.5 * b + 0.5);
      out[(h + y / 2) * w + x + 1] = ToByte(0.5 * r - 0.4187 * g - 0.0813 * b + 0.5);
    }
    return out;
  }

  // ---- the colour steps

  Colour Smoothed(Colour p, Real blurred) const {
    const Real g = p[1];
    Real h = g - blurred + Real(0.5);
    // Pushes h away from 0.5 towards 0 or 1: 0.6 becomes 0.68, then about 0.795. Exactly 0.5
    // stays.
    for (int i = 0; i < 5; ++i) h = h <= Real(0.5) ? 2 * h * h : 1 - 2 * (1 - h) * (1 - h);
    const Real a = Real(0.09) * Power(blurred, 0.3);
    const Real part = beauty_ * Power(g, 0.33) * Power(g, 0.39);
    for (Real& value : p)
      value = Power(part * (Unit(value * (1 + a) - a * h) - value) + value, 0.96);
    return p;
  }

  Colour Whitened(const Colour& c) const {
    const auto in_tile = [&](Real tile) {
      // Starts at the centre of a tile's first texel and spans 63 / 512, so a colour of 1 ends on
      // the tile's last texel and does not mix in the next tile. The constants hold for a table
      // 512 wide.
      const Real row = std::floor(tile / 8), half = 0.5 / 512, span = 0.123046875;
      return table_.Sample((tile - 8 * row) / 8 + half + span * c[0], row / 8 + half + span * c[1]);
    };
    // Blue falls between two tiles: 0.5 gives 31.5, an even mix of tile 31, last in row 3, and
    // tile 32, first in row 4.
    const Real t = 63 * c[2];
    return Mix(c, Mix(in_tile(std::floor(t)), in_tile(std::ceil(t)), t - std::floor(t)),
               whitening_);
  }

 private:
  static Real Unit(Real value) { return std::clamp<Real>(value, 0, 1); }
  static uint8_t ToByte(Real value) { return Unit(value) * 255 + Real(0.5); }
  // The logarithm needs a base above 0; anything else gives 0.
  static Real Power(Real base, Real to) { return base > 0 ? std::exp2(to * std::log2(base)) : 0; }
  // Equal values give 1, a difference of 0.1 gives 0.64, and from about 0.28 on the result is 0,
  // which keeps strong edges out of the blur.
  static Real Likeness(Real g, Real n) {
    return 1 - std::min<Real>(Real(3.6) * std::abs(g - n), 1);
  }
  static Colour Mix(Colour from, const Colour& to, Real part) {
    for (int k = 0; k < 3; ++k) from[k] += part * (to[k] - from[k]);
    return from;
  }

  Texture table_;
  Real beauty_, whitening_;
  bool smoothes_;
};

}  // namespace zem::test
