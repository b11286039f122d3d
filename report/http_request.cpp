/*
 * Splits an address into scheme, host, port and path once, then makes each exchange on a new
 * connection: connect, send the whole request, and feed what arrives to an HttpResponseParser
 * until it wants no more. One deadline, fixed before connecting, covers these steps. A scheme
 * other than http, or a connection or send that fails, gives the default response with status 0.
 */
#include "report/http_request.h"

#include <algorithm>

#include "platform/socket.h"

namespace zreport {

using Clock = std::chrono::steady_clock;
using Timeout = zem::platform::Socket::Timeout;

HttpRequest::HttpRequest(const std::string& url, bool stop_after_status, Limits limits)
    : host_(url), stop_after_status_(stop_after_status), limits_(limits) {
  // From h:81/p?q#f come host h, port 81 and path /p?q, while the scheme stays http. The path is
  // cut off before the colon is looked for, as a path may hold colons too.
  if (const size_t end = host_.find("://"); end != std::string::npos) {
    scheme_ = host_.substr(0, end);
    host_.erase(0, end + 3);
  }
  host_ = host_.substr(0, host_.find('#'));
  if (const size_t slash = host_.find('/'); slash != std::string::npos) {
    path_ = host_.substr(slash);
    host_.resize(slash);
  }
  if (const size_t colon = host_.find(':'); colon != std::string::npos) {
    port_ = host_.substr(colon + 1);
    host_.resize(colon);
  }
}

HttpResponse HttpRequest::SendRequest(const std::string& method,
                                      const std::vector<std::string>& headers,
                                      const std::string& body) const {
  if (scheme_ != "http") return {};
  std::string request = method + " " + path_ + " HTTP/1.1\r\n";
  for (const std::string& header : headers) request += header + "\r\n";
  request += "Host: " + host_ + "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n";
  request += body;

  const Clock::time_point end = Clock::now() + limits_.whole;
  const auto timeout = [&] {
    // Rounded up, so that a last 0.4 ms counts as 1 ms and not as 0.
    return std::min(limits_.step, std::chrono::ceil<Timeout>(end - Clock::now()));
  };
  zem::platform::Socket socket(host_, port_, timeout());
  if (!socket.connected()) return {};
  for (size_t sent = 0; sent < request.size();) {
    const int64_t count = socket.Send(request.data() + sent, request.size() - sent, timeout());
    if (count < 0) return {};
    sent += count;
  }

  HttpResponseParser parser(stop_after_status_);
  char received[1024];
  int64_t count = 0;
  do {
    count = socket.Receive(received, sizeof(received), timeout());
  } while (count > 0 && parser.Feed({received, static_cast<size_t>(count)}));
  return parser.response();
}

}  // namespace zreport
