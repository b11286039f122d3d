/*
 * Collects the pairs of each open report under a lock and, on DoReport, joins them into one text
 * of the form key=value&key=value for the reporter. Values are escaped when they are added, so the
 * text can be put together without another look at them.
 */
#include "report/zreport_context.h"

#include <string_view>

#include "report/zreport_log.h"
#include "zem/core/zemutils.h"

namespace zreport {
namespace {

constexpr char kTag[] = "zreport.ZReportCotext";

// What the receiver turns back, in an order in which no escape is escaped again. A single "%"
// stays.
constexpr struct {
  std::string_view text;
  std::string_view escape;
} kEscapes[] = {{"=", "{eq}"},     {"&", "{and}"},      {"\t", "{tab}"}, {"\r", "{return}"},
                {"\n", "{enter}"}, {"%%", "{percent}"}, {" ", "[]"}};

std::string EscapeValue(std::string value) {
  // Leading spaces go, unless there is nothing else.
  const size_t start = value.find_first_not_of(' ');
  if (start != std::string::npos) value.erase(0, start);
  for (const auto& [text, escape] : kEscapes) {
    // The search goes on behind the escape just put in. "a=b c" becomes "a{eq}b[]c", and "%%%"
    // becomes "{percent}%".
    for (size_t i = 0; (i = value.find(text, i)) != std::string::npos; i += escape.size()) {
      value.replace(i, text.size(), escape);
    }
  }
  return value;
}

}  // namespace

int64_t ZReportContext::GenReportData() {
  std::lock_guard lock(mutex_);
  pending_[next_report_];
  return next_report_++;
}

int32_t ZReportContext::AddKeyValue(int64_t report, const std::string& key,
                                    const std::string& value) {
  std::lock_guard lock(mutex_);
  const auto pairs = pending_.find(report);
  if (pairs == pending_.end()) return kNotPending;
  // A key that is added again replaces its earlier value.
  pairs->second[key] = EscapeValue(value);
  return kOk;
}

int32_t ZReportContext::DoReport(int64_t report) {
  std::unique_lock lock(mutex_);
  // Taking the report out under the lock is what makes it go out once: a second call with the same
  // number finds nothing and answers kNotPending.
  const auto pairs = pending_.extract(report);
  if (pairs.empty()) return kNotPending;
  const std::string text = BuildReportString(pairs.mapped());
  // A copy, since reporter_ may change or vanish once the lock is released.
  const ZReportReporterHttp reporter = reporter_;
  lock.unlock();  // a host's sender may come back here, and also end this object
  ZREPORT_LOG(zem::kLogInfo, kTag, "report string is:%s", text.c_str());
  reporter.Report(text);
  return kOk;
}

void ZReportContext::SetCustomHttp(ZEMCustomReportFunc function) {
  std::lock_guard lock(mutex_);
  reporter_.SetCustomHttp(function);
}

std::string ZReportContext::BuildReportString(const Pairs& pairs) const {
  std::string text = "gmt_time_stamp=" + std::to_string(zem::GetGmtTimeStamp()) +
                     "&platform=" + std::to_string(ZEMGetRunningPlatform()) +
                     "&dc_table=" + dc_table_;
  for (const auto& [key, value] : pairs) text += "&" + key + "=" + value;
  return text;
}

}  // namespace zreport
