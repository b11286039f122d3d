#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include "zem_core.h"

// The records of the remote-calculation protocol. Texts are padded with zeros.

struct _ZEMRCParam {
  char log_dir[255];      // the client fills this and dump_dir in
  char module_name[255];  // the library that the process loads and calls
  char entry_set_log_callback[50];
  char entry_init[50];
  char entry_uninit[50];
  char entry_do_process[50];
  char entry_update_runtime_param[50];
  int32_t option;  // a probe's time-out in milliseconds, else the host's remote_calc_option
  char param_text[32768];
  char remote_tag[50];
  char dump_dir[510];
  char entry_set_report[50];  // only probes have one
};

struct _ZEMRCMemInfo {
  char reserved[256];
  uint64_t input_bytes;
  uint64_t output_bytes;
  int32_t input_count;
  int32_t output_count;
  uint64_t input_offsets[8];
  uint64_t output_offsets[8];
};

struct _ZEMRCRuntimeParam {
  char content[8192];
};

enum _ZEMRCInitState : int32_t {
  ZEMRC_NOT_STARTED = 0,
  ZEMRC_STARTING = 1,
  ZEMRC_INITED = 2,
  ZEMRC_INIT_FAILED = 3,
};

static_assert(sizeof(_ZEMRCParam) == 34144 && offsetof(_ZEMRCParam, option) == 760 &&
              offsetof(_ZEMRCParam, remote_tag) == 33532 &&
              offsetof(_ZEMRCParam, entry_set_report) == 34092);
static_assert(sizeof(_ZEMRCMemInfo) == 408 && offsetof(_ZEMRCMemInfo, input_offsets) == 280);
static_assert(sizeof(_ZEMRCRuntimeParam) == 8192);

namespace zem {

// A text of these records; one as long as its field has no end mark.
template <size_t kSize>
std::string RecordText(const char (&field)[kSize]) {
  return std::string(field, std::find(field, field + kSize, '\0'));
}
template <size_t kSize>
void SetRecordText(char (&field)[kSize], const std::string& text) {
  std::fill(field + text.copy(field, kSize), field + kSize, '\0');
}

using ZEMRCLogFunc = void (*)(int level, const char* text);
using ZEMRCReportFunc = void (*)(const char* event, const char** keys, const char** values,
                                 int count);

// What the remote-calculation client library exports, looked up in this order. A missing entry is
// null, and so are all behind it.
struct RemoteDllHolder {
  int (*ZEMRCSStartUp)(_ZEMRCParam*, void** handle);
  int (*ZEMRCSStartUpAsync)(_ZEMRCParam*, void** handle);
  int (*ZEMRCSIsInited)(void* handle, _ZEMRCInitState* state);
  int (*ZEMRCUpdateMemoryInfo)(void* handle, _ZEMRCMemInfo*);
  int (*ZEMRCSDestroy)(void* handle);
  int (*ZEMRCSDoProcess)(void* handle, int custom_param);
  int (*ZEMRCSSetDoProcessTimeout)(void* handle, int milliseconds);
  int (*ZEMRCGetSharedMemPtr)(void* handle, void** memory);
  int (*ZEMRCUpdateRuntimeParam)(void* handle, _ZEMRCRuntimeParam*);
  int (*ZEMRCSetLogFunc)(ZEMRCLogFunc);
  int (*ZEMRCSetDumpFileDir)(const char* directory);
  int (*ZEMRCSetEnable)(bool enable);
  int (*ZEMRCSetReportCallback)(ZEMRCReportFunc);
  int (*ZEMRCSetProcCreateTimeout)(int milliseconds);
  int (*ZEMRCSetCustomProcessGenerator)(ZEMRemoteProcessGenerator);
  bool (*ZEMRCIsSetCustomProcessGenerator)(ZEMRemoteProcessGenerator* generator);
  void (*ZEMRCFinalDestroy)();
  int (*ZEMRCSetLogFileDir)(const char* directory);
};

// Loads the client library on the first call; never null.
const RemoteDllHolder* GetRemoteDllHolder();

// Each calls the client's entry of nearly the same name. 18 when it is missing, 10013 for the
// client's -1, 9999 + r for any other failure r.
ZEM_API ZEMErrorCode_ ZEMRemoteCalcStartup(_ZEMRCParam* param, void** handle);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcStartupAsync(_ZEMRCParam* param, void** handle);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcIsInited(void* handle, _ZEMRCInitState* state);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcUpdateMemInfo(void* handle, _ZEMRCMemInfo* info);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcDestroy(void* handle);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcDoProcess(void* handle, int32_t custom_param);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetDoProcessTimeout(void* handle, int32_t milliseconds);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcGetSharedMem(void* handle, void** base);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcUpdateRuntimeParam(void* handle, _ZEMRCRuntimeParam* param);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetLogFunc(ZEMRCLogFunc function);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetDumpFileDir(const char* directory);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetEnable(bool enable);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetReportCallback(ZEMRCReportFunc function);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetProcCreateTimeout(int32_t milliseconds);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetCustomProcessGenerator(ZEMRemoteProcessGenerator generator);
ZEM_API bool ZEMRemoteCalcIsSetCustomProcessGenerator(ZEMRemoteProcessGenerator* generator);
ZEM_API ZEMErrorCode_ ZEMRemoteCalcSetLogDir(const std::string& directory);

// Ends its process.
struct RemoteCalcDestroyer {
  void operator()(void* handle) const { ZEMRemoteCalcDestroy(handle); }
};
using RemoteCalcHandle = std::unique_ptr<void, RemoteCalcDestroyer>;

}  // namespace zem
