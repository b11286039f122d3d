// Decides whether the machine's GPUs can serve D3D, D3D12 and hardware decoding. The public D3D
// question takes a configured code if there is one and otherwise goes through Detect, which asks
// either a separate probing process or the Inner check in this process. That check walks the
// adapters, drops blocked ones and, on request, tries a device and a compute shader on the rest.
// D3D12 also goes through Detect, while decoding has its own remote check and driver list.
#define ZEM_LOG_FILE "zemdevinfo"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <mutex>
#include <optional>

#include "config/driver_block_lists.h"
#include "config/support_answer.h"
#include "core/device_module.h"
#include "core/guarded.h"
#include "platform/compute_device.h"
#include "platform/platform.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDevInfo";

// The loader is a parameter because the decoder check needs a different module from the other
// callers.
bool LoadModule(bool (*load)() = LoadD3D11Module) {
  if (load()) return true;
  ZEM_LOG(kLogError, kTag, "load d3d11 module fail");
  return false;
}

// Made, but never run.
constexpr Program kProbeProgram = {.run = [](ProgramPass&) {}};

bool RunsComputeShaders(const platform::Adapter& adapter) {
  // The chain below stops at the first failed step, and only its last step can fill shader, so the
  // method returns true just when a device, its features, its level and the shader all passed.
  Ref<ID3D11Device> device;
  Ref<ID3D11ComputeShader> shader;
  if (D3D11CreateDevice(&adapter, {0xB000, 0xA100, 0xA000, 0x9300, 0x9200, 0x9100}, device,
                        nullptr) != S_OK) {
    ZEM_LOG(kLogError, kTag, "D3D11CreateDevice failed");
  } else if (!device->CheckFeatureSupport()) {
    ZEM_LOG(kLogError, kTag, "DirectCompute is not supported by this device\n");
  } else if (device->GetFeatureLevel() < D3D_FEATURE_LEVEL_11_0) {
    ZEM_LOG(kLogError, kTag, "feature_level is too lower:%d", device->GetFeatureLevel());
  } else if (!CreateComputeShader(device, &kProbeProgram, sizeof(kProbeProgram), shader)) {
    ZEM_LOG(kLogError, kTag, "load kernel binary fail, d3d is not supported.");
    ZEM_LOG(kLogError, kTag, "isKernelBinaryLoadSuccess fail.");
  }
  return shader;
}

// A list from the host replaces the built-in ones.
bool IsBlocked(int index, const platform::Adapter& adapter) {
  const ZEMCoreConfig& config = GetGlobalInstance()->core_config();
  if (config.is_block_list_set()) {
    // An adapter that the host's list doesn't name passes without a look at its driver.
    if (!config.IsGpuBlocked(index)) return false;
    ZEM_LOG(kLogError, kTag, "the gpu is block by lua, idx:%d", index);
    return true;
  }
  const std::string version = DriverVersionText(adapter.driver_version);
  ZEM_LOG(kLogError, kTag, "adapter VendorId:%d, name:%s, driver version:%s",
          static_cast<int>(adapter.vendor_id), adapter.description.c_str(), version.c_str());
  // This test needs no system version, so it comes before the parsing that can end the method
  // early.
  if (IsDriverTooOld(adapter)) {
    ZEM_LOG(kLogError, kTag, "driver in balcklist:%d,%s", static_cast<int>(adapter.vendor_id),
            version.c_str());
    return true;
  }
  int major = 0;
  int minor = 0;
  // Only the first two numbers count: 10.0.19045 gives 10 and 0. If they can't be read, the last
  // list is skipped and the adapter is not blocked.
  if (std::sscanf(platform::SystemVersion().c_str(), "%d.%d", &major, &minor) != 2) return false;
  if (!IsDriverBlocked(adapter, major, minor)) return false;
  ZEM_LOG(kLogError, kTag, "driver in balcklist:%d,%s,%s;sys:%d.%d",
          static_cast<int>(adapter.vendor_id), version.c_str(), adapter.description.c_str(), major,
          minor);
  return true;
}

void ReportCost(const std::map<std::string, std::string>& pairs) {
  GetGlobalInstance()->key_value_report().Report("check_d3d_device_cost", pairs);
}

// How long a probing process may take, in milliseconds; none when the key isn't set. What is no
// positive number stands for the usual time.
std::optional<int> ConfiguredTimeout(const char* key, int usual) {
  std::string text;
  // An absent key is told apart from a bad value, so that callers log a configured timeout only
  // when the key is set.
  if (GetGlobalInstance()->core_config().GetKVConfig(key, &text) != ZEM_OK) return std::nullopt;
  const long long value = std::strtoll(text.c_str(), nullptr, 10);
  // With a usual time of 5000, the texts abc (read as 0), -5 and 5000000000 give 5000, while
  // 3000000000 passes this test and is cut to 2147483647 below, the largest int.
  if (value <= 0 || value > std::numeric_limits<uint32_t>::max()) return usual;
  return static_cast<int>(std::min<long long>(value, std::numeric_limits<int>::max()));
}

int ProbeTimeout() {
  constexpr int kUsual = 5000;
  const std::optional<int> timeout = ConfiguredTimeout("d3d_load_timeout", kUsual);
  if (timeout) ZEM_LOG(kLogInfo, kTag, "use timeout:%d from config file", *timeout);
  return timeout.value_or(kUsual);
}

// Of the remote-calculation client's own codes 2, 8 and -1.
ZEMUnsupportedCode_ CodeOfFailedProbe(int result) {
  switch (result) {
    case 10001:
      return ZEM_UNSUPPORTED_PROBE_NOT_STARTED;
    case 10007:
      return ZEM_UNSUPPORTED_PROBE_TIMED_OUT;
    case 10013:
      return ZEM_UNSUPPORTED_PROBE_NO_RESULT;
    default:
      return ZEM_UNSUPPORTED_UNDECIDED;
  }
}

// One question for Detect: the mode to ask the probing process for, the texts for the log and the
// cost report, and the check to run in this process instead.
struct DetectProc {
  ZEMRunningMode_ request;
  const char* name;
  const char* cost_key;
  bool (*check_here)(ZEMUnsupportedCode_* code);
};

// A driver that crashes takes down only the probing process, when the host allows one.
bool Detect(const DetectProc& detect, ZEMUnsupportedCode_* code) {
  if (!IsZEMExExist("enable_zem_ex_d3d_check")) {
    ZEM_LOG(kLogInfo, kTag, "use inner function to detect %s", detect.name);
    return detect.check_here(code);
  }
  const uint64_t start = GetTickCount();
  ZEM_LOG(kLogInfo, kTag, "use ZemExternal.exe to detect %s", detect.name);
  // Used only when Check returns ZEM_OK; otherwise the code is derived from result.
  ZEMUnsupportedCode_ found = ZEM_UNSUPPORTED_UNDECIDED;
  const ZEMErrorCode_ result =
      ZEMRunningModeRemoteCheck::Check(detect.request, ProbeTimeout(), &found);
  // Sent before the result is looked at, so the cost of failed probes is reported as well.
  ReportCost({{detect.cost_key, std::to_string(GetTickCount() - start)}});
  if (result == ZEM_OK) return AnswerCode(found, code);
  ZEM_LOG(kLogError, kTag, "run the zemcore_ex failed, ret:%d", result);
  return AnswerCode(CodeOfFailedProbe(result), code);
}

bool ProbeDecoderElsewhere() {
  constexpr int kUsual = 1000;
  const std::optional<int> timeout = ConfiguredTimeout("hwcheck_timeout", kUsual);
  if (timeout) ZEM_LOG(kLogInfo, kTag, "use wait_time from config file:%d", *timeout);
  bool supported = false;
  // supported starts false, so a check that sets nothing answers no.
  ZEMHWDecodeRemoteCheck(timeout.value_or(kUsual)).Check(supported);
  return supported;
}

bool IsDecoderTrusted(const platform::Adapter& adapter) {
  const int vendor = static_cast<int>(adapter.vendor_id);
  const std::string version = DriverVersionText(adapter.driver_version);
  ZEM_LOG(kLogError, kTag, "hwaccels adapter VendorId:%d, name:%s, driver version:%s", vendor,
          adapter.description.c_str(), version.c_str());
  if (!IsDecoderBlocked(adapter)) return true;
  ZEM_LOG(kLogError, kTag, "driver in hwaccels balcklist:%d,%s", vendor, version.c_str());
  return false;
}

}  // namespace

std::atomic<bool> ZEMDevInfo::_check_d3d12{true};
std::atomic<bool> ZEMDevInfo::_support_d3d12{false};

int ZEMDevInfo::GetGpuCount() {
  // Adapters that don't answer are counted too, so the count matches the index range of
  // GetGpuInfoString.
  return LoadModule() ? static_cast<int>(platform::EnumerateAdapters().size()) : 0;
}

std::string ZEMDevInfo::GetGpuInfoString(int index) {
  if (!LoadModule()) return "";
  const std::vector<platform::Adapter> adapters = platform::EnumerateAdapters();
  if (index < 0 || index >= static_cast<int>(adapters.size())) return "";
  const platform::Adapter& adapter = adapters[index];
  if (!adapter.answers) {
    ZEM_LOG(kLogError, kTag, "the index:%d adapter is null", index);
    return "";
  }
  std::string version = DriverVersionText(adapter.driver_version);
  std::replace(version.begin(), version.end(), '.', '\n');
  return std::to_string(adapter.vendor_id) + "\n" + adapter.description + "\n" + version + "\n";
}

// index is the adapter's place in the enumeration, by which the host's block list names it. An
// answer goes to code only for a blocked adapter and for success; a null adapter, a module that
// doesn't load or a failed device just returns false.
bool ZEMDevInfo::IsDeviceSupportComputeShaders(int index, bool create_device,
                                               const platform::Adapter* adapter,
                                               ZEMUnsupportedCode_* code) {
  if (!adapter) {
    ZEM_LOG(kLogError, kTag, "adapter is null");
    return false;
  }
  if (!LoadModule()) return false;
  if (IsBlocked(index, *adapter)) return AnswerCode(ZEM_UNSUPPORTED_BLOCKED, code);
  // Without create_device, a true answer means only that no list blocks the adapter.
  if (!create_device) {
    ZEM_LOG(kLogInfo, kTag, "check d3d only, return ");
  } else if (!RunsComputeShaders(*adapter)) {
    return false;
  }
  return AnswerCode(ZEM_SUPPORTED, code);
}

bool ZEMDevInfo::IsSupportD3DInner(ZEMUnsupportedCode_* code, bool create_device) {
  if (!LoadModule()) return false;
  const uint64_t start = GetTickCount();
  uint64_t first = start;
  int available = 0;
  const std::vector<platform::Adapter> adapters = platform::EnumerateAdapters();
  for (int i = 0; i < static_cast<int>(adapters.size()); ++i) {
    // Skipped adapters still use up their index, so i keeps matching the host's block list.
    if (!adapters[i].answers) continue;
    // Adapters are asked with a null code because one refusal doesn't settle the whole question;
    // the answer is given after the loop. The loop goes on after a success, since the report needs
    // the full count.
    if (!IsDeviceSupportComputeShaders(i, create_device, &adapters[i], nullptr)) {
      ZEM_LOG(kLogInfo, kTag, "the adaptor:%d does not suport the shaders", i);
    } else if (available++ == 0) {
      // Without a usable adapter first keeps the value of start, and the report says 0.
      first = GetTickCount();
    }
  }
  ReportCost({{"first_device_time", std::to_string(first - start)},
              {"total_time", std::to_string(GetTickCount() - start)},
              {"available_count", std::to_string(available)}});
  return AnswerCode(available > 0 ? ZEM_SUPPORTED : ZEM_UNSUPPORTED_BLOCKED, code);
}

bool ZEMDevInfo::IsSupportD3DInnerWithDetectProc(ZEMUnsupportedCode_* code) {
  // The lists alone decide here: making a device is what might crash.
  const auto check = [](ZEMUnsupportedCode_* out) { return IsSupportD3DInner(out, false); };
  return Detect({ZEMRUNNINGMODE_D3D_FP32, "d3d", "detect_proc_total_time", check}, code);
}

bool ZEMDevInfo::IsSupportD3D(ZEMUnsupportedCode_* code) {
  const std::optional<ZEMUnsupportedCode_> configured = ConfiguredCode(ZEMRUNNINGMODE_D3D_FP16);
  return configured ? AnswerCode(*configured, code) : IsSupportD3DInnerWithDetectProc(code);
}

bool ZEMDevInfo::IsSupportD3D12Inner(ZEMUnsupportedCode_* code) {
  static std::once_flag once;
  // The device is tried once per process and the outcome is kept, failure included; concurrent
  // first callers wait for it.
  std::call_once(once, [] {
    _support_d3d12 = TryCreateD3D12Device();
    _check_d3d12 = false;
    ZEM_LOG(kLogInfo, kTag, "load D3D12 module %s.", _support_d3d12 ? "success" : "fail");
  });
  return AnswerFound(_support_d3d12, code);
}

bool ZEMDevInfo::IsSupportD3D12InnerWithDetectProc(ZEMUnsupportedCode_* code) {
  return Detect({kProbeD3D12, "d3d12.", "detect_d3d12_total_time", IsSupportD3D12Inner}, code);
}

bool ZEMDevInfo::IsSupportD3D12(ZEMUnsupportedCode_* code) {
  return IsSupportD3D12InnerWithDetectProc(code);
}

bool ZEMDevInfo::IsSupportDecoderHwaccels() {
  const ZEMCoreConfig& config = GetGlobalInstance()->core_config();
  // The switch counts only when a configuration has been loaded; without one, decoding isn't
  // refused here.
  if (config.is_config_loaded() && !config.is_decoder_hwaccels_enabled()) {
    ZEM_LOG(kLogInfo, kTag, "the decoder is closed by config file");
    return false;
  }
  // The other process's answer is final: the system and driver tests below apply only to a check
  // made in this process.
  if (IsZEMExExist("enable_zem_ex_ffmpeg_hw_check")) return ProbeDecoderElsewhere();
  if (GetSystemVersion().find("6.1.7601") != std::string::npos) {
    ZEM_LOG(kLogError, kTag, "block DecoderHwaccels in win7-sp1");
    return false;
  }
  if (!LoadModule(platform::LoadDeviceModule)) return false;  // the software device decodes nothing
  const std::vector<platform::Adapter> adapters = platform::EnumerateAdapters();
  // One blocked driver refuses decoding for the whole machine; an empty adapter list passes.
  return std::ranges::all_of(adapters, IsDecoderTrusted);
}

}  // namespace zem

bool ZEMIsSupportD3DInner(ZEMUnsupportedCode_* code, bool create_device) {
  bool supported = false;
  // The lambda returns an error code, so the answer leaves through supported, which stays false if
  // the assignment isn't reached.
  zem::Guarded(zem::kTag, [&] {
    supported = zem::ZEMDevInfo::IsSupportD3DInner(code, create_device);
    return ZEM_OK;
  });
  return supported;
}
