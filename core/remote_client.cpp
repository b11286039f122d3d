#define ZEM_LOG_FILE "zempublicfunc"

#include <cstring>
#include <string>

#include "platform/platform.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemremotecalc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPublicFunc";

// In the order of RemoteDllHolder's fields.
constexpr const char* kEntryNames[] = {
    "ZEMRCSStartUp",
    "ZEMRCSStartUpAsync",
    "ZEMRCSIsInited",
    "ZEMRCUpdateMemoryInfo",
    "ZEMRCSDestroy",
    "ZEMRCSDoProcess",
    "ZEMRCSSetDoProcessTimeout",
    "ZEMRCGetSharedMemPtr",
    "ZEMRCUpdateRuntimeParam",
    "ZEMRCSetLogFunc",
    "ZEMRCSetDumpFileDir",
    "ZEMRCSetEnable",
    "ZEMRCSetReportCallback",
    "ZEMRCSetProcCreateTimeout",
    "ZEMRCSetCustomProcessGenerator",
    "ZEMRCIsSetCustomProcessGenerator",
    "ZEMRCFinalDestroy",
    "ZEMRCSetLogFileDir",
};
static_assert(sizeof(RemoteDllHolder) == std::size(kEntryNames) * sizeof(void*));

ZEMErrorCode_ LoadEntries(RemoteDllHolder& holder) {
  void* client = platform::OpenLibrary("offload_bridge.dll");
  if (!client) {
    ZEM_LOG(kLogError, kTag, "load the offload_bridge failed");
    return ZEM_FAILED;
  }
  auto* entry = reinterpret_cast<char*>(&holder);
  for (const char* name : kEntryNames) {
    void* const found = platform::FindSymbol(client, name);
    if (!found) {
      ZEM_LOG(kLogError, kTag, "get proc %s failed", name);
      return ZEM_FAILED;
    }
    std::memcpy(entry, &found, sizeof(found));
    entry += sizeof(found);
  }
  return ZEM_OK;
}

const RemoteDllHolder* MakeHolder() {
  auto* holder = new RemoteDllHolder{};
  const ZEMErrorCode_ code = LoadEntries(*holder);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init the remote dll holder failed, ret:%d", code);
  }
  return holder;
}

// Calls an entry and turns the client's answer into a code of ours.
template <typename... Parameters, typename... Arguments>
ZEMErrorCode_ Call(int (*RemoteDllHolder::*entry)(Parameters...), Arguments... arguments) {
  const RemoteDllHolder* holder = GetRemoteDllHolder();
  const auto& function = holder->*entry;
  if (!function) {
    const size_t offset =
        reinterpret_cast<const char*>(&function) - reinterpret_cast<const char*>(holder);
    ZEM_LOG(kLogError, kTag, "the %s is nullptr", kEntryNames[offset / sizeof(void*)]);
    return ZEM_FAILED;
  }
  const int answer = function(arguments...);
  if (answer == 0) return ZEM_OK;
  return static_cast<ZEMErrorCode_>(answer == -1 ? 10013 : answer + 9999);
}

}  // namespace

// Never freed: an engine that a host's static destructor releases still asks it.
const RemoteDllHolder* GetRemoteDllHolder() {
  static const RemoteDllHolder* const holder = MakeHolder();
  return holder;
}

ZEMErrorCode_ ZEMRemoteCalcStartup(_ZEMRCParam* param, void** handle) {
  return Call(&RemoteDllHolder::ZEMRCSStartUp, param, handle);
}

ZEMErrorCode_ ZEMRemoteCalcStartupAsync(_ZEMRCParam* param, void** handle) {
  return Call(&RemoteDllHolder::ZEMRCSStartUpAsync, param, handle);
}

ZEMErrorCode_ ZEMRemoteCalcIsInited(void* handle, _ZEMRCInitState* state) {
  return Call(&RemoteDllHolder::ZEMRCSIsInited, handle, state);
}

ZEMErrorCode_ ZEMRemoteCalcUpdateMemInfo(void* handle, _ZEMRCMemInfo* info) {
  return Call(&RemoteDllHolder::ZEMRCUpdateMemoryInfo, handle, info);
}

ZEMErrorCode_ ZEMRemoteCalcDestroy(void* handle) {
  return Call(&RemoteDllHolder::ZEMRCSDestroy, handle);
}

ZEMErrorCode_ ZEMRemoteCalcDoProcess(void* handle, int32_t custom_param) {
  return Call(&RemoteDllHolder::ZEMRCSDoProcess, handle, custom_param);
}

ZEMErrorCode_ ZEMRemoteCalcSetDoProcessTimeout(void* handle, int32_t milliseconds) {
  return Call(&RemoteDllHolder::ZEMRCSSetDoProcessTimeout, handle, milliseconds);
}

ZEMErrorCode_ ZEMRemoteCalcGetSharedMem(void* handle, void** base) {
  return Call(&RemoteDllHolder::ZEMRCGetSharedMemPtr, handle, base);
}

ZEMErrorCode_ ZEMRemoteCalcUpdateRuntimeParam(void* handle, _ZEMRCRuntimeParam* param) {
  return Call(&RemoteDllHolder::ZEMRCUpdateRuntimeParam, handle, param);
}

ZEMErrorCode_ ZEMRemoteCalcSetLogFunc(ZEMRCLogFunc function) {
  return Call(&RemoteDllHolder::ZEMRCSetLogFunc, function);
}

ZEMErrorCode_ ZEMRemoteCalcSetDumpFileDir(const char* directory) {
  return Call(&RemoteDllHolder::ZEMRCSetDumpFileDir, directory);
}

ZEMErrorCode_ ZEMRemoteCalcSetEnable(bool enable) {
  return Call(&RemoteDllHolder::ZEMRCSetEnable, enable);
}

ZEMErrorCode_ ZEMRemoteCalcSetReportCallback(ZEMRCReportFunc function) {
  return Call(&RemoteDllHolder::ZEMRCSetReportCallback, function);
}

ZEMErrorCode_ ZEMRemoteCalcSetProcCreateTimeout(int32_t milliseconds) {
  return Call(&RemoteDllHolder::ZEMRCSetProcCreateTimeout, milliseconds);
}

ZEMErrorCode_ ZEMRemoteCalcSetCustomProcessGenerator(ZEMRemoteProcessGenerator generator) {
  return Call(&RemoteDllHolder::ZEMRCSetCustomProcessGenerator, generator);
}

ZEMErrorCode_ ZEMRemoteCalcSetLogDir(const std::string& directory) {
  return Call(&RemoteDllHolder::ZEMRCSetLogFileDir, directory.c_str());
}

bool ZEMRemoteCalcIsSetCustomProcessGenerator(ZEMRemoteProcessGenerator* generator) {
  const auto function = GetRemoteDllHolder()->ZEMRCIsSetCustomProcessGenerator;
  if (!function) {
    ZEM_LOG(kLogError, kTag, "the function is nullptr");
    return false;
  }
  return function(generator);
}

void RemoteCalcFinalDestroy() {
  const auto function = GetRemoteDllHolder()->ZEMRCFinalDestroy;
  if (!function) {
    ZEM_LOG(kLogError, kTag, "the function is nullptr");
    return;
  }
  function();
}

bool IsZEMExExist(const std::string& switch_name) {
  std::string value;
  if (GetGlobalInstance()->core_config().GetKVConfig(switch_name, &value) != ZEM_OK) {
    ZEM_LOG(kLogInfo, kTag, "no cfg, disable ZemExternal.exe");
    return false;
  }
  if (value == "0") {
    ZEM_LOG(kLogInfo, kTag, "disable ZemExternal.exe by config file");
    return false;
  }
  if (value != "1") {
    ZEM_LOG(kLogError, kTag, "unknown config");
    return false;
  }
  ZEM_LOG(kLogInfo, kTag, "enable ZemExternal.exe by config file");
  ZEMRemoteProcessGenerator generator = nullptr;
  if (ZEMRemoteCalcIsSetCustomProcessGenerator(&generator)) {
    ZEM_LOG(kLogInfo, kTag, "the custom generator is set");
    return true;
  }
  const bool exists = IsFileReadable(platform::OwnDirectory() + platform::kPathSeparator +
                                     platform::NativeFileName("ZemExternal.exe"));
  ZEM_LOG(kLogInfo, kTag, "the ZemExternal.exe is exist:%d", exists);
  return exists;
}

}  // namespace zem
