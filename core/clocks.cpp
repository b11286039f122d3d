#define ZEM_LOG_FILE "zemutils"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <map>
#include <mutex>

#include "platform/platform.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.Utils";

using Stamps = std::map<std::string, std::vector<uint64_t>>;

struct TimeRecord {
  std::recursive_mutex mutex;
  Stamps starts;
  Stamps ends;

  size_t PairCount(const std::string& tag) const {
    const auto start = starts.find(tag);
    const auto end = ends.find(tag);
    if (start == starts.end() || end == ends.end()) return 0;
    return std::min(start->second.size(), end->second.size());
  }
};

TimeRecord& Record() {
  static TimeRecord& record = *new TimeRecord;
  return record;
}

}  // namespace

uint64_t GetTickCountUS() {
  const auto now = std::chrono::steady_clock::now().time_since_epoch();
  return std::chrono::duration_cast<std::chrono::microseconds>(now).count();
}

uint64_t GetTickCount() { return GetTickCountUS() / 1000; }

int64_t GetGmtTimeStamp() { return std::time(nullptr); }

std::string GetCurThreadIdentifier() { return std::to_string(platform::CurrentThreadId()); }

void RecordStartTimeWithTAG(std::string tag) {
  std::lock_guard lock(Record().mutex);
  Record().starts[tag].push_back(GetTickCountUS());
}

void RecordEndTimeWithTAG(std::string tag) {
  std::lock_guard lock(Record().mutex);
  Record().ends[tag].push_back(GetTickCountUS());
}

float GetAVGTimeByTag(std::string tag) {
  std::lock_guard lock(Record().mutex);
  const size_t count = Record().PairCount(tag);
  if (count == 0) return -1.0f;
  const std::vector<uint64_t>& starts = Record().starts[tag];
  const std::vector<uint64_t>& ends = Record().ends[tag];
  float sum = 0.0f;
  for (size_t i = 0; i < count; ++i) sum += static_cast<float>(ends[i] - starts[i]);
  return sum / static_cast<float>(count);
}

ZEMErrorCode_ PrintTimeInRecord() {
  std::lock_guard lock(Record().mutex);
  std::string table;
  for (const auto& [tag, stamps] : Record().starts) {
    table += tag + " AVG: " + std::to_string(GetAVGTimeByTag(tag)) +
             " count: " + std::to_string(Record().PairCount(tag)) + "\n";
  }
  ZEM_LOG(kLogInfo, kTag, "\nTimeRecord: \n%s", table.c_str());
  return ZEM_OK;
}

}  // namespace zem
