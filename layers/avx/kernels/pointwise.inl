#include "layers/avx/kernels/map_planes.h"
#include "layers/avx/kernels/vector_math.h"

namespace zem {
namespace {

template <class I>
struct Pointwise {
  using V = typename I::V;
  using View = PointwiseKernels::View;

  static void Elu(View in, View out, Band rows, float alpha) {
    if (alpha == 0) return MapPlanes<I>(in, out, rows, [&](V x) { return I::Max(I::Set(0), x); });
    MapPlanes<I>(in, out, rows, [=](V x) { return x >= 0.0f ? x : (Exp<I>(x) - 1.0f) * alpha; });
  }

  static constexpr PointwiseKernels kKernels = {.elu = Elu};
};

}  // namespace
}  // namespace zem
