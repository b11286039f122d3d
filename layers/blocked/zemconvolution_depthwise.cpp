/*
 * Convolves depthwise, one block of 4 channels at a time. Run gives each thread a band of rows and
 * cuts it into strips; Convolve fills a strip, and PostProcess adds the bias and the activation
 * while it is still in the cache. Convolve returns the bias that remains to be added, or null if
 * its kernel has added it, and so the 3x3 executor replaces just that one step.
 */
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/blocked/conv_executor.h"
#include "layers/blocked/kernels/pixel_pairs.h"

namespace zem {
namespace {

// Of the rows of a block that are still in the first cache for their bias and activation.
constexpr int64_t kStripFloats = 4 * 1024;

}  // namespace

void DepthwiseExecutor::PackWeight(const float* weight, float* packed) const {
  // Taps stand in for pixels here, so the weights of 4 channels for one tap lie side by side, like
  // the image's lanes.
  PackNCHWToNC4HW4(packed, weight, conv_param_->taps(), conv_param_->output_channel);
}

const float* DepthwiseExecutor::Convolve(const Image& in, const Image& out, Band rows,
                                         const float* weights, const float* bias, float*) const {
  const ConvolutionParams& p = *conv_param_;
  // Output columns whose kernel lies within the width, which the line kernel can take in one go.
  const Band inner = ColumnsInside(p, in.w, out.w);
  const int64_t weight_row = int64_t{4} * p.kernel_w, x_step = int64_t{4} * p.dilate_x;
  const int64_t y_step = p.dilate_y * in.row_stride();
  for (int64_t y = rows.first; y < rows.end; ++y) {
    // Kernel rows that lie in the border are left out, so only its columns go pixel by pixel.
    const int64_t top = y * p.stride_h - p.pad_y;
    // With padding 1, a 3x3 kernel at output row 0 has top -1, so `down` is {1, 3} and the first
    // row of weights is skipped.
    const Band down = TapsInside(top, p.kernel_h, p.dilate_y, in.h);
    const float* taps = weights + down.first * weight_row;
    const auto source = [&](int64_t x, Band across) {
      // With no taps inside, the address is just a placeholder for a kernel told to read 0 taps.
      if (down.size() == 0 || across.size() == 0) return in.data;
      return in.at(0, 0, top + int64_t{down.first} * p.dilate_y,
                   x * p.stride_w - p.pad_x + int64_t{across.first} * p.dilate_x);
    };
    // The two borders around `inner`. An empty `inner` must have equal ends, or pixels would be
    // left out or done twice.
    for (const Band columns : {Band{0, inner.first}, Band{inner.end, out.w}}) {
      for (int64_t x = columns.first; x < columns.end; ++x) {
        const Band across = TapsInside(x * p.stride_w - p.pad_x, p.kernel_w, p.dilate_x, in.w);
        DepthwiseUnitC4(out.at(0, 0, y, x), source(x, across), taps + int64_t{4} * across.first,
                        across.size(), down.size(), weight_row, x_step, y_step);
      }
    }
    if (inner.size() == 0) continue;
    // One row a call, since `down` and `taps` may differ from row to row.
    DepthwiseLineC4(out.at(0, 0, y, inner.first), source(inner.first, {0, p.kernel_w}), taps,
                    inner.size(), size_t{4} * p.stride_w, p.kernel_w, down.size(), x_step, y_step,
                    1, 0, 0);
  }
  return bias;
}

// The table's post functions know two activations. Others, and spare lanes, take a second pass.
void DepthwiseExecutor::PostProcess(const Image& out, Band rows, int block,
                                    const float* bias) const {
  constexpr float kNoBias[4] = {};
  Activation rest = conv_param_->activation();
  NC4HW4KernelTable::PostFunction post = nullptr;
  if (rest.type == Activation::kRelu) post = AddBiasReluC4;
  if (rest.type == Activation::kClip && rest.min == 0 && rest.max == 6) post = AddBiasRelu6C4;
  // Emptied so that the second pass doesn't apply the activation again.
  if (post) rest = {};
  if (!post && bias) post = AddBiasC4;
  // The post functions read a bias in any case, so a bias that was already added is replaced by
  // zeros.
  if (post) post(out.at(0, 0, rows.first), bias ? bias : kNoBias, int64_t{rows.size()} * out.w, 1);
  // The target is a single block and its kernel counts from channel 0, so the slopes move on by 4
  // a block.
  if (rest.type == Activation::kPRelu) rest.slopes += 4 * block;
  BlockedKernels<4>::Get().activate(out, out, rows, rest);
}

void DepthwiseExecutor::Run(ZEMRTResource& rt, int threads, ZEMBuff& from, ZEMBuff& to) {
  NeedWeight();
  const Image in = ImageOf<4>(from), out = ImageOf<4>(to);
  // In fours, as the 3x3 kernel takes them.
  const int most = std::max<int64_t>(kStripFloats / out.row_stride() / 4, 1) * 4;
  const int bands = BandsOf(out, threads);
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, in.row_stride() + out.row_stride());
  ForRows(rt, bands, out.h, [&](Band own, int band) {
    for (int b = 0; b < out.n; ++b) {
      for (int block = 0; block < out.blocks(); ++block) {
        // The last block may be partly filled: of 6 channels, block 1 has 2.
        const int channels = std::min(4, out.c - 4 * block);
        const Image source = {1, channels, in.h, in.w, in.at(b, block)};
        const Image target = {1, channels, out.h, out.w, out.at(b, block)};
        for (Band rows = {own.first, own.first}; rows.end < own.end;) {
          // For output rows of 400 floats, 4096 / 400 is 10, rounded down to 8 rows a strip. Very
          // long rows still go 4 at a time.
          rows = {rows.end, rows.end + std::min(most, own.end - rows.end)};
          const float* bias =
              Convolve(source, target, rows, packed_weight() + block * conv_param_->taps() * 4,
                       padded_bias_.data() + 4 * block, scratch[band]);
          PostProcess(target, rows, block, bias);
        }
      }
    }
  });
}

const float* Depthwise3x3Executor::Convolve(const Image& in, const Image& out, Band rows,
                                            const float* weights, const float* bias,
                                            float* scratch) const {
  const ConvolutionParams& p = *conv_param_;
  GetKernels<PixelPairKernels>().depthwise3x3[p.stride_w - 1](in, out, rows, p.pad_y, p.pad_x,
                                                              weights, bias, scratch);
  // The kernel was given the bias, so PostProcess must not add it again.
  return nullptr;
}

}  // namespace zem
