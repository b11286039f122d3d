#include "d3d/layers/zemlut_d3d.h"

#include "d3d/layers/colour_steps.h"
#include "d3d/row_cache.h"

// Smoothing samples the picture at the top left corners of its pixels: each sample is the mean of
// the four pixels that meet there, and beyond the picture its edge goes on.
namespace zem {
namespace {

constexpr char kTag[] = "ZEM";

void ReadLane(const DeviceView& picture, int y, int lane, float* row) {
  MapRows(
      row, picture.width, [=](uint32_t texel) { return ByteOf(texel, lane) * (1.0f / 255); },
      reinterpret_cast<const uint32_t*>(picture.row(y, 0)));
}

void RepeatEdges(float* row, int width, int margin) {
  std::fill_n(row - margin, margin, row[0]);
  std::fill_n(row + width, margin, row[width - 1]);
}

void MeanOfRows(const float* a, const float* b, float* mean, int width) {
  MapRows(
      mean, width, [](float a, float b) { return 0.5f * (a + b); }, a, b);
}

// The samples of one lane along row y, but for the mean along the row. With margins.
void ReadBetweenRows(const DeviceView& picture, int y, int lane, float* row) {
  const auto texels = [&](int y) { return reinterpret_cast<const uint32_t*>(picture.row(y, 0)); };
  MapRows(
      row, picture.width,
      [=](uint32_t a, uint32_t b) { return (ByteOf(a, lane) + ByteOf(b, lane)) * (0.5f / 255); },
      texels(std::max(y - 1, 0)), texels(y));
  RepeatEdges(row, picture.width, kReach);
}

// `green` is this row as ReadBetweenRows gives it; green_at(dy) is another with the mean along the
// row alone.
void BlurGreen(const ColourSteps& steps, const float* green, auto green_at) {
  constexpr int kRing[][2] = {{10, -16}, {16, -10}, {16, 10},   {10, 16},
                              {-10, 16}, {-16, 10}, {-16, -10}, {-10, -16}};
  struct Neighbour {
    float factor;
    const float *near, *far;
    float far_part;
  } neighbours[12];
  for (Neighbour* next = neighbours; const auto& [dx, dy] : kRing) {
    *next++ = {0.08f, green_at(dy) + dx, green_at(dy - 1) + dx, 0.5f};
  }
  // 9.6 pixels from the corner is 9.1 or -10.1 from the centre.
  neighbours[8] = {0.1f, green_at(-10), green_at(-11), 0.1f};
  neighbours[9] = {0.1f, green - 10, green - 11, 0.1f};
  neighbours[10] = {0.1f, green_at(9), green_at(10), 0.1f};
  neighbours[11] = {0.1f, green + 9, green + 10, 0.1f};
  steps.BeginBlur(0.2f, 0.2f);
  for (const Neighbour n : neighbours) {
    steps.AddNeighbour(n.factor, [=](int x) { return Mix(n.near[x], n.far[x], n.far_part); });
  }
}

// What Store would do, without turning the rows into texels of floats first.
void WriteRow(const ColourSteps& steps, const DeviceView& picture, int y) {
  const Range bytes = {0, 255};
  const auto byte = [=](float value) -> uint32_t {
    return static_cast<int>(bytes.Clamp(value * 255 + 0.5f));
  };
  const uint32_t channels = picture.channels < 4 ? (1u << 8 * picture.channels) - 1 : ~0u;
  const float *r = steps[0], *g = steps[1], *b = steps[2], *a = steps[3];
  auto* texels = reinterpret_cast<uint32_t*>(picture.row(y, 0));
#pragma GCC ivdep
  for (int x = 0, width = picture.width; x < width; ++x) {
    texels[x] = (byte(r[x]) | byte(g[x]) << 8 | byte(b[x]) << 16 | byte(a[x]) << 24) & channels;
  }
}

void Grade(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const int w = in.width;
  const ColourSteps steps(pass, pass.bound.t[1], w);
  float* row = pass.Scratch(w + 2 * kReach) + kReach;
  float* raw = pass.Scratch(w + 2 * kReach + 2) + kReach + 1;
  RowCache greens(pass, 2 * kReach, w + 2 * kReach, [&](int y, float* means) {
    ReadLane(in, y, 1, raw);
    RepeatEdges(raw, w, kReach + 1);
    MeanOfRows(raw - kReach - 1, raw - kReach, means, w + 2 * kReach);
  });
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    if (steps.smoothes()) {
      for (const int lane : {0, 2, 1}) {  // green stays in the row
        ReadBetweenRows(in, y, lane, row);
        MeanOfRows(row - 1, row, steps[lane], w);
      }
      const float* window[2 * kReach];
      for (int i = 0; i < 2 * kReach; ++i) {
        window[i] = greens[std::clamp(y + i - kReach, 0, in.height - 1)] + kReach;
      }
      BlurGreen(steps, row, [&](int dy) { return window[kReach + dy]; });
      steps.Smooth();
      std::fill_n(steps[3], w, 1.0f);
    } else {
      for (int lane = 0; lane < 4; ++lane) ReadLane(in, y, lane, steps[lane]);
    }
    steps.Whiten();
    WriteRow(steps, pass.bound.u[1], y);
  }
}

constexpr Program kProgram = {.group = kEffectGroup, .run = Twice<Grade>, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable lut_rgba_shader_info = {{{"forword", kProgram}}};

void UploadColourTable(ZEMRTResourceD3D& rt, const uint32_t* table, int size,
                       Ref<ID3D11ShaderResourceView>& view) {
  view = nullptr;
  if (!table) return;
  Ref<ID3D11Texture3D> texture;
  const char* failed = nullptr;
  if (!CreateRGBATexture(rt.device(), size, size, 1, ZEM_D3D_UINT8, texture)) {
    failed = "CreateRGBATexture";
  } else if (!UpdateD3dRGBATextureWithImageBuff(rt.device(), rt.immediate_context(), texture, table,
                                                ZEM_D3D_UINT8)) {
    failed = "UpdateD3dRGBATextureWithImageBuff";
  } else if (!CreateSRV(rt.device(), texture, view)) {
    failed = "CreateSRV";
  }
  if (failed) ZEM_LOG(kLogError, kTag, "%s failed:%dx%dx%d", failed, size, size, 4);
}

}  // namespace zem
