/*
 * Combines int8 tensors element by element along one of two routes. With two inputs and AVX2,
 * CombineCodes hands the codes, both scales and both coefficients to a kernel. Otherwise the work
 * runs inside ForwardInFp32, whose callback computes on float views in bands of rows. A shape-only
 * call has its sizes checked and skips the direct route.
 */
#include "zem/layers/quant/zemeltwise_int8.h"

#include "layers/avx/kernels/code_steps.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/config/instruction_sets.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMEltwiseINT8";

}  // namespace

ZEMErrorCode_ ZEMEltwiseINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = shape_only ? CheckSizes(inputs) : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  if (!shape_only && inputs.size() == 2 && UseAvx2()) return CombineCodes(rt, inputs, outputs);
  return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [&] {
    // Each band gets a list of views of its own, since bands may run at once and each cuts its
    // views to its own rows.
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

ZEMErrorCode_ ZEMEltwiseINT8::CombineCodes(const std::shared_ptr<ZEMRTResource>& rt,
                                           Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = PrepareInt8(*this, rt, false, inputs, outputs, kTag);
  std::shared_ptr<ZEMBuff> a, b, out;
  // Each buffer is opened only if the step before it succeeded, and a single test afterwards
  // covers all of them.
  if (code == ZEM_OK) code = OpenToRead(ZEM_INT8, *inputs[0], a, kTag);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_INT8, *inputs[1], *outputs[0], b, out, kTag);
  if (code != ZEM_OK) return code;
  const CodeFormula formula = {static_cast<CodeFormula::Type>(oper_type_),
                               {input_scale_[0], input_scale_[1]},
                               {CoefficientOf(0), CoefficientOf(1)},
                               output_scale_[0]};
  const ZEMBuffInt8Proxy to = Int8View(*out);
  // The bands follow the output, and part cuts the same channels from both inputs and from it.
  ForCodeParts(*rt, LightBands(*rt, *this, to), to, [&](const CodePart& part, int) {
    CodeStepKernels::Get().combine(formula, part.ChannelsOf(Int8View(*a)),
                                   part.ChannelsOf(Int8View(*b)), part.ChannelsOf(to), part.rows);
  });
  return ZEM_OK;
}

}  // namespace zem
