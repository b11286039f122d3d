/*
 * Computes a deconvolution with the weights and kernels of the AVX convolution. Forward reads the
 * input directly, while DoConvImpl is given a canvas on which the input already lies spread out
 * with its border; both meet in Run. There a stride of one becomes an ordinary convolution with a
 * border, and larger strides go to ConvInParts. The base class takes over for shape-only calls and
 * when FastConv finds no usable helper.
 */
#include "zem/layers/avx/zemdeconvolution_avx.h"

#include <algorithm>
#include <new>

#include "layers/avx/conv_parts.h"
#include "layers/avx/conv_rules.h"
#include "net/open_buffs.h"
#include "zem/layers/avx/zemconvolution_avx.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDeconvolutionAVX";

}  // namespace

ZEMDeconvolutionAVX::ZEMDeconvolutionAVX() : parts_(std::make_unique<ConvInParts>()) {}

ZEMDeconvolutionAVX::~ZEMDeconvolutionAVX() = default;

ZEMErrorCode_ ZEMDeconvolutionAVX::Clear() {
  *parts_ = {};
  return ZEMDeconvolution::Clear();
}

// FastConv succeeds only with a helper of this type.
ZEMErrorCode_ ZEMDeconvolutionAVX::CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) {
  conv = std::make_shared<ZEMConvolutionAVX>();
  return ZEM_OK;
}

// Returns null if the helper isn't the AVX one, would take the plain road for this input, or has a
// stride above 64, which bounds the parts at 4096.
ZEMConvolutionAVX* ZEMDeconvolutionAVX::FastConv(const ZEMTensor& input) const {
  constexpr int kMostStride = 64;  // there are as many parts as its square
  auto* const conv = dynamic_cast<ZEMConvolutionAVX*>(conv_.get());
  const bool fast =
      conv && !conv->TakesPlainRoad(input) && std::max(stride_h_, stride_w_) <= kMostStride;
  return fast ? conv : nullptr;
}

ZEMErrorCode_ ZEMDeconvolutionAVX::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                           Tensors& inputs, Tensors& outputs) {
  ZEMConvolutionAVX* const conv = FastConv(*inputs[0]);
  // Run doesn't handle caches along either axis, so those runs go through the base class.
  if (!conv || shape_only || cache_on_w_ || cache_on_h_)
    return ZEMDeconvolution::Forward(rt, shape_only, inputs, outputs);
  const ZEMErrorCode_ code = CheckInput(inputs[0]->dim());
  return code == ZEM_OK ? Run(*conv, rt, false, inputs, outputs) : code;
}

ZEMErrorCode_ ZEMDeconvolutionAVX::DoConvImpl(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                              Tensors& inputs, Tensors& outputs) {
  ZEMConvolutionAVX* const conv = FastConv(*inputs[0]);
  if (!conv || shape_only) return ZEMDeconvolution::DoConvImpl(rt, shape_only, inputs, outputs);
  return Run(*conv, rt, true, inputs, outputs);
}

ZEMErrorCode_ ZEMDeconvolutionAVX::Run(ZEMConvolutionAVX& conv,
                                       const std::shared_ptr<ZEMRTResource>& rt, bool on_canvas,
                                       Tensors& inputs, Tensors& outputs) try {
  // On a canvas the output size follows from the convolution; otherwise the deconvolution works it
  // out.
  ZEMLayer& sizes = on_canvas ? static_cast<ZEMLayer&>(conv) : *this;
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  ZEMErrorCode_ code = conv.CheckWeights(kTag);
  if (code == ZEM_OK) code = sizes.GenerateBlobData(ZEM_FP32, rt, false, inputs, outputs);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_FP32, *inputs[0], *outputs[0], in_buff, out_buff, kTag);
  if (code != ZEM_OK) return code;
  const ZEMBuffFp32Proxy in = Fp32View(*in_buff), out = Fp32View(*out_buff);
  // StateFor reads the thread count from conv, so it has to be set before that call.
  conv.set_default_thread_cnt(default_thread_cnt_);

  ConvGeometry geometry = conv.geometry();
  // Without a stride the canvas is just a border, and any routine will do.
  if (stride_h_ == 1 && stride_w_ == 1 && pad_y_ < kernel_h_ && pad_x_ < kernel_w_) {
    // A canvas already holds its border. Otherwise the padding is cut from the full border: a
    // deconv_pad_h() of 2 and a pad_y_ of 1 leave 1.
    geometry.pad_y = on_canvas ? 0 : deconv_pad_h() - pad_y_;
    geometry.pad_x = on_canvas ? 0 : deconv_pad_w() - pad_x_;
    const ConvAVXState state = conv.StateFor(*rt, geometry, in.c);
    SelectConvAVXKernel(state, in.c, out.c, in.w).routine(in, out, state);
    return ZEM_OK;
  }
  // Each axis is given as kernel, stride, padding and whether the input lies on a canvas; there
  // the padding is 0 because the border is already in place.
  parts_->Run(in, out, conv.StateFor(*rt, geometry, in.c),
              {kernel_h_, stride_h_, on_canvas ? 0 : pad_y_, on_canvas},
              {kernel_w_, stride_w_, on_canvas ? 0 : pad_x_, on_canvas});
  return ZEM_OK;
} catch (const std::bad_alloc&) {
  ZEM_LOG(kLogError, kTag, "no memory for scratch or packed weights, layer name:%s", name_.c_str());
  return ZEM_ALLOC_FAILED;
}

}  // namespace zem
