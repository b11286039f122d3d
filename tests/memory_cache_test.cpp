/*
 * Checks how a block of memory is shared out among tensors and nets, and how the runtime resource
 * around it behaves. The first tests use the cache alone. Later ones go through the resource,
 * where a request begins with a planned size, takes pieces behind that plan and ends by recycling.
 * A tensor that holds a piece serves as the witness: when GetDataBuff answers ZEM_NO_DATA, the
 * block has been taken back. The last tests cover the maps kept for each net, the scratch memory
 * and the allocator.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/net/zemlayer.h"

namespace zem {
namespace {

using test::MakeTensor;

// Nets are told apart by their addresses only.
ZEMNet* FakeNet(int number) {
  // Static storage keeps the addresses distinct and unchanged for the whole run. Numbers from 0 to
  // 7 are valid.
  static char nets[8];
  return reinterpret_cast<ZEMNet*>(&nets[number]);
}

// Counts the notices of a resize, so that a test can tell one call from none or two.
class ListeningLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ OnTensorMemCacheResize() override {
    ++calls;
    return ZEM_OK;
  }
  int calls = 0;
};

TEST(MemoryCache, HandsOutZeroedPiecesOneAfterTheOther) {
  ZEMTensorMemCache cache;
  // Starts at 1 so that a GetCacheSize that leaves its argument alone is noticed.
  uint64_t size = 1;
  EXPECT_EQ(ZEM_OK, cache.GetCacheSize(size));
  EXPECT_EQ(0u, size);
  EXPECT_EQ(nullptr, cache.Alloc(1));

  ASSERT_EQ(ZEM_OK, cache.Resize(1024));
  char* first = static_cast<char*>(cache.Alloc(1000));
  ASSERT_NE(nullptr, first);
  // 1000 and 24 bytes fill the 1024 exactly, so the next single byte finds no room.
  EXPECT_EQ(first + 1000, cache.Alloc(24));
  EXPECT_EQ(nullptr, cache.Alloc(1));
  // Dirties the whole block. Without this the zeros counted below could be left over from the
  // first allocation.
  std::memset(first, 1, 1024);
  cache.Reset();
  EXPECT_EQ(first, cache.Alloc(1024));
  EXPECT_EQ(1024, std::count(first, first + 1024, 0));

  // The block is still full from the Alloc above. Had an equal size started it afresh, the next
  // Alloc(1) would succeed.
  EXPECT_EQ(ZEM_OK, cache.Resize(1024)) << "nothing changes";
  EXPECT_EQ(nullptr, cache.Alloc(1));
  EXPECT_EQ(ZEM_OK, cache.Resize(16));
  // A request that is refused must take nothing: the 16 bytes asked for next still fit.
  EXPECT_EQ(nullptr, cache.Alloc(17));
  EXPECT_NE(nullptr, cache.Alloc(16));
}

TEST(MemoryCache, FailedResizeKeepsTheBlock) {
  const test::LogLines log;
  ZEMTensorMemCache cache;
  ASSERT_EQ(ZEM_OK, cache.Resize(64));
  EXPECT_EQ(ZEM_RESIZE_CACHE_FAILED, cache.Resize(uint64_t{1} << 60));
  EXPECT_TRUE(log.Has("try to resize to 1152921504606846976 bytes failed"));
  EXPECT_NE(nullptr, cache.Alloc(64));
}

TEST(MemoryCache, ResizeTakesItsMemoryBack) {
  const test::Resource resource(4096);
  const auto layer = std::make_shared<ListeningLayer>();
  resource->tensor_mem_cache().RegisterLayer(layer);
  // No one here keeps this second layer, so Resize must also cope with a registered layer whose
  // maker has let go of it.
  resource->tensor_mem_cache().RegisterLayer(std::make_shared<ListeningLayer>());
  const auto tensor = MakeTensor(1, 2, 3, 4);
  // The last argument decides where the memory comes from: with false the tensor takes a piece of
  // the cache, with true it gets its own.
  ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32, false, false));
  ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32_NHWC, false, true));
  // Marked valid first, so that the check for an invalid tensor below sees a change.
  tensor->MarkValid(ZEM_FP32);
  MakeTensor(1, 2, 3, 4)->GenerateData(resource.rt(), ZEM_FP32, false, false);  // gone by then

  // The size has to differ from 4096, since an equal one changes nothing and would take nothing
  // back.
  ASSERT_EQ(ZEM_OK, resource->tensor_mem_cache().Resize(8192));
  std::shared_ptr<ZEMBuff> buff;
  EXPECT_EQ(ZEM_NO_DATA, tensor->GetDataBuff(ZEM_FP32, buff));
  EXPECT_FALSE(tensor->valid());
  EXPECT_EQ(ZEM_OK, tensor->GetDataBuff(ZEM_FP32_NHWC, buff)) << "it has memory of its own";
  EXPECT_EQ(1, layer->calls);
}

// Buffers live on between requests, so what a net's later requests take must not meet what its
// earlier ones took. Different nets may meet.
TEST(MemoryCache, ANetsRequestsGoOnBehindEachOther) {
  const test::Resource resource(1000);
  ZEMTensorMemCache& cache = resource->tensor_mem_cache();
  // A piece of no bytes gives the current position without moving it, here the start of the block.
  char* block = static_cast<char*>(cache.Alloc(0));
  const auto tensor = MakeTensor(1, 1, 1, 1);
  tensor->GenerateData(resource.rt(), ZEM_FP32, false, false);

  // Net 0 plans 100 bytes and takes 300 each time, so its pieces start at 100, 400 and 700 and end
  // at 1000, and one more byte finds no room. Net 1 starts at its own plan of 40, whatever net 0
  // has taken.
  const struct {
    int net;
    uint64_t planned;
    uint64_t size;
    int offset;  // -1: no room
    bool drops;  // all users of the block
    void (*before)(ZEMRTResource&);
  } requests[] = {
      {0, 100, 300, 100, false, nullptr},
      {0, 100, 300, 400, false, nullptr},
      {1, 40, 500, 40, false, nullptr},
      {0, 100, 300, 700, false, nullptr},
      {0, 100, 1, -1, false, nullptr},
      {0, 100, 300, 100, true, nullptr},  // the last one ran out of room
      {1, 40, 500, 40, false, nullptr},   // which counted for every net
      {0, 200, 300, 200, true, nullptr},  // another plan
      {0, 200, 10, 200, true, [](ZEMRTResource& rt) { rt.NetTaken(FakeNet(0)); }},
      {0, 200, 10, 210, false, [](ZEMRTResource& rt) { rt.NetTaken(FakeNet(1)); }},
      {0, 200, 10, 200, true,
       [](ZEMRTResource& rt) {
         rt.tensor_mem_cache().Resize(500);
         rt.tensor_mem_cache().Resize(1000);
       }},
      {0, 5000, 10, -1, true, nullptr},  // more than there is
      {0, 5000, 0, 1000, true, nullptr},
  };
  int number = 0;
  for (const auto& request : requests) {
    SCOPED_TRACE("request " + std::to_string(number++));
    if (request.before) request.before(*resource.rt());
    resource->set_cur_calculate_net(FakeNet(request.net));
    resource->BeginRequest(request.planned);
    std::shared_ptr<ZEMBuff> buff;
    // Asked after BeginRequest, because that is where a request that starts over takes the memory
    // of the block's users.
    EXPECT_EQ(request.drops ? ZEM_NO_DATA : ZEM_OK, tensor->GetDataBuff(ZEM_FP32, buff));
    char* piece = static_cast<char*>(cache.Alloc(request.size));
    // The number was already counted up in the trace, so 11 means the request labelled 10, whose
    // two Resize calls put a new block in place. Its start is worked out from the piece.
    block = number == 11 ? piece - request.offset : block;  // it was replaced
    EXPECT_EQ(request.offset < 0 ? nullptr : block + request.offset, piece);
    EXPECT_EQ(ZEM_OK, resource->RecycleResource(nullptr));
    if (request.drops) {
      // The tensor has just lost its memory. It must become a user of the block again, or the next
      // request could not show whether it drops anyone.
      resource->set_use_tensor_mem_cache(true);
      // Taken outside of a request, which only a test may do.
      tensor->GenerateData(resource.rt(), ZEM_FP32, false, false);
      cache.Reset();
    }
  }
}

TEST(MemoryCache, PlannedTensorsLieInTheirBlocks) {
  const test::Resource resource(1000);
  const auto first = MakeTensor(1, 1, 1, 1);
  const auto second = MakeTensor(1, 1, 1, 1);
  // 100 floats need 400 bytes, while the plan below gives this tensor 200.
  const auto grown = MakeTensor(1, 1, 1, 100);
  std::shared_ptr<ZEMTensorMemBlockMgr4Net> plan;
  resource->GetTensorMemBlockMgr4Net(FakeNet(0), plan);
  const auto add = [&](uint64_t offset, uint64_t size, const std::shared_ptr<ZEMTensor>& owner) {
    ZEMTensorMemBlock block;
    // An owner is listed with a data type, which is why the same tensor in ZEM_FP32_NHWC gets no
    // place below.
    block.owners = {{ZEM_FP32, owner}};
    block.cpu_offset = offset;
    block.cpu_size = size;
    plan->blocks().push_back(std::make_shared<ZEMTensorMemBlock>(block));
  };
  add(0, 200, first);
  add(200, 200, second);
  add(400, 200, grown);  // too small by now
  resource->set_cur_calculate_net(FakeNet(0));

  const auto place_of = [&](const std::shared_ptr<ZEMTensor>& tensor, ZEMDataType_ type) {
    void* place = nullptr;
    const ZEMErrorCode_ code = resource->AllocTensorMemInPingPongMemBlock(tensor, type, &place);
    // The code and the pointer must agree: a refusal leaves the pointer null.
    EXPECT_EQ(code == ZEM_OK, place != nullptr);
    return static_cast<char*>(place);
  };
  resource->BeginRequest(600);
  char* block = place_of(first, ZEM_FP32);
  ASSERT_NE(nullptr, block);
  EXPECT_EQ(block + 200, place_of(second, ZEM_FP32));
  EXPECT_EQ(nullptr, place_of(second, ZEM_FP32_NHWC));
  EXPECT_EQ(nullptr, place_of(grown, ZEM_FP32));

  // The second tensor's block covers bytes 200 to 400 and would now reach into the pieces that
  // start at 300.
  resource->BeginRequest(300);  // pieces begin there
  EXPECT_EQ(nullptr, place_of(second, ZEM_FP32));
  resource->tensor_mem_cache().Resize(300);
  resource->BeginRequest(600);
  // Of the 300 bytes left, the first tensor's 0 to 200 still fit, while the second's end at 400
  // does not.
  EXPECT_NE(nullptr, place_of(first, ZEM_FP32));
  EXPECT_EQ(nullptr, place_of(second, ZEM_FP32)) << "beyond the end of the block";

  resource->RemoveTensorMap4Net(FakeNet(0));
  EXPECT_TRUE(plan->blocks().empty()) << "they would keep the tensors";
}

TEST(RunTimeResource, KeepsTensorsByNet) {
  const test::Resource resource;
  std::shared_ptr<ZEMRTResource::TensorMap> first;
  std::shared_ptr<ZEMRTResource::TensorMap> again;
  resource->GetTensorMap4Net(FakeNet(0), first);
  resource->GetTensorMap4Net(FakeNet(0), again);
  EXPECT_EQ(first, again);
  resource->GetTensorMap4Net(FakeNet(1), again);
  EXPECT_NE(first, again);
  // The old map stays alive through first, so the new one cannot happen to get the same address.
  resource->RemoveTensorMap4Net(FakeNet(0));
  resource->GetTensorMap4Net(FakeNet(0), again);
  EXPECT_NE(first, again);
}

TEST(RunTimeResource, SharesScratchMemory) {
  const test::Resource resource;
  EXPECT_EQ(nullptr, resource->GetSharedWorkSpace(0));
  void* large = resource->GetSharedWorkSpace(4096);
  // A smaller request is served from the larger space already there, so a later caller shares its
  // bytes with an earlier one.
  EXPECT_EQ(large, resource->GetSharedWorkSpace(100));
  EXPECT_EQ(1, resource->acc_threads()->acc_thread_cnt()) << "without a context";
}

TEST(RunTimeResource, AllocatorRoundsUp) {
  const test::LogLines log;
  ZEMMem memory;
  // 10 bytes rounded up to a multiple of 8 make 16, and all 16 must be there and be zero.
  char* block = static_cast<char*>(memory.Malloc(10, 8));
  EXPECT_EQ(16, std::count(block, block + 16, 0));
  EXPECT_EQ(ZEM_OK, memory.Free(block));
  EXPECT_EQ(ZEM_OK, memory.Free(nullptr));
  EXPECT_TRUE(log.Has("try to free a nullptr"));
  EXPECT_EQ(nullptr, memory.Malloc(uint64_t{1} << 60, 1));
  // Adding 63 to the largest 64-bit number wraps to 62, which would round down to 0 bytes and look
  // like a request that can be met.
  EXPECT_EQ(nullptr, memory.Malloc(~uint64_t{0}, 64)) << "rounding up must not wrap";
}

}  // namespace
}  // namespace zem
