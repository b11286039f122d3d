// Answers which running modes work and which one to take by default. The row of a mode names what
// it needs, and kQuestions maps that need to two functions: IsModeSupported asks the one that a
// configuration may overrule, IsSupportRunningModeInner the one that asks the machine. Most
// defaults choose between an AVX2 mode and a plain one through WithAvx2. The dump path and the
// remote calculation settings at the end are independent of all this.
#define ZEM_LOG_FILE "zemutils"

#include <algorithm>

#include "config/support_answer.h"
#include "core/running_modes.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemremotecalc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

// Answers whether a mode works here; it may write a reason that says more than "missing".
using Probe = bool (*)(ZEMUnsupportedCode_* code);

// Makes a check without arguments fit Probe. It leaves the code unwritten, so a "no" from it is
// later reported as "missing".
template <bool (*kProbe)()>
bool Ask(ZEMUnsupportedCode_*) {
  return kProbe();
}

bool HasAvx512() {
  return ZEMDevInfo::IsSupportAVX512FInner() && ZEMDevInfo::IsSupportAVX512CDInner();
}

bool Always(ZEMUnsupportedCode_*) { return true; }
bool Never(ZEMUnsupportedCode_*) { return false; }

using Dev = ZEMDevInfo;

// Rows are found by `needs`, so their order doesn't matter, but a second row for the same need
// would never be reached. The three NPU kinds use one function for both questions.
constexpr struct Question {
  Needs needs;
  Probe query;  // a configuration file may overrule the machine
  Probe probe;  // the machine itself
} kQuestions[] = {
    {Needs::kTheImpossible, Never, Always},
    {Needs::kNothing, Always, Always},
    {Needs::kAvx2, Dev::IsSupportAVX2, Ask<Dev::IsSupportAVX2Inner>},
    {Needs::kFma, Dev::IsSupportFMA, Ask<Dev::IsSupportFMAInner>},
    {Needs::kAvx512, Dev::IsSupportAVX512, Ask<HasAvx512>},
    {Needs::kAvx512F, Dev::IsSupportAVX512F, Ask<Dev::IsSupportAVX512FInner>},
    {Needs::kNeon, Dev::IsSupportNEON, Ask<Dev::IsSupportNeonInner>},
    {Needs::kNeonFp16, Dev::IsSupportNEONFP16, Ask<Dev::IsSupportNeonFP16Inner>},
    {Needs::kNeonFp16Nc8x, Dev::IsSupportNEONFP16NC8x, Ask<Dev::IsSupportNeonFP16NC8xInner>},
    {Needs::kCuda, Dev::IsSupportCuda, Ask<Dev::IsSupportCudaInner>},
    {Needs::kOpenCL, Dev::IsSupportOpenCL, Ask<Dev::IsSupportOpenCLInner>},
    {Needs::kMetal, Dev::IsSupportMetal, Dev::IsSupportMetalInner},
    {Needs::kOpenGL, Dev::IsSupportOpenGL, Ask<Dev::IsSupportOpenGLInner>},
    {Needs::kD3D, Dev::IsSupportD3D, Dev::IsSupportD3DInnerWithDetectProc},
    {Needs::kD3D12, Dev::IsSupportD3D12, Always},
    {Needs::kOpenVino, Dev::IsSupportOpenVINO, Ask<Dev::IsSupportOpenVINOInner>},
    {Needs::kAppleNpu, Dev::IsSupportAppleNPU, Dev::IsSupportAppleNPU},
    {Needs::kMtkNpu, Dev::IsSupportMTKNPU, Dev::IsSupportMTKNPU},
    {Needs::kQualcommNpu, Dev::IsSupportQualCommNPU, Dev::IsSupportQualCommNPU},
};

// The result of the search is dereferenced as it is, so a new value of Needs must get a row above
// before a mode uses it.
const Question& QuestionOf(const ModeRow& row) {
  return *std::ranges::find(kQuestions, row.needs, &Question::needs);
}

// Asks the question that a configuration may overrule, so switching AVX2 off there also changes
// the defaults. No reason is wanted, hence the null.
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

// Unlike the other defaults, this asks the machine itself. FMA comes first, or a processor with
// both would get the AVX mode.
ZEMRunningMode_ GetX86NCxDefaultRunningMode(ZEMContextInterface*) {
  if (ZEMDevInfo::IsSupportFMAInner()) return ZEMRUNNINGMODE_FMA_NC8HWC8_FP32;
  return ZEMDevInfo::IsSupportAVXInner() ? ZEMRUNNINGMODE_AVX_NC8HWC8_FP32 : ZEMRUNNINGMODE_C;
}

// ZEM_OK means only that the question was answered; whether the mode works is told by `code`.
ZEMErrorCode_ IsSupportRunningModeInner(ZEMRunningMode_ mode, ZEMUnsupportedCode_* code) {
  // Has to come before the row is looked up, and returns without touching `code`.
  if (mode >= kUnknownRunningMode) return ZEM_INVALID_ARGUMENT;
  ZEMUnsupportedCode_ reason = ZEM_SUPPORTED;
  const ModeRow& row = GetModeRow(mode);
  // Modes marked as unprobed count as supported without a question, and `reason` then stays
  // ZEM_SUPPORTED.
  const bool supported = (row.classes & kModeUnprobed) || QuestionOf(row).probe(&reason);
  // Fills in a reason only where the probe gave none; a more precise one is kept.
  if (!supported && reason == ZEM_SUPPORTED) reason = ZEM_UNSUPPORTED_MISSING;
  AnswerCode(reason, code);
  return ZEM_OK;
}

// There is no range check here, so the caller must pass a mode that has a row.
bool IsModeSupported(int mode, ZEMUnsupportedCode_* reason) {
  const ModeRow& row = GetModeRow(mode);
  // For modes marked this way the caller's `reason` is left unwritten, even when the answer is no.
  return QuestionOf(row).query(row.classes & kModeNoReason ? nullptr : reason);
}

std::string ZEMGetDumpPath() { return g_dump_path; }

void ZEMSetDumpPath(const std::string& path) { g_dump_path = path; }

void SetRemoteCalcDumpFileDirIfEnabled(const char* directory) {
  std::string enabled;
  GetGlobalInstance()->core_config().GetKVConfig("enable_gen_remote_dump_file", &enabled);
  // Nothing but exactly "1" turns this on. The string starts out empty, so a setting that isn't
  // found leaves the directory unset.
  if (enabled == "1") ZEMRemoteCalcSetDumpFileDir(directory);
}

ZEMErrorCode_ SetRemoteCalcLogDir(const std::string& directory) {
  return ZEMRemoteCalcSetLogDir(directory);
}

}  // namespace zem
