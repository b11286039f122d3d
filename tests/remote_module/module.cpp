/*
 * Plays the library that a calculation process loads, and behaves well or badly on request. Init
 * copies the record into g_param, whose text then decides whether starting and ending hang and
 * what a check answers. DoProcess chooses by number among the other behaviours. All state is
 * global, so a process holds one record at a time.
 */
#include "tests/remote_module/module.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>

#include <json/json.h>

#include "zem/core/zemremotecalc.h"

using namespace zem;
using namespace zem::test;

extern "C" {
// This module is a host as well.
int ZEMRCSStartUp(_ZEMRCParam* param, void** handle);
int ZEMRCSDoProcess(void* handle, int custom_param);
}

namespace {

constexpr int kBytes = 64;  // of each blob

_ZEMRCParam g_param;
ZEMRCLogFunc g_log;
ZEMRCReportFunc g_report;

[[noreturn]] void Hang() {
  while (true) std::this_thread::sleep_for(std::chrono::hours(1));
}

int Reverse(void** inputs, void** outputs) {
  for (int i = 0; i < 2; ++i) {
    const auto* in = static_cast<const char*>(inputs[i]);
    std::reverse_copy(in, in + kBytes, static_cast<char*>(outputs[i]));
  }
  return 0;
}

int AnswerCheck(char* answer) {
  Json::Value request;
  Json::Reader().parse(RecordText(g_param.param_text), request);
  const std::string text = request["file_path"].asString();
  if (text == "hang") Hang();
  // The caller's buffer has to offer the full 1 << 20 bytes, whatever the length of the answer.
  std::memset(answer, 'x', 1 << 20);  // whoever reads on behind the end sees it
  // For "endless" the copy is left out, so no zero ends the megabyte of x.
  if (text != "endless") std::strcpy(answer, text.c_str());
  return 0;
}

int HostAnother() {
  void* handle = nullptr;
  // Hands on the record this process was started with, so the inner process sees the same text.
  const int code = ZEMRCSStartUp(&g_param, &handle);
  return code == 0 ? ZEMRCSDoProcess(handle, kHang) : code;
}

}  // namespace

extern "C" {

ZEM_API int ZEMHWDecodeCheckEntrySetLogCallback(ZEMRCLogFunc function) {
  g_log = function;
  return 0;
}

ZEM_API int ZEMHWDecodeCheckEntrySetReport(ZEMRCReportFunc function) {
  g_report = function;
  return 0;
}

ZEM_API int ZEMHWDecodeCheckEntryInit(const _ZEMRCParam* param, void** handle) {
  g_param = *param;
  const std::string text = RecordText(param->param_text);
  if (text == kHangAtStart) Hang();
  *handle = &g_param;
  return text == kRefuse ? 7 : 0;
}

ZEM_API int ZEMHWDecodeCheckEntryUninit(void*) {
  if (RecordText(g_param.param_text) == kHangAtEnd) Hang();
  // Called without a check: the host has to set the log function first. Only g_report may be
  // missing.
  g_log(1, "released");
  return 0;
}

ZEM_API int ZEMHWDecodeCheckEntryDoProcess(void* handle, int custom_param, void** inputs,
                                           void** outputs) {
  if (handle != &g_param) return 1;
  switch (custom_param) {
    case 0:
      return AnswerCheck(static_cast<char*>(outputs[0]));
    case kReverse:
      return Reverse(inputs, outputs);
    case kTalk: {
      const char* keys[] = {"one", "two"};
      const char* values[] = {"1", ""};
      g_log(2, "a line\r\n");
      if (g_report) g_report("an event", keys, values, 2);
      return 0;
    }
    case kHang:
      // Does not return, so control cannot run into the next case.
      Hang();
    case kCrash:
      std::abort();
    case kHostAnother:
      return HostAnother();
    default:
      // 107 gives 7, so a test can ask for a particular code.
      return custom_param - kAnswer;
  }
}

ZEM_API int ZEMHWDecodeCheckEntryUpdateRuntimeParam(void*, const char* content) {
  // The length shows the caller that the whole text arrived.
  return static_cast<int>(std::strlen(content));
}

}  // extern "C"
