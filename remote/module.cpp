#include "remote/module.h"

#include <algorithm>
#include <utility>

#include "platform/platform.h"
#include "remote/protocol.h"

namespace zem::remote {
namespace {

constexpr int kError = 3;  // a log level

}  // namespace

template <typename Entry, size_t kSize>
bool Module::Find(const char (&name)[kSize], Entry& entry) {
  const std::string text = RecordText(name);
  if (text.empty()) return true;
  entry = reinterpret_cast<Entry>(platform::FindSymbol(library_, text.c_str()));
  if (!entry) log_(kError, ("the library has no " + text).c_str());
  return entry != nullptr;
}

int Module::Start(const _ZEMRCParam& param, ZEMRCLogFunc log, ZEMRCReportFunc report) {
  log_ = log;
  const std::string name = RecordText(param.module_name);
  library_ = platform::OpenLibrary(name);
  if (!library_) {
    log(kError, ("can't load " + name).c_str());
    return kNotStarted;
  }
  int (*set_log)(ZEMRCLogFunc) = nullptr;
  int (*set_report)(ZEMRCReportFunc) = nullptr;
  int (*init)(const _ZEMRCParam*, void**) = nullptr;
  if (!Find(param.entry_set_log_callback, set_log) || !Find(param.entry_set_report, set_report) ||
      !Find(param.entry_init, init) || !Find(param.entry_uninit, uninit_) ||
      !Find(param.entry_do_process, do_process_) ||
      !Find(param.entry_update_runtime_param, update_runtime_param_)) {
    return kNotStarted;
  }
  if (set_log) set_log(log);
  if (set_report) set_report(report);
  return init ? init(&param, &handle_) : 0;
}

int Module::SetMemory(const _ZEMRCMemInfo& info, platform::SharedMemory memory) {
  if (!IsSound(info) || info.input_bytes + info.output_bytes > memory.size()) return kNotStarted;
  memory_ = std::move(memory);
  std::ranges::fill(inputs_, nullptr);
  std::ranges::fill(outputs_, nullptr);
  for (int i = 0; i < info.input_count; ++i) inputs_[i] = memory_.data() + info.input_offsets[i];
  for (int i = 0; i < info.output_count; ++i) outputs_[i] = memory_.data() + info.output_offsets[i];
  return 0;
}

int Module::DoProcess(int custom_param) {
  return do_process_ ? do_process_(handle_, custom_param, inputs_, outputs_) : kNotStarted;
}

int Module::UpdateRuntimeParam(const std::string& content) {
  return update_runtime_param_ ? update_runtime_param_(handle_, content.c_str()) : kNotStarted;
}

void Module::End() {
  if (uninit_) uninit_(handle_);
}

}  // namespace zem::remote
