#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include <json/forwards.h>

#include "zem/core/zemtensormemcache.h"
#include "zem_core.h"

namespace zem {

class ZEMContextInterface;
class ZEMModelEngine;
class ZEMMultiThreadAcc;
class ZEMNet;
class ZEMNetPool;
class ZEMPerfCounter;
class ZEMRTResourceMgr;
class ZEMTensor;

// Scratch memory for several threads. Each piece begins on a cache line.
struct ScratchPieces {
  float* data;
  int64_t apart;

  float* operator[](int piece) const { return data + piece * apart; }
};

// What a context's layers, buffers and nets work with while they run: the worker pool, the tensor
// memory, each net's tensors. One request at a time; only the per-net maps are locked.
class ZEM_API ZEMRTResource : public std::enable_shared_from_this<ZEMRTResource> {
 public:
  using TensorMap = std::vector<std::shared_ptr<ZEMTensor>>;

  explicit ZEMRTResource(std::shared_ptr<ZEMRTResourceMgr> resource_mgr);
  ZEMRTResource(const ZEMRTResource&) = delete;
  ZEMRTResource& operator=(const ZEMRTResource&) = delete;

  virtual ~ZEMRTResource();
  virtual ZEMErrorCode_ Initialize();
  virtual ZEMErrorCode_ ConfigRunningEnv();
  virtual ZEMErrorCode_ FlushRunningEnv();
  virtual ZEMErrorCode_ RecycleResource(ZEMModelEngine* engine);
  virtual ZEMErrorCode_ Clear();
  virtual ZEMErrorCode_ RecordResourceExpend(Json::Value& record);
  virtual std::string GetDeviceDesc();
  virtual std::unique_ptr<ZEMPerfCounter> CreateZEMPerfCounter(
      int run_capacity, std::shared_ptr<ZEMRTResource> resource);
  virtual ZEMErrorCode_ AllocTensorMemInPingPongMemBlock(std::shared_ptr<ZEMTensor> tensor,
                                                         ZEMDataType_ type, void** address);

  ZEMErrorCode_ GetTensorMap4Net(ZEMNet* net, std::shared_ptr<TensorMap>& tensors);
  ZEMErrorCode_ GetTensorMemBlockMgr4Net(ZEMNet* net,
                                         std::shared_ptr<ZEMTensorMemBlockMgr4Net>& blocks);
  ZEMErrorCode_ RemoveTensorMap4Net(ZEMNet* net);
  // At least `size` bytes, on a cache line, that layers share as scratch memory. An earlier pointer
  // may be stale, and what it held is gone. Throws std::bad_alloc.
  void* GetSharedWorkSpace(size_t size);
  // The same memory in `pieces` of at least `floats` each. Piece i lies where it lay for the last
  // layer, so a worker's scratch stays in its own cache.
  ScratchPieces GetSharedWorkSpace(int pieces, int64_t floats);
  // run(work, band) for every band, on the pool. Layers call it through core/bands.h.
  void RunBands(int bands, const void* work, void (*run)(const void* work, int band));

  // The engine's request on cur_calculate_net() begins: the first planned_bytes of the tensor
  // memory cache are the net's planned blocks. Whoever takes tensor memory without a net does so
  // between this, with no current net, and RecycleResource.
  ZEMErrorCode_ BeginRequest(uint64_t planned_bytes);
  // An engine has just got this net, new or pooled, so its next request places everything anew.
  void NetTaken(ZEMNet* net);
  // The engine gives it back: the buffers that its requests made go, its layers' own among them.
  void NetReturned(ZEMNet* net);

  std::shared_ptr<ZEMMultiThreadAcc> acc_threads() const { return acc_threads_; }
  std::weak_ptr<ZEMRTResourceMgr> resource_mgr() const { return resource_mgr_; }
  ZEMTensorMemCache& tensor_mem_cache() { return tensor_mem_cache_; }
  bool use_tensor_mem_cache() const { return use_tensor_mem_cache_; }
  void set_use_tensor_mem_cache(bool use) { use_tensor_mem_cache_ = use; }
  // Whether the layers of this request share their rows among the threads; copies then do too.
  bool shares_rows() const { return shares_rows_; }
  void set_shares_rows(bool shares) { shares_rows_ = shares; }
  std::thread::id thread_id() const { return thread_id_; }
  void set_thread_id(const std::thread::id& id) { thread_id_ = id; }
  ZEMNet* cur_calculate_net() const { return cur_calculate_net_; }
  void set_cur_calculate_net(ZEMNet* net) { cur_calculate_net_ = net; }

 private:
  ZEMErrorCode_ RecycleTensors();

  std::map<ZEMNet*, std::shared_ptr<ZEMTensorMemBlockMgr4Net>> block_mgrs_;
  std::map<ZEMNet*, std::shared_ptr<TensorMap>> tensor_maps_;
  std::weak_ptr<ZEMRTResourceMgr> resource_mgr_;
  std::shared_ptr<ZEMMultiThreadAcc> acc_threads_;
  ZEMTensorMemCache tensor_mem_cache_;
  ZeroedBlock shared_work_space_;
  std::thread::id thread_id_;
  bool inited_ = false;
  bool shares_rows_ = false;
  bool use_tensor_mem_cache_ = true;
  std::mutex mutex_;
  ZEMNet* cur_calculate_net_ = nullptr;
};

// A plain allocator without a state of its own.
class ZEM_API ZEMMem {
 public:
  // Zero-filled; the size is rounded up to a multiple of `alignment`, the address is the heap's.
  void* Malloc(uint64_t size, uint64_t alignment);
  ZEMErrorCode_ Free(void* block);
};

// Makes and holds a context's run-time resource, and its pool of idle nets.
class ZEM_API ZEMRTResourceMgr : public std::enable_shared_from_this<ZEMRTResourceMgr> {
 public:
  explicit ZEMRTResourceMgr(ZEMContextInterface* ctx);

  virtual ~ZEMRTResourceMgr();
  virtual ZEMErrorCode_ Initialize(ZEMInitParam_* param);
  virtual ZEMErrorCode_ Uninitialize();
  virtual ZEMErrorCode_ GenerateRTResource();
  virtual bool check_resource_freed();

  ZEMErrorCode_ ClearAllResource();

  ZEMContextInterface* ctx() const { return ctx_; }
  std::shared_ptr<ZEMNetPool> net_pool() const { return net_pool_; }
  std::shared_ptr<ZEMRTResource> rtresource() const { return rtresource_; }
  std::shared_ptr<ZEMMem> zem_mem() const { return zem_mem_; }

 protected:
  virtual std::shared_ptr<ZEMRTResource> CreateRTResource(unsigned int index);

 private:
  std::shared_ptr<ZEMRTResource> rtresource_;
  std::shared_ptr<ZEMMem> zem_mem_;
  ZEMContextInterface* ctx_;
  std::shared_ptr<ZEMNetPool> net_pool_;
};

}  // namespace zem
