#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "platform/crash_report.h"
#include "platform/platform.h"
#include "platform/process.h"
#include "remote/module.h"
#include "remote/protocol.h"

// The calculation process. It has one host, does what that asks, and ends with it.
namespace zem::remote {
namespace {

// The functions below reach the host from any thread of the library, also while the process ends.
platform::MessageChannel& Host() {
  static platform::MessageChannel& host = *new platform::MessageChannel;
  return host;
}

struct LogFile {
  std::mutex mutex;
  std::ofstream stream;
};
LogFile& TheLogFile() {
  static LogFile& file = *new LogFile;
  return file;
}

void Log(int level, const char* text) {
  std::string_view line = text;
  line = line.substr(0, std::min(line.find_last_not_of("\r\n") + 1, kMaxBody));
  {
    const std::lock_guard lock(TheLogFile().mutex);
    if (TheLogFile().stream.is_open()) TheLogFile().stream << line << std::endl;
  }
  Send(Host(), Kind::kLog, level, line);
}

void Report(const char* event, const char** keys, const char** values, int count) {
  std::vector<std::string_view> texts{event};
  for (int i = 0; i < count; ++i) {
    texts.push_back(keys[i]);
    texts.push_back(values[i]);
  }
  Send(Host(), Kind::kReport, count, PackTexts(texts));
}

int Start(const _ZEMRCParam& param, Module& module) {
  const std::string id = std::to_string(platform::CurrentThreadId());
  const std::string log_dir = RecordText(param.log_dir);
  const std::string dump_dir = RecordText(param.dump_dir);
  const std::string tag = RecordText(param.remote_tag);
  if (!dump_dir.empty()) platform::ReportCrashesTo(dump_dir + "/ZemExternal_" + id + ".txt");
  const std::string log_file = log_dir + "/ZemExternal.log";
  std::error_code error;
  // Opening a pipe that somebody put there would wait for ever.
  if (!log_dir.empty() && !std::filesystem::is_fifo(log_file, error)) {
    TheLogFile().stream.open(log_file, std::ios::app);
  }
  if (!tag.empty()) platform::SetCurrentThreadName(tag);
  return module.Start(param, Log, Report);
}

int Run(const Message& command, platform::SharedMemory memory, Module& module) {
  switch (command.kind) {
    case Kind::kStart: {
      _ZEMRCParam param;
      return FromBody(command.body, param) ? Start(param, module) : kNotStarted;
    }
    case Kind::kMemory: {
      _ZEMRCMemInfo info;
      return FromBody(command.body, info) ? module.SetMemory(info, std::move(memory)) : kNotStarted;
    }
    case Kind::kDoProcess:
      return module.DoProcess(command.value);
    case Kind::kRuntimeParam:
      return module.UpdateRuntimeParam(command.body);
    case Kind::kEnd:
      module.End();
      return 0;
    default:
      return kNotStarted;
  }
}

void Serve() {
  Module module;
  Message command;
  while (command.kind != Kind::kEnd) {
    platform::SharedMemory memory;
    const platform::Arrival arrival = Receive(Host(), platform::kNever, command, &memory);
    if (arrival != platform::Arrival::kMessage) return;
    Send(Host(), Kind::kAnswer, Run(command, std::move(memory), module));
  }
}

}  // namespace
}  // namespace zem::remote

int main(int argc, char** argv) {
  using namespace zem::remote;
  zem::platform::IgnoreRequestsToEnd();
  if (argc == 2) Host() = zem::platform::MessageChannel::Open(argv[1]);
  if (!Send(Host(), Kind::kAnswer, 0)) {
    std::fputs("This program is started by liboffload_bridge.\n", stderr);
    return 1;
  }
  // A host that is gone ends the process also in the middle of its work.
  std::thread([] {
    Host().WaitForClose();
    std::_Exit(0);
  }).detach();
  Serve();
}
