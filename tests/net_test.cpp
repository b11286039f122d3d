/*
 * Creates engines for small nets and looks at the net behind the handle: the order of its layers,
 * the files it comes from, when the pool hands it out again and how its tensors share memory.
 * Layers turns short strings into a description, and GraphOf turns a finished graph back into one.
 * Where a return code cannot tell what happened, the log does. Nets are pooled in their Context,
 * so tests of reuse create several engines in one Context and the others take a fresh one per
 * case.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <sstream>

#include "net/layer_table.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"
#include "zem/core/zemrtresource.h"
#include "zem/engine/zemcontext.h"
#include "zem/engine/zemmodelengineimpl.h"
#include "zem/net/zemnet.h"

namespace zem::test {
namespace {

// Runs before main, so the type that Layers writes is known to the tests. The variable exists for
// the sake of the call.
const ZEMErrorCode_ g_any = ZEMLayerRegistry::ShareRegistry()->RegisterLayer(
    ZEMRUNNINGMODE_C, "TestAny", MakeLayer<ZEMLayer>);

ZEMModelEngineImpl& ImplOf(const Engine& engine) {
  // The void pointer goes back to the interface first and then down to the implementation, since
  // the two addresses need not be equal. Neither cast is checked.
  return static_cast<ZEMModelEngineImpl&>(*static_cast<ZEMEngineInterface*>(engine.handle()));
}

// Needs an engine whose creation succeeded; after a failure net() is null.
ZEMNet& NetOf(const Engine& engine) { return *ImplOf(engine).net(); }

// "name: inputs > outputs" becomes a line of a text description.
std::string Layers(const std::vector<std::string>& layers) {
  // "a: in b > c" gives "TestAny a 2 1 in b c". A layer without inputs becomes an Input.
  std::string text;
  for (const std::string& layer : layers) {
    std::istringstream fields(layer);
    std::string name;
    std::string blobs;
    int counts[2] = {0, 0};
    int side = 0;
    fields >> name;
    name.pop_back();
    for (std::string field; fields >> field;) {
      if (field == ">") {
        side = 1;
      } else {
        ++counts[side];
        blobs += " " + field;
      }
    }
    text += (counts[0] ? "TestAny " : "Input ") + name + " " + std::to_string(counts[0]) + " " +
            std::to_string(counts[1]) + blobs + "\n";
  }
  return text;
}

// The layers of an output's graph, with a bar between its stages.
std::string GraphOf(ZEMNet& net, const std::string& output) {
  CalcGraph* graph = nullptr;
  EXPECT_EQ(ZEM_OK, net.tracer()->GetCalcGraph({}, output, graph));
  std::string text;
  // A stage holds sequences and a sequence holds layers. Sequences of one stage are joined without
  // a mark, so " conv r1" does not tell whether the two are in one sequence or in two.
  for (const auto& stage : *graph) {
    if (!text.empty()) text += " |";
    for (const auto& sequence : stage) {
      for (const auto& layer : sequence) text += " " + layer->name();
    }
  }
  return text;
}

TEST(NetOrder, ForEachOutputWhatTheOthersLack) {
  // An output's graph leaves out what an earlier output has already run. In the second case s
  // needs all four layers, so nothing remains for r2, and asking for s again finds the same graph;
  // in is an input and needs no layer. In the third case b has run a, which leaves c by itself.
  // The first case lists relu before the conv it depends on, and the graph turns them round.
  const struct {
    std::vector<std::string> layers;
    std::vector<std::string> outputs;
    std::vector<std::string> graphs;
  } cases[] = {
      {{"i: > in", "relu: c > r", "conv: in > c"}, {"r"}, {" conv relu"}},
      {{"i: > in", "conv: in > c", "r1: c > r1", "r2: r1 > r2", "sum: r1 r2 > s"},
       {"s", "r2", "s", "in"},
       {" conv r1 | r2 | sum", "", " conv r1 | r2 | sum", ""}},
      {{"i: > in", "a: in > a", "b: a > b", "c: a > c"}, {"b", "c"}, {" a b", " c"}},
      {{"i: > in", "fork: in > x y", "a: y > a", "join: x a > j", "end: j > e"},
       {"e"},
       {" fork | a | join | end"}},
  };
  for (const auto& c : cases) {
    const Context ctx;
    const Engine engine(ctx, {Layers(c.layers), {"in"}, c.outputs}, {{1, 1, 1, 1, {}}});
    ASSERT_EQ(ZEM_OK, engine.create_code());
    for (size_t i = 0; i < c.outputs.size(); ++i) {
      EXPECT_EQ(c.graphs[i], GraphOf(NetOf(engine), c.outputs[i])) << c.outputs[i];
    }
  }
}

TEST(NetOrder, RefusesWhatCannotRun) {
  // The first two cases are circles, one of two layers and one of a layer that reads its own
  // output. Then a blob that nothing makes is read, and then asked for as the output. An input of
  // the net that no layer makes gets another code.
  const struct {
    std::vector<std::string> layers;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {{"i: > in", "a: in b > a", "b: a > b", "out: b > out"}, ZEM_TRACE_FAILED, "trace blob out"},
      {{"i: > in", "out: in out > out"}, ZEM_TRACE_FAILED, "trace blob out failed"},
      {{"i: > in", "a: missing > a", "out: a > out"}, ZEM_TRACE_FAILED, "makes the blob:missing"},
      {{"i: > in", "a: in > a"}, ZEM_TRACE_FAILED, "for blob:out failed"},
      {{"i: > other", "out: other > out"}, ZEM_FAILED, "get producor failed, blob:in"},
  };
  for (const auto& c : cases) {
    const Context ctx;
    const LogLines log;
    const Engine engine(ctx, {Layers(c.layers), {"in"}, {"out"}}, {{1, 1, 1, 1, {}}});
    EXPECT_EQ(c.code, engine.create_code()) << c.layers.back();
    EXPECT_TRUE(log.Has(c.line)) << c.line;
  }
}

// Whatever order the description has.
TEST(NetOrder, EveryLayerRunsOnceAndAfterItsInputs) {
  std::mt19937 random(7);
  for (int round = 0; round < 30; ++round) {
    std::vector<std::string> layers{"i: > in"};
    std::vector<std::set<int>> needs(40);  // directly or not, with the layer itself
    for (int i = 0; i < 40; ++i) {
      std::string line = "l" + std::to_string(i) + ":";
      for (int k = 0, count = 1 + random() % 3; k < count; ++k) {
        // Gives -1 to i - 1, where -1 is the net's input. Reading just earlier blobs rules out
        // circles.
        const int from = static_cast<int>(random() % (i + 1)) - 1;
        line += from < 0 ? " in" : " b" + std::to_string(from);
        // The set of an earlier layer is already complete, so one step takes in its indirect needs
        // too.
        if (from >= 0) needs[i].insert(needs[from].begin(), needs[from].end());
      }
      needs[i].insert(i);
      layers.push_back(line + " > b" + std::to_string(i));
    }
    std::shuffle(layers.begin(), layers.end(), random);
    const std::vector<std::string> outputs{"b39", "b20", "b38"};
    const Context ctx;
    const Engine engine(ctx, {Layers(layers), {"in"}, outputs}, {{1, 1, 1, 1, {}}});
    ASSERT_EQ(ZEM_OK, engine.create_code());

    // Layers that none of the three outputs needs are left out here, so running one fails the last
    // check.
    std::set<int> expected = needs[39];
    expected.insert(needs[20].begin(), needs[20].end());
    expected.insert(needs[38].begin(), needs[38].end());
    std::set<int> ran;
    for (const std::string& output : outputs) {
      std::istringstream graph(GraphOf(NetOf(engine), output));
      for (std::string name; graph >> name;) {
        if (name == "|") continue;
        const int layer = std::stoi(name.substr(1));
        EXPECT_TRUE(ran.insert(layer).second) << name << " runs twice";
        // The set contains the layer itself, so this has to follow the insert above. ran is kept
        // from one output to the next, because a later graph relies on what earlier ones ran.
        for (const int need : needs[layer]) EXPECT_TRUE(ran.count(need)) << name;
      }
    }
    EXPECT_EQ(expected, ran);
  }
}

// ---- loading

TEST(NetLoad, FileNamesTellTheFormat) {
  const TempFolder folder;
  const std::string text = "2 0\nInput i 0 1 in\nTestAny a 1 1 in out\n";
  const std::string json =
      R"({"layer_cnt":2,"layer_info":[
          {"layer_type":"Input","layer_name":"i","output_blob_cnt":1,"output_blobs":["in"]},
          {"layer_type":"TestAny","layer_name":"a","input_blob_cnt":1,"input_blobs":["in"],
           "output_blob_cnt":1,"output_blobs":["out"]}]})";
  const std::string broken = folder.Write("broken.table", "{");
  // ".param" is read as text, while ".json" and a name without an extension are read as JSON;
  // other endings, even ".PARAM", are refused. A named bin file has to exist. An absent table is
  // no error in ZEMRUNNINGMODE_C but is one in the INT8 mode. Later cases use the a.param that the
  // first one writes.
  const struct {
    std::string param_file;
    std::string bin_file;
    std::string table_file;
    ZEMRunningMode_ mode;
    ZEMErrorCode_ code;
  } cases[] = {
      {folder.Write("a.param", text), "", "", ZEMRUNNINGMODE_C, ZEM_OK},
      {folder.Write("a.json", json), "", "", ZEMRUNNINGMODE_C, ZEM_OK},
      {folder.Write("plain", json), "", "", ZEMRUNNINGMODE_C, ZEM_OK},
      {folder.Write("a.txt", text), "", "", ZEMRUNNINGMODE_C, ZEM_NOT_SUPPORTED},
      {folder.Write("a.PARAM", text), "", "", ZEMRUNNINGMODE_C, ZEM_NOT_SUPPORTED},
      {folder.path() + "/none.param", "", "", ZEMRUNNINGMODE_C, ZEM_MODEL_FILE_FAILED},
      {folder.path() + "/a.param", folder.path() + "/none.bin", "", ZEMRUNNINGMODE_C,
       ZEM_MODEL_FILE_FAILED},
      {folder.path() + "/a.param", "", folder.path() + "/none", ZEMRUNNINGMODE_C, ZEM_OK},
      {folder.path() + "/a.param", "", folder.path() + "/none", ZEMRUNNINGMODE_C_INT8,
       ZEM_TABLE_FAILED},
      {folder.path() + "/a.param", "", broken, ZEMRUNNINGMODE_C_INT8, ZEM_TABLE_FAILED},
      {folder.path() + "/a.param", "", folder.Write("empty.table", "{}"),
       ZEMRUNNINGMODE_QAT_C_UINT8, ZEM_NOT_SUPPORTED},  // it needs uint8 weights
  };
  for (const auto& c : cases) {
    const Context ctx;
    const char* input = "in";
    const char* output = "out";
    ZEMBlobDimension_ dim{1, 1, 1, 1};
    ZEMModelEngineParam_ param{};
    param.param_file = c.param_file.c_str();
    param.bin_file = c.bin_file.c_str();
    param.table_file = c.table_file.c_str();
    param.running_mode = c.mode;
    param.input_blobs = &input;
    param.output_blobs = &output;
    param.input_count = param.output_count = 1;
    param.input_dim = &dim;
    param.input_data_type = param.output_data_type = ZEM_FP32;
    void* engine = nullptr;
    EXPECT_EQ(c.code, ZEMModelEngineCreate(ctx.handle(), &param, &engine))
        << c.param_file << " " << c.table_file;
    // Destroying has to succeed after a failed creation too, with whatever handle that left.
    EXPECT_EQ(ZEM_OK, ZEMModelEngineDestroy(engine));
  }
}

TEST(NetLoad, NamesADescriptionOfAnotherKind) {
  const TempFolder folder;
  // The first is valid JSON but an array; the second is text under a name without an extension, so
  // it is read as JSON. The log has to name the file.
  for (const std::string& file :
       {folder.Write("list.json", "[1, 2]"), folder.Write("text", "1 0\nInput i 0 1 in\n")}) {
    EngineParam param({"", {"in"}, {"in"}}, {{1, 1, 1, 1, {}}});
    param.get()->param_file = file.c_str();
    const Context ctx;
    const LogLines log;
    void* engine = nullptr;
    EXPECT_NE(ZEM_OK, ZEMModelEngineCreate(ctx.handle(), param.get(), &engine));
    ZEMModelEngineDestroy(engine);
    EXPECT_TRUE(log.Has("load the net of " + file + " failed"));
  }
}

TEST(NetLoad, AFailedNetIsNobodys) {
  const Context ctx;
  const Net net{Layers({"i: > in", "a: in > a"}), {"in"}, {"missing"}};
  // The second engine would find the net in the pool if the failed one had been put there; it has
  // to load it again and fail alike.
  for (int i = 0; i < 2; ++i) {
    const LogLines log;
    const Engine engine(ctx, net, {{1, 1, 1, 1, {}}});
    EXPECT_EQ(ZEM_TRACE_FAILED, engine.create_code());
    EXPECT_TRUE(log.Has("|lNet:")) << "not taken from the pool";
    EXPECT_EQ(nullptr, ImplOf(engine).net());
  }
}

// Stored models may count on what happens, so these load and run.
TEST(NetLoad, WarnsOnceOfWorkThatIsLost) {
  // A null warning means that none may appear. For LSTM the second parameter is held against
  // height times width: 4 is less than 3 * 4 = 12, and 12 less than 3 * 8 = 24, so both warn,
  // while 4 for 1 * 4 and 24 for 3 * 8 do not. The Convolution uses 8 weights, so 16 warns and 8
  // does not. A ReLU that writes to its own input's name warns, one with a new name does not.
  const struct {
    const char* layers;
    ZEMBlobDimension_ size;
    const char* warning;
  } cases[] = {
      {"ReLU y 1 1 in a 0\nReLU x 1 1 a a 2\nReLU z 1 1 a out 0\n",
       {1, 4, 1, 4},
       "layer:x gives its output the name of layer:y's"},
      {"LSTM x 1 1 in out 2 4 1\n", {1, 1, 3, 4}, "layer:x reads only the first 4 values"},
      {"LSTM x 1 1 in out 2 12 1\n", {1, 1, 3, 8}, "layer:x reads only the first 12 values"},
      {"Convolution x 1 1 in out 4 1 1 0 0 2 16\n",
       {1, 4, 2, 2},
       "layer:x reads only the first 8 of its 16"},
      {"ReLU y 1 1 in a 0\nReLU x 1 1 a b 2\nReLU z 1 1 b out 0\n", {1, 4, 1, 4}, nullptr},
      {"LSTM x 1 1 in out 2 4 1\n", {1, 3, 1, 4}, nullptr},
      {"LSTM x 1 1 in out 2 24 1\n", {1, 1, 3, 8}, nullptr},
      {"Convolution x 1 1 in out 4 1 1 0 0 2 8\n", {1, 4, 2, 2}, nullptr},
  };
  for (const auto& c : cases) {
    const std::string weights = Floats(std::vector<float>(512));
    const Net net{std::string("Input in 0 1 in\n") + c.layers, {"in"}, {"out"}, weights};
    const Blob frame = Noise(c.size.n, c.size.c, c.size.h, c.size.w);
    const Context ctx;
    const LogLines log;
    for (int i = 0; i < 2; ++i) {
      std::vector<Blob> outputs(1);
      EXPECT_EQ(ZEM_OK, Engine(ctx, net, {frame}).Run({frame}, outputs));
    }
    // true compares as 1, so two engines together must give exactly one line of level 2: the
    // second takes the net from the pool and does not warn again.
    EXPECT_EQ(c.warning != nullptr, std::ranges::count(log.Lines(), 2, &LogLines::Line::level))
        << c.layers;
    EXPECT_TRUE(!c.warning || log.Has(c.warning)) << c.layers;
  }
}

// ---- the pool

// What tells two models apart, other than files and modes.
TEST(NetPool, KnowsEveryDifference) {
  const auto net_with = [](const char* type, const char* param, const char* input,
                           const std::string& weights) {
    // The text has no layer that makes out; the one added in memory does. The arguments therefore
    // change that layer alone.
    Net net{Layers({"i: > in", "j: > in2", "a: in > a"}), {"in", "in2"}, {"out"}};
    ZEMGetModelDesc(&net.desc);
    ZEMModelDescAddLayerWithBin(net.desc, type, 1, &param, static_cast<int>(weights.size()),
                                weights.data(), 1, &input, 0, nullptr, "out");
    return net;
  };
  const auto plain = [&] { return net_with("TestAny", "1", "a", ""); };
  std::vector<std::pair<const char*, Net>> others = {
      {"type", net_with("Power", "1", "a", "")},
      {"parameter", net_with("TestAny", "2", "a", "")},
      {"input of a layer", net_with("TestAny", "1", "in", "")},
      {"weights in memory", net_with("TestAny", "1", "a", "abcd")},
      {"order of inputs", plain()},
      {"host data", plain()},
      {"hyper-parameters", plain()},
      {nullptr, plain()},
  };
  // The indices follow the order of the list above, so an entry put in before these shifts them.
  others[4].second.inputs = {"in2", "in"};
  others[5].second.input_type = ZEM_FP32_NC4HW4;
  others[6].second.hyper = R"({"hyperparam_set":[]})";

  const std::vector<Blob> sizes(2, {1, 1, 1, 1, {}});
  for (const auto& [difference, other] : others) {
    // A fresh context holds no net but the one of first, which is idle when second is created. The
    // log starts after first, so its lines belong to second: "|rNet:" for a net taken from the
    // pool, "|lNet:" for one that is loaded.
    const Context ctx;
    { const Engine first(ctx, plain(), sizes); }
    const LogLines log;
    const Engine second(ctx, other, sizes);
    EXPECT_EQ(difference == nullptr, log.Has("|rNet:")) << difference;
    EXPECT_EQ(difference != nullptr, log.Has("|lNet:")) << difference;
  }
}

// Has a tensor of its own besides the net's.
struct Hoarder : ZEMLayer {
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override {
    own->SetDimension(1, 8, 8, 1);
    if (!shape_only) own->GenerateData(rt, ZEM_FP32, false, false);
    // The static list keeps these three tensors alive after the engine is gone. The test can thus
    // see whether their buffers were released, and not just the tensors destroyed.
    hoard = {own, inputs[0], outputs[0]};
    return GenerateBlobData(ZEM_FP32, ZEM_FP32, rt, shape_only, inputs, outputs);
  }
  const std::shared_ptr<ZEMTensor> own = std::make_shared<ZEMTensor>();
  static inline Tensors hoard;
};

// Those may take many times the memory of its weights.
TEST(NetPool, AnIdleNetHasNoPictures) {
  ZEMLayerRegistry::ShareRegistry()->RegisterLayer(ZEMRUNNINGMODE_C, "TestHoarder",
                                                   MakeLayer<Hoarder>);
  const Blob picture = Noise(1, 1, 8, 8);
  const Net net = {"Input i 0 1 in\nTestHoarder h 1 1 in out\n", {"in"}, {"out"}};
  // Counts the tensors that still have a buffer, from 0 to 3. The local pointer lets go at once,
  // so the check itself keeps no memory.
  const auto buffers = [] {
    return std::ranges::count_if(Hoarder::hoard, [](const std::shared_ptr<ZEMTensor>& tensor) {
      std::shared_ptr<ZEMBuff> buff;
      return tensor->GetDataBuff(ZEM_FP32, buff) == ZEM_OK;
    });
  };
  for (const char* reuse : {"0", "1"}) {
    const KVConfig shared("enable_mem_reuse", reuse);
    const Context ctx;
    // The second engine takes over a net whose buffers were released, and has to get all three
    // again.
    for (int i = 0; i < 2; ++i) {
      Engine engine(ctx, net, {picture});
      std::vector<Blob> outputs;
      for (int frame = 0; frame < 2; ++frame) ASSERT_EQ(ZEM_OK, engine.Run({picture}, outputs));
      EXPECT_EQ(3, buffers());
      ASSERT_EQ(ZEM_OK, ZEMModelEngineClearCalcCache(engine.handle()));
      EXPECT_EQ(3, buffers()) << "the engine goes on";
    }
    // The engine is gone but the context lives on, so this is the pooled net at rest.
    EXPECT_EQ(0, buffers());
  }
}

TEST(NetPool, NoticesAReplacedFile) {
  const TempFolder folder;
  const Blob one = {1, 1, 1, 1, {1}};
  const Net net = {"", {"in"}, {"out"}};
  const auto describe = [&](const std::string& has_bias) {
    return folder.Write("a.param", "2 0\nInput i 0 1 in\nScale s 1 1 in out 1 " + has_bias + "\n");
  };
  const std::string description = describe("0");
  const std::string weights = folder.Write("a.bin", Floats({2, 10}));
  // As a host may write them.
  std::string paths[] = {description, weights, folder.Write("hyper", R"({"hyperparam_set": []})")};
  for (std::string& path : paths) std::ranges::replace(path, '/', '\\');
  EngineParam param(net, {one});
  param.get()->param_file = paths[0].c_str();
  param.get()->bin_file = paths[1].c_str();
  param.get()->hyper_param_file = paths[2].c_str();
  const Context ctx;
  // A weak pointer does not keep the net alive, so it expires once neither an engine nor the pool
  // holds it. result uses this to check that a replaced net is dropped and not left in the pool.
  std::weak_ptr<ZEMNet> last;
  const auto result = [&] {
    void* handle = nullptr;
    EXPECT_EQ(ZEM_OK, ZEMModelEngineCreate(ctx.handle(), param.get(), &handle));
    Engine engine(handle, net);
    EXPECT_TRUE(last.expired() || last.lock() == ImplOf(engine).net()) << "kept for nobody";
    last = ImplOf(engine).net();
    std::vector<Blob> outputs;
    EXPECT_EQ(ZEM_OK, engine.Run({one}, outputs));
    return outputs.at(0).values[0];
  };
  // Times are set, since a file system's clock may not have moved.
  const auto later = std::filesystem::last_write_time(weights) + std::chrono::hours(1);
  // The input is 1 and the bias is off, so 1 * 2 = 2 and the 10 is not used.
  EXPECT_EQ(2, result());

  std::filesystem::last_write_time(folder.Write("a.bin", Floats({3, 10})), later);
  EXPECT_EQ(3, result()) << "the same size at another time";
  // The time is that of the previous write, and a third float changes the size. Time and size thus
  // both have to be compared.
  std::filesystem::last_write_time(folder.Write("a.bin", Floats({4, 10, 0})), later);
  EXPECT_EQ(4, result()) << "another size at the same time";
  // The bias is now on: 1 * 4 + 10 = 14. The weights stay as they are, so the description has to
  // be watched as well.
  std::filesystem::last_write_time(describe("1"), later);
  EXPECT_EQ(14, result());
  // With both files gone nothing could be loaded, so the result has to come from the pooled net.
  std::filesystem::remove(description);
  std::filesystem::remove(weights);
  EXPECT_EQ(14, result()) << "a missing file has not been replaced";
}

// ---- the memory plan

TEST(NetPlan, AChainNeedsTwoBlocks) {
  // A layer's output can take the block of a blob that is no longer read. Without in-place work b2
  // cannot replace b1, its own input, but can replace b0, so even and odd blobs alternate between
  // two blocks. In place, b0 to b2 share one block and the output b3 has the other. The names are
  // sorted as strings, which is why b10 follows b0 or b1 in the long chains.
  const struct {
    int length;
    bool inplace;
    const char* first_block;
  } cases[] = {
      {3, false, "use tensors:\n b0~1 b2~1 "},
      {3, true, "use tensors:\n b0~1 b1~1 b2~1 "},
      {30, false, "use tensors:\n b0~1 b10~1 "},
      {30, true, "use tensors:\n b0~1 b1~1 b10~1 "},
  };
  for (const auto& c : cases) {
    Net net{"Input in 0 1 b0\n", {"b0"}, {"b" + std::to_string(c.length)}};
    // Layer r0 reads b0 and writes b1, and so on, so the last one writes the net's output.
    for (int i = 0; i < c.length; ++i) {
      const std::string n = std::to_string(i);
      net.text += "ReLU r" + n + " 1 1 b" + n + " b" + std::to_string(i + 1) + " 0\n";
    }
    net.inplace = c.inplace;
    const Context ctx;
    const LogLines log;
    const Engine engine(ctx, net, {{1, 3, 8, 8, {}}});
    EXPECT_TRUE(log.Has("total mem blocks count:2"));
    EXPECT_TRUE(log.Has(c.first_block)) << c.length;
  }
}

}  // namespace
}  // namespace zem::test
