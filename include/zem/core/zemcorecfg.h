#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "zem_core.h"

namespace zem {

// The process-wide configuration. It has no lock: hosts set it before they start the work that
// reads it. The flags and IsRuledOut, which are all that a request asks, may be read from any
// thread.
class ZEM_API ZEMCoreConfig {
 public:
  // 17 and an untouched value when the key is absent.
  ZEMErrorCode_ GetKVConfig(std::string_view key, std::string* value) const;
  ZEMErrorCode_ SetKVConfig(const std::string& key, const std::string& value);
  // Adds adapter numbers in decimal text to those that are blocked.
  ZEMErrorCode_ SetGpuBlockList(const std::vector<std::string>& indices);
  bool IsGpuBlocked(int index) const;
  // The configured support code of a running mode, else the built-in one.
  ZEMErrorCode_ GetRunningModeSupportCode(int mode, ZEMUnsupportedCode_* code) const;
  ZEMErrorCode_ SetRunningModeSupportCode(int mode, int code);
  ZEMErrorCode_ EnableDecoderHwaccels(bool enable);
  // Runs a core configuration file. Any path but the loaded one first empties everything above.
  ZEMErrorCode_ SetConfigFile(const std::string& path);

  // Whether a loaded file gives the running mode a support code other than 0.
  bool IsRuledOut(ZEMRunningMode_ mode) const { return config_loaded_ && (ruled_out_ >> mode & 1); }
  // Whether "enable_mem_reuse" and "enable_mem_pingpong" are "0".
  bool is_mem_reuse_off() const { return mem_reuse_off_; }
  bool is_mem_pingpong_off() const { return mem_pingpong_off_; }
  bool is_block_list_set() const { return block_list_set_; }
  bool is_config_loaded() const { return config_loaded_; }
  bool is_decoder_hwaccels_enabled() const { return decoder_hwaccels_enabled_; }
  const std::set<int>& blocked_gpus() const { return blocked_gpus_; }

 private:
  std::set<int> blocked_gpus_;
  std::map<int, int> support_codes_;
  std::map<std::string, std::string, std::less<>> kv_config_;
  std::atomic<bool> block_list_set_{false};
  std::atomic<bool> config_loaded_{false};
  std::atomic<bool> decoder_hwaccels_enabled_{false};
  std::atomic<bool> mem_reuse_off_{false};
  std::atomic<bool> mem_pingpong_off_{false};
  std::atomic<uint64_t> ruled_out_{0};  // a bit for each mode
  std::string config_file_;             // empty unless one is loaded
};

}  // namespace zem
