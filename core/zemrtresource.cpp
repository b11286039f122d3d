/*
 * Holds what nets need while they run on the host: worker threads, a scratch block, the tensor
 * memory cache, and a tensor map and memory plan for each net. BeginRequest opens the cache for
 * the current net, tensors then take planned places from it, and RecycleResource closes the
 * request again. The mutex guards the two per-net maps; the cache and the scratch block are used
 * without it, so they serve one request at a time.
 */
#include "zem/core/zemrtresource.h"

#include <algorithm>
#include <new>

#include "zem/core/zemlog.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zemperfcounter.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemtensor.h"
#include "zem/engine/zemcontext.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMRTResource";
constexpr size_t kCacheLine = 64;
constexpr size_t kMostScratch = size_t{1} << 40;  // beyond any memory, yet products fit 64 bits

// The first field of the init parameter's block, whatever the device.
int AccThreadCount(const std::shared_ptr<ZEMRTResourceMgr>& resource_mgr) {
  // Each link of this chain may be null, and then one thread is used.
  ZEMContextInterface* ctx = resource_mgr ? resource_mgr->ctx() : nullptr;
  const ZEMInitParam_* param = ctx ? ctx->init_param() : nullptr;
  return param && param->param ? *static_cast<const int32_t*>(param->param) : 1;
}

// The value of a net in one of the per-net maps, made empty on first request.
template <typename Map>
typename Map::mapped_type OfNet(Map& map, ZEMNet* net) {
  // Call with the mutex held, since looking up and inserting are separate steps.
  const auto known = map.find(net);
  if (known != map.end()) return known->second;
  // Made before its entry, so that a failure leaves no null behind.
  const auto value = std::make_shared<typename Map::mapped_type::element_type>();
  map.emplace(net, value);
  return value;
}

}  // namespace

ZEMRTResource::ZEMRTResource(std::shared_ptr<ZEMRTResourceMgr> resource_mgr)
    : resource_mgr_(resource_mgr) {
  const int count = AccThreadCount(resource_mgr);
  ZEM_LOG(kLogDebug, kTag, "the acc thread cnt is %d", count);
  // The destructor and RunBands use this pointer unchecked, so it has to be set by the end of the
  // constructor.
  acc_threads_ = CreateMultiThreadAcc(count);
}

ZEMRTResource::~ZEMRTResource() { acc_threads_->Stop(); }

ZEMErrorCode_ ZEMRTResource::Initialize() {
  inited_ = true;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::ConfigRunningEnv() {
  // Before Initialize this does nothing and still reports success.
  return inited_ ? acc_threads_->ConfigEnv() : ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::FlushRunningEnv() { return ZEM_OK; }

ZEMErrorCode_ ZEMRTResource::RecycleResource(ZEMModelEngine* engine) {
  // The cache is reset below even if recycling the tensors fails; the failure is only returned
  // afterwards.
  const ZEMErrorCode_ code = engine && cur_calculate_net_ ? RecycleTensors() : ZEM_OK;
  tensor_mem_cache_.Reset();
  use_tensor_mem_cache_ = false;  // what is made between requests must last
  return code;
}

ZEMErrorCode_ ZEMRTResource::RecycleTensors() {
  // The pointer is copied under the lock and the tensors are walked without it. The copy keeps the
  // map alive if Clear or RemoveTensorMap4Net drops the entry meanwhile.
  std::shared_ptr<TensorMap> tensors;
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    const auto it = tensor_maps_.find(cur_calculate_net_);
    if (it != tensor_maps_.end()) tensors = it->second;
  }
  if (!tensors) {
    ZEM_LOG(kLogError, kTag, "the tensormap is released!~");
    return ZEM_FAILED;
  }
  for (const auto& tensor : *tensors) {
    const ZEMErrorCode_ code = tensor ? tensor->RecycleBuff() : ZEM_OK;
    // The first failure ends the walk, so later tensors keep their buffers.
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "recycle buff failed, ret:%d", code);
      return code;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::Clear() {
  const std::lock_guard<std::mutex> lock(mutex_);
  tensor_maps_.clear();
  // Plans are emptied but stay in the map, which also reaches whoever got one from
  // GetTensorMemBlockMgr4Net.
  for (auto& [net, plan] : block_mgrs_) plan->blocks().clear();  // they hold tensors too
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::RecordResourceExpend(Json::Value&) { return ZEM_OK; }

std::string ZEMRTResource::GetDeviceDesc() { return {}; }

std::unique_ptr<ZEMPerfCounter> ZEMRTResource::CreateZEMPerfCounter(
    int run_capacity, std::shared_ptr<ZEMRTResource> resource) {
  // A capacity of zero or less still leaves room for one run.
  run_capacity = std::max(run_capacity, 1);
  switch (IsEnablePerfDump()) {
    case 1:
      return std::make_unique<ZEMPerfCounterOnlyNet>(resource, run_capacity);
    case 2:
      return std::make_unique<ZEMPerfCounterCpu>(resource, run_capacity);
    default:
      return std::make_unique<ZEMPerfCounterEmpty>(resource, run_capacity);
  }
}

ZEMErrorCode_ ZEMRTResource::AllocTensorMemInPingPongMemBlock(std::shared_ptr<ZEMTensor> tensor,
                                                              ZEMDataType_ type, void** address) {
  // Each failure below returns before *address is written, so the caller's pointer stays as it
  // was.
  std::shared_ptr<ZEMTensorMemBlockMgr4Net> plan;
  GetTensorMemBlockMgr4Net(cur_calculate_net_, plan);
  const ZEMTensorMemBlock* block = plan->Find(tensor, type);
  if (!block) {
    ZEM_LOG(kLogDebug, kTag, "no owner tensor in mem block mgr");
    return ZEM_ALLOC_FAILED;
  }
  // A layer may give its output another shape than the one that was planned.
  ZEMCalcResourceRequirement need;
  const ZEMErrorCode_ code = tensor->CalcRequirement(type, need);
  // A block planned with 4096 bytes is refused for a tensor that now needs 6144, which would run
  // into its neighbour.
  if (code != ZEM_OK || need.cpu_mem_size > block->cpu_size) return ZEM_ALLOC_FAILED;
  void* place = tensor_mem_cache_.Planned(block->cpu_offset, block->cpu_size);
  if (!place) return ZEM_ALLOC_FAILED;
  *address = place;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::GetTensorMap4Net(ZEMNet* net, std::shared_ptr<TensorMap>& tensors) {
  const std::lock_guard<std::mutex> lock(mutex_);
  tensors = OfNet(tensor_maps_, net);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::GetTensorMemBlockMgr4Net(
    ZEMNet* net, std::shared_ptr<ZEMTensorMemBlockMgr4Net>& blocks) {
  const std::lock_guard<std::mutex> lock(mutex_);
  // A net asked for the first time gets an empty plan, so callers may use the pointer without a
  // null check.
  blocks = OfNet(block_mgrs_, net);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMRTResource::RemoveTensorMap4Net(ZEMNet* net) {
  const std::lock_guard<std::mutex> lock(mutex_);
  tensor_maps_.erase(net);
  const auto plan = block_mgrs_.find(net);
  if (plan != block_mgrs_.end()) plan->second->blocks().clear();
  return ZEM_OK;
}

void* ZEMRTResource::GetSharedWorkSpace(size_t size) {
  // Size 0 doesn't allocate: it gives null without a block and the block's start otherwise.
  if (size == 0 && !shared_work_space_.data()) return nullptr;
  // Checked before the sums below, which could otherwise wrap around.
  if (size > kMostScratch) throw std::bad_alloc();
  // The block only grows. Growing makes earlier addresses invalid, and a reused block still holds
  // its old contents.
  if (shared_work_space_.size() < size + kCacheLine) {
    shared_work_space_ = {};  // first, so that both never take memory at once
    shared_work_space_ = ZeroedBlock(size + kCacheLine);
    if (!shared_work_space_.data()) throw std::bad_alloc();
  }
  const auto start = reinterpret_cast<uintptr_t>(shared_work_space_.data());
  // Rounds up to a cache line: 1000 becomes 1063 / 64 * 64 = 1024. The extra line in the block
  // pays for the bytes skipped.
  return reinterpret_cast<void*>((start + kCacheLine - 1) / kCacheLine * kCacheLine);
}

ScratchPieces ZEMRTResource::GetSharedWorkSpace(int pieces, int64_t floats) {
  // A negative count becomes a huge unsigned number and fails here too.
  if (static_cast<uint64_t>(floats) > kMostScratch) throw std::bad_alloc();
  void* start = GetSharedWorkSpace(pieces * (floats * sizeof(float) + kCacheLine));
  // Whole lines per piece, so that no two pieces share one; `pieces` must be above zero. Two
  // pieces of 100 floats ask for 928 bytes; a block of 992 gives 928 / 2 / 64 = 7 lines, or 112
  // floats each. A larger block left from before gives longer pieces.
  const size_t lines = (shared_work_space_.size() - kCacheLine) / pieces / kCacheLine;
  return {static_cast<float*>(start), static_cast<int64_t>(lines * kCacheLine / sizeof(float))};
}

void ZEMRTResource::RunBands(int bands, const void* work, void (*run)(const void*, int)) {
  acc_threads_->RunBands(bands, work, run);
}

ZEMErrorCode_ ZEMRTResource::BeginRequest(uint64_t planned_bytes) {
  // The current net must be set before this call, because the cache files its pieces under it.
  tensor_mem_cache_.BeginRequest(cur_calculate_net_, planned_bytes);
  return ZEM_OK;
}

// Makes the net's earlier pieces count as stale, so its next BeginRequest drops them.
void ZEMRTResource::NetTaken(ZEMNet* net) { tensor_mem_cache_.BeginAnew(net); }

// Reaches the tensors registered under this net, which let go of all their buffers.
void ZEMRTResource::NetReturned(ZEMNet* net) { tensor_mem_cache_.DropBuffers(net); }

}  // namespace zem
