#include "zem/layers/cpu/zemconnectcomponentslabeling.h"

#include <algorithm>
#include <climits>

namespace zem {

LogPlace ZEMConnectComponentsLabeling::log_place() const {
  return "zem.ZEMConnectComponentsLabeling";
}

void ZEMConnectComponentsLabeling::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "gen data failed, layer name:%s ret:%d", name_.c_str(), code);
}

ZEMErrorCode_ ZEMConnectComponentsLabeling::Clear() {
  parents_ = std::vector<int>();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMConnectComponentsLabeling::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  if (dim.c > 1 && !only_above_zero()) {
    ZEM_LOG_AT(kLogError, log_place(), "channel must be 1");
    return ZEM_NOT_SUPPORTED;
  }
  return int64_t{dim.h} * dim.w < INT_MAX ? ZEM_OK : ZEM_FAILED;
}

void ZEMConnectComponentsLabeling::CCL_init(const ZEMBuffFp32Proxy& in, int b, int* parents) const {
  const bool above = only_above_zero();
  for (int y = 0, i = 0; y < in.h; ++y) {
    const float* row = in.row(b, 0, y);
    for (int x = 0; x < in.w; ++x, ++i) {
      parents[i] = (above ? row[x] > 0 : row[x] != 0) ? i : kBackground;
    }
  }
}

// It halves the path that it walks: a comb of regions would make very long ones.
int ZEMConnectComponentsLabeling::CCL_find(int* parents, int i) {
  while (parents[i] != i) i = parents[i] = parents[parents[i]];
  return i;
}

void ZEMConnectComponentsLabeling::CCL_union(int* parents, int a, int b) {
  const int first = CCL_find(parents, a);
  const int second = CCL_find(parents, b);
  parents[std::max(first, second)] = std::min(first, second);
}

void ZEMConnectComponentsLabeling::JoinRegions(int* parents, int h, int w) {
  for (int y = 0, i = 0; y < h; ++y) {
    for (int x = 0; x < w; ++x, ++i) {
      if (parents[i] == kBackground) continue;
      if (x > 0 && parents[i - 1] != kBackground) CCL_union(parents, i, i - 1);
      if (y > 0 && parents[i - w] != kBackground) CCL_union(parents, i, i - w);
    }
  }
  for (int i = 0; i < h * w; ++i) {
    if (parents[i] != kBackground) CCL_compress(parents, i);
  }
}

void ZEMConnectComponentsLabeling::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                                           const ZEMBuffFp32Proxy& out) {
  if (out.c == 0) return;
  parents_.resize(out.h * out.w);
  for (int b = 0; b < out.n; ++b) {
    CCL_init(in[0], b, parents_.data());
    JoinRegions(parents_.data(), out.h, out.w);
    for (int y = 0; y < out.h; ++y) {
      std::transform(parents_.data() + y * out.w, parents_.data() + (y + 1) * out.w,
                     out.row(b, 0, y), [](int root) { return static_cast<float>(root + 1); });
    }
    for (int ch = 1; ch < out.c; ++ch) std::fill_n(out.plane(b, ch), out.plane_stride, 0.0f);
  }
}

}  // namespace zem
