#include <map>
#include <memory>
#include <thread>
#include <vector>

#include "remote/remote_process.h"

// What hosts of calculation processes load: the functions of zem::RemoteDllHolder.
namespace zem::remote {
namespace {

struct Client {
  std::mutex mutex;
  bool enabled = true;
  std::string log_dir;
  std::string dump_dir;
  // By handle. Handles are never given twice, so an old one can't reach a new process.
  std::map<uintptr_t, std::shared_ptr<RemoteProcess>> processes;
  uintptr_t last_handle = 0;
};

Client& TheClient() {
  static Client& client = *new Client;  // like the settings
  return client;
}

// Hosts may be written in anything.
template <typename Body>
int Guarded(Body body) {
  try {
    return body();
  } catch (...) {
    return kNoMemory;
  }
}

std::shared_ptr<RemoteProcess> Find(void* handle) {
  Client& client = TheClient();
  const std::lock_guard lock(client.mutex);
  const auto found = client.processes.find(reinterpret_cast<uintptr_t>(handle));
  return found == client.processes.end() ? nullptr : found->second;
}

template <typename Body>
int WithProcess(void* handle, Body body) {
  return Guarded([&] {
    const std::shared_ptr<RemoteProcess> process = Find(handle);
    return process ? body(*process) : kNotStarted;
  });
}

int Create(const _ZEMRCParam* param, void** handle) {
  if (!param || !handle) return kNotStarted;
  Client& client = TheClient();
  const auto complete = std::make_unique<_ZEMRCParam>(*param);  // large for a stack
  {
    const std::lock_guard lock(client.mutex);
    if (!client.enabled) return kNotStarted;
    SetRecordText(complete->log_dir, client.log_dir);
    SetRecordText(complete->dump_dir, client.dump_dir);
  }
  const auto process = std::make_shared<RemoteProcess>();
  const int code = process->Create(*complete);
  if (code != 0) return code;
  const std::lock_guard lock(client.mutex);
  client.processes.emplace(++client.last_handle, process);
  *handle = reinterpret_cast<void*>(client.last_handle);
  return 0;
}

int Destroy(void* handle) {
  Client& client = TheClient();
  std::unique_lock lock(client.mutex);
  const auto removed = client.processes.extract(reinterpret_cast<uintptr_t>(handle));
  lock.unlock();
  if (removed.empty()) return handle ? kNotStarted : 0;
  removed.mapped()->End();
  return 0;
}

// Each one that hangs takes its whole time of grace.
void EndSideBySide(const std::vector<std::shared_ptr<RemoteProcess>>& processes) {
  std::vector<std::jthread> threads;
  for (const std::shared_ptr<RemoteProcess>& process : processes) {
    const auto end = [&process] {
      Guarded([&] {
        process->End();
        return 0;
      });
    };
    try {
      threads.emplace_back(end);
    } catch (const std::exception&) {
      end();  // no thread to be had
    }
  }
}

int SetDirectory(std::string Client::*member, size_t field_size, const char* directory) {
  const std::string text = directory ? directory : "";
  if (text.size() >= field_size) return kNotStarted;
  const std::lock_guard lock(TheClient().mutex);
  TheClient().*member = text;
  return 0;
}

}  // namespace
}  // namespace zem::remote

using namespace zem;
using namespace zem::remote;

extern "C" {

ZEM_API int ZEMRCSStartUpAsync(_ZEMRCParam* param, void** handle) {
  return Guarded([&] { return Create(param, handle); });
}

ZEM_API int ZEMRCSStartUp(_ZEMRCParam* param, void** handle) {
  return Guarded([&] {
    void* made = nullptr;
    int code = Create(param, handle ? &made : nullptr);
    if (code != 0) return code;
    code = WithProcess(made, [](RemoteProcess& process) { return process.WaitUntilStarted(); });
    if (code == 0) {
      *handle = made;
    } else {
      Destroy(made);
    }
    return code;
  });
}

ZEM_API int ZEMRCSIsInited(void* handle, _ZEMRCInitState* state) {
  if (!state) return kNotStarted;
  *state = ZEMRC_NOT_STARTED;
  return WithProcess(handle, [&](RemoteProcess& process) {
    *state = process.PollState();
    return 0;
  });
}

ZEM_API int ZEMRCUpdateMemoryInfo(void* handle, _ZEMRCMemInfo* info) {
  if (!info) return kNotStarted;
  return WithProcess(handle, [&](RemoteProcess& process) { return process.ShareMemory(*info); });
}

ZEM_API int ZEMRCSDestroy(void* handle) {
  return Guarded([&] { return Destroy(handle); });
}

ZEM_API int ZEMRCSDoProcess(void* handle, int custom_param) {
  return WithProcess(handle,
                     [&](RemoteProcess& process) { return process.DoProcess(custom_param); });
}

ZEM_API int ZEMRCSSetDoProcessTimeout(void* handle, int milliseconds) {
  return WithProcess(handle, [&](RemoteProcess& process) {
    process.set_timeout(milliseconds);
    return 0;
  });
}

ZEM_API int ZEMRCGetSharedMemPtr(void* handle, void** memory) {
  if (!memory) return kNotStarted;
  return WithProcess(handle, [&](RemoteProcess& process) {
    *memory = process.memory();
    return *memory ? 0 : kNoMemory;
  });
}

ZEM_API int ZEMRCUpdateRuntimeParam(void* handle, _ZEMRCRuntimeParam* param) {
  if (!param) return kNotStarted;
  return WithProcess(handle, [&](RemoteProcess& process) {
    return process.UpdateRuntimeParam(RecordText(param->content));
  });
}

ZEM_API int ZEMRCSetLogFunc(ZEMRCLogFunc function) {
  Settings().log = function;
  return 0;
}

ZEM_API int ZEMRCSetDumpFileDir(const char* directory) {
  return Guarded(
      [&] { return SetDirectory(&Client::dump_dir, sizeof(_ZEMRCParam::dump_dir), directory); });
}

ZEM_API int ZEMRCSetEnable(bool enable) {
  const std::lock_guard lock(TheClient().mutex);
  TheClient().enabled = enable;
  return 0;
}

ZEM_API int ZEMRCSetReportCallback(ZEMRCReportFunc function) {
  Settings().report = function;
  return 0;
}

ZEM_API int ZEMRCSetProcCreateTimeout(int milliseconds) {
  Settings().create_timeout = milliseconds;
  return 0;
}

ZEM_API int ZEMRCSetCustomProcessGenerator(ZEMRemoteProcessGenerator generator) {
  Settings().generator = generator;
  return 0;
}

ZEM_API bool ZEMRCIsSetCustomProcessGenerator(ZEMRemoteProcessGenerator* generator) {
  const ZEMRemoteProcessGenerator set = Settings().generator;
  if (generator) *generator = set;
  return set != nullptr;
}

// The handles stay good for ZEMRCSDestroy, and so does the memory that their owners may still
// touch.
ZEM_API void ZEMRCFinalDestroy() {
  Guarded([] {
    Client& client = TheClient();
    std::vector<std::shared_ptr<RemoteProcess>> processes;
    {
      const std::lock_guard lock(client.mutex);
      for (const auto& [handle, process] : client.processes) processes.push_back(process);
    }
    EndSideBySide(processes);
    return 0;
  });
}

ZEM_API int ZEMRCSetLogFileDir(const char* directory) {
  return Guarded(
      [&] { return SetDirectory(&Client::log_dir, sizeof(_ZEMRCParam::log_dir), directory); });
}

}  // extern "C"
