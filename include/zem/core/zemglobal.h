#pragma once

#include <atomic>
#include <map>
#include <string>

#include "zem/core/zemcorecfg.h"
#include "zem/core/zemlooper.h"
#include "zem_core.h"

namespace zem {

// Tells the host about events through its callback.
class ZEM_API ZEMKeyValueReport {
 public:
  void SetReportFunc(ZEMKeyValueReportFunc function) { function_ = function; }
  ZEMErrorCode_ Report(const std::string& event, const std::map<std::string, std::string>& pairs);
  ZEMErrorCode_ DoReport(const std::string& event, int count, const char** keys,
                         const char** values);

 private:
  ZEMKeyValueReportFunc function_ = nullptr;
};

// The process-wide state. It is made on first use and outlives every context.
class ZEM_API ZEMGlobal : public ZEMLooper {
 public:
  ~ZEMGlobal() override;

  ZEMKeyValueReport& key_value_report() { return key_value_report_; }
  ZEMCoreConfig& core_config() { return core_config_; }
  std::string& user_identifier() { return user_identifier_; }
  std::map<std::string, std::string>& plugin_dirs() { return plugin_dirs_; }  // by plug-in type

 private:
  std::atomic<bool> started_{false};
  ZEMKeyValueReport key_value_report_;
  ZEMCoreConfig core_config_;
  std::string user_identifier_;
  std::map<std::string, std::string> plugin_dirs_;
};

ZEM_API ZEMGlobal* GetGlobalInstance();

}  // namespace zem
