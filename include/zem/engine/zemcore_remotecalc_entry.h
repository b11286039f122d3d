#pragma once

#include <cstdint>

#include "zem/core/zemremotecalc.h"

// What a calculation process calls in its own copy of this library.
namespace zem {

// custom_param of a remote engine's process calls.
enum RemoteRequest : int32_t {
  kRemoteClearCache = 1,
  kRemoteProcess = 2,
  kRemoteNothing = 3,
};

// The context and the engine that run a remote engine's model.
class ZEM_API ZEMRemoteCalcEntryImpl {
 public:
  ZEMRemoteCalcEntryImpl() = default;
  ZEMRemoteCalcEntryImpl(const ZEMRemoteCalcEntryImpl&) = delete;
  ZEMRemoteCalcEntryImpl& operator=(const ZEMRemoteCalcEntryImpl&) = delete;
  virtual ~ZEMRemoteCalcEntryImpl();

  ZEMErrorCode_ Init(const _ZEMRCParam* block);
  ZEMErrorCode_ DoProcess(int32_t custom_param, void** inputs, void** outputs);
  ZEMErrorCode_ UpdateRuntimeParam(const char* content);

 private:
  void* context_ = nullptr;
  void* engine_ = nullptr;
};

}  // namespace zem

extern "C" {

// For a remote engine.
ZEM_API int32_t ZEMCore_ZEMRemoteCalcEntryInit(const _ZEMRCParam* block, void** handle);
ZEM_API int32_t ZEMCore_ZEMRemoteCalcEntryDoProcess(void* handle, int32_t custom_param,
                                                    void** inputs, void** outputs);
ZEM_API int32_t ZEMCore_ZEMRemoteCalcEntryUpdateRuntimeParam(void* handle, const char* content);
ZEM_API int32_t ZEMCore_ZEMRemoteCalcEntryUninit(void* handle);
ZEM_API int32_t ZEMCore_ZEMRemoteCalcEntrySetLogCallback(zem::ZEMRCLogFunc function);

// For the check of a running mode, which runs in Init. DoProcess writes its JSON answer to the one
// output.
ZEM_API int32_t ZEMCoreRunningModeCheckEntryInit(const _ZEMRCParam* block, void** handle);
ZEM_API int32_t ZEMCoreRunningModeCheckEntryDoProcess(void* handle, int32_t custom_param,
                                                      void** inputs, void** outputs);
ZEM_API int32_t ZEMCoreRunningModeCheckEntryUpdateRuntimeParam(void* handle, const char* content);
ZEM_API int32_t ZEMCoreRunningModeCheckEntryUninit(void* handle);
ZEM_API int32_t ZEMCoreRunningModeCheckEntrySetReport(zem::ZEMRCReportFunc function);
ZEM_API int32_t ZEMCoreRunningModeCheckEntrySetLogCallback(zem::ZEMRCLogFunc function);

}  // extern "C"
