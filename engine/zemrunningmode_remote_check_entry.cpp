/*
 * Entry points that check whether one running mode can be used on this machine and answer in JSON.
 * The whole check runs in Init, which parses the request, applies its settings and keeps the
 * resulting code on the heap as the handle. DoProcess only writes that code out, and can be
 * repeated until Uninit deletes it. The report callback is shared by the process and belongs to no
 * handle.
 */
#include <atomic>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include <json/json.h>

#include "core/device_module.h"
#include "core/guarded.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcore_remotecalc_entry.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zem.ZEMRunningModeRemoteHWCheckEntry";

std::atomic<ZEMRCReportFunc> g_report{nullptr};

// The pointer is loaded once into a local, so a change to null on another thread can't fall
// between the test and the call. The count moves from second to last place.
void ForwardReport(const char* event, int count, const char** keys, const char** values) {
  if (const ZEMRCReportFunc report = g_report) report(event, keys, values, count);
}

void Check(ZEMRunningMode_ request, ZEMUnsupportedCode_& code) {
  if (IsD3DRunningMode(request)) {
    ZEMDevInfo::IsSupportD3DInner(&code, true);
  } else if (request == kProbeD3D12) {
    ZEMDevInfo::IsSupportD3D12Inner(&code);
  } else {
    int ignored = 0;
    ZEMIsSupportModelRunningModeDetails(request, &ignored, &code);
  }
}

}  // namespace

int32_t ZEMCoreRunningModeCheckEntryInit(const _ZEMRCParam* block, void** handle) {
  if (!block || !handle) return ZEM_INVALID_ARGUMENT;
  const ZEMErrorCode_ code = Guarded(kTag, [&] {
    auto result = std::make_unique<ZEMUnsupportedCode_>(ZEM_UNSUPPORTED_UNDECIDED);
    ZEMSetKVConfig("enable_zem_ex_d3d_check", "0");  // this is the process that it asks for
    Json::Value request;
    if (!Json::Reader().parse(RecordText(block->param_text), request) || !request.isObject()) {
      ZEM_LOG(kLogError, kTag, "parse data failed");
      return ZEM_FAILED;
    }
    ReceiveSoftwareDeviceKey(request);
    // Without an array here the present block list stays as it is; an empty array replaces it with
    // an empty list.
    const Json::Value& blocked = request["gpu_block_list"];
    if (blocked.isArray()) {
      std::vector<std::string> indices;
      for (const Json::Value& index : blocked) indices.push_back(index.asString());
      GetGlobalInstance()->core_config().SetGpuBlockList(indices);
    }
    Check(static_cast<ZEMRunningMode_>(request["running_mode"].asInt()), *result);
    *handle = result.release();
    return ZEM_OK;
  });
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "init failed, ret:%d", code);
  return code;
}

int32_t ZEMCoreRunningModeCheckEntryDoProcess(void* handle, int32_t, void**, void** outputs) {
  if (!handle || !outputs || !outputs[0]) return ZEM_NOT_INITED;
  return Guarded(kTag, [&] {
    Json::Value answer;
    answer["result"] = *static_cast<ZEMUnsupportedCode_*>(handle);
    const std::string text = Json::StyledWriter().write(answer);
    // The copy includes the closing zero, so outputs[0] needs room for the text's length plus one.
    std::memcpy(outputs[0], text.c_str(), text.size() + 1);
    return ZEM_OK;
  });
}

int32_t ZEMCoreRunningModeCheckEntryUpdateRuntimeParam(void*, const char*) { return ZEM_OK; }

int32_t ZEMCoreRunningModeCheckEntryUninit(void* handle) {
  delete static_cast<ZEMUnsupportedCode_*>(handle);
  return ZEM_OK;
}

int32_t ZEMCoreRunningModeCheckEntrySetReport(ZEMRCReportFunc function) {
  // Stored before ForwardReport is registered, so that the first event already finds its receiver.
  g_report = function;
  return ZEMSetKeyValueReport(ForwardReport);
}

int32_t ZEMCoreRunningModeCheckEntrySetLogCallback(ZEMRCLogFunc function) {
  return ZEMCore_ZEMRemoteCalcEntrySetLogCallback(function);
}
