/*
 * Holds the resizing, grid sampling and warping layers to reference results. For resizing, Resized
 * computes the expected picture in double precision from Between, with edges that repeat; for
 * GridSampler and Warp the expected numbers are written out, and places outside the picture count
 * as 0. CheckLayers compares outputs, while the tests of refusals look just at the error code from
 * TryLayer. The three layers measure places differently, which is what most of the small examples
 * pin down.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// The value between the pixels of one plane, its edge going on forever.
double Between(const Blob& image, int plane, double y, double x) {
  // Takes whole numbers held in doubles and clamps them, so a neighbour outside the plane becomes
  // the nearest edge pixel. At x = -0.25 the two columns are -1 and 0, both read column 0, and the
  // edge value comes out unchanged.
  const auto at = [&](double row, double column) {
    const int r = std::clamp<int>(row, 0, image.h - 1);
    const int c = std::clamp<int>(column, 0, image.w - 1);
    return image.values[(plane * image.h + r) * image.w + c];
  };
  const double top = std::floor(y);
  const double left = std::floor(x);
  const double upper = std::lerp(at(top, left), at(top, left + 1), x - left);
  return std::lerp(upper, std::lerp(at(top + 1, left), at(top + 1, left + 1), x - left), y - top);
}

Blob Resized(const Blob& image, int h, int w, bool corners) {
  Blob out = {image.n, image.c, h, w, {}};
  for (int plane = 0; plane < image.n * image.c; ++plane) {
    for (int i = 0; i < h * w; ++i) {
      // Maps an output index to a place in the input. With corners, first and last pixels
      // coincide: 2 to 3 gives 0, 0.5, 1. Without, pixel centres are scaled: 2 to 4 gives -0.25,
      // 0.25, 0.75, 1.25, which on the pixels {0, 1} reads 0, 0.25, 0.75, 1. A single output has
      // no last corner, and the early return avoids a division by zero.
      const auto place = [&](int index, int from, int to) {
        if (to == 1) return 0.0;
        return corners ? index * (from - 1.0) / (to - 1) : (index + 0.5) * from / to - 0.5;
      };
      out.values.push_back(
          Between(image, plane, place(i / w, image.h, h), place(i % w, image.w, w)));
    }
  }
  return out;
}

TEST(BilinearUpsample, HasTheSizeAskedFor) {
  const Blob image = Noise(2, 2, 4, 8), wide = Noise(2, 1, 2, 17), wider = Noise(1, 2, 4, 36);
  // For a single column the AVX mode samples the middle, the plain one the first.
  const Blob tall = Resized(image, 11, 8, false);
  // The middle of 8 columns is 0.5 * 8 - 0.5 = 3.5, so each value is the mean of columns 3 and 4.
  // Stepping by 8 goes from row to row, as tall keeps the picture's width.
  Blob middle = {2, 2, 11, 1, {}};
  for (size_t i = 0; i < tall.values.size(); i += 8) {
    middle.values.push_back((tall.values[i + 3] + tall.values[i + 4]) / 2);
  }
  // The text parameters give the width before the height: "11 1" makes one row of 11 columns.
  // Corners are aligned unless a last 0 says otherwise. Fractions of a size are cut off: heights
  // and widths of 1.9 and 4.5 become 1 and 4, and a stride of 1.3 turns 4 x 8 into 5 x 10. With
  // both sizes 0 in the JSON, the two scales decide.
  CheckLayers({
      {"Bilinearupsampling2Size",
       "3 3",
       {{1, 1, 2, 2, {0, 1, 2, 3}}},
       {{1, 1, 3, 3, {0, 0.5, 1, 1, 1.5, 2, 2, 2.5, 3}}},
       "",
       R"({"obj_height": 3, "obj_width": 3})"},
      {"Bilinearupsampling2Size",
       "4 1 0",
       {{1, 1, 1, 2, {0, 1}}},
       {{1, 1, 1, 4, {0, 0.25, 0.75, 1}}},
       "",
       R"({"obj_height": 1.9, "obj_width": 4.5, "align_corners": 0})",
       // A single row: the modes agree here, but not on a taller picture.
       {{{ZEMRUNNINGMODE_AVX}, ZEM_OK, {{1, 1, 1, 4, {0, 0.25, 0.75, 1}}}}}},
      {"Bilinearupsampling2Size",
       "",
       {image},
       {Resized(image, 8, 4, true)},
       "",
       R"({"obj_height": 0, "obj_width": 0, "scale_h": 2, "scale_w": 0.5})"},
      {"Bilinearupsampling", "1.5", {image}, {Resized(image, 6, 12, true)}},
      {"Bilinearupsampling",
       "1.3 0",
       {image},
       {Resized(image, 5, 10, false)},
       "",
       R"({"stride": 1.3, "align_corners": 0})"},
      {"Bilinearupsampling", "0.5 0", {image}, {Resized(image, 2, 4, false)}},
      {"Bilinearupsampling2Size", "11 1", {image}, {Resized(image, 1, 11, true)}},
      {"Bilinearupsampling2Size",
       "1 11 0",
       {image},
       {Resized(image, 11, 1, false)},
       "",
       "",
       {{{ZEMRUNNINGMODE_AVX}, ZEM_OK, {middle}}}},
      {"Bilinearupsampling", "2 0", {wide}, {Resized(wide, 4, 34, false)}},
      // Eight outputs that read from 16 columns, and from more.
      {"Bilinearupsampling", "0.5 0", {wider}, {Resized(wider, 2, 18, false)}},
      {"Bilinearupsampling2Size", "9 7 0", {wider}, {Resized(wider, 7, 9, false)}},
  });
}

TEST(BilinearUpsample, RefusesWhatIsNoSize) {
  // The codes tell two kinds of refusal apart. ZEM_PARAM_FAILED is for parameters that are wrong
  // for any picture, such as a zero next to a real size, or one scale without the other. The
  // strides 1e30 and 0.1 are positive numbers and fail with ZEM_FAILED, for what they would make
  // of this picture: 0.1 would leave 0.2 of a pixel from 2.
  const struct {
    const char* type;
    const char* params;
    const char* json;
    ZEMErrorCode_ code;
  } cases[] = {
      {"Bilinearupsampling2Size", "0 5", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "5 0", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "0 0", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "-5 5", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "5", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "",
       R"({"obj_height": 0, "obj_width": 5, "scale_h": 1, "scale_w": 1})", ZEM_PARAM_FAILED},
      {"Bilinearupsampling2Size", "", R"({"obj_height": 0, "obj_width": 0, "scale_h": 1})",
       ZEM_PARAM_FAILED},
      {"Bilinearupsampling", "", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling", "0", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling", "nan", "", ZEM_PARAM_FAILED},
      {"Bilinearupsampling", "1e30", "", ZEM_FAILED},
      {"Bilinearupsampling", "0.1", "", ZEM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, c.params, {Noise(1, 1, 2, 2)}, {}, "", c.json}))
        << c.type << " " << c.params << c.json;
  }
}

// The grid of a picture's own pixel centres.
Blob IdentityGrid(int n, int h, int w) {
  Blob grid = {n, 2, h, w, {}};
  for (int i = 0; i < n * 2 * h * w; ++i) {
    // The first plane of each pair holds x and the second y, both running from -1 to 1 between the
    // picture's outer edges. For w = 4 the centres are -0.75, -0.25, 0.25 and 0.75.
    const bool across = i / (h * w) % 2 == 0;
    grid.values.push_back(across ? 2 * (i % w + 0.5) / w - 1 : 2 * (i / w % h + 0.5) / h - 1);
  }
  return grid;
}

TEST(GridSampler, ReadsThePictureWhereTheGridPoints) {
  const Blob image = Noise(2, 3, 3, 64);  // halves can name its pixels' centres
  const Blob row = {1, 2, 1, 2, {4, 6, 40, 80}};
  const float far = 1e30;
  Blob part = {1, 1, 2, 2, {1, 0, 0, 0}};
  // A grid value g stands for pixel ((g + 1) * size - 1) / 2. In the row {4, 6}, -1 is pixel -0.5,
  // half of it outside where all is 0, so 4 becomes 2. In the row of four, -1.2 is pixel -0.9 and
  // keeps a tenth of 10, and -1.3 lies wholly outside. A NaN place gives 0 and leaves its
  // neighbours alone.
  CheckLayers({
      {"GridSampler", "", {image, IdentityGrid(2, 3, 64)}, {image}},
      // The picture's edges lie half a pixel outside the centres of its outermost pixels.
      {"GridSampler", "", {row, {1, 2, 1, 2, {-1, 1, 0, 0}}}, {{1, 2, 1, 2, {2, 3, 20, 40}}}},
      {"GridSampler", "", {row, {1, 2, 1, 2, {far, 0, 0, -far}}}, {{1, 2, 1, 2, {0, 0, 0, 0}}}},
      {"GridSampler", "", {row, {1, 2, 1, 2, {NAN, 0, 0, 0}}}, {{1, 2, 1, 2, {0, 5, 0, 60}}}},
      {"GridSampler",
       "",
       {{1, 1, 2, 4, {10, 20, 30, 40, 10, 20, 30, 40}},
        {1, 2, 2, 4, {-1.3, -1.2, -1, 0, 1, 1.2, 1.3, -5, 0, 0, 0, 0, 0, 0, 0, 0}}},
       {{1, 1, 2, 4, {0, 1, 5, 25, 20, 4, 0, 0}}},
       "",
       "",
       // 1.2 is cut to 1.19921875.
       {{{13, 40}, ZEM_OK, {{1, 1, 2, 4, {0, 1.015625, 5, 25, 20, 4.0625, 0, 0}}}}}},
      // What a smaller grid leaves out is 0.
      {"GridSampler", "", {{1, 1, 2, 2, {1, 2, 3, 4}}, {1, 2, 1, 1, {-0.5, -0.5}}}, {part}},
  });
  // The first point lies far outside and must give 0 even though the picture holds a NaN; the
  // second falls exactly on the 5.
  const Blob unsound = {1, 1, 1, 2, {NAN, 5}};
  CheckLayers(
      {{"GridSampler", "", {unsound, {1, 2, 1, 2, {9, 0.5, 0, 0}}}, {{1, 1, 1, 2, {0, 5}}}}});
}

TEST(Warp, MovesPixelsAlongTheFlow) {
  const Blob image = {1, 2, 2, 3, {1, 2, 3, 4, 5, 6, 10, 20, 30, 40, 50, 60}};
  // The flow is counted in pixels, x plane first, and says where an output pixel reads: x = 1
  // fetches the right neighbour, so {1, 2, 3} becomes {2, 3, 0}. Unlike GridSampler, Warp does not
  // fade out at the edge: at x = 0.5 the last pixel would read between 3 and the outside, and
  // gives 0 instead of 1.5.
  const auto flow = [](float x, float y) {
    return Blob{1, 2, 2, 3, {x, x, x, x, x, x, y, y, y, y, y, y}};
  };
  const Blob batch = Noise(2, 3, 3, 70);
  const Blob nowhere = {1, 2, 2, 3, std::vector<float>(12, 0)};
  CheckLayers({
      {"Warp", "", {batch, {2, 2, 3, 70, std::vector<float>(840, 0)}}, {batch}},
      {"Warp", "", {image, flow(1, 0)}, {{1, 2, 2, 3, {2, 3, 0, 5, 6, 0, 20, 30, 0, 50, 60, 0}}}},
      {"Warp",
       "",
       {image, flow(0.5, 0)},
       {{1, 2, 2, 3, {1.5, 2.5, 0, 4.5, 5.5, 0, 15, 25, 0, 45, 55, 0}}}},
      {"Warp",
       "",
       {image, flow(0, -0.25)},
       {{1, 2, 2, 3, {0, 0, 0, 3.25, 4.25, 5.25, 0, 0, 0, 32.5, 42.5, 52.5}}}},
      {"Warp", "", {image, flow(NAN, 0)}, {nowhere}},
      {"Warp", "", {image, flow(-1e30, 0)}, {nowhere}},
      {"Warp", "", {image, flow(0, INFINITY)}, {nowhere}},
  });
}

TEST(SamplingLayers, RefusePlacesThatDoNotFitThePicture) {
  const Blob image = Noise(2, 3, 4, 5);
  const struct {
    const char* type;
    Blob places;
    ZEMErrorCode_ code;
  } cases[] = {
      {"GridSampler", Noise(2, 2, 4, 5), ZEM_OK},
      {"GridSampler", Noise(2, 1, 4, 5), ZEM_FAILED},
      {"GridSampler", Noise(1, 2, 4, 5), ZEM_FAILED},
      {"GridSampler", Noise(2, 2, 5, 5), ZEM_FAILED},
      {"GridSampler", Noise(2, 2, 4, 6), ZEM_FAILED},
      {"Warp", Noise(2, 2, 5, 6), ZEM_OK},
      {"Warp", Noise(2, 1, 4, 5), ZEM_FAILED},
      {"Warp", Noise(1, 2, 4, 5), ZEM_FAILED},
      {"Warp", Noise(2, 2, 3, 5), ZEM_FAILED},
      {"Warp", Noise(2, 2, 4, 4), ZEM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, "", {image, c.places}, {}}))
        << c.type << " " << c.places.n << c.places.c << c.places.h << c.places.w;
  }
}

}  // namespace
}  // namespace zem::test
