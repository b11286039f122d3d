// Holds one table with a row for each running mode and answers questions about a mode by reading
// its row. Every query by number goes through GetModeRow, which gives a fallback row for a number
// that has none, so callers need no null check. Text takes another way in, String2RunningMode,
// whose result can be passed on to the queries. The table and the fallback row are constants, so
// nothing has to be set up first and threads can read them at the same time.
#define ZEM_LOG_FILE "zempublicfunc"

#include "core/running_modes.h"

#include <algorithm>

#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPublicFunc";

using enum Needs;

// Needs static storage, because an initializer_list doesn't own its elements: the rows that name
// this one copy a reference to its array, which must live as long as they do. The order counts, as
// the first mode that has a layer lends it.
constexpr std::initializer_list<int> kAvxOrPlain = {kAvxIfSupported, 0};

// clang-format off
constexpr ModeRow kModes[] = {
    {-5, nullptr, "general", kNothing, kModeWtsInt8},
    {-4, nullptr, "general", kNothing, kModeUint8},
    {-3, nullptr, "general", kNothing, kModeWtsInt8},
    {-2, nullptr, "general", kNothing, kModeInt8},
    {-1, nullptr, "general", kNothing},
    {0, "ZEMRUNNINGMODE_C", "c", kNothing},
    {1, "ZEMRUNNINGMODE_NEON", "general", kNeon, 0, {0}},
    {2, "ZEMRUNNINGMODE_AVX", "avx_win", kAvx2, 0, {0}},
    {3, "ZEMRUNNINGMODE_METAL_FP32", "general", kMetal, kModeGpu, kAvxOrPlain, kInitMetal},
    {4, "ZEMRUNNINGMODE_METAL_FP16", "general", kMetal, kModeGpu, kAvxOrPlain, kInitMetal},
    {5, "ZEMRUNNINGMODE_OPENCL_FP32", "opencl32", kOpenCL,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitOpenCL},
    {6, "ZEMRUNNINGMODE_OPENCL_FP16", "opencl16", kOpenCL,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitOpenCL},
    {7, "ZEMRUNNINGMODE_OPENGL", "opengl", kTheImpossible, kModeGpu},
    {8, "ZEMRUNNINGMODE_CUDA_FP32", "cuda32", kCuda,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitCuda},
    {9, "ZEMRUNNINGMODE_CUDA_FP16", "cuda16", kCuda,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitCuda},
    {10, "ZEMRUNNINGMODE_TRT", "trt", kCuda, kModeGpu},
    {11, "ZEMRUNNINGMODE_OPENVINO", "general", kTheImpossible},
    {12, "ZEMRUNNINGMODE_D3D_FP32", "d3d32", kD3D, kModeGpu, kAvxOrPlain, kInitD3D},
    {13, "ZEMRUNNINGMODE_D3D_FP16", "d3d16", kD3D, kModeGpu, kAvxOrPlain, kInitD3D},
    {14, "ZEMRUNNINGMODE_C_INT8", "cint8", kNothing, kModeInt8, {0}},
    {15, "ZEMRUNNINGMODE_AVX2_INT8", "avx2int8_win", kAvx2, kModeInt8, {14, 2, 0}},
    {16, "ZEMRUNNINGMODE_NEON_INT8", "general", kNeon, kModeInt8 | kModeNoReason, {14, 1, 0}},
    {17, "ZEMRUNNINGMODE_OPENGL_FP32", "opengl32", kOpenGL, kModeGpu, kAvxOrPlain},
    {18, "ZEMRUNNINGMODE_OPENGL_FP16", "general", kOpenGL, kModeGpu, kAvxOrPlain},
    {19, "ZEMRUNNINGMODE_METAL_NC4HWC4_FP32", "general", kMetal,
     kModeGpu, kAvxOrPlain, kInitMetal},
    {20, "ZEMRUNNINGMODE_METAL_NC4HWC4_FP16", "general", kMetal,
     kModeGpu, kAvxOrPlain, kInitMetal},
    {21, "ZEMRUNNINGMODE_NEON_NC4HW4", "general", kNeon, kModeUnprobed, kAvxOrPlain},
    {22, "ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32", "cwtsint8", kNothing, kModeWtsInt8, {0}},
    {23, "ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32", "avx2wtsint8_win", kAvx2,
     kModeWtsInt8 | kModeUnprobed, {22, 2, 0}},
    {24, "ZEMRUNNINGMODE_NEON_WTS_INT8_ACT_FP32", "general", kNeon,
     kModeWtsInt8 | kModeUnprobed | kModeNoReason, {22, 1, 0}},
    {25, "ZEMRUNNINGMODE_AVX512", "avx512_win", kAvx512, 0, {2, 0}},
    {26, "ZEMRUNNINGMODE_AVX_NC4HW4", "avx_nc4hw4_win", kAvx2, 0, kAvxOrPlain},
    {27, "ZEMRUNNINGMODE_QAT_C_UINT8", "cuint8", kNothing, kModeUint8, {0}},
    {28, "ZEMRUNNINGMODE_QAT_AVX2_UINT8", "avx2uint8_win", kAvx2,
     kModeUint8 | kModeUnprobed, {27, 2, 0}},
    {29, "ZEMRUNNINGMODE_TRITON", "general", kTheImpossible},
    {30, "ZEMRUNNINGMODE_NEON_FP16", "general", kNeonFp16, 0, kAvxOrPlain},
    {31, "ZEMRUNNINGMODE_C_NCxHWCx_WTS_INT8_ACT_FP32", "general", kTheImpossible, kModeWtsInt8},
    // Takes no quantisation table, unlike its neighbours.
    {32, "ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32", "general", kTheImpossible, 0, {0}},
    {33, "ZEMRUNNINGMODE_NEON_NC4HWC4_WTS_INT8_ACT_FP32", "general", kNeon,
     kModeWtsInt8 | kModeUnprobed, {21, 0}},
    {35, "ZEMRUNNINGMODE_OPENCL_NHXCW4_FP32", "opencl32", kOpenCL,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitOpenCL},
    {36, "ZEMRUNNINGMODE_OPENCL_NHXCW4_FP16", "opencl16", kOpenCL,
     kModeGpu | kModeNeverInplace, kAvxOrPlain, kInitOpenCL},
    {37, "ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP32", "general", kMetal,
     kModeGpu, kAvxOrPlain, kInitMetal},
    {38, "ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP16", "general", kMetal,
     kModeGpu, kAvxOrPlain, kInitMetal},
    {39, "ZEMRUNNINGMODE_D3D_TEX3D_FP32", "d3d32", kD3D, kModeGpu, kAvxOrPlain, kInitD3D},
    {40, "ZEMRUNNINGMODE_D3D_TEX3D_FP16", "d3d16", kD3D, kModeGpu, kAvxOrPlain, kInitD3D},
    {41, "ZEMRUNNINGMODE_NEON_FP16_NC8X", "general", kNeonFp16Nc8x, 0, kAvxOrPlain},
    {42, "ZEMRUNNINGMODE_QAT_NEON_INT8", "general", kTheImpossible, kModeArmInt8Qat, {0}},
    {43, "ZEMRUNNINGMODE_QAT_NEON_INT7", "general", kTheImpossible, kModeArmInt7Qat, {0}},
    {44, "ZEMRUNNINGMODE_AVX_NC8HWC8_FP32", "general", kAvx2, kModeUnprobed},
    {45, "ZEMRUNNINGMODE_FMA_NC8HWC8_FP32", "general", kFma, 0, kAvxOrPlain},
    {46, "ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32", "general", kAvx512F, 0, kAvxOrPlain},
    {47, "ZEMRUNNINGMODE_APPLE_COREML_NPU", "general", kAppleNpu, kModeNpu},
    {48, "ZEMRUNNINGMODE_MTK_NEUROPILOT_NPU", "general", kMtkNpu, kModeNpu},
    {49, "ZEMRUNNINGMODE_QUALCOMM_QNN", "general", kQualcommNpu, kModeNpu},
    {50, "ZEMRUNNINGMODE_OPENVINO_CPU", "openvino", kOpenVino},
    {51, "ZEMRUNNINGMODE_OPENVINO_GPU", "openvino", kOpenVino},
    {52, "ZEMRUNNINGMODE_OPENVINO_NPU", "openvino", kOpenVino, kModeNpu},
    {kProbeD3D12, nullptr, "general", kD3D12},
};
// clang-format on

bool HasClass(ZEMRunningMode_ mode, ModeClass wanted) { return GetModeRow(mode).classes & wanted; }

}  // namespace

// Decided from the row alone: mode 15 with {14, 2, 0} gives true, mode 1 with {0} gives false, and
// so does mode 44, which has no list. The machine isn't asked, so a Metal row gives true whether
// or not there is AVX2.
bool ModeRow::SharesRows() const {
  const auto is_avx = [](int other) {
    // Inside layers_from, -1 is the marker kAvxIfSupported, not the mode -1 that has a row in the
    // table.
    return other == ZEMRUNNINGMODE_AVX || other == kAvxIfSupported;
  };
  return mode == ZEMRUNNINGMODE_AVX || std::ranges::any_of(layers_from, is_avx);
}

// Searches by number because a row's position isn't its number: the rows start at -5, and 34 has
// none. The result refers to static data, so it may be kept.
const ModeRow& GetModeRow(int mode) {
  // Static, since a reference to it is returned. Its classes are 0 and its list is empty, so
  // HasClass and SharesRows give false for it.
  static constexpr ModeRow kUnknown = {kUnknownRunningMode, nullptr, "general", kTheImpossible};
  for (const ModeRow& row : kModes) {
    // The first match wins; a second row with the same number would never be found.
    if (row.mode == mode) return row;
  }
  return kUnknown;
}

// Compares the whole name, case included. An empty string matches no row and is handled like any
// unknown name: logged, then answered with kUnknownRunningMode.
ZEMRunningMode_ String2RunningMode(const std::string& name) {
  for (const ModeRow& row : kModes) {
    // Rows without a name have to be skipped before the comparison, as comparing a std::string
    // with a null pointer is undefined.
    if (row.name && name == row.name) return static_cast<ZEMRunningMode_>(row.mode);
  }
  ZEM_LOG(kLogError, kTag, "unknown running_mode:%s", name.c_str());
  return kUnknownRunningMode;
}

// The result can't be turned back into a mode: 5 and 35 share "opencl32", and "general" stands for
// many modes as well as for unknown numbers.
std::string GetRunningModeIdentifier(ZEMRunningMode_ mode) { return GetModeRow(mode).identifier; }

bool IsGpuRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeGpu); }
// Goes by the need, not by a class bit: 12, 13, 39 and 40 qualify, while kProbeD3D12 has a need of
// its own and doesn't.
bool IsD3DRunningMode(ZEMRunningMode_ mode) { return GetModeRow(mode).needs == kD3D; }
// True for -2, 14, 15 and 16. Modes 42 and 43 carry separate class bits and give false here.
bool IsInt8RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeInt8); }
bool IsUint8RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeUint8); }
// The class bit decides, not the name: 33 gives true and 32 gives false.
bool IsWtInt8ActFp32RunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeWtsInt8); }
// True for 50, 51 and 52. Mode 11 needs the impossible and gives false.
bool IsOpenVINORunningMode(ZEMRunningMode_ mode) { return GetModeRow(mode).needs == kOpenVino; }
// Overlaps with the test for OpenVINO: mode 52 passes both, so the order matters in code that
// branches on them.
bool IsNPURunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeNpu); }
bool IsArmInt8QATRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeArmInt8Qat); }
bool IsArmInt7QATRunningMode(ZEMRunningMode_ mode) { return HasClass(mode, kModeArmInt7Qat); }

}  // namespace zem
