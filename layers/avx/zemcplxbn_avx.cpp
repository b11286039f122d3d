/*
 * Maps complex values, held as real and imaginary parts, through a 2x2 real matrix and an offset,
 * one band of rows at a time.
 */
#include "zem/layers/avx/zemcplxbn_avx.h"

#include "layers/avx/kernels/arithmetic.h"
#include "layers/avx/kernels/kernel_sets.h"

namespace zem {

LogPlace ZEMCplxBNAVX::log_place() const { return "zem.ZEMCplxBNAVX"; }

void ZEMCplxBNAVX::ComputeAvx(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out,
                              Band rows) const {
  // Gathers the three tables of one output part: real = in_real * kRealToReal + in_imag *
  // kImagToReal + kReal.
  const auto part = [&](Factor from_real, Factor from_imag, Factor addend) {
    return ComplexPart{factors_[from_real].data(), factors_[from_imag].data(),
                       factors_[addend].data()};
  };
  GetKernels<ArithmeticKernels>().complex_map(in[0], out, rows,
                                              part(kRealToReal, kImagToReal, kReal),
                                              part(kRealToImag, kImagToImag, kImag));
}

}  // namespace zem
