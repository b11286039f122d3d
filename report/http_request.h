#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "report/http_response_parser.h"

namespace zreport {

// One exchange over plain HTTP/1.1, on a connection of its own.
class HttpRequest {
 public:
  struct Limits {
    std::chrono::milliseconds step = std::chrono::seconds(5);  // for each send and receive
    std::chrono::milliseconds whole = std::chrono::minutes(1);
  };

  // With `stop_after_status` the headers and the body of the answer aren't waited for.
  HttpRequest(const std::string& url, bool stop_after_status, Limits limits);

  // Status 0 when there was no answer.
  HttpResponse SendRequest(const std::string& method, const std::vector<std::string>& headers,
                           const std::string& body) const;

  const std::string& scheme() const { return scheme_; }
  const std::string& host() const { return host_; }
  const std::string& port() const { return port_; }
  const std::string& path() const { return path_; }

 private:
  std::string scheme_ = "http";
  std::string host_;
  std::string port_ = "80";
  std::string path_ = "/";
  const bool stop_after_status_;
  const Limits limits_;
};

}  // namespace zreport
