#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

#include "platform/deadline.h"
#include "platform/handle.h"
#include "platform/shared_memory.h"

namespace zem::platform {

class Process;

enum class Arrival { kMessage, kTimedOut, kClosed };

// Carries whole messages between two processes of this machine. A process that ends closes it, and
// writing to a closed one raises no signal.
class MessageChannel {
 public:
  static constexpr size_t kMaxSize = 64 << 10;
  // What Open takes in a process that was started with a channel.
  static constexpr char kInherited[] = "inherited";
  static constexpr int kInheritedHandle = 3;

  MessageChannel() = default;  // closed
  explicit MessageChannel(Handle handle) : handle_(std::move(handle)) {}
  static std::pair<MessageChannel, MessageChannel> Pair();
  // kInherited, or the name of a listener; closed when another user listens there.
  static MessageChannel Open(const std::string& name);

  explicit operator bool() const { return static_cast<bool>(handle_); }
  const Handle& handle() const { return handle_; }
  // Any thread may send. Waits while the other side has much to read; false when it has closed or
  // the message is empty or too large.
  bool Send(std::string_view message, const SharedMemory* memory = nullptr) const;
  // Takes memory that came with the message only where it is asked for.
  Arrival Receive(std::string& message, Deadline deadline, SharedMemory* memory = nullptr) const;
  // Closed for both sides, also for a thread that just waits for a message.
  void Close() const;
  // Returns when the other side has closed. Messages stay where they are.
  void WaitForClose() const;

 private:
  Handle handle_;
};

// Where a process that somebody else starts finds this one.
class MessageListener {
 public:
  MessageListener();

  const std::string& name() const { return name_; }
  // The first connection by the same user; closed when there is none before the deadline or before
  // `process` has ended.
  MessageChannel Accept(Deadline deadline, const Process& process) const;

 private:
  Handle handle_;
  std::string name_;
};

}  // namespace zem::platform
