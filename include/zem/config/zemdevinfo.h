#pragma once

#include <atomic>
#include <string>

#include "zem_core.h"

namespace zem::platform {
struct Adapter;
}

namespace zem {

// Answers questions about the machine. A support query writes its reason, 0 for supported; a code
// pointer may be null. Once a core configuration file is loaded, the queries answer with the code
// of the matching running mode; the Inner forms always answer the hardware.
class ZEM_API ZEMDevInfo {
 public:
  // ---- processor, memory and system (config/zemdevinfo.cpp)

  static void CheckSimdX86();  // fills the flags below once per process
  static bool IsSupportMMXInner();
  static bool IsSupportSSEInner();
  static bool IsSupportSSE2Inner();
  static bool IsSupportSSE3Inner();
  static bool IsSupportSSSE3Inner();
  static bool IsSupportSSE41Inner();
  static bool IsSupportSSE42Inner();
  static bool IsSupportAVXInner();
  static bool IsSupportAVX2Inner();
  static bool IsSupportFMAInner();  // together with AVX2
  static bool IsSupportAVX512FInner();
  static bool IsSupportAVX512PFInner();
  static bool IsSupportAVX512ERInner();
  static bool IsSupportAVX512CDInner();
  static bool IsSupportAVXVNNIInner();
  static bool IsSupportAVX512VNNIInner();
  static bool IsSupportNeonSDOTUDOTInner();

  static bool IsSupportSSE42(ZEMUnsupportedCode_* code);  // leaves the code alone
  static bool IsSupportAVX(ZEMUnsupportedCode_* code);
  static bool IsSupportAVX2(ZEMUnsupportedCode_* code);
  static bool IsSupportAVX512(ZEMUnsupportedCode_* code);
  static bool IsSupportAVX512F(ZEMUnsupportedCode_* code);
  static bool IsSupportFMA(ZEMUnsupportedCode_* code);

  static std::string GetCpuInfoString();
  static std::string GetCpuArchInfoString();
  static bool IsCpuIntelCore(int& core, int& model);
  static bool IsCpuAMDCore(int& series, int& model);
  static int GetLogicalCpuCount();
  static int GetPhysicalCpuCount();
  static ZEMErrorCode_ GetMemorySize(unsigned long long* mib);
  static std::string GetSystemVersion();
  static std::string GetModelName();  // the main board
  static bool IsWindowsForArm();

  // ---- graphics adapters (config/zemdevinfo_gpu.cpp)

  static int GetGpuCount();
  static std::string GetGpuInfoString(int index);
  static bool IsDeviceSupportComputeShaders(int index, bool create_device,
                                            const platform::Adapter* adapter,
                                            ZEMUnsupportedCode_* code);
  static bool IsSupportD3DInner(ZEMUnsupportedCode_* code, bool create_device);
  static bool IsSupportD3DInnerWithDetectProc(ZEMUnsupportedCode_* code);
  static bool IsSupportD3D(ZEMUnsupportedCode_* code);
  static bool IsSupportD3D12Inner(ZEMUnsupportedCode_* code);
  static bool IsSupportD3D12InnerWithDetectProc(ZEMUnsupportedCode_* code);
  static bool IsSupportD3D12(ZEMUnsupportedCode_* code);
  static bool IsSupportDecoderHwaccels();

  // ---- other runtimes and platforms (config/zemdevinfo_runtimes.cpp)

  static bool IsSupportCuda(ZEMUnsupportedCode_* code);
  static bool IsSupportCudaInner();
  static std::string GetCudaVersion();
  static bool IsSupportOpenVINO(ZEMUnsupportedCode_* code);
  static bool IsSupportOpenVINOInner();

  static bool IsSupportMetal(ZEMUnsupportedCode_* code);
  static bool IsSupportMetalInner(ZEMUnsupportedCode_* code);
  static bool IsSupportNEON(ZEMUnsupportedCode_* code);
  static bool IsSupportNeonInner();
  static bool IsSupportNEONFP16(ZEMUnsupportedCode_* code);
  static bool IsSupportNeonFP16Inner();
  static bool IsSupportNEONFP16NC8x(ZEMUnsupportedCode_* code);
  static bool IsSupportNeonFP16NC8xInner();
  static bool IsSupportOpenCL(ZEMUnsupportedCode_* code);
  static bool IsSupportOpenCLInner();
  static bool IsSupportOpenGL(ZEMUnsupportedCode_* code);
  static bool IsSupportOpenGLInner();
  static bool IsSupportAppleNPU(ZEMUnsupportedCode_* code);
  static bool IsSupportAppleNPUInner();
  static bool IsSupportMTKNPU(ZEMUnsupportedCode_* code);
  static bool IsSupportMTKNPUInner();
  static bool IsSupportQualCommNPU(ZEMUnsupportedCode_* code);
  static bool IsSupportQualCommNPUInner();
  static bool IsAndroidLevelCheck();

  // ---- what the checks found

  static std::atomic<bool> _check_simdx86;  // still to run
  static bool _support_mmx;
  static bool _support_sse;
  static bool _support_sse2;
  static bool _support_sse3;
  static bool _support_ssse3;
  static bool _support_sse41;
  static bool _support_sse42;
  static bool _support_avx;
  static bool _support_avx2;
  static bool _support_fma;
  static bool _support_avx512f;
  static bool _support_avx512pf;
  static bool _support_avx512er;
  static bool _support_avx512cd;
  static bool _support_avx_vnni;
  static bool _support_avx512_vnni;
  // Checks of other platforms; nothing sets them here.
  static bool _support_neon_sdot_udot;
  static bool _check_simdneon;
  static bool _check_android_level;
  static bool _check_opencl;
  static bool _check_mtk_npu;
  static bool _android_level_pass;
  static bool _support_opencl;
  static bool _support_mtk_npu;
  static std::atomic<bool> _check_d3d12;  // still to run
  static std::atomic<bool> _support_d3d12;
  static std::string _cuda_version;
  static std::atomic<bool> _has_get_cuda_version;
};

ZEM_API bool IsSupportIntelNPU();

// Asks a process of its own whether a running mode works, for checks that might crash this one.
struct ZEM_API ZEMRunningModeRemoteCheck {
  static ZEMErrorCode_ Check(int running_mode, uint32_t timeout_ms, ZEMUnsupportedCode_* code);
};

// The same for hardware video decoding, in general or of one file. The process loads a library of
// the host's for it, zem.dll.
class ZEM_API ZEMHWDecodeRemoteCheck {
 public:
  explicit ZEMHWDecodeRemoteCheck(int timeout_ms) : timeout_ms_(timeout_ms) {}
  ZEMErrorCode_ Check(bool& supported);
  ZEMErrorCode_ Check(const std::string& file_path, bool& supported);

 protected:
  ZEMErrorCode_ CheckImpl(const std::string& file_path, bool& supported);

 private:
  int timeout_ms_;
};

}  // namespace zem
