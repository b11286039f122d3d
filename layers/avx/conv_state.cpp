#include "layers/avx/conv_state.h"

#include <algorithm>

namespace zem {

void ConvForms::MakeFrom(const Source& from) {
  if (source == from) return;
  *this = {};
  bias.resize(size_t{1} * from.outputs + kSpareBiases);
  if (from.bias) std::copy_n(from.bias.get(), from.outputs, bias.begin());
  source = from;
}

ConvJob ConvAVXState::Job(const ZEMBuffFp32Proxy& in, int picture, int first,
                          const ZEMBuffFp32Proxy& rows) const {
  ConvJob job = {*this, in, rows, first, nullptr, forms->bias.data(), last};
  job.in.data = in.plane(picture, 0);
  return job;
}

double ConvAVXState::Work(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out) const {
  return 1.0 / 8 * in.c / group * kernel_h * kernel_w * out.c * out.plane_stride * out.n;
}

}  // namespace zem
