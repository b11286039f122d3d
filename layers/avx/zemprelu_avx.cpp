/*
 * Applies PReLU to a band of rows on float planes, or to a whole blocked image, where it splits
 * the bands itself and takes the lane count from the output's data type.
 */
#include "zem/layers/avx/zemprelu_avx.h"

#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"
#include "layers/blocked/in_blocks.h"

namespace zem {

LogPlace ZEMPReLUAVX::log_place() const { return "zem.ZEMPReLUAVX"; }

void ZEMPReLUAVX::ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                             Band rows) const {
  // The flag tells slopes by channel from a single one for all.
  GetKernels<PointwiseKernels>().prelu(in, out, rows, slope_data_.get(), num_slope_ > 1);
}

void ZEMPReLUAVX::ComputeInBlocks(ZEMBuff& in, ZEMBuff& out) {
  WithLanes(out.data_type(), [&]<int kLanes>() {
    const Activation slopes = Activation::Slopes(slope_data_.get(), num_slope_);
    ActivateInBands(rt(), default_thread_cnt_, ImageOf<kLanes>(in), ImageOf<kLanes>(out), slopes);
  });
}

}  // namespace zem
