#pragma once

#include "zem/config/zemluaenv.h"

namespace zem {

// Runs a script of the host's, whose commands the host's callback answers first.
class ZEMCustomLuaConfigParser : public ZEMLuaEnv::Delegate {
 public:
  ZEMErrorCode_ Parse(const std::string& path, ZEMLuaConfigCommandFunc callback);
  std::list<std::string> OnLuaCmd(const std::string& command,
                                  const std::vector<std::string>& params, bool* handled) override;

 private:
  ZEMLuaConfigCommandFunc callback_ = nullptr;
};

}  // namespace zem
