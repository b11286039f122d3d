#pragma once

#include <cstddef>
#include <cstdint>

// Kernels for blocks of 4 channels. Mode 26 computes its convolutions with half of them; nothing in
// the library calls the others. A C4 vector is the 4 channels of one pixel in one block. Steps and
// strides count floats unless they are said to be bytes; nothing has to be aligned.
namespace zem {

// The words of a packed product's `parameter`.
enum PackedWord {
  kAStride,     // bytes between the rows of packed a; only the tail reads it
  kDepth,       // rows of a and b, at least 1
  kOutputs,     // channels of c, computed in whole blocks
  kCStride,     // bytes between the blocks of c
  kBExtra = 5,  // bytes behind every block of packed b
  kPackedWords
};

struct MatVecMulParam {
  int32_t e;  // not read
  int32_t l;  // of a
  int32_t h;  // of c
  int32_t thread_count;
  bool a_transposed;  // not read
  bool b_transposed;  // h rows of l, not l rows of h
};

struct NC4HW4KernelTable {
  using PostFunction = void (*)(float* dst, const float* bias, size_t plane_count,
                                size_t block_count);
  using MatrixFunction = void (*)(float* c, const float* a, const float* b, size_t row_vectors,
                                  size_t c_stride, size_t a_stride, size_t b_stride, size_t height);

  int32_t gemm_width;
  int32_t tile_pixels;
  int32_t depth_step;
  int32_t channel_block;

  // The limits make 0 of a NaN.
  PostFunction AddBiasC4, AddBiasReluC4, AddBiasRelu6C4;
  MatrixFunction MatrixAddC4, MatrixSubC4;
  // Weights are cells of 4 x 4 with a row for each output channel.
  void (*GemmC4Width8)(float* dst, const float* src, const float* weight, size_t in_blocks,
                       size_t out_block_stride, size_t out_blocks, size_t weight_block_gap);
  void (*GemmC4)(float* dst, const float* src, const float* weight, size_t in_blocks,
                 size_t out_block_stride, size_t out_blocks, size_t width, size_t weight_block_gap);
  // e pixels of l channels become tiles of l rows of tile_pixels; the rows of a last, narrower tile
  // are as long as it is wide. The blocks of `src` lie src_plane pixels apart.
  void (*PackTileA)(float* dst, const float* src, size_t e, size_t l, size_t src_plane);
  // l rows of h, or the transposed matrix, become blocks of l C4 vectors. Any processor runs it.
  void (*PackMatrixB)(float* dst, const float* src, size_t h, size_t l, bool transpose);
  // c = a x b for one tile, then PostClampC4. `cache` is not read.
  void (*PackedMatMul)(float* c, const float* a, const float* b, const size_t* parameter,
                       float* cache, const float* post_clamp, const float* bias);
  // A last single column is summed in another order with 8 lanes. Callers that cut their pixels at
  // multiples of 8 get the same bits wherever they cut.
  void (*PackedMatMulTail)(float* c, const float* a, const float* b, size_t tail_width,
                           const size_t* parameter, float* cache, const float* post_clamp,
                           const float* bias);
  // Pixels of one block whose windows lie inside the input, without a bias.
  void (*DepthwiseLineC4)(float* dst, const float* src, const float* weight, size_t width,
                          size_t src_pixel_step, size_t fw, size_t fh, size_t tap_x_step,
                          size_t tap_y_step, size_t height, size_t src_row_step,
                          size_t dst_row_step);
  // exp(-src). `params`: ln 2, its reciprocal, the coefficients of degree 0 to 5.
  void (*ExpNegC8)(float* dst, const float* src, const float* params, size_t count8);
  // Halves go away from 0.
  void (*FloatToInt8C4)(const float* src, int8_t* dst, size_t quad_count, const float* scale,
                        int64_t min_value, int64_t max_value);
  void (*Int8ToFloatC4)(float* dst, const int8_t* src, const float* scale, size_t quad_count);
  // One thread's columns of a x b + bias, which may be null.
  void (*MatVecMul)(const float* a, const float* b, float* c, const float* bias,
                    const MatVecMulParam* param, size_t thread_index);

  // Its states: 4 lanes, 8 lanes, and 8 with the five matrix products fused.
  static const NC4HW4KernelTable kSse, kAvx, kFma;
  // kSse until InstallNC4HW4Kernels is called.
  static const NC4HW4KernelTable& Current();
};

// From any thread. It doesn't ask the processor: whoever calls a kernel has asked UseBlocks().
void InstallNC4HW4Kernels(bool fma);
void GetNC4HW4TileSizes(int32_t* e, int32_t* l, int32_t* h);

// The slots of the current table.
void AddBiasC4(float* dst, const float* bias, size_t plane_count, size_t block_count);
void AddBiasReluC4(float* dst, const float* bias, size_t plane_count, size_t block_count);
void AddBiasRelu6C4(float* dst, const float* bias, size_t plane_count, size_t block_count);
void PackTileA(float* dst, const float* src, size_t e, size_t l, size_t src_plane);
void PackMatrixB(float* dst, const float* src, size_t h, size_t l, bool transpose);
void PackedMatMul(float* c, const float* a, const float* b, const size_t* parameter, float* cache,
                  const float* post_clamp, const float* bias);
void PackedMatMulTail(float* c, const float* a, const float* b, size_t tail_width,
                      const size_t* parameter, float* cache, const float* post_clamp,
                      const float* bias);
void DepthwiseLineC4(float* dst, const float* src, const float* weight, size_t width,
                     size_t src_pixel_step, size_t fw, size_t fh, size_t tap_x_step,
                     size_t tap_y_step, size_t height, size_t src_row_step, size_t dst_row_step);

// ---- for any processor

// One picture of dense planes, or of `area` rows of `depth` channels. Spare lanes become 0.
void PackNCHWToNC4HW4(float* dst, const float* src, size_t area, size_t channels);
void UnpackNC4HW4ToNCHW(float* dst, const float* src, size_t area, size_t channels);
void PackNHWCToNC4HW4(float* dst, const float* src, size_t area, size_t depth);
// The only form of the slot PackMatrixB.
void PackMatrixBC4(float* dst, const float* src, size_t h, size_t l, bool transpose);
// `dims`: rows and columns of src, the row strides of src and dst.
void TransposeMatrixF32(float* dst, const float* src, const int32_t dims[4]);
// Adds the bias, if any, to e pixels of every block and limits them to post[2] and post[3]; a NaN
// becomes the lower limit. Without `post` it does neither.
void PostClampC4(float* dst, size_t e, const size_t* parameter, const float* post,
                 const float* bias);
// One pixel of a depthwise convolution, without a bias.
void DepthwiseUnitC4(float* dst, const float* src, const float* weight, int fw, int fh,
                     size_t weight_y_step, size_t src_x_step, size_t src_y_step);
// The fewest blocks of 4 that make whole blocks of x.
int C4BlockMultiple(int x);

}  // namespace zem
