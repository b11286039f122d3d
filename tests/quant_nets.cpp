/*
 * Builds small nets with random weights as lists of steps, runs them in fp32, and holds quantised
 * nets of the same steps to the results. Calibrate runs the original with each blob as an output,
 * which gives both the expected results and the range of values in each blob. MakeInt8 or
 * MakeUint8 turns ranges and weights into a weight file and a scale table for the picture nets,
 * while CheckSequenceNet does that itself with the records of its layers. So calibration has to
 * come first, and as MakeUint8 also rewrites ranges, the picture checks read them only after it.
 */
#include "tests/quant_nets.h"

#include <algorithm>
#include <cmath>
#include <map>

#include <gtest/gtest.h>

#include "tests/avx_support.h"
#include "tests/blob_range.h"
#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"

namespace zem::test {
namespace {

using Values = std::vector<float>;

// A layer, whose one output has its name. Weights come in rows with a scale each.
struct Step {
  std::string type;
  std::string name;
  std::vector<std::string> inputs = {};
  std::string params = {};  // text, or JSON in a JSON net
  std::vector<Values> rows = {};
  Values biases = {};
};

// Noise that is uniform between -1 and 1 has a variance of 1/3, so the factor sqrt(3 * variance)
// brings the weights to the wanted one. Each row has its own seed, and rows of neighbouring seeds
// stay apart up to 1000 rows.
std::vector<Values> RandomRows(int count, int length, double variance, uint32_t seed) {
  std::vector<Values> rows;
  for (int i = 0; i < count; ++i) {
    rows.push_back(Noise(1, 1, 1, length, seed * 1000 + i).values);
    for (float& weight : rows.back()) weight *= std::sqrt(3 * variance);
  }
  return rows;
}

// One row of `count` values. The 500 keeps its seed clear of those of the convolutions' weights,
// which reach 14 + 20 * 20 = 414.
Values RandomBiases(int count, uint32_t seed) { return RandomRows(1, count, 0.01, seed + 500)[0]; }

// Callers divide by the result, so a row needs at least one weight other than 0.
float Largest(const Values& values) {
  float largest = 0;
  for (const float value : values) largest = std::max(largest, std::abs(value));
  return largest;
}

// One signed byte per weight, with halves rounded away from zero. The scale has to keep the
// products within a byte: for a largest weight of 0.5, 127 / 0.5 = 254 turns -0.25 into -63.5 and
// then -64.
std::string Codes(const Values& row, float scale) {
  std::string codes;
  for (const float weight : row) codes += static_cast<char>(std::lround(weight * scale));
  return codes;
}

// The rows one after another, then the biases. Only the exact type "Convolution" gets a zero word
// in front; a Linear step has none.
std::string FloatsOf(const Step& step) {
  std::string file = step.type == "Convolution" ? Word(0) : "";
  for (const Values& row : step.rows) file += Floats(row);
  return file + Floats(step.biases);
}

// The first convolution becomes "Convolution first 1 1 x first 7 3 1 1 1 1 189": type, name,
// counts of inputs and outputs, the blobs, then the parameters.
std::string TextOf(const std::vector<Step>& steps) {
  std::string text;
  for (const Step& step : steps) {
    text += step.type + " " + step.name + " " + std::to_string(step.inputs.size()) + " 1";
    for (const std::string& input : step.inputs) text += " " + input;
    text += " " + step.name + " " + step.params + "\n";
  }
  return text;
}

using Ranges = std::map<std::string, Range>;

// Runs the fp32 net on the inputs as one stream, and gives its last blobs.
std::vector<Blob> Calibrate(Net net, const std::vector<Blob>& inputs, Ranges& ranges) {
  const Context ctx;
  // One engine takes all inputs in turn, so the state of a recurrent layer passes from piece to
  // piece, as it does in the quantised run.
  Engine engine(ctx, net, {inputs[0]});
  std::vector<Blob> results;
  for (const Blob& input : inputs) {
    std::vector<Blob> blobs;
    EXPECT_EQ(ZEM_OK, engine.Run({input}, blobs));
    for (size_t i = 0; i < blobs.size(); ++i) {
      const auto [min, max] = std::ranges::minmax(blobs[i].values);
      // The entry starts as a default Range and only widens, so a second call with the same map
      // adds its inputs to those of the first.
      Range& range = ranges[net.outputs[i]];
      range = {std::min(range.min, min), std::max(range.max, max)};
    }
    // The result is the last output, as AllBlobs lists blobs in the order of the steps. After a
    // failed run, which EXPECT_EQ lets pass, at() throws instead of reading past the end.
    results.push_back(blobs.at(net.outputs.size() - 1));
  }
  return results;
}

// Sums up over all blobs taken, so the limits hold for a whole run and not for each blob.
struct Errors {
  double squares = 0;
  double expected_squares = 0;
  double largest = 0;

  void Take(const Blob& expected, const Blob& actual) {
    // A failure leaves only Take, not the test, and adds nothing. Should no blob fit, rms() is 0 /
    // 0, and NaN fails the caller's comparison too.
    ASSERT_EQ((std::vector{expected.n, expected.c, expected.h, expected.w}),
              (std::vector{actual.n, actual.c, actual.h, actual.w}));
    for (size_t i = 0; i < expected.values.size(); ++i) {
      const double error = actual.values[i] - expected.values[i];
      squares += error * error;
      expected_squares += double{expected.values[i]} * expected.values[i];
      largest = std::max(largest, std::abs(error));
    }
  }
  // Relative to the expected values: errors of 0.3 and 0.4 on 3 and 4 give sqrt(0.25 / 25) = 0.1.
  double rms() const { return std::sqrt(squares / expected_squares); }
};

// ---- pictures

Step Convolution(const std::string& name, const std::string& input, int from, int to) {
  // From 3 to 7 channels the seed is 143, with 7 rows of 9 * 3 = 27 weights, 189 in all. A
  // variance of 2 / 27 keeps the signal at about the same size through a convolution and its ReLU.
  const uint32_t seed = from + 20 * to;
  return {"Convolution",
          name,
          {input},
          std::to_string(to) + " 3 1 1 1 1 " + std::to_string(9 * from * to),
          RandomRows(to, 9 * from, 2.0 / (9 * from), seed),
          RandomBiases(to, seed)};
}

// MakeUint8 expects a convolution at index 1 and its ReLU at index 2, so both have to stay there.
std::vector<Step> PictureSteps(bool sigmoid, bool shuffle) {
  std::vector<Step> steps = {{"Input", "x"},
                             Convolution("first", "x", 3, 7),
                             {"ReLU", "cut", {"first"}, "0"},
                             Convolution("second", "cut", 7, 7)};
  if (sigmoid) steps.push_back({"Sigmoid", "soft", {"second"}});
  // Adds `cut` to `soft` or to `second`, whichever step was pushed last.
  steps.push_back({"Eltwise", "sum", {steps.back().name, "cut"}, "1 0"});
  steps.push_back({"Pooling", "pooled", {"sum"}, "0 3 2 1 0"});
  steps.push_back(Convolution("third", "pooled", 7, 12));
  // A shuffle by 2 makes 12 / 4 = 3 channels of the 12 of `third`, whose count must therefore be a
  // multiple of 4.
  if (shuffle) steps.push_back({"PixelShuffle", "shuffled", {"third"}, "2"});
  return steps;
}

// Three pictures with values between -0.3 and 0.9, each with its own phase. The index runs over
// channels, rows and columns: at 12 x 18, i = 235 is channel 1, row 1, column 1.
std::vector<Blob> SmoothPictures(int h, int w) {
  std::vector<Blob> pictures(3, {1, 3, h, w, {}});
  for (int k = 0; k < 3; ++k) {
    for (int i = 0; i < 3 * h * w; ++i) {
      const int ch = i / (h * w);
      const float phase = (0.2f + 0.07f * k) * (i % w) + (0.3f - 0.11f * ch) * (i / w % h);
      pictures[k].values.push_back(0.3f + 0.6f * std::sin(phase + 2 * ch + k));
    }
  }
  return pictures;
}

// Appends the weights in the order of the steps. Each step's blob must have been calibrated, or
// at() throws.
void MakeInt8(const std::vector<Step>& steps, const Ranges& ranges, Net& net) {
  std::vector<std::string> entries;
  for (const Step& step : steps) {
    Scales scales = {.outputs = {ranges.at(step.name).multiplier()}};
    std::string codes;
    for (const Values& row : step.rows) {
      // The row's largest weight gets the code 127 or -127: 0.635 gives a scale of 200.
      scales.weights.push_back(127 / Largest(row));
      codes += Codes(row, scales.weights.back());
    }
    // In an int8 running mode the file keeps floats and the table alone brings the scales.
    // Otherwise it holds the codes, without the leading word, and still float biases.
    net.weights += IsInt8RunningMode(net.mode) ? FloatsOf(step) : codes + Floats(step.biases);
    entries.push_back(TableEntry(step.type, step.name, scales));
  }
  net.text = TextOf(steps);
  net.table = Table(entries);
}

// Leaves in `ranges` what the table says.
void MakeUint8(std::vector<Step> steps, Ranges& ranges, Net& net) {
  // The ReLU becomes a part of its convolution.
  steps[1].type = "ConvolutionReLU";
  // With the ReLU's name the convolution writes `cut`, so the later steps find their input
  // unchanged. The name `first` is gone from this net.
  steps[1].name = steps[2].name;
  steps.erase(steps.begin() + 2);
  std::vector<std::string> entries;
  for (const Step& step : steps) {
    // The output shares the step and zero of its input. The steps come in order, so the input's
    // range is already final here, even for a shuffle behind a pooling.
    if (step.type == "Pooling" || step.type == "PixelShuffle")
      ranges[step.name] = ranges[step.inputs[0]];
    // These scales are the value of one code, unlike the codes per value in MakeInt8.
    Scales scales = {.outputs = {ranges[step.name].step()},
                     .output_zeros = {ranges[step.name].zero()}};
    for (const std::string& input : step.inputs) {
      scales.inputs.push_back(ranges[input].step());
      scales.input_zeros.push_back(ranges[input].zero());
    }
    std::vector<int32_t> biases;
    for (const Values& row : step.rows) {
      // Within 64, no sum of two products of bytes can pass 16 bits.
      scales.weights.push_back(Largest(row) / 64);
      // The largest code is 64 in size, and 2 * 255 * 64 = 32640 stays below 32767.
      net.weights += Codes(row, 1 / scales.weights.back());
      // The number of biases so far is the index of the row. A bias counts in units of weight step
      // times input step: 0.1 with steps of 0.005 and 0.01 becomes 2000.
      biases.push_back(
          std::lround(step.biases[biases.size()] / (scales.weights.back() * scales.inputs[0])));
    }
    net.weights += Words(biases);
    entries.insert(entries.begin(), TableEntry(step.type, step.name, scales));  // found by name
  }
  net.text = TextOf(steps);
  net.table = Table(entries);
  net.use_int8bin = true;
}

// Takes the pictures by value, because it may turn them into codes. `ranges` must be as MakeUint8
// left them, as the output's step and zero come from there.
void CheckPictureNet(const Context& ctx, const Net& net, const Ranges& ranges,
                     std::vector<Blob> pictures, const std::vector<Blob>& expected,
                     double most_rms_error) {
  const Range in = ranges.at("x");
  const Range out = ranges.at(net.outputs[0]);
  const LogLines log;
  Engine engine(ctx, net, {pictures[0]});
  Errors errors;
  for (size_t i = 0; i < pictures.size(); ++i) {
    // With a step of 0.005 and a zero of 60, 0.3 becomes 120 and -0.3 becomes 0. The output goes
    // the opposite way below, so errors are measured in real values.
    if (net.input_type == ZEM_NHWC_UINT8) {
      for (float& x : pictures[i].values)
        x = std::clamp(std::round(x / in.step()) + in.zero(), 0.0f, 255.0f);
    }
    std::vector<Blob> results;
    ASSERT_EQ(ZEM_OK, engine.Run({pictures[i]}, results));
    if (net.output_type == ZEM_NHWC4_UINT8) {
      for (float& x : results[0].values) x = (x - out.zero()) * out.step();
    }
    errors.Take(expected[i], results[0]);
  }
  EXPECT_LE(errors.rms(), most_rms_error);
  // The lower bound catches a net that quietly ran in fp32 and so agrees too well.
  EXPECT_GT(errors.rms(), 1e-4) << "it has computed in floats";
  EXPECT_LE(errors.largest, 0.08 * (out.max - out.min));
  EXPECT_FALSE(log.Has("the remain size"));
}

// ---- sequences

constexpr int kSequenceWidth = 19;

// With no ReLU behind it, a variance of 1 / `from` is enough to keep the signal's size.
Step Linear(const std::string& name, const std::string& input, int from, int to) {
  return {"Linear",
          name,
          {input},
          "{\"num_input\":" + std::to_string(from) + ",\"num_output\":" + std::to_string(to) + "}",
          RandomRows(to, from, 1.0 / from, from),
          RandomBiases(to, from)};
}

// Writes only the first input's name, so these steps may have one input at most. The Input step
// gets a count of 0 and an empty name.
std::string JsonOf(const std::vector<Step>& steps) {
  std::string list;
  for (const Step& step : steps) {
    list += (list.empty() ? "" : ",") + std::string("{\"layer_type\":\"") + step.type +
            "\",\"layer_name\":\"" + step.name +
            "\",\"input_blob_cnt\":" + std::to_string(step.inputs.size()) + ",\"input_blobs\":[\"" +
            (step.inputs.empty() ? "" : step.inputs[0]) +
            "\"],\"output_blob_cnt\":1,\"output_blobs\":[\"" + step.name +
            "\"],\"layer_param\":" + (step.params.empty() ? "{}" : step.params) + "}";
  }
  return "{\"layer_cnt\":" + std::to_string(steps.size()) + ",\"layer_info\":[" + list + "]}";
}

// The records of a layer in both kinds of files, and its weights' scales.
struct Records {
  std::string floats;
  std::string codes;
  Values scales;
};

// Also serves the Input step, which has no rows and so yields no scales.
Records LinearRecords(const Step& step) {
  Records records = {FloatsOf(step), "", {}};
  for (const Values& row : step.rows) {
    records.scales.push_back(127 / Largest(row));
    records.codes += Codes(row, records.scales.back());
  }
  records.codes += Floats(step.biases);
  return records;
}

Records RecurrentRecords(const SequenceNet& net) {
  const int rows = (net.type == "GRU" ? 3 : 4) * net.units;
  // Side 0 is the input's matrix, side 1 the state's. Gates and directions share scales, since
  // only the unit counts: with 12 units, row 25 on side 1 is unit 1, which takes scale 3 per
  // channel and 1 per tensor. Any other method gives both sides of a unit one scale.
  const auto scale_index = [&](int row, int side) {
    const int unit = row % net.units;
    return net.method == "per_channel" ? 2 * unit + side : net.method == "per_tensor" ? side : unit;
  };
  // Units and sides differ in size, so that a scale of another one would show.
  std::vector<std::vector<Values>> matrices;
  // The last unit on side 1 has the highest index, so this makes 24 scales per channel for 12
  // units, or 2 per tensor.
  Values largest(scale_index(net.units - 1, 1) + 1);
  // Each direction has two matrices, the even one for the input and the odd one for the state.
  for (int m = 0; m < 2 * net.directions; ++m) {
    const int columns = m % 2 ? net.units : kSequenceWidth;
    matrices.push_back(RandomRows(rows, columns, (m % 2 ? 0.5 : 2.0) / columns, 7 + m));
    for (int row = 0; row < rows; ++row) {
      for (float& weight : matrices[m][row]) weight *= 0.6f + 0.2f * (row % net.units % 3);
      float& most = largest[scale_index(row, m % 2)];
      most = std::max(most, Largest(matrices[m][row]));
    }
  }
  Records records;
  for (const float most : largest) records.scales.push_back(127 / most);
  // A second pass, because a scale is known only when all gates and directions have been searched
  // for the largest weight.
  for (int m = 0; m < 2 * net.directions; ++m) {
    for (int row = 0; row < rows; ++row) {
      records.floats += Floats(matrices[m][row]);
      records.codes += Codes(matrices[m][row], records.scales[scale_index(row, m % 2)]);
    }
    // The biases follow the second matrix of each direction, two per row, and are floats in both
    // files.
    const std::string biases = m % 2 ? Floats(RandomBiases(2 * rows, m)) : "";
    records.floats += biases;
    records.codes += biases;
  }
  return records;
}

Net AllBlobs(const std::vector<Step>& steps, const std::string& text) {
  Net net = {text, {"x"}, {}};
  for (const Step& step : steps) net.outputs.push_back(step.name);
  return net;
}

}  // namespace

void CheckPictureNets(ZEMRunningMode_ mode) {
  const bool uint8 = IsUint8RunningMode(mode);
  std::vector<std::pair<ZEMDataType_, ZEMDataType_>> hosts = {{ZEM_FP32, ZEM_FP32}};
  if (uint8) {
    hosts.insert(hosts.end(), {{ZEM_NHWC_UINT8, ZEM_NHWC4_UINT8},
                               {ZEM_FP32_NHWC, ZEM_FP32_NHWC},
                               {ZEM_NHWC_UINT8, ZEM_FP32}});
  }
  const std::vector<Blob> pictures[] = {SmoothPictures(12, 18), SmoothPictures(14, 38)};
  for (const bool sigmoid : {false, true}) {
    const std::vector<Step> steps = PictureSteps(sigmoid, uint8);
    Net original = AllBlobs(steps, TextOf(steps));
    for (const Step& step : steps) original.weights += FloatsOf(step);
    Ranges ranges;
    // Both sizes widen the same ranges before any scale is made from them.
    const std::vector<Blob> expected[] = {Calibrate(original, pictures[0], ranges),
                                          Calibrate(original, pictures[1], ranges)};
    // Only the last blob is an output, which leaves the steps between free to merge.
    Net net = {"", {"x"}, {steps.back().name}, "", mode};
    uint8 ? MakeUint8(steps, ranges, net) : MakeInt8(steps, ranges, net);
    // Where activations stay fp32, only the weights are rounded, so the limit halves, for instance
    // from 0.05 to 0.025.
    const double limit = (sigmoid ? 0.06 : 0.05) / (IsWtInt8ActFp32RunningMode(mode) ? 2 : 1);
    for (const auto& host : hosts) {
      std::tie(net.input_type, net.output_type) = host;
      for (const bool inplace : {false, true}) {
        net.inplace = inplace;
        const Context ctx;  // its pool hands the net from one size to the next
        // Grows from the small size to the large one and shrinks again.
        for (const int size : {0, 1, 0}) {
          SCOPED_TRACE(testing::Message()
                       << "mode " << mode << ", sigmoid " << sigmoid << ", types " << host.first
                       << " to " << host.second << ", in place " << inplace << ", size " << size);
          CheckPictureNet(ctx, net, ranges, pictures[size], expected[size], limit);
        }
      }
    }
  }
}

void CheckThatMergingChangesNoCode(ZEMRunningMode_ mode) {
  const bool uint8 = IsUint8RunningMode(mode);
  std::vector<Step> steps = {{"Input", "x"},
                             Convolution("first", "x", 3, 7),
                             {"ReLU", "cut", {"first"}, "0"},
                             Convolution("second", "cut", 7, 7),
                             {"HSwish", "swish", {"second"}},
                             Convolution("third", "swish", 7, 9),
                             {"Power", "half", {"third"}, "1 0.5 0"},
                             Convolution("fourth", "half", 9, 7),
                             {"Sigmoid", "soft", {"fourth"}},
                             {"Tanh", "softer", {"soft"}, "0 0 0"},
                             {"Eltwise", "sum", {"softer", "swish"}, "1 0"},
                             {"Concat", "joined", {"sum", "cut"}},
                             Convolution("fifth", "joined", 14, 20),
                             {"NearestUnsampling", "large", {"fifth"}, "2"},
                             Convolution("sixth", "large", 20, 12),
                             {"Pooling", "pooled", {"sixth"}, "0 3 2 1 0"}};
  if (uint8) steps.push_back({"PixelShuffle", "shuffled", {"pooled"}, "2"});
  // Rows that no vector divides, and enough of them for several bands.
  const std::vector<Blob> pictures = SmoothPictures(61, 107);
  Net original = AllBlobs(steps, TextOf(steps));
  for (const Step& step : steps) original.weights += FloatsOf(step);
  Ranges ranges;
  // Only the ranges matter here; the expected blob comes from the quantised net with all outputs.
  Calibrate(original, pictures, ranges);
  // Half of an odd code is a tie, which the ends of rows may round otherwise.
  ranges["third"] = ranges["half"] = {-127 / 32.0f, 127 / 32.0f};
  Net merged = {"", {"x"}, {steps.back().name}, "", mode};
  uint8 ? MakeUint8(steps, ranges, merged) : MakeInt8(steps, ranges, merged);
  // Copies weights and table, so the two nets differ in their outputs and, later, in `inplace`.
  Net apart = merged;
  for (const Step& step : steps) {
    // In a uint8 net MakeUint8 has merged `first` into `cut`, so no such blob can be asked for.
    if (step.name != "x" && step.name != steps.back().name && !(uint8 && step.name == "first"))
      apart.outputs.push_back(step.name);
  }
  const Blob expected = OutputOf(apart, {pictures[0]});
  for (const bool inplace : {false, true}) {
    merged.inplace = inplace;
    for (const int threads : {1, 3}) {
      SCOPED_TRACE(testing::Message()
                   << "mode " << mode << ", in place " << inplace << ", threads " << threads);
      ExpectBlob(expected, OutputOf(merged, {pictures[0]}, threads), 0);
    }
  }
}

void CheckSequenceNet(const SequenceNet& form, double most_rms_error) {
  SCOPED_TRACE(testing::Message() << form.type << " in mode " << form.mode << ", " << form.units
                                  << " units, directions " << form.directions << ", method "
                                  << form.method << ", dynamic " << form.dynamic << ", codes "
                                  << form.use_int8bin << ", linear " << form.linear);
  std::vector<Step> steps = {{"Input", "x"}};
  if (form.linear) steps.push_back(Linear("before", "x", kSequenceWidth, kSequenceWidth));
  steps.push_back({form.type,
                   "memory",
                   {steps.back().name},
                   "{\"num_output\":" + std::to_string(form.units) +
                       ",\"num_input\":" + std::to_string(kSequenceWidth) +
                       ",\"direction\":" + std::to_string(form.directions) + "}"});
  // Both directions' outputs lie side by side, so the layer reads units * directions values.
  if (form.linear) steps.push_back(Linear("behind", "memory", form.units * form.directions, 35));

  Net original = AllBlobs(steps, JsonOf(steps));
  Net net = {original.text, {"x"}, {steps.back().name}, "", form.mode};
  net.use_int8bin = form.use_int8bin || IsWtInt8ActFp32RunningMode(form.mode);
  std::vector<Records> records;
  for (const Step& step : steps) {
    records.push_back(step.name == "memory" ? RecurrentRecords(form) : LinearRecords(step));
    original.weights += records.back().floats;
    net.weights += net.use_int8bin ? records.back().codes : records.back().floats;
  }
  // Of different loudness, and far from the state's, so that a scale of the wrong blob or of the
  // last request would show.
  std::vector<Blob> pieces;
  for (const float loudness : {2.0f, 1.2f, 1.6f}) {
    pieces.push_back(Noise(1, 6, 1, kSequenceWidth, pieces.size() + 1));
    for (float& x : pieces.back().values) x *= loudness;
  }
  Ranges ranges;
  // Each expected piece depends on the ones before it, so the order of pieces must be the same
  // below.
  const std::vector<Blob> expected = Calibrate(original, pieces, ranges);
  std::vector<std::string> entries;
  for (size_t i = 0; i < steps.size(); ++i) {
    Scales scales = {.weights = records[i].scales};
    // A dynamic net gets no output scales in its table and has to find them while it runs.
    if (!form.dynamic) scales.outputs = {ranges[steps[i].name].multiplier()};
    entries.push_back(TableEntry(steps[i].type, steps[i].name, scales));
  }
  net.table =
      Table(entries, "\"weight_qat_method\":\"" + form.method +
                         "\",\"dynamic_quantization\":" + (form.dynamic ? "true" : "false"));

  const Context ctx;
  const LogLines log;
  Engine engine(ctx, net, {pieces[0]});
  // The second stream has to match the same results, which it can only do if clearing the cache
  // resets the state that the first one left.
  for (int stream = 0; stream < 2; ++stream) {
    Errors errors;
    for (size_t i = 0; i < pieces.size(); ++i) {
      std::vector<Blob> results;
      ASSERT_EQ(ZEM_OK, engine.Run({pieces[i]}, results));
      errors.Take(expected[i], results[0]);
    }
    EXPECT_LE(errors.rms(), most_rms_error) << "stream " << stream;
    EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(engine.handle()));
  }
  EXPECT_FALSE(log.Has("the remain size"));
}

}  // namespace zem::test
