/*
 * Runs a small TCP server on a thread of its own. The constructor opens the port and starts the
 * thread, which accepts a connection, hands it to the given function and closes it before it takes
 * the next. The destructor stops accepting and waits for the thread, so a function that is still
 * serving holds it up.
 */
#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <utility>

// For tests: a server on 127.0.0.1 that answers one connection after the other as a function says.
namespace zem::platform {

class LoopbackServer {
 public:
  // Borrows the socket, which Run closes after the function returns: it must not be kept beyond
  // that.
  class Connection {
   public:
    explicit Connection(int handle) : handle_(handle) {}

    // The request with as much body as it announces.
    std::string ReadRequest() {
      std::string request;
      // Unknown until the blank line behind the headers has arrived, so the loop keeps receiving.
      size_t wanted = std::string::npos;
      char received[4096];
      while (request.size() < wanted) {
        const ssize_t count = recv(handle_, received, sizeof(received), 0);
        // The client closed or the socket failed: the caller gets what has come so far.
        if (count <= 0) break;
        request.append(received, count);
        const size_t body = request.find("\r\n\r\n");
        const size_t length = request.find("Content-Length: ");
        if (body != std::string::npos) wanted = body + 4 + std::stoul(request.substr(length + 16));
      }
      return request;
    }
    // False once the client has closed.
    bool Write(const std::string& text) {
      // Without MSG_NOSIGNAL, writing to a closed connection would raise SIGPIPE and end the test
      // process.
      return send(handle_, text.data(), text.size(), MSG_NOSIGNAL) >= 0;
    }
    void WaitForClose() {
      char received[4096];
      while (recv(handle_, received, sizeof(received), 0) > 0) continue;
    }

   private:
    int handle_;
  };

  explicit LoopbackServer(std::function<void(Connection&)> serve) : serve_(std::move(serve)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof(address);
    bind(handle_, reinterpret_cast<sockaddr*>(&address), size);
    listen(handle_, 16);
    // The address asked for port 0, so the system chose a free one, which is read back here for
    // url().
    getsockname(handle_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // Comes last, as Run uses the listening socket. Clients can connect once the constructor
    // returns.
    thread_ = std::thread([this] { Run(); });
  }
  ~LoopbackServer() {
    shutdown(handle_, SHUT_RDWR);  // ends the accept
    thread_.join();
    // Only after the join, so that the thread can't use a number that the system has given away
    // again.
    close(handle_);
  }

  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }
  int connection_count() const { return connection_count_; }

 private:
  void Run() {
    for (int handle; (handle = accept(handle_, nullptr, nullptr)) >= 0;) {
      // Counted before serving, and atomic because the test reads it from another thread.
      ++connection_count_;
      Connection connection(handle);
      serve_(connection);
      close(handle);
    }
  }

  const std::function<void(Connection&)> serve_;
  const int handle_ = socket(AF_INET, SOCK_STREAM, 0);
  int port_ = 0;
  std::atomic<int> connection_count_{0};
  std::thread thread_;
};

}  // namespace zem::platform
