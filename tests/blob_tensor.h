/*
 * Copies a blob into a new tensor and a tensor back into a blob, as 32-bit floats in both
 * directions. A failed copy is reported as a test failure, but the function still returns its
 * result.
 */
#pragma once

#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/resource_support.h"

namespace zem::test {

// Layers and helpers driven without a net take their data in tensors.
inline std::shared_ptr<ZEMTensor> TensorOf(const Resource& resource, const Blob& blob) {
  const auto tensor = MakeTensor(blob.n, blob.c, blob.h, blob.w);
  EXPECT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32,
                                               const_cast<float*>(blob.values.data())));
  return tensor;
}

inline Blob BlobOf(const Resource& resource, ZEMTensor& tensor) {
  Blob blob = {tensor.n(), tensor.c(), tensor.h(), tensor.w(), {}};
  // The cast comes first, so that the whole product is computed in size_t.
  blob.values.resize(static_cast<size_t>(blob.n) * blob.c * blob.h * blob.w);
  EXPECT_EQ(ZEM_OK, tensor.SyncToCustomBuff(resource.rt(), ZEM_FP32, blob.values.data()));
  return blob;
}

}  // namespace zem::test
