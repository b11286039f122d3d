/*
 * Holds the AVX convolutions to four kinds of yardstick: the plain layer's result, sums worked out
 * in doubles, the bits of runs with other threads or lanes, and a few results known by hand.
 * AnyShape and ShapeFor draw shapes, CaseOf makes one layer of a shape, and NetOf chains layers
 * into a net that OutputOf runs. CheckAgainstDoubles goes round the nets and calls the routine of
 * the chosen rule itself. Random starts from a fixed seed, so a failing shape comes back on the
 * next run.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <initializer_list>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "layers/avx/conv_matrix.h"
#include "layers/avx/conv_rules.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/strip_plan.h"
#include "tests/net_harness.h"
#include "tests/quant_rows.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// A skip in SetUp keeps the body of the test from running, so the tests below needn't ask for AVX2
// themselves.
class AvxConvolution : public testing::Test {
  void SetUp() override {
    if (!UseAvx2()) GTEST_SKIP() << "the processor lacks AVX2";
  }
};

// Tests fill it by position: {12, 21, 1, 3, 3, ...} means 12 inputs, 21 outputs, one group and a
// 3x3 kernel. As all fields are int, moving one changes those lists without a compile error.
struct Shape {
  int inputs, outputs, group, kernel_h, kernel_w, stride_h, stride_w, pad_y, pad_x, dilate_y,
      dilate_x, height, width, pictures;
};

class Random {
 public:
  // Both ends can come, so Pick(0, 2) reads as true in about two of three draws. The draws share
  // one engine: one more or one fewer in AnyShape changes the shapes that follow.
  int Pick(int low, int high) { return static_cast<int>(engine_() % (high - low + 1)) + low; }
  // Mostly 1.
  int Rare(int high) { return Pick(0, 2) ? 1 : Pick(1, high); }

 private:
  std::mt19937 engine_{1};
};

// Every way of computing a convolution, and what lies between them.
Shape AnyShape(Random& random) {
  // Sizes of the result. Those of the input are worked out from them below.
  constexpr int kSizes[] = {1, 2, 3, 5, 7, 8, 9, 13, 16, 17, 57};
  Shape s{};
  s.group = random.Pick(0, 2) ? 1 : random.Pick(2, 9);
  // Depthwise means one input and one output for each group; other grouped shapes may have up to
  // 12 inputs and 20 outputs in each.
  const bool depthwise = s.group > 1 && random.Pick(0, 1);
  s.inputs = s.group * (depthwise ? 1 : random.Pick(1, 12));
  s.outputs = s.group * (depthwise ? 1 : random.Pick(1, 20));
  s.kernel_h = random.Pick(0, 1) ? 3 : random.Pick(1, 7);
  s.kernel_w = random.Pick(0, 3) ? s.kernel_h : random.Pick(1, 7);
  s.stride_h = random.Rare(5);
  s.stride_w = random.Pick(0, 3) ? s.stride_h : random.Pick(1, 5);
  s.dilate_y = random.Rare(3);
  s.dilate_x = random.Rare(3);
  s.pad_y = random.Pick(0, 3);
  s.pad_x = random.Pick(0, 1) ? s.pad_y : random.Pick(0, 3);
  const int rows = kSizes[random.Pick(0, 10)], columns = kSizes[random.Pick(0, 10)];
  // The formula for the output size turned round: 5 rows at stride 2 with a kernel 3 high,
  // dilation 1 and padding 1 need 4 * 2 + 2 + 1 - 2 = 9 rows of input. A small result with wide
  // padding can give a size below 1, which the caller has to pass over.
  s.height = (rows - 1) * s.stride_h + (s.kernel_h - 1) * s.dilate_y + 1 - 2 * s.pad_y;
  s.width = (columns - 1) * s.stride_w + (s.kernel_w - 1) * s.dilate_x + 1 - 2 * s.pad_x;
  s.pictures = random.Rare(2);
  return s;
}

// Weights lie output by output, `count` for each, and the bias follows them. With 12 inputs, 21
// outputs, one group and a 3x3 kernel that is 12 * 9 = 108 each and 2268 in all. Height and width
// enter the input blob only, so shapes that differ just in these get the same weights for the same
// seed.
LayerCase CaseOf(const Shape& s, uint32_t seed) {
  const int count = s.inputs / s.group * s.kernel_h * s.kernel_w;
  const Blob weights = Noise(1, s.outputs, 1, count, seed + 1);
  const Blob bias = Noise(1, 1, 1, s.outputs, seed + 2);
  std::string json = "{\"has_bias\":1";
  for (const auto& [key, value] : std::initializer_list<std::pair<const char*, int>>{
           {"output_channel", s.outputs},
           {"kernel_h", s.kernel_h},
           {"kernel_w", s.kernel_w},
           {"stride_h", s.stride_h},
           {"stride_w", s.stride_w},
           {"pad_y", s.pad_y},
           {"pad_x", s.pad_x},
           {"dilate_y", s.dilate_y},
           {"dilate_x", s.dilate_x},
           {"group", s.group},
           {"weight_data_size", s.outputs * count}}) {
    json += ",\"" + std::string(key) + "\":" + std::to_string(value);
  }
  return {"ConvolutionIrregularKernel",
          "",
          {Noise(s.pictures, s.inputs, s.height, s.width, seed)},
          {},
          Floats(weights.values) + Floats(bias.values),
          json + "}"};
}

TEST_F(AvxConvolution, AnyShapeGivesThePlainLayersResult) {
  Random random;
  for (uint32_t i = 0; i < 400; ++i) {
    const Shape shape = AnyShape(random);
    if (shape.height < 1 || shape.width < 1) continue;
    // CaseOf uses the seeds 3 * i to 3 * i + 2, so no two rounds share one.
    const LayerCase row = CaseOf(shape, 3 * i);
    std::vector<Blob> plain, fast;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, plain)) << row.json;
    ASSERT_EQ(ZEM_OK, RunNet(NetOf(row, ZEMRUNNINGMODE_AVX), row.inputs, fast)) << row.json;
    ExpectBlob(plain[0], fast[0], 1e-4);
    // Ends the test at the first shape with a failure and names it, instead of going on through
    // the rest.
    ASSERT_FALSE(HasFailure()) << row.json << " on " << shape.height << "x" << shape.width;
  }
}

// A layer may keep its weights in one kernel's order only, from which others must find theirs.
TEST_F(AvxConvolution, KeepsItsWeightsForOtherSizesAndInstructions) {
  for (const int kernel : {1, 3}) {
    const auto row_of = [&](int width) {
      // The stride is 1 for the 1x1 kernel and 2 for the 3x3 one. Only the width is left open, so
      // `row` and `narrow` describe the same layer with the same weights.
      return CaseOf(
          {12, 21, 1, kernel, kernel, kernel / 2 + 1, kernel / 2 + 1, 0, 0, 1, 1, 9, width, 1}, 1);
    };
    const LayerCase row = row_of(33), narrow = row_of(7);
    const auto check = [](const LayerCase& row, Engine& engine) {
      std::vector<Blob> plain, fast;
      ASSERT_EQ(ZEM_OK, RunNet(NetOf(row), row.inputs, plain));
      ASSERT_EQ(ZEM_OK, engine.Run(row.inputs, fast));
      ExpectBlob(plain[0], fast[0], 1e-4);
    };
    // One context for each block, so that no block finds what another left in a pool.
    const Context contexts[3];
    const Net net = NetOf(row, ZEMRUNNINGMODE_AVX);
    {
      Engine engine(contexts[0], net, row.inputs);
      check(row, engine);
      // The same engine goes through the vector types, so weights that it laid out for one have to
      // serve the next.
      WithEachVectorType([&](const char*) { check(row, engine); });
    }
    {
      Engine engine(contexts[1], net, row.inputs);
      check(row, engine);
      // Lasts until the block ends, so the check before it runs without it and the one after it
      // runs under it.
      const RuledOut avx2({ZEMRUNNINGMODE_AVX});
      check(row, engine);
    }
    {
      Engine engine(contexts[2], net, row.inputs);
      check(row, engine);
    }
    // The engine for 33 columns went with its block, and this one for 7 columns shares its
    // context.
    Engine next(contexts[2], net, narrow.inputs);  // with the same layer, from the pool
    check(narrow, next);
  }
}

// Any shape that the rule fits, unless one before it does.
Shape ShapeFor(const ConvRule& rule, int columns, Random& random) {
  Shape s = AnyShape(random);
  // Puts a rule's demand on one value: kAny keeps what was drawn, kUpTo4 draws anew from 1 to 4,
  // and any other number is taken as it is.
  const auto take = [&](int wanted, int& value) {
    if (wanted != ConvRule::kAny) value = wanted == ConvRule::kUpTo4 ? random.Rare(4) : wanted;
  };
  take(rule.kernel_w, s.kernel_w);
  // Makes at least half of the kernels square where the rule leaves the height open; a height that
  // the rule asks for still wins in the next line.
  if (random.Pick(0, 1)) s.kernel_h = s.kernel_w;
  take(rule.kernel_h, s.kernel_h);
  take(rule.stride_h, s.stride_h);
  take(rule.stride_w, s.stride_w);
  // A rule with a stem is held to its own dilation: 2 or 3 across if it is a dilated one,
  // otherwise 1 both ways. Rules without a stem keep what was drawn.
  if (*rule.stem) s.dilate_x = rule.dilated ? random.Pick(2, 3) : 1;
  if (*rule.stem && !rule.dilated) s.dilate_y = 1;
  if (rule.groups == ConvRule::kOne) s.group = 1;
  if (rule.groups == ConvRule::kDepthwise) s.inputs = s.outputs = s.group = random.Pick(2, 9);
  if (random.Pick(0, 2)) {
    s.pad_y = s.kernel_h / 2;
    s.pad_x = s.kernel_w / 2;
  }
  if (rule.width != ConvRule::kAny) s.pad_x = 0;
  // Cuts the inputs to the largest multiple of the group within 12, such as 10 for 5 groups, so
  // that they still divide evenly.
  s.inputs = std::min(s.inputs, 12 / s.group * s.group);
  // High enough for one row of output even without padding. The width aims at `columns` columns of
  // output, unless the rule demands a width of its own two lines below.
  s.height = random.Pick(0, 12) + (s.kernel_h - 1) * s.dilate_y + 1;
  s.width = (columns - 1) * s.stride_w + (s.kernel_w - 1) * s.dilate_x + 1 - 2 * s.pad_x;
  take(rule.width, s.width);
  return s;
}

// Planes between margins. Those and the rows' padding hold NaN.
struct Picture {
  static constexpr int kMargin = 16;

  // Rows start a multiple of 8 floats apart: 9 columns take 16 floats, of which 7 are padding. The
  // view points into `floats`, so that vector must not grow, and a copied Picture would still look
  // at the memory of the first.
  Picture(int n, int c, int h, int w) : floats(2 * kMargin + n * c * h * RoundUp(w, 8), NAN) {
    const int64_t row = RoundUp(w, 8);
    view = {{n, c, h, w}, 8, c * h * row, h * row, row, floats.data() + kMargin};
  }
  // Needs `floats` to have been filled with kMark beforehand; NaN is unequal to everything and
  // would always fail. The index counts from the front and from the back at once.
  bool MarginsAreKept() const {
    for (int i = 0; i < kMargin; ++i) {
      for (const float value : {floats[i], floats.rbegin()[i]}) {
        if (value != kMark) return false;
      }
    }
    return true;
  }

  static constexpr float kMark = 12345;
  std::vector<float> floats;
  ZEMBuffFp32Proxy view;
};

// The definition of a convolution, without the bias. `first` is where the inputs of the channel's
// group begin: with 8 inputs, 8 outputs and 4 groups, channel 5 is in group 5 / 2 = 2 and reads
// inputs 4 and 5. Places outside the picture are skipped, which equals padding with zeros.
double SumAt(const Shape& s, const ZEMBuffFp32Proxy& in, const float* weights, int picture,
             int channel, int y, int x) {
  const int inputs = s.inputs / s.group, first = channel / (s.outputs / s.group) * inputs;
  const int kernel = s.kernel_h * s.kernel_w;
  double sum = 0;
  for (int i = 0; i < kernel; ++i) {
    const int row = y * s.stride_h + i / s.kernel_w * s.dilate_y - s.pad_y;
    const int column = x * s.stride_w + i % s.kernel_w * s.dilate_x - s.pad_x;
    if (row < 0 || row >= in.h || column < 0 || column >= in.w) continue;
    for (int c = 0; c < inputs; ++c) {
      sum += double{weights[(channel * inputs + c) * kernel + i]} *
             in.row(picture, first + c, row)[column];
    }
  }
  return sum;
}

// Answers the rule that was taken.
const ConvRule& CheckAgainstDoubles(const Shape& s, ZEMRTResource& rt) {
  const ConvGeometry g = {s.kernel_h, s.kernel_w, s.stride_h, s.stride_w, s.pad_y,
                          s.pad_x,    s.dilate_y, s.dilate_x, s.group};
  Picture in(s.pictures, s.inputs, s.height, s.width);
  Picture out(s.pictures, s.outputs,
              (s.height + 2 * s.pad_y - (s.kernel_h - 1) * s.dilate_y - 1) / s.stride_h + 1,
              (s.width + 2 * s.pad_x - (s.kernel_w - 1) * s.dilate_x - 1) / s.stride_w + 1);
  // From here on the margins hold a value that can be compared.
  std::ranges::fill(out.floats, Picture::kMark);
  // Just the columns of each row are filled in, and the padding behind them keeps its NaN: a
  // routine that lets it into a sum gives NaN. Planes and pictures follow each other without gaps,
  // so one row number reaches them all.
  const Blob input = Noise(s.pictures, s.inputs, s.height, s.width);
  for (int r = 0; r < s.pictures * s.inputs * s.height; ++r)
    std::copy_n(&input.values[r * s.width], s.width, in.view.row(0, 0, r));
  Blob weights = Noise(s.outputs, s.inputs / s.group, s.kernel_h, s.kernel_w, 2);
  // Keeps the sums of high kernels small, as the tolerance below is absolute.
  for (float& weight : weights.values) weight /= s.kernel_h;
  Blob bias = Noise(1, 1, 1, s.outputs, 3);

  // A pointer whose deleter does nothing. The blob goes on owning the floats and therefore has to
  // outlive `forms`.
  const auto lent = [](Blob& blob) {
    return std::shared_ptr<float>(blob.values.data(), [](float*) {});
  };
  ConvForms forms;
  forms.MakeFrom({lent(weights), lent(bias), s.inputs, s.outputs, g, &GetKernels<ConvKernels>()});
  const ConvRule& rule = SelectConvAVXKernel(g, s.inputs, s.outputs, s.width);
  rule.routine(in.view, out.view, {g, &forms, &rt, 1});

  int wrong = 0;
  for (int r = 0; r < s.pictures * s.outputs * out.view.h; ++r) {
    // Takes a row number apart: with 2 pictures, 4 outputs and 10 rows to a plane, row 57 is in
    // plane 5, which is picture 1, channel 1, and there it is row 7.
    const int plane = r / out.view.h, channel = plane % s.outputs;
    for (int x = 0; x < out.view.w; ++x) {
      const double sum =
          bias.values[channel] +
          SumAt(s, in.view, weights.values.data(), plane / s.outputs, channel, r % out.view.h, x);
      // Written as "not less" so that NaN counts as wrong; every ordinary comparison with NaN is
      // false.
      wrong += !(std::abs(sum - out.view.row(0, 0, r)[x]) < 1e-4);
    }
  }
  EXPECT_EQ(0, wrong) << CaseOf(s, 0).json << " on " << s.height << "x" << s.width;
  EXPECT_TRUE(out.MarginsAreKept()) << CaseOf(s, 0).json << " on " << s.height << "x" << s.width;
  std::shared_ptr<float> weight = forms.source.weight;
  // Where the source weights can be given up, the forms have to bring them back bit by bit from
  // what they keep.
  if (forms.DropWeight(weight, std::ssize(weights.values))) {
    EXPECT_EQ(0,
              std::memcmp(forms.Weight().get(), weights.values.data(), 4 * weights.values.size()))
        << CaseOf(s, 0).json << " on " << s.height << "x" << s.width;
  }
  return rule;
}

TEST_F(AvxConvolution, EveryRuleGivesTheSumsOfDoublesWhateverThePaddingHolds) {
  const Resource resource;
  Random random;
  WithEachVectorType([&](const char* lanes) {
    SCOPED_TRACE(lanes);
    // Rules are told apart by address. The count at the end shows that each was chosen at least
    // once with this vector type. `random` runs on from one type to the next, so they don't see
    // the same shapes.
    std::set<const ConvRule*> reached;
    for (const ConvRule& rule : ConvRules()) {
      for (const int columns : {1, 2, 3, 7, 8, 9, 17, 57}) {
        const Shape s = ShapeFor(rule, columns, random);
        // Wide padding can leave no input column for a small result.
        if (s.width > 0) reached.insert(&CheckAgainstDoubles(s, *resource.rt()));
      }
    }
    EXPECT_EQ(ConvRules().size(), reached.size());
    // Tiles of 6 and of 8, with blocks of outputs that are full and that aren't.
    for (const int kernel : {3, 5}) {
      // The pictures are 3 columns wider than high, with padding of 1 above and 2 at the sides, so
      // mixed-up axes would show in the sums.
      for (const auto& [size, outputs] : {std::pair{8, 4}, {9, 44}, {12, 13}, {16, 9}, {23, 18}}) {
        CheckAgainstDoubles({11, outputs, 1, kernel, kernel, 1, 1, 1, 2, 1, 1, size, size + 3, 2},
                            *resource.rt());
      }
    }
    // Tiles of 4: rows that end in half a tile, and rows longer than a vector.
    CheckAgainstDoubles({19, 48, 1, 3, 3, 1, 1, 1, 2, 1, 1, 7, 7, 2}, *resource.rt());
    CheckAgainstDoubles({8, 16, 1, 3, 3, 1, 1, 1, 1, 1, 1, 2, 37, 1}, *resource.rt());
    CheckAgainstDoubles({64, 8, 1, 3, 3, 2, 1, 1, 0, 1, 1, 17, 300, 1}, *resource.rt());  // strips
    // Few tiles and many weights, whose last are made for half as many outputs as the others.
    CheckAgainstDoubles({36, 1832, 1, 3, 3, 1, 1, 1, 1, 1, 1, 9, 14, 1}, *resource.rt());
  });
}

// Rows of every width up to several vectors, in strips, with what a layer behind may leave to them.
TEST_F(AvxConvolution, DepthwiseStripsHaveTheBitsOfOtherLanes) {
  if (!UseAvx512()) GTEST_SKIP() << "the processor lacks AVX-512";
  constexpr int kChannels = 2, kHeight = 15;
  // `others` holds four runs of kChannels values: one that goes into each job, two for the scale
  // and one for the slopes.
  const Blob weights = Noise(1, 1, kChannels, 25), others = Noise(1, 1, 1, 4 * kChannels, 2);
  const float* const each = others.values.data();
  const std::vector<float> zeros(256);
  for (const auto& [stride, pad] : {std::pair{1, 2}, {2, 0}, {2, 1}, {2, 2}, {2, 3}}) {
    for (int width = 1; width <= 115; ++width) {
      // With a kernel of 5, 20 columns at stride 2 and padding 1 give (20 + 2 - 5) / 2 + 1 = 9.
      const int columns = (width + 2 * pad - 5) / stride + 1;
      if (columns < 1) continue;
      // With 2 rows of padding above and below, this height gives exactly kHeight rows of output:
      // at stride 2 it is 29, and (29 + 4 - 5) / 2 + 1 = 15.
      Picture in(1, kChannels, (kHeight - 1) * stride + 1, width);
      const Blob input = Noise(1, kChannels, in.view.h, width, width);
      for (int r = 0; r < kChannels * in.view.h; ++r)
        std::copy_n(&input.values[r * width], width, in.view.row(0, 0, r));
      ConvJob job = {{5, 5, stride, stride, 2, pad, 1, 1, kChannels},
                     in.view,
                     {},
                     0,
                     weights.values.data(),
                     each,
                     {}};
      // Odd widths also get a scale and slopes as a last step; even ones do without.
      if (width % 2) {
        job.last.scale_count = 1;
        job.last.scales[0] = {each + kChannels, each + 2 * kChannels};
        job.last.activation = LastStep::kSlopes;
        job.last.slopes = each + 3 * kChannels;
      }
      Picture whole(1, kChannels, kHeight, columns);
      job.out = whole.view;
      ConvKernels::kFma.depthwise(job, zeros.data());
      // The reference is made in one go, the other result in two strips. Each strip has a picture
      // of its own, so its row 0 is row `first` of the whole, which job.first tells the kernel.
      for (const Band strip : {Band{0, 8}, Band{8, 15}}) {
        Picture part(1, kChannels, strip.end - strip.first, columns);
        std::ranges::fill(part.floats, Picture::kMark);
        job.out = part.view;
        job.first = strip.first;
        ConvKernels::kAvx512.depthwise(job, zeros.data());
        int wrong = !part.MarginsAreKept();
        for (int c = 0; c < kChannels; ++c) {
          for (int y = 0; y < part.view.h; ++y) {
            // Bits are compared, so 0 and -0 differ. The rows' padding is left out, because the
            // two pictures were filled with different values there.
            wrong += 0 != std::memcmp(part.view.row(0, c, y), whole.view.row(0, c, strip.first + y),
                                      columns * sizeof(float));
          }
        }
        ASSERT_EQ(0, wrong) << width << " columns, stride " << stride << ", padding " << pad;
      }
    }
  }
}

TEST_F(AvxConvolution, APooledNetServesAnyWidthAsANewOneDoes) {
  const Context context;
  for (const int kernel_w : {1, 3}) {
    // The widths go up and down again, so that what was sized for 300 columns meets 5 and 1, and
    // the other way round. The weights are the same each time.
    for (const int width : {1, 300, 5, 1, 40}) {
      const LayerCase row =
          CaseOf({8, 8, 1, 3, kernel_w, 1, 1, 1, kernel_w / 2, 1, 1, 12, width, 1}, 1);
      const Net net = NetOf(row, ZEMRUNNINGMODE_AVX);
      std::vector<Blob> fresh, pooled;
      ASSERT_EQ(ZEM_OK, RunNet(net, row.inputs, fresh));
      // The engine is a temporary and ends with this statement, before the next width asks the
      // same context for one.
      ASSERT_EQ(ZEM_OK, Engine(context, net, row.inputs).Run(row.inputs, pooled));
      EXPECT_EQ(fresh[0].values, pooled[0].values) << width;
    }
  }
}

TEST_F(AvxConvolution, ASingleColumnGetsItsSidePadding) {
  // The input is one column of three rows and the padding is at the sides. The middle result is 1
  // * 1 + 2 * 10 + 3 * 100 plus the bias of 0.5; the columns beside it see nothing but padding and
  // hold the bias alone.
  CheckLayers({{"ConvolutionIrregularKernel",
                "1 3 1 1 0 1 1 1 1 3",
                {{1, 1, 3, 1, {1, 2, 3}}},
                {{1, 1, 1, 3, {0.5, 321.5, 0.5}}},
                Floats({1, 10, 100, 0.5})}});
}

// A text description has one stride for both axes, also for sound.
TEST_F(AvxConvolution, LargeStridesNeedNoLargeScratch) {
  // The kernel is one row high, yet the stride is 256 down as well as across. This shape has to
  // count as modest; the other two below may be refused, and are then passed over.
  const ConvGeometry sound = {1, 512, 256, 256, 0, 0, 1, 1, 1};
  EXPECT_TRUE(IsModest(sound));
  for (const ConvGeometry& g :
       {sound, {512, 512, 256, 256, 0, 0, 1, 1, 1}, {2, 2, 512, 512, 0, 0, 511, 511, 1}}) {
    if (!IsModest(g)) continue;
    // The data pointers are null, so the plan has to come from sizes alone. In the last geometry a
    // kernel of 2 with dilation 511 spans 1 + 511 = 512, just the picture's width.
    const ZEMBuffFp32Proxy in = {{1, 1, 512, 512}, 8, 512 * 512, 512 * 512, 512, nullptr};
    const ZEMBuffFp32Proxy out = {{1, 1, 1, 1}, 8, 8, 8, 8, nullptr};
    TapPlaces taps;
    // 1 << 18 is 512 * 512, the number of values in the input plane.
    EXPECT_LT(StripPlan({g, in, out, 0, nullptr, nullptr, {}}, false, 1, taps).scratch, 1 << 18);
  }
}

TEST_F(AvxConvolution, BearsAnyThreadCount) {
  // One output, a 2x2 kernel and weights of 1, so the result is 1 + 2 + 3 + 4 = 10 both with float
  // weights and with weights of one byte.
  const LayerCase row = {"Convolution", "1 2 1 0 0 1 4", {{1, 1, 2, 2, {1, 2, 3, 4}}}, {}};
  Net floats = NetOf(row, ZEMRUNNINGMODE_AVX);
  floats.weights = Word(0) + Floats({1, 1, 1, 1});
  Net codes = NetOf(With(row, {.weights = {1}}), ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32);
  codes.weights = Bytes({1, 1, 1, 1});
  for (Net* net : {&floats, &codes}) {
    // The largest 32-bit int: a sum or product formed from this thread count in 32 bits would
    // overflow.
    net->hyper = R"({"hyperparam_set": [{"filter": {},
        "layers": [{"layer_name": "layer", "cpu_thread_size": 2147483647}]}]})";
    std::vector<Blob> outputs;
    ASSERT_EQ(ZEM_OK, RunNet(*net, row.inputs, outputs));
    ExpectBlob({1, 1, 1, 1, {10}}, outputs[0]);
  }
}

TEST_F(AvxConvolution, EveryRuleIsReachedUnderItsName) {
  // The choice depends on the width as well as on the geometry: a 1x1 kernel at stride 1 without
  // padding takes "ConvAVXKx1W1FMA" for 1 column and "ConvAVX1x1S1MTFMA" for 9. An empty name is
  // also an answer, here for a stride of 5 and for a dilated 5x5 kernel.
  const struct {
    ConvGeometry geometry;  // kernel, stride, pad, dilation, groups of 8 channels
    int width;
    const char* name;
  } cases[] = {
      {{3, 3, 1, 1, 0, 0, 1, 2, 1}, 9, "ConvAVX3x3S1DilFMA"},
      {{3, 3, 1, 1, 0, 0, 2, 2, 8}, 9, "ConvAVX3x3S1DilDWFMA"},
      {{3, 1, 1, 1, 0, 0, 2, 1, 1}, 1, "ConvAVX3x1W1S1DilAVX"},
      {{1, 3, 1, 1, 0, 0, 1, 2, 1}, 9, "ConvAVX1x3S1DilFMA"},
      {{1, 7, 1, 1, 0, 0, 1, 2, 1}, 19, "ConvAVX1x7S1DilFMA"},
      {{3, 1, 2, 1, 0, 0, 1, 1, 8}, 1, "ConvAVXKx1W1DWFMA"},
      {{2, 1, 1, 1, 0, 0, 1, 1, 2}, 1, "ConvAVX2x1W1FMA"},
      {{3, 1, 1, 1, 1, 0, 1, 1, 1}, 1, "ConvAVX3x1W1FMA"},
      {{1, 1, 1, 1, 0, 0, 1, 1, 1}, 1, "ConvAVXKx1W1FMA"},
      {{2, 1, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX2x1S1FMA"},
      {{3, 1, 1, 1, 0, 1, 1, 1, 1}, 1, "ConvAVX3x1S1FMA"},
      {{1, 1, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x1S1MTFMA"},
      {{1, 1, 2, 2, 0, 0, 1, 1, 1}, 9, "ConvAVX1x1S2FMA"},
      {{1, 1, 1, 4, 0, 0, 1, 1, 1}, 9, "ConvAVXKx1SW4FMA"},
      {{3, 2, 2, 1, 0, 0, 1, 1, 1}, 2, "ConvAVX3x2W2S2AVX"},
      {{3, 2, 1, 1, 0, 0, 1, 1, 1}, 3, "ConvAVX3x2W3S1AVX"},
      {{3, 3, 1, 1, 1, 1, 1, 1, 1}, 9, "ConvAVX3x3S1FMA"},
      {{3, 3, 2, 2, 1, 1, 1, 1, 1}, 9, "ConvAVX3x3S2FMA"},
      {{3, 3, 1, 1, 1, 1, 1, 1, 8}, 9, "ConvAVX3x3S1DWFMA"},
      {{3, 3, 2, 2, 1, 1, 1, 1, 8}, 9, "ConvAVX3x3S2DWFMA"},
      {{1, 3, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x3S1FMA"},
      {{1, 3, 2, 1, 0, 0, 1, 1, 1}, 9, "ConvAVXKx3SW1FMA"},
      {{5, 5, 1, 1, 2, 2, 1, 1, 8}, 9, "ConvAVX5x5S1DWFMA"},
      {{5, 5, 2, 2, 2, 2, 1, 1, 8}, 9, "ConvAVX5x5S2DWFMA"},
      {{1, 5, 1, 2, 0, 0, 1, 1, 1}, 9, "ConvAVX1x5SW2FMA"},
      {{5, 5, 1, 2, 2, 2, 1, 1, 8}, 9, "ConvAVXKx5SW2FMA"},
      {{1, 7, 1, 1, 0, 0, 1, 1, 1}, 9, "ConvAVX1x7S1FMA"},
      {{7, 7, 3, 3, 0, 0, 1, 1, 1}, 9, "ConvAVXKx7SW3FMA"},
      {{3, 3, 5, 5, 0, 0, 1, 1, 1}, 9, ""},
      {{5, 5, 1, 1, 0, 0, 2, 2, 1}, 9, ""},
  };
  std::set<const ConvRule*> reached;
  for (const auto& c : cases) {
    const ConvRule& rule = SelectConvAVXKernel(c.geometry, 8, 8, c.width);
    EXPECT_EQ(c.name, rule.Name(c.geometry, true, true));
    reached.insert(&rule);
  }
  // A rule that is added needs a row in the table. One that an earlier rule always hides makes
  // this fail too.
  EXPECT_EQ(ConvRules().size(), reached.size());
  const ConvGeometry points = {1, 1, 1, 1, 0, 0, 1, 1, 1};
  // The flags change the name within one rule: MT and FMA with both set, ST and AVX with neither.
  EXPECT_EQ("ConvAVX1x1S1STAVX", SelectConvAVXKernel(points, 8, 8, 9).Name(points, false, false));
}

TEST_F(AvxConvolution, BiasSubsamplingAndProductMakeALayerAtStride2) {
  // Each input value is its own index, with rows 8 and planes 24 apart, so it tells its place: 26
  // is channel 1, row 0, column 2.
  std::vector<float> input(2 * 3 * 8), matrix(2 * 2 * 8), output(16, NAN);
  for (size_t i = 0; i < input.size(); ++i) input[i] = static_cast<float>(i);
  const ZEMBuffFp32Proxy in = {{1, 2, 3, 5}, 8, 48, 24, 8, input.data()};
  const ZEMBuffFp32Proxy columns = {{1, 2, 2, 3}, 8, 32, 16, 8, matrix.data()};
  const ZEMBuffFp32Proxy out = {{1, 1, 2, 3}, 8, 16, 16, 8, output.data()};
  const float weights[] = {1, 100};
  ConvForms forms;
  forms.bias = {0.5};
  ConvAVXState state = {{1, 1, 2, 2, 0, 0, 1, 1, 1}, &forms, nullptr, 1};

  // The bias has to come first: it replaces the NaN in the output, and the product is then added
  // to what is there.
  EXPECT_EQ(ZEM_OK, FillConvOutputWithBias(state, in, out, false));
  EXPECT_EQ(ZEM_OK, ConvAVXIm2col(in, columns, state));
  // A width of 12 has to be refused before anything is added, or the sums below would hold part of
  // the product twice.
  EXPECT_EQ(ZEM_INVALID_ARGUMENT,
            ZEMgemm_avx(weights, columns.data, out.data, 1, 12, 2, 2, 16, 16, nullptr));
  EXPECT_EQ(ZEM_OK, ZEMgemm_avx(weights, columns.data, out.data, 1, 16, 2, 2, 16, 16, nullptr));
  // Result column 1 is input column 2, with 2 and 26 in the two channels. Output 10 is row 1,
  // column 2, which is row 2, column 4 of the input: 2 * 8 + 4 = 20, and 44 a plane further.
  // Output 15 lies in the row's padding, where just the bias arrives.
  EXPECT_EQ(0.5 + 2 + 100 * 26, output[1]);
  EXPECT_EQ(0.5 + 20 + 100 * 44, output[10]);
  EXPECT_EQ(0.5, output[15]);
  // Now the strides are 1 down and 2 across, which the copy has to refuse.
  state.stride_h = 1;
  EXPECT_EQ(ZEM_FAILED, ConvAVXIm2col(in, columns, state));
}

// The address sanitizer sees loads that pass the matrices' ends.
TEST_F(AvxConvolution, AProductOfAnyWidthReadsItsMatricesOnly) {
  constexpr int kOutputs = 3, kInputs = 5;
  const Blob weights = Noise(1, 1, kOutputs, kInputs);
  WithEachVectorType([&](const char* lanes) {
    SCOPED_TRACE(lanes);
    for (int columns = 8; columns <= 120; columns += 8) {
      const Blob in = Noise(1, 1, kInputs, columns, 2);
      // Starts at 1 and not at 0, so a product that overwrites the output instead of adding to it
      // is noticed. The matrices have no spare floats behind their last row.
      std::vector<float> out(kOutputs * columns, 1);
      ASSERT_EQ(ZEM_OK, ZEMgemm_avx(weights.values.data(), in.values.data(), out.data(), kOutputs,
                                    columns, kInputs, kInputs, columns, columns, nullptr));
      for (int i = 0; i < kOutputs * columns; ++i) {
        double sum = 1;
        for (int k = 0; k < kInputs; ++k)
          sum += double{weights.values[i / columns * kInputs + k]} *
                 in.values[k * columns + i % columns];
        ASSERT_NEAR(sum, out[i], 1e-5) << columns << " columns";
      }
    }
  });
}

// ---- whole nets

struct Layer {
  // One convolution of a net and what follows it. The inputs aren't given: NetOf takes them from
  // the layer before. A depthwise layer has one group for each of these, so the lists repeat the
  // previous number of outputs for it.
  int outputs, kernel, stride;
  bool depthwise = false;
  bool pool = false;
};

// Writes the net as text, one line for each layer, with `from` naming the blob that the next layer
// reads. The weights are appended in the same order as the convolutions, which has to stay so, as
// they carry no names.
Net NetOf(int channels, const std::vector<Layer>& layers, ZEMRunningMode_ mode) {
  Net net{"Input in 0 1 in\n", {"in"}, {}, "", mode, true};
  std::string from = "in";
  uint32_t seed = 1;
  const auto add = [&](const std::string& type, const std::string& params) {
    const std::string to = "b" + std::to_string(++seed);
    net.text += type + " " + to + " 1 1 " + from + " " + to + " " + params + "\n";
    from = to;
  };
  for (const Layer& layer : layers) {
    const int group = layer.depthwise ? channels : 1;
    // Weights for one output. For {32, 3, 1} on 3 channels these are 3 * 9 = 27, and the line's
    // numbers become 32 3 1 1 1 1 864: outputs, kernel, stride, padding, bias, group and all
    // weights.
    const int products = channels / group * layer.kernel * layer.kernel;
    std::string params;
    for (const int value : {layer.outputs, layer.kernel, layer.stride, layer.kernel / 2, 1, group,
                            layer.outputs * products}) {
      params += std::to_string(value) + " ";
    }
    add("Convolution", params);
    Blob weights = Noise(1, layer.outputs, 1, products, seed);
    // A sum of random products grows with the root of their number, so the weights shrink by it:
    // 27 products give a factor of about 0.47. Values thus keep roughly their size through many
    // layers.
    for (float& weight : weights.values) weight *= std::sqrt(6.0f / products);
    net.weights +=
        Word(0) + Floats(weights.values) + Floats(Noise(1, 1, 1, layer.outputs, seed).values);
    if (!layer.depthwise) add("ReLU", "0.1");
    if (layer.pool) add("Pooling", "0 2 2 0 0");
    channels = layer.outputs;
  }
  net.outputs = {from};
  return net;
}

// The same engine runs three times and the last result counts, so anything that the first run
// changes in it, such as prepared weights, is covered too. If no output came, the failed
// expectation is on record and an empty blob goes back.
Blob OutputOf(const Net& net, int threads, const Blob& input) {
  const Context context(threads);
  Engine engine(context, net, {input});
  std::vector<Blob> outputs;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(ZEM_OK, engine.Run({input}, outputs));
  return outputs.empty() ? Blob{} : outputs[0];
}

// Stricter than ==, which takes 0 and -0 for equal. The sizes are compared first, so memcmp stays
// within both.
bool SameBits(const Blob& a, const Blob& b) {
  return a.values.size() == b.values.size() &&
         std::memcmp(a.values.data(), b.values.data(), a.values.size() * sizeof(float)) == 0;
}

TEST_F(AvxConvolution, ADeconvolutionHasTheSameBitsWithAnyNumberOfThreads) {
  // With 16 inputs, 12 outputs and a 4x4 kernel there are 16 * 12 * 16 = 3072 weights, the last
  // number of the line.
  const LayerCase row = {"Deconvolution",
                         "12 4 2 1 1 1 3072",
                         {Noise(2, 16, 37, 161)},  // several strips in a band
                         {},
                         Floats(Noise(1, 1, 1, 3085).values)};
  // One thread's result is first held to the plain layer's within a tolerance; after that three
  // threads have to match it exactly.
  const Blob one = OutputOf(NetOf(row, ZEMRUNNINGMODE_AVX), 1, row.inputs[0]);
  ExpectBlob(OutputOf(NetOf(row), 1, row.inputs[0]), one, 1e-4);
  EXPECT_TRUE(SameBits(one, OutputOf(NetOf(row, ZEMRUNNINGMODE_AVX), 3, row.inputs[0])));
}

TEST_F(AvxConvolution, ErrorsStaySmallThroughSeveralDozenLayers) {
  std::vector<Layer> layers;
  // Nine rounds of four convolutions make 36. Each round ends with 8 channels, which the next one
  // starts from.
  for (int i = 0; i < 9; ++i)
    layers.insert(layers.end(), {{12, 3, 1}, {12, 3, 1, true}, {16, 1, 1}, {8, 5, 1}});
  const Blob input = Noise(1, 3, 24, 24);
  const Blob plain = OutputOf(NetOf(3, layers, ZEMRUNNINGMODE_C), 1, input);
  const Blob fast = OutputOf(NetOf(3, layers, ZEMRUNNINGMODE_AVX), 8, input);
  ASSERT_EQ(plain.values.size(), fast.values.size());
  // The tolerance follows the size of the results, as rounding errors do.
  const float largest = std::ranges::max(plain.values);
  for (size_t i = 0; i < plain.values.size(); ++i)
    ASSERT_NEAR(plain.values[i], fast.values[i], 1e-4 * largest);
}

TEST_F(AvxConvolution, SameBitsWithAnyNumberOfThreadsAndLanes) {
  const struct {
    // `pictures` stands last and has a default, so rows with one picture can leave it out.
    int channels, height, width;
    std::vector<Layer> layers;
    int pictures = 1;
  } kNets[] = {
      {3, 64, 61, {{32, 3, 1}, {32, 3, 1}, {32, 5, 1}, {16, 1, 1}, {12, 3, 1}}},
      {3,
       150,
       131,
       {{16, 3, 1, false, true},
        {16, 3, 1, true},
        {32, 1, 1, false, true},
        {32, 3, 2, true},
        {32, 5, 1, true},
        {64, 1, 1, false, true},
        {64, 3, 1, true},
        {24, 1, 1}}},
      {1, 5, 257, {{16, 3, 1}, {32, 3, 2}, {32, 3, 1}}},
      {64, 7, 7, {{128, 3, 1}, {128, 3, 1}, {10, 1, 1}}},
      {96, 7, 8, {{96, 3, 1}}, 2},  // bands share the few rows of small tiles
      {16, 100, 330, {{16, 3, 2}}},  // packed strips, several in a band
      // Bands take output channels, or groups.
      {64, 14, 14, {{128, 3, 1}}},
      {256, 12, 11, {{256, 3, 1}, {48, 3, 1}}},  // and then rows of small tiles
      {272, 18, 23, {{272, 3, 1}}},              // weights that are made on every run
      {64, 18, 20, {{104, 3, 2}}},
      {128, 6, 5, {{120, 3, 2}}},
      {480, 12, 9, {{480, 5, 2, true}}},
      {192, 7, 6, {{192, 5, 1, true}, {192, 1, 1}, {192, 3, 2, true}, {136, 1, 1}}, 2},
      {64, 4, 600, {{64, 3, 1, true}, {64, 1, 1, false, true}}},  // rows too long to hand on
      // Rows of up to 12 columns, moved together where they lie and through scratch memory.
      {40, 23, 12, {{40, 5, 1, true}, {69, 1, 1}, {600, 1, 1}, {36, 1, 1}}, 2},
      {900, 10, 10, {{61, 1, 1}}},
      // Long rows, and two in a vector.
      {32, 29, 90, {{32, 5, 1, true}, {32, 3, 1, true}}},
      {256, 77, 7, {{256, 5, 1, true}, {256, 3, 1, true}, {64, 1, 1}}},
      {256, 75, 15, {{256, 3, 2, true}, {256, 5, 2, true}, {64, 1, 1}}},
  };
  // The result of one thread is the reference. It is compared with plain C once, within 1e-3, and
  // the other runs are then compared with it by their bits. A difference there means that a border
  // between bands or strips, or the number of lanes, changed the rounding.
  for (const auto& row : kNets) {
    const Blob input = Noise(row.pictures, row.channels, row.height, row.width);
    const Net net = NetOf(row.channels, row.layers, ZEMRUNNINGMODE_AVX);
    const Blob one = OutputOf(net, 1, input);
    ExpectBlob(OutputOf(NetOf(row.channels, row.layers, ZEMRUNNINGMODE_C), 1, input), one, 1e-3);
    for (const int threads : {2, 3, 8}) EXPECT_TRUE(SameBits(one, OutputOf(net, threads, input)));
    // Made after the runs above and kept until the end of this round, so the next net starts
    // without it again. The reference isn't computed anew: the runs under it have to give the bits
    // from before.
    const RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    for (const int threads : {1, 4}) EXPECT_TRUE(SameBits(one, OutputOf(net, threads, input)));
  }
}

}  // namespace
}  // namespace zem::test
