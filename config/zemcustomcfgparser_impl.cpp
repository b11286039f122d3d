/*
 * Runs a host's Lua script and relays its commands to a C callback. Parse stores the callback
 * before loading the file, because commands reach OnLuaCmd during the load. Strings that the
 * callback adds become the command's results.
 */
#include "config/zemcustomcfgparser_impl.h"

#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCustomCfgParserImpl";

}  // namespace

ZEMErrorCode_ ZEMCustomLuaConfigParser::Parse(const std::string& path,
                                              ZEMLuaConfigCommandFunc callback) {
  callback_ = callback;
  ZEMLuaEnv env;
  if (const ZEMErrorCode_ result = env.Init(); result != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "init the luaenv failed");
    return result;
  }
  env.SetDelegate(this);
  const ZEMErrorCode_ result = env.LoadLuaFile(path);
  if (result != ZEM_OK) ZEM_LOG(kLogError, kTag, "load the lua file failed");
  return result;
}

std::list<std::string> ZEMCustomLuaConfigParser::OnLuaCmd(const std::string& command,
                                                          const std::vector<std::string>& params,
                                                          bool* handled) {
  // Without a callback, handled keeps the caller's value.
  if (!callback_) return {};
  std::vector<const char*> texts;
  // These pointers borrow from params, so a host that wants to keep a text after the callback
  // returns must copy it.
  for (const std::string& param : params) texts.push_back(param.c_str());
  std::list<std::string> results;
  callback_(command.c_str(), texts.empty() ? nullptr : texts.data(), texts.size(), &results,
            handled);
  return results;
}

}  // namespace zem
