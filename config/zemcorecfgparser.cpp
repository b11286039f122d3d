/*
 * Picks the configuration parser for a path from its text alone, without opening the file.
 */
#include "zem/config/zemcorecfgparser.h"

#include "config/zemcorecfgparser_lua.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCoreConfigParser";

}  // namespace

std::unique_ptr<ZEMCoreConfigParser> ZEMCoreConfigParser::Create(const std::string& path) {
  // The match may be anywhere in the path and Lua is tried first, so a.lua.json gets the Lua
  // parser.
  if (path.find(".lua") != std::string::npos) return std::make_unique<ZEMCoreConfigParserLua>();
  if (path.find(".json") != std::string::npos) {
    ZEM_LOG(kLogError, kTag, "do not support json config file");
  } else {
    ZEM_LOG(kLogError, kTag, "not support, the file_path is:%s", path.c_str());
  }
  return nullptr;
}

}  // namespace zem
