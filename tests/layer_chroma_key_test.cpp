/*
 * Checks the chroma key layers and related image filters: distances from a key colour, the alpha
 * and colour ramps made from them, and smoothing. Expected values come from hand-worked numbers,
 * from Distances, which computes the formula again in double, or from the plain mode,
 * ZEMRUNNINGMODE_C, with which the other modes are compared. Further tests change settings of a
 * live engine between frames, ask the loaders and the shape query to refuse bad input, and call
 * one AVX kernel directly.
 */
#include <algorithm>
#include <array>
#include <iterator>
#include <sstream>

#include <json/value.h>

#include "layers/avx/kernels/effects.h"
#include "net/json_document.h"
#include "tests/blob_tensor.h"
#include "tests/device_support.h"
#include "tests/effect_support.h"
#include "tests/test_support.h"
#include "zem/layers/avx/zemckuvdistance_avx.h"
#include "zem/net/zemlayerreg.h"

namespace zem::test {
namespace {

using Color = std::array<double, 3>;

constexpr char kGreen[] = R"({"r": 0, "g": 255, "b": 0, "kernel_w": 3, "kernel_h": 3})";
// The weights differ from left to right and from top to bottom, so a kernel applied mirrored or
// shifted changes the result.
const std::vector<float> kUneven =
    InHalves({1, 1, 3, 3, {0.1f, 0.2f, 0, -0.1f, 0.4f, 0.1f, 0.05f, 0.15f, 0.1f}}).values;

// Gives the hue in radians. For green, (0, 255, 0), g is the largest, so sixths is 0 / 255 + 2 = 2
// and the result 2 * pi / 3, or 120 degrees. Reds with more blue than green come out negative,
// which does no harm because the callers only take cosines.
double HueOf(const Color& color) {
  const auto [r, g, b] = color;
  const auto [least, most] = std::minmax({r, g, b});
  // Greys have no hue, and the division below would be 0 / 0.
  if (least == most) return 0;
  const double sixths = r == most   ? (g - b) / (most - least)
                        : g == most ? (b - r) / (most - least) + 2
                                    : (r - g) / (most - least) + 4;
  return sixths * M_PI / 3;
}

// Works out the expected map for the first picture of a batch, whose r, g and b planes lie one
// after another. Take key green and pixel red: the two chroma terms are 0.2379 and 0.8382, the
// root of their squares' sum is 0.8713, and 0.7 times that is 0.6099. The hues are 120 degrees
// apart, so turn is 1.5 * 0.02 = 0.03 and the sum 0.6399, the number in KnownValues.
Blob Distances(const Blob& picture, const Color& key, double luma, double hue, bool suv) {
  Blob map = {1, 1, picture.h, picture.w, {}};
  const size_t size = picture.h * picture.w;
  for (size_t i = 0; i < size; ++i) {
    const Color p = {picture.values[i], picture.values[size + i], picture.values[2 * size + i]};
    const auto apart = [&](double r, double g, double b) {
      return std::pow((r * (p[0] - key[0]) + g * (p[1] - key[1]) + b * (p[2] - key[2])) / 255, 2);
    };
    const double chroma =
        apart(-0.100644, -0.338572, 0.439216) + apart(0.439216, -0.398942, -0.040274);
    // luma shifts weight from the chroma terms to the brightness term; at 0 brightness doesn't
    // count.
    const double d = std::sqrt(chroma * (1 - luma) + apart(0.182586, 0.614231, 0.062007) * luma);
    // The suv form uses the key's hue alone, so its turn is the same for every pixel. A pixel
    // equal to a green key therefore gets 1.5 * 0.0175 = 0.02625 and not 0.
    const double turn =
        suv ? (1 - std::cos(HueOf(key))) * 0.0175 : (1 - std::cos(HueOf(p) - HueOf(key))) * 0.02;
    map.values.push_back(0.7 * d + turn * hue);
  }
  return map;
}

// Only the plain form cuts pixels to bytes, so the forms differ on fractions.
LayerCase OnWholeValues(LayerCase row) {
  row.pixels = true;
  return row;
}

TEST(ChromaKey, KnownValues) {
  const Blob green_red = {1, 3, 1, 2, {0, 255, 255, 0, 0, 0}};
  // The filter's kernel doubles the centre and adds the right neighbour. From the distances 0 and
  // 0.6399 it makes 0.6399 and 1.2798, so a neighbour outside the picture counts as 0.
  CheckLayers(
      {OnWholeValues(
           {"CKUVDistance", Ten("0 255 0"), {green_red}, {{1, 1, 1, 2, {0, 0.6399f}}}, "", kGreen}),
       OnWholeValues({"CKSUVDistance",
                      Ten("0 255 0"),
                      {green_red},
                      {{1, 1, 1, 2, {0.02625f, 0.63615f}}},
                      "",
                      kGreen}),
       OnWholeValues({"CKUVDistanceFilter",
                      "",
                      {green_red},
                      {{1, 1, 1, 2, {0.6399f, 1.2798f}}},
                      Floats({0, 0, 0, 0, 2, 1, 0, 0, 0}),
                      kGreen})},
      2e-4);
  const std::string ramps = R"({"similarity": 0.3, "smoothness": 0.4, "spill": 0.2})";
  // With similarity 0.3 and smoothness 0.4, a distance of 0.5 gives (0.5 - 0.3) / 0.4 = 0.5, and
  // 0.5^1.5 * 255 = 90.156. The colour ramp divides by spill instead: 0.375 gives 0.075 / 0.2 =
  // 0.375, to the power 1.5 about 0.2296, the share of colour kept against the grey 54.213. Its
  // map has four columns for three pixels, and the last is ignored. CKAlphaMap is linear between
  // its bounds, and equal bounds make a step.
  CheckLayers({
      {"CKAlphaAdjust",
       Ten("0.3 0.4 0.2"),
       {{1, 1, 1, 6, {-4, 0.3f, 0.5f, 0.7f, 9, NAN}}},
       {{1, 1, 1, 6, {0, 0, 90.156f, 255, 255, NAN}}},
       "",
       ramps,
       {{{std::begin(kDeviceModes), std::end(kDeviceModes)},
         ZEM_OK,
         {{1, 1, 1, 6, {0, 0, 90.156f, 255, 255, 0}}}}}},
      {"CKAlphaAdjust", Ten("0.5 1e-44 1"), {{1, 1, 1, 2, {0.5f, 0.6f}}}, {{1, 1, 1, 2, {0, 255}}}},
      {"CKColorAdjust",
       Ten("0.3 0.4 0.2"),
       {{1, 3, 1, 3, {255, 255, 10, 0, 0, 20, 0, 0, 30}}, {1, 1, 1, 4, {0.1f, 0.375f, 0.5f, 7}}},
       {{1,
         4,
         1,
         3,
         {54.213f, 100.32166f, 10, 54.213f, 41.76354f, 20, 54.213f, 41.76354f, 30, 0, 20.70342f,
          90.156f}}},
       "",
       ramps},
      {"CKAlphaMap",
       "0.7 0.3",
       {{1, 3, 1, 2, {70, 76.5f, 127.5f, 178.5f, 200, NAN}}},
       {{1, 3, 1, 2, {0, 0, 127.5f, 255, 255, 255}}},
       "",
       R"({"upper": 0.7, "lower": 0.3})"},
      {"CKAlphaMap", "0.5 0.5", {{1, 1, 1, 3, {127, 127.5f, 128}}}, {{1, 1, 1, 3, {0, 255, 255}}}},
  });
  ZEMCKUVDistance layer;
  EXPECT_EQ(ZEM_OK, layer.set_chroma_color(0, 255, 0));
  // The layer gives its hue in degrees, unlike HueOf.
  EXPECT_FLOAT_EQ(120, layer.get_h_value());
}

TEST(ImageEffects, EveryModeAgreesWithThePlainOne) {
  const std::string both =
      R"({"frame_len": 2, "kernel_w": 3, "kernel_h": 3, "upper": 0.9, "lower": 0.1})";
  // An AVX register holds 8 floats, so 7, 8 and 9 lie just below, at and just above one full step.
  // Widths 1 and 3 are no wider than the 3 x 3 kernels.
  for (const int w : {1, 3, 7, 8, 9, 50}) {
    const int h = w == 50 ? 170 : 5;  // enough to be dealt to threads
    const Blob rgb = Picture(2, 3, h, w), map = Picture(2, 1, h, w),
               near = InHalves(Noise(2, 1, h, w));
    const Blob frame = Picture(1, 1, h, w), shares = {1, 1, 1, 2, {0.75f, 0.25f}};
    const std::pair<LayerCase, double> rows[] = {
        {{"CKUVDistance", Ten("30 200 90"), {rgb}, {}}, 2e-4},
        {{"CKUVDistanceFilter", "", {rgb}, {}, Floats(kUneven), kGreen}, 2e-4},
        {{"CKSUVDistance", Ten("30 200 90"), {rgb}, {}}, 0},
        {{"CKAlphaAdjust", Ten("0.1 0.6 0.3"), {near}, {}}, 0},
        {{"CKColorAdjust", Ten("0.1 0.6 0.3"), {rgb, near}, {}}, 0},
        {{"CKAlphaMap", "0.8 0.1", {rgb}, {}}, 0},
        {{"Filter", "3 3", {rgb}, {}, Floats(kUneven)}, 0},
        {{"FilterNorm", "3 3 0.9 0.1", {map}, {}, Floats(kUneven)}, 0},
        {{"FrameSmooth", "2 0", {frame, shares}, {}}, 0},
        {{"FrameSmoothfn", "", {frame, shares}, {}, Floats(kUneven), both}, 0},
        {{"BilateralFilter", "3 50 2 0 0 3 0 0", {frame}, {}}, 0},
        {{"ConnectComponentsLabeling", "", {Picture(1, 1, 5, w)}, {}}, 0},
    };
    for (const auto& entry : rows) {
      SCOPED_TRACE(entry.first.type + ", width " + std::to_string(w));
      InEachMode([&](const TestedMode& tested) {
        // The plain mode is the reference, so comparing it with itself would prove nothing.
        if (tested.mode == ZEMRUNNINGMODE_C) return;
        // A copy, because ImagesFor changes the inputs for this mode and the next mode must start
        // from the original row.
        LayerCase row = entry.first;
        for (Blob& input : row.inputs) input = ImagesFor(tested.mode, input);
        // The reference gets the same converted inputs as the tested mode. The large picture runs
        // with 3 threads, the others with 1, and the looser of the row's and the mode's tolerance
        // applies.
        ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_C), OutputOf(row, tested.mode, w == 50 ? 3 : 1),
                   std::max(entry.second, tested.tolerance));
      });
    }
  }
}

TEST(ChromaKey, ConfigHoldsFromTheNextFrameOrChangesNothing) {
  const Blob picture = Picture(1, 3, 2, 270);  // rows are computed in pieces of 256
  // None of these may change the key or the weights. Texts that aren't an object with all of r, g
  // and b are accepted and ignored, even if they carry a luma_weight. A full set with one bad
  // value is refused as a whole: 4294967296 is 2^32 and would be 0 if cut to 32 bits, and a bad
  // h_weight also keeps the good colour from being used.
  const std::pair<std::string, ZEMErrorCode_> idle[] = {
      {"", ZEM_OK},
      {"green", ZEM_OK},
      {"[1, 2, 3]", ZEM_OK},
      {"7", ZEM_OK},
      {std::string(2000, '['), ZEM_OK},
      {R"({"r": 1, "g": 2, "luma_weight": 1})", ZEM_OK},
      {R"({"r": 256, "g": 2, "b": 3})", ZEM_INVALID_ARGUMENT},
      {R"({"r": 1, "g": -1, "b": 3})", ZEM_INVALID_ARGUMENT},
      {R"({"r": 1, "g": 2, "b": 4294967296})", ZEM_INVALID_ARGUMENT},
      {R"({"r": 1, "g": 2, "b": "3"})", ZEM_INVALID_ARGUMENT},
      {R"({"r": 1, "g": 2, "b": 3, "h_weight": []})", ZEM_INVALID_ARGUMENT},
  };
  InEachMode([&](const TestedMode& tested) {
    for (const std::string type : {"CKUVDistance", "CKSUVDistance", "CKUVDistanceFilter"}) {
      SCOPED_TRACE(type);
      const Context ctx = tested.context(1);
      // The kernel is 1 in the centre and 0 elsewhere, so the filter form must give the plain
      // distances and can share the expected map.
      const LayerCase row = {type, "", {picture}, {}, Floats({0, 0, 0, 0, 1, 0, 0, 0, 0}), kGreen};
      Engine engine(ctx, NetOf(row, tested.mode), row.inputs);
      const auto config = [&](const std::string& text) {
        return ZEMModelEngineConfig(engine.handle(), "layer", text.c_str());
      };
      const auto expect = [&](const Color& key, double luma, double hue) {
        ExpectBlob(Distances(picture, key, luma, hue, type == "CKSUVDistance"),
                   OutputOf(engine, row.inputs),
                   std::max(tested.mode == ZEMRUNNINGMODE_C ? 1e-6 : 2e-4, tested.tolerance));
      };
      // After loading, the luma weight is 0 and the hue weight 1. The idle texts are sent after
      // the first real change, so a reset to these values would be noticed too.
      expect({0, 255, 0}, 0, 1);
      EXPECT_EQ(ZEM_OK,
                config(R"({"r": 200, "g": 10, "b": 90, "luma_weight": 0.2, "h_weight": 0.5})"));
      for (const auto& [text, code] : idle) EXPECT_EQ(code, config(text)) << text;
      expect({200, 10, 90}, 0.2, 0.5);
      // A colour sent without weights sets both to 0; it neither keeps 0.2 and 0.5 nor goes back
      // to the 0 and 1 from loading.
      EXPECT_EQ(ZEM_OK, config(R"({"r": 9, "g": 9, "b": 9})"));
      expect({9, 9, 9}, 0, 0);
    }
  });
}

TEST(ChromaKey, PixelsOutOfRange) {
  // The plain form first limits values to 0 to 255 and drops the fraction: 300 becomes 255, -1
  // becomes 0, 255.9 becomes 255 and 7.9 becomes 7. NAN counts as 0. The other modes are only
  // asked to succeed, since their results may differ here.
  const Blob wild = {1, 3, 1, 4, {300, -1, NAN, INFINITY, 0, 255.9f, 80, 0, 7.9f, 0, 0, -INFINITY}};
  const Blob bytes = {1, 3, 1, 4, {255, 0, 0, 255, 0, 255, 80, 0, 7, 0, 0, 0}};
  for (const std::string type : {"CKUVDistance", "CKSUVDistance"}) {
    const LayerCase row = {type, Ten("0 0 255"), {wild}, {}};
    const LogLines log;
    ExpectBlob(Distances(bytes, {0, 0, 255}, 0, 1, type == "CKSUVDistance"),
               OutputOf(row, ZEMRUNNINGMODE_C));
    InEachMode([&](const TestedMode& tested) { EXPECT_EQ(ZEM_OK, TryLayer(row, tested.mode)); });
    EXPECT_FALSE(log.Has("r g b"));
  }
}

// The chain of examples/key.param: red becomes white, blue stays.
TEST(ChromaKey, KeysOutAColourThatChangesBetweenFrames) {
  // CKColorAdjust puts out four channels, and Slice takes the fourth, 3 up to 4, as the matte.
  // Power multiplies the picture by 0 and adds 255, which gives a white picture of the same size.
  // ImgFusion then shows the keyed colours where the matte is 255 and white where it is 0.
  Net net = {
      "Input input 0 1 picture\n"
      "CKUVDistance distance 1 1 picture far " +
          Ten("180 40 40") +
          "\n"
          "CKColorAdjust spill 2 1 picture far keyed " +
          Ten("0.05 0.08 0.1") +
          "\n"
          "Slice alpha 1 1 keyed matte 3 4\n"
          "Power paper 1 1 picture white 1 0 255\n"
          "ImgFusion fuse 3 1 keyed white matte drawing\n",
      {"picture"},
      {"drawing"}};
  // The planes are r, g, b, so the pixels are (180, 40, 40), exactly the first key, and (20, 30,
  // 220), the second one.
  const Blob picture = {1, 3, 1, 2, {180, 20, 40, 30, 40, 220}};
  InEachMode([&](const TestedMode& tested) {
    net.mode = tested.mode;
    const Context ctx = tested.context(1);
    Engine engine(ctx, net, {picture});
    const auto expect = [&](std::vector<float> values) {
      Blob input = picture, output = picture;
      void* inputs[] = {input.values.data()};
      void* outputs[] = {output.values.data()};
      ASSERT_EQ(ZEM_OK, ZEMModelEngineDoProcess(engine.handle(), inputs, outputs));
      ExpectBlob({1, 3, 1, 2, values}, output, std::max(1e-5, tested.tolerance));
    };
    const auto config = [&](const char* layer, const char* text) {
      return ZEMModelEngineConfig(engine.handle(), layer, text);
    };
    expect({255, 20, 255, 30, 255, 220});
    EXPECT_EQ(ZEM_OK, config("distance", R"({"r": 20, "g": 30, "b": 220})"));
    EXPECT_EQ(ZEM_OK, config("spill", "[]"));
    EXPECT_EQ(ZEM_INVALID_ARGUMENT, config("spill", R"({"similarity": "1"})"));
    EXPECT_EQ(ZEM_INVALID_ARGUMENT, config("spill", R"({"smoothness": 0, "spill": 1})"));
    // The roles have swapped, and the refused texts left no trace. The first pixel is now about
    // 0.37 from the key, so a spill of 1 taken from the last text would have greyed it.
    expect({180, 255, 40, 255, 40, 255});
    // What stands before a refused value counts.
    EXPECT_EQ(ZEM_INVALID_ARGUMENT, config("spill", R"({"similarity": 1, "smoothness": 1.0001})"));
    // Similarity 1 was stored before smoothness was refused. Both distances lie below 1, so the
    // matte is 0 everywhere and the whole picture turns white.
    expect({255, 255, 255, 255, 255, 255});
  });
}

// A description's parser makes 8 of every code, so the layers are asked themselves.
TEST(ImageEffects, LoadersRefuse) {
  // A value that is absent, or one too many, gives ZEM_PARAM_FAILED, while one of the wrong kind
  // or out of range gives ZEM_INVALID_ARGUMENT. -0.5 is refused and not cut to 0. The filter form
  // and FrameSmoothfn don't take parameters as text at all, hence ZEM_NOT_SUPPORTED.
  const std::tuple<const char*, std::string, ZEMErrorCode_> rows[] = {
      {"CKUVDistance", "0 255 0", ZEM_PARAM_FAILED},
      {"CKUVDistance", Ten("0 256 0"), ZEM_INVALID_ARGUMENT},
      {"CKSUVDistance", Ten("-1 0 0"), ZEM_INVALID_ARGUMENT},
      {"CKUVDistance", R"({"r": 0, "g": 1})", ZEM_PARAM_FAILED},
      {"CKUVDistance", R"({"r": 0, "g": 1, "b": "x"})", ZEM_INVALID_ARGUMENT},
      {"CKUVDistanceFilter", R"({"r": -0.5, "g": 1, "b": 2})", ZEM_INVALID_ARGUMENT},
      {"CKUVDistanceFilter", Ten("0 0 0"), ZEM_NOT_SUPPORTED},
      {"FrameSmoothfn", "3 0", ZEM_NOT_SUPPORTED},
      {"CKAlphaAdjust", "0.1 0.1 0.1", ZEM_PARAM_FAILED},
      {"CKAlphaAdjust", Ten("0.1 0.1 0"), ZEM_INVALID_ARGUMENT},
      {"CKColorAdjust", R"({"similarity": 1, "smoothness": 1})", ZEM_PARAM_FAILED},
      {"CKColorAdjust", R"({"similarity": {}})", ZEM_INVALID_ARGUMENT},
      {"CKAlphaMap", "0.7 0.3 0", ZEM_PARAM_FAILED},
  };
  // The layers have to be registered before the creators are fetched, or at() below would throw.
  InitLayerMap();
  const auto creators = ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(ZEMRUNNINGMODE_C);
  for (const auto& [type, params, code] : rows) {
    SCOPED_TRACE(type + (" " + params));
    const auto layer = creators.at(type)();
    std::istringstream text(params);
    if (params.starts_with('{')) {
      Json::Value json;
      // The reader looks for its keys under "layer_param", so the row's object is put there. The
      // true in both load calls skips the blob lists, which these rows don't have.
      ASSERT_TRUE(ReadJson(text, json["layer_param"]));
      EXPECT_EQ(code, layer->LoadParamJson(json, true));
    } else {
      std::list<std::string> tokens{std::istream_iterator<std::string>(text), {}};
      EXPECT_EQ(code, layer->LoadParam(tokens, true));
    }
  }
}

// No frame is processed here: asking for the shape of "out0" must already give the refusal. The
// map for CKColorAdjust may not be lower, narrower or shorter in batch than the picture, and one
// row covers each case. A wider map is accepted, as KnownValues shows.
TEST(ChromaKey, RefusesInputsAlreadyWhenAskedForShapes) {
  const Blob rgb = Picture(1, 3, 2, 2), map = Picture(1, 1, 2, 2);
  const std::string ramps = Ten("0.1 0.1 0.1");
  const std::pair<LayerCase, const char*> rows[] = {
      {{"CKUVDistance", Ten("0 0 0"), {map}, {}}, "input must has 3 channel get 1"},
      {{"CKUVDistanceFilter", "", {map}, {}, Floats(kUneven), kGreen},
       "forward ckuvdistance failed"},
      {{"CKAlphaAdjust", ramps, {rgb}, {}}, "input must has 1 channel get 3"},
      {{"CKColorAdjust", ramps, {map, map}, {}}, "input[0] must has 3 channel get 1"},
      {{"CKColorAdjust", ramps, {rgb, rgb}, {}}, "input[1] must has 1 channel get 3"},
      {{"CKColorAdjust", ramps, {rgb, Picture(1, 1, 1, 2)}, {}}, "smaller"},
      {{"CKColorAdjust", ramps, {rgb, Picture(1, 1, 2, 1)}, {}}, "smaller"},
      {{"CKColorAdjust", ramps, {Picture(2, 3, 2, 2), map}, {}}, "smaller"},
      {{"ConnectComponentsLabeling", "", {rgb}, {}}, "channel must be 1"},
  };
  for (const auto& [row, line] : rows) {
    const LogLines log;
    const Context ctx;
    Engine engine(ctx, NetOf(row), row.inputs);
    ZEMBlobDimension_ dim;
    EXPECT_EQ(ZEM_NOT_SUPPORTED, ZEMModelEngineGetBlobDimension(engine.handle(), "out0", &dim))
        << line;
    EXPECT_TRUE(log.Has(line)) << line;
  }
}

TEST(ChromaKey, TheKernelOfDistanceAndFilterGivesWhatTheLayerGives) {
  if (!UseAvx2()) GTEST_SKIP();
  const LayerCase row = {"CKUVDistanceFilter", "",    {Picture(1, 3, 4, 19)}, {},
                         Floats(kUneven),      kGreen};
  const Resource resource;
  const auto in = TensorOf(resource, row.inputs[0]);
  // Both targets start with noise, so a value that the kernel doesn't write shows up in the
  // comparison. The width 19 is two steps of 8 and a rest of 3.
  const auto between = TensorOf(resource, Noise(1, 1, 4, 19));
  const auto out = TensorOf(resource, Noise(1, 1, 4, 19));
  // The local pointer is gone once the view is returned, so the tensors must stay alive for as
  // long as their views are used.
  const auto view = [](ZEMTensor& tensor) {
    std::shared_ptr<ZEMBuff> buff;
    tensor.GetDataBuff(ZEM_FP32, buff);
    return Fp32View(*buff);
  };
  ZEMCKUVDistanceAVX layer;
  // The colour has to be set first, because the key and the cosine table are read from the layer
  // for the call below.
  layer.set_chroma_color(0, 255, 0);
  CKUVDistanceFilterKernelAVX(layer.get_cos_table(), layer.key(), {3, 3, kUneven.data()}, view(*in),
                              view(*between), view(*out));
  ExpectBlob(OutputOf(row, ZEMRUNNINGMODE_AVX), BlobOf(resource, *out), 0);
}

}  // namespace
}  // namespace zem::test
