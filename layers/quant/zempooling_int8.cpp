/*
 * Pools INT8 codes, directly where that is possible and otherwise as floats. With AVX2, global
 * averages and the max pooling that KeepsCodes accepts work on the codes; the rest goes through
 * ForwardInFp32, where ZEMPooling runs on shadow tensors laid over the float buffers. The direct
 * paths split the output by rows or by channels, so no two threads write the same code.
 */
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
  // The earlier setting is remembered, so a caller that had already switched the cache off finds
  // it still off afterwards, also when the float pooling returns early.
  explicit WithoutMemoryReuse(ZEMRTResource& rt) : rt_(rt), before_(rt.use_tensor_mem_cache()) {
    rt.set_use_tensor_mem_cache(false);
  }
  ~WithoutMemoryReuse() { rt_.set_use_tensor_mem_cache(before_); }

 private:
  ZEMRTResource& rt_;
  bool before_;
};

// Lets a tensor stand for the floats of a view, so that ZEMPooling can work on them. The size is
// passed as n, w, h, c. The tensor is marked valid only after every step has succeeded.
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
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInput(inputs[0]->dim());
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "Forward ret:%d, input:%dx%d, kernel:%dx%d", code, inputs[0]->h(),
            inputs[0]->w(), kernel_h_, kernel_w_);
    return code;
  }
  const bool averages = global_pooling_ && pooling_type_ == kAverage;
  // Shape-only runs always take the float path below, even where the codes could be pooled
  // directly.
  if (!shape_only && UseAvx2() && (averages || KeepsCodes())) {
    std::shared_ptr<ZEMBuff> in;
    std::shared_ptr<ZEMBuff> out;
    code = PrepareInt8(*this, rt, false, inputs, outputs, kTag);
    if (code == ZEM_OK) code = OpenBuffs(ZEM_INT8, *inputs[0], *outputs[0], in, out, kTag);
    if (code != ZEM_OK) return code;
    averages ? AveragePlanes(*rt, Int8View(*in), Int8View(*out))
             : LargestCodes(*rt, Int8View(*in), Int8View(*out));
    return ZEM_OK;
  }
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [&] {
    const WithoutMemoryReuse without(*rt);
    ZEMErrorCode_ code = LayOver(rt, fp32_inputs_[0], *shadow_inputs_[0]);
    if (code == ZEM_OK) code = LayOver(rt, fp32_output_, *shadow_outputs_[0]);
    if (code == ZEM_OK) code = ZEMPooling::Forward(rt, false, shadow_inputs_, shadow_outputs_);
    if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "Forward ret:%d", code);
    return code;
  });
}

// Whether the largest float of a window becomes the largest of its codes again.
bool ZEMPoolingINT8::KeepsCodes() const {
  constexpr float kLeast = 1e-30f, kMost = 1e30f;  // beyond them codes leave the floats
  // Every row is gone through with its border, and a very wide one would hold a thread for long. As
  // floats it must find memory first.
  constexpr int64_t kWidestBorder = 1 << 14;
  // Equal scales are what makes this work: at scale 10 the codes 12 and 40 stand for 1.2 and 4.0,
  // and 4.0 becomes 40 again, while an output scale of 20 would need 80. The test for an empty
  // table must come before the first scale is read.
  return pooling_type_ == kMax && !global_pooling_ &&
         int64_t{pad_w_begin_} + pad_w_end_ <= kWidestBorder && stride_h_ <= kernel_h_ &&
         stride_w_ <= kernel_w_ && !input_scale_.empty() && input_scale_ == output_scale_ &&
         input_scale_[0] > kLeast && input_scale_[0] < kMost;
}

void ZEMPoolingINT8::LargestCodes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                  const ZEMBuffInt8Proxy& out) const {
  // The codes that the windows of one row reach over, border included: 4 outputs with stride 2 and
  // kernel 3 need 3 * 2 + 3 = 9.
  const int64_t size = int64_t{out.w - 1} * stride_w_ + kernel_w_;
  const int64_t left = std::min<int64_t>(pad_w_begin_, size);
  const int bands = LightBands(rt, *this, in);
  // Each band gets its own piece, counted in floats and rounded up: 9 + 64 = 73 bytes make 19
  // floats.
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, (size + 64) / sizeof(float) + 1);
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    for (int plane = 0; plane < out.n * out.c; ++plane) {
      const ZEMBuffInt8Proxy from = PlaneOf(in, plane), to = PlaneOf(out, plane);
      for (int y = rows.first; y < rows.end; ++y) {
        const int64_t top = int64_t{y} * stride_h_ - pad_h_begin_;
        // Cuts a window to the rows that exist: with a top border of 1 and a kernel of 3, the
        // first window covers rows -1 to 1 and keeps 0 and 1. A window wholly in the border keeps
        // none.
        const auto row = [&](int64_t at) {
          return static_cast<int>(std::clamp<int64_t>(at, 0, in.h));
        };
        CodeWindows windows = {RowsOf(from, {row(top), row(top + kernel_h_)}), left, kernel_w_,
                               stride_w_, size};
        // Input columns that no window reaches are left out, so border and codes together never
        // exceed size.
        windows.rows.w = std::min<int64_t>(in.w, size - left);
        LargestCodesAVX2(windows, reinterpret_cast<int8_t*>(scratch[band]),
                         to.data + y * to.row_stride, out.w);
      }
    }
  });
}

void ZEMPoolingINT8::AveragePlanes(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                   const ZEMBuffInt8Proxy& out) const {
  const int bands = LightBands(rt, *this, in);
  ForBands(rt, bands, [&](int band) {
    const Band channels = PartOf({0, out.c}, kMeansAtOnce, band, bands);
    for (int picture = 0; picture < out.n; ++picture) {
      for (int first = channels.first; first < channels.end; first += kMeansAtOnce) {
        // Planes are counted through all pictures. The view starts at one plane and is then
        // widened to the whole group, which is smaller than kMeansAtOnce at the end of a band's
        // channels.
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
}

}  // namespace zem
