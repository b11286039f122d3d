#pragma once

// The loop of all point-wise kernels. Included inside a region.
namespace zem {
namespace {

// formula(vector) over a run of padded rows. There are no tails, so a value gives the same bits
// wherever it stands.
template <class I, class Formula>
ZEM_ALWAYS_INLINE void MapRun(const float* from, float* to, int64_t count, Formula formula) {
  int64_t i = 0;
  for (; i + I::kLanes <= count; i += I::kLanes) I::Store(to + i, formula(I::Load(from + i)));
  if (i < count) I::Store(to + i, formula(I::Load(from + i, count - i)), count - i);
}

// formula_of(channel) gives the formula for the rows of that channel's planes.
template <class I, class FormulaOf>
ZEM_ALWAYS_INLINE void MapChannels(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                                   Band rows, FormulaOf formula_of) {
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      MapRun<I>(in.row(b, ch, rows.first), out.row(b, ch, rows.first), rows.size() * out.row_stride,
                formula_of(ch));
    }
  }
}

template <class I, class Formula>
ZEM_ALWAYS_INLINE void MapPlanes(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, Band rows,
                                 Formula formula) {
  MapChannels<I>(in, out, rows, [&](int) { return formula; });
}

}  // namespace
}  // namespace zem
