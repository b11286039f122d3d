#define ZEM_LOG_FILE "zemutils"

#include "config/support_answer.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemremotecalc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

// Answers whether a mode works here; it may write a reason that says more than "missing".
using Probe = bool (*)(ZEMUnsupportedCode_* code);

template <bool (*kProbe)()>
bool Ask(ZEMUnsupportedCode_*) {
  return kProbe();
}

bool HasAvx512() {
  return ZEMDevInfo::IsSupportAVX512FInner() && ZEMDevInfo::IsSupportAVX512CDInner();
}

struct Requirement {
  ZEMRunningMode_ mode;
  Probe probe;
};

// What a mode needs of the machine. Modes that aren't listed need nothing.
constexpr Requirement kRequirements[] = {
    {ZEMRUNNINGMODE_AVX, Ask<ZEMDevInfo::IsSupportAVX2Inner>},
    {ZEMRUNNINGMODE_AVX2_INT8, Ask<ZEMDevInfo::IsSupportAVX2Inner>},
    {ZEMRUNNINGMODE_AVX_NC4HW4, Ask<ZEMDevInfo::IsSupportAVX2Inner>},
    {ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, Ask<ZEMDevInfo::IsSupportFMAInner>},
    {ZEMRUNNINGMODE_AVX512, Ask<HasAvx512>},
    {ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32, Ask<ZEMDevInfo::IsSupportAVX512FInner>},
    {ZEMRUNNINGMODE_D3D_FP32, ZEMDevInfo::IsSupportD3DInnerWithDetectProc},
    {ZEMRUNNINGMODE_D3D_FP16, ZEMDevInfo::IsSupportD3DInnerWithDetectProc},
    {ZEMRUNNINGMODE_D3D_TEX3D_FP32, ZEMDevInfo::IsSupportD3DInnerWithDetectProc},
    {ZEMRUNNINGMODE_D3D_TEX3D_FP16, ZEMDevInfo::IsSupportD3DInnerWithDetectProc},
    {ZEMRUNNINGMODE_CUDA_FP32, Ask<ZEMDevInfo::IsSupportCudaInner>},
    {ZEMRUNNINGMODE_CUDA_FP16, Ask<ZEMDevInfo::IsSupportCudaInner>},
    {ZEMRUNNINGMODE_TRT, Ask<ZEMDevInfo::IsSupportCudaInner>},
    {ZEMRUNNINGMODE_OPENVINO_CPU, Ask<ZEMDevInfo::IsSupportOpenVINOInner>},
    {ZEMRUNNINGMODE_OPENVINO_GPU, Ask<ZEMDevInfo::IsSupportOpenVINOInner>},
    {ZEMRUNNINGMODE_OPENVINO_NPU, Ask<ZEMDevInfo::IsSupportOpenVINOInner>},
    {ZEMRUNNINGMODE_NEON, Ask<ZEMDevInfo::IsSupportNeonInner>},
    {ZEMRUNNINGMODE_NEON_INT8, Ask<ZEMDevInfo::IsSupportNeonInner>},
    {ZEMRUNNINGMODE_NEON_FP16, Ask<ZEMDevInfo::IsSupportNeonFP16Inner>},
    {ZEMRUNNINGMODE_NEON_FP16_NC8X, Ask<ZEMDevInfo::IsSupportNeonFP16NC8xInner>},
    {ZEMRUNNINGMODE_METAL_FP32, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_METAL_FP16, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_METAL_NC4HWC4_FP32, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_METAL_NC4HWC4_FP16, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP32, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP16, ZEMDevInfo::IsSupportMetalInner},
    {ZEMRUNNINGMODE_OPENCL_FP32, Ask<ZEMDevInfo::IsSupportOpenCLInner>},
    {ZEMRUNNINGMODE_OPENCL_FP16, Ask<ZEMDevInfo::IsSupportOpenCLInner>},
    {ZEMRUNNINGMODE_OPENCL_NHXCW4_FP32, Ask<ZEMDevInfo::IsSupportOpenCLInner>},
    {ZEMRUNNINGMODE_OPENCL_NHXCW4_FP16, Ask<ZEMDevInfo::IsSupportOpenCLInner>},
    {ZEMRUNNINGMODE_OPENGL_FP32, Ask<ZEMDevInfo::IsSupportOpenGLInner>},
    {ZEMRUNNINGMODE_OPENGL_FP16, Ask<ZEMDevInfo::IsSupportOpenGLInner>},
    {ZEMRUNNINGMODE_APPLE_COREML_NPU, ZEMDevInfo::IsSupportAppleNPU},
    {ZEMRUNNINGMODE_MTK_NEUROPILOT_NPU, ZEMDevInfo::IsSupportMTKNPU},
    {ZEMRUNNINGMODE_QUALCOMM_QNN, ZEMDevInfo::IsSupportQualCommNPU},
};

ZEMRunningMode_ WithAvx2(ZEMRunningMode_ fast, ZEMRunningMode_ plain) {
  return ZEMDevInfo::IsSupportAVX2(nullptr) ? fast : plain;
}

std::string g_dump_path;

}  // namespace

ZEMRunningMode_ GetDefaultRunningMode(ZEMContextInterface*) {
  return WithAvx2(ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_C);
}

ZEMRunningMode_ GetINT8DefaultRunningMode(ZEMContextInterface*) {
  return WithAvx2(ZEMRUNNINGMODE_AVX2_INT8, ZEMRUNNINGMODE_C_INT8);
}

ZEMRunningMode_ GetWtsInt8ActFp32DefaultRunningMode(ZEMContextInterface*) {
  return WithAvx2(ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32, ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32);
}

ZEMRunningMode_ GetQatU8DefaultRunningMode(ZEMContextInterface*) {
  return WithAvx2(ZEMRUNNINGMODE_QAT_AVX2_UINT8, ZEMRUNNINGMODE_QAT_C_UINT8);
}

ZEMRunningMode_ GetNCxHWCxWtsInt8ActFp32DefaultRunningMode(ZEMContextInterface*) {
  return WithAvx2(ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32,
                  ZEMRUNNINGMODE_C_NCxHWCx_WTS_INT8_ACT_FP32);
}

ZEMRunningMode_ GetX86NCxDefaultRunningMode(ZEMContextInterface*) {
  if (ZEMDevInfo::IsSupportFMAInner()) return ZEMRUNNINGMODE_FMA_NC8HWC8_FP32;
  return ZEMDevInfo::IsSupportAVXInner() ? ZEMRUNNINGMODE_AVX_NC8HWC8_FP32 : ZEMRUNNINGMODE_C;
}

ZEMErrorCode_ IsSupportRunningModeInner(ZEMRunningMode_ mode, ZEMUnsupportedCode_* code) {
  if (mode >= kUnknownRunningMode) return ZEM_INVALID_ARGUMENT;
  ZEMUnsupportedCode_ reason = ZEM_SUPPORTED;
  for (const Requirement& requirement : kRequirements) {
    if (requirement.mode != mode) continue;
    const bool supported = requirement.probe(&reason);
    if (!supported && reason == ZEM_SUPPORTED) reason = ZEM_UNSUPPORTED_MISSING;
    break;
  }
  AnswerCode(reason, code);
  return ZEM_OK;
}

std::string ZEMGetDumpPath() { return g_dump_path; }

void ZEMSetDumpPath(const std::string& path) { g_dump_path = path; }

void SetRemoteCalcDumpFileDirIfEnabled(const char* directory) {
  std::string enabled;
  GetGlobalInstance()->core_config().GetKVConfig("enable_gen_remote_dump_file", &enabled);
  if (enabled == "1") ZEMRemoteCalcSetDumpFileDir(directory);
}

ZEMErrorCode_ SetRemoteCalcLogDir(const std::string& directory) {
  return ZEMRemoteCalcSetLogDir(directory);
}

}  // namespace zem
