// Convolutions of any other shape, in packed strips.
#include "layers/avx/conv_strips.h"

#include <algorithm>

#include "core/bands.h"

namespace zem {
namespace {

using PackFunction = decltype(ConvKernels::pack);

// Packs each group by itself. It holds its sizes by value because Fill keeps it, and Weight may
// call it again long after this run. With 2 groups of 8 outputs and 27 products, the second group
// reads from weight 216 on.
struct PackGroups {
  PackFunction pack;
  int groups, outputs, products;
  int64_t floats;  // of a group

  void operator()(const float* weight, float* packed) const {
    for (int64_t g = 0; g < groups; ++g)
      pack(weight + g * outputs * products, outputs, products, packed + g * floats);
  }
};

}  // namespace

ConvStrips::ConvStrips(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                       const ConvAVXState& state, int most)
    : in_(in),
      state_(state),
      narrow_(out.w < 8 && out.c / state.group >= 8),
      plan_(state.Job(in, 0, 0, out), narrow_, most, state.forms->taps) {
  const auto form = narrow_ ? &ConvForms::narrow : &ConvForms::strips;
  // Filled by an earlier run; MakeFrom empties it when the source changes.
  if (!(state.forms->*form).empty()) return;
  const ConvKernels& kernels = state.kernels();
  const int outputs = out.c / state.group, products = plan_.layout.taps;
  // Narrow panels are padded to whole lanes: 20 outputs at 8 lanes take 24 floats for each
  // product.
  const int64_t floats =
      narrow_ ? RoundUp(outputs, kernels.lanes) * products : PackedSize(outputs, products);
  state.forms->Fill(form, state.group * floats,
                    PackGroups{narrow_ ? kernels.pack_narrow : kernels.pack, state.group, outputs,
                               products, floats});
}

void ConvStrips::MakeRows(int picture, int first, const ZEMBuffFp32Proxy& out, Band groups,
                          Band outputs, float* scratch) const {
  ConvJob job = state_.Job(in_, picture, first, out);
  job.groups = groups;
  job.outputs = outputs;
  // Taken from the form directly, since asking for the original weights could rebuild them, which
  // workers must not do.
  job.weights = (narrow_ ? state_.forms->narrow : state_.forms->strips).data();
  (narrow_ ? state_.kernels().narrow : state_.kernels().dense)(job, plan_.layout, scratch);
}

void ConvInStrips(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                  const ConvAVXState& state) {
  // Bands take groups where there are many, which pays for little work: no group reads another's.
  const bool few_rows = out.h < state.thread_num;
  // Each band then gets at least 4 groups, as with 32 groups and 8 threads.
  const bool by_groups = state.group / 4 >= state.thread_num;
  const bool by_outputs = state.group == 1 && SharedByChannels(out, state.thread_num);
  const bool by_rows = !by_groups && !by_outputs;
  const double least = by_groups             ? kLeastLightWork
                       : by_rows && few_rows ? kLeastWorkInFewRows
                                             : kLeastWork;
  const int bands = BandsFor(state.Work(in, out), state.thread_num, least);
  // The rows of the largest band: 100 rows in 8 bands make 13.
  const int most = by_rows ? (out.h + bands - 1) / bands : out.h;
  // Built before the bands start, so the weights are packed once and workers only read them.
  const ConvStrips layer(in, out, state, most);
  // Strips are counted for the largest band, so 13 rows in strips of 5 make 3. Each band gets this
  // many pieces for every picture: piece / strips is the picture, piece % strips the strip.
  const int strips = (most + layer.rows() - 1) / layer.rows();
  const ScratchPieces scratch = state.rt->GetSharedWorkSpace(bands, layer.scratch());
  ForPieces(*state.rt, bands, strips * out.n, [&](int band, int piece, int worker) {
    const auto part = [&](bool dealt, int size, int step) {
      // Only one of the three dimensions is dealt out; in the others every band covers the full
      // range.
      return dealt ? PartOf({0, size}, step, band, bands) : Band{0, size};
    };
    const Band own = part(by_rows, out.h, 1), groups = part(by_groups, state.group, 1);
    const Band outputs = part(by_outputs, out.c, kChannelStep);
    const int first = own.first + piece % strips * layer.rows();
    // A band with fewer rows than the largest may have none left for its last strip.
    if (first >= own.end) return;
    ZEMBuffFp32Proxy rows = out;
    rows.h = std::min(layer.rows(), own.end - first);
    // The copy keeps the strides of the whole output, so the strip is written in place.
    rows.data = out.row(piece / strips, 0, first);
    layer.MakeRows(piece / strips, first, rows, groups, outputs, scratch[worker]);
  });
}

}  // namespace zem
