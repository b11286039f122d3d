/*
 * Checks that quantised layers have the scales they need, and holds the arithmetic they share. The
 * Require functions turn a failed check into a log line and an error code, and UpdateScales ends
 * in the same check after it has refreshed a dynamic layer. The rest converts weights to codes and
 * back row by row, and keeps biases within a range that sums can bear.
 */
#include "layers/quant/codes.h"

#include <algorithm>
#include <cmath>

#include "zem/layers/quant/rounding.h"

namespace zem {

// The size is tested first, as begin() + count must not pass the end. Only zeros are refused, not
// negative scales.
bool HasScales(const std::vector<float>& scales, size_t count) {
  return scales.size() >= count &&
         std::all_of(scales.begin(), scales.begin() + count, [](float s) { return s != 0; });
}

bool HasUint8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs) {
  return layer.input_uint8_zero_point().size() >= inputs &&
         layer.output_uint8_zero_point().size() >= outputs &&
         HasScales(layer.input_scale(), inputs) && HasScales(layer.output_scale(), outputs);
}

ZEMErrorCode_ RequireTable(bool complete, const ZEMLayer& layer, const LogPlace& place) {
  if (complete) return ZEM_OK;
  ZEM_LOG_AT(kLogError, place, "the table lacks a scale or zero point, layer name:%s",
             layer.name().c_str());
  return ZEM_TABLE_FAILED;
}

ZEMErrorCode_ RequireInt8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs,
                                const LogPlace& place) {
  return RequireTable(
      HasScales(layer.input_scale(), inputs) && HasScales(layer.output_scale(), outputs), layer,
      place);
}

ZEMErrorCode_ RequireUint8Scales(const ZEMLayer& layer, size_t inputs, size_t outputs,
                                 const LogPlace& place) {
  return RequireTable(HasUint8Scales(layer, inputs, outputs), layer, place);
}

ZEMErrorCode_ UpdateScales(ZEMLayer& layer, const LogPlace& place) {
  if (layer.dynamic_quantization()) {
    if (layer.net()) layer.ParseLayerScale();  // without one, whoever runs the layer has set it
    // Gives the output scale an element to hold until the real one is known.
    if (layer.output_scale().empty()) layer.add_output_scale(1);
  }
  // The negated flag serves as a count: one output scale is required of static layers, none of
  // dynamic ones.
  return RequireInt8Scales(layer, 1, !layer.dynamic_quantization(), place);
}

void QuantizeRows(const float* weights, int rows, int64_t columns, const float* scales,
                  int8_t* codes) {
  for (int row = 0; row < rows; ++row, weights += columns, codes += columns) {
    const float scale = scales[row];
    // With scale 50 a weight of 0.5 becomes 25. ExpandRows then needs the factor 0.02 to return to
    // 0.5.
    for (int64_t i = 0; i < columns; ++i) codes[i] = SaturateRoundToInt8(scale * weights[i]);
  }
}

void ExpandRows(const int8_t* codes, int rows, int64_t columns, const float* factors,
                float* weights) {
  for (int row = 0; row < rows; ++row, weights += columns, codes += columns) {
    const float factor = factors[row];
    for (int64_t i = 0; i < columns; ++i) weights[i] = codes[i] * factor;
  }
}

// Weights 100 and -100 with inputs up to 127 reach 25400, which leaves the bias 2147483647 - 25400
// = 2147458247 on either side of zero.
int32_t LimitBias(int32_t bias, std::span<const int8_t> weights, int largest_input) {
  int64_t reach = 0;
  for (const int weight : weights) reach += std::abs(weight) * largest_input;
  // Of rows so long that the products alone may wrap, half the range is left to the bias.
  const int64_t limit = reach > INT32_MAX ? INT32_MAX / 2 : INT32_MAX - reach;
  return static_cast<int32_t>(std::clamp<int64_t>(bias, -limit, limit));
}

}  // namespace zem
