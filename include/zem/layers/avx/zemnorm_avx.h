#pragma once

#include "zem/layers/avx/avx_form.h"
#include "zem/layers/cpu/zemnorm.h"

namespace zem {

// The context's threads share the sets.
ZEM_API void NormaliseAvx(ZEMRTResource& rt, int threads, int64_t rows_per_set, float eps,
                          const ZEMNormLayer::Learned& learned, const ZEMBuffFp32Proxy& in,
                          const ZEMBuffFp32Proxy& out);

// The form for AVX2 of any ZEMNormLayer.
template <class Plain>
class AvxNormForm : public AvxForm<AvxNormForm<Plain>, Plain> {
 public:
  void ComputeAvx(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) {
    NormaliseAvx(this->rt(), this->default_thread_cnt_, this->RowsPerSet({in.n, in.c, in.h, in.w}),
                 this->eps_, this->learned(), in, out);
  }
};

}  // namespace zem
