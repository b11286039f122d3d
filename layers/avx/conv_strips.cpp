// Convolutions of any other shape, in packed strips.
#include <algorithm>

#include "core/bands.h"
#include "layers/avx/conv_state.h"
#include "layers/avx/strip_plan.h"

namespace zem {
namespace {

using PackFunction = decltype(ConvKernels::pack);

void PackGroups(PackFunction pack, int groups, int outputs, int products, int64_t floats,
                const float* weights, std::vector<float>& packed) {
  packed.resize(groups * floats);
  for (int64_t g = 0; g < groups; ++g)
    pack(weights + g * outputs * products, outputs, products, packed.data() + g * floats);
}

}  // namespace

void ConvInStrips(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                  const ConvAVXState& state) {
  const ConvKernels& kernels = state.kernels();
  const int outputs = out.c / state.group;
  const int products = in.c / state.group * state.kernel_h * state.kernel_w;
  const bool narrow = out.w < 8 && outputs >= 8;
  std::vector<float>& weights = narrow ? state.forms->narrow : state.forms->strips;
  if (weights.empty()) {
    const int64_t floats =
        narrow ? RoundUp(outputs, kernels.lanes) * products : PackedSize(outputs, products);
    PackGroups(narrow ? kernels.pack_narrow : kernels.pack, state.group, outputs, products, floats,
               state.weight(), weights);
  }
  // Bands of a few rows mostly wait for each other's cache lines.
  const double least = out.h < 4 * state.thread_num ? 16 * kLeastWork : kLeastWork;
  const int bands = BandsFor(state.Work(in, out), state.thread_num, least);
  const int most = (out.h + bands - 1) / bands;
  const StripPlan plan(state.Job(in, 0, 0, out), narrow, most, state.forms->places);
  const int strips = (most + plan.rows - 1) / plan.rows;
  const ScratchPieces scratch = state.rt->GetSharedWorkSpace(bands, plan.scratch);
  const auto run = narrow ? kernels.narrow : kernels.dense;
  ForPieces(*state.rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    const Band own = PartOf({0, out.h}, 1, band, bands);
    const int first = own.first + piece % strips * plan.rows;
    if (first >= own.end) return;
    ZEMBuffFp32Proxy rows = out;
    rows.h = std::min(plan.rows, own.end - first);
    rows.data = out.row(piece / strips, 0, first);
    ConvJob job = state.Job(in, piece / strips, first, rows);
    job.weights = weights.data();
    run(job, plan.layout, scratch[worker]);
  });
}

}  // namespace zem
