#include "zem/config/zemluaenv.h"

#include <exception>
#include <lua.hpp>
#include <sstream>

#include "config/lua_commands.h"
#include "zem/config/tea.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"

// Lua leaves a function that raises an error with longjmp, which runs no destructors, and an
// exception must not pass through Lua's frames. So functions that Lua calls hold no objects where
// Lua may raise, and catch what is thrown.
namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLuaEnv";

std::function<std::list<std::string>(const std::string&, const std::vector<std::string>&, bool&)>*
    g_custom_function = nullptr;

// Calls a function where Lua's errors, running out of memory among them, end as a code. The
// function gets `data`; its results, or the error, stay on the stack.
int CallProtected(lua_State* state, lua_CFunction function, void* data, int result_count) {
  lua_pushcfunction(state, function);
  lua_pushlightuserdata(state, data);
  return lua_pcall(state, 1, result_count, 0);
}

// Scripts may raise any value.
const char* ErrorText(lua_State* state) {
  return lua_type(state, -1) == LUA_TSTRING ? lua_tostring(state, -1) : luaL_typename(state, -1);
}

// Forged byte code reaches any of the host's memory, so scripts may only compile text.
constexpr char kTextOnly[] = R"(
local load, loadfile = load, loadfile
function _G.load(chunk, name, _, ...) return load(chunk, name, 't', ...) end
function _G.loadfile(name, _, ...) return loadfile(name, 't', ...) end
function _G.dofile(name) return assert(loadfile(name, 't'))() end
)";

// Scripts can't write files, start programs or load libraries.
void OpenLibraries(lua_State* state) {
  constexpr luaL_Reg kLibraries[] = {
      {LUA_GNAME, luaopen_base},       {LUA_COLIBNAME, luaopen_coroutine},
      {LUA_TABLIBNAME, luaopen_table}, {LUA_STRLIBNAME, luaopen_string},
      {LUA_MATHLIBNAME, luaopen_math}, {LUA_UTF8LIBNAME, luaopen_utf8},
  };
  for (const luaL_Reg& library : kLibraries) {
    luaL_requiref(state, library.name, library.func, 1);
    lua_pop(state, 1);
  }
  if (luaL_dostring(state, kTextOnly) != LUA_OK) lua_error(state);
}

// Of an argument that is a text already.
std::string TextAt(lua_State* state, int index) {
  size_t size = 0;
  const char* text = lua_tolstring(state, index, &size);
  return {text, size};
}

int LuaLog(lua_State* state) {
  const int count = lua_gettop(state);
  if (count == 1) {
    ZEM_LOG(kLogInfo, kTag, "lua script log|%s", luaL_checkstring(state, 1));
  } else {
    ZEM_LOG(kLogError, kTag, "the param cnt from lua is %d", count);
  }
  return 0;
}

int PushTexts(lua_State* state) {
  const auto& texts = *static_cast<const std::list<std::string>*>(lua_touserdata(state, 1));
  const int count = static_cast<int>(texts.size());
  luaL_checkstack(state, count, "too many results");
  for (const std::string& text : texts) lua_pushstring(state, text.c_str());
  return count;
}

struct FunctionCall {
  const std::string& name;
  const std::list<std::string>& arguments;
  bool found = false;
};

int CallFunction(lua_State* state) {
  FunctionCall& call = *static_cast<FunctionCall*>(lua_touserdata(state, 1));
  call.found = lua_getglobal(state, call.name.c_str()) == LUA_TFUNCTION;
  if (!call.found) return 0;
  const int count = static_cast<int>(call.arguments.size());
  luaL_checkstack(state, count, "too many arguments");
  for (const std::string& argument : call.arguments) lua_pushstring(state, argument.c_str());
  lua_call(state, count, 1);
  lua_tostring(state, -1);  // a number becomes its text
  return 1;
}

}  // namespace

ZEMLuaEnv::ZEMLuaEnv() : state_(nullptr, lua_close) {}

// The script's finalizers run in here. By then Lua2C no longer finds this object.
ZEMLuaEnv::~ZEMLuaEnv() { state_.reset(); }

ZEMErrorCode_ ZEMLuaEnv::Init() {
  state_.reset(luaL_newstate());
  if (!state_) return ZEM_ALLOC_FAILED;
  *static_cast<ZEMLuaEnv**>(lua_getextraspace(state_.get())) = this;
  const auto open = [](lua_State* state) {
    OpenLibraries(state);
    lua_register(state, "Lua2C", Lua2C);
    lua_register(state, "LuaLog", LuaLog);
    return 0;
  };
  if (CallProtected(state_.get(), open, nullptr, 0) == LUA_OK) return ZEM_OK;
  state_.reset();
  return ZEM_ALLOC_FAILED;
}

ZEMErrorCode_ ZEMLuaEnv::LoadLuaFile(const std::string& path) {
  const std::string extension = GetFileExtName(path);
  std::string text;
  if (extension == "en" || extension == "en2") {
    const bool twice = extension == "en2";
    std::stringstream stream;
    if (!(twice ? decryptFileTwiceToStream : decryptFileToStream)(path.c_str(), stream)) {
      ZEM_LOG(kLogError, kTag, "%sdecrypt the file failed", twice ? "twice_" : "");
      return ZEM_SCRIPT_FAILED;
    }
    Stream2String(stream, text);
  } else {
    LoadFileToString(path, text);
  }
  if (text.empty()) {
    ZEM_LOG(kLogError, kTag, "the cfg lua file:%s is empty", path.c_str());
    return ZEM_SCRIPT_FAILED;
  }
  ZEM_LOG(kLogInfo, kTag, "the first line of lua is %s", text.substr(0, text.find('\n')).c_str());
  return LoadLuaString(text);
}

ZEMErrorCode_ ZEMLuaEnv::LoadLuaString(const std::string& text) {
  lua_State* state = state_.get();
  if (!state) {
    ZEM_LOG(kLogError, kTag, "the lua state is not inited");
    return ZEM_SCRIPT_NOT_INITED;
  }
  if (const int status = luaL_loadstring(state, text.c_str()); status != LUA_OK) {
    ZEM_LOG(kLogError, kTag, "load lua file failed, ret:%d, msg:%s", status, ErrorText(state));
    lua_pop(state, 1);
    return ZEM_SCRIPT_FAILED;
  }
  if (const int status = lua_pcall(state, 0, 0, 0); status != LUA_OK) {
    ZEM_LOG(kLogError, kTag, "runs lua file failed, ret:%d err_msg:%s", status, ErrorText(state));
    lua_pop(state, 1);
    return ZEM_SCRIPT_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLuaEnv::CallLuaFunction(const std::string& name,
                                         const std::list<std::string>& arguments,
                                         std::string& result) {
  lua_State* state = state_.get();
  if (!state) {
    ZEM_LOG(kLogError, kTag, "call lua function without intied");
    return ZEM_SCRIPT_NOT_INITED;
  }
  FunctionCall call{name, arguments};
  const int status = CallProtected(state, CallFunction, &call, 1);
  ZEMErrorCode_ answer = ZEM_SCRIPT_FAILED;
  if (!call.found) {
    ZEM_LOG(kLogError, kTag, "get the function:%s from lua failed", name.c_str());
  } else if (status != LUA_OK) {
    ZEM_LOG(kLogError, kTag, "call lua function failed, ret:%d", status);
  } else if (lua_type(state, -1) != LUA_TSTRING) {
    ZEM_LOG(kLogError, kTag, "the lua function returns type is not string");
  } else {
    result = lua_tostring(state, -1);
    answer = ZEM_OK;
  }
  lua_pop(state, 1);
  return answer;
}

int ZEMLuaEnv::Lua2C(lua_State* state) {
  ZEMLuaEnv* env = *static_cast<ZEMLuaEnv**>(lua_getextraspace(state));
  if (env->state_.get() != state) return 0;  // a coroutine, which has a state of its own
  for (int i = 1; i <= lua_gettop(state); ++i) luaL_checkstring(state, i);
  const int count = env->Lua2CImpl(state);
  return count >= 0 ? count : luaL_error(state, "the command failed");
}

// Takes texts only. A negative answer stands for an error that the caller raises.
int ZEMLuaEnv::Lua2CImpl(lua_State* state) {
  const int count = lua_gettop(state);
  if (count == 0) {
    ZEM_LOG(kLogError, kTag, "the param cnt from lua is 0");
    return 0;
  }
  try {
    const std::string command = TextAt(state, 1);
    if (command.empty()) return 0;
    std::vector<std::string> params;
    for (int i = 2; i <= count; ++i) params.push_back(TextAt(state, i));
    std::list<std::string> results = RunCommand(command, params);
    if (CallProtected(state, PushTexts, &results, LUA_MULTRET) == LUA_OK) {
      return static_cast<int>(results.size());
    }
    ZEM_LOG(kLogError, kTag, "%s", ErrorText(state));
  } catch (const std::exception& error) {
    ZEM_LOG(kLogError, kTag, "exception:%s", error.what());
  } catch (...) {
    ZEM_LOG(kLogError, kTag, "exception:%s", "unknown");
  }
  return -1;
}

std::list<std::string> ZEMLuaEnv::RunCommand(const std::string& command,
                                             const std::vector<std::string>& params) const {
  bool handled = false;
  if (g_custom_function) {
    std::list<std::string> results = (*g_custom_function)(command, params, handled);
    if (handled) return results;
  }
  if (delegate_) {
    std::list<std::string> results = delegate_->OnLuaCmd(command, params, &handled);
    if (handled) return results;
  }
  if (auto results = RunBuiltInCommand(command, params)) return std::move(*results);
  ZEM_LOG(kLogError, kTag, "unknown cmd type:%s", command.c_str());
  return {"kLuaEnvNotSupportCommand"};
}

void SetCustomLuaEnvFunc(
    std::function<std::list<std::string>(const std::string&, const std::vector<std::string>&,
                                         bool&)>* function) {
  g_custom_function = function;
}

}  // namespace zem
