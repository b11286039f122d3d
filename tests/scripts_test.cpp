/*
 * Runs Lua scripts and checks what their commands answer, by three roads: the environment itself,
 * the C interface for a host's own scripts, and core configuration files. Many tests go through
 * Ask, which wraps the command in a second one, "got"; the Listener keeps the parameters of that,
 * and so a script's results get back to C++. The fixture empties the core configuration around
 * each test. Other global state, such as the adapters or the custom function, has to be put back
 * by the test that changes it.
 */
#include <pthread.h>

#include <functional>
#include <map>
#include <stdexcept>

#include <gtest/gtest.h>

#include "platform/compute_device.h"
#include "tests/test_support.h"
#include "zem/config/tea.h"
#include "zem/config/zemdevinfo.h"
#include "zem/config/zemluaenv.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

using Texts = std::list<std::string>;
using Params = std::vector<std::string>;

// Answers "got" by keeping its parameters, and "twice" with its parameter twice.
class Listener : public ZEMLuaEnv::Delegate {
 public:
  Texts OnLuaCmd(const std::string& command, const Params& params, bool* handled) override {
    *handled = command == "got" || command == "twice" || command == "throw";
    if (command == "throw") throw std::runtime_error("from the delegate");
    // Without a parameter at(0) throws, as "throw" does on purpose.
    if (command == "twice") return {params.at(0), params.at(0)};
    if (command == "got") got.push_back(params);
    return {};
  }
  std::vector<Params> got;
};

class Scripts : public testing::Test {
 protected:
  Scripts() {
    GetGlobalInstance()->core_config().SetConfigFile("");
    env_.SetDelegate(&listener_);
    EXPECT_EQ(ZEM_OK, env_.Init());
  }
  ~Scripts() override { GetGlobalInstance()->core_config().SetConfigFile(""); }

  // What Lua2C gives for these arguments.
  Params Ask(const std::string& arguments) {
    listener_.got.clear();
    // The inner call stands last in the outer one's list, so Lua passes on all of its results: for
    // 'twice', 3 the listener gets {"3", "3"}, and for a command without a result an empty list.
    EXPECT_EQ(ZEM_OK, env_.LoadLuaString("Lua2C('got', Lua2C(" + arguments + "))")) << arguments;
    // The marker tells a script that never reached "got" from a command that answered nothing.
    return listener_.got.empty() ? Params{"nothing got"} : listener_.got[0];
  }

  test::LogLines log_;
  Listener listener_;
  // Declared after the listener and so destroyed before it. The environment holds a pointer to the
  // listener, and finalizers may still run while it closes.
  ZEMLuaEnv env_;
};

TEST_F(Scripts, EveryCommandAnswers) {
  // Two made-up adapters and a user make those answers the same on any machine. Both are undone at
  // the end, since they belong to the process.
  platform::SetAdaptersForTest(std::vector<platform::Adapter>{{1, "one", 0}, {2, "two", 0}});
  GetGlobalInstance()->user_identifier() = "somebody";
  int core = 0, core_model = 0, ryzen = 0, ryzen_model = 0;
  // What depends on the machine is asked of ZEMDevInfo directly, so the table checks that values
  // are passed on and not what they are.
  ZEMDevInfo::IsCpuIntelCore(core, core_model);
  ZEMDevInfo::IsCpuAMDCore(ryzen, ryzen_model);
  unsigned long long memory = 0;
  ZEMDevInfo::GetMemorySize(&memory);
  // The first text is Lua source that is pasted into the call, so a mode can be the number 17 or
  // the text '0'. Mode 54 and a missing mode both give 6. An empty list means that the command
  // returns nothing, unlike "unknown" or the answer for a command that does not exist.
  const std::pair<const char*, Params> cases[] = {
      {"'kLuaCmdSystemVersion'", {"10.0.19045"}},
      {"'kLuaCmdCpuInfo'", {ZEMDevInfo::GetCpuInfoString()}},
      {"'kLuaCmdIsSupportRunningModeInner', 17", {"1"}},
      {"'kLuaCmdIsSupportRunningModeInner', '0'", {"0"}},
      {"'kLuaCmdIsSupportRunningModeInner', 54", {"6"}},
      {"'kLuaCmdIsSupportRunningModeInner'", {"6"}},
      {"'kLuaCmdDeviceModel'", {ZEMDevInfo::GetModelName()}},
      {"'kLuaCmdGpuCount'", {"2"}},
      {"'kLuaCmdGpuInfo', 1", {"2\ntwo\n0\n0\n0\n0\n"}},
      {"'kLuaCmdGpuInfo'", {"unknown"}},
      {"'kLuaCmdGetUserId'", {"somebody"}},
      {"'kLuaCmdCpuCount', 'ignored'", {std::to_string(ZEMDevInfo::GetLogicalCpuCount())}},
      {"'kLuaCmdPhysicalCpuCount'", {std::to_string(ZEMDevInfo::GetPhysicalCpuCount())}},
      {"'kLuaCmdDevMemSize'", {std::to_string(memory)}},
      {"'kLuaCmdZEMVersion'", {ZEMGetVersion()}},
      {"'kLuaCmdIntelCore'", {std::to_string(core)}},
      {"'kLuaCmdIntelCoreModelType'", {std::to_string(core_model)}},
      {"'kLuaCmdAMDCore'", {std::to_string(ryzen)}},
      {"'kLuaCmdGetAMDCoreModelType'", {std::to_string(ryzen_model)}},
      {"'kLuaCmdRegexMatch', 'abc', 'a.c'", {"1"}},
      {"'kLuaCmdRegexMatch', 'abc', 'b'", {"0"}},
      {"'kLuaCmdRegexMatch', 'abc'", {}},
      {"'kLuaCmdKeyValueReport', 'event'", {}},
      {"'kLuaCmdSetRemoteProcCreateTimeout', ' 12ms'", {}},
      {"'kLuaCmdSetRemoteProcCreateTimeout'", {}},
      {"'kLuaCmdNobodyKnows'", {"kLuaEnvNotSupportCommand"}},
      {"'twice', 3", {"3", "3"}},
      {"''", {}},
      {"", {}},
  };
  for (const auto& [arguments, expected] : cases) EXPECT_EQ(expected, Ask(arguments)) << arguments;
  EXPECT_TRUE(log_.Has("unknown cmd type:kLuaCmdNobodyKnows"));
  Ask("'kLuaCmdSetRemoteProcCreateTimeout', 0");  // the default again
  platform::SetAdaptersForTest(std::nullopt);
  GetGlobalInstance()->user_identifier().clear();
}

// As on the threads of some hosts: 512 KB. The address sanitizer's frames are many times larger.
void OnSmallStack(std::function<void()> body) {
#if defined(__SANITIZE_ADDRESS__)
  constexpr size_t kStack = 8 << 20;
#elif defined(__SSP_STRONG__)  // the compiler's guards take half as much again
  constexpr size_t kStack = 768 << 10;
#else
  constexpr size_t kStack = 512 << 10;
#endif
  // The stack size is the reason for using pthreads directly: std::thread has no way to set it.
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  const auto run = [](void* function) -> void* {
    (*static_cast<std::function<void()>*>(function))();
    return nullptr;
  };
  pthread_t thread;
  // The thread gets the address of body, a parameter of this function. That holds only because the
  // join below waits for its end.
  ASSERT_EQ(0, pthread_create(&thread, &attributes, run, &body));
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

TEST_F(Scripts, PatternsNeitherOverflowNorHang) {
  // Limits answer 0 like a mismatch. 512 letters match 'a*' and 513 do not; 'a?' repeated 2048
  // times makes 4096 characters and is accepted, 2049 times is refused. Other rows nest groups
  // deeply or repeat empty ones, which costs a recursive matcher its stack, or put brackets inside
  // character classes, where they open and close no group.
  const std::pair<const char*, const char*> cases[] = {
      {"('a'):rep(512), 'a*'", "1"},
      {"('a'):rep(513), 'a*'", "0"},
      {"('a'):rep(1000000), '(a|b)*'", "0"},
      {"('a'):rep(512), ('('):rep(64) .. 'a' .. (')'):rep(64) .. '*'", "1"},
      {"'a', ('('):rep(2047) .. 'a' .. (')'):rep(2047)", "0"},
      {"'a', ('('):rep(4096)", "0"},
      {"(')'):rep(65), ('([)]'):rep(65) .. (')'):rep(65)", "0"},
      {"(')'):rep(65), ('([[:digit:])]'):rep(65) .. (')'):rep(65)", "0"},
      {"('('):rep(200), ('[(]\\\\('):rep(100)", "1"},
      {"'a', ('a'):rep(4096)", "0"},
      {"'', ('|'):rep(4096)", "1"},
      {"'a', '(|){10000}'", "0"},
      {"'', '(|){2500}'", "1"},
      {"'a', ('a?'):rep(2048)", "1"},
      {"'a', ('a?'):rep(2049)", "0"},
      {"('a'):rep(40), '(a*)*b'", "0"},
      {"('a'):rep(512), ('(a?)'):rep(1024)", "1"},
      {"'a', '('", "0"},
      {"'a', 'a{1000000000}'", "0"},
      {"'NVIDIA GeForce GTX 1060', '.*GTX\\\\s(9|10)\\\\d\\\\d.*'", "1"},
  };
  OnSmallStack([&] {
    for (const auto& [arguments, expected] : cases) {
      // Rows such as '(a*)*b' on forty letters have exponentially many ways to fail. A matcher
      // that tries them all would not come back within the 5000 ms allowed below.
      const uint64_t start = GetTickCount();
      EXPECT_EQ(Params{expected}, Ask(std::string("'kLuaCmdRegexMatch', ") + arguments))
          << arguments;
      EXPECT_LT(GetTickCount() - start, 5000) << arguments;
    }
  });
}

TEST_F(Scripts, ReportKeepsTheFirstValueOfAKey) {
  // Static so that the lambda can use it without a capture and still serve as a plain function. It
  // is cleared because it would keep its text if the test ran again in this process.
  static std::string report;
  report.clear();
  GetGlobalInstance()->key_value_report().SetReportFunc(
      [](const char* event, int count, const char** keys, const char** values) {
        report += event;
        for (int i = 0; i < count; ++i) report += std::string(",") + keys[i] + "=" + values[i];
      });
  Ask("'kLuaCmdKeyValueReport', 'event', 'k', 'first', 'k', 'second', 'a', 1");
  Ask("'kLuaCmdKeyValueReport', 'uneven', 'k'");
  GetGlobalInstance()->key_value_report().SetReportFunc(nullptr);
  // Keys come out in alphabetical order, the second value of k is dropped, and the number 1 has
  // become text. The event "uneven", with a key but no value, is not reported at all.
  EXPECT_EQ("event,a=1,k=first", report);
}

TEST_F(Scripts, ErrorsEndTheScriptOnly) {
  // The causes range from syntax errors and errors without a text to types that cannot be passed
  // on and an exception from the delegate. Lua's own io.open returns nil for a missing file and
  // raises nothing, so the last row shows that scripts have no io. The long texts do not fit into
  // a string object itself; they would leak if an error skipped its destructor.
  const char* const scripts[] = {
      "this is no Lua",
      "error('text')",
      "error({})",
      "Lua2C('got', 'a long text that lives on the heap', {})",
      "Lua2C(nil)",
      "LuaLog(print)",
      "Lua2C('throw', 'a long text that lives on the heap')",
      "io.open('file')",
  };
  for (const char* script : scripts) {
    EXPECT_EQ(ZEM_SCRIPT_FAILED, env_.LoadLuaString(script)) << script;
  }
  // The fourth script did name "got", but one bad parameter keeps the whole command from the
  // delegate.
  EXPECT_TRUE(listener_.got.empty());
  // The same environment goes on working after all these errors; one without Init refuses every
  // script with a code of its own.
  EXPECT_EQ((Params{"x", "x"}), Ask("'twice', 'x'"));
  EXPECT_EQ(ZEM_SCRIPT_NOT_INITED, ZEMLuaEnv().LoadLuaString("return"));
}

TEST_F(Scripts, NumbersHavePointsInAGermanHost) {
  const test::GermanHost host;
  // Turning a number into text follows the C locale, which would give 1,5 here. The point has to
  // stay both when Lua2C converts the number and when the script joins it to a string.
  EXPECT_EQ((Params{"1.5", "1.5"}), Ask("'twice', 0.5 * 3"));
  EXPECT_EQ((Params{"x1.5", "x1.5"}), Ask("'twice', 'x' .. 0.5 * 3"));
  // Division gives a float in Lua even when it comes out even, hence 2.0 and not 2.
  EXPECT_EQ((Params{"x2.0", "x2.0"}), Ask("'twice', 'x' .. 4 / 2"));
}

TEST_F(Scripts, HaveTheSameLettersInATurkishHost) {
  const test::TurkishHost host;
  EXPECT_EQ((Params{"intel", "intel"}), Ask("'twice', ('INTEL'):lower()"));
  EXPECT_EQ((Params{"INTEL", "INTEL"}), Ask("'twice', ('intel'):upper()"));
  // Byte 0xFD is the dotless i in ISO 8859-9. Were it a letter to %a, the match would have length
  // 2. The doubled backslash leaves the escape to Lua.
  EXPECT_EQ((Params{"1", "1"}), Ask("'twice', #('i\\xFD'):match('%a+')"));
  EXPECT_EQ(Params{"1"}, Ask("'kLuaCmdRegexMatch', 'Intel', '[[=i=]]ntel'"));
}

TEST_F(Scripts, RunWhileTheHostChangesItsLocale) {
  const test::GermanHost host;
  std::atomic<bool> ended = false;
  // setlocale acts on the whole process, so the decimal point changes under the running scripts. A
  // conversion that switches the locale for itself, or asks for the point and uses it later, would
  // fail in some of the rounds.
  std::thread changer([&ended] {
    while (!ended) setlocale(LC_NUMERIC, "C"), setlocale(LC_NUMERIC, "zem");
  });
  // Each round converts both ways, number to text and text to number; the many rounds give the two
  // threads a chance to collide.
  for (int i = 0; i < 20'000; ++i)
    EXPECT_EQ(ZEM_OK, env_.LoadLuaString("assert('x' .. 1.5 == 'x1.5' and '1.5' + 1 == 2.5)"));
  // Has to come before the join, since the thread ends only when it sees the flag.
  ended = true;
  changer.join();
}

TEST_F(Scripts, OnlyTextIsCompiled) {
  const test::TempFolder folder;
  // Of a function that hands on its parameter, with one byte changed.
  env_.LoadLuaString("code = string.dump(function(a) return a end, true)");
  // Keeps bytes 1 to 39, puts 255 in place of byte 40 and goes on from byte 41. load has to refuse
  // the binary chunk, which makes assert raise the error; otherwise the damaged function would be
  // called with 1.
  EXPECT_EQ(ZEM_SCRIPT_FAILED,
            env_.LoadLuaString("assert(load(code:sub(1, 39) .. '\\255' .. code:sub(41)))(1)"));
  // Returns 3 and then its own parameters. dofile passes none, so exactly one value comes back,
  // which select('#') counts below.
  const std::string file = folder.Write("file", "return 3, ...");
  EXPECT_EQ(ZEM_OK, env_.LoadLuaString("local file = '" + file + R"('
      assert(load('return x', 'name', 'bt', {x = 3})() == 3 and load('return print')() == print)
      assert(select('#', dofile(file)) == 1 and loadfile(file)(4) == 3 and not load('=')))"));
}

TEST_F(Scripts, CommandsWorkOnTheMainRoadOnly) {
  // Within a coroutine logging works but commands do not reach the delegate. coroutine.wrap passes
  // errors on, so ZEM_OK also shows that the refusal raises none.
  EXPECT_EQ(ZEM_OK, env_.LoadLuaString(R"(
      coroutine.wrap(function() LuaLog('inside') Lua2C('got', 'coroutine') end)()
      setmetatable({}, {__gc = function() Lua2C('got', 'finalizer') end}))"));
  {
    ZEMLuaEnv closing;
    closing.SetDelegate(&listener_);
    ASSERT_EQ(ZEM_OK, closing.Init());
    // The global kept holds the object, so its finalizer runs only when closing is destroyed at
    // the end of the block.
    closing.LoadLuaString("kept = setmetatable({}, {__gc = function() Lua2C('got', 'late') end})");
  }
  EXPECT_TRUE(listener_.got.empty());
  EXPECT_TRUE(log_.Has("lua script log|inside"));
}

TEST_F(Scripts, CustomFunctionComesFirst) {
  // Its address is registered, so it has to live until the nullptr below takes it away again.
  std::function<Texts(const std::string&, const Params&, bool&)> custom =
      [](const std::string& command, const Params&, bool& handled) -> Texts {
    handled = command == "twice" || command == "kLuaCmdCpuCount";
    // Returned whether handled or not. For kLuaCmdGpuInfo handled is false, so this text has to be
    // ignored and the built-in "unknown" appears.
    return {"custom"};
  };
  SetCustomLuaEnvFunc(&custom);
  // The custom function goes before the delegate, which knows 'twice' too, and in the next line
  // before a built-in command.
  EXPECT_EQ(Params{"custom"}, Ask("'twice', 'x'"));
  EXPECT_EQ(Params{"custom"}, Ask("'kLuaCmdCpuCount'"));
  EXPECT_EQ(Params{"unknown"}, Ask("'kLuaCmdGpuInfo'"));
  SetCustomLuaEnvFunc(nullptr);
  EXPECT_EQ((Params{"x", "x"}), Ask("'twice', 'x'"));
}

TEST_F(Scripts, FunctionsAreCalledFromOutside) {
  ASSERT_EQ(ZEM_OK, env_.LoadLuaString(R"(
      function join(a, b) return a .. '-' .. b end
      function number() return 42 end
      function tables() return {} end
      function fails() error('text') end)"));
  struct Case {
    const char* name;
    ZEMErrorCode_ code;
    const char* result;
  };
  const Case cases[] = {{"join", ZEM_OK, "a-b"},
                        {"number", ZEM_OK, "42"},
                        {"tables", ZEM_SCRIPT_FAILED, "untouched"},
                        {"fails", ZEM_SCRIPT_FAILED, "untouched"},
                        {"missing", ZEM_SCRIPT_FAILED, "untouched"}};
  for (const Case& c : cases) {
    // A failed call must not write to the result. A call that works gives text, even for the
    // number 42, and surplus parameters do no harm.
    std::string result = "untouched";
    EXPECT_EQ(c.code, env_.CallLuaFunction(c.name, {"a", "b"}, result)) << c.name;
    EXPECT_EQ(c.result, result) << c.name;
  }
}

TEST_F(Scripts, PlainAndEncryptedFiles) {
  const test::TempFolder folder;
  const std::string plain = folder.Write("plain.lua", "Lua2C('got', 'file')");
  // The same script lies in the folder plain, encrypted once and encrypted twice, and has to run
  // alike from each file.
  encryptFile(plain.c_str(), (folder.path() + "/once.en").c_str());
  encryptFileTwice(plain.c_str(), (folder.path() + "/twice.en2").c_str());
  folder.Write("damaged.en", "not a cipher text");
  folder.Write("empty.lua", "");
  for (const char* name : {"plain.lua", "once.en", "twice.en2"}) {
    listener_.got.clear();
    EXPECT_EQ(ZEM_OK, env_.LoadLuaFile(folder.path() + "/" + name)) << name;
    EXPECT_EQ((std::vector<Params>{{"file"}}), listener_.got) << name;
  }
  // An empty text would be valid Lua, but an empty file counts as one that could not be loaded.
  for (const char* name : {"damaged.en", "empty.lua", "missing.lua", "missing.en2"}) {
    EXPECT_EQ(ZEM_SCRIPT_FAILED, env_.LoadLuaFile(folder.path() + "/" + name)) << name;
  }
}

// ---- the host's own scripts, through the C interface

std::map<std::string, Params> g_commands;

void AnswerCommand(const char* command, const char** params, size_t count, void* result,
                   bool* handled) {
  // The array is null exactly when there are no parameters; the next line then builds an empty
  // list from it.
  EXPECT_EQ(count == 0, params == nullptr);
  g_commands[command] = Params(params, params + count);
  ZEMLuaConfigResultAddString(result, "8");
  // A null text, and in the next line a null result, have to be put up with.
  ZEMLuaConfigResultAddString(result, nullptr);
  ZEMLuaConfigResultAddString(nullptr, "text");
  *handled = std::string(command) == "kLuaCmdCpuCount" || std::string(command) == "tell";
}

TEST_F(Scripts, HostAnswersItsOwnScript) {
  const test::TempFolder folder;
  const std::string script = folder.Write("host.lua", R"(
      Lua2C('tell', Lua2C('kLuaCmdCpuCount'), Lua2C('kLuaCmdGpuInfo'), Lua2C('unknown')))");
  void* parser = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMLuaConfigParserCreate(script.c_str(), AnswerCommand, &parser));
  // Lua cuts each call that is not last in the list to one value, so every inner command adds one
  // entry. The two that the callback does not handle get their built-in answers, although it added
  // "8" for them as well.
  EXPECT_EQ((Params{"8", "unknown", "kLuaEnvNotSupportCommand"}), g_commands["tell"]);
  EXPECT_NE(nullptr, parser);
  EXPECT_EQ(ZEM_OK, ZEMLuaConfigParserDestroy(parser));
  EXPECT_EQ(ZEM_OK, ZEMLuaConfigParserDestroy(nullptr));

  // The parser and the callback may both be left out, but not the path. Without a place for the
  // parser the script still runs.
  EXPECT_EQ(ZEM_OK, ZEMLuaConfigParserCreate(script.c_str(), AnswerCommand, nullptr));
  EXPECT_EQ(ZEM_OK, ZEMLuaConfigParserCreate(script.c_str(), nullptr, nullptr));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMLuaConfigParserCreate(nullptr, AnswerCommand, nullptr));
  // Any address but null will do: a failed creation must leave the caller's pointer alone.
  void* untouched = &g_commands;
  EXPECT_EQ(ZEM_SCRIPT_FAILED, ZEMLuaConfigParserCreate("missing", AnswerCommand, &untouched));
  EXPECT_EQ(&g_commands, untouched);
}

// ---- core configuration files

TEST_F(Scripts, CoreConfigurationFileDecides) {
  const test::TempFolder folder;
  // Some lines are meant to be refused: mode 55, and mode 13 with code 12 or with none. Mode 54
  // and -1 are accepted, as is the negative code -7. The last line feeds the answer of one command
  // into another.
  const std::string a = folder.Write("a.lua", R"(
      Lua2C('kLuaCmdSetRunningModeSupportCode', 2, 5)
      Lua2C('kLuaCmdSetRunningModeSupportCode', 8, 0)
      Lua2C('kLuaCmdSetRunningModeSupportCode', 54, 11)
      Lua2C('kLuaCmdSetRunningModeSupportCode', -1, -7)
      Lua2C('kLuaCmdSetRunningModeSupportCode', 55, 0)
      Lua2C('kLuaCmdSetRunningModeSupportCode', 13, 12)
      Lua2C('kLuaCmdSetRunningModeSupportCode', 13)
      Lua2C('kLuaCmdSetBlockGpu', '1,3')
      Lua2C('kLuaCmdSetKVConfig', 'cpus', Lua2C('kLuaCmdCpuCount')))");
  const std::string b = folder.Write("b.lua", "Lua2C('kLuaCmdSetKVConfig', 'half', 1) error()");
  ZEMCoreConfig& config = GetGlobalInstance()->core_config();
  ASSERT_EQ(ZEM_OK, config.SetConfigFile(a));

  ZEMUnsupportedCode_ code = ZEM_SUPPORTED;
  // The file gave mode 2 the code 5, which overrides the processor's real abilities. With AVX2
  // denied, the default mode falls back to plain C.
  EXPECT_FALSE(ZEMDevInfo::IsSupportAVX2(&code));
  EXPECT_EQ(5, code);
  EXPECT_EQ(ZEMRUNNINGMODE_C, GetDefaultRunningMode(nullptr));
  // Code 0 for mode 8 grants support, whatever the machine has.
  EXPECT_TRUE(ZEMDevInfo::IsSupportCuda(&code));
  EXPECT_EQ(ZEM_SUPPORTED, code);
  EXPECT_FALSE(ZEMDevInfo::IsSupportD3D(&code));  // refused in the file, so the machine answers
  EXPECT_EQ(ZEM_UNSUPPORTED_MISSING, code);
  config.GetRunningModeSupportCode(54, &code);
  EXPECT_EQ(11, code);
  config.GetRunningModeSupportCode(-1, &code);
  EXPECT_EQ(-7, code);
  EXPECT_EQ((std::set<int>{1, 3}), config.blocked_gpus());
  std::string value;
  EXPECT_EQ(ZEM_OK, config.GetKVConfig("cpus", &value));
  EXPECT_EQ(std::to_string(ZEMDevInfo::GetLogicalCpuCount()), value);
  EXPECT_FALSE(ZEMDevInfo::IsSupportDecoderHwaccels());
  EXPECT_TRUE(log_.Has("the decoder is closed by config file"));

  // What b set before its error remains, while everything from a is gone. A failed file therefore
  // does not bring the former configuration back.
  EXPECT_EQ(ZEM_SCRIPT_FAILED, config.SetConfigFile(b));
  EXPECT_EQ(ZEM_OK, config.GetKVConfig("half", &value));
  EXPECT_EQ(ZEM_NO_SUCH_KEY, config.GetKVConfig("cpus", &value));
  EXPECT_EQ(ZEMDevInfo::IsSupportAVX2Inner(), ZEMDevInfo::IsSupportAVX2(nullptr));
  EXPECT_EQ(ZEM_SCRIPT_FAILED, config.SetConfigFile("a.json"));

  // Going back to the first file has to run it again, since b has replaced its settings.
  EXPECT_EQ(ZEM_OK, config.SetConfigFile(a));
  EXPECT_FALSE(ZEMDevInfo::IsSupportAVX2(nullptr));
}

TEST_F(Scripts, OnlyZeroSwitchesTheDecoderOff) {
  const test::TempFolder folder;
  // Only the exact text 0 switches off; "false" and an empty text leave the decoder on.
  const std::pair<const char*, bool> cases[] = {
      {"0", false}, {"1", true}, {"false", true}, {"", true}};
  for (const auto& [text, expected] : cases) {
    // Each text gets a file of its own, such as decoderfalse.lua, so no row reuses the path of
    // another.
    const std::string name = std::string("decoder") + text + ".lua";
    const std::string script = std::string("Lua2C('kLuaCmdEnableDecoderHwaccels', '") + text + "')";
    ZEMCoreConfig& config = GetGlobalInstance()->core_config();
    ASSERT_EQ(ZEM_OK, config.SetConfigFile(folder.Write(name, script)));
    EXPECT_EQ(expected, config.is_decoder_hwaccels_enabled()) << text;
  }
}

}  // namespace
}  // namespace zem
