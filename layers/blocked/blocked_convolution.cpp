/*
 * Runs convolutions on images stored in blocks of kLanes channels. SyncParamToDev fixes the
 * parameters and makes an accelerator; a frame then goes to it through ComputeBlocks or, where
 * LeavesToParent says so, to the plain convolution with the activation applied afterwards. The
 * weights may live in the layer or just in the accelerator's forms, so whoever needs them in the
 * layer calls KeepWeight first. BlockedConvActivation wraps such a convolution and gives it the
 * activation as an epilogue.
 */
#include "zem/layers/blocked/blocked_convolution.h"

#include <algorithm>
#include <new>

#include "layers/avx/conv_state.h"
#include "layers/avx/last_step.h"
#include "layers/blocked/conv_accelerator.h"

namespace zem {
namespace {

// Behind the plain convolution, for a processor without the kernels' instructions.
void ActivatePlanes(const ZEMBuffFp32Proxy& out, const Activation& a) {
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      float* plane = out.plane(b, ch);
      // Works in place over the whole plane stride, padding included.
      std::transform(plane, plane + out.plane_stride, plane, [&](float x) {
        // A NaN becomes a.min, because std::max returns its first argument when the comparison is
        // false.
        if (a.type == Activation::kClip) return std::min(a.max, std::max(a.min, x));
        // A NaN fails this test too: kRelu then makes it 0, while a slope leaves it NaN.
        if (x >= 0) return x;
        if (a.type == Activation::kRelu) return 0.0f;
        return x * a.slopes[a.type == Activation::kPRelu ? ch : 0];
      });
    }
  }
}

// With the same bits; it points into the step. None for a scale.
Activation ActivationOf(const LastStep& step) {
  if (step.activation == LastStep::kBounds)
    return {Activation::kClip, nullptr, step.low, step.high};
  if (step.activation == LastStep::kSlopes) return {Activation::kPRelu, step.slopes};
  if (step.activation == LastStep::kSlope) return {Activation::kLeakyRelu, &step.slope};
  return {};
}

}  // namespace

template <int kLanes>
BlockedConvolution<kLanes>::BlockedConvolution(const std::type_info& own_class)
    : MergeableLayer(own_class) {}
template <int kLanes>
BlockedConvolution<kLanes>::~BlockedConvolution() = default;

template <int kLanes>
BlockedConvParam BlockedConvolution<kLanes>::PresentParam() const {
  BlockedConvParam param = {};
  static_cast<ConvGeometry&>(param) = GeometryOf(*this);
  param.output_channel = this->output_channel_;
  param.has_bias = this->has_bias_;
  // Otherwise input_channel stays 0, which SyncParamToDev takes as arrays that don't fit.
  if (param.output_channel > 0 && param.taps() > 0) {
    // The inputs follow from the number of weights: 1152 weights for 32 outputs and 9 taps give 4
    // in each group, so 8 channels with 2 groups. The product is taken in 64 bits and capped.
    const int64_t inputs = this->weight_data_size_ / param.output_channel / param.taps();
    param.input_channel = std::min<int64_t>(inputs * param.group, INT32_MAX);
  }
  return param;
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::SyncParamToDev() try {
  ZEMConvolution::SyncParamToDev();
  // Weights that an earlier frame let go are read back from the old accelerator, so this must come
  // before accelerator_ is reset.
  if (!this->weight_ && this->weight_reordered_) KeepWeight();
  this->weight_reordered_ = false;
  accelerator_ = nullptr;
  this->reads_planes_ = false;
  const BlockedConvParam present = PresentParam();
  // The first sync fixes the geometry and the kind of epilogue. Later ones bring new weights,
  // biases and slopes, and LeavesToParent compares the fixed geometry with the present one.
  if (!param_) {
    param_ = std::make_unique<BlockedConvParam>(present);
    param_->epilogue = epilogue_;
  }
  param_->weight = this->weight_;
  param_->bias = this->bias_;
  param_->epilogue.slopes = epilogue_.slopes;
  // Such a layer is its parent's, which refuses it or needs no weights.
  const bool arrays_fit = present.taps() == param_->taps() && present.group == param_->group &&
                          present.input_channel == param_->input_channel &&
                          present.output_channel == param_->output_channel;
  if (!arrays_fit || param_->input_channel < 1 || !param_->weight ||
      (param_->has_bias && !param_->bias)) {
    // No weight and no accelerator together are the sign by which LeavesToParent picks the plain
    // convolution.
    param_->weight = nullptr;
    return ZEM_OK;
  }
  const std::shared_ptr<Accelerator> made = MakeAccelerator(*param_);
  // Here param_ keeps its weight, so LeavesToParent answers false and CheckBlocked reports
  // ZEM_NO_KERNEL.
  if (!made) {
    LogNoAccelerator();
    return ZEM_OK;
  }
  // Comes before accelerator_ is set, so that running out of memory here leaves no half-made
  // accelerator behind.
  made->Init(*param_);
  param_->weight = nullptr;  // the accelerator has it
  accelerator_ = made;
  this->reads_planes_ = made->ReadsPlanes(*param_);
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  LogInitFailure(ZEM_ALLOC_FAILED);
  return ZEM_ALLOC_FAILED;
}

template <int kLanes>
void BlockedConvolution<kLanes>::LogInitFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, this->log_place(), "InitWeight failed:%d", code);
}

// No tensor with a border is made, unless the parent computes. It takes planes besides.
template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::GetCalcResourceRequirement(
    std::shared_ptr<ZEMRTResource> rt, const ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
    bool inplace, ZEMCalcResourceRequirement& requirement) {
  ZEMErrorCode_ code =
      ZEMLayer::GetCalcResourceRequirement(rt, inputs, outputs, inplace, requirement);
  if (code == ZEM_OK && LeavesToParent(inputs, outputs)) {
    // The plain convolution reads and writes float planes, so both tensors are required in that
    // form too, and the input with its border.
    for (ZEMTensor* tensor : {inputs[0].get(), outputs[0].get()}) {
      if (code == ZEM_OK) code = this->RequireTensor(*tensor, tensor->dim(), ZEM_FP32, requirement);
    }
    if (code == ZEM_OK) code = this->RequireBorder(inputs, ZEM_FP32, requirement);
  }
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, this->log_place(), "GetCalcResourceRequirement failed, ret:%d", code);
  }
  return code;
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt,
                                                        ZEMLayer::Tensors& inputs,
                                                        ZEMLayer::Tensors& outputs,
                                                        Merging& merging) {
  // An activation whose output the host asks for has to leave planes.
  const bool may_take = !merging.behind.empty() &&
                        merging.behind[0]->CalcRequirementDataType() == this->kType &&
                        accelerator_ && param_->epilogue.type == Activation::kNone &&
                        UseBlocks(this->kType) && !LeavesToParent(inputs, outputs);
  if (!may_take) return this->Forward(rt, false, inputs, outputs);
  // `merged` may point into this step, which therefore has to live until the run is over.
  LastStep step;
  TakeIntoLastStep(merging.behind.first(1), param_->output_channel, step);
  param_->merged = ActivationOf(step);
  // A scale gives kNone: nothing is taken then, and the layer behind still has to run.
  merging.taken = param_->merged.type != Activation::kNone;
  const ZEMErrorCode_ code = this->Forward(rt, false, inputs, outputs);
  // Cleared on failure as well. Otherwise the next frame would apply the activation again, through
  // pointers into a step that is gone.
  param_->merged = {};
  return code;
}

// The parent refuses what doesn't fit, and computes what is odd: more weights than are needed,
// empty tensors, borders beyond what the kernels count in 32 bits.
template <int kLanes>
bool BlockedConvolution<kLanes>::LeavesToParent(const ZEMLayer::Tensors& inputs,
                                                const ZEMLayer::Tensors&) const {
  // Before the first sync the answer is no, and CheckBlocked refuses the frame for want of an
  // accelerator.
  if (!param_) return false;
  if (!param_->weight && !accelerator_) return true;
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  // These cases aren't the parent's either: CheckBlocked turns them down with ZEM_NO_KERNEL.
  if (!accelerator_ || dim.c % param_->group != 0) return false;
  constexpr int kMostPad = 1 << 20;
  // The last test catches a layer whose settings have changed since the accelerator was made for
  // them.
  return dim.c != param_->input_channel || std::min({dim.n, dim.h, dim.w}) < 1 ||
         std::max(param_->pad_x, param_->pad_y) >= kMostPad || this->CheckInput(dim) != ZEM_OK ||
         static_cast<const ConvGeometry&>(*param_) != PresentParam();
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::CheckSlopes() const {
  const ConvEpilogue& epilogue = param_->epilogue;
  // kPRelu needs a slope for each output channel, kLeakyRelu one, as true counts as 1, and the
  // other types none.
  const int needed = epilogue.type == Activation::kPRelu ? std::max(this->output_channel_, 1)
                                                         : epilogue.type == Activation::kLeakyRelu;
  if (std::ssize(epilogue.slopes) >= needed) return ZEM_OK;
  return this->Failed("too few slopes", ZEM_FAILED);
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::ForwardOnPlanes(std::shared_ptr<ZEMRTResource> rt,
                                                          bool shape_only,
                                                          ZEMLayer::Tensors& inputs,
                                                          ZEMLayer::Tensors& outputs) {
  const bool activated = !shape_only && param_ && param_->epilogue.type != Activation::kNone;
  // Checked ahead of the convolution, because ActivatePlanes indexes the slopes without a test of
  // its own.
  ZEMErrorCode_ code = activated ? CheckSlopes() : ZEM_OK;
  // The plain convolution works from weight_, which may have been dropped after a blocked frame.
  if (!shape_only) KeepWeight();
  if (code == ZEM_OK) code = ZEMConvolution::Forward(rt, shape_only, inputs, outputs);
  if (code != ZEM_OK || !activated) return code;
  std::shared_ptr<ZEMBuff> buff;
  // The convolution has written its result by now, and the activation changes it in place.
  code = outputs[0]->GetDataBuff(ZEM_FP32, buff);
  if (code == ZEM_OK) ActivatePlanes(Fp32View(*buff), param_->activation());
  return code;
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::CheckBlocked(bool shape_only,
                                                       const ZEMLayer::Tensors& inputs) {
  // A shape needs neither weights nor slopes, so it can be had before an accelerator exists.
  if (shape_only) return ZEM_OK;
  if (accelerator_ && inputs[0]->c() % param_->group == 0) return CheckSlopes();
  LogNoAccelerator();
  return ZEM_NO_KERNEL;
}

template <int kLanes>
ZEMErrorCode_ BlockedConvolution<kLanes>::ComputeBlocks(ZEMRTResource& rt,
                                                        const std::vector<ZEMBuff*>& in,
                                                        ZEMBuff& out) {
  // The weight is let go after the run, when DropWeight can see whether the forms hold a source
  // weight.
  accelerator_->Run(rt, this->default_thread_cnt_, *in[0], out);
  DropWeight();
  return ZEM_OK;
}

template <int kLanes>
void BlockedConvolution<kLanes>::KeepWeight() const {
  // The flag stops later drops, so the weights aren't moved back and forth from frame to frame.
  // Reading them back needs the accelerator that holds them.
  keeps_weight_ = true;
  if (!this->weight_ && this->weight_reordered_) this->weight_ = accelerator_->forms().Weight();
}

// Unless a frame has needed it again.
template <int kLanes>
void BlockedConvolution<kLanes>::DropWeight() {
  ConvForms& forms = accelerator_->forms();
  // With weight_ gone but a source weight in the forms, the layer takes it back, and the flag that
  // KeepWeight sets prevents the drop below.
  if (!this->weight_ && forms.source.weight) KeepWeight();
  if (!keeps_weight_ && forms.DropWeight(this->weight_, this->weight_data_size_))
    this->weight_reordered_ = true;
}

template <int kLanes>
ConvEpilogue BlockedConvActivation<kLanes>::Epilogue() const {
  // A clip goes before a PReLU, and both before the activation's name; a name other than ReLU
  // gives no epilogue.
  if (clip_) {
    const Activation clip = ActivationOf(LastStepOf(*clip_));
    return {clip.type, {}, clip.min, clip.max};
  }
  if (!prelu_) return {activation_type_ == "ReLU" ? Activation::kRelu : Activation::kNone};
  const float* slopes = prelu_->slope_data().get();
  // A null pointer gives an empty range, which CheckSlopes finds too short if slopes are needed.
  return {Activation::Slopes(slopes, prelu_->num_slope()).type,
          {slopes, slopes + (slopes ? prelu_->num_slope() : 0)}};
}

template <int kLanes>
ZEMErrorCode_ BlockedConvActivation<kLanes>::SyncParamToDev() {
  // The convolution copies its epilogue when it is synced, so it must be set before that, while
  // reads_planes() has its answer only afterwards. The cast relies on conv_ being of this same
  // lane count.
  if (conv_) static_cast<BlockedConvolution<kLanes>&>(*conv_).set_epilogue(Epilogue());
  const ZEMErrorCode_ code = ZEMConvActivation::SyncParamToDev();
  reads_planes_ = conv_ && conv_->reads_planes();
  return code;
}

template <int kLanes>
ZEMErrorCode_ BlockedConvActivation<kLanes>::Forward(std::shared_ptr<ZEMRTResource> rt,
                                                     bool shape_only, Tensors& inputs,
                                                     Tensors& outputs) {
  if (!conv_) return CheckMade();
  // Passed on for each frame, as the thread count may have changed since the last one.
  conv_->set_default_thread_cnt(default_thread_cnt_);
  return conv_->Forward(std::move(rt), shape_only, inputs, outputs);
}

template <int kLanes>
ZEMErrorCode_ BlockedConvActivation<kLanes>::GetCalcResourceRequirement(
    std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs, Tensors& outputs, bool inplace,
    ZEMCalcResourceRequirement& requirement) {
  return conv_ ? conv_->AddRequirement(rt, inputs, outputs, inplace, requirement) : CheckMade();
}

// The members are defined in this file, so a further lane count needs its own pair of lines here.
template class BlockedConvolution<4>;
template class BlockedConvActivation<4>;

template class BlockedConvolution<8>;
template class BlockedConvActivation<8>;

template class BlockedConvolution<16>;
template class BlockedConvActivation<16>;

}  // namespace zem
