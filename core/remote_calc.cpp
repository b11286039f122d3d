#include "core/remote_calc.h"

namespace zem {

_ZEMRCParam MakeRCParam(const std::string& module, const std::string& entry_stem,
                        const std::string& request) {
  _ZEMRCParam param{};
  SetRecordText(param.module_name, module);
  SetRecordText(param.entry_set_log_callback, entry_stem + "SetLogCallback");
  SetRecordText(param.entry_init, entry_stem + "Init");
  SetRecordText(param.entry_uninit, entry_stem + "Uninit");
  SetRecordText(param.entry_do_process, entry_stem + "DoProcess");
  SetRecordText(param.entry_update_runtime_param, entry_stem + "UpdateRuntimeParam");
  SetRecordText(param.param_text, request);
  return param;
}

ZEMErrorCode_ StartRemoteCalc(_ZEMRCParam& param, LogPlace place, RemoteCalcHandle& handle) {
  void* started = nullptr;
  const ZEMErrorCode_ code = ZEMRemoteCalcStartup(&param, &started);
  handle.reset(started);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "startup remote calc handle failed, ret:%d", code);
  }
  return code;
}

ZEMErrorCode_ ShareRemoteMemory(void* handle, _ZEMRCMemInfo& info, LogPlace place,
                                uint8_t*& memory) {
  ZEMErrorCode_ code = ZEMRemoteCalcUpdateMemInfo(handle, &info);
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "update mem info failed, ret:%d", code);
    return code;
  }
  void* shared = nullptr;
  code = ZEMRemoteCalcGetSharedMem(handle, &shared);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "get shared mem failed, ret:%d", code);
  memory = static_cast<uint8_t*>(shared);
  return code;
}

}  // namespace zem
