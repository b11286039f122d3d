/*
 * Turns the time stamps gathered by a performance counter into a JSON tree with one entry for each
 * run and one for their average. TakePerfRecord moves the raw data out of the counter.
 * GeneratePerfDumpJson then pairs start and end stamps into costs per layer and hands them to
 * ZEMPerfAnalyze, which writes the same four views for a single run as for the average. Times keep
 * the unit of the stamps throughout.
 */
#include "zem/core/zemperfdump.h"

#include <algorithm>

#include <json/value.h>

#include "zem/config/zemdevinfo.h"

namespace zem {
namespace {

using Costs = std::map<std::string, uint64_t>;

// Keeps host and device time of one name apart in a flat object: "conv1" stands beside
// "conv1_devtime".
constexpr char kDeviceTime[] = "_devtime";

// 0 for a run that failed before its end.
uint64_t Duration(uint64_t start, uint64_t end) { return end > start ? end - start : 0; }

Json::Value ToJson(const Costs& costs) {
  Json::Value object;
  for (const auto& [name, cost] : costs) object[name] = Json::UInt64(cost);
  return object;
}

Json::Value GroupByLayer(const PerfCostRecord& record) {
  Json::Value object = ToJson(record.host_costs);
  for (const auto& [layer, cost] : record.device_costs) {
    object[layer + kDeviceTime] = Json::UInt64(cost);
  }
  return object;
}

// Sums the layers that have the same text under `key`; those without it are left out.
Json::Value GroupByInfo(const PerfCostRecord& record, const char* key) {
  Costs sums;
  // Host costs lead the loop, so a layer that has only a device cost adds nothing here.
  for (const auto& [layer, cost] : record.host_costs) {
    const auto info = record.layer_info.find(layer);
    if (info == record.layer_info.end()) continue;
    const auto group = info->second.find(key);
    if (group == info->second.end()) continue;
    sums[group->second] += cost;
    const auto device = record.device_costs.find(layer);
    // A layer without a device cost adds 0, so each group gets a device entry. Host costs 5 and 7
    // and a single device cost 3 under "Conv" give Conv 12 and Conv_devtime 3.
    sums[group->second + kDeviceTime] += device == record.device_costs.end() ? 0 : device->second;
  }
  return ToJson(sums);
}

// Adds each layer's time in one run to its sum.
void AddCosts(const ZEMPerfCounter::Stamps& stamps, const ZEMPerfCounter::LayerInfo& layers,
              Costs& sums) {
  for (const auto& [layer, info] : layers) {
    const auto start = stamps.find(layer + "@@start");
    const auto end = stamps.find(layer + "@@end");
    // With either stamp missing, the layer gets no entry from this run.
    if (start == stamps.end() || end == stamps.end()) continue;
    sums[layer] += Duration(start->second, end->second);
  }
}

Costs AverageCosts(const std::vector<ZEMPerfCounter::Stamps>& runs,
                   const ZEMPerfCounter::LayerInfo& layers) {
  Costs costs;
  // Entered with 0 first, so that a layer without stamps still shows up in the average, though it
  // is absent from the single runs.
  for (const auto& [layer, info] : layers) costs[layer] = 0;
  for (const ZEMPerfCounter::Stamps& stamps : runs) AddCosts(stamps, layers, costs);
  // Divides by all runs, also those without stamps for the layer: 30 in one of three runs gives
  // 10. The max avoids a division by zero when there are no runs.
  for (auto& [layer, cost] : costs) cost /= std::max<size_t>(runs.size(), 1);
  return costs;
}

// From three runs on, the slowest and the fastest don't count.
uint64_t AverageNetTime(const std::vector<std::pair<uint64_t, uint64_t>>& runs) {
  if (runs.empty()) return 0;
  std::vector<uint64_t> times;
  for (const auto& [start, end] : runs) times.push_back(Duration(start, end));
  uint64_t sum = 0;
  for (const uint64_t time : times) sum += time;
  if (times.size() < 3) return sum / times.size();
  const auto [fastest, slowest] = std::minmax_element(times.begin(), times.end());
  // Times 10, 20 and 60 sum to 90; without 10 and 60 that leaves 20, divided by 1.
  return (sum - *fastest - *slowest) / (times.size() - 2);
}

}  // namespace

// Call it once the counter has finished recording, since its stamps and layer info are moved away,
// not copied.
PerfRecord TakePerfRecord(ZEMPerfCounter& counter) {
  return {std::move(counter.run_records_),
          std::move(counter.host_stamps_),
          std::move(counter.device_stamps_),
          std::move(counter.layer_info_),
          counter.running_mode_,
          counter.worker_cnt_};
}

ZEMErrorCode_ ZEMPerfAnalyze(const PerfCostRecord& record, Json::Value& output) {
  output["net_all_time"] = Json::UInt64(record.net_time);
  output["cost_by_layer"] = GroupByLayer(record);
  output["cost_by_type"] = GroupByInfo(record, kPerfCounterLayerType);
  output["cost_by_datacase"] = GroupByInfo(record, kPerfCounterLayerDesc);
  return ZEM_OK;
}

ZEMErrorCode_ GeneratePerfDumpJson(const PerfRecord& record, Json::Value& root) {
  root["running_mode"] = record.running_mode;
  root["platform"] = ZEMGetRunningPlatform();
  root["zem_version"] = ZEMGetVersion();
  root["acc_threads_cnt"] = record.worker_cnt;
  root["device_info"] = ZEMDevInfo::GetModelName();

  // Stays a null value if there are no runs; the average is then all zeros.
  Json::Value& runs = root["origin_record"];
  for (size_t run = 0; run < record.run_records.size(); ++run) {
    const auto& [start, end] = record.run_records[run];
    PerfCostRecord costs{{}, {}, Duration(start, end), record.layer_info};
    // Stamps are matched to runs by index, so both stamp lists need an entry for each run record.
    AddCosts(record.host_stamps[run], record.layer_info, costs.host_costs);
    AddCosts(record.device_stamps[run], record.layer_info, costs.device_costs);
    ZEMPerfAnalyze(costs, runs[std::to_string(run)]);
  }
  const PerfCostRecord average{AverageCosts(record.host_stamps, record.layer_info),
                               AverageCosts(record.device_stamps, record.layer_info),
                               AverageNetTime(record.run_records), record.layer_info};
  return ZEMPerfAnalyze(average, root["avg_record"]);
}

}  // namespace zem
