/*
 * Carries messages over Unix sockets that keep each message whole, so one sendmsg on one side is
 * one recvmsg on the other. A channel starts as half of a connected pair, or through a listener
 * whose system-chosen name the other process hands to Open; there both sides check that the peer
 * runs as the same user. Receive waits, asks for the next message's length and takes the message
 * in a separate call, so one thread at a time may receive on a channel.
 */
#include "platform/message_channel.h"

#include <fcntl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstring>

#include "platform/process.h"
#include "platform/wait_linux.h"

namespace zem::platform {
namespace {

constexpr int kSocketType = SOCK_SEQPACKET | SOCK_CLOEXEC;

// Room for one handle beside a message.
union HandleSpace {
  // This member gives the space the alignment that a cmsghdr needs, the other one its padded size.
  cmsghdr header;
  char bytes[CMSG_SPACE(sizeof(int))];
};

Handle TakeHandle(msghdr& message) {
  const cmsghdr* header = CMSG_FIRSTHDR(&message);
  if (!header || header->cmsg_level != SOL_SOCKET || header->cmsg_type != SCM_RIGHTS ||
      header->cmsg_len != CMSG_LEN(sizeof(int))) {
    return Handle();
  }
  int handle;
  std::memcpy(&handle, CMSG_DATA(header), sizeof(handle));
  return Handle(handle);
}

// Of the process that has connected, or of the one that listens.
bool IsSameUser(const Handle& handle) {
  ucred peer{};
  socklen_t size = sizeof(peer);
  return getsockopt(handle.value(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == geteuid();
}

}  // namespace

std::pair<MessageChannel, MessageChannel> MessageChannel::Pair() {
  int handles[2] = {-1, -1};
  socketpair(AF_UNIX, kSocketType, 0, handles);
  return {MessageChannel(Handle(handles[0])), MessageChannel(Handle(handles[1]))};
}

MessageChannel MessageChannel::Open(const std::string& name) {
  if (name == kInherited) {
    Handle inherited(kInheritedHandle);
    // The number came through dup2, which leaves a copy open across exec. Without the flag,
    // programs started from here would hold the channel open after this process has ended.
    fcntl(inherited.value(), F_SETFD, FD_CLOEXEC);
    return MessageChannel(std::move(inherited));
  }
  // The name lies behind a zero: it is no file's.
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  if (name.empty() || name.size() >= sizeof(address.sun_path)) return {};
  name.copy(address.sun_path + 1, name.size());
  // Such a name has no end mark: its length counts, and surplus zeros would name another listener.
  // Five characters give 2 + 1 + 5 = 8.
  const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
  Handle handle(socket(AF_UNIX, kSocketType, 0));
  if (connect(handle.value(), reinterpret_cast<sockaddr*>(&address), size) != 0) return {};
  // Once a host has given up, anybody can take its listener's name.
  if (!IsSameUser(handle)) return {};
  return MessageChannel(std::move(handle));
}

bool MessageChannel::Send(std::string_view message, const SharedMemory* memory) const {
  if (message.empty() || message.size() > kMaxSize) return false;
  iovec part{const_cast<char*>(message.data()), message.size()};
  msghdr parts{};
  parts.msg_iov = &part;
  parts.msg_iovlen = 1;
  HandleSpace space{};
  if (memory) {
    parts.msg_control = &space;
    parts.msg_controllen = sizeof(space);
    space.header.cmsg_level = SOL_SOCKET;
    space.header.cmsg_type = SCM_RIGHTS;
    space.header.cmsg_len = CMSG_LEN(sizeof(int));
    // The receiver gets a duplicate of its own, so this side may let go of the memory once the
    // message is sent.
    const int handle = memory->handle_.value();
    std::memcpy(CMSG_DATA(&space.header), &handle, sizeof(handle));
  }
  ssize_t sent;
  // An interrupted call has sent nothing, since a message goes whole or not at all, so repeating
  // it makes no duplicate.
  do {
    sent = sendmsg(handle_.value(), &parts, MSG_NOSIGNAL);
  } while (sent < 0 && errno == EINTR);
  return sent == static_cast<ssize_t>(message.size());
}

Arrival MessageChannel::Receive(std::string& message, Deadline deadline,
                                SharedMemory* memory) const {
  if (!handle_) return Arrival::kClosed;
  pollfd entry{handle_.value(), POLLIN, 0};
  if (!WaitForAny({&entry, 1}, deadline)) return Arrival::kTimedOut;
  // Nobody sends empty messages, so 0 is the end.
  const ssize_t size = recv(handle_.value(), nullptr, 0, MSG_PEEK | MSG_TRUNC);
  // MSG_TRUNC tells the true length although there is no buffer, and MSG_PEEK leaves the message
  // queued: with 300 bytes waiting, this is 300.
  if (size <= 0 || size > static_cast<ssize_t>(kMaxSize)) return Arrival::kClosed;
  message.resize(size);

  iovec part{message.data(), message.size()};
  msghdr parts{};
  parts.msg_iov = &part;
  parts.msg_iovlen = 1;
  HandleSpace space{};
  if (memory) {
    parts.msg_control = &space;
    parts.msg_controllen = sizeof(space);
  }
  if (recvmsg(handle_.value(), &parts, MSG_CMSG_CLOEXEC) != size) return Arrival::kClosed;
  if (memory) {
    // When no handle came along, `*memory` keeps what it held.
    if (Handle handle = TakeHandle(parts)) *memory = SharedMemory(std::move(handle));
  }
  return Arrival::kMessage;
}

// Unlike closing the descriptor, this wakes waiting threads and leaves the number taken, so it
// can't come to mean another file under them.
void MessageChannel::Close() const { shutdown(handle_.value(), SHUT_RDWR); }

void MessageChannel::WaitForClose() const {
  // Asked for no events, poll still reports a hang-up, so waiting messages don't end the wait.
  pollfd entry{handle_.value(), 0, 0};
  WaitForAny({&entry, 1}, kNever);
}

MessageListener::MessageListener() : handle_(socket(AF_UNIX, kSocketType, 0)) {
  // Bound to nothing, the system invents a name.
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  auto* const bound = reinterpret_cast<sockaddr*>(&address);
  socklen_t size = sizeof(address);
  constexpr socklen_t kNameless = offsetof(sockaddr_un, sun_path);
  // The order counts: binding makes the name that getsockname reads. After a failure the name
  // stays empty, which Open refuses.
  if (bind(handle_.value(), bound, kNameless) != 0 || listen(handle_.value(), 4) != 0 ||
      getsockname(handle_.value(), bound, &size) != 0 || size <= kNameless + 1) {
    return;
  }
  name_.assign(address.sun_path + 1, size - kNameless - 1);
}

MessageChannel MessageListener::Accept(Deadline deadline, const Process& process) const {
  while (Deadline::clock::now() < deadline) {
    pollfd entries[] = {{handle_.value(), POLLIN, 0}, {process.handle().value(), POLLIN, 0}};
    // When only the process has ended, the listener's revents are 0. A connection made before that
    // is still taken.
    if (!WaitForAny(entries, deadline) || entries[0].revents != POLLIN) return {};
    Handle handle(accept4(handle_.value(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!handle) return {};
    // Another user's connection is dropped, and the wait goes on towards the same deadline.
    if (IsSameUser(handle)) return MessageChannel(std::move(handle));
  }
  return {};
}

}  // namespace zem::platform
