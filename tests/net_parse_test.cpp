/*
 * Feeds small nets, tables and hyper-parameters to the text and JSON parsers and compares the
 * layers, error codes and log lines with what is expected. kText and kJson describe the same net,
 * so both parsers are held to one result. Parse makes the layers and ParseBin then fills them with
 * weights, so these calls have a fixed order; tables and hyper-parameters are likewise applied to
 * layers that exist already. The last test damages such inputs at random and accepts either
 * outcome, as long as memory stays bounded.
 */
#include "zem/net/zem_net_parse.h"

#include <fstream>
#include <functional>
#include <random>

#include <gmock/gmock.h>

#include "tests/net_parse_support.h"
#include "tests/test_support.h"
#include "zem/config/tea.h"
#include "zem/net/zemmodeldesc.h"

namespace zem {
namespace {

using test::Creator;
using test::Describe;
using test::LogLines;
using test::TempFolder;
using testing::ElementsAre;
using testing::IsEmpty;

const LayerCreatorMap kCreators = {
    {"Input", Creator<ZEMLayer>(0, 1)},
    {"Count", Creator<test::CountLayer>(1, 1)},
    {"Split", Creator<ZEMLayer>(1, 1)},
};

// The first number is the count of layers, so the text after the fifth layer is not read. Four
// layers come out: the Split goes, and the readers of x1 and x2 get x instead. The weights take 3
// + 2 + 0 = 5 bytes. Carriage returns and doubled blanks have to be ignored.
constexpr char kText[] =
    "5 0 whatever follows\r\n"
    "Input in 0 1 x\r\n"
    "Split s  1 2  x  x1 x2 \r\n"
    "Count first 1 1 x1 a 3\r\n"
    "Count second 2 1 x2 a b 2\r\n"
    "Count third 1 1 b c 0\r\n"
    "no layer any more";

// The sixth entry has a type that no creator knows; it does no harm, since layer_cnt stops before
// it.
constexpr char kJson[] = R"({"layer_cnt": 5, "layer_info": [
    {"layer_type": "Input", "layer_name": "in", "output_blob_cnt": 1, "output_blobs": ["x"]},
    {"layer_type": "Split", "layer_name": "s", "input_blob_cnt": 1, "output_blob_cnt": 2,
     "input_blobs": ["x"], "output_blobs": ["x1", "x2"]},
    {"layer_type": "Count", "layer_name": "first", "input_blob_cnt": 1, "output_blob_cnt": 1,
     "input_blobs": ["x1"], "output_blobs": ["a"], "layer_param": {"count": 3}},
    {"layer_type": "Count", "layer_name": "second", "input_blob_cnt": 2, "output_blob_cnt": 1,
     "input_blobs": ["x2", "a"], "output_blobs": ["b"], "layer_param": {"count": 2}},
    {"layer_type": "Count", "layer_name": "third", "input_blob_cnt": 1, "output_blob_cnt": 1,
     "input_blobs": ["b"], "output_blobs": ["c"], "layer_param": {"count": 0}},
    {"layer_type": "beyond the count"}]})";

template <class Parser>
ZEMErrorCode_ Parse(const std::string& text, ZEMNetParse::Layers& layers,
                    std::shared_ptr<ZEMModelDesc> desc = nullptr) {
  std::istringstream stream(text);
  return Parser(kCreators, ZEMRUNNINGMODE_C).Parse(stream, "", std::move(desc), layers);
}

TEST(NetParse, TextJsonAndEncipheredGiveTheSameLayers) {
  TempFolder folder;
  std::string bin = folder.Write("net.bin", "12345 and more");
  std::ranges::replace(bin, '/', '\\');  // as hosts may write it
  const struct {
    const char* name;
    const char* content;
    std::shared_ptr<ZEMNetParse> parser;
  } files[] = {
      {"net.param", kText, std::make_shared<ZEMTextNetParse>(kCreators, ZEMRUNNINGMODE_C)},
      {"net.json", kJson, std::make_shared<ZEMJsonNetParse>(kCreators, ZEMRUNNINGMODE_C)},
  };
  // One parser object reads three files in turn, each into a fresh list, so nothing of an earlier
  // parse may show in a later one.
  for (const auto& file : files) {
    const std::string plain = folder.Write(file.name, file.content);
    encryptFile(plain.c_str(), (plain + ".en").c_str());
    encryptFileTwice(plain.c_str(), (plain + ".en2").c_str());
    for (const char* extension : {"", ".en", ".en2"}) {
      SCOPED_TRACE(plain + extension);
      std::stringstream stream;
      ASSERT_TRUE(decryptFileByExeNameToStream((plain + extension).c_str(), stream));
      ZEMNetParse::Layers layers;
      ASSERT_EQ(file.parser->Parse(stream, bin, nullptr, layers), ZEM_OK);
      ASSERT_EQ(file.parser->ParseBin(bin, layers), ZEM_OK);
      // The weights are dealt out in layer order: 123 to first, 45 to second, none to third, which
      // therefore has no brackets. The rest of the bin file is ignored.
      EXPECT_THAT(Describe(layers),
                  ElementsAre("Input in: > x", "Count first: x > a [123]",
                              "Count second: x a > b [45]", "Count third: b > c"));
    }
  }
}

TEST(NetParse, RefusesDamagedText) {
  const struct {
    const char* text;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {"0 0\n", ZEM_OK, nullptr},
      {"-3 0\n", ZEM_OK, nullptr},
      {"1 0\nInput in 0 1 x", ZEM_OK, nullptr},
      {"1\nInput in 0 1 x\n", ZEM_PARAM_FAILED, "getline on 0 failed"},
      {"99999999999 0\nInput in 0 1 x\n", ZEM_PARAM_FAILED, "getline on 0 failed"},
      {"2000000000 0\nInput in 0 1 x\n", ZEM_PARAM_FAILED, "getline on 2 failed"},
      {"2 0\nInput in 0 1 x\n\n", ZEM_PARAM_FAILED, nullptr},
      {"1 0\nInput\n", ZEM_PARAM_FAILED, nullptr},
      {"1 0\nInput in 0 0\n", ZEM_PARAM_FAILED, "the layer in has too few blobs"},
      {"1 0\nSplit s 0 1 x\n", ZEM_PARAM_FAILED, "the layer s has too few blobs"},
      {"1 0\nCount c 1 1 a b\n", ZEM_PARAM_FAILED, "the layer c load param failed"},
      {"1 0\ncount c 1 1 a b 1\n", ZEM_NOT_SUPPORTED, "layer_type:count is not supported yet"},
      {"1 0\nInput\tin 0 1 x\n", ZEM_NOT_SUPPORTED, "layer_type:Input\tin is not supported yet"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    LogLines log;
    ZEMNetParse::Layers layers;
    EXPECT_EQ(Parse<ZEMTextNetParse>(c.text, layers), c.code);
    EXPECT_TRUE(!c.line || log.Has(c.line));
  }
}

TEST(NetParse, RefusesDamagedJson) {
  const struct {
    const char* text;
    ZEMErrorCode_ code;
    const char* line = "";
  } cases[] = {
      {R"({"layer_cnt": 0})", ZEM_OK},
      {R"({"layer_cnt": -1, "layer_info": 3})", ZEM_OK},
      {"{\"layer_cnt\": 1\n\"layer_info\": []}", ZEM_PARAM_FAILED, "Line 2, Column 1"},
      {R"({"layer_cnt": 2000000000, "layer_info": []})", ZEM_NOT_SUPPORTED},
      {R"({"layer_cnt": 1, "layer_info": [{"layer_type": "Count"}]})", ZEM_PARAM_FAILED},
      {R"({"layer_cnt": 1, "layer_info": [{"layer_type": "Other"}]})", ZEM_NOT_SUPPORTED},
  };
  for (const auto& c : cases) {
    const LogLines log;
    ZEMNetParse::Layers layers;
    EXPECT_EQ(Parse<ZEMJsonNetParse>(c.text, layers), c.code) << c.text;
    EXPECT_TRUE(!*c.line || log.Has(c.line)) << c.text;
  }
  ZEMNetParse::Layers layers;
  // A count of the wrong type gives no error code: the exception leaves Parse, so a caller has to
  // catch as well as check the code.
  EXPECT_ANY_THROW(Parse<ZEMJsonNetParse>(R"({"layer_cnt": "two"})", layers));
}

std::shared_ptr<ZEMModelLayerDesc> LayerDesc(const char* type, const char* name,
                                             std::list<std::string> params,
                                             std::list<std::string> inputs,
                                             std::list<std::string> consumers,
                                             const std::string& weights = "") {
  auto layer = std::make_shared<ZEMModelLayerDesc>();
  layer->Initialize(type, name, std::move(params), std::move(inputs), std::move(consumers));
  layer->weights.assign(weights.begin(), weights.end());
  return layer;
}

TEST(NetParse, SplicesLayersDescribedInMemory) {
  auto desc = std::make_shared<ZEMModelDesc>();
  // "extra" reads a and takes the place of both inputs of "second", which then reads extra alone.
  // Its output blob has the layer's own name. "nobody" is no layer of the net and is passed over.
  desc->AddLayerDesc(LayerDesc("Count", "extra", {"2"}, {"a"}, {"second", "nobody"}, "mm"));
  // A Split described in memory drops out like one in the text: "last", which reads it, ends up
  // reading c.
  desc->AddLayerDesc(LayerDesc("Split", "late", {}, {"c"}, {}));
  desc->AddLayerDesc(LayerDesc("Count", "last", {"1"}, {"late"}, {}, "n"));

  TempFolder folder;
  // Parse gives the added layers their weights from memory, and ParseBin replaces these where the
  // file has enough bytes left. After the first five, 1234567 leaves 67 for extra and nothing for
  // last, which keeps n; 12345678 leaves 8 for last as well.
  const struct {
    const char* bin;
    const char* extra;
    const char* last;
  } cases[] = {
      // "first", "second" and "third" take five bytes.
      {"12345", "Count extra: a > extra [mm]", "Count last: c > last [n]"},
      {"1234567", "Count extra: a > extra [67]", "Count last: c > last [n]"},
      {"12345678", "Count extra: a > extra [67]", "Count last: c > last [8]"},
  };
  for (const auto& c : cases) {
    const std::string bin = folder.Write("net.bin", c.bin);
    ZEMTextNetParse parser(kCreators, ZEMRUNNINGMODE_C);
    std::istringstream stream(kText);
    ZEMNetParse::Layers layers;
    ASSERT_EQ(parser.Parse(stream, bin, desc, layers), ZEM_OK);
    ASSERT_EQ(parser.ParseBin(bin, layers), ZEM_OK) << c.bin;
    EXPECT_THAT(Describe(layers),
                ElementsAre("Input in: > x", "Count first: x > a [123]",
                            "Count second: extra > b [45]", "Count third: b > c", c.extra, c.last));
  }

  ZEMNetParse::Layers layers;
  // With layers described in memory an empty text is accepted, and the net has those alone. The
  // parser does not mind that nothing makes a or c.
  EXPECT_EQ(Parse<ZEMJsonNetParse>("", layers, desc), ZEM_OK);
  EXPECT_THAT(Describe(layers),
              ElementsAre("Count extra: a > extra [mm]", "Count last: c > last [n]"));

  desc->AddLayerDesc(LayerDesc("Count", "bad", {"2"}, {"a"}, {}, "m"));
  EXPECT_EQ(Parse<ZEMJsonNetParse>("", layers, desc), ZEM_MODEL_FILE_FAILED);
  // Replaces "bad", so that its failure cannot hide this one: a Count needs an input, and "lonely"
  // has none.
  desc->layers.back() = LayerDesc("Count", "lonely", {"0"}, {}, {});
  EXPECT_EQ(Parse<ZEMJsonNetParse>("", layers, desc), ZEM_PARAM_FAILED);
}

TEST(NetParse, RefusesShortWeightsFiles) {
  TempFolder folder;
  ZEMTextNetParse parser(kCreators, ZEMRUNNINGMODE_C);
  std::istringstream stream(kText);
  ZEMNetParse::Layers layers;
  ASSERT_EQ(parser.Parse(stream, "", nullptr, layers), ZEM_OK);
  LogLines log;
  // "first" takes 123, which leaves one of the two bytes for "second", so the log names that
  // layer.
  EXPECT_EQ(parser.ParseBin(folder.Write("net.bin", "1234"), layers), ZEM_MODEL_FILE_FAILED);
  EXPECT_TRUE(log.Has("net.bin for layer:second failed"));
  EXPECT_EQ(parser.ParseBin(folder.path() + "/none", layers), ZEM_MODEL_FILE_FAILED);
  // A folder has to fail like an absent file, although on Linux opening one for reading can
  // succeed. These two calls make up the count below; the short file did open.
  EXPECT_EQ(parser.ParseBin(folder.path(), layers), ZEM_MODEL_FILE_FAILED);
  EXPECT_EQ(log.Count("open the bin file failed"), 2);
}

// ---- quantisation tables

constexpr char kQuantTable[] = R"({"quant_table": [
    {"layer_type": "Input", "output_scale": [1]}, {"layer_type": "Split"},
    {"layer_type": "Count", "output_scale": [2]}, {"layer_type": "Count", "output_scale": [3]},
    {"layer_type": "Count", "output_scale": [4]}, {"layer_type": "Nobody"}]})";

// Entries and layers are walked side by side. The entry for the Split, which the net no longer
// has, is passed over without using up a layer, so entries 2, 3 and 4 with the scales 2, 3 and 4
// reach layers 1, 2 and 3. What follows the last layer's entry is ignored.
TEST(QuantTable, MatchesByPosition) {
  TempFolder folder;
  const std::string plain = folder.Write("table.json", kQuantTable);
  encryptFile(plain.c_str(), (plain + ".en").c_str());
  for (const std::string& table : {plain, plain + ".en"}) {
    std::istringstream stream(kText);
    ZEMNetParse::Layers layers;
    ASSERT_EQ(
        ZEMTextNetParse(kCreators, ZEMRUNNINGMODE_C_INT8)
            .ParseWithTable(stream, table, false, false, true, "", {}, {}, nullptr, false, layers),
        ZEM_OK);
    ASSERT_EQ(layers.size(), 4u);
    for (int i = 0; i < 4; ++i) EXPECT_THAT(layers[i]->output_scale(), ElementsAre(i + 1.0f));
  }

  // An empty object acts as a table without entries, so its first type is empty. In the second
  // case the Split has been skipped, which is why entry 2 is compared with layer 1. Text that is
  // not JSON gets another code.
  const struct {
    const char* text;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {"{}", ZEM_INVALID_ARGUMENT, "quant_table[0].layer_type[] is not equal layer[0]"},
      {R"({"quant_table": [{"layer_type": "Input"}, {"layer_type": "Split"}]})",
       ZEM_INVALID_ARGUMENT, "quant_table[2].layer_type[] is not equal layer[1].layer_type[Count]"},
      {"{", ZEM_TABLE_FAILED, "parse json_file"},
  };
  for (const auto& c : cases) {
    std::istringstream stream(kText);
    ZEMNetParse::Layers layers;
    LogLines log;
    EXPECT_EQ(ZEMTextNetParse(kCreators, ZEMRUNNINGMODE_C_INT8)
                  .ParseWithTable(stream, folder.Write("bad.json", c.text), false, "", {}, {},
                                  nullptr, layers),
              c.code);
    EXPECT_TRUE(log.Has(c.line)) << c.text;
  }
  ZEMNetParse::Layers layers = {std::make_shared<ZEMLayer>()};
  // Equal types do not suffice here: the entry names this very type and is refused all the same.
  layers[0]->set_layer_type("ConvolutionReLU");
  const std::string relu =
      folder.Write("relu.json", R"({"quant_table": [{"layer_type": "ConvolutionReLU"}]})");
  ZEMTextNetParse parser(kCreators, ZEMRUNNINGMODE_C_INT8);
  EXPECT_EQ(parser.ParseTable(relu, false, "", layers), ZEM_INVALID_ARGUMENT);
  EXPECT_EQ(parser.ParseTable(folder.path() + "/none", false, "", layers), ZEM_TABLE_FAILED);
}

TEST(QuantTable, MatchesUint8EntriesByName) {
  ZEMNetParse::Layers layers;
  for (const char* name : {"a", "b"}) {
    layers.push_back(std::make_shared<ZEMLayer>());
    layers.back()->set_name(name);
    layers.back()->set_output_blobs({name});
  }
  TempFolder folder;
  // The order of entries does not matter. A name that is no string is passed over, and of two
  // entries for a the first wins, giving 1 and not 9.
  const std::string table = folder.Write("table.json", R"({"quant_table": [
      {"layer_name": 7}, {"layer_name": "b", "output_tensor_qat_scale": [2]},
      {"layer_name": "a", "output_tensor_qat_scale": [1]},
      {"layer_name": "a", "output_tensor_qat_scale": [9]}]})");
  ZEMTextNetParse parser(kCreators, ZEMRUNNINGMODE_QAT_C_UINT8);
  ASSERT_EQ(parser.ParseU8StaticQatTable(table, layers), ZEM_OK);
  EXPECT_THAT(layers[0]->output_scale(), ElementsAre(1.0f));
  EXPECT_THAT(layers[1]->output_scale(), ElementsAre(2.0f));

  LogLines log;
  // The blob is still called b and the table still has an entry for b, so the failure shows that
  // the layer's name decides.
  layers[1]->set_name("c");
  EXPECT_EQ(parser.ParseU8StaticQatTable(table, layers), ZEM_TABLE_FAILED);
  EXPECT_TRUE(log.Has("no table itm for layer:c"));
  EXPECT_EQ(parser.ParseU8StaticQatTable(folder.Write("empty.json", "{}"), layers),
            ZEM_TABLE_FAILED);
  EXPECT_TRUE(log.Has("has no quant_table field"));
}

// ---- hyper-parameters

TEST(HyperParam, AppliesTheFirstSetThatFits) {
  // Each case's sets give the layer "a" another thread count; 1 means that none was applied.
  const struct {
    // With mode 2 the first set fits and gives 2, though the empty filters after it would fit too.
    // With mode 0 it is passed over and the next gives 3; the unknown layer b does no harm. A set
    // without a filter keeps the one after it from being applied. A filter with an unknown key, or
    // with a mode outside an array, does not fit. Sets that are no array are an error, but layers
    // that are no array are not.
    const char* sets;
    int mode;
    int threads;
    ZEMErrorCode_ code;
  } cases[] = {
      {R"([{"filter": {"mode": ["ZEMRUNNINGMODE_AVX"]}, "layers": [{"layer_name": "a", "cpu_thread_size": 2}]},
           {"filter": {}, "layers": [{"layer_name": "a", "cpu_thread_size": 3}]},
           {"filter": {}, "layers": [{"layer_name": "a", "cpu_thread_size": 4}]}])",
       2, 2, ZEM_OK},
      {R"([{"filter": {"mode": ["ZEMRUNNINGMODE_AVX"]}, "layers": [{"layer_name": "a", "cpu_thread_size": 2}]},
           {"filter": {}, "layers": [{"layer_name": "b"}, {"layer_name": "a", "cpu_thread_size": 3}]}])",
       0, 3, ZEM_OK},
      {R"([{"layers": []}, {"filter": {}, "layers": [{"layer_name": "a", "cpu_thread_size": 3}]}])",
       0, 1, ZEM_OK},
      {R"([{"filter": {"weather": ["dry"]}, "layers": [{"layer_name": "a", "cpu_thread_size": 3}]}])",
       0, 1, ZEM_OK},
      {R"([{"filter": {"mode": "ZEMRUNNINGMODE_C"}, "layers": [{"layer_name": "a", "cpu_thread_size": 3}]}])",
       0, 1, ZEM_OK},
      {R"([{"filter": {}, "layers": 3}])", 0, 1, ZEM_OK},
      {R"({"filter": {}})", 0, 1, ZEM_PARAM_FAILED},
      // The text ends early, but its set is complete.
      {R"([{"filter": {}, "layers": [{"layer_name": "a", "cpu_thread_size": 3}]}, {)", 0, 3,
       ZEM_OK},
  };
  TempFolder folder;
  for (const auto& c : cases) {
    SCOPED_TRACE(c.sets);
    ZEMNetParse::Layers layers = {std::make_shared<ZEMLayer>()};
    layers[0]->set_name("a");
    ZEMTextNetParse parser(kCreators, static_cast<ZEMRunningMode_>(c.mode));
    // The brace added here closes the half-open set of the last case, so that text ends inside the
    // array.
    std::string file =
        folder.Write("hyper.json", R"({"hyperparam_set": )" + std::string(c.sets) + "}");
    std::ranges::replace(file, '/', '\\');
    EXPECT_EQ(parser.ParseHyperParam(file, layers), c.code);
    EXPECT_EQ(layers[0]->default_thread_cnt(), c.threads);
  }
  ZEMNetParse::Layers layers;
  ZEMTextNetParse parser(kCreators, ZEMRUNNINGMODE_C);
  EXPECT_EQ(parser.ParseHyperParam(folder.path() + "/none", layers), ZEM_PARAM_FAILED);
  EXPECT_EQ(parser.ParseHyperParam(folder.Write("no.json", "no JSON"), layers), ZEM_PARAM_FAILED);
}

// ---- damaged files

// Changes, removes, doubles or inserts a few bytes.
std::string Damage(std::string text, std::mt19937& random) {
  const auto below = [&random](size_t limit) { return random() % limit; };
  // One to four hits. The check for empty text also keeps the limit given to below above zero, as
  // a remainder by zero is undefined.
  for (int hits = 1 + below(4); hits > 0 && !text.empty(); --hits) {
    const size_t at = below(text.size());
    switch (below(5)) {
      case 0:
        text[at] = static_cast<char>(below(256));
        break;
      case 1:
        text.erase(at, 1 + below(20));
        break;
      case 2:
        text.insert(at, text.substr(below(text.size()), below(30)));
        break;
      case 3:
        // The cast makes about half of the numbers negative. Put next to digits, they turn small
        // counts into huge or negative ones.
        text.insert(at, std::to_string(static_cast<int>(random())));
        break;
      case 4:
        // One hit in 5 * 8 = 40 cuts the text off; a cut at 0 empties it, which ends the loop.
        if (below(8) == 0) text.resize(at);
        break;
    }
  }
  return text;
}

// The most memory that the process ever held, in KiB; `reset` starts anew.
long PeakMemory(bool reset) {
  // Writing 5 makes Linux set the peak back to the present use. The temporary stream is flushed
  // and closed at the end of the statement, before the status is read.
  if (reset) std::ofstream("/proc/self/clear_refs") << 5;
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    // "VmHWM:" has six characters; stol skips the blanks after it and stops at the unit.
    if (line.starts_with("VmHWM:")) return std::stol(line.substr(6));
  }
  return 0;
}

TEST(NetParse, BearsDamagedFiles) {
  // The order matters: 0 and 1 are the descriptions for the two parsers, and 2, 3 and 4 the table,
  // the weights and the hyper-parameters.
  const std::string sound[] = {
      kText, kJson, kQuantTable, "12345678",
      R"({"hyperparam_set": [{"filter": {"mode": ["ZEMRUNNINGMODE_AVX"]}}, {"filter": {},
          "layers": [{"layer_name": "first", "cpu_thread_size": 2}]}]})"};
  TempFolder folder;
  std::string files[5];
  for (int i = 0; i < 5; ++i) files[i] = folder.Write("sound" + std::to_string(i), sound[i]);

  std::mt19937 random(7);
  LogLines quiet;
  int accepted = 0;
  int refused = 0;
  const long before = PeakMemory(true);
  for (int round = 0; round < 3000; ++round) {
    // The lines are kept in memory; over 3000 rounds they would add up and count toward the peak.
    LogLines::Lines().clear();
    const int hit = round % 5;
    const std::string damaged =
        folder.Write("damaged" + std::to_string(round), Damage(sound[hit], random));
    const auto file = [&](int number) { return number == hit ? damaged : files[number]; };
    const std::shared_ptr<ZEMNetParse> parsers[] = {
        std::make_shared<ZEMTextNetParse>(kCreators, ZEMRUNNINGMODE_C_INT8),
        std::make_shared<ZEMJsonNetParse>(kCreators, ZEMRUNNINGMODE_C_INT8)};
    // Both parsers run in each round, which makes 6000 runs. While the text is damaged the JSON
    // parser gets sound files, and the other way round, so 600 + 600 runs meet no damage.
    for (int form = 0; form < 2; ++form) {
      try {
        ZEMNetParse& parser = *parsers[form];
        std::ifstream desc(file(form));
        ZEMNetParse::Layers layers;
        ZEMErrorCode_ code = parser.ParseWithTable(desc, file(2), false, false, true, "", {}, {"c"},
                                                   nullptr, true, layers);
        if (code == ZEM_OK) code = parser.ParseHyperParam(file(4), layers);
        if (code == ZEM_OK) code = parser.ParseBin(file(3), layers);
        ++(code == ZEM_OK ? accepted : refused);
      } catch (const std::bad_alloc&) {
        // This handler has to come before the one for std::exception, which would count the
        // failure as a refusal. A damaged number must not decide how much is allocated.
        ADD_FAILURE() << "sized by a damaged number, round " << round;
      } catch (const std::exception&) {
        ++refused;
      }
    }
  }
  // If either count were small, the damage would be too strong or too weak to exercise both
  // outcomes.
  EXPECT_GT(accepted, 1000);
  EXPECT_GT(refused, 1000);
  // An address sanitizer keeps 256 MiB of freed memory; most damaged numbers ask for more than 1
  // GiB.
  EXPECT_LT(PeakMemory(false) - before, 512 * 1024);
}

}  // namespace
}  // namespace zem
