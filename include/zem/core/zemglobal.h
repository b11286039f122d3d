#pragma once

#include <map>
#include <string>

#include "zem/core/zemcorecfg.h"
#include "zem/core/zemkeyvaluereport.h"
#include "zem/core/zemlooper.h"
#include "zem_core.h"

namespace zem {

// The process-wide state. Its looper has no thread: a task for it runs where it is handed over.
class ZEM_API ZEMGlobal : public ZEMLooper {
 public:
  ~ZEMGlobal() override;

  ZEMKeyValueReport& key_value_report() { return key_value_report_; }
  ZEMCoreConfig& core_config() { return core_config_; }
  std::string& user_identifier() { return user_identifier_; }
  std::map<std::string, std::string>& plugin_dirs() { return plugin_dirs_; }  // by plug-in type

 private:
  ZEMKeyValueReport key_value_report_;
  ZEMCoreConfig core_config_;
  std::string user_identifier_;
  std::map<std::string, std::string> plugin_dirs_;
};

// Made on first use, by any thread, and never freed: a host's static destructors may still need it.
ZEM_API ZEMGlobal* GetGlobalInstance();

}  // namespace zem
