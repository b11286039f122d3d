// Answers whether CUDA, OpenVINO on an Intel NPU and several other runtimes can be used. CUDA is
// looked for by file name along PATH, and the outcome is kept, so that the support and version
// questions share one search. OpenVINO needs both a suitable processor and its library, unless a
// configured code decides first. The questions at the end have fixed probes or answers.
#define ZEM_LOG_FILE "zemdevinfo"

#include <algorithm>
#include <cstdlib>
#include <mutex>

#include "config/openvino_files.h"
#include "config/support_answer.h"
#include "platform/platform.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDevInfo";

// Guards the CUDA results and the search itself; callers of FindCudaOnce must hold it.
std::mutex g_cuda_mutex;
// Kept apart from the version, since a runtime whose file name has no version still counts as
// found.
bool g_cuda_found = false;

std::string VersionInCudaName(const std::string& file) {
  constexpr std::string_view kBefore = "cudart64_";
  const size_t start = file.find(kBefore);
  const size_t end = file.find(".dll");
  // For cudart64_110.dll, start is 0, end is 12 and the prefix is 9 long, so 3 characters from
  // position 9 give 110. cudart64.dll lacks the underscore, so start is npos and the result is
  // empty. The second test keeps the length from wrapping below zero.
  if (start == std::string::npos || end < start + kBefore.size()) return "";
  return file.substr(start + kBefore.size(), end - start - kBefore.size());
}

// The version of the first CUDA runtime on the search path, empty when its name has none.
std::optional<std::string> FindCuda(const std::string& path) {
  for (const std::string& directory : SplitToVector(path, platform::kPathListSeparator)) {
    std::string file;
    // The first directory with a match ends the search, even if its file name yields no version.
    if (!FindFileInDir(directory, "cudart64*.dll", file)) continue;
    ZEM_LOG(kLogInfo, kTag, "Found CUDA runtime library at: %s, filename:%s", directory.c_str(),
            file.c_str());
    const std::string version = VersionInCudaName(file);
    if (!version.empty()) ZEM_LOG(kLogInfo, kTag, "CUDA version: %s", version.c_str());
    return version;
  }
  ZEM_LOG(kLogInfo, kTag, "Not support cuda.");
  return std::nullopt;
}

// Without a search path nothing was searched, and the next call tries again.
void FindCudaOnce() {
  if (ZEMDevInfo::_has_get_cuda_version) return;
  const char* path = std::getenv("PATH");
  if (!path) {
    ZEM_LOG(kLogInfo, kTag, "PATH environment variable not found.");
    return;
  }
  const std::optional<std::string> version = FindCuda(path);
  g_cuda_found = version.has_value();
  ZEMDevInfo::_cuda_version = version.value_or("");
  // Set last, after both results. A search that found nothing also counts as done, so a later
  // change of PATH has no effect.
  ZEMDevInfo::_has_get_cuda_version = true;
}

// A probe for AnswerSupport, which is given a function rather than a value.
bool Never() { return false; }

}  // namespace

bool ZEMDevInfo::_check_simdneon = true;
bool ZEMDevInfo::_check_android_level = true;
bool ZEMDevInfo::_check_opencl = true;
bool ZEMDevInfo::_check_mtk_npu = true;
bool ZEMDevInfo::_android_level_pass = false;
bool ZEMDevInfo::_support_opencl = false;
bool ZEMDevInfo::_support_mtk_npu = false;
std::string ZEMDevInfo::_cuda_version;
std::atomic<bool> ZEMDevInfo::_has_get_cuda_version{false};

bool ZEMDevInfo::IsSupportCuda(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_CUDA_FP32, IsSupportCudaInner, code);
}

bool ZEMDevInfo::IsSupportCudaInner() {
  std::lock_guard lock(g_cuda_mutex);
  FindCudaOnce();
  return g_cuda_found;
}

std::string ZEMDevInfo::GetCudaVersion() {
  std::lock_guard lock(g_cuda_mutex);
  FindCudaOnce();
  // The caller's copy is made before the lock is released.
  return _cuda_version;
}

bool IsSupportIntelNPU() {
  const std::vector<std::string> names = platform::ProcessorNames();
  // One matching processor name is enough, and an empty list gives false. The test goes by the
  // name text; the NPU itself isn't asked.
  return std::ranges::any_of(names, [](const std::string& name) {
    return name.find("Core(TM) Ultra") != std::string::npos;
  });
}

bool ZEMDevInfo::IsSupportOpenVINO(ZEMUnsupportedCode_* code) {
  const std::optional<ZEMUnsupportedCode_> configured = ConfiguredCode(ZEMRUNNINGMODE_OPENVINO_NPU);
  if (!configured) return AnswerFound(IsSupportOpenVINOInner(), code);
  ZEM_LOG(kLogError, kTag, "Support ZEMRUNNINGMODE_OPENVINO_NPU: %d", *configured);
  return AnswerCode(*configured, code);
}

bool ZEMDevInfo::IsSupportOpenVINOInner() {
  // The processor is tested first, so the library isn't looked for on a machine whose processor
  // rules it out.
  if (!IsSupportIntelNPU()) {
    ZEM_LOG(kLogError, kTag, "[ERROR] IsSupportIntelNPU(): false");
    return false;
  }
  if (HasOpenVINOLibrary()) return true;
  const std::string library = platform::NativeFileName(OpenVINOLibraryPath());
  ZEM_LOG(kLogError, kTag, "[ERROR] openvino lib(%s) cannot open", library.c_str());
  return false;
}

// ---- platforms that this build doesn't serve

bool ZEMDevInfo::IsSupportMetal(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_METAL_FP16, Never, code);
}

bool ZEMDevInfo::IsSupportNEON(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_NEON, Never, code);
}

bool ZEMDevInfo::IsSupportOpenCL(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_OPENCL_FP16, Never, code);
}

bool ZEMDevInfo::IsSupportOpenGL(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_OPENGL_FP16, Never, code);
}

// These answer through AnswerFound, without a running mode; the two NEON FP16 questions below
// leave the code untouched.
bool ZEMDevInfo::IsSupportMetalInner(ZEMUnsupportedCode_* code) { return AnswerFound(false, code); }
bool ZEMDevInfo::IsSupportAppleNPU(ZEMUnsupportedCode_* code) { return AnswerFound(false, code); }
bool ZEMDevInfo::IsSupportMTKNPU(ZEMUnsupportedCode_* code) { return AnswerFound(false, code); }
bool ZEMDevInfo::IsSupportQualCommNPU(ZEMUnsupportedCode_* code) {
  return AnswerFound(false, code);
}
bool ZEMDevInfo::IsSupportNEONFP16(ZEMUnsupportedCode_*) { return false; }
bool ZEMDevInfo::IsSupportNEONFP16NC8x(ZEMUnsupportedCode_*) { return false; }

bool ZEMDevInfo::IsSupportNeonInner() { return false; }
bool ZEMDevInfo::IsSupportNeonFP16Inner() { return false; }
bool ZEMDevInfo::IsSupportNeonFP16NC8xInner() { return false; }
bool ZEMDevInfo::IsSupportOpenCLInner() { return false; }
bool ZEMDevInfo::IsSupportOpenGLInner() { return false; }
bool ZEMDevInfo::IsSupportAppleNPUInner() { return false; }
bool ZEMDevInfo::IsSupportMTKNPUInner() { return false; }
bool ZEMDevInfo::IsSupportQualCommNPUInner() { return false; }
// Answers true, unlike the fixed answers above it.
bool ZEMDevInfo::IsAndroidLevelCheck() { return true; }

}  // namespace zem
