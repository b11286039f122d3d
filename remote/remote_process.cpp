#include "remote/remote_process.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>

#include "platform/platform.h"

namespace zem::remote {
namespace {

using platform::After;
using platform::Arrival;
using platform::Deadline;
using std::chrono::milliseconds;

constexpr milliseconds kCreateTimeout{10000};
constexpr milliseconds kGrace{3000};  // to release everything and end
constexpr int kError = 3;             // a log level

void Log(const std::string& line) {
  if (const ZEMRCLogFunc log = Settings().log) log(kError, line.c_str());
}

void ForwardReport(const Message& message) {
  const ZEMRCReportFunc report = Settings().report;
  const std::vector<const char*> texts = UnpackTexts(message.body);
  if (!report || message.value < 0 || texts.size() != 1 + 2 * static_cast<size_t>(message.value)) {
    return;
  }
  std::vector<const char*> keys;
  std::vector<const char*> values;
  for (size_t i = 1; i < texts.size(); i += 2) {
    keys.push_back(texts[i]);
    values.push_back(texts[i + 1]);
  }
  report(texts[0], keys.data(), values.data(), message.value);
}

}  // namespace

// Never freed: a host's static destructors still end engines.
HostSettings& Settings() {
  static HostSettings& settings = *new HostSettings;
  return settings;
}

int RemoteProcess::Create(const _ZEMRCParam& param) {
  // Probes look at the device while they start, so their time-out counts here already.
  const bool is_probe = param.entry_set_report[0] != '\0';
  if (is_probe && param.option > 0) start_deadline_ = After(milliseconds(param.option));
  const int timeout = Settings().create_timeout;
  const Deadline created = After(timeout > 0 ? milliseconds(timeout) : kCreateTimeout);
  int code = Connect(std::min(created, start_deadline_));
  if (code == 0 && !Send(channel_, Kind::kStart, 0, AsBody(param))) code = kDied;
  return code;
}

int RemoteProcess::Connect(Deadline deadline) {
  const std::filesystem::path directory = std::filesystem::absolute(platform::OwnDirectory());
  const std::string program = directory / platform::NativeFileName("ZemExternal.exe");
  if (const ZEMRemoteProcessGenerator generator = Settings().generator) {
    const platform::MessageListener listener;
    const std::string folder = std::filesystem::current_path();
    void* id = nullptr;
    if (generator(program.c_str(), listener.name().c_str(), folder.c_str(), &id) != 0) {
      Log("the host could not start " + program);
      return kNotStarted;
    }
    process_ = platform::Process(reinterpret_cast<intptr_t>(id));
    channel_ = listener.Accept(deadline, process_);
    if (!channel_ && Deadline::clock::now() >= deadline) return TimeOut();
  } else {
    auto [ours, theirs] = platform::MessageChannel::Pair();
    if (ours) {
      process_ = platform::Process(program, platform::MessageChannel::kInherited, theirs);
    }
    if (!process_) {
      Log("can't start " + program + ": " + std::strerror(errno));
      return kNotStarted;
    }
    channel_ = std::move(ours);
  }
  return WaitForAnswer(deadline);
}

int RemoteProcess::WaitUntilStarted() {
  const std::lock_guard lock(mutex_);
  return StartCode();
}

int RemoteProcess::StartCode() {
  if (!start_code_) start_code_ = WaitForAnswer(start_deadline_);
  return *start_code_;
}

_ZEMRCInitState RemoteProcess::PollState() {
  const std::lock_guard lock(mutex_);
  if (!start_code_) {
    start_code_ = Deadline::clock::now() < start_deadline_ ? NextAnswer(After(milliseconds(1)))
                                                           : WaitForAnswer(start_deadline_);
  }
  if (!start_code_) return ZEMRC_STARTING;
  return *start_code_ == 0 ? ZEMRC_INITED : ZEMRC_INIT_FAILED;
}

int RemoteProcess::ShareMemory(const _ZEMRCMemInfo& info) {
  if (!IsSound(info)) return kNotStarted;
  platform::SharedMemory memory(std::max<uint64_t>(info.input_bytes + info.output_bytes, 1));
  if (!memory.data()) return kNoMemory;
  const int code = Ask(Kind::kMemory, 0, AsBody(info), &memory);
  if (code == 0) memory_ = std::move(memory);
  return code;
}

int RemoteProcess::Ask(Kind kind, int32_t value, std::string_view body,
                       const platform::SharedMemory* memory) {
  const std::lock_guard lock(mutex_);
  if (const int code = StartCode(); code != 0) return code;
  if (ended_) return kDied;
  const int timeout = timeout_;
  const Deadline deadline = timeout > 0 ? After(milliseconds(timeout)) : platform::kNever;
  Send(channel_, kind, value, body, memory);  // a process that is gone shows in the answer
  return WaitForAnswer(deadline);
}

std::optional<int> RemoteProcess::NextAnswer(Deadline deadline) {
  Message message;
  do {
    const Arrival arrival = Receive(channel_, deadline, message);
    if (arrival == Arrival::kTimedOut) return std::nullopt;
    if (arrival == Arrival::kClosed) {
      channel_.Close();  // it may only have broken the rules
      Reap(After(kGrace));
      return kDied;
    }
    if (message.kind == Kind::kAnswer) return message.value;
    if (message.kind == Kind::kReport) ForwardReport(message);
    const ZEMRCLogFunc log = Settings().log;
    if (message.kind == Kind::kLog && log) log(message.value, message.body.c_str());
  } while (Deadline::clock::now() < deadline);  // however much it has to say
  return std::nullopt;
}

int RemoteProcess::WaitForAnswer(Deadline deadline) {
  const std::optional<int> answer = NextAnswer(deadline);
  return answer ? *answer : TimeOut();
}

int RemoteProcess::TimeOut() {
  Log("the calculation process took too long and is stopped");
  process_.Kill();
  Reap(After(kGrace));
  return kTimedOut;
}

void RemoteProcess::Reap(Deadline deadline) {
  ended_ = true;
  int code = 0;
  if (!process_.WaitForEnd(deadline, &code)) {
    process_.Kill();
    process_.WaitForEnd(After(kGrace), &code);
  }
  if (code != 0) Log("the calculation process ended with code " + std::to_string(code));
  channel_.Close();
}

void RemoteProcess::End() {
  std::unique_lock lock(mutex_, std::try_to_lock);
  if (!lock) {
    channel_.Close();  // the call that runs sees it
    lock.lock();
  }
  if (ended_) return;
  const Deadline deadline = After(kGrace);
  if (start_code_ == 0 && Send(channel_, Kind::kEnd, 0)) {
    NextAnswer(deadline);
  } else {
    channel_.Close();
  }
  Reap(deadline);
}

}  // namespace zem::remote
