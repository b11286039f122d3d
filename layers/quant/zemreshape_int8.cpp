/*
 * Reshapes INT8 codes through the shared ForwardAs and adds its own check and error message to the
 * measuring of the output size.
 */
#include "zem/layers/quant/zemreshape_int8.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMReshapeINT8";

}  // namespace

LogPlace ZEMReshapeINT8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMReshapeINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  return ForwardAs(ZEM_INT8, rt, shape_only, inputs, outputs);
}

ZEMErrorCode_ ZEMReshapeINT8::Measure(const Extents& in, Extents& out) const {
  // A target n_ of 0 fails without asking the base class. Codes other than ZEM_FAILED are returned
  // without a message.
  const ZEMErrorCode_ code = n_ == 0 ? ZEM_FAILED : ZEMReshape::Measure(in, out);
  if (code != ZEM_FAILED) return code;
  const auto [n, c, h, w] = in;
  ZEM_LOG(kLogError, kTag, "input size error, _n,_c,_h,_w:%d %d %d %d, n, c, h, w:%d %d %d %d",
          n_ == -2 ? int(n) : n_, c_, h_, w_, int(n), int(c), int(h), int(w));
  return code;
}

}  // namespace zem
