/*
 * Holds the settings of the core: key-value pairs, blocked GPUs and support codes for running
 * modes. Setters store a value and, where there is one, update a flag or bit mask derived from it,
 * so both must change together. SetConfigFile drops the old settings before it parses a new file.
 */
#include "zem/core/zemcorecfg.h"

#include <cstdlib>
#include <memory>

#include "zem/config/zemcorecfgparser.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCoreConfig";

}  // namespace

ZEMErrorCode_ ZEMCoreConfig::GetKVConfig(std::string_view key, std::string* value) const {
  const auto found = kv_config_.find(key);
  // A missing key leaves *value as it was, so a caller can put a default there first.
  if (found == kv_config_.end()) return ZEM_NO_SUCH_KEY;
  *value = found->second;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCoreConfig::SetKVConfig(const std::string& key, const std::string& value) {
  ZEM_LOG(kLogInfo, kTag, "SetKVConfig key:%s value:%s", key.c_str(), value.c_str());
  kv_config_[key] = value;
  // The flags mirror two keys, so that readers needn't search the map. Just the exact text "0"
  // switches a feature off; "false" or an empty value leaves it on, and a later "1" turns it on
  // again.
  if (key == "enable_mem_reuse") mem_reuse_off_ = value == "0";
  if (key == "enable_mem_pingpong") mem_pingpong_off_ = value == "0";
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCoreConfig::SetGpuBlockList(const std::vector<std::string>& indices) {
  // Indices add to those blocked by earlier calls; SetConfigFile empties the set.
  for (const std::string& index : indices) blocked_gpus_.insert(std::atoi(index.c_str()));
  block_list_set_ = true;
  return ZEM_OK;
}

bool ZEMCoreConfig::IsGpuBlocked(int index) const { return blocked_gpus_.count(index) > 0; }

ZEMErrorCode_ ZEMCoreConfig::GetRunningModeSupportCode(int mode, ZEMUnsupportedCode_* code) const {
  const auto found = support_codes_.find(mode);
  // A code set for the mode overrides the built-in check, which decides for modes without one.
  if (found == support_codes_.end()) {
    return IsSupportRunningModeInner(static_cast<ZEMRunningMode_>(mode), code);
  }
  *code = static_cast<ZEMUnsupportedCode_>(found->second);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCoreConfig::SetRunningModeSupportCode(int mode, int code) {
  support_codes_[mode] = code;
  // Mode 3 gives the mask 8. A mode outside 0 to 63 gives 0, which leaves ruled_out_ unchanged,
  // since shifting by such a count is undefined; its code is still found in support_codes_.
  const uint64_t bit = mode >= 0 && mode < 64 ? uint64_t{1} << mode : 0;
  ruled_out_ = code == ZEM_SUPPORTED ? ruled_out_ & ~bit : ruled_out_ | bit;
  ZEM_LOG(kLogInfo, kTag, "set running_mode:%d support_code:%d by config file", mode, code);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCoreConfig::EnableDecoderHwaccels(bool enable) {
  decoder_hwaccels_enabled_ = enable;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMCoreConfig::SetConfigFile(const std::string& path) {
  // The path is remembered after a successful parse, so naming the same file again keeps the
  // settings, while a file that failed is tried again.
  if (!path.empty() && path == config_file_) {
    ZEM_LOG(kLogInfo, kTag, "same config_file:%s", path.c_str());
    return ZEM_OK;
  }
  // Everything is reset before parsing, or entries that the new file doesn't mention would survive
  // from the old one. This also means that a failed load doesn't bring the previous settings back.
  config_loaded_ = false;
  block_list_set_ = false;
  decoder_hwaccels_enabled_ = false;
  config_file_.clear();
  support_codes_.clear();
  ruled_out_ = 0;
  blocked_gpus_.clear();
  kv_config_.clear();
  mem_reuse_off_ = mem_pingpong_off_ = false;
  if (path.empty()) {
    ZEM_LOG(kLogInfo, kTag, "empty config file, clear all");
    return ZEM_OK;
  }

  const std::unique_ptr<ZEMCoreConfigParser> parser = ZEMCoreConfigParser::Create(path);
  if (!parser) {
    ZEM_LOG(kLogError, kTag, "create parser for config_file:%s failed", path.c_str());
    return ZEM_SCRIPT_FAILED;
  }
  const ZEMErrorCode_ code = parser->Parse(path);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "parse file:%s failed", path.c_str());
    return code;
  }
  config_file_ = path;
  config_loaded_ = true;
  return ZEM_OK;
}

}  // namespace zem
