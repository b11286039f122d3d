/*
 * Gathers key-value pairs about one engine and sends them as a report. The constructor gets an id
 * from the context's reporter and adds what is known at once; ReportModelLoad adds the mode and
 * size, RecordForward sums the times, and Finish adds the unload time and sends. Each pair goes
 * through reporter(), which gives null when reporting is off, so callers of Add need no check of
 * their own.
 */
#include "zem/effects/zemdatareport.h"

#include <utility>

#include "core/guarded.h"
#include "effects/video_engines.h"
#include "report/zreport.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemutils.h"
#include "zem/effects/zemlowlight_engine.h"
#include "zem/effects/zemvideodenoise_engine.h"
#include "zem/engine/zemcontext.h"

namespace zem {

// The engine is kept as a plain pointer and its context is read again at each Add, so both have to
// live until the report is finished.
ZEMDataReport::ZEMDataReport(ZEMEngine* engine)
    : engine_(engine), change_count_(engine->ctx()->zem_zreport().change_count) {
  const ZEMZReport& settings = engine->ctx()->zem_zreport();
  if (!settings.reporter) return;
  ZReportGenReportData(settings.reporter, &report_id_);
  Add("appid", settings.appid);
  Add("uin", settings.uin);
  Add("reserver00", ZEMGetVersion());
  Add("cpu_info", ZEMDevInfo::GetCpuInfoString());
  Add("openmp_thread_cnt", std::to_string(ThreadCount(engine->ctx()->init_param())));
  for (const char* key : {"reserver01", "reserver02", "reserver03", "reserver04", "reserver05"}) {
    Add(key, "0");
  }
}

// An id counts only under the settings it was obtained with: once change_count differs from the
// constructor's copy, nothing more is added or sent.
void* ZEMDataReport::reporter() const {
  const ZEMZReport& settings = engine_->ctx()->zem_zreport();
  return report_id_ >= 0 && settings.change_count == change_count_ ? settings.reporter : nullptr;
}

void ZEMDataReport::Add(const char* key, const std::string& value) {
  if (void* const handle = reporter()) ZReportAddKV(handle, report_id_, key, value.c_str());
}

void ZEMDataReport::AddLoad(int32_t result, ZEMRunningMode_ mode, const std::string& name,
                            int width, int height) {
  Add("model_load_err_code", std::to_string(result));
  Add("model_load_time", std::to_string(GetGmtTimeStamp()));
  Add("running_mode", std::to_string(ResolveRunningMode(engine_->ctx(), mode)));
  Add("model_name", name);
  // Width comes first: 640 by 360 gives 1x1x640x360.
  Add("input_size", "1x1x" + std::to_string(width) + "x" + std::to_string(height));
}

// Counts also while the record is off, so that a frame never reads the context's settings.
void ZEMDataReport::RecordForward(uint64_t microseconds) {
  ++forward_count_;
  total_forward_time_ += microseconds;
}

void ZEMDataReport::ReportModelUnload() {
  Add("model_unload_time", std::to_string(GetGmtTimeStamp()));
}

int32_t ZEMDataReport::DoReport() {
  const uint64_t count = forward_count_;
  // The mean is rounded down to whole microseconds: 10 over 4 frames gives 2. Without frames it is
  // 0, which avoids a division by zero.
  Add("average_forward_time", std::to_string(count > 0 ? total_forward_time_ / count : 0));
  Add("forward_count", std::to_string(count));
  if (void* const handle = reporter()) ZReportDoReport(handle, report_id_);
  return 0;
}

void ZEMDataReport::Finish() {
  Guarded("zem.ZEMDataReport", [this] {
    // The unload time has to be added before DoReport sends the record.
    ReportModelUnload();
    DoReport();
    return ZEM_OK;
  });
}

ZEMVideoDenoiseDataReport::ZEMVideoDenoiseDataReport(ZEMVideoDenoiseEngine* engine)
    : ZEMDataReport(engine) {}

void ZEMVideoDenoiseDataReport::ReportModelLoad(int32_t result) {
  // The constructor takes no other kind of engine, so the cast holds.
  const auto* owner = static_cast<const ZEMVideoDenoiseEngine*>(engine());
  AddLoad(result, owner->running_mode(), "VideoDenoise", owner->width(), owner->height());
}

ZEMLowLightDataReport::ZEMLowLightDataReport(ZEMLowLightEngine* engine, std::string model_name)
    : ZEMDataReport(engine), model_name_(std::move(model_name)) {}

void ZEMLowLightDataReport::ReportModelLoad(int32_t result) {
  const auto* owner = static_cast<const ZEMLowLightEngine*>(engine());
  AddLoad(result, owner->running_mode(), model_name_, owner->width(), owner->height());
  // The base constructor has already added this key with the value 0.
  Add("reserver01", owner->ctx()->zem_zreport().spare);
}

}  // namespace zem
