#define ZEM_LOG_FILE "zemcommon"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "core/guarded.h"
#include "platform/platform.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemremotecalc.h"
#include "zem/core/zemutils.h"
#include "zem/engine/zemcontext.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zemcommon";

std::atomic<bool> g_complex_mode_debug{false};

std::string Text(const char* text) { return text ? text : ""; }

// Events of a remote-calculation process take the host's own road.
void KeyValueReportBridge(const char* event, const char** keys, const char** values, int count) {
  Guarded(kTag, [&] {
    return GetGlobalInstance()->key_value_report().DoReport(event, count, keys, values);
  });
}

}  // namespace

bool zem::IsComplexModeDebugged() { return g_complex_mode_debug; }

void ZEMSetDbg4ComplexMode(bool on) { g_complex_mode_debug = on; }

// ---- configuration

ZEMErrorCode_ ZEMSetCoreConfigFile(const char* path) {
  if (!path) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] { return GetGlobalInstance()->core_config().SetConfigFile(path); });
}

ZEMErrorCode_ ZEMSetKVConfig(const char* key, const char* value) {
  if (!key || !value) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] { return GetGlobalInstance()->core_config().SetKVConfig(key, value); });
}

ZEMErrorCode_ ZEMGetKVConfig(const char* key, char* buf, int len) {
  if (!key || !buf) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    std::string value;
    GetGlobalInstance()->core_config().GetKVConfig(key, &value);
    const int need = static_cast<int>(value.size()) + 1;
    if (len < need) {
      ZEM_LOG(kLogError, kTag, "the buff len:%d is too short, need:%d", len, need);
      return ZEM_FAILED;
    }
    std::memcpy(buf, value.c_str(), need);
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMSetPluginDir(const char* plugin_dir, const char* plugin_type) {
  if (!plugin_dir || !plugin_type) {
    ZEM_LOG(kLogError, kTag, "ZEMSetPluginDir() failed: maybe input is null");
    return ZEM_INVALID_ARGUMENT;
  }
  return Guarded(kTag, [&] {
    const std::string type = plugin_type;
    if (type != "openvino" && type != "qnn") {
      ZEM_LOG(kLogError, kTag, "ZEMSetPluginDir() plugin_type not found");
      return ZEM_INVALID_ARGUMENT;
    }
    GetGlobalInstance()->plugin_dirs()[type] = plugin_dir;
    ZEM_LOG(kLogInfo, "ZEM_GLOBAL", "SetPluginDir(plugin_type: %s, plugin_dir: %s)", plugin_type,
            plugin_dir);
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMGetPluginDir(char* buf, uint32_t len, const char* plugin_type) {
  if (!buf || !plugin_type) return ZEM_INVALID_ARGUMENT;
  if (len == 0) return ZEM_OK;
  return Guarded(kTag, [&] {
    const std::map<std::string, std::string>& dirs = GetGlobalInstance()->plugin_dirs();
    const auto found = dirs.find(plugin_type);
    const std::string dir =
        found != dirs.end() ? found->second : std::string(".") + platform::kPathSeparator;
    buf[dir.copy(buf, len - 1)] = '\0';
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMSetGpuBlockList(const char** gpu_list, int count) {
  if (!gpu_list && count > 0) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    std::vector<std::string> indices;
    for (int i = 0; i < count; ++i) indices.push_back(Text(gpu_list[i]));
    return GetGlobalInstance()->core_config().SetGpuBlockList(indices);
  });
}

ZEMErrorCode_ ZEMSetUserIndentifier(const char* id) {
  if (!id) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    GetGlobalInstance()->user_identifier() = id;
    return ZEM_OK;
  });
}

void ZEMSetDumpPath(const char* path) {
  if (!path) return;
  Guarded(kTag, [&] {
    zem::ZEMSetDumpPath(std::string(path));
    return ZEM_OK;
  });
}

// ---- reports

ZEMErrorCode_ ZEMSetKeyValueReport(ZEMKeyValueReportFunc callback) {
  return Guarded(kTag, [&] {
    GetGlobalInstance()->key_value_report().SetReportFunc(callback);
    ZEMRemoteCalcSetReportCallback(KeyValueReportBridge);
    return ZEM_OK;
  });
}

void ZEMDoKeyValueReport(const char* event, ZEMKeyValuePair_** pairs, int count) {
  if (!event || !pairs || count < 1) {
    ZEM_LOG(kLogError, kTag, "ZEMDoKeyValueReport fail, event_num: %d, kv: %s \n", count,
            pairs ? "given" : "null");
    return;
  }
  Guarded(kTag, [&] {
    std::map<std::string, std::string> report;
    for (int i = 0; i < count; ++i) {
      const ZEMKeyValuePair_* pair = pairs[i];
      if (pair && pair->key && pair->value) report[pair->key] = pair->value;
    }
    return GetGlobalInstance()->key_value_report().Report(event, report);
  });
}

ZEMErrorCode_ ZEMSetReportSvr(void* ctx, const char* url, const char* dc_table, const char* key,
                              const char* appid, const char* uin) {
  if (!ctx) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    return static_cast<ZEMContextInterface*>(ctx)->SetReportSvrInfo(
        Text(url), Text(dc_table), Text(key), Text(appid), Text(uin));
  });
}

ZEMErrorCode_ ZEMSetCustomReport(void* ctx, ZEMCustomReportFunc function) {
  if (!ctx) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag,
                 [&] { return static_cast<ZEMContextInterface*>(ctx)->SetCustomReport(function); });
}

// ---- remote calculation

ZEMErrorCode_ ZEMSetRemoteCalcEnable(bool enable) {
  return Guarded(kTag, [&] { return ZEMRemoteCalcSetEnable(enable); });
}

ZEMErrorCode_ ZEMSetRemoteProcessGenerator(ZEMRemoteProcessGenerator generator) {
  return Guarded(kTag, [&] { return ZEMRemoteCalcSetCustomProcessGenerator(generator); });
}

ZEMErrorCode_ ZEMSetRemoteCalcLogDir(const char* dir) {
  if (!dir) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    ZEMRemoteCalcSetLogDir(dir);
    return ZEM_OK;
  });
}

void ZEMSetRemoteCalcDumpFileDir(const char* dir) {
  if (!dir) return;
  Guarded(kTag, [&] {
    SetRemoteCalcDumpFileDirIfEnabled(dir);
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMRemoteCalcFinalDestroy(void) {
  return Guarded(kTag, [] {
    RemoteCalcFinalDestroy();
    return ZEM_OK;
  });
}
