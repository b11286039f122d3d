/*
 * Picks an executor for a convolution in blocks of 4 lanes and decides when the parent has to do
 * the work instead. MakeAccelerator takes the first rule in kExecutors that fits the parameters,
 * LeavesToParent turns away inputs the executors can't take, and CheckBlocked lets the executor
 * prepare for the input's size. The combined convolution and activation layer builds its helpers
 * from the same family of layers.
 */
#include "layers/blocked/conv_executor.h"
#include "zem/config/zemdevinfo.h"
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {
namespace {

struct ExecutorRule {
  const char* name;
  bool (*fits)(const ConvolutionParams& p);
  std::shared_ptr<ConvExecutor> (*make)();
};

template <class Executor>
std::shared_ptr<ConvExecutor> Make() {
  return std::make_shared<Executor>();
}

// The first that fits.
constexpr ExecutorRule kExecutors[] = {
    {"Depthwise3x3Executor",
     [](const ConvolutionParams& p) {
       // The strides must be equal and 1 or 2, because the executor uses the stride to index its
       // kernels.
       return p.IsDepthwise() && p.kernel_w == 3 && p.kernel_h == 3 && p.stride_w <= 2 &&
              p.stride_h == p.stride_w && p.dilate_x == 1 && p.dilate_y == 1;
     },
     Make<Depthwise3x3Executor>},
    {"DepthwiseExecutor", [](const ConvolutionParams& p) { return p.IsDepthwise(); },
     Make<DepthwiseExecutor>},
    {"Conv1x1Executor", [](const ConvolutionParams& p) { return p.taps() == 1; },
     Make<Conv1x1Executor>},
    {"ConvTileExecutor", [](const ConvolutionParams&) { return true; }, Make<ConvTileExecutor>},
};

const ExecutorRule& RuleFor(const ConvolutionParams& param) {
  // The last rule accepts everything, so the search can't run off the end; it has to stay last.
  return *std::ranges::find_if(kExecutors, [&](const auto& rule) { return rule.fits(param); });
}

}  // namespace

ZEMConvolutionAVXNc4hw4::ZEMConvolutionAVXNc4hw4() {
  InstallNC4HW4Kernels(ZEMDevInfo::IsSupportFMAInner());
}

LogPlace ZEMConvolutionAVXNc4hw4::log_place() const { return "zem.ZEMConvolutionAVXNc4hw4"; }

void ZEMConvolutionAVXNc4hw4::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "generateblobdata failed, ret:%d", code);
}

void ZEMConvolutionAVXNc4hw4::LogInitFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "%s init failed, ret:%d", RuleFor(PresentParam()).name, code);
}

auto ZEMConvolutionAVXNc4hw4::MakeAccelerator(const ConvolutionParams& param) const
    -> std::shared_ptr<Accelerator> {
  // Null for outputs that the groups don't divide, which LeavesToParent then hands to the parent.
  return param.output_channel % param.group == 0 ? RuleFor(param).make() : nullptr;
}

// Which also refuses groups that don't divide the channels.
bool ZEMConvolutionAVXNc4hw4::LeavesToParent(const Tensors& inputs, const Tensors& outputs) const {
  if (!accelerator() || inputs[0]->c() % group_ != 0) return true;
  if (BlockedConvolution::LeavesToParent(inputs, outputs)) return true;
  // The executors count a plane's pixels and a row's floats in 32 bits.
  const int64_t h = inputs[0]->h() + int64_t{2} * std::max(pad_y_, 0);
  // Added up in 64 bits, so that a large padding can't overflow before the limits are tested.
  const int64_t w = inputs[0]->w() + int64_t{2} * std::max(pad_x_, 0);
  return w > INT32_MAX / 8 || h * w > INT32_MAX;
}

ZEMErrorCode_ ZEMConvolutionAVXNc4hw4::CheckBlocked(bool shape_only, const Tensors& inputs) {
  // The cast relies on MakeAccelerator making nothing but ConvExecutors, and on null having been
  // turned away by LeavesToParent.
  const ZEMErrorCode_ code = static_cast<ConvExecutor*>(accelerator())->Prepare(inputs[0]->dim());
  if (code == ZEM_OK) return BlockedConvolution::CheckBlocked(shape_only, inputs);
  ZEM_LOG_AT(kLogError, log_place(), "ZEMConvolutionAVXNc4hw4 Prepare failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMConvActivationAVXNc4hw4::CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
  conv = std::make_shared<ZEMConvolutionAVXNc4hw4>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConvActivationAVXNc4hw4::CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) {
  prelu = std::make_shared<ZEMPReLUAVXNc4hw4>();
  return ZEM_OK;
}

}  // namespace zem
