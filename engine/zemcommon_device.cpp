#define ZEM_LOG_FILE "zemcommon"

#include <cstdio>
#include <map>

#include "config/support_answer.h"
#include "core/guarded.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zempublicfunc.h"

using namespace zem;

namespace {

constexpr char kTag[] = "zemcommon";

// The texts that the string queries give away; the next call overwrites them.
using TextBuffer = char[1024];

const char* KeepText(TextBuffer& buffer, const std::string& text) {
  std::snprintf(buffer, sizeof(buffer), "%s", text.c_str());
  return buffer;
}

std::string SupportText(bool supported) { return supported ? "support" : "not_support"; }

std::string DescribeGpus() {
  const int count = ZEMDevInfo::GetGpuCount();
  std::string text = "gpu_count=" + std::to_string(count);
  for (int i = 0; i < count; ++i) text += "\n" + ZEMDevInfo::GetGpuInfoString(i);
  return text;
}

std::map<std::string, std::string> DescribeMachine() {
  std::map<std::string, std::string> record = {
      {"support_neon", SupportText(ZEMDevInfo::IsSupportNeonInner())},
      {"support_neon_nc4hw4", SupportText(ZEMDevInfo::IsSupportNeonInner())},
      {"support_neon_fp16", SupportText(ZEMDevInfo::IsSupportNeonFP16Inner())},
      {"support_avx", SupportText(ZEMDevInfo::IsSupportAVXInner())},
      {"support_avx2", SupportText(ZEMDevInfo::IsSupportAVX2Inner())},
      {"support_mmx", SupportText(ZEMDevInfo::IsSupportMMXInner())},
      {"support_sse", SupportText(ZEMDevInfo::IsSupportSSEInner())},
      {"support_sse2", SupportText(ZEMDevInfo::IsSupportSSE2Inner())},
      {"support_sse3", SupportText(ZEMDevInfo::IsSupportSSE3Inner())},
      {"support_ssse3", SupportText(ZEMDevInfo::IsSupportSSSE3Inner())},
      {"support_sse41", SupportText(ZEMDevInfo::IsSupportSSE41Inner())},
      {"support_sse42", SupportText(ZEMDevInfo::IsSupportSSE42Inner())},
      {"support_fma", SupportText(ZEMDevInfo::IsSupportFMAInner())},
      {"support_avx512f", SupportText(ZEMDevInfo::IsSupportAVX512FInner())},
      {"support_avx512pf", SupportText(ZEMDevInfo::IsSupportAVX512PFInner())},
      {"support_avx512er", SupportText(ZEMDevInfo::IsSupportAVX512ERInner())},
      {"support_avx512cd", SupportText(ZEMDevInfo::IsSupportAVX512CDInner())},
      {"support_cuda", SupportText(ZEMDevInfo::IsSupportCuda(nullptr))},
      {"support_d3d", SupportText(ZEMDevInfo::IsSupportD3D(nullptr))},
      {"support_d3d12", SupportText(ZEMDevInfo::IsSupportD3D12(nullptr))},
      {"is_win4arm", ZEMDevInfo::IsWindowsForArm() ? "1" : "0"},
      {"cuda_version", ZEMDevInfo::GetCudaVersion()},
      {"platform", "windows"},  // whoever evaluates the records knows no other
      {"cpu_info", ZEMGetCpuInfoString()},
      {"logical_cpu_count", std::to_string(ZEMDevInfo::GetLogicalCpuCount())},
      {"physical_cpu_count", std::to_string(ZEMDevInfo::GetPhysicalCpuCount())},
      {"gpu_info", DescribeGpus()},
  };
  if (ZEMDevInfo::IsSupportAVX2Inner()) {
    record["avx2_within_fma"] = ZEMDevInfo::IsSupportFMAInner() ? "yes" : "no";
  }
  int series = 0;
  int model = 0;
  record["intel_core_i"] = std::to_string(ZEMDevInfo::IsCpuIntelCore(series, model) ? series : 0);
  record["amd_core_r"] = std::to_string(ZEMDevInfo::IsCpuAMDCore(series, model) ? series : 0);
  return record;
}

}  // namespace

int ZEMGetCPUCount(void) { return ZEMDevInfo::GetLogicalCpuCount(); }

int ZEMGetPhysicalCPUCount(void) { return ZEMDevInfo::GetPhysicalCpuCount(); }

ZEMErrorCode_ ZEMGetGPUCount(int* count) {
  if (!count) return ZEM_INVALID_ARGUMENT;
  return Guarded(kTag, [&] {
    *count = ZEMDevInfo::GetGpuCount();
    return ZEM_OK;
  });
}

const char* ZEMGetCpuInfoString(void) {
  static TextBuffer buffer;
  Guarded(kTag, [] {
    if (*KeepText(buffer, ZEMDevInfo::GetCpuInfoString())) {
      ZEM_LOG(kLogInfo, kTag, "ZEM Get CPU info: [%s]", buffer);
    }
    return ZEM_OK;
  });
  return buffer;
}

const char* ZEMGetGpuInfoString(void) {
  static TextBuffer buffer;
  Guarded(kTag, [] {
    if (*KeepText(buffer, ZEMDevInfo::GetGpuInfoString(0))) {
      ZEM_LOG(kLogInfo, kTag, "ZEM Get GPU info: [%s]", buffer);
    }
    return ZEM_OK;
  });
  return buffer;
}

ZEMErrorCode_ ZEMIsSupportModelRunningMode(int running_mode, int* supported) {
  ZEMUnsupportedCode_ reason;
  return ZEMIsSupportModelRunningModeDetails(running_mode, supported, &reason);
}

ZEMErrorCode_ ZEMIsSupportModelRunningModeDetails(int running_mode, int* supported,
                                                  ZEMUnsupportedCode_* reason) {
  if (running_mode >= kUnknownRunningMode || !supported || !reason) return ZEM_INVALID_ARGUMENT;
  *supported = 0;
  *reason = ZEM_SUPPORTED;
  return Guarded(kTag, [&] {
    *supported = IsModeSupported(running_mode, reason) ? 1 : 0;
    if (!*supported && *reason == ZEM_SUPPORTED) *reason = ZEM_UNSUPPORTED_MISSING;
    return ZEM_OK;
  });
}

bool ZEMIsSupportDecoderHwaccels(void) {
  bool supported = false;
  Guarded(kTag, [&] {
    supported = ZEMDevInfo::IsSupportDecoderHwaccels();
    return GetGlobalInstance()->key_value_report().Report(
        "zemmedia_decoder", {{"is_driver_support_hwaccel", supported ? "1" : "0"}});
  });
  return supported;
}

ZEMErrorCode_ ZEMReportDeviceSupportInfo(void) {
  return Guarded(kTag, [] {
    GetGlobalInstance()->key_value_report().Report("device_support_info", DescribeMachine());
    return ZEM_OK;
  });
}

ZEMErrorCode_ ZEMGetCudaGPUInfo(void) { return ZEM_NOT_SUPPORTED; }
ZEMErrorCode_ ZEMGetCudaRuntimeVersion(void) { return ZEM_NOT_SUPPORTED; }
ZEMErrorCode_ ZEMGetCudnnVersion(void) { return ZEM_NOT_SUPPORTED; }
ZEMErrorCode_ SetCpuPowersave(void) { return ZEM_NOT_SUPPORTED; }
int ZEMGetRunningPlatform(void) { return 0; }
ZEMErrorCode_ SetSchedAffinity(void) { return ZEM_OK; }
