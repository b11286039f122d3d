/*
 * Runs the permutation on INT8 codes through the shared ForwardAs, whose result, good or bad, goes
 * back to the caller unchanged.
 */
#include "zem/layers/quant/zempermute_int8.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPermuteINT8";

}  // namespace

LogPlace ZEMPermuteINT8::log_place() const { return kTag; }

ZEMErrorCode_ ZEMPermuteINT8::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                      Tensors& inputs, Tensors& outputs) {
  return ForwardAs(ZEM_INT8, rt, shape_only, inputs, outputs);
}

}  // namespace zem
