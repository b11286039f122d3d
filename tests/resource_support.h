#pragma once

#include <memory>

#include "zem/core/zemrtresource.h"
#include "zem/core/zemtensor.h"

namespace zem::test {

// A run-time resource without a context. Buffers lie on the heap until the cache has a size.
class Resource {
 public:
  explicit Resource(uint64_t cache_bytes = 0) {
    manager_->GenerateRTResource();
    rt_ = manager_->rtresource();
    rt_->set_use_tensor_mem_cache(cache_bytes > 0);
    rt_->tensor_mem_cache().Resize(cache_bytes);
  }

  const std::shared_ptr<ZEMRTResource>& rt() const { return rt_; }
  ZEMRTResource* operator->() const { return rt_.get(); }

 private:
  std::shared_ptr<ZEMRTResourceMgr> manager_ = std::make_shared<ZEMRTResourceMgr>(nullptr);
  std::shared_ptr<ZEMRTResource> rt_;
};

inline std::shared_ptr<ZEMTensor> MakeTensor(int n, int c, int h, int w) {
  auto tensor = std::make_shared<ZEMTensor>();
  tensor->SetDimension(n, w, h, c);
  return tensor;
}

}  // namespace zem::test
