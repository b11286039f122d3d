#pragma once

#include <atomic>
#include <map>
#include <string>

#include "zem_core.h"

namespace zem {

// Tells the host about events through its callback.
class ZEM_API ZEMKeyValueReport {
 public:
  void SetReportFunc(ZEMKeyValueReportFunc function) { function_ = function; }
  // Does nothing while the host has set no callback.
  ZEMErrorCode_ Report(const std::string& event, const std::map<std::string, std::string>& pairs);
  ZEMErrorCode_ DoReport(const std::string& event, int count, const char** keys,
                         const char** values);

 private:
  std::atomic<ZEMKeyValueReportFunc> function_{nullptr};
};

}  // namespace zem
