#include <cstring>
#include <functional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "config/openvino_files.h"
#include "openvino/entry_table.h"
#include "platform/platform.h"
#include "tests/net_harness.h"
#include "tests/openvino_stand_in/stand_in.h"
#include "tests/softmax_formula.h"
#include "tests/test_support.h"
#include "zem/config/tea.h"
#include "zem/engine/zemengine.h"
#include "zem/openvino/openvino_import.h"

namespace zem::test {
namespace {

using ov::EntryTable;
using ov::g_entries;
using testing::ElementsAre;

const std::string kFolder = ZEM_STAND_IN_FOLDER;
// Too long to lie inside a string, where the address sanitizer wouldn't see it freed early.
const std::string kWeights = "The weights of a model that is none: 0123456789";
// A softmax lies between 0 and 1, so no result can be mistaken for this mark.
constexpr float kUntouched = 77;

// The level of the one line with this text; -1 unless there is exactly one.
int LevelOf(const LogLines& log, const std::string& text) {
  for (const LogLines::Line& line : LogLines::Lines()) {
    if (line.text.find(text) != std::string::npos && log.Count(text) == 1) return line.level;
  }
  return -1;
}

// ---- entries that are missing, or fail and leave rubbish in their results

template <class Argument>
void Spoil(Argument) {}
// Chosen for pointers to something writable whose size is known, which takes in the result
// parameters. Const pointers, void pointers and handles of incomplete types go to the empty
// overload.
template <class Result>
requires requires { sizeof(Result); } &&(!std::is_const_v<Result>)void Spoil(Result* out) {
  // A caller that uses a result in spite of the error code gets neither null nor the old value,
  // but rubbish.
  std::memset(out, 0x5a, sizeof(Result));
}

template <class... Arguments>
void MakeFail(ov::Status (*&entry)(Arguments...)) {
  // The parameter types come from the entry itself, so the lambda fits its signature. It captures
  // nothing, as it must to become a plain function pointer. The fold spoils each argument and then
  // yields -7.
  entry = [](Arguments... arguments) { return (Spoil(arguments), ..., -7); };
}
template <class... Arguments>
ov::Status FailWithMore(Arguments... arguments, ...) {
  return (Spoil(arguments), ..., -7);
}
// Entries with a C ellipsis, such as those that take properties, have a different function type
// and don't match the overload above.
template <class... Arguments>
void MakeFail(ov::Status (*&entry)(Arguments..., ...)) {
  entry = FailWithMore<Arguments...>;
}

// Hides the type of an entry, so that entries with different signatures fit in one array. The
// constructor is implicit, which lets the tables list bare member pointers.
struct Entry {
  template <class Function>
  Entry(Function EntryTable::*entry)
      : Break([=](bool missing) {
          // Acts on the global table, and lasts until the test assigns loaded_ to it again.
          g_entries.*entry = nullptr;
          if (!missing) MakeFail(g_entries.*entry);
        }) {}

  std::function<void(bool missing)> Break;
};

// A host with a model of two inputs and two outputs, of which tests change what they need.
struct Host {
  Host() {
    param.running_mode = ZEMRUNNINGMODE_OPENVINO_CPU;
    param.input_count = param.output_count = 2;
    param.input_dim = dims;
    SetOutputs("4 2 3 1 10", "4 1 2 2 4");
    SetWeights(kWeights);
    // Wraps at 256: a[6] is 222 and a[7] is 259 - 256 = 3.
    for (size_t i = 0; i < a.size(); ++i) a[i] = i * 37;
  }
  ~Host() {
    // Runs before any member is destroyed, so the context and the files are still there when the
    // engine goes.
    if (engine) ZEMModelEngineDestroy(engine);
  }

  void SetModel(const std::string& text) {
    model_file = folder.Write("model.xml", text);
    // Points into the string member, so the path stays valid only until the next SetModel, and a
    // Host must not be copied.
    param.param_file = model_file.c_str();
  }
  void SetOutputs(const std::string& y, const std::string& z) {
    // Input a has 4 * 1 * 3 * 2 * 2 = 48 bytes and b has 5, the sizes of the vectors below.
    SetModel("in a 4 1 3 2 2\nin b 1 1 1 1 1 5\nout y " + y + "\nout z " + z);
  }
  void SetWeights(const std::string& bytes) {
    weights_file = folder.Write("model.bin", bytes);
    param.bin_file = weights_file.c_str();
  }
  ZEMErrorCode_ Create(void* other = nullptr) {
    // The engine may be set even when creation fails. One call per Host, as the destructor
    // destroys only the last engine.
    return ZEMModelEngineCreate(other ? other : ctx.handle(), &param, &engine);
  }
  ZEMErrorCode_ Process() {
    // Marks everything again, so that IsUntouched speaks of this request and not of an earlier
    // one.
    for (std::vector<float>& result : results) std::ranges::fill(result, kUntouched);
    return ZEMModelEngineDoProcess(engine, inputs, outputs);
  }

  bool IsUntouched(int j, size_t from = 0) const {
    return std::all_of(results[j].begin() + from, results[j].end(),
                       [](float x) { return x == kUntouched; });
  }
  // Output j holds the softmax of the stand-in's formula, and nothing is written behind it.
  void ExpectOutput(int j, int n, int c, int h, int w, double tolerance = 2e-7) const {
    Blob logits = {n, c, h, w, {}};
    const int count = n * c * h * w;
    for (int i = 0; i < count; ++i) {
      // Holds only for a host that kept kWeights. Element 0 of output 0 is made of 'T' = 84, a[0]
      // = 0 and b[0] = 200: (84 + 0 + 2 * 200) / 64 = 7.5625.
      logits.values.push_back(
          (kWeights[i % kWeights.size()] + a[(i + j) % a.size()] + 2 * b[(i + j) % b.size()]) /
          64.0);
    }
    ExpectBlob(SoftmaxOf(logits), {n, c, h, w, {results[j].begin(), results[j].begin() + count}},
               tolerance);
    EXPECT_TRUE(IsUntouched(j, count));
  }

  const TempFolder folder;
  const Context ctx;
  std::string model_file, weights_file;
  ZEMBlobDimension_ dims[2] = {{1, 3, 2, 2}, {9, 9, 9, 9}};  // b has five: they aren't compared
  ZEMModelEngineParam_ param{};
  void* engine = nullptr;
  std::vector<uint8_t> a = std::vector<uint8_t>(48), b = {200, 3, 90, 17, 255};
  // Longer than the outputs of the default model, which have 60 and 16 values, so that writing too
  // far shows.
  std::vector<float> results[2] = {std::vector<float>(80), std::vector<float>(80)};
  // Taken from the vectors above, which must therefore be declared first and never be resized.
  // Tests change single values instead.
  void* inputs[2] = {a.data(), b.data()};
  void* outputs[2] = {results[0].data(), results[1].data()};
};

// ---- the loader

void LoadInAFreshProcess(const std::string& folder) {
  const LogLines log;
  // Nothing has been loaded yet, so the first entry the engine needs is missing.
  EXPECT_EQ(ZEM_FAILED, Host().Create());
  EXPECT_EQ(3, LevelOf(log, "[ERROR] core create failed"));
  ZEMSetPluginDir("/no/such/folder", "openvino");
  EXPECT_FALSE(HasOpenVINOLibrary());
  EXPECT_FALSE(LoadOpenVINOLib());
  // A failed load must not be remembered, since the next one, from the right folder, has to work.
  EXPECT_EQ(3, LevelOf(log, "mLibOpenVINO.Load(libname: /no/such/folder/libopenvino_c.so) failed"));

  ZEMSetPluginDir(folder.c_str(), "openvino");
  EXPECT_TRUE(HasOpenVINOLibrary());
  EXPECT_TRUE(LoadOpenVINOLib());
  EXPECT_EQ(1, log.Count("Failed to get proc address of"));
  EXPECT_EQ(2, LevelOf(log, "Failed to get proc address of 'ov_version_free'"));
  EXPECT_EQ(1, LevelOf(log, "dynamic load OpenVINO libraries success"));
  EXPECT_EQ(ZEM_OK, Host().Create());

  ZEMSetPluginDir("/no/such/folder", "openvino");
  LogLines::Lines().clear();
  // Shows that a second load does nothing at all: it succeeds in spite of the bad folder, logs
  // nothing and doesn't fill in the entry cleared here.
  g_entries.ov_core_create = nullptr;
  EXPECT_TRUE(LoadOpenVINOLib());
  EXPECT_TRUE(LogLines::Lines().empty());
  EXPECT_EQ(nullptr, g_entries.ov_core_create);
}

TEST(OpenVINOLoader, LoadsOnceFromTheHostsFolder) {
  // In this style the child starts the test program afresh instead of going on from a fork, so it
  // has no library loaded by earlier tests.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const char* end : {"", "/", "\\"}) {
    // Failed expectations in the child don't reach the parent, so they are turned into the exit
    // code.
    EXPECT_EXIT((LoadInAFreshProcess(kFolder + end), std::_Exit(HasFailure())),
                testing::ExitedWithCode(0), "")
        << end;
  }
}

TEST(OpenVINOLoader, LooksOnlyInTheFolderAndUnderBothNames) {
  // This one lies beside the tests' program.
  EXPECT_EQ(nullptr, platform::OpenLibrary("/offload_bridge.dll"));
  const TempFolder folder;
  ZEMSetPluginDir(folder.path().c_str(), "openvino");
  // The folder holds the library under its second name only.
  std::filesystem::create_symlink(kFolder + "/libopenvino_c.so", folder.path() + "/openvino_c.dll");
  EXPECT_TRUE(HasOpenVINOLibrary());
  EXPECT_NE(nullptr, platform::OpenLibrary(OpenVINOLibraryPath()));
  // The folders are global, and the temporary one is about to vanish.
  GetGlobalInstance()->plugin_dirs().clear();
}

// ---- the run-time itself

// Multiplies each of two channels by a weight.
constexpr char kScaling[] = R"(<net name="scaling" version="11">
  <layers>
    <layer id="0" name="x" type="Parameter" version="opset1">
      <data shape="1,2,3,4" element_type="f32"/>
      <output><port id="0" precision="FP32"><dim>1</dim><dim>2</dim><dim>3</dim><dim>4</dim></port></output>
    </layer>
    <layer id="1" name="weights" type="Const" version="opset1">
      <data element_type="f32" shape="1,2,1,1" offset="4" size="8"/>
      <output><port id="0" precision="FP32"><dim>1</dim><dim>2</dim><dim>1</dim><dim>1</dim></port></output>
    </layer>
    <layer id="2" name="scaled" type="Multiply" version="opset1">
      <input>
        <port id="0" precision="FP32"><dim>1</dim><dim>2</dim><dim>3</dim><dim>4</dim></port>
        <port id="1" precision="FP32"><dim>1</dim><dim>2</dim><dim>1</dim><dim>1</dim></port>
      </input>
      <output><port id="2" precision="FP32"><dim>1</dim><dim>2</dim><dim>3</dim><dim>4</dim></port></output>
    </layer>
    <layer id="3" name="y" type="Result" version="opset1">
      <input><port id="0" precision="FP32"><dim>1</dim><dim>2</dim><dim>3</dim><dim>4</dim></port></input>
    </layer>
  </layers>
  <edges>
    <edge from-layer="0" from-port="0" to-layer="2" to-port="0"/>
    <edge from-layer="1" from-port="0" to-layer="2" to-port="1"/>
    <edge from-layer="2" from-port="2" to-layer="3" to-port="0"/>
  </edges>
</net>)";

// Compares the engine's output with the softmax of a product worked out by hand. It has to run in
// a process of its own, because the first load decides which library the table belongs to.
void ScaleOnTheRunTime(const char* folder) {
  ZEMSetPluginDir(folder, "openvino");
  ASSERT_TRUE(LoadOpenVINOLib());
  for (const float second : {-0.5f, 3.0f}) {  // one description, two models
    Host host;
    host.SetModel(kScaling);
    // The description reads 8 bytes from offset 4, so 99 is skipped and must not show in the
    // result. The other two are the factors of the channels.
    const float weights[] = {99, 2, second};
    host.SetWeights({reinterpret_cast<const char*>(weights), sizeof weights});
    host.param.input_count = host.param.output_count = 1;
    host.dims[0] = {1, 2, 3, 4};
    Blob x = {1, 2, 3, 4, {}}, scaled = x;
    for (int i = 0; i < 24; ++i) {
      x.values.push_back(i * 7 % 10 / 10.f);
      // A channel has 3 * 4 = 12 values, so i / 12 is the channel: value 13 is 0.1 and is
      // multiplied by weights[2].
      scaled.values.push_back(x.values[i] * weights[1 + i / 12]);
    }
    // This model takes floats, so the host's byte buffer is replaced.
    host.inputs[0] = x.values.data();
    ASSERT_EQ(ZEM_OK, host.Create());
    ASSERT_EQ(ZEM_OK, host.Process());
    ExpectBlob(SoftmaxOf(scaled),
               {1, 2, 3, 4, {host.results[0].begin(), host.results[0].begin() + 24}}, 1e-6);
  }
}

// scripts/test.sh names its folder where it can be had.
TEST(OpenVINOLoader, RunsAModelOnTheRunTimeItself) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer forbids how the run-time loads its libraries";
#endif
  const char* const folder = std::getenv("OPENVINO");
  if (!folder) GTEST_SKIP() << "OPENVINO doesn't name the run-time's folder";
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT((ScaleOnTheRunTime(folder), std::exit(HasFailure())), testing::ExitedWithCode(0), "");
}

// ---- the engine

class OpenVINO : public testing::Test {
 protected:
  void SetUp() override {
    ZEMSetPluginDir(kFolder.c_str(), "openvino");
    ASSERT_TRUE(LoadOpenVINOLib());
    // The whole table is kept as it was loaded. Each test must find it complete here, which
    // Restore sees to.
    loaded_ = g_entries;
    void* const library = platform::OpenLibrary(OpenVINOLibraryPath());
    // The record lives in the loaded library and not in this program, so it is reached by its
    // symbol.
    record_ = static_cast<StandInRecord*>(platform::FindSymbol(library, "stand_in_record"));
    record_->events.clear();
  }
  void TearDown() override {
    // Null when SetUp gave up early, in which case there is nothing to put back.
    if (record_) Restore();
    GetGlobalInstance()->plugin_dirs().clear();
  }
  // When the engines are gone.
  void Restore() {
    // Sets the count to 0 while checking it, so that one leak isn't reported again by the rows
    // that follow.
    EXPECT_EQ(0, record_->live.exchange(0));
    g_entries = loaded_;
    record_->events.clear();
  }

  // Static, because the replacement entries are lambdas without captures and could not reach a
  // member of the fixture.
  static inline EntryTable loaded_;
  StandInRecord* record_ = nullptr;
};

TEST_F(OpenVINO, GivesTheSoftmaxOfEveryOutput) {
  const auto check = [] {
    for (const int plane : {1, 7, 8, 10}) {
      SCOPED_TRACE(plane);
      Host host;
      host.SetOutputs("4 2 3 1 " + std::to_string(plane), "4 2 1 " + std::to_string(plane) + " 1");
      ASSERT_EQ(ZEM_OK, host.Create());
      // The second frame differs in one input byte, 137 instead of 37, so results kept from the
      // first would be noticed.
      for (int frame = 0; frame < 2; ++frame, host.a[1] += 100) {
        ASSERT_EQ(ZEM_OK, host.Process());
        host.ExpectOutput(0, 2, 3, 1, plane);
        host.ExpectOutput(1, 2, 1, plane, 1, 0);
      }
    }
  };
  check();
  // The same checks again, with the AVX mode ruled out.
  const RuledOut plain({ZEMRUNNINGMODE_AVX});
  check();
}

TEST_F(OpenVINO, WrapsWeightsWhateverNumberTheReleaseGivesBytes) {
  const std::pair<int, int> rows[] = {{14, ZEM_OK}, {16, ZEM_OK}, {17, ZEM_OK}, {99, ZEM_FAILED}};
  for (const auto& [type, code] : rows) {
    SCOPED_TRACE(type);
    record_->unsigned8 = type;
    Host host;
    EXPECT_EQ(code, host.Create());
    if (code != ZEM_OK) continue;
    EXPECT_EQ(ZEM_OK, host.Process());
    host.ExpectOutput(0, 2, 3, 1, 10);
  }
  // The record outlives this test, and Restore doesn't reset this field.
  record_->unsigned8 = 17;
}

TEST_F(OpenVINO, ModesReachTheirDevices) {
  int mode = ZEMRUNNINGMODE_OPENVINO_CPU;
  for (const std::string device : {"CPU", "GPU", "NPU"}) {
    const LogLines log;
    {
      Host host;
      // Relies on the three modes having consecutive values, in the order of the names above.
      host.param.running_mode = mode++;
      host.param.use_remote_calc = true;
      EXPECT_EQ(ZEM_OK, host.Create());
      // The core, the compiled model and the request. Models, tensors, shapes, ports and the
      // device list must be released by the end of creation.
      EXPECT_EQ(3, record_->live);
    }
    // Compared when the host is gone, so the releases are included, and their order matters: each
    // thing goes before what it was made from.
    std::vector<std::string> events = {"compile " + device + " PERFORMANCE_HINT LATENCY",
                                       "free request", "free compiled model", "free core"};
    if (device != "CPU") events.insert(events.begin(), "set " + device + " CACHE_DIR " + kFolder);
    EXPECT_EQ(events, record_->events);
    EXPECT_EQ(1, LevelOf(log, "Init OpenVINO engine success, CompileModel time: "));
    Restore();
  }
}

TEST_F(OpenVINO, CachesOnlyInAFolderThatExists) {
  const std::pair<std::string, std::string> rows[] = {
      {kFolder + "\\", "set GPU CACHE_DIR " + kFolder + "/"},
      {"/no/such/folder", "compile GPU PERFORMANCE_HINT LATENCY"},
      {"", "set GPU CACHE_DIR ./"},
  };
  for (const auto& [folder, first_event] : rows) {
    GetGlobalInstance()->plugin_dirs().clear();
    // The library is loaded already, so the folder decides only about the cache. For a folder that
    // doesn't exist no property is set, and compiling becomes the first event.
    if (!folder.empty()) ZEMSetPluginDir(folder.c_str(), "openvino");
    {
      Host host;
      host.param.running_mode = ZEMRUNNINGMODE_OPENVINO_GPU;
      EXPECT_EQ(ZEM_OK, host.Create());
    }
    EXPECT_EQ(first_event, record_->events.at(0));
    Restore();
  }
}

TEST_F(OpenVINO, ReadsEncryptedModelsOnAnyContext) {
  ZEMInitParam_* params[6];
  // Two blocks for each of the three contexts.
  for (ZEMInitParam_*& param : params) ASSERT_EQ(ZEM_OK, ZEMGetInitParam4CPU(1, &param));
  void *scheduler = nullptr, *complex = nullptr, *looper = nullptr;
  ASSERT_EQ(ZEM_OK, ZEMInitializeWithScheduler(params, 2, &scheduler));
  ASSERT_EQ(ZEM_OK, ZEMInitializeComplex(params[2], params[3], &complex));
  // Made just like the one before. It differs only in how its engine is created below, with no
  // second parameter block.
  ASSERT_EQ(ZEM_OK, ZEMInitializeComplex(params[4], params[5], &looper));
  for (void* handle : {scheduler, complex, looper}) {
    // Declared before the host, so that the host's engine is destroyed first.
    const Context ctx(handle);
    Host host;
    const std::string encrypted = host.model_file + ".en";
    encryptFile(host.param.param_file, encrypted.c_str());
    host.param.param_file = encrypted.c_str();
    ASSERT_EQ(ZEM_OK, handle == looper ? ZEMModelEngineComplexCreate(handle, &host.param, nullptr,
                                                                     true, &host.engine)
                                       : host.Create(handle));
    ASSERT_EQ(ZEM_OK, host.Process());
    host.ExpectOutput(0, 2, 3, 1, 10);
    host.ExpectOutput(1, 1, 2, 2, 4);
  }
}

TEST_F(OpenVINO, CreationBearsEveryFailingAndMissingEntry) {
  // How far a failed creation got, in rising order, since the checks compare with >=. Without an
  // engine the handle is null; from kCompiled on it tells the dimensions of ports; with kRequest
  // it even processes, although creation reported an error.
  enum Got { kNoEngine, kNoModel, kCompiled, kRequest };
  const struct {
    Entry entry;
    int code, level;
    const char* text;
    Got got;
  } rows[] = {
      {&EntryTable::ov_core_create, 18, 3, "[ERROR] core create failed", kNoModel},
      {&EntryTable::ov_core_get_available_devices, 2, 3, "[ERROR] running mode(51) is not support",
       kNoModel},
      {&EntryTable::ov_core_set_property, 18, 3, "[ERROR] SetProperty(model cache) failed",
       kNoModel},
      {&EntryTable::ov_shape_create, 18, 3, "exception:GetSizeInBytes() failed", kNoEngine},
      {&EntryTable::ov_tensor_create_from_host_ptr, 18, 3, "[ERROR] CreateFromHostPtr() failed",
       kNoModel},
      {&EntryTable::ov_tensor_get_byte_size, 18, 3, "[ERROR] CreateFromHostPtr() failed", kNoModel},
      {&EntryTable::ov_core_read_model_from_memory_buffer, 18, 1, "[ERROR] ReadModel() failed",
       kNoModel},
      {&EntryTable::ov_core_compile_model, 18, 1, "[ERROR] CompileModel() failed", kNoModel},
      {&EntryTable::ov_compiled_model_inputs_size, 2, 1, "[ERROR] inputs/output counts", kCompiled},
      {&EntryTable::ov_compiled_model_outputs_size, 2, 1, "[ERROR] inputs/output counts",
       kCompiled},
      {&EntryTable::ov_compiled_model_create_infer_request, 18, 1,
       "[ERROR] CreateInferRequest() failed", kCompiled},
      {&EntryTable::ov_compiled_model_input_by_index, 18, 1, "[ERROR] GetModelInputShape() failed",
       kRequest},
      {&EntryTable::ov_const_port_get_shape, 18, 1, "[ERROR] GetModelInputShape() failed",
       kRequest},
  };
  for (const auto& row : rows) {
    for (const bool missing : {false, true}) {
      SCOPED_TRACE(std::to_string(&row - rows) + (missing ? " missing" : " failing"));
      {
        const LogLines log;
        Host host;
        host.param.running_mode = ZEMRUNNINGMODE_OPENVINO_GPU;  // whose models are cached
        row.entry.Break(missing);
        EXPECT_EQ(row.code, host.Create());
        EXPECT_EQ(row.level, LevelOf(log, row.text));
        // The engine is used and destroyed with a complete table, so the checks below show only
        // what creation left behind.
        g_entries = loaded_;
        ASSERT_EQ(row.got != kNoEngine, host.engine != nullptr);
        if (host.engine) {
          ZEMBlobDimension_ dim;
          EXPECT_EQ(row.got >= kCompiled ? 0 : 2,
                    ZEMModelEngineGetBlobDimension(host.engine, "y", &dim));
          EXPECT_EQ(row.got == kRequest ? 0 : 18, host.Process());
          EXPECT_EQ(row.got != kRequest, host.IsUntouched(0));
        }
      }
      Restore();
    }
  }
}

TEST_F(OpenVINO, CreationRefusesWhatDoesNotFit) {
  // Where the level is -1, the text must not stand in exactly one line of the log.
  const struct {
    void (*change)(Host&);
    int code, level;
    const char* text;
  } rows[] = {
      {[](Host& h) { h.param.param_file = nullptr; }, 2, -1, "[ERROR]"},
      {[](Host& h) { h.param.bin_file = nullptr; }, 2, -1, "[ERROR]"},
      {[](Host& h) { h.param.bin_file = ""; }, 2, -1, "[ERROR]"},
      {[](Host& h) { h.param.bin_file = "/no/such.bin"; }, 9, 3,
       "[ERROR] ReadFile(model bin) failed"},
      {[](Host& h) { h.param.bin_file = "/"; }, 9, 3, "[ERROR] ReadFile(model bin) failed"},
      {[](Host& h) { h.SetWeights(""); }, 18, 3, "[ERROR] CreateFromHostPtr() failed"},
      {[](Host& h) { h.param.param_file = "/no/such.xml"; }, 8, 1,
       "[ERROR] decrypt file(/no/such.xml) failed"},
      {[](Host& h) { h.SetModel(""); }, 18, 1, "[ERROR] ReadModel() failed"},
      {[](Host& h) { h.param.input_count = 1; }, 2, 1, "counts of this model is not right"},
      {[](Host& h) { h.param.output_count = -1; }, 2, 1, "counts of this model is not right"},
      {[](Host& h) { h.param.input_dim = nullptr; }, 2, 1, "[ERROR] input shape error"},
      {[](Host& h) { h.dims[0].n = 2; }, 2, 1, "[ERROR] input shape error"},
      {[](Host& h) { h.dims[0].c = 1; }, 2, 1, "[ERROR] input shape error"},
      {[](Host& h) { h.dims[0].h = 1; }, 2, 1, "[ERROR] input shape error"},
      {[](Host& h) {
         h.SetModel("in a 4 1 3 2 2\nin b 4 1 3 224 224\nout y 4 1\nout z 4 1");
         // Only the last dimension of the second input is wrong, 225 instead of 224. This needs a
         // b with four dimensions, as the usual one with five isn't compared.
         h.dims[1] = {1, 3, 224, 225};
       },
       2, 1, "[ERROR] input shape error"},
      {[](Host& h) {
         h.param.running_mode = ZEMRUNNINGMODE_OPENVINO_GPU;
         g_entries.ov_core_get_available_devices = [](const ov::Core* core, ov::Devices* out) {
           static char indexed[] = "GPU.0";
           loaded_.ov_core_get_available_devices(core, out);
           // Leaves "GPU.0" and no plain "GPU" in the list. A name that merely begins with the
           // device's must not be enough.
           out->names[1] = indexed;
           return 0;
         };
       },
       2, 3, "[ERROR] running mode(51) is not support"},
      {[](Host&) {
         // Reports 94 bytes for 47 weights, so no element type seems to fit.
         g_entries.ov_tensor_get_byte_size = [](const ov::Tensor*, size_t* out) {
           *out = 2 * kWeights.size();
           return 0;
         };
       },
       18, 3, "[ERROR] CreateFromHostPtr() failed"},
  };
  for (const auto& row : rows) {
    SCOPED_TRACE(&row - rows);
    {
      const LogLines log;
      Host host;
      row.change(host);
      EXPECT_EQ(row.code, host.Create());
      EXPECT_EQ(row.level, LevelOf(log, row.text));
      // Even a refused creation hands out an engine in these cases, which the host then destroys.
      EXPECT_NE(nullptr, host.engine);
    }
    Restore();
  }
}

TEST_F(OpenVINO, ProcessingBearsEveryFailingAndMissingEntry) {
  const Entry entries[] = {
      &EntryTable::ov_infer_request_get_input_tensor_by_index,
      &EntryTable::ov_tensor_get_byte_size,
      &EntryTable::ov_tensor_data,
      &EntryTable::ov_infer_request_infer,
      &EntryTable::ov_infer_request_get_output_tensor_by_index,
      &EntryTable::ov_tensor_get_shape,
  };
  // One engine serves all rows: a failed request must leave it fit for the next, which is tried as
  // soon as the table is whole again.
  Host host;
  ASSERT_EQ(ZEM_OK, host.Create());
  for (const Entry& entry : entries) {
    for (const bool missing : {false, true}) {
      SCOPED_TRACE(std::to_string(&entry - entries) + (missing ? " missing" : " failing"));
      entry.Break(missing);
      EXPECT_EQ(ZEM_FAILED, host.Process());
      EXPECT_TRUE(host.IsUntouched(0) && host.IsUntouched(1));
      g_entries = loaded_;
      EXPECT_EQ(ZEM_OK, host.Process());
    }
  }
  // The inputs go in, but an output's memory can't be had.
  g_entries.ov_infer_request_infer = [](ov::Request*) {
    // The inference itself succeeds and breaks the entry on its way out. The inputs are copied by
    // then, so the failure hits the first output.
    return MakeFail(g_entries.ov_tensor_data), 0;
  };
  EXPECT_EQ(ZEM_FAILED, host.Process());
}

TEST_F(OpenVINO, SkipsAMissingRelease) {
  // Static, so that the lambda below can store to it without a capture.
  static ov::Model* kept;
  g_entries.ov_model_free = nullptr;
  g_entries.ov_core_read_model_from_memory_buffer = [](auto... arguments) {
    const ov::Status status = loaded_.ov_core_read_model_from_memory_buffer(arguments...);
    // The fifth argument is where the model is returned. The engine can't free it without the
    // entry, so the test keeps the handle and does so itself, or Restore would count a leak.
    kept = *std::get<4>(std::tie(arguments...));
    return status;
  };
  EXPECT_EQ(ZEM_OK, Host().Create());
  loaded_.ov_model_free(kept);
}

TEST_F(OpenVINO, WritesNothingForAnOutputThatIsNoPictureOfFloats) {
  // Too few dimensions, elements that aren't floats, negative sizes, and sizes too large.
  // 4294967297 would be 1 if cut to 32 bits, and 2^30 * 2^30 * 4 * 4 is 2^64, which wraps to 0. A
  // true 0 is no error and simply has nothing to write.
  const std::pair<const char*, int> rows[] = {
      {"4 1 1000", 18},
      {"2 1 2 2 4", 18},
      {"1 1 2 2 4", 18},
      {"4 1 2 -2 -4", 18},
      {"4 1 2 65536 65536", 18},
      {"4 4294967297 2 2 4", 18},
      {"4 1073741824 1073741824 4 4", 18},
      {"4 1 0 2 4", 0},
      {"4 1 2 0 4", 0},
  };
  for (const auto& [second, code] : rows) {
    SCOPED_TRACE(second);
    Host host;
    host.SetOutputs("4 1 2 3 2 2", second);  // a fifth dimension is ignored
    ASSERT_EQ(ZEM_OK, host.Create());
    EXPECT_EQ(code, host.Process());
    // The first output is complete even when the second one fails.
    host.ExpectOutput(0, 1, 2, 3, 2);
    EXPECT_TRUE(host.IsUntouched(1));
  }
}

TEST_F(OpenVINO, RefusesNullBuffers) {
  Host host;
  ASSERT_EQ(ZEM_OK, host.Create());
  EXPECT_EQ(ZEM_FAILED, ZEMModelEngineDoProcess(host.engine, nullptr, host.outputs));
  EXPECT_EQ(ZEM_FAILED, ZEMModelEngineDoProcess(host.engine, host.inputs, nullptr));
  host.outputs[1] = nullptr;
  EXPECT_EQ(ZEM_FAILED, host.Process());
  // Outputs are written in turn, so the first is there although the second has no buffer.
  host.ExpectOutput(0, 2, 3, 1, 10);
  host.inputs[1] = nullptr;
  // Input 0 is fine, and yet nothing may be copied: all input pointers have to be checked before
  // the first copy. This entry fails the test if it is called.
  g_entries.ov_tensor_data = [](const ov::Tensor*, void**) {
    ADD_FAILURE() << "an input is being copied";
    return -1;
  };
  EXPECT_EQ(ZEM_FAILED, host.Process());
}

TEST_F(OpenVINO, AnswersForPortsByTheirNames) {
  Host host;
  host.SetModel("in a 4 1 3 2 2\nin b 1 5\nout y 4 2 3 1 10\nout b 4 1 1 1 1");
  ASSERT_EQ(ZEM_OK, host.Create());
  const auto answer = [&](const char* name) {
    // Marks that must survive a refused question.
    ZEMBlobDimension_ dim = {7, 7, 7, 7};
    const int code = ZEMModelEngineGetBlobDimension(host.engine, name, &dim);
    return std::vector{code, dim.n, dim.c, dim.h, dim.w};
  };
  EXPECT_THAT(answer("a"), ElementsAre(0, 1, 3, 2, 2));
  EXPECT_THAT(answer("y"), ElementsAre(0, 2, 3, 1, 10));
  EXPECT_THAT(answer("b"), ElementsAre(2, 7, 7, 7, 7));  // the input hides the output
  EXPECT_THAT(answer("nobody"), ElementsAre(2, 7, 7, 7, 7));

  // The handle is the engine object itself, so calls can also be made directly on its interface.
  auto& engine = *static_cast<ZEMEngineInterface*>(host.engine);
  ZEMCalcResourceRequirement requirement;
  EXPECT_EQ(ZEM_NOT_SUPPORTED, engine.GetCalcResourceRequirement(requirement));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, engine.DoProcessInplace(host.inputs));
  EXPECT_EQ(ZEM_OK, engine.ClearCalcCache());
}

}  // namespace
}  // namespace zem::test
