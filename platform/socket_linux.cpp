#include <netdb.h>
#include <sys/socket.h>

#include <cerrno>
#include <memory>

#include "platform/socket.h"
#include "platform/wait_linux.h"

namespace zem::platform {

Socket::Socket(const std::string& host, const std::string& port, Timeout timeout) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), port.c_str(), &hints, &found) != 0) return;
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> address(found, freeaddrinfo);

  handle_ = Handle(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, IPPROTO_TCP));
  if (!handle_) return;
  if (connect(handle_.value(), address->ai_addr, address->ai_addrlen) != 0) {
    if (errno != EINPROGRESS || !Wait(POLLOUT, timeout)) return;
    int error = 0;
    socklen_t size = sizeof(error);
    if (getsockopt(handle_.value(), SOL_SOCKET, SO_ERROR, &error, &size) != 0 || error != 0) return;
  }
  connected_ = true;
}

int64_t Socket::Send(const void* data, size_t size, Timeout timeout) {
  return Wait(POLLOUT, timeout) ? send(handle_.value(), data, size, MSG_NOSIGNAL) : -1;
}

int64_t Socket::Receive(void* buffer, size_t size, Timeout timeout) {
  return Wait(POLLIN, timeout) ? recv(handle_.value(), buffer, size, 0) : -1;
}

bool Socket::Wait(short events, Timeout timeout) {
  pollfd entry{handle_.value(), events, 0};
  return WaitForAny({&entry, 1}, After(timeout));
}

}  // namespace zem::platform
