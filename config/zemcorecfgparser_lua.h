#pragma once

#include "zem/config/zemcorecfgparser.h"
#include "zem/config/zemluaenv.h"

namespace zem {

// Runs the file once. Its commands change the configuration one by one, also when it fails later.
class ZEMCoreConfigParserLua : public ZEMCoreConfigParser, public ZEMLuaEnv::Delegate {
 public:
  ZEMErrorCode_ Parse(const std::string& path) override;
  std::list<std::string> OnLuaCmd(const std::string& command,
                                  const std::vector<std::string>& params, bool* handled) override;
};

}  // namespace zem
