/*
 * Smooths a one-channel plane while keeping its edges: an output pixel is the weighted mean of the
 * d_ by d_ pixels around it, with weights that fall with distance and with difference in value.
 * ReadParams checks the settings and fills space_table_, which MeanAround then reads; the colour
 * weight depends on the data and is worked out pixel by pixel. CheckInputs refuses to run while
 * the table is empty.
 */
#include "zem/layers/cpu/zembilateralfilter.h"

#include <cmath>

#include "layers/cpu/mirrored_tap.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr int kLargestWindow = 255;

}  // namespace

LogPlace ZEMBilateralFilter::log_place() const { return "zem.ZEMBilateralFilter"; }

// All are whole numbers here, and of the two sizes the second counts.
void ZEMBilateralFilter::ReadTokens(ParamReader& reader) {
  int numbers[8] = {};
  reader.ExpectTokens(std::size(numbers)).Ints("", numbers);
  sigma_color_ = numbers[1];
  sigma_space_ = numbers[2];
  min_color_ = numbers[3];
  max_color_ = numbers[4];
  d_ = numbers[5];
  map_coefficient_ = numbers[6];
  use_table_value_ = numbers[7] != 0;
}

ZEMErrorCode_ ZEMBilateralFilter::ReadParams(ParamReader& reader) {
  // Emptied first, so that a failed load leaves no table and CheckInputs turns the layer down.
  space_table_.clear();
  if (reader.is_text()) {
    ReadTokens(reader);
  } else {
    reader.Int("d", d_)
        .Float("sigmaColor", sigma_color_)
        .Float("sigmaSpace", sigma_space_)
        .Int("minColor", min_color_)
        .Int("maxColor", max_color_)
        .Float("mapCoefficient", map_coefficient_)
        .Flag("useTableValue", use_table_value_);
  }
  if (reader.code() != ZEM_OK) return reader.code();
  // The square is tested because a tiny sigma such as 1e-30 is not zero while its square is zero
  // in float, and GetSpaceValue divides by that square.
  const bool divisible = sigma_color_ != 0 && sigma_space_ * sigma_space_ != 0;
  return divisible && d_ >= 1 && d_ <= kLargestWindow ? GetSpaceTable() : ZEM_PARAM_FAILED;
}

// With sigma_color_ 10, a difference of 20 is two steps and weighs exp(-2), about 0.14.
float ZEMBilateralFilter::GetColorValue(float a, float b) const {
  const float steps = (a - b) / sigma_color_;
  return std::exp(steps * steps * -0.5f);
}

float ZEMBilateralFilter::GetSpaceValue(int x1, int y1, int x2, int y2) const {
  const float dx = x1 - x2, dy = y1 - y2;
  return std::exp(-(dy * dy + dx * dx) / (2 * sigma_space_ * sigma_space_));
}

ZEMErrorCode_ ZEMBilateralFilter::GetSpaceTable() {
  space_table_.clear();
  // Offsets from 0 upwards are enough, because MeanAround looks up absolute distances.
  for (int dy = 0; dy < table_side(); ++dy) {
    for (int dx = 0; dx < table_side(); ++dx) space_table_.push_back(GetSpaceValue(dx, dy, 0, 0));
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMBilateralFilter::CheckInputs(const Tensors& inputs) const {
  return space_table_.empty() ? ZEM_FAILED : CheckChannels(*inputs[0], 1);
}

float ZEMBilateralFilter::MeanAround(const ZEMBuffFp32Proxy& in, int b, int y, int x) const {
  // An even window reaches one pixel further down and right: d_ 4 gives offsets -1 to 2.
  const int half = (d_ - 1) / 2;
  const float centre = in.row(b, 0, y)[x];
  float weights = 0;
  float sum = 0;
  for (int i = 0; i < d_; ++i) {
    const int yy = MirroredTap(y, i - half, in.h);
    const float* row = in.row(b, 0, yy);
    // The distance is measured to the mirrored row, not to the tap outside the plane.
    const float* space = &space_table_[std::abs(yy - y) * table_side()];
    for (int j = 0; j < d_; ++j) {
      const int xx = MirroredTap(x, j - half, in.w);
      const float weight = space[std::abs(xx - x)] * GetColorValue(centre, row[xx]);
      weights += weight;
      sum += weight * row[xx];
    }
  }
  return sum / weights;
}

void ZEMBilateralFilter::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                                 const ZEMBuffFp32Proxy& out) {
  for (int b = 0; b < out.n; ++b) {
    for (int y = 0; y < out.h; ++y) {
      for (int x = 0; x < out.w; ++x) out.row(b, 0, y)[x] = MeanAround(in[0], b, y, x);
    }
  }
}

}  // namespace zem
