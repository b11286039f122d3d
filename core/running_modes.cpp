#define ZEM_LOG_FILE "zempublicfunc"

#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPublicFunc";

enum ModeClass : unsigned {
  kGpu = 1,
  kInt8 = 2,
  kUint8 = 4,
  kWtsInt8 = 8,
  kOpenVino = 16,
  kNpu = 32,
  kArmInt8Qat = 64,
  kArmInt7Qat = 128,
  kD3D = 256,
};

struct ModeRow {
  int mode;
  const char* name;        // null: can't be asked for by name
  const char* identifier;  // names folders of perf dumps
  unsigned classes;
};

constexpr ModeRow kModes[] = {
    {-5, nullptr, "general", kWtsInt8},
    {-4, nullptr, "general", kUint8},
    {-3, nullptr, "general", kWtsInt8},
    {-2, nullptr, "general", kInt8},
    {0, "ZEMRUNNINGMODE_C", "c", 0},
    {1, "ZEMRUNNINGMODE_NEON", "general", 0},
    {2, "ZEMRUNNINGMODE_AVX", "avx_win", 0},
    {3, "ZEMRUNNINGMODE_METAL_FP32", "general", kGpu},
    {4, "ZEMRUNNINGMODE_METAL_FP16", "general", kGpu},
    {5, "ZEMRUNNINGMODE_OPENCL_FP32", "opencl32", kGpu},
    {6, "ZEMRUNNINGMODE_OPENCL_FP16", "opencl16", kGpu},
    {7, "ZEMRUNNINGMODE_OPENGL", "opengl", kGpu},
    {8, "ZEMRUNNINGMODE_CUDA_FP32", "cuda32", kGpu},
    {9, "ZEMRUNNINGMODE_CUDA_FP16", "cuda16", kGpu},
    {10, "ZEMRUNNINGMODE_TRT", "trt", kGpu},
    {11, "ZEMRUNNINGMODE_OPENVINO", "general", 0},
    {12, "ZEMRUNNINGMODE_D3D_FP32", "d3d32", kGpu | kD3D},
    {13, "ZEMRUNNINGMODE_D3D_FP16", "d3d16", kGpu | kD3D},
    {14, "ZEMRUNNINGMODE_C_INT8", "cint8", kInt8},
    {15, "ZEMRUNNINGMODE_AVX2_INT8", "avx2int8_win", kInt8},
    {16, "ZEMRUNNINGMODE_NEON_INT8", "general", kInt8},
    {17, "ZEMRUNNINGMODE_OPENGL_FP32", "opengl32", kGpu},
    {18, "ZEMRUNNINGMODE_OPENGL_FP16", "general", kGpu},
    {19, "ZEMRUNNINGMODE_METAL_NC4HWC4_FP32", "general", kGpu},
    {20, "ZEMRUNNINGMODE_METAL_NC4HWC4_FP16", "general", kGpu},
    {21, "ZEMRUNNINGMODE_NEON_NC4HW4", "general", 0},
    {22, "ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32", "cwtsint8", kWtsInt8},
    {23, "ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32", "avx2wtsint8_win", kWtsInt8},
    {24, "ZEMRUNNINGMODE_NEON_WTS_INT8_ACT_FP32", "general", kWtsInt8},
    {25, "ZEMRUNNINGMODE_AVX512", "avx512_win", 0},
    {26, "ZEMRUNNINGMODE_AVX_NC4HW4", "avx_nc4hw4_win", 0},
    {27, "ZEMRUNNINGMODE_QAT_C_UINT8", "cuint8", kUint8},
    {28, "ZEMRUNNINGMODE_QAT_AVX2_UINT8", "avx2uint8_win", kUint8},
    {29, "ZEMRUNNINGMODE_TRITON", "general", 0},
    {30, "ZEMRUNNINGMODE_NEON_FP16", "general", 0},
    {31, "ZEMRUNNINGMODE_C_NCxHWCx_WTS_INT8_ACT_FP32", "general", kWtsInt8},
    // Takes no quantisation table, unlike its neighbours.
    {32, "ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32", "general", 0},
    {33, "ZEMRUNNINGMODE_NEON_NC4HWC4_WTS_INT8_ACT_FP32", "general", kWtsInt8},
    {35, "ZEMRUNNINGMODE_OPENCL_NHXCW4_FP32", "opencl32", kGpu},
    {36, "ZEMRUNNINGMODE_OPENCL_NHXCW4_FP16", "opencl16", kGpu},
    {37, "ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP32", "general", kGpu},
    {38, "ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP16", "general", kGpu},
    {39, "ZEMRUNNINGMODE_D3D_TEX3D_FP32", "d3d32", kGpu | kD3D},
    {40, "ZEMRUNNINGMODE_D3D_TEX3D_FP16", "d3d16", kGpu | kD3D},
    {41, "ZEMRUNNINGMODE_NEON_FP16_NC8X", "general", 0},
    {42, "ZEMRUNNINGMODE_QAT_NEON_INT8", "general", kArmInt8Qat},
    {43, "ZEMRUNNINGMODE_QAT_NEON_INT7", "general", kArmInt7Qat},
    {44, "ZEMRUNNINGMODE_AVX_NC8HWC8_FP32", "general", 0},
    {45, "ZEMRUNNINGMODE_FMA_NC8HWC8_FP32", "general", 0},
    {46, "ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32", "general", 0},
    {47, "ZEMRUNNINGMODE_APPLE_COREML_NPU", "general", kNpu},
    {48, "ZEMRUNNINGMODE_MTK_NEUROPILOT_NPU", "general", kNpu},
    {49, "ZEMRUNNINGMODE_QUALCOMM_QNN", "general", kNpu},
    {50, "ZEMRUNNINGMODE_OPENVINO_CPU", "openvino", kOpenVino},
    {51, "ZEMRUNNINGMODE_OPENVINO_GPU", "openvino", kOpenVino},
    {52, "ZEMRUNNINGMODE_OPENVINO_NPU", "openvino", kOpenVino | kNpu},
};

const ModeRow* FindMode(ZEMRunningMode_ mode) {
  for (const ModeRow& row : kModes) {
    if (row.mode == mode) return &row;
  }
  return nullptr;
}

bool HasClass(ZEMRunningMode_ mode, ModeClass wanted) {
  const ModeRow* row = FindMode(mode);
  return row && (row->classes & wanted);
}

}  // namespace

ZEMRunningMode_ String2RunningMode(const std::string& name) {
  for (const ModeRow& row : kModes) {
    if (row.name && name == row.name) return static_cast<ZEMRunningMode_>(row.mode);
  }
  ZEM_LOG(kLogError, kTag, "unknown running_mode:%s", name.c_str());
  return kUnknownRunningMode;
}

std::string GetRunningModeIdentifier(ZEMRunningMode_ mode) {
  const ModeRow* row = FindMode(mode);
  return row ? row->identifier : "general";
}

bool IsGpuRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kGpu); }
bool IsD3DRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kD3D); }
bool IsInt8RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kInt8); }
bool IsUint8RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kUint8); }
bool IsWtInt8ActFp32RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kWtsInt8); }
bool IsOpenVINORunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kOpenVino); }
bool IsNPURunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kNpu); }
bool IsArmInt8QATRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kArmInt8Qat); }
bool IsArmInt7QATRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kArmInt7Qat); }

}  // namespace zem
