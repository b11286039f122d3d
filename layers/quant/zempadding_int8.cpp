/*
 * Adds a border to INT8 tensors or cuts one off by passing each call on to the routines of
 * layers/cpu/border.h with ZEM_INT8 as the data type. The functions keep no state and return the
 * code they get unchanged, so a failure looks the same to the caller as it does there.
 */
#include "zem/layers/quant/zempadding_int8.h"

#include "layers/cpu/border.h"

namespace zem {

ZEMErrorCode_ CreateTensorByCuttingBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                              std::shared_ptr<ZEMTensor> source,
                                              std::shared_ptr<ZEMTensor> destination, int top,
                                              int left, int bottom, int right) {
  return CreateTensorByCuttingBorder(rt, source, destination, top, left, bottom, right, ZEM_INT8);
}

// The value is a code already, and no scale is applied on the way: at a scale of 20, a border of
// 0.5 has to come in as 10.
ZEMErrorCode_ CreateTensorWithConstValueBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                                   bool shape_only,
                                                   std::shared_ptr<ZEMTensor> source,
                                                   std::shared_ptr<ZEMTensor> destination, int top,
                                                   int left, int bottom, int right, int8_t value,
                                                   int threads) {
  return CreateTensorWithConstValueBorder(rt, shape_only, source, destination, top, left, bottom,
                                          right, value, threads, ZEM_INT8);
}

ZEMErrorCode_ CreateTensorWithReplicateBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                                  bool shape_only,
                                                  std::shared_ptr<ZEMTensor> source,
                                                  std::shared_ptr<ZEMTensor> destination, int top,
                                                  int left, int bottom, int right) {
  return CreateTensorWithReplicateBorder(rt, shape_only, source, destination, top, left, bottom,
                                         right, ZEM_INT8);
}

}  // namespace zem
