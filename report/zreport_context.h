/*
 * Keeps the open reports of one context in a map from number to pairs: GenReportData puts a report
 * in, DoReport takes it out.
 */
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>

#include "report/zreport_reporter_http.h"

namespace zreport {

enum ResultCode : int32_t { kOk = 0, kNoContext = 1, kNotPending = 2 };

// The open reports of one context.
class ZReportContext {
 public:
  ZReportContext(const std::string& url, const std::string& dc_table, const std::string& key)
      : dc_table_(dc_table), reporter_(url, key) {}

  int64_t GenReportData();
  int32_t AddKeyValue(int64_t report, const std::string& key, const std::string& value);
  int32_t DoReport(int64_t report);
  void SetCustomHttp(ZEMCustomReportFunc function);

 private:
  using Pairs = std::map<std::string, std::string>;  // values are escaped

  std::string BuildReportString(const Pairs& pairs) const;

  // Guards pending_, next_report_ and reporter_; dc_table_ is const and needs no lock.
  std::mutex mutex_;
  std::map<int64_t, Pairs> pending_;
  // Only counts up, so a closed report's number isn't given out again.
  int64_t next_report_ = 0;
  const std::string dc_table_;
  ZReportReporterHttp reporter_;
};

}  // namespace zreport
