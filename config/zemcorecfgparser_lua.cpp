/*
 * Loads the core configuration from a Lua script. Parse runs the script in an environment that
 * lives only for that call, with this object as its delegate. Commands come back through OnLuaCmd,
 * which looks them up in kCommands and runs the matching setter. The setters write straight to the
 * global instance's configuration, so the parser itself keeps nothing.
 */
#include "config/zemcorecfgparser_lua.h"

#include <cstdlib>

#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCoreConfigParserLua";

using Params = std::vector<std::string>;

ZEMCoreConfig& Config() { return GetGlobalInstance()->core_config(); }

void SetBlockGpu(const Params& params) {
  // An empty text leaves the block list as it was; 0,2 is split into the entries 0 and 2.
  if (params[0].empty()) return;
  std::vector<std::string> indices;
  SplitString(params[0], ",", indices);
  Config().SetGpuBlockList(indices);
}

// Only upper bounds: hosts' files use negative numbers for codes of their own.
void SetSupportCode(const Params& params) {
  // The bound is inclusive: 11 is stored and 12 is refused. atoi reads text without a leading
  // number as 0, which passes this bound.
  constexpr int kLastCode = 11;
  const int mode = std::atoi(params[0].c_str());
  if (mode > kUnknownRunningMode) {
    ZEM_LOG(kLogError, kTag, "the running mode is %d", mode);
    return;
  }
  const int code = std::atoi(params[1].c_str());
  if (code > kLastCode) {
    ZEM_LOG(kLogError, kTag, "the code is %d", code);
    return;
  }
  Config().SetRunningModeSupportCode(mode, code);
}

// Only the exact text 0 switches decoding off; an empty string or the word false switches it on.
void EnableDecoder(const Params& params) { Config().EnableDecoderHwaccels(params[0] != "0"); }

void SetKVConfig(const Params& params) { Config().SetKVConfig(params[0], params[1]); }

struct Command {
  const char* name;
  size_t param_count;
  const char* count_name;  // in the log
  void (*run)(const Params& params);
};

constexpr Command kCommands[] = {
    {"kLuaCmdSetBlockGpu", 1, "params.size()", SetBlockGpu},
    {"kLuaCmdSetRunningModeSupportCode", 2, "param size", SetSupportCode},
    {"kLuaCmdEnableDecoderHwaccels", 1, "params.size()", EnableDecoder},
    {"kLuaCmdSetKVConfig", 2, "params.size()", SetKVConfig},
};

}  // namespace

ZEMErrorCode_ ZEMCoreConfigParserLua::Parse(const std::string& path) {
  ZEMLuaEnv env;
  if (const ZEMErrorCode_ result = env.Init(); result != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init lua env failed");
    return result;
  }
  env.SetDelegate(this);
  const ZEMErrorCode_ result = env.LoadLuaFile(path);
  if (result != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "load file:%s failed, ret:%d", path.c_str(), result);
  }
  return result;
}

std::list<std::string> ZEMCoreConfigParserLua::OnLuaCmd(const std::string& command,
                                                        const Params& params, bool* handled) {
  for (const Command& row : kCommands) {
    if (command != row.name) continue;
    *handled = true;
    // The setters index params unchecked, so param_count must cover the indices they use. A wrong
    // count still leaves handled true, because the command is known.
    if (params.size() == row.param_count) {
      row.run(params);
    } else {
      ZEM_LOG(kLogError, kTag, "the %s is %d", row.count_name, static_cast<int>(params.size()));
    }
    break;
  }
  return {};
}

}  // namespace zem
