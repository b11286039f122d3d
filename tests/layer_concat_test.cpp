/*
 * Checks Concat against Join, a plain reference that builds the expected blob value by value.
 * Single layers come first, over every axis and with constants taken from the weights, followed by
 * shapes and sizes that must be refused. Nets then run repeatedly with new data, while inputs may
 * share memory with the outputs they are joined into. The last test drives the layer directly and
 * shows what this sharing means when the cache behind it is resized.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tests/net_harness.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/layers/cpu/zemconcat.h"

namespace zem::test {
namespace {

// The blobs one after the other along an axis: 0 batch, 1 channel, 2 height, 3 width.
Blob Join(int axis, const std::vector<Blob>& parts) {
  // Takes over the sizes off the axis, which all parts must have in common, so parts must not be
  // empty. The size on the axis restarts at 0 and is summed up at the end over all parts, the
  // first included.
  Blob out = parts[0];
  // Pointers into out, so that the axis number selects the size to change. The two other arrays of
  // sizes must keep the same order.
  int* const sizes[] = {&out.n, &out.c, &out.h, &out.w};
  *sizes[axis] = 0;
  out.values.clear();
  // What lies behind the axis stays together.
  const auto run = [axis](const Blob& part) {
    const int sizes[] = {part.n, part.c, part.h, part.w};
    int length = 1;
    // On axis 1 a 2x3x4x5 blob has runs of 3 * 4 * 5 = 60 values, on axis 0 a single run of 120.
    for (int i = axis; i < 4; ++i) length *= sizes[i];
    return length;
  };
  // Joining 2x3x4x5 and 2x1x4x5 on axis 1 takes 120 / 60 = 2 steps, which add 60 values of the
  // first and 20 of the second, so each batch stays whole. The first part needs a run above 0, as
  // it is the divisor.
  for (size_t i = 0; i < parts[0].values.size() / run(parts[0]); ++i) {
    for (const Blob& part : parts) {
      // The offset counts in the part's own run, because lengths along the axis may differ.
      const auto begin = part.values.begin() + i * run(part);
      out.values.insert(out.values.end(), begin, begin + run(part));
    }
  }
  for (const Blob& part : parts) {
    const int more[] = {part.n, part.c, part.h, part.w};
    *sizes[axis] += more[axis];
  }
  return out;
}

TEST(Concat, JoinsAlongEveryAxis) {
  // The blobs below differ from this one in a single size, that of the axis they are joined on.
  const Blob a = Noise(2, 3, 4, 5);
  const Blob batch = Noise(1, 3, 4, 5, 2);
  const Blob channel = Noise(2, 1, 4, 5, 3);
  const Blob height = Noise(2, 3, 7, 5, 4);
  const Blob width = Noise(2, 3, 4, 11, 5);
  // Two channels more, for both batches.
  const Blob constant = Noise(2, 2, 4, 5, 6);
  const Blob rows = Noise(2, 3, 1, 5, 7);
  // The constant follows after all inputs, and constant_size counts its values: 2 * 2 * 4 * 5 = 80
  // for two channels, 2 * 3 * 1 * 5 = 30 for one row.
  CheckLayers({
      {"Concat", "", {a, channel, a}, {Join(1, {a, channel, a})}},
      {"Concat", "", {batch}, {batch}},
      {"Concat", "", {a, batch}, {Join(0, {a, batch})}, "", R"({"axis": 0})"},
      {"Concat", "", {height, a}, {Join(2, {height, a})}, "", R"({"axis": 2})"},
      {"Concat", "", {a, width}, {Join(3, {a, width})}, "", R"({"axis": 3, "platform": "cpu"})"},
      {"Concat",
       "",
       {a},
       {Join(1, {a, constant})},
       Floats(constant.values),
       R"({"concat_mode": 1, "constant_size": 80})"},
      {"Concat",
       "",
       {a, a},
       {Join(2, {a, a, rows})},
       Floats(rows.values),
       R"({"axis": 2, "concat_mode": 1, "constant_size": 30})"},
  });
}

TEST(Concat, RefusesWhatDoesNotFit) {
  const LogLines log;
  const Blob a = Noise(1, 2, 2, 2);
  // The weights are the 8 values of a, 32 bytes. A channel takes 1 * 2 * 2 = 4 values, so a size
  // of 6 is no whole number of channels, while 12 makes three channels but needs 48 bytes.
  const auto constant = [&](const char* json) {
    return LayerCase{"Concat", "", {a}, {}, Floats(a.values), json};
  };
  const struct {
    LayerCase layer;
    ZEMErrorCode_ code;
    const char* line;
  } cases[] = {
      {{"Concat", "", {a, Noise(1, 2, 2, 3)}, {}},
       ZEM_FAILED,
       "concat wrong enter [axis: 1] !!bot[1][1,2,2,3] bot[0][1,2,2,2]"},
      {{"Concat", "", {a, Noise(2, 2, 2, 2)}, {}}, ZEM_FAILED, "concat wrong enter"},
      {{"Concat", "", {a}, {}, "", R"({"axis": 4})"}, ZEM_INVALID_ARGUMENT, "out of range"},
      {{"Concat", "", {a}, {}, "", R"({"axis": -1})"}, ZEM_INVALID_ARGUMENT, "out of range"},
      {constant(R"({"concat_mode": 1, "constant_size": 6})"), ZEM_INVALID_ARGUMENT,
       "constant_size error, [axis: 1], [constant_size: 6], bot[0][1,2,2,2]"},
      {constant(R"({"concat_mode": 1, "constant_size": -8})"), ZEM_PARAM_FAILED, "load param"},
      {constant(R"({"concat_mode": 1, "constant_size": 12})"), ZEM_MODEL_FILE_FAILED,
       "only 32 bytes could be readed"},
      {{"Concat", "", {a}, {}, "", R"({"concat_mode": 1, "constant_size": 8})"}, ZEM_FAILED, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.layer.json);
    EXPECT_EQ(c.code, TryLayer(c.layer));
    EXPECT_TRUE(log.Has(c.line)) << c.line;
  }
  if (!UseBlocks(ZEM_FP32_NC4HW4)) return;
  // The same mismatch in width, 2 against 3, is refused here with a message of its own.
  EXPECT_EQ(ZEM_FAILED, TryLayer(cases[0].layer, ZEMRUNNINGMODE_AVX_NC4HW4));
  EXPECT_TRUE(log.Has("concat wrong with concat_c !! bot[1][1,2,2,3] bot[0][1,2,2,2]"));
}

// Inputs move into outputs between the passes, and nets into engines with other frames.
TEST(Concat, FollowsItsInputs) {
  using Blobs = std::vector<Blob>;
  // ReLU with a slope of -1 flips negative values, which makes r. In the last net a is x, r and b
  // is y, a, r, so c, which joins b and a, comes out as y, x, r, r, x, r.
  const struct {
    const char* layers;
    std::vector<std::string> outputs;
    Blobs (*evaluate)(const Blob& x, const Blob& y, const Blob& r);  // r is |x|
  } cases[] = {
      {"Concat a 2 1 x y a\n",
       {"a"},
       [](const Blob& x, const Blob& y, const Blob&) {
         return Blobs{Join(1, {x, y})};
       }},
      {"Concat a 3 1 x y x a\n",
       {"a"},
       [](const Blob& x, const Blob& y, const Blob&) {
         return Blobs{Join(1, {x, y, x})};
       }},
      {"ReLU r 1 1 x r -1\nConcat a 2 1 r y a\nConcat b 3 1 x y r b\n",
       {"a", "b"},
       [](const Blob& x, const Blob& y, const Blob& r) {
         return Blobs{Join(1, {r, y}), Join(1, {x, y, r})};
       }},
      {"ReLU r 1 1 x r -1\nConcat a 2 1 x r a\nConcat b 3 1 y a r b\nConcat c 2 1 b a c\n",
       {"c", "r"},
       [](const Blob& x, const Blob& y, const Blob& r) {
         return Blobs{Join(1, {y, x, r, r, x, r}), r};
       }},
  };
  for (const char* reuse : {"0", "1"}) {
    const KVConfig config("enable_mem_reuse", reuse);
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(c.layers) + "memory reuse " + reuse);
      const Net net = {
          std::string("Input x 0 1 x\nInput y 0 1 y\n") + c.layers, {"x", "y"}, c.outputs};
      const Context ctx;
      // The size grows and then shrinks, and the three engines use one context after another, so a
      // later frame meets a context that has served a different one.
      for (const int size : {3, 20, 5}) {
        const auto frame = [size](int c, int seed) { return Noise(1, c, size, size + 2, seed); };
        Engine engine(ctx, net, {frame(2, 0), frame(3, 0)});
        for (int pass = 0; pass < 4; ++pass) {
          // New values in every pass, so that a result left over from the previous pass shows up.
          // The seeds 0 to 3 for x and 9 to 12 for y do not overlap.
          const Blobs inputs = {frame(2, pass), frame(3, pass + 9)};
          Blob r = inputs[0];
          for (float& value : r.values) value = std::abs(value);
          const Blobs expected = c.evaluate(inputs[0], inputs[1], r);
          Blobs outputs;
          ASSERT_EQ(ZEM_OK, engine.Run(inputs, outputs));
          for (size_t i = 0; i < expected.size(); ++i) ExpectBlob(expected[i], outputs[i], 0);
        }
      }
    }
  }
}

// An input that had memory of its own has that of the output from then on, and loses it as well.
TEST(Concat, InputsLoseTheCacheWithTheirOutput) {
  const Resource resource(1 << 16);
  std::vector<std::shared_ptr<ZEMTensor>> tensors = {MakeTensor(1, 2, 3, 4), MakeTensor(1, 1, 3, 4),
                                                     MakeTensor(1, 3, 3, 4)};
  tensors[0]->GenerateData(resource.rt(), ZEM_FP32, false, true);
  tensors[1]->GenerateData(resource.rt(), ZEM_FP32, false, true);
  tensors[2]->GenerateData(resource.rt(), ZEM_FP32, false, false);
  ZEMConcat layer;
  // Indices into tensors: 2 channels and 1 channel are joined into the third tensor's 3.
  layer.input_blob_idx() = {0, 1};
  layer.output_blob_idx() = {2};
  ASSERT_EQ(ZEM_OK, layer.AdjustTensorMemory(resource.rt(), tensors));
  std::shared_ptr<ZEMBuff> whole;
  std::shared_ptr<ZEMBuff> part;
  tensors[2]->GetDataBuff(ZEM_FP32, whole);
  tensors[1]->GetDataBuff(ZEM_FP32, part);
  EXPECT_TRUE(part->Overlaps(*whole));
  // Resizing takes the memory from the output, and as the inputs now lie in it, all three tensors
  // must report ZEM_NO_DATA, even while whole still refers to the old buffer.
  resource->tensor_mem_cache().Resize(1 << 17);
  for (const auto& tensor : tensors) EXPECT_EQ(ZEM_NO_DATA, tensor->GetDataBuff(ZEM_FP32, part));
}

}  // namespace
}  // namespace zem::test
