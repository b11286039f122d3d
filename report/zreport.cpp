/*
 * Entry points over ZReportContext: ZReportInit makes a context and hands it out as a plain
 * pointer, the other functions turn that pointer back and pass the call on. The caller owns the
 * context until ZReportUninit deletes it. Calls that need a context check the handle first and
 * answer kNoContext for null.
 */
#include "report/zreport.h"

#include "report/zreport_context.h"
#include "report/zreport_log.h"

using zreport::ZReportContext;

static constexpr char kTag[] = "zreport";

int32_t ZReportInit(const char* url, const char* dc_table, const char* key, void** handle) {
  *handle = new ZReportContext(url, dc_table, key);
  return zreport::kOk;
}

int32_t ZReportUninit(void* handle) {
  // Deleting null does nothing, so a null handle gets kOk here.
  delete static_cast<ZReportContext*>(handle);
  return zreport::kOk;
}

int32_t ZReportGenReportData(void* handle, int64_t* report) {
  if (!handle) {
    *report = -1;
    ZREPORT_LOG(zem::kLogError, kTag, "gen data failed, ret:%d", zreport::kNoContext);
    return zreport::kNoContext;
  }
  *report = static_cast<ZReportContext*>(handle)->GenReportData();
  return zreport::kOk;
}

int32_t ZReportAddKV(void* handle, int64_t report, const char* key, const char* value) {
  if (!handle) return zreport::kNoContext;
  return static_cast<ZReportContext*>(handle)->AddKeyValue(report, key, value);
}

int32_t ZReportDoReport(void* handle, int64_t report) {
  if (!handle) return zreport::kNoContext;
  return static_cast<ZReportContext*>(handle)->DoReport(report);
}

int32_t ZReportSetCustomHttp(void* handle, ZEMCustomReportFunc function) {
  if (!handle) return zreport::kNoContext;
  static_cast<ZReportContext*>(handle)->SetCustomHttp(function);
  return zreport::kOk;
}
