#pragma once

#include <memory>

#include "zem/core/zemtensor.h"

// int8 tensors made of another one by adding a border around every plane, or by cutting one off.
// The source's int8 data must be valid; `threads` is not used.
namespace zem {

ZEM_API ZEMErrorCode_ CreateTensorByCuttingBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                                      std::shared_ptr<ZEMTensor> source,
                                                      std::shared_ptr<ZEMTensor> destination,
                                                      int top, int left, int bottom, int right);
ZEM_API ZEMErrorCode_ CreateTensorWithConstValueBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                                           bool shape_only,
                                                           std::shared_ptr<ZEMTensor> source,
                                                           std::shared_ptr<ZEMTensor> destination,
                                                           int top, int left, int bottom, int right,
                                                           int8_t value, int threads);
ZEM_API ZEMErrorCode_ CreateTensorWithReplicateBorderINT8(std::shared_ptr<ZEMRTResource> rt,
                                                          bool shape_only,
                                                          std::shared_ptr<ZEMTensor> source,
                                                          std::shared_ptr<ZEMTensor> destination,
                                                          int top, int left, int bottom, int right);

}  // namespace zem
