/*
 * Helpers for test rows of quantised layers: they attach scales to a row, make input codes and
 * scales, and work out expected outputs. Geometry describes one convolution, gives its parameters
 * as JSON and computes it with plain integer loops, leaving biases and rescaling to the caller's
 * `result`.
 */
#pragma once

#include <string>
#include <vector>

#include "tests/net_harness.h"

// What the rows of quantised layers are made of.
namespace zem::test {

// Works on a copy, so one row can serve with several sets of scales.
inline LayerCase With(LayerCase row, const Scales& scales, bool use_int8bin = false) {
  row.scales = scales;
  row.use_int8bin = use_int8bin;
  return row;
}

inline LayerCase Uint8(LayerCase row, const Scales& scales) {
  return With(std::move(row), scales, true);
}

inline Blob Row(std::vector<float> values) {
  return {1, 1, 1, static_cast<int>(values.size()), values};
}

// Between `least` and `least` + 255.
inline std::vector<int> RandomCodes(int count, int least, uint32_t seed) {
  // A noise value of -1 gives 0, 0 gives 127 and 1 gives 255.98, cut to 255. A factor of 128 would
  // let 1 reach 256.
  std::vector<int> codes;
  for (const float x : Noise(1, 1, 1, count, seed).values)
    codes.push_back(least + static_cast<int>((x + 1) * 127.99f));
  return codes;
}

// From 0.5 the scales are 0.5, 0.565, 0.63 and so on, so a scale taken from the wrong channel
// shows.
inline std::vector<float> Rising(int count, float first) {
  std::vector<float> scales;
  for (int i = 0; i < count; ++i) scales.push_back(first * (1 + 0.13f * i));
  return scales;
}

// A convolution, and its literal loops.
struct Geometry {
  int n, inputs, h, w, outputs, kernel_h, kernel_w, stride_h, stride_w, pad_y, pad_x, dilate_y,
      dilate_x, group;

  // Weights per output channel: 8 inputs in 2 groups with a 3 x 3 kernel make 36. `group` must
  // divide both inputs and outputs.
  int row() const { return inputs / group * kernel_h * kernel_w; }
  std::string Json() const {
    std::string json = "{\"has_bias\":1";
    for (const auto& [key, value] : {std::pair{"output_channel", outputs},
                                     {"kernel_h", kernel_h},
                                     {"kernel_w", kernel_w},
                                     {"stride_h", stride_h},
                                     {"stride_w", stride_w},
                                     {"pad_y", pad_y},
                                     {"pad_x", pad_x},
                                     {"dilate_y", dilate_y},
                                     {"dilate_x", dilate_x},
                                     {"group", group},
                                     {"weight_data_size", outputs * row()}}) {
      json += ",\"" + std::string(key) + "\":" + std::to_string(value);
    }
    return json + "}";
  }

  // result(channel, the sum of weight x input)
  template <typename Result>
  Blob Convolve(const std::vector<int>& input, const std::vector<int>& weights,
                Result result) const {
    // A height of 5 with pad 1, kernel 3, stride 2 and no dilation gives (5 + 2 - 2 - 1) / 2 + 1 =
    // 3.
    Blob out = {n,
                outputs,
                (h + 2 * pad_y - dilate_y * (kernel_h - 1) - 1) / stride_h + 1,
                (w + 2 * pad_x - dilate_x * (kernel_w - 1) - 1) / stride_w + 1,
                {}};
    for (int i = 0; i < n * outputs * out.h * out.w; ++i) {
      const int plane = i / (out.h * out.w);
      const int channel = plane % outputs;
      // The first input plane of this output's group, counted over the whole batch. With 4 inputs,
      // 6 outputs and 2 groups, plane 10 is channel 4 of the second image, and starts at 4 + 2 =
      // 6.
      const int first = plane / outputs * inputs + channel / (outputs / group) * (inputs / group);
      int sum = 0;
      for (int k = 0; k < row(); ++k) {
        const int y = i / out.w % out.h * stride_h - pad_y + k / kernel_w % kernel_h * dilate_y;
        const int x = i % out.w * stride_w - pad_x + k % kernel_w * dilate_x;
        // Padding counts as 0, so codes with another zero point need it subtracted beforehand.
        if (y < 0 || y >= h || x < 0 || x >= w) continue;
        sum += weights[channel * row() + k] *
               input[((first + k / (kernel_h * kernel_w)) * h + y) * w + x];
      }
      out.values.push_back(result(channel, sum));
    }
    return out;
  }

  // The real values behind the codes, for a zero point of 0.
  Blob Input(const std::vector<int>& codes, float step) const {
    Blob blob = {n, inputs, h, w, {}};
    for (const int code : codes) blob.values.push_back(code * step);
    return blob;
  }
};

}  // namespace zem::test
