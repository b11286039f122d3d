/*
 * Moves data between textures of four-channel texels and host buffers, which hold planes,
 * convolution weights, NV12 frames or packed colours. Uploads collect rows of single channels and
 * weave them into texels; downloads split texels into such rows and store them. GatherRows,
 * UploadImage and DownloadImage run the loops over rows, while the lambdas given to them supply
 * the place in the buffer or the colour formula. A buffer is addressed as one long row, so places
 * in it are counted in elements from its start.
 */
#include "d3d/conversion_programs.h"

#include "d3d/texels.h"

namespace zem {
namespace {

// Both sides are even, as a pair of chroma values in NV12 belongs to a block of 2 x 2 pixels.
constexpr Extent3 kImageGroup = {32, 32, 1};

// Fills the pass's rows of u0 from t0, where start(y, channel) says where a row begins.
template <typename Start>
void GatherRows(ProgramPass& pass, int channels, Start start) {
  const DeviceView& out = pass.bound.u[0];
  const DeviceView& in = pass.bound.t[0];
  // Just the size of pass.x is used, here and in the other programs, so a pass has to cover its
  // rows from column 0.
  const int w = pass.x.size();
  float* rows = pass.Scratch(4 * w);
  float* spare = pass.Scratch(4 * w);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    // The last slice may be partly used: 6 channels give 4 lanes in slice 0 and 2 in slice 1.
    const int lanes = std::min(channels - 4 * z, 4);
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      for (int k = 0; k < lanes; ++k) {
        const float* row = in.Read(0, 0, w, rows + k * w, start(y, 4 * z + k));
        // Read may return a pointer to other memory than the room it was given. RowsToTexels needs
        // the rows w apart, so such a row is copied into its place.
        if (row != rows + k * w) std::copy_n(row, w, rows + k * w);
      }
      // Place gets `spare` to fall back on, so the texels may not be in the texture until Store
      // has been called with the same pointer.
      float* texels = out.Place(y, z, 4 * w, spare);
      RowsToTexels(rows, w, lanes, w, texels);
      out.Store(y, z, 4 * w, texels);
    }
  }
}

// In a texture 4 wide and 3 high, row 2 of channel 1 begins at (1 * 3 + 2) * 4 = 20. The 64-bit
// arguments keep large places from overflowing.
void UploadPlanes(ProgramPass& pass) {
  const DeviceView& out = pass.bound.u[0];
  GatherRows(pass, pass.bound.Constants<int32_t>(0),
             [&](int64_t y, int64_t channel) { return (channel * out.height + y) * out.width; });
}

void UploadConvWeight(ProgramPass& pass) {
  const auto sizes = pass.bound.Constants<ConvWeightSizes>(0);
  // The divisions below need a kernel height of at least 1; without one, u0 stays as it is.
  if (sizes.kernel_h < 1) return;
  GatherRows(pass, sizes.input_channel, [&](int64_t y, int64_t input) {
    // The texture stacks the kernels of all outputs, so y gives both the output and the row in its
    // kernel. With 3 x 3 kernels and 8 inputs, y = 7 is row 1 of output 2; for input 5 that is
    // kernel 21, which puts the row at (21 * 3 + 1) * 3 = 192.
    const int64_t kernel = y / sizes.kernel_h * sizes.input_channel + input;
    return (kernel * sizes.kernel_h + y % sizes.kernel_h) * sizes.kernel_w;
  });
}

void DownloadPlanes(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const int channels = pass.bound.Constants<int32_t>(0);
  const int w = pass.x.size();
  float* rows = pass.Scratch(4 * w);
  float* spare = pass.Scratch(4 * w);
  for (int z = pass.z.first; z < pass.z.end; ++z) {
    const int lanes = std::min(channels - 4 * z, 4);
    for (int y = pass.y.first; y < pass.y.end; ++y) {
      TexelsToRows(in.Read(y, z, 4 * w, spare), w, lanes, rows, w);
      // A 64-bit k makes the whole place below a 64-bit product.
      for (int64_t k = 0; k < lanes; ++k) {
        pass.bound.u[1].Store(0, 0, w, rows + k * w, ((4 * z + k) * in.height + y) * in.width);
      }
    }
  }
}

// ---- images

int64_t ChromaStart(const DeviceView& texture, int y) {
  // The chroma rows follow the luma rows, one for every two of those. At 640 x 480, rows 10 and 11
  // both get (480 + 5) * 640 = 310400.
  return (int64_t{texture.height} + y / 2) * texture.width;
}

// Derived from the buffer's room: 640 x 480 pixels in 307200 elements give 1. The limit of 3
// matches the scratch rows of UploadRgb and DownloadRgb.
int BytesOfPixel(const DeviceView& buffer, const DeviceView& texture) {
  return static_cast<int>(
      std::min<int64_t>(buffer.row_floats() / texture.width / texture.height, 3));
}

// fill(y, rows) gives the first slice's four rows of channels, which are all stored.
template <typename Fill>
void UploadImage(ProgramPass& pass, Fill fill) {
  const DeviceView out = pass.bound.u[0].WithAllLanes();
  const int w = pass.x.size();
  float* rows = pass.Scratch(4 * w);
  float* spare = pass.Scratch(4 * w);
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    float* texels = out.Place(y, 0, 4 * w, spare);
    // The call of fill is an argument, so the rows are filled before RowsToTexels reads them.
    RowsToTexels(rows, w, fill(y, rows), w, texels);
    out.Store(y, 0, 4 * w, texels);
  }
}

void UploadNv12(ProgramPass& pass) {
  const DeviceView& frame = pass.bound.t[0];
  const DeviceView& out = pass.bound.u[0];
  const int w = pass.x.size();
  float* luma = pass.Scratch(w);
  // One more than the width, because the loop below writes in pairs: at a width of 5, x = 4 also
  // sets element 5.
  float* pairs = pass.Scratch(w + 1);
  float* u = pass.Scratch(w + 1);
  float* v = pass.Scratch(w + 1);
  const auto level = [](float value) {
    // Cuts to a whole number between 0 and 255 before scaling, so 254.9 becomes 254 / 255, as if
    // it had gone through a byte.
    return static_cast<int>(std::max(std::min(value, 255.0f), 0.0f)) * (1.0f / 255);
  };
  UploadImage(pass, [&](int y, float* rows) {
    const float* lumas = frame.Read(0, 0, w, luma, int64_t{y} * out.width);
    const float* chroma = frame.Read(0, 0, w + 1, pairs, ChromaStart(out, y));
    for (int x = 0; x < w; x += 2) {
      // Two neighbouring columns share a pair, as two rows do through ChromaStart. 128 stands for
      // no colour.
      u[x] = u[x + 1] = chroma[x] - 128;
      v[x] = v[x + 1] = chroma[x + 1] - 128;
    }
    MapRows(
        rows, w, [=](float l, float v) { return level(l + 1.402f * v); }, lumas, v);
    MapRows(
        rows + w, w,
        [=](float l, float u, float v) { return level(l - 0.34413f * u - 0.71414f * v); }, lumas, u,
        v);
    MapRows(
        rows + 2 * w, w, [=](float l, float u) { return level(l + 1.772f * u); }, lumas, u);
    std::fill_n(rows + 3 * w, w, 1.0f);
    return 4;
  });
}

void UploadRgb(ProgramPass& pass) {
  const DeviceView& out = pass.bound.u[0];
  const int bytes = BytesOfPixel(pass.bound.t[0], out);
  const int w = pass.x.size();
  float* spare = pass.Scratch(3 * w);
  UploadImage(pass, [&](int y, float* rows) {
    const float* pixels =
        pass.bound.t[0].Read(0, 0, bytes * w, spare, int64_t{y} * out.width * bytes);
    for (int k = 0; k < bytes; ++k) {
      // With three bytes, the green of pixel 2 comes from element 3 * 2 + 1 = 7.
      for (int x = 0; x < w; ++x) rows[k * w + x] = pixels[bytes * x + k];
    }
    return bytes;
  });
}

// take(y, rows) with the rows of red, green and blue.
template <typename Take>
void DownloadImage(ProgramPass& pass, Take take) {
  const int w = pass.x.size();
  float* rows = pass.Scratch(3 * w);
  float* spare = pass.Scratch(4 * w);
  for (int y = pass.y.first; y < pass.y.end; ++y) {
    // Slice 0 holds the colours; its fourth lane is dropped.
    TexelsToRows(pass.bound.t[0].Read(y, 0, 4 * w, spare), w, 3, rows, w);
    take(y, rows);
  }
}

void DownloadNv12(ProgramPass& pass) {
  // Stores cut, and the sum for a grey may fall this much short of its whole number.
  constexpr float kRoundingError = 1e-4f;
  const DeviceView& in = pass.bound.t[0];
  const DeviceView& frame = pass.bound.u[1];
  const int w = pass.x.size();
  float* row = pass.Scratch(w + 1);
  DownloadImage(pass, [&](int y, const float* r) {
    const float* g = r + w;
    const float* b = g + w;
    MapRows(
        row, w,
        [](float r, float g, float b) {
          // The factors add up to 255, so white gives 255 and the cut leaves it there.
          return 76.245f * r + 149.685f * g + 29.07f * b + kRoundingError;
        },
        r, g, b);
    // Luma must be stored before the chroma below overwrites the same scratch row.
    frame.Store(0, 0, w, row, int64_t{y} * in.width);
    if (y % 2 != 0) return;
    // A block's colour is that of its top left pixel.
    for (int x = 0; x < w; x += 2) {
      // The three factors of each sum add up to 0, which leaves 128 for any grey. Pure blue gives
      // 255.5 here, which is cut to 255.
      row[x] = -43.0185f * r[x] - 84.4815f * g[x] + 127.5f * b[x] + 128;
      row[x + 1] = 127.5f * r[x] - 106.7685f * g[x] - 20.7315f * b[x] + 128;
    }
    frame.Store(0, 0, w, row, ChromaStart(in, y));
  });
}

void DownloadRgb(ProgramPass& pass) {
  const DeviceView& in = pass.bound.t[0];
  const int bytes = BytesOfPixel(pass.bound.u[1], in);
  const int w = pass.x.size();
  float* pixels = pass.Scratch(3 * w);
  DownloadImage(pass, [&](int y, const float* rows) {
    for (int k = 0; k < bytes; ++k) {
      for (int x = 0; x < w; ++x) pixels[bytes * x + k] = rows[k * w + x];
    }
    pass.bound.u[1].Store(0, 0, bytes * w, pixels, int64_t{y} * in.width * bytes);
  });
}

}  // namespace

// The frame names the texture whose size the pass covers: the target of an upload, the source of a
// download.
constinit const Program g_update_rgba_texture = {.run = UploadPlanes, .frame = {'u', 0}};
constinit const Program g_download_rgba_texture = {.run = DownloadPlanes, .frame = {'t', 0}};
constinit const Program g_update_rgba_conv_weight = {.run = UploadConvWeight, .frame = {'u', 0}};

constinit const Program g_update_rgba_texture_from_nv12 = {
    .group = kImageGroup, .run = Twice<UploadNv12>, .frame = {'u', 0}};
constinit const Program g_download_rgba_texture_to_nv12 = {
    .group = kImageGroup, .run = Twice<DownloadNv12>, .frame = {'t', 0}};
constinit const Program g_update_rgba_texture_from_rgb = {
    .group = kImageGroup, .run = UploadRgb, .frame = {'u', 0}};
constinit const Program g_download_rgba_texture_to_rgb = {
    .group = kImageGroup, .run = DownloadRgb, .frame = {'t', 0}};

}  // namespace zem
