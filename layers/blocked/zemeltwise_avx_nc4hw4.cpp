/*
 * Combines two or more inputs element by element in blocks of 4 lanes. LeavesToParent sends pairs
 * of unsuitable sizes to the parent, CheckBlocked tests the rest, and ComputeBlocks folds the
 * inputs into the output within each band of rows.
 */
#include "layers/blocked/in_blocks.h"
#include "zem/layers/blocked/nc4hw4_layers.h"

namespace zem {

LogPlace ZEMEltwiseAVXNc4hw4::log_place() const { return "zem.ZEMEltwiseAVXNc4hw4"; }

void ZEMEltwiseAVXNc4hw4::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "gen data failed, ret:%d", code);
}

void ZEMEltwiseAVXNc4hw4::LogUnequalSize(const Tensors& inputs, size_t index) const {
  if (inputs.size() == 2) return ZEMEltwise::LogUnequalSize(inputs, index);
  const ZEMBlobDimension_ dim = inputs[index]->dim();
  ZEM_LOG_AT(kLogError, log_place(),
             "AVX eltwise not support boradcast more than two tenser, tensor[%d]:[%d,%d,%d]",
             static_cast<int>(index), dim.c, dim.h, dim.w);
}

bool ZEMEltwiseAVXNc4hw4::LeavesToParent(const Tensors& inputs, const Tensors&) const {
  if (inputs.size() != 2) return false;
  const ZEMBlobDimension_ a = inputs[0]->dim(), b = inputs[1]->dim();
  // Channels aren't compared here: a pair stays if height and width agree or one side is a single
  // pixel.
  if ((a.h == b.h && a.w == b.w) || (a.h == 1 && a.w == 1) || (b.h == 1 && b.w == 1)) return false;
  ZEM_LOG_AT(kLogError, log_place(),
             "AVX eltwise not support different tensor_size [%d,%d,%d] != [%d,%d,%d], "
             "trans to C implement",
             b.c, b.h, b.w, a.c, a.h, a.w);
  return true;
}

ZEMErrorCode_ ZEMEltwiseAVXNc4hw4::CheckBlocked(bool shape_only, const Tensors& inputs) {
  return shape_only ? CheckSizes(inputs) : CheckInputs(inputs);
}

// The first two inputs make the output; every further one is folded into it.
ZEMErrorCode_ ZEMEltwiseAVXNc4hw4::ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& to) {
  const BlockedImage<4> out = ImageOf<4>(to);
  const auto combine = BlockedKernels<4>::Get().eltwise[oper_type_];
  // Coefficients count for sums only; other operations get 1.
  const auto factor = [&](size_t i) { return oper_type_ == kSum ? CoefficientOf(i) : 1; };
  ForImageRows(rt, default_thread_cnt_, out, [&](Band rows) {
    // With coefficients 2, 3 and 4 this makes 2a + 3b, and the loop then adds 4c. The output keeps
    // factor 1 there, as its parts are already weighted.
    combine(ImageOf<4>(*in[0]), ImageOf<4>(*in[1]), out, rows, factor(0), factor(1));
    for (size_t i = 2; i < in.size(); ++i)
      combine(out, ImageOf<4>(*in[i]), out, rows, 1, factor(i));
  });
  return ZEM_OK;
}

}  // namespace zem
