#pragma once

#include <array>

#include "layers/blocked/conv_accelerator.h"
#include "layers/blocked/kernels/nc4hw4_table.h"

// The accelerators of mode 26, over the installed NC4HW4KernelTable. They keep weights only: sizes,
// addresses and scratch memory are taken anew on every run.
namespace zem {

using ConvolutionParams = BlockedConvParam;
// Two numbers that nobody reads, the lower limit and the upper one.
using PostClampParams = std::array<float, 4>;

// One operand of a product: blocks, C4 vectors in each, 4.
struct TensorParams {
  float* data;
  std::array<int, 3> dims;
};

// c = a x b, where the vectors of a and c are pixels and those of b the rows of packed weights.
class PackedMatrixPlan {
 public:
  // Bands of pixels that begin at multiples of this give the bits of a single one.
  static constexpr int kPixelStep = 8;

  // `bias` and `post` may be null, and must outlive the plan. c may lie where a does.
  PackedMatrixPlan(const TensorParams& a, const float* b, int depth, const TensorParams& c,
                   const float* bias, const float* post)
      : a_(a), c_(c), b_(b), bias_(bias), post_(post), depth_(depth) {}

  // Logs where seven products of half the size would beat eight. The plan never splits.
  void LogIfSplitPays() const;
  // `tile` takes tile_pixels floats for every row of b.
  void Run(Band pixels, float* tile) const;

 private:
  TensorParams a_, c_;
  const float *b_, *bias_, *post_;
  int depth_;
};

// At most a tile of packed pixels times b, into `blocks` blocks that lie `plane` pixels apart.
void MultiplyTile(float* c, int blocks, int64_t plane, const float* a, int pixels, int64_t depth,
                  const float* b, const float* bias, const float* post);

class ConvExecutor : public BlockedConvAccelerator<4> {
 public:
  // Asked before every run: whether the executor takes such an input.
  virtual ZEMErrorCode_ Prepare(const ZEMBlobDimension_& /*input*/) { return ZEM_OK; }
  PostClampParams GetPostClampParams() const;

 protected:
  static int TilePixels() { return NC4HW4KernelTable::Current().tile_pixels; }
  // What the limits leave to do on some pixels of a picture: slopes, and spare lanes.
  void FinishPixels(const Image& picture, Band pixels) const;
};

// Any shape: the tile filter where that is faster, else the product of the weights with what lies
// under them, gathered for one tile of pixels at a time.
class ConvTileExecutor : public ConvExecutor {
 public:
  bool ReadsPlanes(const ConvolutionParams& param) const override;
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;

 protected:
  // For every group a packed matrix whose rows go by tap, then by channel.
  void PackWeight(const float* weight, float* packed) const override;

 private:
  struct Source;

  void RunGathered(ZEMRTResource& rt, int threads, ZEMBuff& in, const Image& out) const;
  void PackWindows(const Source& in, int group, Band pixels, int width, float* packed,
                   float* scratch) const;
  void RunTiles(ZEMRTResource& rt, int threads, const Tiles& filter, const Image& in,
                const Image& out);
};

// One picture without stride or border, as one long row. Groups and planes are gathered.
class Conv1x1Executor : public ConvTileExecutor {
 public:
  ZEMErrorCode_ Prepare(const ZEMBlobDimension_& input) override;
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;

 private:
  int planned_pixels_ = 0;  // so that the plan's log line comes once for a size
};

// One channel in every group.
class DepthwiseExecutor : public ConvExecutor {
 public:
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;

 protected:
  void PackWeight(const float* weight, float* packed) const override;
  void InitBias() override { PadBias(1); }

  // Some rows of pictures of one block. It answers the bias, unless that has been added.
  virtual const float* Convolve(const Image& in, const Image& out, Band rows, const float* weights,
                                const float* bias, float* scratch) const;

 private:
  void PostProcess(const Image& out, Band rows, int block, const float* bias) const;
};

// The same for 3x3, undilated, at stride 1 or 2. With the table's kernel, stride 2 took twice as
// long.
class Depthwise3x3Executor : public DepthwiseExecutor {
 protected:
  const float* Convolve(const Image& in, const Image& out, Band rows, const float* weights,
                        const float* bias, float* scratch) const override;
};

}  // namespace zem
