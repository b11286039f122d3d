/*
 * Carries an NV12 frame from host memory to the device, smoothes and grades it there, and brings
 * it back in the same layout. Prepare comes first: it makes the textures and buffers when the size
 * changes and fills the two input planes. Compute then runs the program and copies its output
 * through a staging buffer. In the program, FrameReader turns rows into red, green and blue,
 * ColourSteps works on them, and WriteRow turns them back into luma and chroma bytes.
 */
#include "d3d/layers/zemlutu8_d3d.h"

#include "d3d/layers/colour_steps.h"
#include "d3d/row_cache.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMLUTU8_D3D";
constexpr auto kNotMade = static_cast<ZEMErrorCode_>(1);
constexpr auto kNotUploaded = static_cast<ZEMErrorCode_>(2);
constexpr auto kNotDownloaded = static_cast<ZEMErrorCode_>(8);
constexpr int kLongestHalfSide = 8192;  // of a 2-D texture

// Red, green and blue of a frame's rows. Both planes are sampled at the top left corners of its
// pixels: luma is the mean of the four that meet there, and only every other column and row lies
// between two samples of chroma.
class FrameReader {
 public:
  // The pointers start past the front of their scratch rows, so that luma_[-1], pairs_[-2] and
  // pairs_[-1] can hold the repeated edge.
  explicit FrameReader(ProgramPass& pass)
      : luma_plane_(pass.bound.t[0]),
        chroma_plane_(pass.bound.t[1]),
        width_(luma_plane_.width),
        luma_(pass.Scratch(width_ + 1) + 1),
        pairs_(pass.Scratch(width_ + 2) + 2),
        u_(pass.Scratch(width_)),
        v_(pass.Scratch(width_)) {}

  // Each call overwrites the scratch rows, so only what went to red, green and blue outlasts it.
  // The three must not overlap.
  void Read(int y, float* red, float* green, float* blue) const {
    // A quarter rather than a half, because two of these sums are added later: four bytes of 255
    // give 0.5 + 0.5 = 1.
    const auto add = [](uint8_t a, uint8_t b) { return (a + b) * (0.25f / 255); };
    const int above = std::max(y - 1, 0);
    MapRows(luma_, width_, add, luma_plane_.row(above, 0), luma_plane_.row(y, 0));
    // For odd y both rows are the same (y = 3 reads row 1 twice), while y = 4 lies between chroma
    // rows 1 and 2.
    MapRows(pairs_, width_, add, chroma_plane_.row(above / 2, 0), chroma_plane_.row(y / 2, 0));
    luma_[-1] = luma_[0];
    // A whole pair is repeated, since u and v alternate and each needs its own left neighbour.
    std::copy_n(pairs_, 2, pairs_ - 2);
    const float *luma = luma_, *pairs = pairs_;
    float *u = u_, *v = v_;
    const int64_t width = width_;
#pragma GCC ivdep
    // Even columns take the mean of two neighbouring pairs, odd ones a single pair. Both columns
    // are written in each round, so the width must be even.
    for (int64_t x = 0; x < width; x += 2) {
      u[x] = pairs[x - 2] + pairs[x] - 0.5f;
      u[x + 1] = pairs[x] + pairs[x] - 0.5f;
      v[x] = pairs[x - 1] + pairs[x + 1] - 0.5f;
      v[x + 1] = pairs[x + 1] + pairs[x + 1] - 0.5f;
    }
    const Range unit = {0, 1};
#pragma GCC ivdep
    for (int64_t x = 0; x < width; ++x) {
      const float level = luma[x - 1] + luma[x];
      red[x] = unit.Clamp(level + 1.402f * v[x]);
      green[x] = unit.Clamp(level - 0.34413f * u[x] - 0.71414f * v[x]);
      blue[x] = unit.Clamp(level + 1.772f * u[x]);
    }
  }

 private:
  const DeviceView& luma_plane_;
  const DeviceView& chroma_plane_;
  int width_;
  float *luma_, *pairs_;  // half the means of two rows, with the edge once more in front
  float *u_, *v_;
};

// A block's colour is that of its top left pixel.
void WriteRow(const ColourSteps& steps, const DeviceView& frame, int y, int w, int h) {
  const float *r = steps[0], *g = steps[1], *b = steps[2];
  // The fourth lane serves as the output row, as a frame has no alpha. Luma has to be stored
  // before chroma overwrites it.
  float* row = steps[3];
  MapRows(
      row, w, [](float r, float g, float b) { return 0.299f * r + 0.587f * g + 0.114f * b; }, r, g,
      b);
  frame.Store(0, 0, w, row, int64_t{y} * w);
  if (y % 2 != 0) return;
  for (int x = 0; x < w; x += 2) {
    row[x] = -0.1687f * r[x] - 0.3313f * g[x] + 0.5f * b[x] + 0.5f;
    row[x + 1] = 0.5f * r[x] - 0.4187f * g[x] - 0.0813f * b[x] + 0.5f;
  }
  // Chroma follows the h rows of luma, one row for every two: with w = 4 and h = 4, row 2 goes to
  // byte (4 + 1) * 4 = 20.
  frame.Store(0, 0, w, row, (int64_t{h} + y / 2) * w);
}

void Grade(ProgramPass& pass) {
  constexpr int kDiamond[][2] = {{0, -16}, {-8, -8}, {0, -8}, {8, -8}, {-16, 0}, {-8, 0},
                                 {8, 0},   {16, 0},  {-8, 8}, {0, 8},  {8, 8},   {0, 16}};
  const int w = pass.x.size(), h = pass.bound.t[0].height;
  const ColourSteps steps(pass, pass.bound.t[2], w);
  const FrameReader frame(pass);
  // Outside the frame green is 0.
  float* black = pass.Scratch(w + 2 * kReach);
  std::fill_n(black, w + 2 * kReach, 0.0f);
  float* unused = pass.Scratch(2 * w);
  // Holds green as it was read, before any smoothing, with black margins so that the blur can
  // reach sideways past the frame. Red and blue are thrown away into separate halves of `unused`.
  RowCache greens(pass, 2 * kReach, w + 2 * kReach, [&](int y, float* row) {
    std::fill_n(row, kReach, 0.0f);
    frame.Read(y, unused, row + kReach, unused + w);
    std::fill_n(row + kReach + w, kReach, 0.0f);
  });
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    // Must come before the blur, whose cache misses call Read as well and reuse the reader's
    // scratch rows.
    frame.Read(y, steps[0], steps[1], steps[2]);
    if (steps.smoothes()) {
      steps.BeginBlur(0, 0.000001f);
      for (const auto& [dx, dy] : kDiamond) {
        // Offsets reach 16 pixels sideways, so kReach must be no less than that.
        const float* row = (y + dy >= 0 && y + dy < h ? greens[y + dy] : black) + kReach + dx;
        steps.AddNeighbour(0.08f, [=](int x) { return row[x]; });
      }
      steps.Smooth();
    }
    steps.Whiten();
    WriteRow(steps, pass.bound.u[0], y, w, h);
  }
}

constexpr Program kProgram = {.group = kEffectGroup, .run = Twice<Grade>, .frame = {'t', 0}};

bool Succeeded(HRESULT result, const char* call) {
  if (result != S_OK) ZEM_LOG(kLogError, kTag, "%s Failed", call);
  return result == S_OK;
}

// Logs a failed step in the same form as a failed call, and passes the code on unchanged.
ZEMErrorCode_ Logged(ZEMErrorCode_ code, const char* step) {
  Succeeded(code == ZEM_OK ? S_OK : E_FAIL, step);
  return code;
}

bool CreatePlane(ID3D11Device* device, uint32_t w, uint32_t h, DXGI_FORMAT format, const void* data,
                 Ref<ID3D11Texture2D>& texture, Ref<ID3D11ShaderResourceView>& view) {
  // With data the texture is final. Without, it must be dynamic so that FillPlane can map it for
  // every frame.
  const D3D11_USAGE usage = data ? D3D11_USAGE_IMMUTABLE : D3D11_USAGE_DYNAMIC;
  const D3D11_TEXTURE2D_DESC desc = {w, h, 1, format, usage, D3D11_BIND_SHADER_RESOURCE};
  return Succeeded(device->CreateTexture2D(desc, data, texture), "CreateTexture2D") &&
         Succeeded(device->CreateShaderResourceView(texture, format, view),
                   "CreateShaderResourceView");
}

bool FillPlane(ID3D11DeviceContext* context, ID3D11Texture2D* texture, const uint8_t* rows) {
  D3D11_MAPPED_SUBRESOURCE mapped;
  // Discarding drops the old contents, so the whole plane has to be written each time.
  if (!Succeeded(context->Map(texture, D3D11_MAP_WRITE_DISCARD, mapped), "Map")) return false;
  CopyRows(mapped, {const_cast<uint8_t*>(rows), 0, 0}, texture->view());
  context->Unmap(texture);
  return true;
}

}  // namespace

constinit const ShaderTable lutu8_rgba_shader_info = {{{"forword", kProgram}}};

ZEMErrorCode_ CheckHoldsFrame(const ZEMTensor& tensor) {
  const ZEMBlobDimension_ dim = tensor.dim();
  // A frame of 2w x 2h takes 4wh bytes of luma and 2wh of chroma. For w = 4 and h = 2 that is 32 +
  // 16 = 48, or 6 for each of 8 positions.
  if (int64_t{dim.n} * dim.c >= 6) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "a frame needs 6 bytes for each position, n:%d, c:%d", dim.n, dim.c);
  return ZEM_FAILED;
}

void DeviceParamLutu8::UploadTable(ID3D11Device* device, const uint32_t* table, int size) {
  // Cleared first, so a null table or a failed upload leaves no older table in use.
  table_srv = nullptr;
  Ref<ID3D11Texture2D> texture;
  if (table) CreatePlane(device, size, size, DXGI_FORMAT_R8G8B8A8_UNORM, table, texture, table_srv);
}

ZEMErrorCode_ DeviceParamLutu8::Prepare(ZEMRTResourceD3D& rt, const ZEMBuff& frame,
                                        const Levels& levels) {
  // output_uav is tested first, because srv_uv may not exist before it does. The chroma view has
  // the half sides, just like the blob.
  if (!output_uav || srv_uv->view.width != frame.w() || srv_uv->view.height != frame.h()) {
    const ZEMErrorCode_ code = generate_d3d_data(rt.device(), frame.w(), frame.h());
    if (code != ZEM_OK) return Logged(code, "generate_d3d_data");
  }
  if (!matrix_buffer.Holding(rt.device(), levels)) return Logged(kNotMade, "CreateConstantBuffer");
  return Logged(update_input(rt.immediate_context(), static_cast<const uint8_t*>(frame.data())),
                "update_input");
}

ZEMErrorCode_ DeviceParamLutu8::Compute(ZEMRTResourceD3D& rt, const Levels& levels,
                                        ZEMBuff& frame) {
  ID3D11DeviceContext* context = rt.immediate_context();
  const ZEMErrorCode_ code = RunPass(context, shader, {srv_y, srv_uv, table_srv}, {{0, output_uav}},
                                     {matrix_buffer.Holding(rt.device(), levels)},
                                     GroupsFor({1, 1, 2 * frame.h(), 2 * frame.w()}, kEffectGroup));
  if (code != ZEM_OK) return code;
  context->Flush();
  return download_output(context, frame);
}

ZEMErrorCode_ DeviceParamLutu8::generate_d3d_data(ID3D11Device* device, uint32_t w, uint32_t h) {
  // Stays empty until the last step below succeeds, so that Prepare starts over after a failure
  // halfway.
  output_uav = nullptr;
  // Also keeps the sizes below within 32 bits: 6 * 8192 * 8192 is 402653184.
  if (std::max(w, h) > kLongestHalfSide) return kNotMade;
  const D3D11_BUFFER_DESC readback = {6 * w * h, D3D11_USAGE_STAGING};
  const D3D11_BUFFER_DESC output = {6 * w * h, D3D11_USAGE_DEFAULT, D3D11_BIND_UNORDERED_ACCESS};
  const bool made =
      CreatePlane(device, 2 * w, 2 * h, DXGI_FORMAT_R8_UNORM, nullptr, bot_texture_Y, srv_y) &&
      CreatePlane(device, w, h, DXGI_FORMAT_R8G8_UNORM, nullptr, bot_texture_UV, srv_uv) &&
      Succeeded(device->CreateBuffer(readback, nullptr, readback_buffer), "CreateBuffer") &&
      Succeeded(device->CreateBuffer(output, nullptr, output_buffer), "CreateBuffer") &&
      Succeeded(device->CreateUnorderedAccessView(output_buffer, DXGI_FORMAT_R8_UNORM, output_uav),
                "CreateShaderResourceView");
  return made ? ZEM_OK : kNotMade;
}

ZEMErrorCode_ DeviceParamLutu8::update_input(ID3D11DeviceContext* context, const uint8_t* frame) {
  const DeviceView& luma = srv_y->view;
  const bool filled = FillPlane(context, bot_texture_Y, frame) &&
                      FillPlane(context, bot_texture_UV, frame + luma.width * luma.height);
  return filled ? ZEM_OK : kNotUploaded;
}

ZEMErrorCode_ DeviceParamLutu8::download_output(ID3D11DeviceContext* context, ZEMBuff& frame) {
  // The output buffer has default usage and can't be mapped for reading, hence the staging copy.
  context->CopyResource(readback_buffer, output_buffer);
  D3D11_MAPPED_SUBRESOURCE mapped;
  if (!Succeeded(context->Map(readback_buffer, D3D11_MAP_READ, mapped), "Map")) {
    return kNotDownloaded;
  }
  uint8_t* const first = static_cast<uint8_t*>(frame.data());
  // The view counts single bytes, so its width is the 6wh bytes of the frame. The blob must hold
  // at least as many.
  uint8_t* const end = std::copy_n(mapped.data, output_uav->view.width, first);
  context->Unmap(readback_buffer);
  // In a larger blob the host must not find what its memory held before.
  std::fill(end, first + int64_t{frame.n()} * frame.c() * frame.h() * frame.w(), 0);
  return ZEM_OK;
}

}  // namespace zem
