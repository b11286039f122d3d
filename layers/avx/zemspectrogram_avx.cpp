/*
 * Makes a spectrogram of the first input through ComputeFrames, which is handed the vector kernel
 * for the levels; the other inputs aren't used here.
 */
#include "zem/layers/avx/zemspectrogram_avx.h"

#include "layers/avx/kernels/audio.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {

LogPlace ZEMSpectrogramAVX::log_place() const { return "zem.ZEMSpectrogramAVX"; }

void ZEMSpectrogramAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in,
                                   const ZEMBuffFp32Proxy& out) {
  ComputeFrames(in[0], out, GetKernels<AudioKernels>().levels);
}

}  // namespace zem
