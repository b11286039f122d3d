/*
 * Hands out parts of one memory block: the front is addressed by the offsets of a memory plan, and
 * Alloc gives out the rest piece by piece. For each net the cache remembers where its pieces end,
 * so buffers kept from one request stay intact in the next. If the block is replaced or a net's
 * pieces no longer fit its plan, tensors and layers are told to let go of their memory. Pieces of
 * different nets may overlap.
 */
#include "zem/core/zemtensormemcache.h"

#include <algorithm>
#include <cstring>

#include "zem/core/zemlog.h"
#include "zem/core/zemtensor.h"
#include "zem/net/zemlayer.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMTensorMemCache";

// Calls `tell` for every user that still lives and forgets the others.
template <typename Users, typename Tell>
void TellUsers(Users& users, Tell tell) {
  for (auto it = users.begin(); it != users.end();) {
    if (const auto user = it->lock()) {
      tell(*user);
      ++it;
    } else {
      it = users.erase(it);
    }
  }
}

}  // namespace

void* ZEMTensorMemCache::Alloc(uint64_t size) {
  ZEM_LOG(kLogDebug, kTag, "~~~:alloc %llu", static_cast<unsigned long long>(size));
  // Can't wrap, because used_ never exceeds capacity_.
  const uint64_t left = capacity_ - used_;
  if (left < size) {
    ZEM_LOG(kLogError, kTag, "the remain size is %llu, but alloc %llu",
            static_cast<unsigned long long>(left), static_cast<unsigned long long>(size));
    // The net's next request then drops the old pieces and starts with more room.
    if (request_) request_->second.stale = true;
    return nullptr;
  }
  uint8_t* piece = block_.data() + used_;
  // The bytes may hold data of an earlier request.
  if (size > 0) std::memset(piece, 0, size);
  used_ += size;
  return piece;
}

ZEMErrorCode_ ZEMTensorMemCache::Reset() {
  // Saved before used_ is cleared. A second Reset finds no request and can't overwrite it.
  if (request_) request_->second.end = used_;
  request_ = nullptr;
  used_ = 0;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensorMemCache::GetCacheSize(uint64_t& size) {
  size = capacity_;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensorMemCache::Resize(uint64_t new_capacity) {
  if (new_capacity == capacity_) return ZEM_OK;
  ZEM_LOG(kLogInfo, kTag, "try to resize to %llu", static_cast<unsigned long long>(new_capacity));
  // Taken before the old block is let go, so a failure leaves the cache as it was.
  ZeroedBlock block(new_capacity);
  if (!block.data()) {
    ZEM_LOG(kLogError, kTag, "try to resize to %llu bytes failed",
            static_cast<unsigned long long>(new_capacity));
    return ZEM_RESIZE_CACHE_FAILED;
  }
  // Must precede DropUsers, which clears the map that request_ points into.
  Reset();
  block_ = std::move(block);
  capacity_ = new_capacity;
  DropUsers();
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensorMemCache::RegisterLayer(std::shared_ptr<ZEMLayer> layer) {
  layers_.insert(layer);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensorMemCache::RegisterTensor(std::shared_ptr<ZEMTensor> tensor) {
  tensors_[net()].insert(tensor);
  return ZEM_OK;
}

void ZEMTensorMemCache::BeginRequest(const ZEMNet* net, uint64_t planned_bytes) {
  Reset();  // an exception may have kept the last request from its end
  const uint64_t planned = std::min(planned_bytes, capacity_);
  const auto known = nets_.find(net);
  if (known != nets_.end() && (known->second.stale || known->second.planned != planned)) {
    // With 600 bytes planned, pieces lie from 600 on, say up to 750, and the next request goes on
    // there. If the plan grows to 800 it would cover them, so they are dropped and pieces start at
    // 800. This drops the pieces of all nets.
    DropUsers();
  }
  request_ = &*nets_.try_emplace(net, Pieces{planned, planned, false}).first;
  used_ = request_->second.end;
}

void ZEMTensorMemCache::BeginAnew(const ZEMNet* net) {
  const auto known = nets_.find(net);
  if (known != nets_.end()) known->second.stale = true;
}

void ZEMTensorMemCache::DropBuffers(const ZEMNet* net) {
  const auto users = tensors_.find(net);
  if (users == tensors_.end()) return;
  // No usable shape has these sizes, so the tensor drops all its buffers, including those outside
  // the cache.
  TellUsers(users->second, [](ZEMTensor& tensor) { tensor.SetDimension(-1, -1, -1, -1); });
  tensors_.erase(users);
}

void* ZEMTensorMemCache::Planned(uint64_t offset, uint64_t size) const {
  const uint64_t room = request_ ? request_->second.planned : capacity_;
  // Written without offset + size, which could overflow. With room 1000 and size 400, offset 700
  // is above 600 and gives null.
  if (size > room || offset > room - size) return nullptr;
  return block_.data() + offset;
}

void ZEMTensorMemCache::DropUsers() {
  nets_.clear();
  for (auto& [net, users] : tensors_)
    TellUsers(users, [](ZEMTensor& tensor) { tensor.ClearReuseMemory(); });
  TellUsers(layers_, [](ZEMLayer& layer) { layer.OnTensorMemCacheResize(); });
}

const ZEMTensorMemBlock* ZEMTensorMemBlockMgr4Net::Find(const std::shared_ptr<ZEMTensor>& tensor,
                                                        ZEMDataType_ type) const {
  for (const auto& block : blocks_) {
    // The pointer belongs to the plan and ends when its blocks are cleared.
    if (block->owners.count({type, tensor})) return block.get();
  }
  return nullptr;
}

ZEMErrorCode_ ZEMTensorMemBlockMgr4Net::FindBlock(const std::shared_ptr<ZEMTensor>& tensor,
                                                  ZEMDataType_ type, uint64_t& cpu_offset,
                                                  uint64_t& gpu_offset) const {
  const ZEMTensorMemBlock* block = Find(tensor, type);
  // Both offsets stay unwritten on failure.
  if (!block) return ZEM_ALLOC_FAILED;
  cpu_offset = block->cpu_offset;
  gpu_offset = block->gpu_offset;
  return ZEM_OK;
}

}  // namespace zem
