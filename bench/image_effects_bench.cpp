/*
 * Races each image effect, once in the plain mode and once in the AVX mode, against a function
 * that computes one pixel. AddRows takes that function as a template argument, builds and fills
 * the layer, and calls the function for each coordinate with a Pixel that refers to the layer's
 * own buffers. The loop therefore writes into the same output as the layer; only speed is
 * compared, not values. FrameSmooth also depends on earlier frames, so its loop keeps them in a
 * ring whose slot advances once per pass.
 */
#include <cmath>

#include "bench/layer_loop.h"
#include "bench/layer_race.h"
#include "zem/layers/cpu/zemckdistance.h"

// The image effects at 640x360 on one thread, against the loops that define them.
namespace zem::bench {
namespace {

constexpr int kHeight = 360, kWidth = 640, kFrames = 6;
constexpr ZEMBlobDimension_ kMap = {1, 1, kHeight, kWidth}, kPicture = {1, 3, kHeight, kWidth};

// What a literal loop sees.
struct Pixel {
  ZEMBuffFp32& in;
  // The layer's last input, which is the same buffer as the first when there is only one.
  ZEMBuffFp32& second;
  ZEMBuffFp32& out;
  const ChromaKey& key;
  // Room for kFrames whole maps, one after another; slot says which of them the current frame goes
  // to.
  float* ring;
  int slot;
  int y = 0, x = 0;
};

// Clamping comes first because a negative base with the exponent 1.5 would give NaN. An input of
// 0.25 gives 0.125.
float Ramp(float t) { return std::pow(std::clamp(t, 0.0f, 1.0f), 1.5f); }

void AlphaAdjust(const Pixel& p) {
  // The numbers repeat the first two of the ramps parameter: up to 0.1 gives 0, from 0.7 on gives
  // 255, and 0.4 gives about 90.
  At(p.out, 0, p.y, p.x) = 255 * Ramp((At(p.in, 0, p.y, p.x) - 0.1f) / 0.6f);
}

void ColorAdjust(const Pixel& p) {
  const float t = At(p.second, 0, p.y, p.x) - 0.1f;
  const float kept = Ramp(t / 0.3f);
  const float rgb[] = {At(p.in, 0, p.y, p.x), At(p.in, 1, p.y, p.x), At(p.in, 2, p.y, p.x)};
  // The grey weights add up to 1, so brightness is kept as colour fades: with kept at 0 the pixel
  // is pure grey, with 1 it is unchanged.
  const float grey = (1 - kept) * (0.7152f * rgb[1] + 0.2126f * rgb[0] + 0.0722f * rgb[2]);
  for (int ch = 0; ch < 3; ++ch) At(p.out, ch, p.y, p.x) = kept * rgb[ch] + grey;
  At(p.out, 3, p.y, p.x) = 255 * Ramp(t / 0.6f);
}

// The hue in degrees, from 0 up to 360. Equal channels return early, as the divisions below would
// be by zero. Adding 6 keeps reds that lean to blue positive: 1, 0, 0.5 gives 60 * (-0.5 + 6) =
// 330.
float HueOf(float r, float g, float b) {
  const auto [least, most] = std::minmax({r, g, b});
  if (least == most) return 0;
  if (r == most) return 60 * ((g - b) / (most - least) + (g < b ? 6 : 0));
  return 60 * (g == most ? (b - r) / (most - least) + 2 : (r - g) / (most - least) + 4);
}

template <bool kWithHue>
void Distance(const Pixel& p) {
  // Drops the fraction, so that the formulas see whole bytes. The conversion needs values that
  // aren't negative, which Fill provides.
  const auto byte = [&](int ch) -> float { return static_cast<uint32_t>(At(p.in, ch, p.y, p.x)); };
  const float r = byte(0), g = byte(1), b = byte(2), k = 0.00392156f;
  const float y = (0.614231f * g + 0.182586f * r + 0.062007f * b + 15.999974f) / 255;
  // The factors of u and of v each add up to zero, so any grey lands at about 128 / 255 in both.
  const float u = (-0.100644f * r - 0.338572f * g + 0.439216f * b + 128.00005f) / 255;
  const float v = (0.439216f * r - 0.398942f * g - 0.040274f * b + 128.00005f) / 255;
  const float d = std::sqrt((std::pow(u - p.key.u_value, 2) + std::pow(v - p.key.v_value, 2)) *
                                p.key.neg_luma_weight +
                            std::pow(y - p.key.y_value, 2) * p.key.luma_weight);
  // The cosine makes hues of 359 and 1 degrees close neighbours. The term is 0 for equal hues and
  // 0.04 for opposite ones; without hue, the key's own h_value stands in its place.
  const float turn =
      kWithHue ? (1 - std::cos((HueOf(r * k, g * k, b * k) - p.key.h_value) * 0.01745329f)) * 0.02f
               : p.key.h_value;
  At(p.out, 0, p.y, p.x) = 0.7f * d + turn * p.key.h_weight;
}

const std::vector<float> g_weights = Values(9);

void Filter(const Pixel& p) {
  float sum = 0;
  for (int dy = -1; dy <= 1; ++dy) {
    for (int dx = -1; dx <= 1; ++dx) {
      // Neighbours beyond the edge are mirrored about the centre pixel: at y = 0 the row above
      // becomes row 1, and at x = 639 the column to the right becomes 638.
      const int y = p.y + dy >= 0 && p.y + dy < kHeight ? p.y + dy : p.y - dy;
      const int x = p.x + dx >= 0 && p.x + dx < kWidth ? p.x + dx : p.x - dx;
      sum += At(p.in, 0, y, x) * g_weights[dy * 3 + dx + 4];
    }
  }
  At(p.out, 0, p.y, p.x) = sum;
}

void Smooth(const Pixel& p) {
  const auto stored = [&](int slot) -> float& {
    return p.ring[(slot * kHeight + p.y) * kWidth + p.x];
  };
  stored(p.slot) = At(p.in, 0, p.y, p.x);
  float sum = 0;
  for (int k = 0; k < kFrames; ++k)
    sum += stored((p.slot + 1 + k) % kFrames) * At(p.second, 0, 0, k);
  At(p.out, 0, p.y, p.x) = sum;
}

// Values from 0 to `most`.
void Fill(Layer& layer, ZEMTensor& tensor, float most) {
  std::vector<float> values = Values(size_t{1} * tensor.c() * tensor.h() * tensor.w());
  // Values lie between -1 and about 0.95, so the results reach from 0 to about 0.976 of most.
  for (float& value : values) value = (value + 1) / 2 * most;
  tensor.SyncFromCustomBuff(layer.rt(), ZEM_FP32, ZEM_FP32, values.data());
}

template <void (*kLoop)(const Pixel&)>
void AddRows(const Layer::Setup& setup, double baseline_goal, double avx_goal) {
  for (const ZEMRunningMode_ mode : {ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_AVX}) {
    const bool avx = mode == ZEMRUNNINGMODE_AVX;
    AddRow("Effects/" + setup.type + (avx ? "/avx2" : "/baseline"), [=](benchmark::State& state) {
      Layer layer(mode, setup);
      for (const auto& input : layer.inputs()) Fill(layer, *input, input->c() == 3 ? 255 : 0.8f);
      // As many runs as the smoothing window has frames, so that the history left by the
      // constructor's inputs is replaced before timing.
      for (int i = 0; i < kFrames; ++i) layer.Run();
      // Null for the layers without a chroma key, whose loops don't read it.
      const auto* keyed = dynamic_cast<ZEMCKDistanceLayer*>(&layer.layer());
      const ChromaKey key = keyed ? keyed->key() : ChromaKey{};
      std::vector<float> ring(kFrames * kHeight * kWidth);
      Pixel p = {Buff(*layer.inputs().front()),
                 Buff(*layer.inputs().back()),
                 Buff(*layer.outputs()[0]),
                 key,
                 ring.data(),
                 0};
      const auto literal = [&] {
        p.slot = (p.slot + 1) % kFrames;
        for (p.y = 0; p.y < kHeight; ++p.y) {
          for (p.x = 0; p.x < kWidth; ++p.x) kLoop(p);
        }
      };
      Race(state, [&] { layer.Run(); }, {{"faster", literal}});
      // A goal of 0 leaves the counter out, as for the plain CKUVDistance. Otherwise two thirds of
      // the goal are shown: 56 becomes about 37.3.
      if (const double goal = avx ? avx_goal : baseline_goal)
        state.counters["asked"] = goal * 2 / 3;
    });
  }
}

const bool g_registered = [] {
  const std::string ramps = "0.1 0.6 0.3 0 0 0 0 0 0 0", green = "0 255 0 0 0 0 0 0 0 0";
  AddRows<AlphaAdjust>({"CKAlphaAdjust", ramps, {kMap}}, 23, 56);
  AddRows<ColorAdjust>({"CKColorAdjust", ramps, {kPicture, kMap}}, 14, 33);
  AddRows<Distance<false>>({"CKSUVDistance", green, {kPicture}}, 8, 16);
  AddRows<Distance<true>>({"CKUVDistance", green, {kPicture}}, 0, 20);
  AddRows<Filter>({"Filter", "3 3", {kMap}, 9}, 7, 13);
  AddRows<Smooth>({"FrameSmooth", "6 0", {kMap, {1, 1, 1, kFrames}}}, 8, 12);
  return true;
}();

}  // namespace
}  // namespace zem::bench
