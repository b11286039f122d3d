#pragma once

#include <cstdint>
#include <string>

#include "platform/shared_memory.h"
#include "zem/core/zemremotecalc.h"

namespace zem::remote {

// The library that a calculation process works with. Every entry may be missing.
class Module {
 public:
  // Loads the library and lets it initialise. kNotStarted when something that the record names is
  // not there.
  int Start(const _ZEMRCParam& param, ZEMRCLogFunc log, ZEMRCReportFunc report);
  // kNotStarted for a record that doesn't fit the memory.
  int SetMemory(const _ZEMRCMemInfo& info, platform::SharedMemory memory);
  // Both answer kNotStarted without their entry.
  int DoProcess(int custom_param);
  int UpdateRuntimeParam(const std::string& content);
  void End();

 private:
  template <typename Entry, size_t kSize>
  bool Find(const char (&name)[kSize], Entry& entry);

  void* library_ = nullptr;
  int (*uninit_)(void* handle) = nullptr;
  int (*do_process_)(void* handle, int custom_param, void** inputs, void** outputs) = nullptr;
  int (*update_runtime_param_)(void* handle, const char* content) = nullptr;
  void* handle_ = nullptr;
  ZEMRCLogFunc log_ = nullptr;

  platform::SharedMemory memory_;
  void* inputs_[8] = {};
  void* outputs_[8] = {};
};

}  // namespace zem::remote
