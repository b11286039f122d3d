/*
 * Enciphers a report and hands it to the host's sender on the calling thread, or else starts a
 * detached thread that posts it. The thread gets copies of the address and the cipher text,
 * because the reporter may be gone before it is done. Success or failure of the post ends up in
 * the log alone.
 */
#include "report/zreport_reporter_http.h"

#include <exception>

#include "core/start_thread.h"
#include "platform/pin_library.h"
#include "report/http_request.h"
#include "report/zreport_log.h"
#include "zem/config/tea.h"
#include "zem/config/zemdevinfo.h"

namespace zreport {
namespace {

constexpr char kTag[] = "zreport.ZReportReporterHttp";

// Runs on a thread that may outlive the reporter, the contexts and the host's own shutdown: it
// owns what it works on, and touches no static object that has a destructor.
void Post(const std::string& url, const std::string& cipher) {
  // The `true` ends the reading after the status line, which is all that is judged here.
  const HttpRequest request(url, true, {});
  const HttpResponse response = request.SendRequest(
      "POST", {"Content-Type: application/x-www-form-urlencoded", "User-Agent: zreport/0.1"},
      cipher);
  if (response.status == 200) {
    ZREPORT_LOG(zem::kLogInfo, kTag, "SendRequest succ, http_ret:%d, body:\n%s", response.status,
                response.body.c_str());
  } else {
    ZREPORT_LOG(zem::kLogError, kTag, "SendRequest failed, http_ret:%d body:\n%s", response.status,
                response.body.c_str());
  }
}

// An exception that leaves a thread's function ends the whole program, so it is turned into a log
// line.
template <typename Body>
void LogExceptions(Body body) {
  try {
    body();
  } catch (const std::exception& error) {
    ZREPORT_LOG(zem::kLogError, kTag, "the report is dropped, exception:%s", error.what());
  }
}

}  // namespace

void ZReportReporterHttp::Report(const std::string& report) const {
  std::string key = key_;
  // The cipher reads 16 bytes of key; a longer key is cut to that.
  key.resize(16);  // a short one ends in zeros
  std::string cipher = zem::teaEncrypt(report, reinterpret_cast<const uint8_t*>(key.data()));
  if (custom_http_) {
    custom_http_(url_.c_str(), reinterpret_cast<unsigned char*>(cipher.data()),
                 static_cast<int>(cipher.size()));
  } else {
    ReportByInnerHttp(cipher);
  }
}

void ZReportReporterHttp::ReportByInnerHttp(const std::string& cipher) const {
  const std::string system = zem::ZEMDevInfo::GetCpuArchInfoString();
  ZREPORT_LOG(zem::kLogInfo, kTag, "%s", system.c_str());
  // The point after the number matters: "iOS 8." isn't found in "iOS 18.2" or in "iOS 80".
  for (const char* silent : {"iOS 10.", "iOS 8.", "iOS 9."}) {
    if (system.find(silent) == std::string::npos) continue;
    ZREPORT_LOG(zem::kLogInfo, kTag, "%s, does not report", system.c_str());
    return;
  }
  // Asked on this path only: a host's sender is called even when the address or the key is empty.
  if (url_.empty() || key_.empty()) {
    ZREPORT_LOG(zem::kLogInfo, kTag, "no address or key, does not report");
    return;
  }
  // The outer guard covers the start of the thread, the inner one what runs on it.
  LogExceptions([&] {
    zem::platform::PinLibrary();
    zem::StartThread([url = url_, cipher] { LogExceptions([&] { Post(url, cipher); }); }).detach();
  });
}

}  // namespace zreport
