#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMLayer;
class ZEMTensor;

// One zero-filled block from which tensors take their memory piece by piece. Single pieces are
// never given back: Reset takes everything back at once, and Resize replaces the block.
class ZEM_API ZEMTensorMemCache {
 public:
  ZEMTensorMemCache() = default;
  ZEMTensorMemCache(const ZEMTensorMemCache&) = delete;
  ZEMTensorMemCache& operator=(const ZEMTensorMemCache&) = delete;
  ~ZEMTensorMemCache();

  void* Alloc(uint64_t size);  // null when too little is left
  ZEMErrorCode_ Reset();
  ZEMErrorCode_ GetCacheSize(uint64_t& size);
  // Tells every registered tensor and layer that its memory is gone. Never during a request.
  ZEMErrorCode_ Resize(uint64_t new_capacity);
  ZEMErrorCode_ RegisterLayer(std::shared_ptr<ZEMLayer> layer);
  ZEMErrorCode_ RegisterTensor(std::shared_ptr<ZEMTensor> tensor);

  uint8_t* block() const { return block_; }
  uint64_t capacity() const { return capacity_; }
  uint64_t used() const { return used_; }
  // The next piece starts here.
  void set_used(uint64_t used) { used_ = used; }
  // What Resize does to the users of the old block.
  void DropUsers();

 private:
  uint8_t* block_ = nullptr;
  uint64_t capacity_ = 0;
  uint64_t used_ = 0;
  std::list<std::weak_ptr<ZEMLayer>> layers_;
  std::list<std::weak_ptr<ZEMTensor>> tensors_;
};

// A block of a net's memory plan. Its owners never hold data at the same time.
struct ZEMTensorMemBlock {
  struct Owner {
    ZEMDataType_ type;
    std::shared_ptr<ZEMTensor> tensor;

    bool operator<(const Owner& other) const {
      return std::make_pair(tensor.get(), type) < std::make_pair(other.tensor.get(), other.type);
    }
  };

  std::set<Owner> owners;
  uint64_t cpu_offset = 0;  // from the start of the cache
  uint64_t gpu_offset = 0;
  uint64_t cpu_size = 0;
  uint64_t gpu_size = 0;
};

// One net's memory plan: blocks that follow each other without gaps.
class ZEM_API ZEMTensorMemBlockMgr4Net {
 public:
  // The block in which a tensor's data of this type lies; null when it is not planned.
  const ZEMTensorMemBlock* Find(const std::shared_ptr<ZEMTensor>& tensor, ZEMDataType_ type) const;
  // 0 and its offsets, or 1.
  ZEMErrorCode_ FindBlock(const std::shared_ptr<ZEMTensor>& tensor, ZEMDataType_ type,
                          uint64_t& cpu_offset, uint64_t& gpu_offset) const;

  std::vector<std::shared_ptr<ZEMTensorMemBlock>>& blocks() { return blocks_; }

 private:
  std::vector<std::shared_ptr<ZEMTensorMemBlock>> blocks_;
};

}  // namespace zem
