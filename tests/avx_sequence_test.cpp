/*
 * Compares the AVX forms of sequence layers (recurrent, linear, mean, spectrogram and
 * sample-drawing ones) with the plain C forms. Most tests build a LayerCase from generated weights
 * and a JSON string and hand it to ExpectAsPlain, which runs both modes and allows a small
 * tolerance. Others compare AVX runs with each other bit for bit, for streams cut into pieces, for
 * several threads and for narrower vectors. The remaining ones call kernels directly, with buffers
 * whose padding or tail would betray a stray read or write.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <gtest/gtest.h>

#include "layers/avx/kernels/audio.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/linear.h"
#include "layers/avx/kernels/means.h"
#include "tests/avx_support.h"

namespace zem::test {
namespace {

class AvxSequence : public testing::Test {
  void SetUp() override {
    if (!UseAvx2()) GTEST_SKIP();
  }
};

// Yields a JSON fragment without braces, so callers can join several with commas: prefix "fc1_"
// with 7 and 8 gives "fc1_num_input": 7, "fc1_num_output": 8.
std::string Sizes(const std::string& prefix, int inputs, int outputs) {
  return '"' + prefix + "num_input\": " + std::to_string(inputs) + ", \"" + prefix +
         "num_output\": " + std::to_string(outputs);
}

std::string Weights(int count, float scale = 0.3f) {
  std::vector<float> values = Noise(1, 1, 1, count, 5).values;
  for (float& value : values) value *= scale;
  return Floats(values);
}

std::vector<Blob> Results(const LayerCase& row, ZEMRunningMode_ mode) {
  // std::rand is shared by the whole process; seeding before each run gives a layer that draws
  // from it the same sequence in both modes.
  std::srand(3);
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, RunNet(NetOf(row, mode), row.inputs, outputs));
  return outputs;
}

void ExpectAsPlain(const LayerCase& row) {
  SCOPED_TRACE(row.type + " " + row.params + row.json + " width " +
               std::to_string(row.inputs[0].w));
  const std::vector<Blob> plain = Results(row, ZEMRUNNINGMODE_C);
  const std::vector<Blob> vector = Results(row, ZEMRUNNINGMODE_AVX);
  // Guards the indexing below, but leaves only this helper: the calling test goes on with its next
  // case.
  ASSERT_EQ(plain.size(), vector.size());
  for (size_t i = 0; i < plain.size(); ++i) ExpectBlob(plain[i], vector[i], 2e-5);
}

TEST_F(AvxSequence, AgreesWithThePlainFormsAroundEveryBlock) {
  for (const int w : {1, 4, 5, 7, 8, 9, 17, 59, 251}) {
    const Blob in = Noise(2, 4, 3, w);
    Blob weights = Noise(2, 4, 3, w, 2);
    // Absolute values keep the weights from being negative, and dividing by w keeps a row's total
    // from growing with its width.
    for (float& weight : weights.values) weight = std::abs(weight) / w;
    ExpectAsPlain({"WeightedStat", "", {in, weights}, {in, in}});
    ExpectAsPlain({"PixelShuffle", "2", {in}, {in}});
    for (const std::string axes : {"1", "2", "3", "2, 3"}) {
      ExpectAsPlain({"ReduceMean", "", {in}, {in}, "", "{\"axes\": [" + axes + "]}"});
    }
    ExpectAsPlain(
        {"WeightedStat", "", {in}, {in, in}, "", R"({"const_w": true, "w_value": 0.01})"});
    ExpectAsPlain(
        {"Spectrogram", std::to_string(w) + " 5", {Noise(2, 1, 1, w + 6)}, {in}, Weights(w)});
    for (const int rows : {1, 2, 52}) {
      // The count covers 13 outputs with w weights each and 13 biases, so w = 4 takes 65 floats.
      ExpectAsPlain({"Linear",
                     std::to_string(w) + " 13",
                     {Noise(1, rows, 1, w)},
                     {in},
                     Weights(13 * (w + 1))});
    }
  }
  for (const int units : {5, 16, 24, 33, 56}) {
    const Blob in = Noise(1, 9, 1, 11);
    // Two directions times four blocks of units * (units + 11 inputs + 2): 5 units take 8 * 5 * 18
    // = 720 floats. Both layer types get the same blob.
    const std::string weights = Weights(8 * units * (units + 13));
    const std::string json = "{" + Sizes("", 11, units) + ", \"direction\": 2}";
    for (const char* type : {"GRU", "LSTM"}) ExpectAsPlain({type, "", {in}, {in}, weights, json});
  }
  // Sums that begin anew on their way.
  ExpectAsPlain({"ReduceMean", "", {Noise(1, 1, 3, 4100)}, {{}}, "", R"({"axes": [2, 3]})"});
  ExpectAsPlain({"ReduceMean", "", {Noise(1, 600, 1, 3)}, {{}}, "", R"({"axes": [1]})"});
}

TEST_F(AvxSequence, DrawsThePlainFormsSamples) {
  // The sizes depend on each other: rnn2 and fc1 take the 5 outputs before them plus 2, fc2 takes
  // fc1's 8 plus 2, and fc3 takes exactly fc2's 9.
  const std::string json = "{" + Sizes("I_", 6, 5) + "," + Sizes("rnn1_", 5, 5) + "," +
                           Sizes("rnn2_", 7, 5) + "," + Sizes("fc1_", 7, 8) + "," +
                           Sizes("fc2_", 10, 9) + "," + Sizes("fc3_", 9, 11) + "}";
  const LayerCase row = {"WaveRnn",       "",  {Noise(1, 30, 1, 3), Noise(1, 30, 1, 8)}, {{}},
                         Weights(700, 1), json};
  const std::vector<float> samples = Results(row, ZEMRUNNINGMODE_C).at(0).values;
  // Constant samples would match even if the drawing were wrong, so the plain output has to vary
  // first.
  ASSERT_NE(std::ranges::min(samples), std::ranges::max(samples));
  ExpectAsPlain(row);
}

TEST_F(AvxSequence, LogitsFarFromZeroKeepTheirProportions) {
  // As floats, exp(200) overflows and exp(-200) becomes zero, so the kernel has to work relative
  // to the largest logit. That one gives 1 and the ten others, lower by 1, give 1/e each, a sum of
  // about 4.679. Eleven values also leave three after a block of eight, the largest among them,
  // and out[11] must stay untouched.
  for (const float largest : {200.0f, -200.0f}) {
    std::vector<float> logits(11, largest - 1);
    logits[9] = largest;
    std::vector<float> out(12, 7);
    EXPECT_NEAR(1 + 10 / M_E,
                GetKernels<AudioKernels>().exponentials(logits.data(), 11, out.data()), 1e-5);
    EXPECT_EQ(1, out[9]);
    EXPECT_EQ(7, out[11]);
  }
}

TEST_F(AvxSequence, GivesTheSameBitsWhereverAStreamIsCut) {
  constexpr int kSteps = 28, kInputs = 9;
  const Blob whole = Noise(1, kSteps, 1, kInputs);
  for (const char* type : {"GRU", "LSTM"}) {
    for (const int units : {5, 13, 16, 72}) {
      const LayerCase row = {type,
                             "",
                             {whole},
                             {whole},
                             Weights(4 * units * (units + kInputs + 2)),
                             "{" + Sizes("", kInputs, units) + ", \"direction\": 1}"};
      const Blob expected = Results(row, ZEMRUNNINGMODE_AVX).at(0);
      for (const int steps : {1, 4, 7}) {
        const Context ctx;
        // One engine serves all pieces of a stream, since the recurrent state has to carry over
        // from one Run to the next; each new piece length starts with a new engine.
        Engine engine(ctx, NetOf(row, ZEMRUNNINGMODE_AVX), {Noise(1, steps, 1, kInputs)});
        std::vector<float> joined;
        // The piece lengths must divide kSteps, as 1, 4 and 7 divide 28; otherwise the iterator
        // would step past the end.
        for (auto at = whole.values.begin(); at != whole.values.end(); at += steps * kInputs) {
          std::vector<Blob> outputs;
          ASSERT_EQ(ZEM_OK,
                    engine.Run({{1, steps, 1, kInputs, {at, at + steps * kInputs}}}, outputs));
          joined.insert(joined.end(), outputs[0].values.begin(), outputs[0].values.end());
        }
        EXPECT_EQ(expected.values, joined) << type << " " << units << " by " << steps;
      }
    }
  }
}

TEST_F(AvxSequence, RecurrentLayersGiveTheSameBitsInBandsAndWithEightLanes) {
  constexpr int kInputs = 9, kUnits = 330;
  const std::string weights = Weights(8 * kUnits * (kUnits + kInputs + 2), 0.1f);
  for (const auto& [type, form] : {std::pair{"GRU", ""},
                                   {"GRU", ", \"is_keras_version\": true"},
                                   {"LSTM", ", \"direction\": 2"}}) {
    const std::string json = "{" + Sizes("", kInputs, kUnits) + form + "}";
    const LayerCase row = {type, "", {Noise(1, 5, 1, kInputs)}, {}, weights, json};
    const Blob in_bands = OutputOf(row, ZEMRUNNINGMODE_AVX, 3);
    // Has to come after the banded run, which may still use the wider vectors. The single
    // comparison below then covers both the thread count and the vector width.
    const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_AVX), in_bands, 0);
  }
}

TEST_F(AvxSequence, HugeSumsLeaveTheStateFinite) {
  const Blob in = Noise(1, 6, 1, 3);
  for (const char* type : {"GRU", "LSTM"}) {
    ExpectAsPlain({type,
                   "",
                   {in},
                   {in},
                   Floats(std::vector<float>(4 * 9 * 14, 100)),
                   "{" + Sizes("", 3, 9) + ", \"direction\": 1}"});
  }
}

TEST_F(AvxSequence, PaddingNeverCounts) {
  const auto view = [](std::vector<float>& values, int h, int w) {
    // Rows are padded to whole blocks of eight, so width 9 takes 16 floats and width 1 takes 8.
    // That is why the second row of a one-wide result is read at out[8].
    const int64_t row = (w + 7) / 8 * 8;
    return ZEMBuffFp32Proxy{{1, 1, h, w}, 8, h * row, h * row, row, values.data()};
  };
  // The seven floats behind each row's nine values stay NaN, which would spread into any sum that
  // took them in.
  std::vector<float> twos(2 * 16, NAN), out(2 * 16), deviation(8);
  std::fill_n(&twos[0], 9, 2.0f);
  std::fill_n(&twos[16], 9, 2.0f);
  const ZEMBuffFp32Proxy in = view(twos, 2, 9);
  const MeanKernels& means = GetKernels<MeanKernels>();
  means.over_planes(in, view(out, 1, 1));
  EXPECT_EQ(2, out[0]);
  means.over_width(in, view(out, 2, 1));
  EXPECT_EQ(2, out[8]);
  means.statistics(in, in, view(out, 1, 1), view(deviation, 1, 1), 0);
  // The input serves as its own weights, which are not normalised: 18 values give 18 * 2 * 2 = 72.
  // The deviation is then the root of 18 * 2 * (2 - 72)^2 = 176400, which is 420.
  EXPECT_EQ(72, out[0]);
  EXPECT_EQ(420, deviation[0]);
  // The first nine floats of twos double as the weights, and there is no bias: 9 * 2 * 2 = 36 for
  // each row.
  GetKernels<LinearKernels>().floats(in, view(out, 2, 1), twos.data(), nullptr);
  EXPECT_EQ(36, out[8]);
}

}  // namespace
}  // namespace zem::test
