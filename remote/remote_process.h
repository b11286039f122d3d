#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

#include "platform/message_channel.h"
#include "platform/process.h"
#include "remote/protocol.h"

namespace zem::remote {

// What the host has set for all processes.
struct HostSettings {
  std::atomic<ZEMRCLogFunc> log{nullptr};
  std::atomic<ZEMRCReportFunc> report{nullptr};
  std::atomic<ZEMRemoteProcessGenerator> generator{nullptr};
  std::atomic<int> create_timeout{0};  // milliseconds; 0 or less: the usual time
};
HostSettings& Settings();

// A calculation process, seen from the host. Any thread may call; one call waits for the other. A
// process that dies or takes too long is ended at once and answers kDied from then on.
class RemoteProcess {
 public:
  ~RemoteProcess() { End(); }

  // Makes the process and tells it to start. Later calls wait until it has, and answer its code if
  // it could not.
  int Create(const _ZEMRCParam& param);
  int WaitUntilStarted();
  _ZEMRCInitState PollState();

  int ShareMemory(const _ZEMRCMemInfo& info);
  uint8_t* memory() const { return memory_.data(); }
  int DoProcess(int custom_param) { return Ask(Kind::kDoProcess, custom_param); }
  int UpdateRuntimeParam(const std::string& text) { return Ask(Kind::kRuntimeParam, 0, text); }
  // For each later call; 0 or less: as long as it takes.
  void set_timeout(int milliseconds) { timeout_ = milliseconds; }

  // Lets the process release what it has, and sees to its end. A call that still runs is broken
  // off. The memory stays until this object goes.
  void End();

 private:
  int Connect(platform::Deadline deadline);
  int Ask(Kind kind, int32_t value, std::string_view body = {},
          const platform::SharedMemory* memory = nullptr);
  int StartCode();
  // The answer to the last command, unless the deadline comes first.
  std::optional<int> NextAnswer(platform::Deadline deadline);
  int WaitForAnswer(platform::Deadline deadline);
  int TimeOut();
  void Reap(platform::Deadline deadline);

  std::mutex mutex_;
  platform::Process process_;
  platform::MessageChannel channel_;
  platform::SharedMemory memory_;
  platform::Deadline start_deadline_ = platform::kNever;
  std::optional<int> start_code_;  // once it is known
  bool ended_ = false;
  std::atomic<int> timeout_{0};
};

}  // namespace zem::remote
