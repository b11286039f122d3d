#include <cstdlib>
#include <cstring>
#include <new>

#include "core/guarded.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext_complex.h"
#include "zem/engine/zemscheduler.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zemcommon";

// The blocks behind ZEMInitParam_::param.
struct ThreadBlock {
  int32_t thread_count;
};
struct CudaBlock {
  int32_t thread_count;
  int32_t second;
  uint64_t third;
  uint64_t fourth;
};
struct NamedBlock {
  int32_t thread_count;
  char name[1024];
};
struct D3DBlock {
  int32_t thread_count;
  int32_t gpu_index;
};

template <typename Block>
ZEMErrorCode_ MakeInitParam(InitType type, const Block& block, ZEMInitParam_** out) {
  if (!out) return ZEM_INVALID_ARGUMENT;
  auto* param = static_cast<ZEMInitParam_*>(std::malloc(sizeof(ZEMInitParam_)));
  void* copy = std::malloc(sizeof(Block));
  if (!param || !copy) {
    std::free(param);
    std::free(copy);
    Guarded(kTag, [] {
      ZEM_LOG(kLogError, kTag, "no memory for an init parameter");
      return ZEM_OK;
    });
    return ZEM_ALLOC_FAILED;
  }
  *param = {type, new (copy) Block(block)};
  *out = param;
  return ZEM_OK;
}

NamedBlock MakeNamedBlock(int32_t thread_count, const char* name) {
  NamedBlock block{thread_count, ""};
  if (name) std::strncpy(block.name, name, sizeof(block.name) - 1);
  return block;
}

}  // namespace

ZEMErrorCode_ ZEMGetInitParam4CPU(int32_t thread_count, ZEMInitParam_** out) {
  return MakeInitParam(kInitCpu, ThreadBlock{thread_count}, out);
}

ZEMErrorCode_ ZEMGetInitParam4Cuda(int32_t thread_count, int32_t second, uint64_t third,
                                   uint64_t fourth, ZEMInitParam_** out) {
  return MakeInitParam(kInitCuda, CudaBlock{thread_count, second, third, fourth}, out);
}

ZEMErrorCode_ ZEMGetInitParam4OpenCL(int32_t thread_count, const char* name, ZEMInitParam_** out) {
  return MakeInitParam(kInitOpenCL, MakeNamedBlock(thread_count, name), out);
}

ZEMErrorCode_ ZEMGetInitParam4Metal(int32_t thread_count, const char* name, ZEMInitParam_** out) {
  return MakeInitParam(kInitMetal, MakeNamedBlock(thread_count, name), out);
}

ZEMErrorCode_ ZEMGetInitParam4D3D(int32_t thread_count, int32_t gpu_index, ZEMInitParam_** out) {
  return MakeInitParam(kInitD3D, D3DBlock{thread_count, gpu_index}, out);
}

ZEMErrorCode_ ZEMGetInitParam4OpenGL(int32_t thread_count, ZEMInitParam_** out) {
  return MakeInitParam(kInitOpenGL, ThreadBlock{thread_count}, out);
}

ZEMErrorCode_ ZEMInitialize(ZEMInitParam_* param, void** ctx) {
  if (!ctx) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    const bool on_device =
        param && param->type > kInitCpu && param->type <= kInitOpenGL && param->param;
    if (!on_device || !GetEnableDefaultComplexMode()) return ZEMInitializeImpl(param, ctx);
    ZEMInitParam_* cpu_param = nullptr;
    ZEMErrorCode_ code = ZEMGetInitParam4CPU(*static_cast<int32_t*>(param->param), &cpu_param);
    if (code != ZEM_OK) return code;
    code = ZEMInitializeComplex(param, cpu_param, ctx);
    if (code != ZEM_OK) FreeInitParam(cpu_param);
    return code;
  });
}

ZEMErrorCode_ ZEMInitializeComplex(ZEMInitParam_* looper_param, ZEMInitParam_* direct_param,
                                   void** ctx) {
  if (!ctx || (!looper_param && !direct_param)) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    ZEMErrorCode_ code = CheckStartUp(kTag);
    if (code != ZEM_OK) return code;
    *ctx = nullptr;
    auto made = std::make_unique<ZEMContextComplex>();
    code = made->Init(looper_param, direct_param);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "initialize zem failed, ret code:%d", code);
      return code;
    }
    *ctx = static_cast<ZEMContextInterface*>(made.release());
    return code;
  });
}

ZEMErrorCode_ ZEMInitializeWithScheduler(ZEMInitParam_** params, uint32_t count, void** ctx) {
  if (!ctx || (!params && count > 0)) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    ZEMErrorCode_ code = CheckStartUp(kTag);
    if (code != ZEM_OK) return code;
    auto made = std::make_unique<ZEMSchedulerContext>();
    code = made->InitializeWithParams(params, static_cast<int32_t>(count));
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "init failed, ret:%d", code);
      return code;
    }
    *ctx = static_cast<ZEMContextInterface*>(made.release());
    return code;
  });
}

ZEMErrorCode_ ZEMUninitialize(void* ctx) {
  return Guarded(kTag, [&] {
    if (!ZEMHandleMonitor::IsValid(ZEM_HANDLE_CONTEXT, ctx) &&
        !ZEMHandleMonitor::IsValid(ZEM_HANDLE_COMPLEX_CONTEXT, ctx) &&
        !ZEMHandleMonitor::IsValid(ZEM_HANDLE_SCHEDULER_CONTEXT, ctx)) {
      ZEM_LOG(kLogError, kTag, "the zem_ctx:%llu is not legal",
              reinterpret_cast<unsigned long long>(ctx));
      return ZEM_ILLEGAL_HANDLE;
    }
    auto* context = static_cast<ZEMContextInterface*>(ctx);
    const ZEMErrorCode_ code = context->Uninitialize();
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "Uninitialize zem failed, ret code:%d", code);
      return code;
    }
    delete context;
    ZEM_LOG(kLogInfo, kTag, "Uninitialize zem finish");
    return ZEM_OK;
  });
}
