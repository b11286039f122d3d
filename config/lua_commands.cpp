// Answers the built-in commands of scripts by name. RunBuiltInCommand searches kQuestions first,
// whose answers take no parameters, and then kCommands, whose functions check their parameters
// themselves. Results go back as lists of strings, with numbers in decimal. A parameter count that
// a command can't use is logged and answered with a fallback or an empty list, so that a missing
// result means only an unknown name.
#define ZEM_LOG_FILE "zemluaenv"

#include "config/lua_commands.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <stdexcept>

#include "config/bounded_regex.h"
#include "zem/config/zemdevinfo.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemremotecalc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLuaEnv";

using Params = std::vector<std::string>;
using Results = std::list<std::string>;

// ---- questions: whatever the parameters, one answer

std::string MemorySize() {
  // Still answers after a failure: with 0, unless the call has written something else.
  unsigned long long mib = 0;
  const ZEMErrorCode_ result = ZEMDevInfo::GetMemorySize(&mib);
  if (result != ZEM_OK) ZEM_LOG(kLogError, kTag, "get mem size failed, ret:%d", result);
  return std::to_string(mib);
}

// Calls a classifier that fills two numbers at once, so that a question can pick one of them. Its
// return value is ignored; numbers it doesn't set stay 0, and the script gets "0".
struct CpuNumbers {
  int series = 0;
  int model = 0;

  explicit CpuNumbers(bool (*classify)(int&, int&)) { classify(series, model); }
};

struct Question {
  const char* name;
  std::string (*answer)();
};

// The lambdas capture nothing, so they convert to plain function pointers and the table can be a
// constant.
constexpr Question kQuestions[] = {
    {"kLuaCmdSystemVersion", ZEMDevInfo::GetSystemVersion},
    {"kLuaCmdCpuInfo", ZEMDevInfo::GetCpuInfoString},
    {"kLuaCmdDeviceModel", ZEMDevInfo::GetModelName},
    {"kLuaCmdGpuCount", [] { return std::to_string(ZEMDevInfo::GetGpuCount()); }},
    {"kLuaCmdGetUserId", [] { return GetGlobalInstance()->user_identifier(); }},
    {"kLuaCmdCpuCount", [] { return std::to_string(ZEMDevInfo::GetLogicalCpuCount()); }},
    {"kLuaCmdPhysicalCpuCount", [] { return std::to_string(ZEMDevInfo::GetPhysicalCpuCount()); }},
    {"kLuaCmdDevMemSize", MemorySize},
    {"kLuaCmdZEMVersion", [] { return std::string(ZEMGetVersion()); }},
    {"kLuaCmdIntelCore",
     [] { return std::to_string(CpuNumbers(ZEMDevInfo::IsCpuIntelCore).series); }},
    {"kLuaCmdIntelCoreModelType",
     [] { return std::to_string(CpuNumbers(ZEMDevInfo::IsCpuIntelCore).model); }},
    {"kLuaCmdAMDCore", [] { return std::to_string(CpuNumbers(ZEMDevInfo::IsCpuAMDCore).series); }},
    {"kLuaCmdGetAMDCoreModelType",
     [] { return std::to_string(CpuNumbers(ZEMDevInfo::IsCpuAMDCore).model); }},
};

// ---- commands with parameters

Results RunningModeSupport(const Params& params) {
  // Set before any check, so that a wrong parameter count also gives the script a number to read.
  ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_UNDECIDED;
  if (params.size() != 1) {
    ZEM_LOG(kLogError, kTag, "the param size is %d", static_cast<int>(params.size()));
    return {std::to_string(code)};
  }
  // Text that doesn't start with a number becomes 0, so "abc" asks about mode 0.
  const auto mode = static_cast<ZEMRunningMode_>(std::atoi(params[0].c_str()));
  if (IsSupportRunningModeInner(mode, &code) != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "the running mode is %d", mode);
  }
  return {std::to_string(code)};
}

Results GpuInfo(const Params& params) {
  if (params.size() == 1) return {ZEMDevInfo::GetGpuInfoString(std::atoi(params[0].c_str()))};
  ZEM_LOG(kLogError, kTag, "the param size is %d", static_cast<int>(params.size()));
  return {"unknown"};
}

// Brackets that are escaped or stand in a class open and close nothing.
int GroupDepth(const std::string& pattern) {
  // In "(a(b)[(])" the depth goes 1, 2, 1, the bracket in the class is passed over, and the result
  // is 2. Unbalanced brackets aren't reported here.
  int depth = 0;
  int deepest = 0;
  bool in_class = false;
  for (size_t i = 0; i < pattern.size(); ++i) {
    const char c = pattern[i];
    if (c == '\\') {
      // After a backslash at the very end, index i + 1 is the string's size, where operator[]
      // gives a zero character.
      i += pattern[i + 1] == 'c' ? 2 : 1;  // "\c" takes any character with it
    } else if (in_class) {
      const char kind = pattern[i + 1];  // [:alpha:], [.a.] and [=a=] have an end of their own
      if (c == '[' && (kind == ':' || kind == '.' || kind == '=')) {
        // Moves to the "]" of ":]", which would otherwise seem to close the whole class: in
        // "[[:alpha:](]" the round bracket would then count as a group. Without an end, i lands
        // beyond the pattern and the loop stops.
        i = std::min(pattern.find(std::string{kind, ']'}, i + 2), pattern.size()) + 1;
      }
      // Here c is still the character read before any jump, so a skipped [:alpha:] leaves the
      // class open.
      in_class = c != ']';
    } else if (c == '[') {
      in_class = true;
    } else if (c == '(') {
      deepest = std::max(deepest, ++depth);
    } else if (c == ')') {
      --depth;
    }
  }
  return deepest;
}

bool Matches(const std::string& text, const std::string& pattern) {
  constexpr size_t kLongestText = 512;
  constexpr size_t kLongestPattern = 4096;
  // The limits themselves are allowed: 512 bytes of text pass, 513 don't. The script can't tell a
  // refusal from a mismatch.
  if (text.size() > kLongestText || pattern.size() > kLongestPattern) return false;
  constexpr int kDeepestGroup = 64;  // the pattern's compiler calls itself for each
  // Has to come before the pattern is compiled, because running out of stack isn't an exception
  // that the handler below could catch.
  if (GroupDepth(pattern) > kDeepestGroup) {
    ZEM_LOG(kLogError, kTag, "bad pattern:%s, %s", pattern.c_str(), "its groups are too deep");
    return false;
  }
  try {
    // The default matcher calls itself for every step: a short text and a few nested groups use up
    // any stack, or years. This one doesn't, but knows no back-references. Keeping what each group
    // matched would cost it hundreds of times as much.
    using namespace std::regex_constants;
    // The whole text has to match, not a part of it: "10" doesn't match "10.0".
    return std::regex_match(text, MakeRegex(pattern, ECMAScript | nosubs | __polynomial));
  } catch (const std::regex_error& error) {
    ZEM_LOG(kLogError, kTag, "bad pattern:%s, %s", pattern.c_str(), error.what());
    return false;
  }
}

Results RegexMatch(const Params& params) {
  // A wrong parameter count gives an empty list, which differs from the "0" of a mismatch.
  if (params.size() == 2) return {Matches(params[0], params[1]) ? "1" : "0"};
  ZEM_LOG(kLogError, kTag, "the params.size() is %d", static_cast<int>(params.size()));
  return {};
}

Results KeyValueReport(const Params& params) {
  // The count must be odd: a name for the report, then keys and values in turn. Refusing 0 along
  // with the other even counts guarantees that params[0] and each params[i + 1] exist. With five
  // parameters, i is 1 and then 3.
  if (params.size() % 2 == 0) {
    ZEM_LOG(kLogError, kTag, "the params.size() is %d", static_cast<int>(params.size()));
    return {};
  }
  std::map<std::string, std::string> pairs;
  // When a key is repeated, emplace keeps its first value.
  for (size_t i = 1; i < params.size(); i += 2) pairs.emplace(params[i], params[i + 1]);
  GetGlobalInstance()->key_value_report().Report(params[0], pairs);
  return {};
}

Results SetRemoteProcCreateTimeout(const Params& params) {
  if (params.empty()) {
    ZEM_LOG(kLogError, kTag, "the param size is 0");
    return {};
  }
  int milliseconds = 0;
  try {
    // Reads only the number at the start, so "250ms" gives 250.
    milliseconds = std::stoi(params[0]);
  } catch (const std::invalid_argument&) {
    ZEM_LOG(kLogError, kTag, "the remote_proc_create_timeout_str:%s is not number",
            params[0].c_str());
  } catch (const std::out_of_range&) {
    ZEM_LOG(kLogError, kTag, "the remote_proc_create_timeout_str:%s is out of range",
            params[0].c_str());
  }
  ZEMRemoteCalcSetProcCreateTimeout(milliseconds);
  return {};
}

struct Command {
  const char* name;
  Results (*run)(const Params& params);
};

constexpr Command kCommands[] = {
    {"kLuaCmdIsSupportRunningModeInner", RunningModeSupport},
    {"kLuaCmdGpuInfo", GpuInfo},
    {"kLuaCmdRegexMatch", RegexMatch},
    {"kLuaCmdKeyValueReport", KeyValueReport},
    {"kLuaCmdSetRemoteProcCreateTimeout", SetRemoteProcCreateTimeout},
};

}  // namespace

// A command that has run but has nothing to say returns an empty list, not an empty optional.
std::optional<std::list<std::string>> RunBuiltInCommand(const std::string& command,
                                                        const std::vector<std::string>& params) {
  for (const Question& question : kQuestions) {
    if (command == question.name) return Results{question.answer()};
  }
  for (const Command& row : kCommands) {
    if (command == row.name) return row.run(params);
  }
  return std::nullopt;
}

}  // namespace zem
