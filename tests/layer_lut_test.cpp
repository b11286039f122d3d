/*
 * Checks how the Lut layer takes its levels, first as JSON text given straight to Config, then as
 * parameters and a table in a model file.
 */
#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "zem/layers/cpu/zemlut.h"

namespace zem::test {
namespace {

// Defaults differ from each other and from the values in the cases, so an untouched or swapped
// level shows.
struct Levels : ZEMLut {
  void set_beauty_level(unsigned int level) override { beauty = level; }
  void set_whitening_level(unsigned int level) override { whitening = level; }

  unsigned int beauty = 1;
  unsigned int whitening = 2;
};

TEST(Lut, TakesItsLevelsFromTheHost) {
  const struct {
    const char* text;
    unsigned int beauty, whitening;
  } cases[] = {
      {R"({"beauty_level": 30} // a comment)", 30, 2},
      {R"({"whitening_level": 40, "beauty_level": 30})", 30, 40},
      {R"({"beauty_level": "30", "whitening_level": -1})", 1, 2},
      {"[30]", 1, 2},
      {R"({"beauty_level": 30)", 1, 2},
      {"", 1, 2},
  };
  for (const auto& c : cases) {
    Levels lut;
    // Config returns ZEM_OK even for broken text; a level that is missing, mistyped or negative
    // keeps its value.
    EXPECT_EQ(ZEM_OK, lut.Config(c.text));
    EXPECT_EQ(c.beauty, lut.beauty) << c.text;
    EXPECT_EQ(c.whitening, lut.whitening) << c.text;
  }
}

TEST(Lut, LoadsButDoesNotRun) {
  // These 4096 floats are enough for table size 64, while size 65 already fails to load.
  const std::string table = Floats(std::vector<float>(64 * 64));
  const struct {
    const char* params;
    const char* json;
    ZEMErrorCode_ code;
  } cases[] = {
      {"30 5 64", "", ZEM_NOT_SUPPORTED},
      {"", R"({"beauty_level": 30, "whitening_level": 5, "table_size": 64})", ZEM_NOT_SUPPORTED},
      {"30 5 65", "", ZEM_MODEL_FILE_FAILED},
      {"30 5 2147483647", "", ZEM_MODEL_FILE_FAILED},
      {"30 5 -1", "", ZEM_PARAM_FAILED},
      {"30 5", "", ZEM_PARAM_FAILED},
      {"", R"({"beauty_level": 30, "table_size": 64})", ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({"Lut", c.params, {Noise(1, 4, 2, 2)}, {}, table, c.json}))
        << c.params << c.json;
  }
}

}  // namespace
}  // namespace zem::test
