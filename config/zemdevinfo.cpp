/*
 * Answers questions about the machine's processor, memory and system. The x86 SIMD answers share
 * static flags, which the first query fills together from the CPU's registers and later queries
 * only read. The Inner methods report those flags, while the public AVX and FMA questions pass an
 * Inner probe to AnswerSupport together with a running mode. Other answers come from the CPU brand
 * text or the platform layer.
 */
#include "zem/config/zemdevinfo.h"

#include <algorithm>
#include <cctype>
#include <mutex>

#include "config/cpu.h"
#include "config/support_answer.h"
#include "platform/platform.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMDevInfo";

// Layers ask on every call: once the check has run, this is a test of two flags.
bool Checked(const bool& flag) {
  // flag is a reference so that it is read after the check has filled it; passed by value, it
  // would be copied while still false on the first call.
  ZEMDevInfo::CheckSimdX86();
  return flag;
}

}  // namespace

// True means that the check is still to be done. It is atomic because the plain flags below are
// published through it.
std::atomic<bool> ZEMDevInfo::_check_simdx86{true};
bool ZEMDevInfo::_support_mmx = false;
bool ZEMDevInfo::_support_sse = false;
bool ZEMDevInfo::_support_sse2 = false;
bool ZEMDevInfo::_support_sse3 = false;
bool ZEMDevInfo::_support_ssse3 = false;
bool ZEMDevInfo::_support_sse41 = false;
bool ZEMDevInfo::_support_sse42 = false;
bool ZEMDevInfo::_support_avx = false;
bool ZEMDevInfo::_support_avx2 = false;
bool ZEMDevInfo::_support_fma = false;
bool ZEMDevInfo::_support_avx512f = false;
bool ZEMDevInfo::_support_avx512pf = false;
bool ZEMDevInfo::_support_avx512er = false;
bool ZEMDevInfo::_support_avx512cd = false;
bool ZEMDevInfo::_support_avx_vnni = false;
bool ZEMDevInfo::_support_avx512_vnni = false;
bool ZEMDevInfo::_support_neon_sdot_udot = false;

void ZEMDevInfo::CheckSimdX86() {
  // The acquire load pairs with the release store below: a thread that reads false here also sees
  // the flags written before that store. Threads that read true meet in call_once, where one does
  // the work and the others wait.
  if (!_check_simdx86.load(std::memory_order_acquire)) return;
  static std::once_flag once;
  std::call_once(once, [] {
    const CpuFeatures found = FeaturesOf(ReadCpuRegisters());
    _support_mmx = found.mmx;
    _support_sse = found.sse;
    _support_sse2 = found.sse2;
    _support_sse3 = found.sse3;
    _support_ssse3 = found.ssse3;
    _support_sse41 = found.sse41;
    _support_sse42 = found.sse42;
    _support_avx = found.avx;
    _support_avx2 = found.avx2;
    _support_fma = found.fma;
    _support_avx512f = found.avx512f;
    _support_avx512pf = found.avx512pf;
    _support_avx512er = found.avx512er;
    _support_avx512cd = found.avx512cd;
    _support_avx_vnni = found.avx_vnni;
    _support_avx512_vnni = found.avx512_vnni;
    // Must follow the last flag; stored earlier, it would let another thread read flags that are
    // not yet filled.
    _check_simdx86.store(false, std::memory_order_release);
    ZEM_LOG(kLogInfo, kTag,
            "_support_mmx[%d], _support_sse[%d], _support_sse2[%d], _support_sse3[%d], "
            "_support_ssse3[%d], _support_sse41[%d], _support_sse42[%d], _support_avx[%d], "
            "_support_avx2[%d], _support_fma[%d], _support_avx512f[%d], _support_avx512pf[%d], "
            "_support_avx512er[%d], _support_avx512cd[%d]",
            found.mmx, found.sse, found.sse2, found.sse3, found.ssse3, found.sse41, found.sse42,
            found.avx, found.avx2, found.fma, found.avx512f, found.avx512pf, found.avx512er,
            found.avx512cd);
  });
}

bool ZEMDevInfo::IsSupportMMXInner() { return Checked(_support_mmx); }
bool ZEMDevInfo::IsSupportSSEInner() { return Checked(_support_sse); }
bool ZEMDevInfo::IsSupportSSE2Inner() { return Checked(_support_sse2); }
bool ZEMDevInfo::IsSupportSSE3Inner() { return Checked(_support_sse3); }
bool ZEMDevInfo::IsSupportSSSE3Inner() { return Checked(_support_ssse3); }
bool ZEMDevInfo::IsSupportSSE41Inner() { return Checked(_support_sse41); }
bool ZEMDevInfo::IsSupportSSE42Inner() { return Checked(_support_sse42); }
bool ZEMDevInfo::IsSupportAVXInner() { return Checked(_support_avx); }
bool ZEMDevInfo::IsSupportAVX2Inner() { return Checked(_support_avx2); }
// The left operand runs first and makes the check, so _support_avx2 can then be read directly. FMA
// counts only together with AVX2.
bool ZEMDevInfo::IsSupportFMAInner() { return Checked(_support_fma) && _support_avx2; }
bool ZEMDevInfo::IsSupportAVX512FInner() { return Checked(_support_avx512f); }
bool ZEMDevInfo::IsSupportAVX512PFInner() { return Checked(_support_avx512pf); }
bool ZEMDevInfo::IsSupportAVX512ERInner() { return Checked(_support_avx512er); }
bool ZEMDevInfo::IsSupportAVX512CDInner() { return Checked(_support_avx512cd); }
bool ZEMDevInfo::IsSupportAVXVNNIInner() { return Checked(_support_avx_vnni); }
bool ZEMDevInfo::IsSupportAVX512VNNIInner() { return Checked(_support_avx512_vnni); }
// Reads its flag without the x86 check, which doesn't set it.
bool ZEMDevInfo::IsSupportNeonSDOTUDOTInner() { return _support_neon_sdot_udot; }

// The code argument is left untouched, and no running mode is involved.
bool ZEMDevInfo::IsSupportSSE42(ZEMUnsupportedCode_*) { return IsSupportSSE42Inner(); }

bool ZEMDevInfo::IsSupportAVX(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_AVX, IsSupportAVXInner, code);
}

bool ZEMDevInfo::IsSupportAVX2(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_AVX, IsSupportAVX2Inner, code);
}

bool ZEMDevInfo::IsSupportAVX512(ZEMUnsupportedCode_* code) {
  // F and CD are both required, so a CPU with F alone fails this probe although it passes the one
  // in IsSupportAVX512F.
  const auto probe = [] { return IsSupportAVX512FInner() && IsSupportAVX512CDInner(); };
  return AnswerSupport(ZEMRUNNINGMODE_AVX512, probe, code);
}

bool ZEMDevInfo::IsSupportAVX512F(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32, IsSupportAVX512FInner, code);
}

bool ZEMDevInfo::IsSupportFMA(ZEMUnsupportedCode_* code) {
  return AnswerSupport(ZEMRUNNINGMODE_FMA_NC8HWC8_FP32, IsSupportFMAInner, code);
}

std::string ZEMDevInfo::GetCpuInfoString() { return ReadCpuBrand(); }

std::string ZEMDevInfo::GetCpuArchInfoString() { return "unknown"; }

bool ZEMDevInfo::IsCpuIntelCore(int& core, int& model) {
  if (!IsIntelCoreBrand(GetCpuInfoString(), core, model)) return false;
  ZEM_LOG(kLogInfo, kTag, "cpu is intel core, core is i [%d], model_type:%d", core, model);
  return true;
}

bool ZEMDevInfo::IsCpuAMDCore(int& series, int& model) {
  std::string brand = GetCpuInfoString();
  if (IsAmdCoreBrand(brand, series, model)) {
    ZEM_LOG(kLogInfo, kTag, "cpu is AMD core, series is [%d] , model_type is [%d]", series, model);
    return true;
  }
  // Lower case is for the log line only; the match above used the brand text as it was read.
  std::transform(brand.begin(), brand.end(), brand.begin(),
                 [](unsigned char c) { return static_cast<char>(std::tolower(c)); });
  ZEM_LOG(kLogInfo, kTag, "cannot match AMD Core , cpu_info = [%s]", brand.c_str());
  return false;
}

int ZEMDevInfo::GetLogicalCpuCount() { return platform::LogicalCpuCount(); }

int ZEMDevInfo::GetPhysicalCpuCount() { return platform::PhysicalCpuCount(); }

ZEMErrorCode_ ZEMDevInfo::GetMemorySize(unsigned long long* mib) {
  const uint64_t bytes = platform::TotalMemoryBytes();
  // A total of 0 bytes stands for failure and leaves mib unwritten. Otherwise the shift by 20
  // gives whole MiB, rounded down: 17179869184 bytes become 16384. A null mib asks only whether
  // the size is known.
  if (bytes == 0) return ZEM_FAILED;
  if (mib) *mib = bytes >> 20;
  return ZEM_OK;
}

std::string ZEMDevInfo::GetSystemVersion() { return platform::SystemVersion(); }

std::string ZEMDevInfo::GetModelName() {
  // Built once, on the first call; C++ makes other threads wait for a local static. The string is
  // never deleted, so the reference stays valid even while other statics are destroyed at exit.
  static const std::string& name = *new std::string([] {
    std::string manufacturer;
    std::string product;
    return platform::BoardName(manufacturer, product) ? manufacturer + "-" + product : "unknown";
  }());
  return name;
}

bool ZEMDevInfo::IsWindowsForArm() {
  ZEM_LOG(kLogInfo, kTag, "no IsWow64Process2 api");
  return false;
}

}  // namespace zem
