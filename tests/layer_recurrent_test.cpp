/*
 * Checks the GRU, LSTM, TorchLstm and WaveRnn layers against step-by-step versions in double.
 * Weights holds random values in the order of the weight file, so the same numbers feed the
 * reference formulas and the layer under test; GruStep and LstmStep compute one time step, and
 * RunSteps carries the state onwards. The WaveRnn tests chain such steps with dense layers, feed
 * each sample back, and seed std::rand first, because the layer's choice of a class depends on its
 * draws.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

using Vector = std::vector<double>;

double Sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

// One direction's weights in the order of the file.
class Weights {
 public:
  // The values are the input matrix, the recurrent matrix, the input biases and the recurrent
  // biases, in that order. For 3 gates, 2 inputs and 1 unit these are the indices 0 to 5, 6 to 8,
  // 9 to 11 and 12 to 14, or 3 x 1 x (2 + 1 + 2) = 15 values.
  Weights(int gates, int inputs, int units, uint32_t seed)
      : gates_(gates), inputs_(inputs), units_(units) {
    values = Noise(1, 1, 1, gates * units * (inputs + units + 2), seed).values;
  }

  // What a gate of a unit gets from the step's input, and from the hidden state.
  double Input(int gate, int unit, const Vector& x) const {
    // Rows are grouped by gate: with 5 units, unit 2 of gate 1 is row 7.
    const int row = gate * units_ + unit;
    return Sum(row * inputs_, x, gates_ * units_ * (inputs_ + units_) + row);
  }
  double Recurrent(int gate, int unit, const Vector& state) const {
    const int row = gate * units_ + unit;
    return Sum(gates_ * units_ * inputs_ + row * units_, state,
               gates_ * units_ * (inputs_ + units_ + 1) + row);
  }

  int units() const { return units_; }

  std::vector<float> values;

 private:
  double Sum(int begin, const Vector& x, int bias) const {
    double sum = values[bias];
    for (size_t i = 0; i < x.size(); ++i) sum += values[begin + i] * x[i];
    return sum;
  }

  int gates_, inputs_, units_;
};

// Gate 0 is the reset, gate 1 the update and gate 2 the candidate. An update near 1 keeps the old
// state, and one near 0 takes the candidate.
Vector GruStep(const Weights& w, bool sigmoid, bool reset_first, const Vector& x,
               const Vector& state) {
  Vector reset, scaled, next;
  // The reset gates of all units come first, because with reset_first each candidate reads the
  // whole scaled state.
  for (int i = 0; i < w.units(); ++i) {
    reset.push_back(Sigmoid(w.Input(0, i, x) + w.Recurrent(0, i, state)));
    scaled.push_back(reset[i] * state[i]);
  }
  for (int i = 0; i < w.units(); ++i) {
    const double update = Sigmoid(w.Input(1, i, x) + w.Recurrent(1, i, state));
    // Scaling the state first leaves the recurrent bias of gate 2 whole; scaling the result
    // multiplies that bias by the reset gate too.
    const double kept =
        reset_first ? w.Recurrent(2, i, scaled) : reset[i] * w.Recurrent(2, i, state);
    const double sum = w.Input(2, i, x) + kept;
    next.push_back((1 - update) * (sigmoid ? Sigmoid(sum) : std::tanh(sum)) + update * state[i]);
  }
  return next;
}

// Gates 0 to 3 are input, forget, candidate and output. Updating cells in place disturbs no other
// unit, as the sums read only state; the new state is gathered in next, because later units still
// need the old one whole.
Vector LstmStep(const Weights& w, const Vector& x, const Vector& state, Vector& cells) {
  Vector next;
  for (int i = 0; i < w.units(); ++i) {
    const auto sum = [&](int gate) { return w.Input(gate, i, x) + w.Recurrent(gate, i, state); };
    cells[i] = Sigmoid(sum(0)) * std::tanh(sum(2)) + Sigmoid(sum(1)) * cells[i];
    next.push_back(Sigmoid(sum(3)) * std::tanh(cells[i]));
  }
  return next;
}

// Runs `step(x, state)` over each batch item's rows, from a zero state.
template <typename Step>
Blob RunSteps(const Blob& in, int units, Step step) {
  Blob out = {in.n, in.c, 1, units, {}};
  Vector state;
  for (int t = 0; t < in.n * in.c; ++t) {
    // t runs on through the batch items, so a multiple of in.c is the first step of one. The
    // offsets below count only in.w per step, so the input must have a height of 1.
    if (t % in.c == 0) state.assign(units, 0);
    const auto x = in.values.begin() + t * in.w;
    state = step(Vector(x, x + in.w), state);
    out.values.insert(out.values.end(), state.begin(), state.end());
  }
  return out;
}

Blob RunLstm(const Blob& in, const Weights& w) {
  // The cells last for the whole call, while RunSteps clears only the state between batch items,
  // so the input must be a batch of one.
  Vector cells(w.units());
  return RunSteps(in, w.units(), [&](const Vector& x, const Vector& state) {
    return LstmStep(w, x, state, cells);
  });
}

Blob Reversed(const Blob& blob) {
  Blob reversed = blob;
  for (int t = 0; t < blob.c; ++t) {
    std::copy_n(blob.values.begin() + t * blob.w, blob.w,
                reversed.values.begin() + (blob.c - 1 - t) * blob.w);
  }
  return reversed;
}

Blob SideBySide(const Blob& left, const Blob& right) {
  Blob both = {left.n, left.c, 1, left.w + right.w, {}};
  for (int t = 0; t < left.c; ++t) {
    for (const Blob* half : {&left, &right}) {
      const auto row = half->values.begin() + t * half->w;
      both.values.insert(both.values.end(), row, row + half->w);
    }
  }
  return both;
}

std::string Params(int inputs, int units, const std::string& more) {
  return "{\"num_input\": " + std::to_string(inputs) +
         ", \"num_output\": " + std::to_string(units) + more + "}";
}

TEST(RecurrentLayers, RememberABiasStepByStep) {
  std::vector<float> gru(3 * 2 + 3 * 1 + 6);
  std::vector<float> lstm(4 * 2 + 4 * 1 + 8);
  // This is the input bias of gate 2: tanh(20) is about 1, while the zero weights hold the other
  // gates at 0.5. The GRU's state is then 0.5, 0.5 + 0.25 = 0.75 and 0.5 + 0.375 = 0.875. The
  // LSTM's cells take the same course, and its output is half their tanh, so it starts at
  // tanh(0.5) / 2 = 0.2310586.
  gru[3 * 2 + 3 + 2] = 20;
  lstm[4 * 2 + 4 + 2] = 20;
  const Blob x = Noise(1, 3, 1, 2);
  const Blob lstm_output = {1, 3, 1, 1, {0.2310586, 0.3175745, 0.3519528}};
  CheckLayers({
      {"GRU", "", {x}, {{1, 3, 1, 1, {0.5, 0.75, 0.875}}}, Floats(gru), Params(2, 1, "")},
      {"LSTM", "1 2 1", {x}, {lstm_output}, Floats(lstm), Params(2, 1, ", \"direction\": 1")},
      {"TorchLstm", "1 2 1", {x}, {lstm_output}, Floats(lstm)},
  });
}

TEST(RecurrentLayers, GiveTheirFormulas) {
  // Units that fill no panel, some panels and many.
  const struct {
    int batch, steps, inputs, units;
  } shapes[] = {{2, 3, 3, 5}, {1, 4, 11, 13}, {1, 2, 8, 40}};
  std::vector<LayerCase> rows;
  for (const auto& s : shapes) {
    const Blob in = Noise(s.batch, s.steps, 1, s.inputs);
    const Weights w(3, s.inputs, s.units, 7);
    for (const bool sigmoid : {false, true}) {
      for (const bool reset_first : {false, true}) {
        const std::string json =
            Params(s.inputs, s.units,
                   std::string(", \"activation_fuc\": ") + (sigmoid ? "\"sigmoid\"" : "\"tanh\"") +
                       ", \"is_keras_version\": " + (reset_first ? "true" : "false"));
        const Blob out = RunSteps(in, s.units, [&](const Vector& x, const Vector& state) {
          return GruStep(w, sigmoid, reset_first, x, state);
        });
        rows.push_back({"GRU", "", {in}, {out}, Floats(w.values), json});
      }
    }
    // The LSTM layer refuses a batch of more than one, and RunLstm needs a batch of one as well.
    if (s.batch > 1) continue;
    const Weights back(4, s.inputs, s.units, 8);
    const Weights there(4, s.inputs, s.units, 9);
    const std::string text = std::to_string(s.units) + " " + std::to_string(s.inputs);
    const Blob forward = RunLstm(in, there);
    // Turning the input makes the cell start from the last step, and turning the output back lines
    // its rows up with those of forward.
    const Blob reverse = Reversed(RunLstm(Reversed(in), back));
    rows.push_back({"LSTM", text + " 1", {in}, {forward}, Floats(there.values)});
    rows.push_back({"LSTM",
                    text + " 2",
                    {in},
                    {SideBySide(forward, reverse)},
                    Floats(there.values) + Floats(back.values)});
  }
  CheckLayers(rows);
}

TEST(RecurrentLayers, ContinueWithTheNextRequest) {
  constexpr int kUnits = 3;
  const Blob whole = Noise(1, 4, 1, 4);
  const Blob halves[] = {{1, 2, 1, 4, {whole.values.begin(), whole.values.begin() + 8}},
                         {1, 2, 1, 4, {whole.values.begin() + 8, whole.values.end()}}};
  // A second direction comes from the end, so only the first one's units go on where they were.
  const auto add_forward = [](const Blob& from, std::vector<float>& to) {
    for (int t = 0; t < from.c; ++t) {
      // With two directions a row is 6 wide, the forward units first, so kUnits values are copied
      // and not from.w.
      const auto row = from.values.begin() + t * from.w;
      to.insert(to.end(), row, row + kUnits);
    }
  };
  // Two directions of the LSTM take 2 x 4 x 3 x (4 + 3 + 2) = 216 values; the other two layers
  // need fewer.
  const std::string weights = Floats(Noise(1, 1, 1, 216).values);
  for (const LayerCase& row : {LayerCase{"GRU", "", {whole}, {}, weights, Params(4, kUnits, "")},
                               LayerCase{"LSTM", "3 4 1", {whole}, {}, weights},
                               LayerCase{"LSTM", "3 4 2", {whole}, {}, weights}}) {
    SCOPED_TRACE(row.type + " " + row.params);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), {whole}, outputs));
    Blob expected = {1, 4, 1, kUnits, {}};
    add_forward(outputs[0], expected.values);
    const Context ctx;
    // One engine runs both halves, because the second must go on from the state that the first
    // left in it.
    Engine engine(ctx, NetOf(row), {halves[0]});
    Blob joined = {1, 4, 1, kUnits, {}};
    for (const Blob& half : halves) {
      ASSERT_EQ(ZEM_OK, engine.Run({half}, outputs));
      add_forward(outputs[0], joined.values);
    }
    ExpectBlob(expected, joined, 0);
  }
}

TEST(RecurrentLayers, RefuseWhatDoesNotFit) {
  // These 52 floats are exactly one LSTM unit with 10 inputs, 4 x (10 + 1 + 2). Two directions
  // need 104 and two GRU units 3 x 2 x 14 = 84, so both find the file too short. The two huge
  // sizes must fail likewise, without their product wrapping round to something small.
  const std::string weights = Floats(std::vector<float>(4 * 10 + 4 + 8));
  const struct {
    const char* type;
    const char* params;
    const char* json;
    Blob input;
    ZEMErrorCode_ code;
  } cases[] = {
      {"LSTM", "1 10 1", "", Noise(1, 2, 1, 10), ZEM_OK},
      {"LSTM", "1 10 1", "", Noise(1, 2, 2, 8), ZEM_OK},      // rows without padding
      {"LSTM", "1 10 1", "", Noise(1, 2, 2, 9), ZEM_FAILED},  // the rest would be padding
      {"LSTM", "1 10 1", "", Noise(1, 2, 1, 8), ZEM_FAILED},
      {"LSTM", "1 10 1", "", Noise(2, 2, 1, 10), ZEM_NOT_SUPPORTED},
      {"LSTM", "1 10 2", "", Noise(1, 2, 1, 10), ZEM_MODEL_FILE_FAILED},
      {"LSTM", "1 10 3", "", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
      {"LSTM", "1 10", "", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
      {"LSTM", "0 10 1", "", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
      {"LSTM", "2147483647 2147483647 1", "", Noise(1, 2, 1, 10), ZEM_MODEL_FILE_FAILED},
      {"LSTM", "", R"({"num_input": 10, "num_output": 1})", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
      {"GRU", "", R"({"num_input": 10, "num_output": 1})", Noise(1, 2, 1, 10), ZEM_OK},
      {"GRU", "", R"({"num_input": 10, "num_output": 1})", Noise(1, 2, 1, 9), ZEM_FAILED},
      {"GRU", "", R"({"num_input": 10, "num_output": 2})", Noise(1, 2, 1, 10),
       ZEM_MODEL_FILE_FAILED},
      {"GRU", "", R"({"num_output": 1})", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
      {"GRU", "1 10", "", Noise(1, 2, 1, 10), ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, c.params, {c.input}, {}, weights, c.json}))
        << c.type << " " << c.params << c.json;
  }
  // Whoever only asks for the size hears it too.
  const Context ctx;
  const Blob two = Noise(2, 2, 1, 10);
  const Engine engine(ctx, NetOf({"LSTM", "1 10 1", {two}, {}, weights}), {two});
  ZEMBlobDimension_ dim;
  EXPECT_EQ(ZEM_NOT_SUPPORTED, ZEMModelEngineGetBlobDimension(engine.handle(), "out0", &dim));
}

// ---- samples

// A fully connected layer: the rows of its matrix, and then its biases.
Vector Linear(const std::vector<float>& weights, const Vector& x) {
  const size_t outputs = weights.size() / (x.size() + 1);
  Vector y;
  for (size_t i = 0; i < outputs; ++i) {
    y.push_back(weights[outputs * x.size() + i]);
    for (size_t k = 0; k < x.size(); ++k) y[i] += weights[i * x.size() + k] * x[k];
  }
  return y;
}

Vector Join(Vector x, const Vector& y) {
  x.insert(x.end(), y.begin(), y.end());
  return x;
}

Vector Plus(Vector x, const Vector& y) {
  for (size_t i = 0; i < x.size(); ++i) x[i] += y[i];
  return x;
}

Vector Relu(Vector x) {
  for (double& value : x) value = std::max(value, 0.0);
  return x;
}

// The sizes follow from one sample, 3 features and 8 conditions cut into four pairs: the first
// layer gets 1 + 3 + 2 = 6 inputs, the second cell and fc1 get 5 + 2 = 7, and fc2 gets 8 + 2 = 10.
constexpr char kWaveRnn[] = R"({
    "I_num_input": 6, "I_num_output": 5, "rnn1_num_input": 5, "rnn1_num_output": 5,
    "rnn2_num_input": 7, "rnn2_num_output": 5, "fc1_num_input": 7, "fc1_num_output": 8,
    "fc2_num_input": 10, "fc2_num_output": 9, "fc3_num_input": 9, "fc3_num_output": 256})";

// With another pair in the place of this key's.
std::string WaveRnnWith(const std::string& key, const std::string& pair) {
  std::string params = kWaveRnn;
  // The key is matched as a prefix, and the text from there to the next comma or brace is
  // replaced. A pair with another name therefore removes the key.
  const size_t begin = params.find("\"" + key);
  return params.replace(begin, params.find_first_of(",}", begin) - begin, pair);
}

// Weights of the WaveRnn above.
struct WaveRnn {
  std::vector<float> input = Noise(1, 1, 1, 5 * 7, 2).values;
  Weights cell1{3, 5, 5, 3};
  Weights cell2{3, 7, 5, 4};
  std::vector<float> hidden1 = Noise(1, 1, 1, 8 * 8, 5).values;
  std::vector<float> hidden2 = Noise(1, 1, 1, 9 * 11, 6).values;
  std::vector<float> output = Noise(1, 1, 1, 256 * 10, 7).values;

  std::string File() const {
    return Floats(input) + Floats(cell1.values) + Floats(cell2.values) + Floats(hidden1) +
           Floats(hidden2) + Floats(output);
  }
};

// Seeds the generator so that it begins with `count` draws of this kind: 0 for the lowest of 101, 2
// for the highest, 1 for those between.
void SeedDraws(int kind, int count) {
  // Seeds are tried in turn until the first draws all fit. Kinds 0 and 2 are one value in 101
  // each, so only a small count is found quickly.
  for (unsigned seed = 1;; ++seed) {
    std::srand(seed);
    int fits = 0;
    while (fits < count) {
      const int draw = std::rand() % 101;
      if ((draw > 0) + (draw == 100) != kind) break;
      ++fits;
    }
    // The trial used up draws, so the same seed is set again; nothing else may call std::rand
    // before the layer runs.
    std::srand(seed);
    if (fits == count) return;
  }
}

TEST(WaveRnnLayer, FeedsEachSampleToTheNextStep) {
  WaveRnn net;
  for (float& weight : net.output) weight *= 1000;  // leaves no doubt about the class
  const Blob features = Noise(1, 12, 1, 3, 8);
  const Blob conditions = Noise(1, 12, 1, 8, 9);

  Blob expected = {1, 12, 1, 1, {}};
  Vector state1(5);
  Vector state2(5);
  double sample = 0;
  for (int t = 0; t < 12; ++t) {
    const auto feature = features.values.begin() + t * 3;
    const auto condition = [&](int part) {
      // Each step has 8 conditions in four pairs: part 2 of step 3 begins at 3 x 8 + 2 x 2 = 28.
      const auto begin = conditions.values.begin() + t * 8 + part * 2;
      return Vector(begin, begin + 2);
    };
    Vector x = Join(Join({sample}, Vector(feature, feature + 3)), condition(0));
    x = Linear(net.input, x);
    state1 = GruStep(net.cell1, false, false, x, state1);
    x = Plus(x, state1);
    state2 = GruStep(net.cell2, false, false, Join(x, condition(1)), state2);
    x = Plus(x, state2);
    x = Relu(Linear(net.hidden1, Join(x, condition(2))));
    x = Relu(Linear(net.hidden2, Join(x, condition(3))));
    x = Linear(net.output, x);
    const auto largest = std::max_element(x.begin(), x.end());
    // Classes 0 to 255 spread evenly over -1 to 1, so class 255 gives 2 x 255 / 255 - 1 = 1. The
    // sample then becomes the first input of the next step.
    sample = 2.0 * (largest - x.begin()) / 255 - 1;
    expected.values.push_back(static_cast<float>(sample));
  }

  const Net whole = NetOf({"WaveRnn", "", {features, conditions}, {}, net.File(), kWaveRnn});
  const Context ctx;
  for (int engine = 0; engine < 2; ++engine) {  // the second one takes over the first one's net
    // The first run uses up its draws, so the second needs the seed again. Twelve draws between
    // the extremes, one for each step, let a nearly certain class win every time.
    SeedDraws(1, 12);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK,
              Engine(ctx, whole, {features, conditions}).Run({features, conditions}, outputs));
    ExpectBlob(expected, outputs[0]);
  }
}

TEST(WaveRnnLayer, DrawsClassesThatAreLikelyEnough) {
  const float chosen = 2.0f * 100 / 255 - 1;
  // The rows fit a threshold of draw / 100 that a class's probability must exceed. Logit 20 leaves
  // each other class about 2e-9, so at draw 0 the first one wins; logit 200 leaves them e^-200,
  // too small for a float. Each of 256 equal classes has about 0.004, less than the smallest
  // nonzero threshold of 0.01, and the sample is then 0.
  const struct {
    int classes;
    float logit;  // of class 100; the others' are 0
    int draw;
    float sample;
  } cases[] = {
      {256, 20, 0, -1},                        // the first one will do
      {256, 20, 1, chosen},  {256, 20, 2, 0},  // not even certainty is more than 1
      {256, 200, 0, chosen},                   // no other class is left
      {256, 0, 1, 0},        {1, 0, 0, 0},
  };
  const Blob features = Noise(1, 1, 1, 3);
  const Blob conditions = Noise(1, 1, 1, 8);
  for (const auto& c : cases) {
    WaveRnn net;
    std::fill(net.output.begin(), net.output.end(), 0.0f);
    // The biases follow 256 rows of 9 weights, so this is the bias of class 100. With the rest at
    // 0 it is that class's logit whatever the input.
    net.output[256 * 9 + 100] = c.logit;
    const LayerCase row = {
        "WaveRnn",
        "",
        {features, conditions},
        {},
        net.File(),
        WaveRnnWith("fc3_num_output", "\"fc3_num_output\": " + std::to_string(c.classes))};
    SeedDraws(c.draw, 1);
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, outputs));
    ExpectBlob({1, 1, 1, 1, {c.sample}}, outputs[0]);
  }
}

TEST(WaveRnnLayer, RefusesWhatDoesNotFit) {
  const std::string weights = WaveRnn().File();
  const Blob features = Noise(1, 2, 1, 3);
  const Blob conditions = Noise(1, 2, 1, 8);
  // Conditions of width 4 leave one for each part, so the first layer gets 5 inputs and not 6.
  // Cutting 4 bytes takes the last float of the file, which belongs to fc3.
  const struct {
    std::string json;
    Blob features;
    Blob conditions;
    size_t missing;  // bytes of the weights
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {kWaveRnn, features, conditions, 0, ZEM_OK, ""},
      {kWaveRnn, Noise(2, 2, 1, 3), Noise(2, 2, 1, 8), 0, ZEM_NOT_SUPPORTED, "n axis != 1"},
      {kWaveRnn, features, Noise(1, 1, 1, 8), 0, ZEM_FAILED, "2 steps, but only 1 conditions"},
      {kWaveRnn, features, Noise(1, 2, 1, 4), 0, ZEM_FAILED, "forward I_linear failed"},
      {kWaveRnn, features, conditions, 4, ZEM_MODEL_FILE_FAILED, "load _fc3_linear bin failed"},
      {WaveRnnWith("fc2_num_output", "\"x\": 0"), features, conditions, 0, ZEM_PARAM_FAILED,
       "load _fc2_linear param failed"},
  };
  for (const auto& c : cases) {
    const LogLines log;
    EXPECT_EQ(c.code, TryLayer({"WaveRnn",
                                "",
                                {c.features, c.conditions},
                                {},
                                weights.substr(0, weights.size() - c.missing),
                                c.json}));
    EXPECT_TRUE(log.Has(c.line)) << c.line;
  }
}

}  // namespace
}  // namespace zem::test
