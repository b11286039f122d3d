#pragma once

#include <string>

#include "zem_core.h"

namespace zreport {

// Enciphers reports and sends each one once: through the host's own sender, or by HTTP on a thread
// that nobody waits for.
class ZReportReporterHttp {
 public:
  ZReportReporterHttp(const std::string& url, const std::string& key) : url_(url), key_(key) {}

  void SetCustomHttp(ZEMCustomReportFunc function) { custom_http_ = function; }
  void Report(const std::string& report) const;

 private:
  void ReportByInnerHttp(const std::string& cipher) const;

  std::string url_;
  std::string key_;
  ZEMCustomReportFunc custom_http_ = nullptr;
};

}  // namespace zreport
