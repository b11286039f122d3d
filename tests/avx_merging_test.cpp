// Layers that do their neighbours' work must give the bits of those that don't.
#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <optional>
#include <random>
#include <sstream>
#include <typeinfo>

#include <gtest/gtest.h>

#include "layers/quant/code_rows.h"
#include "tests/avx_support.h"
#include "tests/blob_tensor.h"
#include "tests/quant_rows.h"
#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"
#include "zem/layers/avx/zemcomposites_avx.h"
#include "zem/net/zemlayerreg.h"

namespace zem::test {
namespace {

// Any NaN is as good as another; 0 isn't -0.
testing::AssertionResult Same(const Blob& a, const Blob& b) {
  // Only the number of values is compared, not n, c, h and w.
  if (a.values.size() != b.values.size()) return testing::AssertionFailure() << "sizes differ";
  for (size_t i = 0; i < a.values.size(); ++i) {
    const float x = a.values[i], y = b.values[i];
    if (std::bit_cast<uint32_t>(x) != std::bit_cast<uint32_t>(y) &&
        !(std::isnan(x) && std::isnan(y)))
      return testing::AssertionFailure() << x << " and " << y << " at " << i;
  }
  return testing::AssertionSuccess();
}

// The space behind the last number lets callers append another token, as in conv.params + "0".
std::string Tokens(std::initializer_list<int> values) {
  std::string text;
  for (const int value : values) text += std::to_string(value) + " ";
  return text;
}

// A layer as text: its type, its parameters as tokens and the bytes of its weights. Load makes a
// single layer of it, RandomNet writes it into nets.
struct Piece {
  std::string type, params, weights = {};
};

std::string Numbers(int count, uint32_t seed, float factor = 1, float addend = 0) {
  std::vector<float> values = Noise(1, 1, 1, count, seed).values;
  // A factor of 0 gives +0 even for negative noise, since the addend 0 turns -0 into +0.
  for (float& value : values) value = value * factor + addend;
  return Floats(values);
}

Piece Conv(int inputs, int outputs, int kernel, int stride = 1, int group = 1) {
  // Products per output value. Conv(8, 19, 3) has 8 * 9 = 72 and so 19 * 72 = 1368 weights; with
  // 19 inputs in 19 groups it's 1 * 9 = 9 and 171. The weights shrink with the root of this
  // number, so that sums over many inputs don't grow much larger than those over few. A padding of
  // kernel / 2 keeps the plane's size for odd kernels at stride 1, which the sums in these tests
  // rely on.
  const int products = inputs / group * kernel * kernel;
  return {"Convolution",
          Tokens({outputs, kernel, stride, kernel / 2, 1, group, outputs * products}),
          Word(0) + Numbers(outputs * products, inputs, std::sqrt(3.0f / products)) +
              Numbers(outputs, kernel)};
}
Piece Norm(int c) { return {"TorchBn", Tokens({c, 0}), Numbers(c, 3) + Numbers(c, 4, 0.5, 1)}; }
// With a bias twice as many numbers follow: 38 for 19 channels, the scales first.
Piece Scale(int c, bool bias) { return {"Scale", Tokens({c, bias}), Numbers(c + bias * c, 5)}; }
Piece Sum() { return {"Eltwise", "1 0"}; }
Piece Slopes(int c) { return {"PReLU", Tokens({c}), Numbers(c, 6, 2)}; }

// A layer of mode 2 without a net.
std::shared_ptr<ZEMLayer> Load(const Piece& piece) {
  InitLayerMap();
  const auto layer =
      ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_AVX).at(piece.type)();
  // ApplyMerged looks for the sum by this type.
  layer->set_layer_type(piece.type);
  std::istringstream params(piece.params), weights(piece.weights);
  std::list<std::string> tokens{std::istream_iterator<std::string>(params), {}};
  // The parameters come before the weights: LoadBin gets just a stream, so the layer has to know
  // by then how much to read. A failure is reported, but the layer is still returned.
  EXPECT_EQ(ZEM_OK, layer->LoadParam(tokens, true)) << piece.type;
  EXPECT_EQ(ZEM_OK, layer->LoadBin(weights));
  EXPECT_EQ(ZEM_OK, layer->SyncParamToDev());
  return layer;
}

Blob Apply(ZEMLayer& layer, const std::vector<Blob>& inputs) {
  const Resource resource;
  // The output starts as an empty tensor, so the layer has to give it its shape. Results made this
  // way are the reference for the merged ones.
  ZEMLayer::Tensors in, out = {std::make_shared<ZEMTensor>()};
  for (const Blob& input : inputs) in.push_back(TensorOf(resource, input));
  EXPECT_EQ(ZEM_OK, layer.Forward(resource.rt(), false, in, out));
  return BlobOf(resource, *out[0]);
}
Blob Apply(ZEMLayer& layer, const Blob& input) { return Apply(layer, std::vector{input}); }

// What a layer makes together with those behind it. A sum among them adds `other`.
Blob ApplyMerged(ZEMLayer& layer, const Blob& input, std::span<ZEMLayer* const> behind,
                 const Blob& other, int& taken) {
  const Resource resource;
  ZEMLayer::Tensors in = {TensorOf(resource, input)}, out = {std::make_shared<ZEMTensor>()};
  // The first summand is the very tensor the layer is to write, which ties the sum to this layer.
  // The sum's output starts with a size of 1x1x1x1, so it has to be reshaped if the sum is taken.
  MergeableSum sum = {nullptr, {out[0], TensorOf(resource, other)}, {MakeTensor(1, 1, 1, 1)}};
  const auto at = std::ranges::find(behind, "Eltwise", &ZEMLayer::layer_type);
  if (at != behind.end()) sum.layer = *at;
  Merging merging = {behind, false, nullptr, sum.layer ? &sum : nullptr};
  EXPECT_EQ(ZEM_OK, MergeableLayer::Of(layer)->ForwardMerged(resource.rt(), in, out, merging));
  taken = merging.taken;
  // The result is in the sum's output only if the layers taken reach past the sum. With a norm, a
  // scale, a sum and slopes, the sum has index 2: taken = 4 reads the sum's output, taken = 2 the
  // layer's own. Without a sum the index is the number of layers, which taken can't exceed.
  return BlobOf(resource, taken > at - behind.begin() ? *sum.outputs[0] : *out[0]);
}

class AvxMerging : public testing::Test {
  void SetUp() override {
    if (!UseAvx2()) GTEST_SKIP() << "the processor lacks AVX2";
  }
};

TEST_F(AvxMerging, EveryKernelStoresWhatTheLayersBehindItWouldMake) {
  // 19 = 2 * 8 + 3, so a group of eight channels is left partly filled.
  constexpr int c = 19;
  const struct {
    Piece conv;
    int inputs, width;
    // False where the kernel is expected to stop in front of a sum.
    bool adds = true;
  } kernels[] = {{Conv(8, c, 3), 8, 24},
                 {Conv(3, c, 3), 3, 21},
                 {Conv(5, c, 1), 5, 21},
                 {Conv(5, c, 1), 5, 3},
                 {Conv(c, c, 3, 1, c), c, 37, false},
                 {Conv(c, c, 7, 1, c), c, 9},
                 {Conv(4, c, 3, 2), 4, 21}};
  const struct {
    std::vector<Piece> behind;
    // How many layers from the front of the list are expected to merge. Scales and norms go in
    // front of an activation: norm, scale, slopes gives 3, but slopes, scale gives 1. A sum may
    // follow an activation, yet nothing more merges then, so ReLU, sum, ReLU gives 2. Layers with
    // 18 channels of scales or slopes don't fit the 19 outputs and give 0.
    int taken;
  } tails[] = {
      {{{"ReLU", "0"}}, 1},
      {{{"ReLU", "-1.5"}}, 1},
      {{{"ReLUX", "0.5"}, {"ReLU", "2"}}, 1},
      {{{"Clip", "0.5 -0.25"}}, 1},
      {{Slopes(1), Scale(c, true)}, 1},
      {{Norm(c), Scale(c, false), Slopes(c)}, 3},
      {{{"Scale", Tokens({c, 0}), Numbers(c, 1, 0)}}, 1},  // -0 + 0
      {{Scale(c, true), Norm(c), Scale(c, true)}, 2},
      {{{"ELU", "1"}, {"ReLU", "0"}}, 0},
      {{Scale(c - 1, true)}, 0},
      {{Slopes(c - 1)}, 0},
      {{Sum()}, 1},
      {{Norm(c), Scale(c, true), Sum(), Slopes(c)}, 4},
      {{{"ReLU", "0"}, Sum(), {"ReLU", "0"}}, 2},
      {{{"Eltwise", "1 2 1 1"}, {"Clip", "0.5 -0.25"}}, 2},
      {{Sum(), Scale(c, true)}, 1},
      {{{"Eltwise", "1 2 1 0.5"}}, 0},
      {{{"Eltwise", "0 0"}}, 0},
  };
  WithEachVectorType([&](const char* lanes) {
    for (const auto& kernel : kernels) {
      Blob input = Noise(2, kernel.inputs, 18, kernel.width);
      // NaN and the infinities reach the activations through the kernel's sums. The order of
      // operands in a vector minimum or maximum decides what becomes of a NaN, which ordinary
      // numbers wouldn't show. The second place is the start of row 9 of the first channel.
      input.values[0] = NAN;
      input.values[9 * kernel.width] = INFINITY;
      input.values.back() = -INFINITY;
      const auto conv = Load(kernel.conv);
      const Blob plain = Apply(*conv, input);
      const Blob other = Noise(plain.n, plain.c, plain.h, plain.w, 7);
      int taken = 0;
      for (const auto& tail : tails) {
        // Owns the layers, while `behind` holds plain pointers to them. The pointers stay valid
        // when this vector grows, as only the shared pointers move.
        std::vector<std::shared_ptr<ZEMLayer>> layers;
        std::vector<ZEMLayer*> behind;
        for (const Piece& piece : tail.behind)
          behind.push_back(layers.emplace_back(Load(piece)).get());
        const auto sum = std::ranges::find(tail.behind, "Eltwise", &Piece::type);
        // A kernel that doesn't add stops at the sum: norm, scale, sum, slopes then gives 2
        // instead of 4. Without an Eltwise the index is the length of the list, and the minimum
        // below leaves tail.taken as it is.
        const int until = kernel.adds ? tail.taken : static_cast<int>(sum - tail.behind.begin());
        const int expected_taken = std::min(tail.taken, until);
        Blob expected = plain;
        for (int i = 0; i < expected_taken; ++i) {
          std::vector<Blob> inputs = {expected};
          // The same second summand that ApplyMerged offers.
          if (tail.behind[i].type == "Eltwise") inputs.push_back(other);
          expected = Apply(*behind[i], inputs);
        }
        EXPECT_TRUE(Same(expected, ApplyMerged(*conv, input, behind, other, taken)))
            << lanes << ", " << kernel.conv.params << tail.behind[0].type;
        EXPECT_EQ(expected_taken, taken);
      }
      const auto sum = Load(Sum());
      ZEMLayer* const behind[] = {sum.get()};
      // One channel, or one value per channel, would have to be repeated to fit the output. The
      // layer must leave such a sum alone and still store its plain result.
      for (const auto& [c, h, w] : {std::array{1, plain.h, plain.w}, {plain.c, 1, 1}}) {
        EXPECT_TRUE(Same(plain, ApplyMerged(*conv, input, behind, Noise(2, c, h, w), taken)));
        EXPECT_EQ(0, taken) << "a repeated size";
      }
    }
  });
}

TEST_F(AvxMerging, ACompositeFollowsItsInnerLayersChanges) {
  const Piece conv = Conv(8, 8, 3);
  const auto layer = Load({"ConvolutionReLU", conv.params + "0", conv.weights});
  auto& composite = dynamic_cast<ZEMConvBnScaleReLUAVX&>(*layer);
  const Blob input = Noise(1, 8, 12, 24);
  // This run comes before the changes, so that anything the composite prepared from its old slope
  // and weights would show in the comparison below.
  Apply(composite, input);
  composite.relu()->set_slope(3);
  // A quarter of the byte count is the number of floats, so the new weights are as long as the old
  // ones.
  const Piece other = {conv.type, conv.params, Numbers(conv.weights.size() / 4, 9)};
  std::istringstream weights(other.weights);
  ASSERT_EQ(ZEM_OK, composite.LoadBin(weights));
  // The reference comes from fresh layers that never had the old slope or weights.
  EXPECT_TRUE(
      Same(Apply(*Load({"ReLU", "3"}), Apply(*Load(other), input)), Apply(composite, input)));
}

TEST_F(AvxMerging, AConvolutionWithoutItsPaddingTensorRefusesToRun) {
  const auto conv = Load(Conv(3, 4, 3));
  conv->Clear();
  const Resource resource;
  // The output already has the right size for a 3x3 kernel with a padding of 1, so only the
  // cleared layer is left as a reason to refuse.
  ZEMLayer::Tensors in = {TensorOf(resource, Noise(1, 3, 4, 9))}, out = {MakeTensor(1, 4, 4, 9)};
  EXPECT_EQ(ZEM_NO_DATA, conv->Forward(resource.rt(), false, in, out));
}

TEST_F(AvxMerging, AWaitingOutputIsOnlyWrittenForALayerThatDeclinesItsRows) {
  const Blob input = Noise(2, 6, 10, 20);
  // Six channels in and out at stride 1: the output has the shape of the input, which the trick
  // with `b` below needs.
  const auto first = Load(Conv(6, 6, 3, 1, 6));
  for (const Piece& piece : {Conv(6, 9, 1), Piece{"Pooling", "0 2 2 0 0"}}) {
    for (const bool switched_off : {false, true}) {
      const Blob between = Apply(*first, input);
      const auto second = Load(piece);
      const Resource resource;
      // `b` is the first layer's output but starts with the input's values. If it still holds them
      // at the end, the first layer never wrote it.
      ZEMLayer::Tensors a = {TensorOf(resource, input)}, b = {TensorOf(resource, input)},
                        c = {std::make_shared<ZEMTensor>()};
      Merging offer = {.may_wait = true};
      // With may_wait the layer may return before it has written `b`, and leaves in `waiting` what
      // can make its rows later.
      ASSERT_EQ(ZEM_OK, MergeableLayer::Of(*first)->ForwardMerged(resource.rt(), a, b, offer));
      ASSERT_TRUE(offer.waiting);
      EXPECT_THROW(RowsAs<CodeRows>(offer.waiting), std::bad_cast) << "they are floats";

      std::optional<RuledOut> plain;
      // Set after the first layer has run, so that it meets an offer already made. It lasts to the
      // end of the iteration and therefore also covers the reference run of the second layer
      // below.
      if (switched_off) plain.emplace(std::initializer_list<int>{ZEMRUNNINGMODE_AVX});
      Merging next = {.before = offer.waiting};
      ASSERT_EQ(ZEM_OK, MergeableLayer::Of(*second)->ForwardMerged(resource.rt(), b, c, next));
      EXPECT_TRUE(Same(Apply(*second, between), BlobOf(resource, *c[0])));
      // A second layer that declines the rows needs `b` filled in, so `b` holds the first layer's
      // result. One that takes them leaves `b` untouched, with the input in it.
      EXPECT_TRUE(Same(switched_off ? between : input, BlobOf(resource, *b[0])));
    }
  }
}

// A 1x1 layer, a border, another convolution and its activation, and a 1x1 layer, as in converted
// nets. The frames have several strips in each band.
TEST_F(AvxMerging, ConvolutionsTakeTheBorderInFrontOfThem) {
  constexpr int c = 12;
  struct Border {
    int top, left, bottom, right;
    // Further JSON fields for the border layer, starting with a comma because they are put behind
    // the last width.
    const char* more = "";
  };
  // The convolution's inputs, outputs, kernel, stride and padding, each down and across, and
  // groups.
  const auto conv = [](int inputs, int outputs, int kernel, int stride, int pad, int group) {
    return Geometry{2,      inputs, 0,   0,   outputs, kernel, kernel,
                    stride, stride, pad, pad, 1,       1,      group};
  };
  const struct {
    Geometry conv;
    Border border;
    const char* type = "Convolution";
  } cases[] = {
      {conv(c, c, 3, 2, 0, c), {0, 0, 1, 1}},
      {conv(c, c, 5, 2, 1, c), {0, 0, 1, 1}, "ConvolutionReLU"},
      {conv(c, c, 5, 2, 0, c), {2, 2, 1, 2}},
      {conv(c, c, 3, 2, 1, c), {1, 1, 0, 0}},
      {conv(c, c, 3, 1, 0, c), {1, 1, 1, 1}},
      {conv(c, c, 5, 1, 2, c), {0, 3, 2, 0}},
      {conv(3, c, 3, 2, 0, 1), {0, 0, 1, 1}},
      {conv(3, c, 3, 1, 1, 1), {1, 2, 0, 0}},
      {conv(c, c, 3, 1, 0, 1), {1, 1, 1, 1}, "ConvolutionReLU"},
      {conv(c, c, 5, 1, 2, 1), {2, 0, 0, 1}},
      {conv(c, 8, 7, 2, 2, 2), {0, 0, 1, 1}},
      {conv(c, c, 1, 1, 0, 1), {1, 3, 2, 0}},
      {conv(c, c, 3, 1, 0, 1), {2, 0, 0, 0, R"(,"CacheMode":1)"}},
      {conv(c, c, 3, 2, 0, c), {1, 1, 1, 1, R"(,"PadMode":1)"}},
  };
  for (const auto& wanted : cases) {
    const Border& b = wanted.border;
    const std::string pad =
        R"({"PadOnNBegin":0,"PadOnNEnd":0,"PadOnCBegin":0,"PadOnCEnd":0,"ConstantValue":0,)"
        R"("PadOnHBegin":)" +
        std::to_string(b.top) + R"(,"PadOnWBegin":)" + std::to_string(b.left) + R"(,"PadOnHEnd":)" +
        std::to_string(b.bottom) + R"(,"PadOnWEnd":)" + std::to_string(b.right) + b.more + "}";
    Net merged{"", {"0"}, {"5"}, "", ZEMRUNNINGMODE_AVX, true};
    int layers = 0;
    const auto add = [&](const std::string& type, const std::string& json) {
      // Layers are named by their numbers, and each reads the one before it. The third gets the
      // name 2 and, with `layers` now 3, reads 3 - 2 = 1. The first would read -1, but it's
      // written without inputs.
      const std::string name = std::to_string(layers++), from = std::to_string(layers - 2);
      merged.text +=
          (merged.text.empty() ? "" : ",") + (R"({"layer_type":")" + type) + R"(","layer_name":")" +
          name + R"(","output_blob_cnt":1,"output_blobs":[")" + name + R"("],"input_blob_cnt":)" +
          (layers == 1 ? R"(0,"input_blobs":[])" : R"(1,"input_blobs":[")" + from + "\"]") +
          R"(,"layer_param":)" + json + "}";
    };
    const auto convolve = [&](const Geometry& g, const std::string& type) {
      const std::string json = g.Json();
      // The composite takes the convolution's JSON with a slope added: the closing brace is cut
      // off and put back behind the new field.
      add(type, type == "Convolution" ? json : json.substr(0, json.size() - 1) + R"(,"slope":0})");
      // The net's weights are one stream, so they are appended in the order in which the layers
      // are added.
      merged.weights += Word(0) + Numbers(g.outputs * g.row(), 7, std::sqrt(3.0f / g.row())) +
                        Numbers(g.outputs, 8);
    };
    add("Input", "{}");
    convolve(conv(3, wanted.conv.inputs, 1, 1, 0, 1), "Convolution");
    add("Pad", pad);
    convolve(wanted.conv, wanted.type);
    add("ReLUX", R"({"slope":0.5})");
    convolve(conv(wanted.conv.outputs, 9, 1, 1, 0, 1), "Convolution");
    // Wraps the finished list, so it has to come after the last `add`. The count of 6 covers the
    // input, three convolutions, the border and the activation.
    merged.text = R"({"layer_cnt":6,"layer_info":[)" + merged.text + "]}";
    Net apart = merged;
    // Asking for the blobs in between keeps the layers from merging. "5" comes first because the
    // comparison below takes the first output of either net.
    apart.outputs = {"5", "1", "2", "3", "4"};
    WithEachVectorType([&](const char* lanes) {
      SCOPED_TRACE(wanted.conv.Json() + pad + lanes);
      const Context one, three(3);
      for (const Blob& input : {Noise(2, 3, 131, 309), Noise(1, 3, 9, 20)}) {
        Engine one_by_one(one, apart, {input}), alone(one, merged, {input});
        // The single thread shows whether merging changes the bits, the three threads whether the
        // seams between their shares do.
        Engine shared(three, merged, {input});
        std::vector<Blob> expected, outputs;
        // The second round runs engines that have already been used. A failed ASSERT leaves just
        // this lambda, so the other vector types and cases still run.
        for (int piece = 0; piece < 2; ++piece) {
          ASSERT_EQ(ZEM_OK, one_by_one.Run({input}, expected));
          for (Engine* engine : {&alone, &shared}) {
            ASSERT_EQ(ZEM_OK, engine->Run({input}, outputs));
            ASSERT_TRUE(Same(expected[0], outputs[0]));
          }
        }
      }
    });
  }
}

// Chains of what merges, with branches, concatenations and other data types between them. `apart`
// is the same net without composites, all of whose blobs are outputs: so nothing merges there.
class RandomNet {
 public:
  // The same seed gives the same net, so a failing one can be repeated.
  explicit RandomNet(uint32_t seed) : random_(seed) {
    for (int i = 0, count = 4 + Below(30); i < count; ++i) Grow();
    merged.outputs = {blobs_.back().name};
    // A second output from the middle of the net has to be stored even where its reader could have
    // merged. The last blob is left out of the draw as it's already an output, and the net's input
    // isn't one.
    if (const Shape& other = blobs_[Below(blobs_.size() - 1)]; other.name != "in")
      merged.outputs.push_back(other.name);
    merged.inplace = Below(4) > 0;
    merged.training_tool = apart.training_tool = 2 + Below(2);
  }

  Net merged = {"Input in 0 1 in\n", {"in"}, {}, "", ZEMRUNNINGMODE_AVX};
  // A copy, so both nets start with the same input line; Add then extends them side by side.
  Net apart = merged;

 private:
  struct Shape {
    std::string name;
    // The number of poolings on the way from the input. The other layers are made to keep the
    // plane's size, so blobs with equal counts can be added or concatenated.
    int c, halved;
  };

  // In the range 0 to limit - 1; limit must not be 0. The plain remainder avoids the library's
  // distributions, whose results may differ between implementations.
  int Below(size_t limit) { return static_cast<int>(random_() % limit); }

  static void AddLine(Net& net, const Piece& piece, const std::string& from,
                      const std::string& to) {
    // Several inputs come as one string with spaces between the names: "b3 b7" counts as 2.
    const int inputs = 1 + static_cast<int>(std::ranges::count(from, ' '));
    net.text += piece.type + " " + to + " " + Tokens({inputs, 1}) + from + " " + to + " " +
                piece.params + "\n";
    net.weights += piece.weights;
  }

  // Adds one layer to `merged` and its pieces, one line apiece, to `apart`. The composite's
  // parameters and weights are those of its pieces, one after the other.
  void Add(const Shape& from, int c, const std::vector<Piece>& pieces, const char* type = nullptr) {
    const std::string name = "b" + std::to_string(blobs_.size());
    Piece whole = {type ? type : pieces[0].type, ""};
    std::string last = from.name;
    for (const Piece& piece : pieces) {
      whole.params += piece.params + " ";
      whole.weights += piece.weights;
      // The last piece gets the composite's name, so later layers can refer to it in both nets. A
      // composite b5 of a convolution and a ReLU becomes b5Convolution and b5 in `apart`.
      apart.outputs.push_back(&piece == &pieces.back() ? name : name + piece.type);
      AddLine(apart, piece, last, apart.outputs.back());
      last = apart.outputs.back();
    }
    AddLine(merged, whole, from.name, name);
    // `from` may refer to an element of blobs_, as in AddSum. The new shape is complete before
    // push_back can move the elements.
    blobs_.push_back({name, c, from.halved + (whole.type == "Pooling")});
  }

  // Behind a convolution, whose input may be the other summand.
  void AddSum(const Shape& from, const Shape& other) {
    // The convolution makes as many channels as the other summand has; its kernel is 1 or 3, and
    // neither changes the plane's size.
    const Piece conv = Conv(from.c, other.c, 1 + 2 * Below(2));
    if (Below(4))
      Add(from, other.c, {conv});
    else
      Add(from, other.c, {conv, {"ReLU", "0.25"}}, "ConvolutionReLU");
    if (Below(4) == 0) Add(blobs_.back(), other.c, {Scale(other.c, true)});
    // One time in eight the blob is added to itself. The order of the summands is then swapped
    // half the time, and one time in eight a third summand joins them.
    std::string names[] = {blobs_.back().name, Below(8) ? other.name : blobs_.back().name};
    if (Below(2)) std::swap(names[0], names[1]);
    if (Below(8) == 0) names[1] += " " + other.name;
    // The 0 channels are a filler: Add takes the channels of the result from its second argument.
    Add({names[0] + " " + names[1], 0, from.halved}, other.c, {Sum()});
  }

  void Grow() {
    // Seven times in eight the chain goes on from its last blob, otherwise it branches off
    // anywhere. Both shapes are copies, because AddSum still reads them after Add may have moved
    // the elements of blobs_.
    const Shape from = Below(8) ? blobs_.back() : blobs_[Below(blobs_.size())];
    const Shape other = blobs_[Below(blobs_.size())];
    const int c = from.c, made = 2 + Below(12), pick = Below(20);
    if (pick < 4) return Add(from, made, {Conv(c, made, 1)});
    if (pick < 6) return Add(from, c, {Conv(c, c, 3 + 2 * Below(2), 1, c)});
    if (pick == 6) return Add(from, made, {Conv(c, made, 3)});
    if (pick == 7) return Add(from, made, {Conv(c, made, 1), {"ReLU", "0.25"}}, "ConvolutionReLU");
    if (pick == 8) {
      return Add(from, c, {Conv(c, c, 3, 1, c), Norm(c), Scale(c, true)}, "ConvTorchBnScale");
    }
    // After three halvings the smallest height, 9, still leaves at least one row. If a condition
    // here or below fails, the pick falls through to the pointwise layers at the end.
    if (pick < 11 && from.halved < 3) return Add(from, c, {{"Pooling", "0 2 2 0 0"}});
    if (pick == 11 && other.halved == from.halved && other.name != from.name && c + other.c < 40)
      return Add({from.name + " " + other.name, 0, from.halved}, c + other.c, {{"Concat", ""}});
    if (pick == 12) {  // the layer of net_memory_test.cpp, which reads and writes other types
      return Add(from, c, {{"TestMix", Tokens({ZEM_FP32_NC8X, ZEM_FP32_NC8X, 1, Below(2)})}});
    }
    if (pick > 15 && other.halved == from.halved) return AddSum(from, other);
    const Piece pointwise[] = {{"ReLU", "0"}, Slopes(c), Scale(c, true), {"ELU", "1"}};
    Add(from, c, {pointwise[Below(4)]});
  }

  std::mt19937 random_;
  std::vector<Shape> blobs_ = {{"in", 3, 0}};
};

TEST_F(AvxMerging, RandomNetsGiveTheBitsOfTheirLayersOneByOne) {
  const Context context(3);
  // Stops after the first failing seed, so the report is about a single net.
  for (uint32_t seed = 0; seed < 60 && !HasFailure(); ++seed) {
    const RandomNet net(seed);
    // The second size finds the first one's net in the pool. A few are large enough for threads.
    for (const Blob& input :
         {Noise(1 + seed % 2, 3, 9, 35), Noise(1, 3, seed % 8 ? 16 : 119, 72)}) {
      Engine engine(context, net.merged, {input});
      const Context own;
      Engine one_by_one(own, net.apart, {input});
      // Runs the unmerged net once and the merged one twice, so a second run can't depend on what
      // the first left behind unnoticed.
      const auto check = [&] {
        std::vector<Blob> all, outputs;
        ASSERT_EQ(ZEM_OK, one_by_one.Run({input}, all)) << net.apart.text;
        for (int run = 0; run < 2; ++run) {
          ASSERT_EQ(ZEM_OK, engine.Run({input}, outputs)) << net.merged.text;
          for (size_t i = 0; i < outputs.size(); ++i) {
            // The outputs are matched by name. The search succeeds because Add makes each blob it
            // names an output of `apart`.
            const auto at = std::ranges::find(net.apart.outputs, net.merged.outputs[i]);
            ASSERT_TRUE(Same(all[at - net.apart.outputs.begin()], outputs[i])) << *at << " of\n"
                                                                               << net.merged.text;
          }
        }
      };
      check();
      if (seed % 6 != 1) continue;
      // For seeds 1, 7, 13 and so on, both engines run again with this mode ruled out, after they
      // were built and used with it.
      const RuledOut plain({ZEMRUNNINGMODE_AVX});
      check();
    }
  }
}

TEST_F(AvxMerging, EveryBandAddsItsOwnPlaces) {
  const struct {
    Piece conv;
    int c, height, width;
  } cases[] = {{Conv(16, 16, 3), 16, 171, 61},        {Conv(16, 16, 1), 16, 171, 61},
               {Conv(4, 4, 3), 4, 171, 61},           {Conv(16, 16, 3, 1, 16), 16, 171, 61},
               {Conv(16, 16, 5, 1, 16), 16, 171, 61}, {Conv(16, 16, 7), 16, 171, 61},
               {Conv(96, 96, 3), 96, 9, 5},           {Conv(96, 96, 3), 96, 5, 19},
               {Conv(256, 256, 3), 256, 11, 13},      {Conv(44, 44, 1), 44, 25, 11}};
  for (const auto& row : cases) {
    Net merged{"Input in 0 1 in\n", {"in"}, {"relu"}, row.conv.weights, ZEMRUNNINGMODE_AVX, true};
    // The sum adds the net's input to the convolution's result, so the convolutions keep the
    // channels and the size. A thread that read the input from another thread's place would change
    // the bits.
    merged.text += "Convolution conv 1 1 in conv " + row.conv.params +
                   "\nEltwise sum 2 1 in conv sum 1 0\nReLU relu 1 1 sum relu 0\n";
    Net apart = merged;
    apart.outputs = {"conv", "sum", "relu"};  // so that nothing merges
    const Blob input = Noise(2, row.c, row.height, row.width);
    std::vector<Blob> one_by_one, shared;
    const Context one, three(3);
    ASSERT_EQ(ZEM_OK, Engine(one, apart, {input}).Run({input}, one_by_one));
    ASSERT_EQ(ZEM_OK, Engine(three, merged, {input}).Run({input}, shared));
    // The last output of `apart` is the activation, the only output of `merged`.
    EXPECT_TRUE(Same(one_by_one.back(), shared[0])) << row.conv.params << "height " << row.height;
  }
}

// On small planes threads take output channels, whose scales and slopes go with them.
TEST_F(AvxMerging, ThreadsThatShareChannelsUseTheirScalesAndSlopes) {
  constexpr int kInputs = 64;
  // 49 = 6 * 8 + 1 and 70 = 8 * 8 + 6 leave partly filled groups of eight channels, 64 doesn't. A
  // thread that starts at channel 24 must also start at the scale and slope of index 24.
  for (const auto& [c, stride] : {std::pair{49, 2}, {70, 2}, {64, 1}}) {
    for (const int width : {5, 19}) {  // lanes are channels, then columns
      Net merged{"Input in 0 1 in\n", {"in"}, {}, "", ZEMRUNNINGMODE_AVX, true}, apart = merged;
      std::string from = "in";
      for (const Piece& piece : {Conv(kInputs, c, 3, stride), Norm(c), Scale(c, true), Slopes(c)}) {
        // The type serves as the layer's name and as its output's, which works as no type occurs
        // twice in the chain.
        const std::string line = piece.type + " " + piece.type + " 1 1 " + from + " " + piece.type;
        merged.text += line + " " + piece.params + "\n";
        merged.weights += piece.weights;
        from = piece.type;
        apart.outputs.push_back(from);  // so that nothing merges
      }
      merged.outputs = {from};
      // Text and weights are the same in both nets. They differ in the outputs asked for, and in
      // the number of threads below.
      apart.text = merged.text;
      apart.weights = merged.weights;
      const Blob input = Noise(2, kInputs, 19, width);
      std::vector<Blob> one_by_one, shared;
      const Context one, three(3);
      ASSERT_EQ(ZEM_OK, Engine(one, apart, {input}).Run({input}, one_by_one));
      ASSERT_EQ(ZEM_OK, Engine(three, merged, {input}).Run({input}, shared));
      EXPECT_TRUE(Same(one_by_one.back(), shared[0])) << c << " channels, width " << width;
    }
  }
}

}  // namespace
}  // namespace zem::test
