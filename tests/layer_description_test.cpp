// What layers make of the numbers in their descriptions, and what they say of those that don't fit.

#include <gtest/gtest.h>

#include <sstream>

#include <json/value.h>

#include "net/json_document.h"
#include "tests/net_harness.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

// GoogleTest builds a new fixture for each test, so host_ is set up before the test's body and
// taken down after it. Everything is read while it is in force.
class JsonInAGermanHost : public ::testing::Test {
 protected:
  // On failure root isn't cleared here, so a caller can still look at what was read before the
  // damage.
  static bool Read(const std::string& text, Json::Value& root) {
    std::istringstream stream(text);
    return ReadJson(stream, root);
  }

 private:
  GermanHost host_;
};

TEST_F(JsonInAGermanHost, GivesLayersTheSameParameters) {
  // The slope is given as text and as JSON, and both must turn -8 into -8 * 0.125 = -1.
  CheckLayers(
      {{"ReLU", "0.125", {{1, 1, 1, 1, {-8}}}, {{1, 1, 1, 1, {-1}}}, "", R"({"slope": 0.125})"}});
}

TEST_F(JsonInAGermanHost, HasItsNumbersAmongTextsAndComments) {
  const struct {
    const char* text;
    double last;
  } cases[] = {
      {"[0.125]", 0.125},
      {"[0,-1.5e-3]", -1.5e-3},
      {"[+2.5E2]", 250},
      {"[1e-999]", 0},
      {"[true, 1234567]", 1234567},
      {"\xEF\xBB\xBF[0.5]", 0.5},
      {"[ // 5\" wide\n 0.5]", 0.5},
      {"[ /*/ \" 1.5 */ 0.5 /* 2.5 */]", 0.5},
      {R"(["//", "\"", "\\", 0.5])", 0.5},
  };
  for (const auto& c : cases) {
    Json::Value root;
    ASSERT_TRUE(Read(c.text, root)) << c.text;
    // Compares exactly, so a fraction such as -1.5e-3 must become the same double that the
    // compiler makes of it.
    EXPECT_EQ(c.last, root[root.size() - 1].asDouble()) << c.text;
  }
  Json::Value root;
  // Digits and points inside names and strings must stay as they are.
  ASSERT_TRUE(Read(R"({"conv1.5": "0.25"})", root));
  EXPECT_EQ("0.25", root["conv1.5"].asString());
}

TEST_F(JsonInAGermanHost, IsReadUpToItsDamage) {
  // Each piece completes the object begun below. The last two never close their string or comment,
  // so the input ends inside them.
  for (const std::string damage :
       {"1.000.000}", "1e999}", "1.5e}", "+-1e2}", "\"open", "/* open"}) {
    Json::Value root;
    EXPECT_FALSE(Read(R"({"a": [0.5], "b": )" + damage, root)) << damage;
    EXPECT_EQ(0.5, root["a"][0].asDouble()) << damage;
  }
}

TEST(TextFlags, AreNumbersButForScale) {
  const Blob in = {1, 1, 1, 1, {3}};
  const Blob ramp = {1, 1, 1, 2, {0, 3}};
  const std::string weights = Floats({2, 10});
  // Neither text is a plain 1. The convolution still takes it as set and adds its bias, 3 * 2 + 10
  // = 16, while Scale leaves the 10 unused and gives 3 * 2 = 6.
  for (const std::string one : {"01", "1.0"}) {
    CheckLayers({
        {"Convolution", "1 1 1 0 " + one + " 1 1", {in}, {{1, 1, 1, 1, {16}}}, Word(0) + weights},
        {"Bilinearupsampling2Size", "4 1 " + one, {ramp}, {{1, 1, 1, 4, {0, 1, 2, 3}}}},
        {"Scale", "1 " + one, {in}, {{1, 1, 1, 1, {6}}}, weights},
    });
  }
}

TEST(RefusingLayers, NameTheSizesTheValueOrTheParameter) {
  const Blob in = Noise(1, 2, 3, 4);
  // A list where a single number is expected. Its two rows below look for two different lines from
  // the same refusal, one about the parameter and one about the layer.
  const std::string two_strides = R"({"output_channel": 1, "kernel": 1, "stride": [1, 1]})";
  const struct {
    LayerCase layer;
    const char* line;
  } cases[] = {
      {{"Pad",
        "",
        {in},
        {},
        "",
        R"({"PadOnNBegin": 0, "PadOnCBegin": 0, "PadOnHBegin": 3, "PadOnWBegin": 1, "PadOnNEnd": 0,
            "PadOnCEnd": 0, "PadOnHEnd": 0, "PadOnWEnd": 2, "ConstantValue": 0, "PadMode": 1})"},
       "top:3, left:1, bottom:0, right:2, h:3, w:4"},
      {{"Eltwise", "1 0", {in, Noise(5, 2, 3, 4)}, {}}, "unequal batches, 5 != 1"},
      {{"ESF", "7", {in}, {}}, "unknown operation:7"},
      {{"Shuffle", "5", {in}, {}}, "layer_name:layer, input:[1,2,3,4]"},
      {{"Scale", "1 0", {in}, {}, Floats({1})}, "layer_name:layer, input:[1,2,3,4]"},
      {{"Convolution", "1 1 1 0 0 1 1", {in}, {}, Word(0) + Floats({1})}, "input:[1,2,3,4]"},
      {{"Correlation", "1 1 0 0 1 1", {in, Noise(1, 2, 3, 5)}, {}}, "[1,2,3,4] and [1,2,3,5]"},
      {{"Convolution", "1 1 1 0 0 0 1", {in}, {}}, "the parameter group is"},
      {{"Convolution", "1 1 1 0 0", {in}, {}}, "the parameter group is"},
      {{"Pooling", "0 2 0 0 0", {in}, {}}, "the parameter kernel_size or stride is"},
      {{"Permute", "2 1", {in}, {}}, "param_tokens.size() is 2"},
      {{"Pad", "", {in}, {}, "", R"({"CacheMode": 0})"}, "the parameter PadOnNBegin is"},
      {{"Convolution", "", {in}, {}, "", two_strides}, "the parameter stride is"},
      {{"Convolution", "", {in}, {}, "", two_strides}, "the layer layer load param failed"},
  };
  for (const auto& c : cases) {
    // A new log for each case, so that a line from an earlier layer can't pass for this one's.
    const LogLines log;
    EXPECT_NE(ZEM_OK, TryLayer(c.layer)) << c.layer.type;
    EXPECT_TRUE(log.Has(c.line)) << c.layer.type;
  }
}

}  // namespace
}  // namespace zem::test
