/*
 * Runs ReLU, ReLUX, PReLU and Scale on small float blobs and compares the outputs with values
 * worked out by hand, then checks which code comes back when parameters, channels and weights do
 * not agree.
 */
#include <gtest/gtest.h>

#include "tests/net_harness.h"

namespace zem::test {
namespace {

TEST(RectifierLayers, GiveTheirFormulas) {
  const Blob x = {1, 1, 1, 5, {-2, -0.5, 0, 3, 9}};
  // Two rows that are no multiple of 8 wide, in each of two channels of two pictures.
  const Blob planes = {2, 2, 2, 1, {-1, 2, -3, 4, -5, 6, -7, 8}};
  // In the first Scale case the biases 10 and 9 follow the factors 2 and 3: -1 x 2 + 10 = 8 in
  // channel 0, and -3 x 3 + 9 = 0 in channel 1. A second parameter of 11 brings no bias.
  CheckLayers({
      {"ReLU", "0", {x}, {{1, 1, 1, 5, {0, 0, 0, 3, 9}}}, "", R"({"slope": 0})"},
      {"ReLU", "0.1", {x}, {{1, 1, 1, 5, {-0.2, -0.05, 0, 3, 9}}}, "", R"({"slope": 0.1})"},
      {"ReLUX", "6", {x}, {{1, 1, 1, 5, {0, 0, 0, 3, 6}}}, "", R"({"slope": 6})"},
      {"PReLU",
       "1",
       {planes},
       {{2, 2, 2, 1, {-2, 2, -6, 4, -10, 6, -14, 8}}},
       Floats({2}),
       R"({"num_slope": 1})"},
      {"PReLU", "2", {planes}, {{2, 2, 2, 1, {-2, 2, -9, 4, -10, 6, -21, 8}}}, Floats({2, 3})},
      {"Scale",
       "2 1",
       {planes},
       {{2, 2, 2, 1, {8, 14, 0, 21, 0, 22, -12, 33}}},
       Floats({2, 3, 10, 9}),
       R"({"input_channel_cnt": 2, "scale_bias": 1})"},
      {"Scale",
       "2 11",
       {planes},
       {{2, 2, 2, 1, {-2, 4, -9, 12, -10, 12, -21, 24}}},
       Floats({2, 3})},
  });
}

TEST(RectifierLayers, RefuseWhatDoesNotFit) {
  // Eight floats set the limit: Scale with 4 factors and 4 biases just fits, 5 of each would need
  // 10, and 9 slopes are one too many.
  const std::string weights = Floats(std::vector<float>(8, 1));
  const struct {
    const char* type;
    const char* params;
    ZEMErrorCode_ code;
  } cases[] = {
      {"PReLU", "3", ZEM_OK},
      {"PReLU", "2", ZEM_FAILED},  // fewer than channels
      {"PReLU", "0", ZEM_FAILED},
      {"PReLU", "-1", ZEM_PARAM_FAILED},
      {"PReLU", "9", ZEM_MODEL_FILE_FAILED},
      {"Scale", "4 1", ZEM_OK},
      {"Scale", "2 0", ZEM_FAILED},
      {"Scale", "3", ZEM_PARAM_FAILED},
      {"Scale", "5 1", ZEM_MODEL_FILE_FAILED},
      {"ReLU", "", ZEM_PARAM_FAILED},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.code, TryLayer({c.type, c.params, {Noise(1, 3, 1, 1)}, {}, weights}))
        << c.type << " " << c.params;
  }
}

}  // namespace
}  // namespace zem::test
