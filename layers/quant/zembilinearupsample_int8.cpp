/*
 * Enlarges int8 tensors bilinearly, by one of two routes. Without AVX2, or when only shapes are
 * asked for, the layer goes through its fp32 computation. Otherwise Forward opens the int8
 * buffers, ComputeChannels works out once where each output row and column falls in the input, and
 * bands of output rows share those places, each with its own scratch.
 */
#include "zem/layers/quant/zembilinearupsample_int8.h"

#include <algorithm>

#include "layers/avx/kernels/code_steps.h"
#include "layers/quant/codes.h"
#include "net/open_buffs.h"
#include "zem/config/instruction_sets.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBilinearUpsampleINT8";

}  // namespace

ZEMErrorCode_ ZEMBilinearUpsampleINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = shape_only ? ZEM_OK : CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  if (shape_only || !UseAvx2()) {
    return ForwardInFp32(*this, rt, shape_only, inputs, outputs, kTag, [this] {
      Compute(fp32_inputs_, fp32_output_);
      return ZEM_OK;
    });
  }
  std::shared_ptr<ZEMBuff> in;
  std::shared_ptr<ZEMBuff> out;
  code = PrepareInt8(*this, rt, false, inputs, outputs, kTag);
  if (code == ZEM_OK) code = OpenBuffs(ZEM_INT8, *inputs[0], *outputs[0], in, out, kTag);
  if (code == ZEM_OK) ComputeChannels(*rt, Int8View(*in), Int8View(*out));
  return code;
}

void ZEMBilinearUpsampleINT8::ComputeChannels(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in,
                                              const ZEMBuffInt8Proxy& out) {
  const auto place = [&](int in_size, int out_size, Lines& lines) {
    // Rounded up to a multiple of 16, so 20 outputs get 32 entries. Those past the end repeat the
    // place of the last output, so that reading on to the full 16 still finds valid places.
    lines.first.resize((out_size + size_t{15}) / 16 * 16);
    lines.part.resize(lines.first.size());
    for (int i = 0; i < std::ssize(lines.first); ++i) {
      const Place place = PlaceOf(std::min(i, out_size - 1), in_size, out_size);
      lines.first[i] = place.first;
      lines.part[i] = place.part;
    }
    return EnlargedAxis{lines.first.data(), lines.part.data()};
  };
  const CodeEnlargement whole = {place(in.h, out.h, rows_), place(in.w, out.w, columns_),
                                 input_scale_[0], output_scale_[0], nullptr};
  const int bands = LightBands(rt, *this, out);
  const ScratchPieces scratch = rt.GetSharedWorkSpace(bands, EnlargementScratch(out));
  ForRows(rt, bands, out.h, [&](Band rows, int band) {
    // Copied because only the scratch differs between bands. The places stay in rows_ and
    // columns_, which must not be resized while bands run.
    CodeEnlargement job = whole;
    job.scratch = scratch[band];
    CodeStepKernels::Get().enlarge(job, in, out, rows);
  });
}

}  // namespace zem
