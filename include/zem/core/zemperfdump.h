#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include <json/forwards.h>

#include "zem/core/zemperfcounter.h"
#include "zem_core.h"

namespace zem {

// What a finished series of runs leaves. All times are microseconds.
struct PerfRecord {
  std::vector<std::pair<uint64_t, uint64_t>> run_records;  // start and end
  std::vector<ZEMPerfCounter::Stamps> host_stamps;
  std::vector<ZEMPerfCounter::Stamps> device_stamps;
  ZEMPerfCounter::LayerInfo layer_info;
  ZEMRunningMode_ running_mode = ZEMRUNNINGMODE_C;
  int worker_cnt = 0;
};

// The costs of one run, or of an average one.
struct PerfCostRecord {
  std::map<std::string, uint64_t> host_costs;  // by layer
  std::map<std::string, uint64_t> device_costs;
  uint64_t net_time = 0;
  ZEMPerfCounter::LayerInfo layer_info;
};

// Empties the counter.
ZEM_API PerfRecord TakePerfRecord(ZEMPerfCounter& counter);
ZEM_API ZEMErrorCode_ GeneratePerfDumpJson(const PerfRecord& record, Json::Value& root);
// Groups the costs by layer, by type and by what convolutions have in common.
ZEM_API ZEMErrorCode_ ZEMPerfAnalyze(const PerfCostRecord& record, Json::Value& output);

}  // namespace zem
