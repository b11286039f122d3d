/*
 * Runs models in a child process and checks them from both ends. The first tests use the public
 * engine calls on nets with remote set, and look at results, error codes and the list of child
 * processes. The later ones take the road apart: the JSON request that describes context and
 * engine is written, read back and handed to the entries that the child calls. Those share the
 * RemoteRequest fixture, because both writing and reading a request touch the process-wide core
 * configuration.
 */
#include <array>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <json/json.h>

#include "core/remote_calc.h"
#include "platform/process.h"
#include "tests/child_processes.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/core/zemglobal.h"
#include "zem/engine/zem_remotemodel_engine.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemcore_remotecalc_entry.h"
#include "zem/engine/zemcore_remotecalc_utils.h"

// Models that run in a process of their own.
namespace zem::test {
namespace {

constexpr int kNotStarted = 10001;
// Expected from a run and from clearing the cache once the engine's process has been killed.
constexpr int kDied = 10013;

Net Convolutions() {
  // Two chains that do not touch: a goes through the convolution to c, b through the ReLU to d.
  // The outputs are listed as d, c, against the order of the layers, so blobs handed over in the
  // wrong order show up as wrong results. The weights are one zero word and 189 + 7 = 196 floats;
  // 189 is also the last number in the convolution's line.
  return {.text =
              "Input a 0 1 a\nInput b 0 1 b\n"
              "Convolution first 1 1 a c 7 3 1 0 0 1 189\nReLU second 1 1 b d 0\n",
          .inputs = {"a", "b"},
          .outputs = {"d", "c"},
          .weights = Word(0) + Floats(Noise(1, 1, 1, 189 + 7).values)};
}

// Adds the last row of the request before on top.
Net Stream() {
  // A frame of height 1 that holds 5 comes out with height 2: the cached row on top, 5 below it.
  // The net therefore has state between runs, which lets a test see whether the cache was kept or
  // cleared.
  return {.text = R"({"layer_cnt": 2, "layer_info": [
            {"layer_type": "Input", "layer_name": "i", "input_blob_cnt": 0, "output_blob_cnt": 1,
             "input_blobs": [], "output_blobs": ["in"]},
            {"layer_type": "Pad", "layer_name": "pad", "input_blob_cnt": 1, "output_blob_cnt": 1,
             "input_blobs": ["in"], "output_blobs": ["out"], "layer_param": {
               "PadOnNBegin": 0, "PadOnCBegin": 0, "PadOnHBegin": 1, "PadOnWBegin": 0,
               "PadOnNEnd": 0, "PadOnCEnd": 0, "PadOnHEnd": 0, "PadOnWEnd": 0,
               "ConstantValue": 0, "CacheMode": 1}}]})",
          .inputs = {"in"},
          .outputs = {"out"},
          .remote = true};
}

TEST(RemoteEngine, GivesTheSameBitsAsALocalOne) {
  const std::vector<Blob> inputs = {Noise(1, 3, 20, 30), Noise(2, 1, 3, 5, 2)};
  Net net = Convolutions();
  std::vector<Blob> expected;
  // The local run gives the reference; afterwards only the remote flag changes, so any difference
  // comes from where the model runs.
  ASSERT_EQ(ZEM_OK, RunNet(net, inputs, expected));
  net.remote = true;
  // Lives outside the block so that it also collects what is logged while both engines and the
  // context are torn down. The check after the block needs that.
  const LogLines log;
  {
    const Context ctx(3);
    Engine engine(ctx, net, inputs);
    ASSERT_EQ(ZEM_OK, engine.create_code());
    Engine other(ctx, net, inputs);
    // The order engine, other, engine shows that two engines on one context do not disturb each
    // other, and that the first still works after the second has run.
    for (Engine* each : {&engine, &other, &engine}) {
      std::vector<Blob> outputs;
      ASSERT_EQ(ZEM_OK, each->Run(inputs, outputs));
      for (int i = 0; i < 2; ++i) ExpectBlob(expected[i], outputs[i], 0);
    }
    ZEMBlobDimension_ dim{};
    // The name is that of an input, for which a remote engine gives no dimension.
    EXPECT_EQ(ZEM_FAILED, ZEMModelEngineGetBlobDimension(engine.handle(), "a", &dim));
    void* buffers[2] = {};
    // The arrays are long enough but hold null pointers, which must lead to an error code instead
    // of an access.
    EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMModelEngineDoProcess(engine.handle(), buffers, buffers));
  }
  EXPECT_FALSE(log.Has("ended with code"));  // a sanitizer there had nothing to say either
}

TEST(RemoteEngine, PicturesMayLeaveTheOutputAtAnyAddress) {
  const Net net{.text = "Input i 0 1 in\nPower p 1 1 in out 1 2 0.5\n",
                .inputs = {"in"},
                .outputs = {"out"},
                .input_type = ZEM_UINT8_IMAGE,
                .remote = true};
  const Context ctx;
  const Engine engine(ctx, net, {Noise(1, 3, 3, 3)});
  ASSERT_EQ(ZEM_OK, engine.create_code());
  // Both buffers are plain arrays with no more alignment guaranteed than their element types need,
  // and they go to the engine as they are.
  std::array<uint8_t, 27> picture;
  // The largest value is 9 * 26 = 234, so all 27 fit into a byte and differ from each other.
  for (int i = 0; i < 27; ++i) picture[i] = static_cast<uint8_t>(9 * i);
  std::array<float, 27> result{};
  void* inputs[] = {picture.data()};
  void* outputs[] = {result.data()};
  ASSERT_EQ(ZEM_OK, ZEMModelEngineDoProcess(engine.handle(), inputs, outputs));
  for (int c = 0; c < 3; ++c) {
    // The picture is interleaved and the result planar. For c = 2 and i = 4, byte 3 * 4 + 2 = 14
    // holds 126, and 252.5 must stand at 9 * 2 + 4 = 22. Floats hold all these values exactly, so
    // no tolerance is needed.
    for (int i = 0; i < 9; ++i) EXPECT_EQ(2 * picture[3 * i + c] + 0.5f, result[9 * c + i]);
  }
}

TEST(RemoteEngine, StreamsAndConfiguration) {
  const Context ctx;
  const Blob frame{1, 1, 1, 1, {5}};
  Engine engine(ctx, Stream(), {frame});
  std::vector<Blob> outputs;
  // Each number is the row expected on top: nothing is cached at first, then the 5 of the first
  // run, then 0 again because the cache was cleared after the second.
  for (const float before : {0.0f, 5.0f, 0.0f}) {
    ASSERT_EQ(ZEM_OK, engine.Run({frame}, outputs));
    ExpectBlob({1, 1, 2, 1, {before, 5}}, outputs[0], 0);
    // Clearing after the first run as well would hide the cached row from the second.
    if (before == 0) continue;
    EXPECT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(engine.handle()));
  }
  // With its quotes this is valid JSON of 8194 characters, so the row that uses it is about
  // length; the row with broken JSON expects another code.
  const std::string large = "\"" + std::string(8192, 'x') + "\"";
  // The code is an int because one row expects a ZEM code shifted by 9999. The last content points
  // into large, which has to outlive the loop.
  const struct {
    const char* layer;
    const char* content;
    int code;
  } cases[] = {
      {"pad", "{}", 0},
      {"no such layer", "{}", 9999 + ZEM_INVALID_ARGUMENT},
      {"pad", "{", ZEM_FAILED},
      {"pad", large.c_str(), ZEM_INVALID_ARGUMENT},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, ZEMModelEngineConfig(engine.handle(), c.layer, c.content)) << c.layer;
  }
}

TEST(RemoteEngine, LeavesNoMemoryForTensorsInTheHost) {
  const Context ctx;
  const Engine engine(ctx, Stream(), {Noise(1, 1, 64, 64)});
  ASSERT_EQ(ZEM_OK, engine.create_code());
  // Starts at 1 so that a call that succeeds without writing the value does not pass for 0.
  uint64_t bytes = 1;
  EXPECT_EQ(ZEM_OK, static_cast<ZEMContextInterface*>(ctx.handle())->GetTensorMemCache(bytes));
  EXPECT_EQ(0u, bytes);
}

TEST(RemoteEngine, OutlivesItsProcess) {
  const Context ctx;
  const Blob frame = Noise(1, 1, 1, 4);
  std::vector<Blob> outputs;
  {
    Engine engine(ctx, Stream(), {frame});
    ASSERT_EQ(ZEM_OK, engine.Run({frame}, outputs));
    // If the engine had started no process, at(0) throws and the test fails before anything is
    // killed.
    platform::Process(ChildrenOf(OwnProcess()).at(0)).Kill();
    EXPECT_EQ(kDied, engine.Run({frame}, outputs));
    EXPECT_EQ(kDied, ZEMModelEngineClearCalcCache(engine.handle()));
    // Checked while the engine still exists: the dead child has to be gone without waiting for the
    // engine's destructor.
    EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
  }
  // The loss belongs to the one engine. A new one on the same context gets a working process
  // again.
  EXPECT_EQ(ZEM_OK, Engine(ctx, Stream(), {frame}).Run({frame}, outputs));
}

TEST(RemoteEngine, RefusesWhatItCannotHandOver) {
  // Nine names, like the nine dimensions below, so that a count of 9 never points past the end of
  // an array and the refusal is about the count alone.
  const char* names[] = {"b0", "b1", "b2", "b3", "b4", "b5", "b6", "b7", "b8"};
  const std::string long_path(32768, 'x');
  // Each row spoils one thing in a parameter that is otherwise the same. The row "no files"
  // changes nothing: it gets past the checks that the other rows fail and ends with a code shifted
  // by 9999.
  const struct {
    const char* what;
    int code;
    std::function<void(ZEMModelEngineParam_&)> change;
  } cases[] = {
      {"input type", ZEM_NOT_SUPPORTED, [](auto& p) { p.input_data_type = ZEM_FP32_NC4HW4; }},
      {"output type", ZEM_NOT_SUPPORTED, [](auto& p) { p.output_data_type = ZEM_UINT8_IMAGE; }},
      {"running mode", ZEM_NOT_SUPPORTED,
       [](auto& p) { p.running_mode = ZEMRUNNINGMODE_CUDA_FP32; }},
      {"inputs", ZEM_INVALID_ARGUMENT, [](auto& p) { p.input_count = 9; }},
      {"outputs", ZEM_INVALID_ARGUMENT, [](auto& p) { p.output_count = 9; }},
      {"size", ZEM_INVALID_ARGUMENT,
       [](auto& p) {
         // 65536 * 65536 is 2 to the power of 32, which wraps to 0 in 32 bits. A size computed
         // that way would look small enough.
         p.input_dim[0] = {1, 65536, 65536, 1};
       }},
      {"negative size", ZEM_INVALID_ARGUMENT,
       [](auto& p) {
         // The product of -1 and -1 is 1, so the total alone looks valid; the sign of each side
         // has to count.
         p.input_dim[0] = {1, -1, -1, 1};
       }},
      {"request", ZEM_INVALID_ARGUMENT, [&](auto& p) { p.param_file = long_path.c_str(); }},
      {"no names", ZEM_INVALID_ARGUMENT, [](auto& p) { p.input_blobs = nullptr; }},
      {"no files", 9999 + ZEM_FAILED, [](auto&) {}},
      {"description", ZEM_NOT_SUPPORTED,
       [](auto& p) {
         ZEMGetModelDesc(&p.model_desc);
         ZEMModelDescAddLayer(p.model_desc, "Input", 0, nullptr, 0, nullptr, 0, nullptr, "b0");
         p.extra_param = std::malloc(12);  // both are freed with the engine
       }},
  };
  const Context ctx;
  for (const auto& c : cases) {
    // Made anew for each row, because the changes write into dims and param and must not reach the
    // next row.
    ZEMBlobDimension_ dims[9] = {};
    ZEMModelEngineParam_ param{};
    param.input_blobs = param.output_blobs = names;
    param.input_count = param.output_count = 1;
    param.input_dim = dims;
    param.input_data_type = param.output_data_type = ZEM_FP32;
    param.use_remote_calc = true;
    c.change(param);
    void* engine = nullptr;
    const LogLines log;
    EXPECT_EQ(c.code, ZEMModelEngineCreate(ctx.handle(), &param, &engine)) << c.what;
    // A refusal has to leave a line of level 3 or more. The log starts anew with each row, so an
    // earlier refusal cannot stand in for a silent one.
    EXPECT_TRUE(std::ranges::any_of(log.Lines(), [](auto& line) { return line.level >= 3; }))
        << c.what;
    // In the row "description" both were set before the call. Null here means that they were taken
    // over although the creation failed, so the caller must not free them.
    EXPECT_EQ(nullptr, param.model_desc);
    EXPECT_EQ(nullptr, param.extra_param);
    EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess())) << c.what;
    // Whatever the failed creation left in engine, later calls have to cope with it: a run reports
    // that nothing was initialised, and destroying succeeds.
    EXPECT_EQ(ZEM_NOT_INITED, ZEMModelEngineDoProcess(engine, nullptr, nullptr)) << c.what;
    EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(engine)) << c.what;
  }
}

TEST(RemoteEngine, AnOutputOfUnknownSizeIsNoOutput) {
  const KVConfig reuse("enable_mem_reuse", "0");  // else the size is asked for earlier
  const Net net{.text = "Input a 0 1 a\nInput b 0 1 b\nEltwise sum 2 1 a b out 1 0\n",
                .inputs = {"a", "b"},
                .outputs = {"out"},
                .remote = true};
  const Context ctx;
  const LogLines log;
  // The inputs are 2 and 3 wide, so their sum has no size that could be reported for out.
  const Engine engine(ctx, net, {Noise(1, 1, 1, 2), Noise(1, 1, 1, 3)});
  EXPECT_EQ(ZEM_NOT_SUPPORTED, engine.create_code());
  EXPECT_TRUE(log.Has("get blob dim:out failed, ret:3"));
  EXPECT_EQ(ZEM_NOT_INITED, ZEMModelEngineDoProcess(engine.handle(), nullptr, nullptr));
  EXPECT_EQ(std::vector<int>(), ChildrenOf(OwnProcess()));
}

TEST(RemoteEngine, PlacesBlobsBackToBack) {
  // Offsets count from the start of one common area: inputs at 0 and 192, then outputs from 384
  // on, the second at 384 + 64 = 448. Sizes are not rounded up, as the 4 bytes in the total of 68
  // show.
  const _ZEMRCMemInfo info = PlaceBlobs({192, 192}, {64, 4});
  EXPECT_EQ(2, info.input_count);
  EXPECT_EQ(2, info.output_count);
  EXPECT_EQ(384u, info.input_bytes);
  EXPECT_EQ(68u, info.output_bytes);
  EXPECT_EQ(192u, info.input_offsets[1]);
  EXPECT_EQ(384u, info.output_offsets[0]);
  EXPECT_EQ(448u, info.output_offsets[1]);
}

// ---- the request

Json::Value Parse(const std::string& text) {
  Json::Value value;
  // A text that cannot be parsed fails the test but does not end it; the caller goes on with
  // whatever value there is.
  EXPECT_TRUE(Json::Reader().parse(text, value)) << text;
  return value;
}

class RemoteRequest : public testing::Test {
 protected:
  // Blocked GPUs and key-value settings belong to the whole process. They are emptied before and
  // after each test, or they would turn up in the next test's request.
  RemoteRequest() { ZEMSetCoreConfigFile(""); }
  ~RemoteRequest() override { ZEMSetCoreConfigFile(""); }
};

TEST_F(RemoteRequest, DescribesTheContext) {
  const Context ctx(4);
  Json::Value plain;
  ASSERT_EQ(ZEM_OK, GenerateInitParamJsonObject(ctx.handle(), ZEMRUNNINGMODE_C, plain));
  EXPECT_EQ(Parse(R"({"init_param_type": 0, "paralle_task_cnt": 0, "acc_thread_cnt": 4})"), plain);

  // Given as texts in the order 3, 1 and expected in the request as the numbers 1, 3.
  const char* blocked[] = {"3", "1"};
  ZEMSetGpuBlockList(blocked, 2);
  ZEMSetKVConfig("enable_mem_reuse", "0");
  Json::Value full;
  ASSERT_EQ(ZEM_OK, GenerateInitParamJsonObject(ctx.handle(), ZEMRUNNINGMODE_D3D_TEX3D_FP32, full));
  // Only enable_mem_reuse was set, yet enable_mem_pingpong is expected next to it with 0. The
  // plain request above has neither, nor a block list.
  EXPECT_EQ(Parse(R"({"init_param_type": 4, "paralle_task_cnt": 0, "acc_thread_cnt": 4,
                      "block_gpu_list": [1, 3], "enable_mem_reuse": 0, "enable_mem_pingpong": 0})"),
            full);

  Json::Value none;
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            GenerateInitParamJsonObject(ctx.handle(), ZEMRUNNINGMODE_CUDA_FP32, none));
  EXPECT_EQ(ZEM_FAILED, GenerateInitParamJsonObject(nullptr, ZEMRUNNINGMODE_C, none));
}

TEST_F(RemoteRequest, MakesTheInitParameterAgain) {
  // The vector block is the raw int32 array expected behind param->param. In mode 0 it is the
  // thread count alone; in mode 4 a GPU number follows, the first of gpu_list or -1 without a
  // list. The block list of the first row must have no effect in mode 0, while the one in the last
  // row reaches the global configuration.
  const struct {
    const char* text;
    ZEMErrorCode_ code;
    std::vector<int32_t> block;
    std::set<int> blocked = {};
  } cases[] = {
      {R"({"init_param_type": 0, "acc_thread_cnt": 2, "block_gpu_list": [1]})", ZEM_OK, {2}},
      {R"({"init_param_type": 4, "acc_thread_cnt": 2})", ZEM_OK, {2, -1}},
      {R"({"init_param_type": 1, "acc_thread_cnt": 2})", ZEM_FAILED, {}},
      {R"({"init_param_type": 0})", ZEM_FAILED, {}},
      {R"({"acc_thread_cnt": 2})", ZEM_FAILED, {}},
      {R"({"init_param_type": 4, "acc_thread_cnt": 2, "gpu_list": [1, 0], "block_gpu_list": [5]})",
       ZEM_OK,
       {2, 1},
       {5}},
  };
  for (const auto& c : cases) {
    ZEMInitParam_* param = nullptr;
    ASSERT_EQ(c.code, JsonToZEMInitParam(Parse(c.text), true, &param)) << c.text;
    EXPECT_EQ(c.blocked, GetGlobalInstance()->core_config().blocked_gpus()) << c.text;
    // A refused text leaves param null, so there is nothing to compare or free.
    if (!param) continue;
    const auto* block = static_cast<const int32_t*>(param->param);
    EXPECT_EQ(c.block, std::vector<int32_t>(block, block + c.block.size())) << c.text;
    // Two allocations from malloc, both owned by the caller. The inner one goes first because it
    // is reached through the outer.
    std::free(param->param);
    std::free(param);
  }
  ZEMInitParam_* param = nullptr;
  JsonToZEMInitParam(
      Parse(R"({"init_param_type": 0, "acc_thread_cnt": 1, "enable_mem_pingpong": 0})"), false,
      &param);
  std::free(param->param);
  std::free(param);
  // The number 0 of the request has become a setting of the whole process and is read back as
  // text.
  char value[8];
  EXPECT_EQ(ZEM_OK, ZEMGetKVConfig("enable_mem_pingpong", value, sizeof(value)));
  EXPECT_STREQ("0", value);
}

TEST_F(RemoteRequest, MakesTheEngineParameterAgain) {
  const char* inputs[] = {"a", "b"};
  const char* outputs[] = {"c"};
  ZEMBlobDimension_ dims[] = {{1, 2, 3, 4}, {5, 6, 7, 8}};
  ZEMModelEngineParam_ param{};
  param.training_tool = 3;
  // The quotes have to survive the escaping into JSON and back.
  param.param_file = "a \"net\"";
  param.table_file = "table";
  param.use_int8bin = true;
  param.input_blobs = inputs;
  param.input_count = 2;
  param.output_blobs = outputs;
  param.output_count = 1;
  param.inplace_mode = 1;
  param.input_dim = dims;
  // The lowest mode that is accepted: the table below has -5 refused, and 54 at the upper end.
  param.running_mode = -4;
  param.input_data_type = ZEM_UINT8_IMAGE;
  param.output_data_type = ZEM_FP32;
  param.use_remote_calc = true;
  Json::Value written;
  ASSERT_EQ(ZEM_OK, GenerateModelEngineParamJsonObject(&param, written));
  {
    ZEMModelEngineParamJsonConverter converter;
    ASSERT_EQ(ZEM_OK, converter.Convert(written));
    // Used only inside this block, while the converter it comes from is alive.
    const ZEMModelEngineParam_& made = *converter.param();
    EXPECT_STREQ("a \"net\"", made.param_file);
    // Left null above; it comes back as an empty string.
    EXPECT_STREQ("", made.bin_file);
    EXPECT_STREQ("zem_remote", made.data_report_tag);
    // It was true in the original. The engine made from the request has to calculate in its own
    // process instead of starting a further one.
    EXPECT_FALSE(made.use_remote_calc);
    EXPECT_STREQ("b", made.input_blobs[1]);
    EXPECT_EQ(8, made.input_dim[1].w);
    Json::Value again;
    GenerateModelEngineParamJsonObject(&made, again);
    // Covers the fields that are not compared one by one. The two parameters differ in
    // use_remote_calc, so its value cannot show in the text.
    EXPECT_EQ(written, again);
  }
  const struct {
    const char* key;
    const char* value;
    ZEMErrorCode_ code;
  } cases[] = {
      {"training_tool", "4", ZEM_FAILED},
      {"bin_file", "null", ZEM_FAILED},
      {"input_blobs", "[1, 2]", ZEM_FAILED},
      {"input_dim", "[[1, 2, 3, 4]]", ZEM_FAILED},  // for two inputs
      {"input_dim", "[[1, 2, 3, 4], [1, 2, 3]]", ZEM_FAILED},
      {"running_mode", "54", ZEM_FAILED},
      {"running_mode", "-5", ZEM_FAILED},
      {"input_data_type", "2", ZEM_NOT_SUPPORTED},
      {"output_data_type", "2", ZEM_NOT_SUPPORTED},
      {"data_report_tag", "[]", ZEM_FAILED},
  };
  for (const auto& c : cases) {
    // Each row starts from the valid request and replaces a single key, so the code belongs to
    // that key.
    Json::Value changed = written;
    // Parsed inside an array and taken out again, so that a bare number or null is never the root
    // of a document.
    changed[c.key] = Parse(std::string("[") + c.value + "]")[0];
    EXPECT_EQ(c.code, ZEMModelEngineParamJsonConverter().Convert(changed)) << c.key << c.value;
  }
}

// ---- the entries, called as the other process does

// On its way to the layer a fraction is read in both processes.
TEST_F(RemoteRequest, FractionsStayWhatTheyAreInAGermanHost) {
  // In force to the end of the test, so both halves run under it: the engine with its own process,
  // and the entry that is called right here in that process's place.
  const GermanHost host;
  const Net net{.text = "Input i 0 1 in\nCKAlphaAdjust a 1 1 in out 1 1 1 0 0 0 0 0 0 0\n",
                .inputs = {"in"},
                .outputs = {"out"},
                .remote = true};
  const std::vector<Blob> sizes{{1, 1, 1, 1, {}}};
  const Context ctx;
  const Engine engine(ctx, net, sizes);
  // 125 would be refused.
  EXPECT_EQ(ZEM_OK, ZEMModelEngineConfig(engine.handle(), "a", R"({"smoothness": 0.125})"));

  Json::Value request;
  // Writes straight into the member that operator[] creates. A request needs both init_param and
  // engine_param; the next test shows that one without the other is refused.
  GenerateInitParamJsonObject(ctx.handle(), ZEMRUNNINGMODE_C, request["init_param"]);
  GenerateModelEngineParamJsonObject(EngineParam(net, sizes).get(), request["engine_param"]);
  const _ZEMRCParam param = MakeRCParam("", "", Json::StyledWriter().write(request));
  ZEMRemoteCalcEntryImpl entry;
  ASSERT_EQ(ZEM_OK, entry.Init(&param));
  EXPECT_EQ(ZEM_OK, entry.UpdateRuntimeParam(
                        R"({"config_layer_name": "a", "config_content": {"smoothness": 0.125}})"));
}

TEST_F(RemoteRequest, EntriesRefuseWhatTheyCannotRead) {
  // Refusals come in two stages. Text that is not an object with both keys is an invalid argument;
  // with both keys present but unusable contents, the entry fails instead.
  const struct {
    const char* text;
    int code;
  } cases[] = {
      {"", ZEM_INVALID_ARGUMENT},
      {"[]", ZEM_INVALID_ARGUMENT},
      {R"({"init_param": {}})", ZEM_INVALID_ARGUMENT},
      {R"({"engine_param": {}})", ZEM_INVALID_ARGUMENT},
      {R"({"init_param": {}, "engine_param": {}})", ZEM_FAILED},
      {R"({"init_param": {"init_param_type": "x"}, "engine_param": {}})", ZEM_FAILED},
  };
  void* handle = nullptr;
  for (const auto& c : cases) {
    const _ZEMRCParam param = MakeRCParam("", "", c.text);
    EXPECT_EQ(c.code, ZEMCore_ZEMRemoteCalcEntryInit(&param, &handle)) << c.text;
  }
  // As many spaces as param_text has bytes, which leaves no room for a terminating zero. A reader
  // has to stop at the field's size.
  _ZEMRCParam endless = MakeRCParam("", "", std::string(sizeof(_ZEMRCParam::param_text), ' '));
  EXPECT_EQ(ZEM_INVALID_ARGUMENT, ZEMCore_ZEMRemoteCalcEntryInit(&endless, &handle));
  EXPECT_EQ(ZEM_FAILED, ZEMCoreRunningModeCheckEntryInit(&endless, &handle));
  // The variable was passed to each of the failed starts above, so none of them stored a handle.
  EXPECT_EQ(nullptr, handle);
  EXPECT_EQ(ZEM_NOT_INITED, ZEMCore_ZEMRemoteCalcEntryDoProcess(nullptr, 2, nullptr, nullptr));
  EXPECT_EQ(ZEM_NOT_INITED, ZEMCore_ZEMRemoteCalcEntryUpdateRuntimeParam(nullptr, "{}"));
  // Releasing nothing succeeds, so a caller can clean up after a failed start without checking
  // first.
  EXPECT_EQ(ZEM_OK, ZEMCore_ZEMRemoteCalcEntryUninit(nullptr));
  // Constructed but never initialised: it has to answer just as the null handle does.
  ZEMRemoteCalcEntryImpl fresh;
  EXPECT_EQ(ZEM_NOT_INITED, ZEMCore_ZEMRemoteCalcEntryDoProcess(&fresh, 2, nullptr, nullptr));
  EXPECT_EQ(ZEM_NOT_INITED, ZEMCore_ZEMRemoteCalcEntryUpdateRuntimeParam(&fresh, "{}"));
}

}  // namespace
}  // namespace zem::test
