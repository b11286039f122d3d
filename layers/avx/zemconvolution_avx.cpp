/*
 * Runs float convolution with AVX kernels and leaves what they don't take to ZEMConvolution. A run
 * prepares the buffers, has StateFor pack the weights into kept_, picks a routine and may do the
 * work of neighbouring layers offered in a Merging. Raw weights and packed forms stand in for each
 * other: DropWeight may let weight_ go after a run, and KeepWeight brings it back from the forms
 * when something needs it. The rows of the last run also live in kept_, so that a later layer can
 * still finish them.
 */
#include "zem/layers/avx/zemconvolution_avx.h"

#include <algorithm>
#include <new>
#include <optional>

#include "layers/avx/conv_rows.h"
#include "layers/avx/conv_rules.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/last_step.h"
#include "zem/layers/cpu/zempadlayer.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionAVX";

}  // namespace

struct ZEMConvolutionAVX::Kept {
  ConvForms forms;
  std::optional<ConvRows> rows;  // of the last run, which a layer behind this one may finish
  // Once set, DropWeight leaves the raw weights in place; resetting kept_ in Clear lowers it
  // again.
  bool keeps_weight = false;
};

ZEMConvolutionAVX::ZEMConvolutionAVX()
    : MergeableLayer(typeid(ZEMConvolutionAVX)), kept_(std::make_unique<Kept>()) {}

ZEMConvolutionAVX::~ZEMConvolutionAVX() = default;

ZEMErrorCode_ ZEMConvolutionAVX::Clear() {
  // With weight_ null and weight_reordered_ set, the forms are the only copy of the weights, so
  // they must outlive this call.
  if (weight_ || !weight_reordered_) *kept_ = {};
  return ZEMConvolution::Clear();
}

void ZEMConvolutionAVX::KeepWeight() const {
  kept_->keeps_weight = true;
  if (!weight_ && weight_reordered_) weight_ = kept_->forms.Weight();
}

// Unless a frame has needed it again.
void ZEMConvolutionAVX::DropWeight() {
  ConvForms& forms = kept_->forms;
  if (!weight_ && forms.source.weight) KeepWeight();
  // weight_reordered_ goes up only when the forms have let the raw weights go, since KeepWeight
  // reads it to know that they can be fetched from there.
  if (!kept_->keeps_weight && forms.DropWeight(weight_, weight_data_size_))
    weight_reordered_ = true;
}

ConvGeometry ZEMConvolutionAVX::geometry() const { return GeometryOf(*this); }

// A minimum of zero means an empty input or no output channels; such runs go to the base class, as
// does geometry that IsModest turns down.
bool ZEMConvolutionAVX::TakesPlainRoad(const ZEMTensor& input) const {
  return !UseAvx2() || !IsModest(geometry()) ||
         std::min({input.n(), input.c(), input.h(), input.w(), output_channel_}) == 0;
}

// The input's channels aren't known before a run; weights are seldom more than it needs.
bool ZEMConvolutionAVX::may_make_rows() const {
  // Weights per input channel: 64 outputs, a 3x3 kernel and 2 groups give 288, so 9216 weights
  // mean 32 input channels.
  const double per_input = 1.0 * output_channel_ * kernel_h_ * kernel_w_ / group_;
  if (per_input <= 0) return false;
  // The cap keeps the quotient within int before the cast.
  const int inputs = static_cast<int>(std::min<double>(weight_data_size_ / per_input, 1 << 30));
  return ConvRows::KindOf(geometry(), inputs, output_channel_) != ConvRows::kNone;
}

// Rows can be taken from the layer before if this one is of kind kPoints, or if that layer only
// adds zeros around its input, which RunRoutine turns into padding.
bool ZEMConvolutionAVX::may_take_rows() const {
  std::shared_ptr<ZEMLayer> producer;
  return ConvRows::KindOf(geometry(), 0, output_channel_) == ConvRows::kPoints ||
         (FindProducer(0, producer) == ZEM_OK && ZEMPadLayer::AddsZeros(*producer));
}

ZEMErrorCode_ ZEMConvolutionAVX::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  Merging alone;
  return Run(rt, shape_only, inputs, outputs, alone);
}

ZEMErrorCode_ ZEMConvolutionAVX::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                               Tensors& inputs, Tensors& outputs,
                                               Merging& merging) {
  return Run(rt, false, inputs, outputs, merging);
}

ZEMErrorCode_ ZEMConvolutionAVX::Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                     Tensors& inputs, Tensors& outputs, Merging& merging) try {
  if (TakesPlainRoad(*inputs[0])) {
    // The base class reads a finished input buffer, so rows still waiting in the layer before have
    // to be written first.
    WriteWaitingRows(*rt, default_thread_cnt_, merging.before, *inputs[0]);
    // An earlier run may have dropped weight_, which the base class computes from.
    if (!shape_only) KeepWeight();
    return ZEMConvolution::Forward(rt, shape_only, inputs, outputs);
  }
  if (!shape_only && CheckWeights(kTag) != ZEM_OK) return ZEM_FAILED;
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code = PrepareConv(rt, shape_only, ZEM_FP32, inputs, outputs, in_buff,
                                         out_buff, kTag, Border::kLeftToCaller);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, ret code:%d", code);
    return code;
  }
  if (shape_only) return ZEM_OK;
  RunRoutine(rt, Fp32View(*in_buff), Fp32View(*out_buff), merging);
  // Packing in StateFor reads weight_, so it can go only after the run.
  DropWeight();
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  ZEM_LOG(kLogError, kTag, "no memory for scratch or packed weights, layer name:%s", name_.c_str());
  return ZEM_ALLOC_FAILED;
}

ConvAVXState ZEMConvolutionAVX::StateFor(ZEMRTResource& rt, const ConvGeometry& geometry,
                                         int inputs) {
  ConvForms::Source source = {weight_,  has_bias_ ? bias_ : nullptr, inputs, output_channel_,
                              geometry, &GetKernels<ConvKernels>()};
  // With weight_ dropped, the packed forms still serve while the source is unchanged. Another
  // input channel count, geometry or kernel set means packing again, and that needs the raw
  // weights back first.
  if (!weight_ && source != kept_->forms.source) {
    KeepWeight();
    source.weight = weight_;
  }
  kept_->forms.MakeFrom(source);
  // The state points into kept_, so it mustn't be used once the forms are reset or remade.
  return {geometry, &kept_->forms, &rt, default_thread_cnt_};
}

// The output's size says how far a border reaches below and to the right.
void ZEMConvolutionAVX::RunRoutine(const std::shared_ptr<ZEMRTResource>& rt, ZEMBuffFp32Proxy in,
                                   ZEMBuffFp32Proxy out, Merging& merging) {
  ConvGeometry whole = geometry();
  const auto* before = RowsAs<RowMaker>(merging.before);
  const auto* const bordered = dynamic_cast<const BorderedRows*>(before);
  // The border needn't be written out: it is added to this layer's padding and the inside is read
  // directly. A border of 1 above and a pad_y_ of 1 give a pad_y of 2. No rows of that layer are
  // then left to make, hence the null.
  if (bordered && ConvRows::KindOf(whole, in.c, out.c) != ConvRows::kPoints) {
    whole.pad_y += bordered->top;
    whole.pad_x += bordered->left;
    in = bordered->inside;
    before = nullptr;
  }
  ConvAVXState state = StateFor(*rt, whole, in.c);
  const ConvAVXKernelFunc routine = SelectConvAVXKernel(state, in.c, out.c, in.w).routine;
  // Depthwise kernels have no registers left for a sum: they would take a third longer without one.
  // Tiles read its other input in pieces, which is slower where that comes from beyond the cache.
  constexpr int64_t kMostInTiles = 128 * 1024;
  // The limit counts floats, so it stands for 512 KiB. The sum has to be turned down before
  // TakeIntoLastStep sees the merging.
  if (ConvRows::KindOf(state, in.c, out.c) == ConvRows::kDepthwise ||
      (routine == ConvInTiles && out.c * out.plane_stride > kMostInTiles)) {
    merging.sum = nullptr;
  }
  // Fills state.last, which must be complete before the rows or the routine get the state.
  TakeIntoLastStep(rt, merging, out, state.last);
  const bool in_rows = routine != ConvInStrips && ConvRows::Fits(state, in.c, out);
  // The rows are built inside kept_ so that they outlive this call if they are left waiting.
  ConvRows* const rows = in_rows ? &kept_->rows.emplace(in, out, state) : nullptr;
  // Unless the rows can take over those of the layer before, that layer has to write its whole
  // output into the input buffer before anything here reads it.
  if (before && !(rows && rows->TakeRowsOf(*before)))
    MakeAllRows(*rt, default_thread_cnt_, *before, in);
  if (!rows) return routine(in, out, state);
  // Rows stay unmade only if the caller allows it, all layers behind were taken in and the work
  // isn't dealt out by channels. The pointer leads into kept_, so it must be used before this
  // layer runs again or is cleared.
  if (merging.may_wait && merging.taken == std::ssize(merging.behind) && !rows->DealsChannels())
    merging.waiting = rows;
  else
    rows->MakeAll();
}

}  // namespace zem
