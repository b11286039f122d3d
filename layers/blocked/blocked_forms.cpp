/*
 * Runs element-wise operations, concatenation, PReLU, softmax and bilinear resizing on images
 * stored in blocks of kLanes channels. The CheckBlocked methods vet the inputs; the ComputeBlocks
 * methods view the buffers as BlockedImages and share the output's rows among threads, with each
 * band calling the kernel for its lane count. What bands have in common, such as the places for
 * bilinear resizing, is made before they start.
 */
#include "zem/layers/blocked/blocked_forms.h"

#include <algorithm>

#include "layers/blocked/in_blocks.h"
#include "layers/cpu/planes.h"

namespace zem {
namespace {

// Dense planes become the channels from `first` on.
template <int kLanes>
void FillLastChannels(const float* planes, int first, const BlockedImage<kLanes>& out) {
  const int64_t pixels = int64_t{out.h} * out.w;
  for (int b = 0; b < out.n; ++b) {
    // Runs to the end of the last block and not just to out.c, so that its spare lanes become 0.
    // With 8 lanes and 13 channels, lanes 5 to 7 of block 1 are cleared.
    for (int ch = first; ch < out.blocks() * kLanes; ++ch) {
      // With 8 lanes, channel 10 is lane 2 of block 1, and its pixels lie 8 floats apart.
      float* lane = out.at(b, ch / kLanes) + ch % kLanes;
      // `planes` moves on for real channels alone, and runs on from one picture to the next.
      for (int64_t p = 0; p < pixels; ++p) lane[p * kLanes] = ch < out.c ? *planes++ : 0;
    }
  }
}

}  // namespace

template <int kLanes>
ZEMErrorCode_ BlockedEltwise<kLanes>::CheckBlocked(bool shape_only,
                                                   const ZEMLayer::Tensors& inputs) {
  if (inputs.size() != 2) {
    ZEM_LOG_AT(kLogError, this->log_place(), "%s only support two input tenser", log_prefix());
    return ZEM_NOT_SUPPORTED;
  }
  const ZEMBlobDimension_ a = inputs[0]->dim(), b = inputs[1]->dim();
  // An input may be spread over the plane if it is 1x1, but not along one side: 1x1 goes with
  // 20x30, while 1x30 is refused. Channels must agree unless one input has a single one.
  const bool planes_fit =
      (a.h == b.h && a.w == b.w) || (a.h == 1 && a.w == 1) || (b.h == 1 && b.w == 1);
  if (!planes_fit || (a.c != b.c && a.c != 1 && b.c != 1)) {
    ZEM_LOG_AT(kLogError, this->log_place(),
               "%s not support different tensor_size [%d,%d,%d] != [%d,%d,%d]", log_prefix(), b.c,
               b.h, b.w, a.c, a.h, a.w);
    return ZEM_NOT_SUPPORTED;
  }
  return shape_only ? this->CheckSizes(inputs) : this->CheckInputs(inputs);
}

template <int kLanes>
ZEMErrorCode_ BlockedEltwise<kLanes>::ComputeBlocks(ZEMRTResource& rt,
                                                    const std::vector<ZEMBuff*>& in, ZEMBuff& to) {
  const BlockedImage<kLanes> out = ImageOf<kLanes>(to);
  // The input that is spread goes first, which shows in the maximum of a NaN.
  const int first = in[1]->c() < out.c || in[1]->h() < out.h || in[1]->w() < out.w;
  const bool sum = this->oper_type_ == ZEMEltwise::kSum;
  // The coefficients change places together with the inputs: if in[1] goes first, `a` is its
  // coefficient. Operations other than a sum get 1 for both.
  const float a = sum ? this->CoefficientOf(first) : 1, b = sum ? this->CoefficientOf(!first) : 1;
  ForImageRows(rt, this->default_thread_cnt_, out, [&](Band rows) {
    BlockedKernels<kLanes>::Get().eltwise[this->oper_type_](
        ImageOf<kLanes>(*in[first]), ImageOf<kLanes>(*in[!first]), out, rows, a, b);
  });
  return ZEM_OK;
}

template <int kLanes>
bool BlockedConcat<kLanes>::LeavesToParent(const ZEMLayer::Tensors&,
                                           const ZEMLayer::Tensors& outputs) const {
  // Blocks are joined along channels into a single output; other axes, or several outputs, are the
  // parent's.
  return this->axis_ != kChannel || outputs.size() > 1;
}

template <int kLanes>
void BlockedConcat<kLanes>::LogUnequalSize(const ZEMLayer::Tensors& inputs, int index) const {
  // The parent has its own wording for inputs that aren't joined in blocks.
  if (!joins_blocks()) return ZEMConcatAVX::LogUnequalSize(inputs, index);
  const ZEMBlobDimension_ dim = inputs[index]->dim(), first = inputs[0]->dim();
  ZEM_LOG_AT(kLogError, this->log_place(),
             "concat wrong enter !!bot[%d][%d,%d,%d,%d] bot[0][%d,%d,%d,%d]", index, dim.n, dim.c,
             dim.w, dim.h, first.n, first.c, first.w, first.h);
}

template <int kLanes>
ZEMErrorCode_ BlockedConcat<kLanes>::ComputeBlocks(ZEMRTResource& rt,
                                                   const std::vector<ZEMBuff*>& in, ZEMBuff& to) {
  const BlockedImage<kLanes> out = ImageOf<kLanes>(to);
  const BlockedKernels<kLanes>& kernels = BlockedKernels<kLanes>::Get();
  ForImageRows(rt, this->default_thread_cnt_, out, [&](Band rows) {
    // The output channel where the current input begins, counted anew in each band. Inputs of 5
    // and 6 channels begin at 0 and 5, so with 8 lanes the second starts in the middle of a block
    // and crosses into the next.
    int first = 0;
    for (ZEMBuff* buff : in) {
      const BlockedImage<kLanes> part = ImageOf<kLanes>(*buff);
      for (int b = 0; b < out.n; ++b) {
        kernels.move(part.at(b, 0, rows.first), part.block_stride(), 0, out.at(b, 0, rows.first),
                     out.block_stride(), first, part.c, int64_t{rows.size()} * out.w);
      }
      first += part.c;
    }
  });
  int channels = 0;
  for (const ZEMBuff* buff : in) channels += buff->c();
  // Channels that the inputs don't cover come from constant_, which must hold out.c - channels
  // dense planes for each picture. This runs once, after the bands have finished.
  if (channels < out.c) FillLastChannels(this->constant_.get(), channels, out);
  return ZEM_OK;
}

template <int kLanes>
void BlockedPReLU<kLanes>::Rectify(ZEMRTResource& rt, ZEMBuff& in, ZEMBuff& out) const {
  // Input and output must have the same lane count, as both are viewed with kLanes.
  ActivateInBands(rt, this->default_thread_cnt_, ImageOf<kLanes>(in), ImageOf<kLanes>(out),
                  Activation::Slopes(this->slope_data_.get(), this->num_slope_));
}

template <int kLanes>
ZEMErrorCode_ BlockedSoftmax<kLanes>::ComputeBlocks(ZEMRTResource& rt,
                                                    const std::vector<ZEMBuff*>& in, ZEMBuff& to) {
  const BlockedImage<kLanes> out = ImageOf<kLanes>(to);
  ForImageRows(rt, this->default_thread_cnt_, out, [&](Band rows) {
    // The kernel gets whole images and a band of rows, so a pixel's channels, spread over several
    // blocks, are all within its reach.
    BlockedKernels<kLanes>::Get().softmax(ImageOf<kLanes>(*in[0]), out, rows);
  });
  return ZEM_OK;
}

template <int kLanes>
BlockedBilinear<kLanes>::BlockedBilinear() {
  this->follows_planes_ = true;
}
template <int kLanes>
BlockedBilinear<kLanes>::~BlockedBilinear() = default;

template <int kLanes>
ZEMErrorCode_ BlockedBilinear<kLanes>::CheckBlocked(bool shape_only,
                                                    const ZEMLayer::Tensors& inputs) {
  return shape_only ? ZEM_OK : this->CheckInputs(inputs);
}

template <int kLanes>
ZEMErrorCode_ BlockedBilinear<kLanes>::ComputeBlocks(ZEMRTResource& rt,
                                                     const std::vector<ZEMBuff*>& from,
                                                     ZEMBuff& to) {
  const BlockedImage<kLanes> in = ImageOf<kLanes>(*from[0]), out = ImageOf<kLanes>(to);
  // Filled before the bands start, which then just read it. Clearing matters, since the places of
  // an earlier frame would shift the new ones.
  places_.clear();
  // Rows go first and columns after them, so the columns begin at out.h, as the kernel call below
  // expects. For an output of 4 rows and 6 columns, places 0 to 3 are rows and 4 to 9 are columns.
  for (const auto& [in_size, out_size] : {std::pair{in.h, out.h}, std::pair{in.w, out.w}}) {
    for (int i = 0; i < out_size; ++i) {
      const auto place = this->PlaceOf(i, in_size, out_size);
      places_.push_back({place.first, place.second, place.part});
    }
  }
  const int bands = LightBands(out, this->default_thread_cnt_);
  // Room for two output rows in each band, so bands that run together don't share any.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, 2 * out.row_stride());
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    BlockedKernels<kLanes>::Get().bilinear(in, out, rows, places_.data(), places_.data() + out.h,
                                           scratch[band]);
  });
  return ZEM_OK;
}

// These lists name the lane counts for which each class is made here, and they differ:
// BlockedEltwise has no line for 4, and BlockedPReLU none for 16.
template class BlockedConcat<4>;
template class BlockedPReLU<4>;
template class BlockedSoftmax<4>;
template class BlockedBilinear<4>;

template class BlockedEltwise<8>;
template class BlockedConcat<8>;
template class BlockedPReLU<8>;
template class BlockedSoftmax<8>;
template class BlockedBilinear<8>;

template class BlockedEltwise<16>;
template class BlockedConcat<16>;
template class BlockedSoftmax<16>;
template class BlockedBilinear<16>;

}  // namespace zem
