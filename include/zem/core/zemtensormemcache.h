#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "zem/core/zeroed_block.h"
#include "zem_core.h"

namespace zem {

class ZEMLayer;
class ZEMNet;
class ZEMTensor;

// One zero-filled block from which tensors take their memory piece by piece. Single pieces are
// never given back.
//
// The buffers of a net live on between its requests, their data does not. So each net lays its
// pieces out as if it had the block to itself, over those of the other nets, but never over its
// own: its next request goes on behind the pieces of those before. When that leads past the end,
// or the net gets another engine or another memory plan, its next request begins anew. Then every
// user of the block is told, as when Resize replaces it.
class ZEM_API ZEMTensorMemCache {
 public:
  ZEMTensorMemCache() = default;
  ZEMTensorMemCache(const ZEMTensorMemCache&) = delete;
  ZEMTensorMemCache& operator=(const ZEMTensorMemCache&) = delete;

  void* Alloc(uint64_t size);  // null when too little is left
  ZEMErrorCode_ Reset();       // the request is over
  ZEMErrorCode_ GetCacheSize(uint64_t& size);
  // Never during a request. On failure the old block stays.
  ZEMErrorCode_ Resize(uint64_t new_capacity);
  ZEMErrorCode_ RegisterLayer(std::shared_ptr<ZEMLayer> layer);
  ZEMErrorCode_ RegisterTensor(std::shared_ptr<ZEMTensor> tensor);

  // The first planned_bytes hold the net's planned blocks and are not cleared.
  void BeginRequest(const ZEMNet* net, uint64_t planned_bytes);
  // The net's next request places everything anew.
  void BeginAnew(const ZEMNet* net);
  // All that tensors hold since the net's requests, wherever it lies.
  void DropBuffers(const ZEMNet* net);
  // Whose request is under way, or null.
  const ZEMNet* net() const { return request_ ? request_->first : nullptr; }
  // A place among the planned blocks of the request under way; null when it isn't wholly there.
  void* Planned(uint64_t offset, uint64_t size) const;

 private:
  // What a net has taken in its requests so far.
  struct Pieces {
    uint64_t planned = 0;
    uint64_t end = 0;
    bool stale = false;
  };
  template <typename T>
  using Users = std::set<std::weak_ptr<T>, std::owner_less<std::weak_ptr<T>>>;

  // Takes everybody's memory back: tensors lose their buffers here, layers are told.
  void DropUsers();

  ZeroedBlock block_;
  uint64_t capacity_ = 0;
  uint64_t used_ = 0;  // the next piece starts here
  std::map<const ZEMNet*, Pieces> nets_;
  std::pair<const ZEMNet* const, Pieces>* request_ = nullptr;  // of nets_, while it is under way
  Users<ZEMLayer> layers_;
  std::map<const ZEMNet*, Users<ZEMTensor>> tensors_;  // by the net that made them take memory
};

// A block of a net's memory plan. Its owners never hold data at the same time.
struct ZEMTensorMemBlock {
  struct Owner {
    ZEMDataType_ type;
    std::shared_ptr<ZEMTensor> tensor;

    bool operator<(const Owner& other) const {
      return std::make_pair(tensor.get(), type) < std::make_pair(other.tensor.get(), other.type);
    }
    bool operator==(const Owner& other) const = default;
  };

  std::set<Owner> owners;
  uint64_t cpu_offset = 0;  // from the start of the cache
  uint64_t gpu_offset = 0;
  uint64_t cpu_size = 0;
  uint64_t gpu_size = 0;

  bool operator==(const ZEMTensorMemBlock& other) const = default;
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
