#include "zem/layers/avx/zemconvolution_avx.h"

#include <algorithm>
#include <new>

#include "layers/avx/conv_rules.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConvolutionAVX";

}  // namespace

ZEMConvolutionAVX::ZEMConvolutionAVX() : forms_(std::make_unique<ConvForms>()) {}

ZEMConvolutionAVX::~ZEMConvolutionAVX() = default;

ZEMErrorCode_ ZEMConvolutionAVX::Clear() {
  *forms_ = {};
  return ZEMConvolution::Clear();
}

ConvGeometry ZEMConvolutionAVX::geometry() const {
  return {kernel_h_,           kernel_w_, stride_h_, stride_w_, std::max(pad_y_, 0),
          std::max(pad_x_, 0), dilate_y_, dilate_x_, group_};
}

// Numbers from a file may be anything. Scratch memory grows with strides and dilations, and the
// kernels count columns in 32 bits.
bool ZEMConvolutionAVX::TakesPlainRoad(const ZEMTensor& input) const {
  constexpr int kMostStep = 1024, kMostPad = 1 << 20;
  return !UseAvx2() || std::max({stride_h_, stride_w_, dilate_y_, dilate_x_}) > kMostStep ||
         std::max({pad_y_, pad_x_, kernel_h_, kernel_w_}) >= kMostPad ||
         std::min({input.n(), input.c(), input.h(), input.w(), output_channel_}) == 0;
}

ZEMErrorCode_ ZEMConvolutionAVX::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) try {
  if (TakesPlainRoad(*inputs[0])) return ZEMConvolution::Forward(rt, shape_only, inputs, outputs);
  if (!shape_only && CheckWeights(kTag) != ZEM_OK) return ZEM_FAILED;
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  const ZEMErrorCode_ code = PrepareConv(rt, shape_only, ZEM_FP32, inputs, outputs, in_buff,
                                         out_buff, kTag, Border::kLeftToCaller);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, ret code:%d", code);
    return code;
  }
  if (!shape_only) RunRoutine(*rt, Fp32View(*in_buff), Fp32View(*out_buff));
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  ZEM_LOG(kLogError, kTag, "no memory for scratch or packed weights, layer name:%s", name_.c_str());
  return ZEM_ALLOC_FAILED;
}

void ZEMConvolutionAVX::RunRoutine(ZEMRTResource& rt, const ZEMBuffFp32Proxy& in,
                                   const ZEMBuffFp32Proxy& out) {
  const ConvAVXState state = {geometry(), forms_.get(), &rt, default_thread_cnt_};
  forms_->MakeFrom(
      {weight_, has_bias_ ? bias_ : nullptr, in.c, out.c, state, &GetKernels<ConvKernels>()});
  SelectConvAVXKernel(state, in.c, out.c, in.w).routine(in, out, state);
}

}  // namespace zem
