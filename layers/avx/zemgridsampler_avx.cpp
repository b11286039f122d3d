/*
 * Samples the first input at the places given by the second, in bands of output rows; planes too
 * large for the kernel go to the base class.
 */
#include "zem/layers/avx/zemgridsampler_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/sampling.h"

namespace zem {

LogPlace ZEMGridSamplerAVX::log_place() const { return "zem.ZEMGridSamplerAVX"; }

void ZEMGridSamplerAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                   const ZEMBuffFp32Proxy& out) {
  // Gathers take offsets of 32 bits.
  if (in[0].plane_stride > INT32_MAX / 2) return ZEMGridSampler::Compute(in, out);
  const auto grid = GetKernels<SamplingKernels>().grid;
  const auto work = [&](Band rows) { grid(in[0], in[1], out, rows); };
  // The wrapper only refers to work, which must live until the bands are done.
  ForLightRows(rt(), default_thread_cnt_, out, std::cref(work));
}

}  // namespace zem
