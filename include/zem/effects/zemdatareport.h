#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "zem_core.h"

namespace zem {

class ZEMEngine;
class ZEMLowLightEngine;
class ZEMVideoDenoiseEngine;

// The usage report of one engine's life, sent through the reporter of its context. It is dropped
// when the context had none at the start, or gets another one meanwhile.
class ZEM_API ZEMDataReport {
 public:
  explicit ZEMDataReport(ZEMEngine* engine);

  virtual ~ZEMDataReport() = default;
  virtual void RecordForward(uint64_t microseconds);  // any thread may call
  virtual void ReportModelLoad(int32_t result) = 0;
  virtual void ReportModelUnload();
  virtual int32_t DoReport();  // answers 0

  // The last two, for an engine's destructor: nothing is thrown.
  void Finish();

 protected:
  void Add(const char* key, const std::string& value);
  void AddLoad(int32_t result, ZEMRunningMode_ mode, const std::string& name, int width,
               int height);
  ZEMEngine* engine() const { return engine_; }

 private:
  void* reporter() const;  // null while this record is off

  std::atomic<uint64_t> total_forward_time_{0};
  std::atomic<uint64_t> forward_count_{0};
  int64_t report_id_ = -1;
  ZEMEngine* engine_;
  uint64_t change_count_;  // a new reporter gives the same ids again, to other records
};

class ZEM_API ZEMVideoDenoiseDataReport : public ZEMDataReport {
 public:
  explicit ZEMVideoDenoiseDataReport(ZEMVideoDenoiseEngine* engine);
  void ReportModelLoad(int32_t result) override;
};

class ZEM_API ZEMLowLightDataReport : public ZEMDataReport {
 public:
  ZEMLowLightDataReport(ZEMLowLightEngine* engine, std::string model_name);
  void ReportModelLoad(int32_t result) override;

 private:
  std::string model_name_;
};

}  // namespace zem
