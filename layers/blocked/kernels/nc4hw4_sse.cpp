// What any processor runs: the table's first state, the way to its current one, and packing.
#include <atomic>
#include <numeric>

#include "core/channel_copy.h"
#include "layers/avx/kernels/intrinsics.h"
#include "layers/blocked/kernels/nc4hw4_table.h"

#include "layers/blocked/kernels/nc4hw4_table.inl"

namespace zem {
namespace {

using Sse = Vector4<false>;
using Table = NC4HW4KernelTable;

// One pointer, so that no thread sees a table half installed.
constinit std::atomic<const Table*> g_current = &Table::kSse;

// A picture as one row.
ZEMBlobDimension_ RowOf(size_t area, size_t channels) {
  // Both counts are narrowed to 32 bits, so neither area nor channels may exceed what an int32_t
  // holds.
  return {1, static_cast<int32_t>(channels), 1, static_cast<int32_t>(area)};
}

// Strides in floats, with the channels rounded up to whole blocks. For 10 pixels of 6 channels, 4
// lanes give (6 + 3) / 4 * 4 * 10 = 80 floats for the picture and 40 from block to block; 1 lane
// gives 60 and 10, which is dense planes.
ZEMBuffLayout RowLayout(int64_t area, int64_t channels, int64_t lanes) {
  return {(channels + lanes - 1) / lanes * lanes * area, lanes * area, lanes * area, lanes, lanes};
}

}  // namespace

// Initialized at compile time, so a kernel called from another file's static initializer already
// finds this table filled.
constinit const Table Table::kSse = kC4Table<Sse>;

// The tables are static and constant, so the reference stays valid after another one is installed.
// Two calls may return different tables, so values that belong together should be read through one
// reference.
const Table& Table::Current() { return *g_current; }

// Only the pointer changes: a kernel that is already running finishes with the table it was taken
// from. Nothing here leads back to kSse.
void InstallNC4HW4Kernels(bool fma) { g_current = fma ? &Table::kFma : &Table::kAvx; }

void GetNC4HW4TileSizes(int32_t* e, int32_t* l, int32_t* h) {
  // Looked up once, so that the three sizes come from the same table. Buffers laid out by them
  // need that table's packing and products as well, so install the kernels before asking.
  const Table& table = Table::Current();
  *e = table.tile_pixels;
  *l = table.depth_step;
  *h = table.channel_block;
}

// Like the other forwards down to DepthwiseLineC4, this looks the table up at every call, so newly
// installed kernels take effect with the next call.
void AddBiasC4(float* dst, const float* bias, size_t plane_count, size_t block_count) {
  Table::Current().AddBiasC4(dst, bias, plane_count, block_count);
}

void AddBiasReluC4(float* dst, const float* bias, size_t plane_count, size_t block_count) {
  Table::Current().AddBiasReluC4(dst, bias, plane_count, block_count);
}

void AddBiasRelu6C4(float* dst, const float* bias, size_t plane_count, size_t block_count) {
  Table::Current().AddBiasRelu6C4(dst, bias, plane_count, block_count);
}

void PackTileA(float* dst, const float* src, size_t e, size_t l, size_t src_plane) {
  Table::Current().PackTileA(dst, src, e, l, src_plane);
}

void PackMatrixB(float* dst, const float* src, size_t h, size_t l, bool transpose) {
  Table::Current().PackMatrixB(dst, src, h, l, transpose);
}

void PackedMatMul(float* c, const float* a, const float* b, const size_t* parameter, float* cache,
                  const float* post_clamp, const float* bias) {
  Table::Current().PackedMatMul(c, a, b, parameter, cache, post_clamp, bias);
}

void PackedMatMulTail(float* c, const float* a, const float* b, size_t tail_width,
                      const size_t* parameter, float* cache, const float* post_clamp,
                      const float* bias) {
  Table::Current().PackedMatMulTail(c, a, b, tail_width, parameter, cache, post_clamp, bias);
}

void DepthwiseLineC4(float* dst, const float* src, const float* weight, size_t width,
                     size_t src_pixel_step, size_t fw, size_t fh, size_t tap_x_step,
                     size_t tap_y_step, size_t height, size_t src_row_step, size_t dst_row_step) {
  Table::Current().DepthwiseLineC4(dst, src, weight, width, src_pixel_step, fw, fh, tap_x_step,
                                   tap_y_step, height, src_row_step, dst_row_step);
}

// For 10 pixels of 6 channels, src holds 60 floats and dst needs room for 80. Channel 5 of pixel 2
// moves from src[52] to dst[40 + 2 * 4 + 1], which is dst[49].
void PackNCHWToNC4HW4(float* dst, const float* src, size_t area, size_t channels) {
  CopyChannels(RowOf(area, channels), dst, RowLayout(area, channels, 4), src,
               RowLayout(area, channels, 1));
}

// The same two layouts with their roles exchanged. dst needs room for the real channels only, as
// the spare lanes of the last block aren't copied.
void UnpackNC4HW4ToNCHW(float* dst, const float* src, size_t area, size_t channels) {
  CopyChannels(RowOf(area, channels), dst, RowLayout(area, channels, 1), src,
               RowLayout(area, channels, 4));
}

// Its channels are planes that lie one float apart.
void PackNHWCToNC4HW4(float* dst, const float* src, size_t area, size_t depth) {
  // A step of 1 leads to the next channel and a step of depth to the same channel of the next
  // pixel.
  CopyChannels(RowOf(area, depth), dst, RowLayout(area, depth, 4), src,
               {.group = 1, .pixel = static_cast<int64_t>(depth)});
}

// The l entries take the place of pixels and h that of channels. Transposed, each of the h rows is
// a plane of l floats; otherwise each of the l rows is a pixel with h channels. With h = 6 and l =
// 10 both give 2 blocks of 40 floats.
void PackMatrixBC4(float* dst, const float* src, size_t h, size_t l, bool transpose) {
  (transpose ? PackNCHWToNC4HW4 : PackNHWCToNC4HW4)(dst, src, l, h);
}

// Walks the columns of src outside and its rows inside. For 2 rows of 3 with row strides 3 and 2,
// the entry in row 0, column 2 goes from src[2] to dst[2 * 2 + 0].
void TransposeMatrixF32(float* dst, const float* src, const int32_t dims[4]) {
  StridedCopy({1, 1, 1, dims[1], dims[0]}, dst, {0, 0, 0, dims[3], 1}, src, {0, 0, 0, 1, dims[2]});
}

// Stays at 4 lanes whichever table is installed, so it needs no check of the processor.
void PostClampC4(float* dst, size_t e, const size_t* parameter, const float* post,
                 const float* bias) {
  PostClamp<Sse>(dst, e, parameter, post, bias);
}

// Overwrites dst, with zeros if the window is empty. The weights' row step is separate from fw, so
// a window cut at the border can still step over whole kernel rows: with a step of 12 for 3 taps
// and fw = 2, the tap at fy = 1, fx = 1 reads weight + 16.
void DepthwiseUnitC4(float* dst, const float* src, const float* weight, int fw, int fh,
                     size_t weight_y_step, size_t src_x_step, size_t src_y_step) {
  Sse::V sum = {};
  for (int fy = 0; fy < fh; ++fy) {
    for (int fx = 0; fx < fw; ++fx) {
      sum += Sse::Load(src + fy * src_y_step + fx * src_x_step) *
             Sse::Load(weight + fy * weight_y_step + 4 * fx);
    }
  }
  Sse::Store(dst, sum);
}

// The least common multiple of x and 4, counted in blocks of 4. x = 6 gives 6 / 2 = 3 blocks, 12
// channels or two blocks of 6; x = 8 gives 2.
int C4BlockMultiple(int x) { return x / std::gcd(x, 4); }

}  // namespace zem
