/*
 * Passes an event with its key-value pairs to a function of the host and writes them to the log.
 * Report turns the map into parallel arrays, and DoReport delivers them.
 */
#include "zem/core/zemkeyvaluereport.h"

#include <vector>

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMKeyValueReport";

}  // namespace

ZEMErrorCode_ ZEMKeyValueReport::Report(const std::string& event,
                                        const std::map<std::string, std::string>& pairs) {
  // Without a host function nothing is logged either, and that counts as success.
  if (!function_.load()) return ZEM_OK;
  std::vector<const char*> keys;
  std::vector<const char*> values;
  for (const auto& [key, value] : pairs) {
    // The pointers borrow the map's strings, so the host must copy what it wants to keep beyond
    // the call.
    keys.push_back(key.c_str());
    values.push_back(value.c_str());
  }
  return DoReport(event, static_cast<int>(pairs.size()), keys.data(), values.data());
}

ZEMErrorCode_ ZEMKeyValueReport::DoReport(const std::string& event, int count, const char** keys,
                                          const char** values) {
  // Read once into a local, so that a change by another thread can't make it null between the test
  // and the call.
  if (const ZEMKeyValueReportFunc function = function_) {
    function(event.c_str(), count, keys, values);
  }
  // Hosts send this one all the time.
  if (event == "load_pipline_cost") return ZEM_OK;
  std::string text;
  // The pairs a=1 and b=2 become "a:1;b:2;".
  for (int i = 0; i < count; ++i) text.append(keys[i]).append(":").append(values[i]).append(";");
  ZEM_LOG(kLogInfo, kTag, "Report:%s", text.c_str());
  return ZEM_OK;
}

}  // namespace zem
