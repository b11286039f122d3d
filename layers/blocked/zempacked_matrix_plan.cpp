/*
 * Multiplies images in blocks of 4 lanes by packed weights, tile by tile. Run packs up to
 * tile_pixels pixels and passes them to MultiplyTile, which fills in the kernel's parameters and
 * calls it.
 */
#include "layers/blocked/conv_executor.h"

namespace zem {

void MultiplyTile(float* c, int blocks, int64_t plane, const float* a, int pixels, int64_t depth,
                  const float* b, const float* bias, const float* post) {
  size_t parameter[kPackedWords] = {};
  parameter[kAStride] = pixels * sizeof(float);
  parameter[kDepth] = depth;
  parameter[kOutputs] = size_t{4} * blocks;
  // Strides are in bytes: 4 lanes of 4 bytes for each pixel of a plane, so 100 pixels make 1600.
  parameter[kCStride] = 4 * plane * sizeof(float);
  // The full kernel has a fixed pixel count; a shorter rest goes to the tail kernel, which is told
  // its count.
  if (pixels == NC4HW4KernelTable::Current().tile_pixels) {
    return PackedMatMul(c, a, b, parameter, nullptr, post, bias);
  }
  PackedMatMulTail(c, a, b, pixels, parameter, nullptr, post, bias);
}

// Compares estimated costs and at most writes a log line; the product is computed the same way
// regardless.
void PackedMatrixPlan::LogIfSplitPays() const {
  int32_t tile, step, block;
  GetNC4HW4TileSizes(&tile, &step, &block);
  const int64_t pixels = a_.dims[1], multiple = C4BlockMultiple(block);
  const int64_t half_pixels = pixels / tile / 2 * tile, in_blocks = a_.dims[0] / 2;
  const int64_t out_blocks = c_.dims[0] / multiple / 2 * multiple;
  if (half_pixels == 0 || out_blocks == 0 || depth_ % 8 != 0) return;
  const float weights = 4 * out_blocks / block * block * 4 * in_blocks;
  const float saved = (weights + (out_blocks + in_blocks) * tile * 4) * (float(pixels) / tile);
  const float added = 4 * weights + (16.0f * in_blocks + 28.0f * out_blocks) * half_pixels;
  if (saved > 1.5f * added) {
    ZEM_LOG(kLogInfo, "zem.PackedMatrixPlan", "matrix product computed without a split");
  }
}

// `tile` must hold tile_pixels * depth_ floats and is reused for the next tile.
void PackedMatrixPlan::Run(Band pixels, float* tile) const {
  const int most = NC4HW4KernelTable::Current().tile_pixels;
  for (int64_t first = pixels.first; first < pixels.end; first += most) {
    const int count = std::min<int64_t>(most, pixels.end - first);
    PackTileA(tile, a_.data + 4 * first, count, depth_, a_.dims[1]);
    MultiplyTile(c_.data + 4 * first, c_.dims[0], c_.dims[1], tile, count, depth_, b_, bias_,
                 post_);
  }
}

}  // namespace zem
