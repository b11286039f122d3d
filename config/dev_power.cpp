// Compares this machine with the minimum that a JSON request asks for. ConfirmDevPower checks
// logical processors, then memory, then the chip, and stops at the first one that falls short. The
// limits are read through Member, so a request may leave out any part of them.
#define ZEM_LOG_FILE "zempublicfunc"

#include <json/json.h>

#include "zem/config/zemdevinfo.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPublicFunc";

// A threshold that is absent or of another type passes.
const Json::Value& Member(const Json::Value& object, const char* name) {
  // Indexing a JSON value that is neither an object nor null is an error, hence the check. Through
  // a const reference a missing name gives a null value and adds nothing to the request.
  return object.isObject() ? object[name] : Json::Value::nullSingleton();
}

bool HasMemory(const Json::Value& least) {
  unsigned long long mib = 0;
  // If the memory size can't be read, the machine gets the benefit of the doubt.
  if (!least.isUInt64() || ZEMDevInfo::GetMemorySize(&mib) != ZEM_OK) return true;
  ZEM_LOG(kLogInfo, kTag, "cur_mem_size:%llu, min_mem_size:%llu", mib,
          static_cast<unsigned long long>(least.asUInt64()));
  return mib >= least.asUInt64();
}

bool HasChip(const Json::Value& chips) {
  if (!chips.isObject()) return true;
  // Starts at 0, so a processor for which no generation is written falls under "other". A
  // "generation" of 1 or more in that group therefore refuses each processor that lands there.
  int generation = 0;
  int model = 0;
  ZEMDevInfo::IsCpuIntelCore(generation, model);
  const Json::Value& least = chips[generation >= 1 ? "intel-core" : "other"];
  const Json::Value& least_generation = Member(least, "generation");
  if (least_generation.isInt() && generation < least_generation.asInt()) {
    ZEM_LOG(kLogInfo, kTag,
            "core cpu, but has no perf enough, cpu_core_generation:%d, min_generation:%d",
            generation, least_generation.asInt());
    return false;
  }
  const int cores = ZEMDevInfo::GetPhysicalCpuCount();
  const Json::Value& least_cores = Member(least, "phy_cpu_cnt");
  // Reaching the minimum is enough: 4 cores pass a limit of 4.
  if (least_cores.isInt() && cores < least_cores.asInt()) {
    ZEM_LOG(kLogInfo, kTag, "cur phy_cpu:%d, min phy_cpu:%d", cores, least_cores.asInt());
    return false;
  }
  return true;
}

}  // namespace

bool ConfirmDevPower(Json::Value& request) {
  const Json::Value& least_cpus = Member(request, "min_cpu_cnt");
  if (least_cpus.isInt()) {
    const int cpus = ZEMDevInfo::GetLogicalCpuCount();
    ZEM_LOG(kLogInfo, kTag, "cur_logical_cpu_count:%d, min_cpu_count:%d", cpus, least_cpus.asInt());
    if (cpus < least_cpus.asInt()) return false;
  }
  return HasMemory(Member(request, "min_mem_size")) && HasChip(Member(request, "min_chip_model"));
}

std::string ZEMGetModelName() { return ZEMDevInfo::GetModelName(); }

std::string ZEMGetSystemVersion() { return ZEMDevInfo::GetSystemVersion(); }

}  // namespace zem
