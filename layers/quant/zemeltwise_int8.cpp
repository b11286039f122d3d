#include "zem/layers/quant/zemeltwise_int8.h"

#include "layers/quant/codes.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwiseINT8";

}  // namespace

ZEMErrorCode_ ZEMEltwiseINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = shape_only ? CheckSizes(inputs) : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [&] {
    band_inputs_.resize(LightBands(*rt, *this, fp32_output_));
    ForRows(*rt, std::ssize(band_inputs_), fp32_output_.h, [&](Band rows, int band) {
      std::vector<ZEMBuffFp32Proxy>& in = band_inputs_[band];
      in = fp32_inputs_;
      for (ZEMBuffFp32Proxy& view : in) {
        if (view.h > 1) view = RowsOf(view, rows);  // a single row is repeated
      }
      Compute(in, RowsOf(fp32_output_, rows));
    });
    return ZEM_OK;
  });
}

}  // namespace zem
