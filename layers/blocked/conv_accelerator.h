#pragma once

#include <memory>
#include <vector>

#include "layers/avx/conv_state.h"
#include "layers/blocked/in_blocks.h"
#include "layers/blocked/kernels/rows.h"
#include "zem/core/large_vector.h"
#include "zem/layers/blocked/blocked_convolution.h"

namespace zem {

struct BlockedConvParam : ConvGeometry {
  int input_channel;
  int output_channel;
  bool has_bias;
  // Held, since the layer may load other arrays at any time; the weights until Init has them.
  std::shared_ptr<float> weight;
  std::shared_ptr<float> bias;
  ConvEpilogue epilogue;
  Activation merged;  // of the layer behind, for one run of a convolution without an epilogue

  int group_inputs() const { return input_channel / group; }
  int group_outputs() const { return output_channel / group; }
  int64_t taps() const { return int64_t{kernel_h} * kernel_w; }
  bool IsPointwise() const {
    return taps() == 1 && pad_x == 0 && pad_y == 0 && dilate_x == 1 && dilate_y == 1;
  }
  bool IsDepthwise() const { return group == input_channel && group == output_channel; }
  Activation activation() const {
    if (merged.type != Activation::kNone) return merged;
    return {Activation::Type(epilogue.type), epilogue.slopes.data(), epilogue.min, epilogue.max};
  }
};

inline int64_t PartsOf(int64_t count, int64_t size) { return (count + size - 1) / size; }

// The taps of a kernel that lie inside a row or column of `size` when its first is at `start`.
inline Band TapsInside(int64_t start, int kernel, int dilation, int size) {
  const auto before = [&](int64_t place) {
    const int64_t ahead = std::max<int64_t>(place - start, 0);
    return int(std::min<int64_t>(dilation == 1 ? ahead : PartsOf(ahead, dilation), kernel));
  };
  return {before(0), before(size)};
}

// The columns of the output whose windows lie inside the input.
inline Band ColumnsInside(const ConvGeometry& g, int in_width, int out_width) {
  return WindowsInside(out_width, in_width, g.kernel_w, g.stride_w, g.pad_x, g.dilate_x);
}

// Floats that begin on a cache line: a vector of weights that lies across two takes two loads.
class PackedFloats {
 public:
  void AssignZeros(int64_t count) { lines_.assign((count + 15) / 16, {}); }
  float* data() { return reinterpret_cast<float*>(lines_.data()); }
  const float* data() const { return reinterpret_cast<const float*>(lines_.data()); }

 private:
  struct alignas(64) Line {
    float values[16];
  };
  LargeVector<Line> lines_;
};

// Owns a convolution's weights in the order of its kernels. All of it may throw std::bad_alloc.
template <int kLanes>
class BlockedConvAccelerator {
 public:
  virtual ~BlockedConvAccelerator() = default;

  // The parameters must outlive the accelerator.
  void Init(const BlockedConvParam& param) {
    conv_param_ = &param;
    forms_.MakeFrom({param.weight, nullptr, param.input_channel, param.output_channel, param});
    InitBias();
  }
  // With the weights as they were loaded, until somebody drops them, and in the kernels' order.
  ConvForms& forms() { return forms_; }
  // Whether Run takes an input in planes as well.
  virtual bool ReadsPlanes(const BlockedConvParam&) const { return false; }
  // The whole output, with its activation. Sizes fit the parameters and aren't 0.
  virtual void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) = 0;

 protected:
  using Image = BlockedImage<kLanes>;
  using Tiles = typename BlockedKernels<kLanes>::Tiles;

  static int64_t BlocksOf(int64_t channels) { return (channels + kLanes - 1) / kLanes; }

  // Before packed_weight() is read: the tile filter does without, so frames make it that need it.
  void NeedWeight();
  const float* packed_weight() const { return forms_.rows.data(); }
  // Cells of a row for each channel by group, output block, input block and tap.
  virtual void PackWeight(const float* weight, float* packed) const;
  // Every group in whole blocks.
  virtual void InitBias() { PadBias(conv_param_->group); }
  void PadBias(int groups);
  // The kernels of rows.h are told to apply a ReLU. Any other activation, and the spare lanes, are
  // left over.
  bool ReluInKernels() const { return kLanes > 4 && conv_param_->activation().IsMaxWithZero(); }
  Activation LeftOver() const { return ReluInKernels() ? Activation{} : conv_param_->activation(); }
  // On rows that were just computed, while the cache has them.
  void RunActivation(const Image& picture, Band rows) const {
    BlockedKernels<kLanes>::Get().activate(picture, picture, rows, LeftOver());
  }
  // For a convolution that makes every product.
  int BandsOf(const Image& out, int threads) const {
    const double vectors = out.block_stride() / 8.0 * out.blocks() * out.n;
    const double products = vectors * conv_param_->group_inputs() * conv_param_->taps();
    return std::max(BandsFor(products, threads), LightBands(out, threads));
  }
  // The tile filter that fits and is faster for this output, or null.
  const Tiles* TilesFor(const Image& out, int least_tiles = 1) const;
  // A vector for every point, output block and input channel.
  const float* TileWeights(const Tiles& filter);

  const BlockedConvParam* conv_param_ = nullptr;
  PackedFloats padded_bias_;
  int64_t padded_outputs_ = 0;  // in it, and in every row of packed weights

 private:
  ConvForms forms_;
};

// The three accelerators of a mode whose kernels are rows of kernels/rows.h, such as NC8xRows.

// Any shape: the tile filter where that is faster, else strips of rows.
template <class Rows>
class GeneralAccelerator : public BlockedConvAccelerator<Rows::kLanes> {
 public:
  bool ReadsPlanes(const BlockedConvParam& param) const override;
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;

 protected:
  static constexpr int L = Rows::kLanes;
  using Image = BlockedImage<L>;

 private:
  struct Window;
  using Tiles = typename BlockedKernels<L>::Tiles;

  void RunTiles(ZEMRTResource& rt, int threads, const Tiles& filter, const Image& in,
                const Image& out);
  bool MakesWeights(const Tiles& filter, const Image& out) const;
  void RunFewTiles(ZEMRTResource& rt, int threads, const Tiles& filter, const Image& in,
                   const Image& out);
  void RunStrips(ZEMRTResource& rt, int threads, ZEMBuff& in, const Image& out) const;
  Window OpenWindow(ZEMBuff& in, int picture, int group, Band rows, float* scratch) const;
  void ConvBorder(ProductArgs args, int blocks, int in_width, Band columns) const;
  void ConvStrip(const Window& window, int in_height, int group, Band rows, int width, float* out,
                 int64_t out_block) const;
};

// 1x1 without border, whose groups fill blocks.
template <class Rows>
class PointwiseAccelerator : public GeneralAccelerator<Rows> {
 public:
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;
};

// One channel in every group.
template <class Rows>
class DepthwiseAccelerator : public BlockedConvAccelerator<Rows::kLanes> {
 public:
  void Run(ZEMRTResource& rt, int threads, ZEMBuff& in, ZEMBuff& out) override;

 protected:
  void PackWeight(const float* weight, float* packed) const override;
  void InitBias() override { this->PadBias(1); }

 private:
  static constexpr int L = Rows::kLanes;
  using Image = BlockedImage<L>;

  void DepthwiseConv(const Image& in, const Image& out, Band blocks, Band rows) const;
};

// The one of them that fits, or null.
template <class Rows>
std::shared_ptr<BlockedConvAccelerator<Rows::kLanes>> ChooseAccelerator(const BlockedConvParam& p) {
  if (p.input_channel % p.group != 0 || p.output_channel % p.group != 0) return nullptr;
  const bool whole_blocks =
      p.group_inputs() % Rows::kLanes == 0 && p.group_outputs() % Rows::kLanes == 0;
  if (p.IsPointwise() && (p.group == 1 || whole_blocks)) {
    return std::make_shared<PointwiseAccelerator<Rows>>();
  }
  if (p.group > 1 && p.IsDepthwise()) return std::make_shared<DepthwiseAccelerator<Rows>>();
  return std::make_shared<GeneralAccelerator<Rows>>();
}

using zem_conv2d_nc8x_param = BlockedConvParam;
using zem_conv2d_nc8x_acc_fma = GeneralAccelerator<NC8xRows>;
using zem_pointwise_nc8x_acc_fma = PointwiseAccelerator<NC8xRows>;
using zem_depthwise2d_nc8x_acc_fma = DepthwiseAccelerator<NC8xRows>;

using zem_conv2d_param = BlockedConvParam;
using zem_conv2d_nc16x_acc_avx512 = GeneralAccelerator<NC16xRows>;
using zem_pointwise_nc16x_avx512 = PointwiseAccelerator<NC16xRows>;
using zem_depthwise2d_nc16x_avx512 = DepthwiseAccelerator<NC16xRows>;

}  // namespace zem
