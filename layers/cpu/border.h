#pragma once

#include <memory>
#include <vector>

#include "zem/core/zembuff_proxy.h"
#include "zem/core/zemtensor.h"

namespace zem {

// Tensors made of another one by adding a border around every plane, or by cutting one off. `type`
// is ZEM_FP32 or ZEM_INT8 and must be valid on the source. Sizes are 0 or more; a source that is
// too small for them gives 18. Constant and reflected borders are made on up to `threads` threads,
// so that each finds the rows that it made of the layer in front.

ZEMErrorCode_ CreateTensorWithConstValueBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               std::shared_ptr<ZEMTensor> source,
                                               std::shared_ptr<ZEMTensor> destination, int top,
                                               int left, int bottom, int right, float value,
                                               int threads, ZEMDataType_ type);

// Every border element takes the nearest element of the source.
ZEMErrorCode_ CreateTensorWithReplicateBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                              std::shared_ptr<ZEMTensor> source,
                                              std::shared_ptr<ZEMTensor> destination, int top,
                                              int left, int bottom, int right, ZEMDataType_ type);

// Mirrored about the edge element, which isn't repeated: c b a b c b a.
ZEMErrorCode_ CreateTensorWithReflectBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                            std::shared_ptr<ZEMTensor> source,
                                            std::shared_ptr<ZEMTensor> destination, int top,
                                            int left, int bottom, int right, int threads,
                                            ZEMDataType_ type);

// For a stream that comes in chunks: the top (or left) border is the end of the chunk before it,
// which `cache` keeps; the other borders are 0. An empty cache begins a stream, and so does one of
// another size. Only floats, and only a top or a left border: 8 for both or none.
ZEMErrorCode_ CreateTensorWithCacheValueBorder(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                               std::shared_ptr<ZEMTensor> source,
                                               std::shared_ptr<ZEMTensor> destination, int top,
                                               int left, int bottom, int right,
                                               std::vector<float>& cache, int threads,
                                               ZEMDataType_ type);

// What that does with the data.
void FillFromStream(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, int top, int left,
                    std::vector<float>& cache);

ZEMErrorCode_ CreateTensorByCuttingBorder(std::shared_ptr<ZEMRTResource> rt,
                                          std::shared_ptr<ZEMTensor> source,
                                          std::shared_ptr<ZEMTensor> destination, int top, int left,
                                          int bottom, int right, ZEMDataType_ type);

}  // namespace zem
