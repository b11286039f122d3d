#pragma once

namespace zem {

// out[i] = formula(in[i]...). The rows may be the same as `out`, which the pragma makes known to
// the compiler: without it, rows in place wouldn't be computed several elements at a time.
template <typename Formula, typename... Rows>
void MapRows(float* out, int width, Formula formula, const Rows*... in) {
#pragma GCC ivdep
  for (int i = 0; i < width; ++i) out[i] = formula(in[i]...);
}

template <typename Formula>
void MapRow(const float* in, float* out, int width, Formula formula) {
  MapRows(out, width, formula, in);
}

}  // namespace zem
