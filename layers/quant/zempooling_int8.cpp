#include "zem/layers/quant/zempooling_int8.h"

#include <algorithm>

#include "layers/avx/kernels/byte_layers.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/config/instruction_sets.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPoolingINT8";

// The net's memory requirement counts none of this layer's floats.
class WithoutMemoryReuse {
 public:
  explicit WithoutMemoryReuse(ZEMRTResource& rt) : rt_(rt), before_(rt.use_tensor_mem_cache()) {
    rt.set_use_tensor_mem_cache(false);
  }
  ~WithoutMemoryReuse() { rt_.set_use_tensor_mem_cache(before_); }

 private:
  ZEMRTResource& rt_;
  bool before_;
};

ZEMErrorCode_ LayOver(const std::shared_ptr<ZEMRTResource>& rt, const ZEMBuffFp32Proxy& view,
                      ZEMTensor& tensor) {
  std::shared_ptr<ZEMBuff> buff;
  ZEMErrorCode_ code = tensor.SetDimension(view.n, view.w, view.h, view.c);
  if (code == ZEM_OK) code = tensor.GenerateData(rt, ZEM_FP32, false, true);
  if (code == ZEM_OK) code = tensor.GetDataBuff(ZEM_FP32, buff);
  if (code == ZEM_OK) code = buff->SetCustomBuff(view.data);
  return code == ZEM_OK ? tensor.MarkValid(ZEM_FP32) : code;
}

}  // namespace

ZEMErrorCode_ ZEMPoolingINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "Forward ret:%d, input:%dx%d, kernel:%dx%d", code, inputs[0]->h(),
            inputs[0]->w(), kernel_h_, kernel_w_);
    return code;
  }
  if (!shape_only && global_pooling_ && pooling_type_ == kAverage && UseAvx2())
    return AveragePlanes(rt, inputs, outputs);
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [&] {
    const WithoutMemoryReuse without(*rt);
    ZEMErrorCode_ code = LayOver(rt, fp32_inputs_[0], *shadow_inputs_[0]);
    if (code == ZEM_OK) code = LayOver(rt, fp32_output_, *shadow_outputs_[0]);
    if (code == ZEM_OK) code = ZEMPooling::Forward(rt, false, shadow_inputs_, shadow_outputs_);
    if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "Forward ret:%d", code);
    return code;
  });
}

ZEMErrorCode_ ZEMPoolingINT8::AveragePlanes(const std::shared_ptr<ZEMRTResource>& rt,
                                            Tensors& inputs, Tensors& outputs) {
  std::shared_ptr<ZEMBuff> in_buff;
  std::shared_ptr<ZEMBuff> out_buff;
  ZEMErrorCode_ code = PrepareInt8(*this, rt, false, inputs, outputs, kTag);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_INT8, *inputs[0], *outputs[0], in_buff, out_buff, kTag);
  if (code != ZEM_OK) return code;
  const ZEMBuffInt8Proxy in = Int8View(*in_buff), out = Int8View(*out_buff);
  const int bands = LightBands(*rt, *this, in);
  ForBands(*rt, bands, [&](int band) {
    const Band channels = PartOf({0, out.c}, kMeansAtOnce, band, bands);
    for (int picture = 0; picture < out.n; ++picture) {
      for (int first = channels.first; first < channels.end; first += kMeansAtOnce) {
        ZEMBuffInt8Proxy planes = PlaneOf(in, picture * in.c + first);
        planes.c = std::min(kMeansAtOnce, channels.end - first);
        float means[kMeansAtOnce];
        AveragePlanesInt8AVX2(planes, input_scale_[0], means);
        for (int i = 0; i < planes.c; ++i) {
          *PlaneOf(out, picture * out.c + first + i).data =
              SaturateRoundToInt8(output_scale_[0] * means[i]);
        }
      }
    }
  });
  return ZEM_OK;
}

}  // namespace zem
