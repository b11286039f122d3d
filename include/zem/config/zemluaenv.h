#pragma once

#include <functional>
#include <list>
#include <memory>
#include <string>
#include <vector>

#include "zem_core.h"

struct lua_State;

namespace zem {

// Runs configuration scripts. A script talks to this library through Lua2C, which takes the name of
// a command with its parameters and returns texts, and through LuaLog. Use it from one thread.
class ZEM_API ZEMLuaEnv {
 public:
  // Answers commands before the built-in ones do. For a command of its own it sets *handled; else
  // it returns nothing.
  class ZEM_API Delegate {
   public:
    virtual ~Delegate() = default;
    virtual std::list<std::string> OnLuaCmd(const std::string& command,
                                            const std::vector<std::string>& params,
                                            bool* handled) = 0;
  };

  ZEMLuaEnv();
  virtual ~ZEMLuaEnv();
  ZEMLuaEnv(const ZEMLuaEnv&) = delete;
  ZEMLuaEnv& operator=(const ZEMLuaEnv&) = delete;

  ZEMErrorCode_ Init();
  void SetDelegate(Delegate* delegate) { delegate_ = delegate; }
  ZEMErrorCode_ LoadLuaFile(const std::string& path);  // plain, .en or .en2
  ZEMErrorCode_ LoadLuaString(const std::string& text);
  // Calls a global function that returns one text or number.
  ZEMErrorCode_ CallLuaFunction(const std::string& name, const std::list<std::string>& arguments,
                                std::string& result);

 private:
  static int Lua2C(lua_State* state);
  int Lua2CImpl(lua_State* state);
  std::list<std::string> RunCommand(const std::string& command,
                                    const std::vector<std::string>& params) const;

  std::unique_ptr<lua_State, void (*)(lua_State*)> state_;
  Delegate* delegate_ = nullptr;
};

// Answers commands of every script before delegates do, under the same rule. The function stays the
// caller's; null removes it. Set it before scripts run.
ZEM_API void SetCustomLuaEnvFunc(
    std::function<std::list<std::string>(const std::string& command,
                                         const std::vector<std::string>& params, bool& handled)>*
        function);

}  // namespace zem
