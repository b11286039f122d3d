/*
 * Holds a deconvolution layer to a plain reference, and its AVX form to the plain form. Scatter
 * computes the expected picture from the same weights and bias that a Layer has loaded and kept.
 * Layer owns everything a run needs, so one object can be run again with other sizes, with new
 * weights or with the next chunk of a stream. With a stream option, what a run gives depends on
 * the runs before it, so there the order of the calls to Run and ClearCalcCache matters. The
 * remaining tests use small pictures worked out by hand and parameters that must be refused.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <sstream>

#include <json/value.h>

#include "tests/blob_tensor.h"
#include "tests/test_support.h"
#include "zem/layers/avx/zemdeconvolution_avx.h"
#include "zem/layers/cpu/zemdeconvolution.h"

namespace zem::test {
namespace {

// The first four numbers are the input's sizes. The channels and the outputs are totals over all
// groups, so group must divide both.
struct Shape {
  int n, c, h, w;
  int outputs, kernel_h, kernel_w, stride_h, stride_w, pad_y, pad_x, group;
  bool bias;

  int inputs_per_group() const { return c / group; }
  // An output has a kernel for each input of its own group alone. With 4 inputs, 2 outputs, 2
  // groups and a kernel of 1 x 3 that makes 2 * 2 * 3 = 12 weights.
  int weights() const { return outputs * inputs_per_group() * kernel_h * kernel_w; }
};

std::ostream& operator<<(std::ostream& out, const Shape& s) {
  return out << s.n << "x" << s.c << "x" << s.h << "x" << s.w << " to " << s.outputs << ", kernel "
             << s.kernel_h << "x" << s.kernel_w << ", stride " << s.stride_h << "x" << s.stride_w
             << ", pad " << s.pad_y << "x" << s.pad_x << ", group " << s.group;
}

// Every element adds its kernel's picture to the output. In this order each output is the same sum,
// to the last bit, as in the layer.
Blob Scatter(const Shape& s, const Blob& input, const std::vector<float>& weights,
             const std::vector<float>& bias) {
  // The padding is cut off the output here instead of being added to the input. A row of 4 with
  // kernel 3 and stride 2 spreads over 3 * 2 + 3 = 9 places, and over 7 with a pad of 1.
  Blob output = {s.n,
                 s.outputs,
                 (s.h - 1) * s.stride_h + s.kernel_h - 2 * s.pad_y,
                 (s.w - 1) * s.stride_w + s.kernel_w - 2 * s.pad_x,
                 {}};
  const auto at = [&](int b, int oc, int y, int x) {
    return ((b * s.outputs + oc) * output.h + y) * output.w + x;
  };
  const int outputs_per_group = s.outputs / s.group;
  // The bias is laid down before any product is added. Adding it last would round differently and
  // could change the last bits.
  for (int i = 0; i < s.n * s.outputs; ++i) {
    output.values.insert(output.values.end(), output.h * output.w,
                         s.bias ? bias[i % s.outputs] : 0.0f);
  }
  const float* element = input.values.data();
  for (int b = 0; b < s.n; ++b) {
    for (int ic = 0; ic < s.c; ++ic) {
      for (int i = 0; i < s.h * s.w; ++i, ++element) {
        // k counts through all outputs of the element's group and, within each, through the
        // kernel's rows and columns.
        for (int k = 0; k < outputs_per_group * s.kernel_h * s.kernel_w; ++k) {
          const int kernel = s.kernel_h * s.kernel_w;
          // With 4 inputs and 2 outputs in 2 groups, input 3 belongs to group 3 / 2 = 1 and so
          // reaches output 1 alone.
          const int oc = ic / s.inputs_per_group() * outputs_per_group + k / kernel;
          const int ky = k % kernel / s.kernel_w;
          const int kx = k % s.kernel_w;
          const int y = i / s.w * s.stride_h + ky - s.pad_y;
          const int x = i % s.w * s.stride_w + kx - s.pad_x;
          // These places belong to the border that the padding cuts away.
          if (y < 0 || y >= output.h || x < 0 || x >= output.w) continue;
          // Weights lie by output, then by input within the group, then by kernel row and column.
          const int weight = (oc * s.inputs_per_group() + ic % s.inputs_per_group()) * kernel;
          output.values[at(b, oc, y, x)] += weights[weight + ky * s.kernel_w + kx] * *element;
        }
      }
    }
  }
  return output;
}

// A layer with noise for weights.
class Layer {
 public:
  // stream names the option that makes the layer carry results from one run to the next; null
  // leaves it out. Weights come from a fixed seed, so two layers of one shape compute with the
  // same numbers, which the comparisons between layers below rely on.
  explicit Layer(const Shape& s, const char* stream = nullptr, bool avx = false)
      : layer_(avx ? avx_ : plain_) {
    Json::Value description;
    Json::Value& param = description["layer_param"];
    param["output_channel"] = s.outputs;
    param["kernel_h"] = s.kernel_h;
    param["kernel_w"] = s.kernel_w;
    param["stride_h"] = s.stride_h;
    param["stride_w"] = s.stride_w;
    param["pad_y"] = s.pad_y;
    param["pad_x"] = s.pad_x;
    param["group"] = s.group;
    param["has_bias"] = s.bias ? 1 : 0;
    param["weight_data_size"] = s.weights();
    if (stream) param[stream] = true;
    EXPECT_EQ(ZEM_OK, layer_.LoadParamJson(description, true));
    LoadWeights(s, 5);
  }

  // Can be called again on a layer that has already run, to replace its weights. The bias is
  // written after the weights even if the shape has none, and SyncParamToDev comes last because it
  // passes on what LoadBin has read.
  void LoadWeights(const Shape& s, uint32_t seed) {
    weights_ = Noise(1, 1, 1, s.weights(), seed).values;
    bias_ = Noise(1, 1, 1, s.outputs, seed + 1).values;
    std::istringstream file(Word(0) + Floats(weights_) + Floats(bias_));
    EXPECT_EQ(ZEM_OK, layer_.LoadBin(file));
    EXPECT_EQ(ZEM_OK, layer_.SyncParamToDev());
  }

  // The tensors are new for each call, so whatever carries over between runs is held by the layer
  // itself.
  Blob Run(const Blob& input) {
    ZEMLayer::Tensors inputs = {TensorOf(resource_, input)};
    ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
    EXPECT_EQ(ZEM_OK, layer_.Forward(resource_.rt(), false, inputs, outputs));
    return BlobOf(resource_, *outputs[0]);
  }

  ZEMDeconvolution& layer() { return layer_; }
  const std::vector<float>& weights() const { return weights_; }
  const std::vector<float>& bias() const { return bias_; }

 private:
  Resource resource_;
  std::vector<float> weights_;
  std::vector<float> bias_;
  ZEMDeconvolution plain_;
  ZEMDeconvolutionAVX avx_;
  // Refers to one of the two members above, so a memberwise copy of a Layer would still point into
  // the object it was copied from.
  ZEMDeconvolution& layer_;
};

TEST(Deconvolution, GivesTheBitsOfItsDefinition) {
  // The fixed seed repeats the same shapes in each run, though the standard leaves it to the
  // library how uniform_int_distribution turns the random numbers into values.
  std::mt19937 random(11);
  const auto pick = [&](int least, int most) {
    return std::uniform_int_distribution<int>(least, most)(random);
  };
  for (int i = 0; i < 300; ++i) {
    Shape s;
    s.group = pick(0, 2) == 0 ? pick(2, 5) : 1;
    s.n = pick(1, 2);
    s.c = s.group * (pick(0, 4) == 0 ? pick(20, 40) : pick(1, 5));
    s.h = pick(1, 6);
    s.w = pick(1, 20);
    s.outputs = s.group * pick(1, 9);
    s.kernel_h = pick(1, 5);
    s.kernel_w = pick(1, 5);
    s.stride_h = pick(1, 4);
    s.stride_w = pick(1, 4);
    // Caps the pad so that at least one row is left. With one input row and a kernel of 4, (4 - 1)
    // / 2 = 1 is the largest pad and leaves 2 rows; with a kernel of 1 it is 0.
    s.pad_y = std::min(pick(0, 2), ((s.h - 1) * s.stride_h + s.kernel_h - 1) / 2);
    s.pad_x = std::min(pick(0, 2), ((s.w - 1) * s.stride_w + s.kernel_w - 1) / 2);
    s.bias = pick(0, 1) == 1;
    SCOPED_TRACE(s);
    const Blob input = Noise(s.n, s.c, s.h, s.w, i);
    Layer layer(s);
    ExpectBlob(Scatter(s, input, layer.weights(), layer.bias()), layer.Run(input), 0);
    // Stops at the first shape that fails, so that its report isn't buried under others.
    if (HasFailure()) return;
  }
}

TEST(Deconvolution, AvxFormGivesThePlainResultsOfFramesAndStreams) {
  WithEachVectorType([](const char* lanes) {
    std::mt19937 random(3);
    const auto pick = [&](int least, int most) {
      return least + int(random() % (most - least + 1));
    };
    for (int i = 0; i < 120 && !HasFailure(); ++i) {
      Shape s;
      s.group = pick(0, 2) == 0 ? pick(2, 3) : 1;
      s.c = s.group * pick(1, 9);
      s.outputs = s.group * pick(1, 10);
      s.kernel_h = pick(1, 6);
      s.kernel_w = pick(0, 1) ? s.kernel_h : pick(1, 6);
      s.stride_h = pick(1, 4);
      s.stride_w = pick(0, 1) ? s.stride_h : pick(1, 4);
      s.pad_y = pick(0, 3);
      s.pad_x = pick(0, 3);
      s.bias = pick(0, 1) == 1;
      // Half of the cases have no stream, and a quarter each carries over along the width and
      // along the height.
      const char* const streams[] = {nullptr, nullptr, "cache_on_w", "cache_on_h"};
      // Both are built before n, h and w have values, which is possible because the constructor
      // reads none of them.
      Layer plain(s, streams[i % 4]), avx(s, streams[i % 4], true);
      for (int frame = 0; frame < 3; ++frame) {
        s.n = pick(1, 2);
        // The middle frame keeps the height and width and may change the batch. The last one can
        // be far wider than the first, so anything sized for an earlier frame must grow.
        if (frame != 1) {
          // Enough is added to outweigh the pad. A pad of 3 with stride 4 adds 6 / 4 + 1 = 2, so
          // at least 3 rows come in and (3 - 1) * 4 + kernel - 6 stays above 0.
          s.h = pick(1, 5) + 2 * s.pad_y / s.stride_h + (s.pad_y > 0);
          s.w = pick(1, frame ? 40 : 4) + 2 * s.pad_x / s.stride_w + (s.pad_x > 0);
        }
        SCOPED_TRACE(testing::Message() << lanes << ", " << s << ", case " << i);
        const Blob input = Noise(s.n, s.c, s.h, s.w, i + frame);
        ExpectBlob(plain.Run(input), avx.Run(input), 1e-4);
      }
    }
  });
}

TEST(Deconvolution, AvxFormFollowsNewWeightsAndInstructions) {
  // Doubles the picture: 6 * 2 + 4 - 2 = 14 rows and 20 * 2 + 4 - 2 = 42 columns.
  const Shape s = {1, 9, 7, 21, 10, 4, 4, 2, 2, 1, 1, 1, true};
  const Blob input = Noise(s.n, s.c, s.h, s.w);
  // This layer lives through the whole test and has run once before anything changes, so whatever
  // it prepared for the first run has to be renewed or still fit.
  Layer kept(s, nullptr, true);
  kept.Run(input);
  const auto expect_as_new = [&](uint32_t seed) {
    Layer fresh(s, nullptr, true);
    fresh.LoadWeights(s, seed);
    ExpectBlob(fresh.Run(input), kept.Run(input), 0);
  };
  {
    const WithoutFma unfused;  // which changes the last bits
    expect_as_new(5);
  }
  // The guard's scope has ended, so the same layer must also find its way back to the former
  // instructions.
  expect_as_new(5);
  kept.LoadWeights(s, 8);
  expect_as_new(8);
}

TEST(Deconvolution, SpreadsItsInput) {
  // The elements lie 2 apart and the kernel is 3 wide, so neighbours share one place: 1 * 100 + 2
  // * 1 = 102. In the second case a pad of 1 takes off the outer rows and columns, which leaves
  // the middle row without its first 1 and last 400.
  const Blob row = {1, 1, 1, 4, {1, 2, 3, 4}};
  const std::string weights =
      Word(7) + Floats({0, 0, 0, 1, 10, 100, 0, 0, 0});  // the middle row of 3 x 3
  const LayerCase rows[] = {
      {"Deconvolution",
       "1 3 2 0 0 1 9",
       {row},
       {{1, 1, 3, 9, {0,  0,   0,  0,   0, 0, 0, 0, 0, 1, 10, 102, 20, 203,
                      30, 304, 40, 400, 0, 0, 0, 0, 0, 0, 0,  0,   0}}},
       weights,
       R"({"output_channel": 1, "kernel": 3, "stride": 2, "pad": 0, "has_bias": 0, "group": 1,
           "weight_data_size": 9})"},
      {"Deconvolution",
       "1 3 2 1 0 1 9",
       {row},
       {{1, 1, 1, 7, {10, 102, 20, 203, 30, 304, 40}}},
       weights,
       R"({"output_channel": 1, "kernel_h": 3, "kernel_w": 3, "stride_h": 2, "stride_w": 2,
           "pad_y": 1, "pad_x": 1, "has_bias": 0, "group": 1, "weight_data_size": 9,
           "cache_on_w": true})"},
  };
  for (const LayerCase& c : rows) {
    CheckLayers({c});
    const LogLines log;
    EXPECT_EQ(ZEM_OK, TryLayer(c));
    EXPECT_FALSE(log.Has("the remain size is"));  // the engine asked for enough memory
  }
}

// Cuts a piece out of every row, or out of every column.
Blob Slice(const Blob& blob, bool on_w, int begin, int count) {
  // count becomes the size as it is, while only places that exist are copied, so begin + count
  // must stay within the blob.
  Blob slice = {blob.n, blob.c, on_w ? blob.h : count, on_w ? count : blob.w, {}};
  for (int i = 0; i < static_cast<int>(blob.values.size()); ++i) {
    const int at = on_w ? i % blob.w : i / blob.w % blob.h;
    if (at >= begin && at < begin + count) slice.values.push_back(blob.values[i]);
  }
  return slice;
}

TEST(Deconvolution, ContinuesAStreamOfChunks) {
  // The chunks add up to the length of 16. Chunks of 1 are shorter than most of the kernels, so a
  // kernel's picture can reach over several of them.
  const std::vector<int> chunks = {4, 4, 1, 2, 1, 1, 3};
  for (int i = 0; i < 60; ++i) {
    const bool on_w = i % 2 == 0;
    // Direction, kernel and stride change at different paces, so that the 60 cases meet each
    // combination of 5 kernels and 3 strides both ways. Case 23 has kernel 2 and stride 3, along
    // the height.
    const int kernel = 1 + i / 2 % 5;
    const int stride = 1 + i / 10 % 3;
    const int across = i % 3 == 0 ? 1 : 3;  // the kernel's other side
    const int length = 16;
    const Shape s = {.n = 1,
                     .c = 4,
                     .h = on_w ? 3 : length,
                     .w = on_w ? length : 3,
                     .outputs = 2,
                     .kernel_h = on_w ? across : kernel,
                     .kernel_w = on_w ? kernel : across,
                     .stride_h = on_w ? 1 : stride,
                     .stride_w = on_w ? stride : 1,
                     .pad_y = 0,
                     .pad_x = 0,
                     .group = 2,
                     .bias = true};
    SCOPED_TRACE(s);
    const Blob whole = Noise(s.n, s.c, s.h, s.w, i);
    const Blob expected = Layer(s).Run(whole);
    Layer streamed(s, on_w ? "cache_on_w" : "cache_on_h");
    // A stream of other pictures first, and one that was cut short.
    streamed.Run(Noise(1, 4, 5, 5));
    streamed.Run(whole);
    // Without this the first chunk would still receive the tail of the pictures above and differ
    // from the beginning of the whole.
    streamed.layer().ClearCalcCache();
    int begin = 0;
    for (const int count : chunks) {
      const Blob output = streamed.Run(Slice(whole, on_w, begin, count));
      // What reaches over the end of a chunk lacks the next one.
      const bool last = begin + count == length;
      // With kernel 5 and stride 2, a chunk of 4 gives 3 * 2 + 5 = 11 places, of which the first 8
      // are final. The last chunk has no successor, so all of it is.
      const int complete = last ? (count - 1) * stride + kernel : count * stride;
      // A kernel shorter than the stride ends before the next chunk begins: kernel 1 and stride 3
      // give 10 places for a chunk of 4, not 12.
      const int there = std::min(complete, (count - 1) * stride + kernel);
      ExpectBlob(Slice(expected, on_w, begin * stride, there), Slice(output, on_w, 0, there), 0);
      begin += count;
    }
  }
}

TEST(Deconvolution, SharesOneStreamBetweenTheBatchesPictures) {
  const Shape s = {1, 1, 2, 8, 1, 3, 3, 1, 1, 0, 0, 1, false};
  const Blob whole = Noise(1, 1, 2, 8);
  Blob halves = Slice(whole, true, 0, 4);
  const Blob second = Slice(whole, true, 4, 4);
  halves.n = 2;
  halves.values.insert(halves.values.end(), second.values.begin(), second.values.end());
  // The whole output is 8 + 3 - 1 = 10 wide. Its columns 4 to 9 are what the second half gives,
  // including what the first half's kernels add to columns 4 and 5.
  const Blob expected = Slice(Layer(s).Run(whole), true, 4, 6);
  Blob output = Layer(s, "cache_on_w").Run(halves);
  output.n = 1;
  // Drops the first picture's output, which has as many values as the second's.
  output.values.erase(output.values.begin(), output.values.begin() + expected.values.size());
  ExpectBlob(expected, output, 0);
}

TEST(Deconvolution, RefusesWhatDoesNotFit) {
  // The inputs below have 2 channels, so one output with a kernel of 3 needs 2 * 9 = 18 weights.
  // The file holds 100 values, which have to suffice for weights and bias together.
  const std::string weights = Word(0) + Floats(std::vector<float>(100, 1));
  const struct {
    const char* params;  // outputs, kernel, stride, pad, bias, group, weights
    ZEMErrorCode_ code;
  } cases[] = {
      {"1 3 1 0 0 1 18", ZEM_OK},
      {"1 3 1 0 0 1 20", ZEM_OK},
      {"0 3 1 0 0 1 0", ZEM_OK},                // no outputs, nothing to do
      {"1 3 1 0 0 1 17", ZEM_FAILED},           // one weight short
      {"1 1000000000 1 0 0 1 18", ZEM_FAILED},  // and far more than one
      {"1 1000000000 1000000000 0 0 1 18", ZEM_FAILED},
      {"1 3 2000000000 0 0 1 18", ZEM_FAILED},  // an output that no tensor can have
      {"1 3 1 3 0 1 18", ZEM_FAILED},           // a border that leaves nothing
      {"3 1 1 0 0 3 3", ZEM_FAILED},            // groups that don't divide the inputs,
      {"3 1 1 0 0 2 3", ZEM_FAILED},            // or the outputs
      {"1 3 0 0 0 1 18", ZEM_PARAM_FAILED},
      {"1 0 1 0 0 1 18", ZEM_PARAM_FAILED},
      {"1 3 1 -1 0 1 18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 0 18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1 -18", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1", ZEM_PARAM_FAILED},
      {"1 3 1 0 0 1 101", ZEM_MODEL_FILE_FAILED},
      {"1 3 1 0 1 1 100", ZEM_MODEL_FILE_FAILED},  // nothing left for the bias
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Deconvolution", c.params, {Noise(1, 2, 4, 4)}, {}, weights}))
        << c.params;
  }
}

}  // namespace
}  // namespace zem::test
