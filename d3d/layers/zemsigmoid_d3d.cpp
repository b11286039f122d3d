#include "d3d/layers/zemsigmoid_d3d.h"

#include "d3d/texels.h"
#include "layers/avx/kernels/kernel_sets.h"
#include "layers/avx/kernels/pointwise.h"
#include "layers/cpu/activations.h"

namespace zem {
namespace {

void Run(ProgramPass& pass) {
  const TexelsOf in(pass, pass.bound.u[0]);
  if (!UseAvx2()) return MapTexels(pass, pass.bound.u[1], Sigmoid, in);
  // The kernel works on whole vectors, which in a texture would reach into the next row.
  const ZEMBuffFp32Proxy padded = ScratchPlanes(pass, 1, 1, 4 * pass.x.size());
  const auto sigmoid = GetKernels<PointwiseKernels>().sigmoid;
  const auto row = [&](float* out, int count, const float* values) {
    std::copy_n(values, count, padded.data);
    sigmoid(padded, padded, {0, 1});
    std::copy_n(padded.data, count, out);
  };
  MapTexelRows(pass, pass.bound.u[1], row, in);
}

constexpr Program kProgram = {.run = Run, .frame = {'u', 1}};

}  // namespace

constinit const ShaderTable kSigmoidShaderMapRGBA = {{{"forword", kProgram}}};

}  // namespace zem
