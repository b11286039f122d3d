#include "zem/layers/quant/zemquantize.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "layers/avx/kernels/quantize.h"
#include "layers/quant/code_factor.h"
#include "layers/quant/codes.h"
#include "tests/blob_tensor.h"
#include "tests/test_support.h"
#include "zem/config/instruction_sets.h"
#include "zem/layers/quant/zempadding_int8.h"

namespace zem::test {
namespace {

template <class Buff>
Buff* BuffOf(const Resource& resource, ZEMTensor& tensor, ZEMDataType_ type) {
  std::shared_ptr<ZEMBuff> buff;
  tensor.GenerateData(resource.rt(), type, false, false);
  tensor.GetDataBuff2Write(type, buff);
  return static_cast<Buff*>(buff.get());
}

template <typename Check>
void OnBothRoads(Check check) {
  check();
  SCOPED_TRACE("without AVX2");
  const RuledOut plain({ZEMRUNNINGMODE_AVX});
  check();
}

// Values around the codes' range, with what must saturate all over them.
Blob Wild(int c, int w, float reach) {
  Blob blob = Noise(2, c, 3, w);
  const float odd[] = {1e30f, -1e30f, INFINITY, -INFINITY, NAN};
  for (size_t i = 0; i < blob.values.size(); ++i)
    blob.values[i] = i % 7 ? blob.values[i] * reach : odd[i / 7 % 5];
  return blob;
}

// The code is one of the two nearest, and the nearest unless the value lies at a tie.
void ExpectCode(double exact, int least, int most, int code) {
  EXPECT_NEAR(std::isnan(exact) ? least : std::clamp<double>(exact, least, most), code, 0.5001);
}

TEST(Quantize, RoundsHalvesAwayFromZeroAndSaturates) {
  const struct {
    float x;
    int int8, uint8, int32;
  } cases[] = {{2.5f, 3, 3, 3},
               {-2.5f, -3, 0, -3},
               {0.5f, 1, 1, 1},
               {0.49999997f, 0, 0, 0},
               {-0.6f, -1, 0, -1},
               {126.5f, 127, 127, 127},
               {127.5f, 127, 128, 128},
               {-128.5f, -128, 0, -129},
               {254.5f, 127, 255, 255},
               {8388609, 127, 255, 8388609},
               {0x1p31f, 127, 255, INT32_MAX},
               {-1e30f, -128, 0, INT32_MIN},
               {NAN, -128, 0, INT32_MIN}};
  for (const auto& c : cases) {
    EXPECT_EQ(c.int8, SaturateRoundToInt8(c.x)) << c.x;
    EXPECT_EQ(c.uint8, SaturateRoundToUInt8(c.x)) << c.x;
    EXPECT_EQ(c.int32, SaturateRoundToInt32(c.x)) << c.x;
  }
}

TEST(Quantize, FactorsGiveAllSumsTheCodesOfADivision) {
  constexpr int kLargest = 200'000;
  const Blob noise = Noise(1, 1, 1, 300);
  int found = 0;
  for (int i = 0; i < 300; ++i) {
    // Sums to a code: from one to a thousand, some of them whole, so that there are many halves.
    const float out_scale = i % 3 ? 3.7f + noise.values[i] : 0.5f;
    const float scale = out_scale * std::exp2(i % 11) * (i % 3 ? 1 + noise.values[i] / 3 : 1);
    const float factor = FindCodeFactor(scale, out_scale, kLargest);
    found += factor != 0;
    for (int sum = -kLargest; factor != 0 && sum <= kLargest; ++sum) {
      const double nearest = std::nearbyint(double{factor} * sum);
      ASSERT_EQ(SaturateRoundToInt8(sum * out_scale / scale), std::clamp(nearest, -128.0, 127.0))
          << sum << " x " << out_scale << " / " << scale;
    }
  }
  EXPECT_GT(found, 285);
  for (const float scale : {0.0f, -500.0f, 1e-6f, 1e12f, INFINITY, NAN})
    EXPECT_EQ(0, FindCodeFactor(scale, 1, kLargest)) << scale;
  EXPECT_EQ(0, FindCodeFactor(2, 1, INT32_MAX)) << "products leave the floats that hold halves";
  EXPECT_EQ(0, FindCodeFactor(9e37f, 1.4e33f, kLargest)) << "sum x out_scale becomes infinite";
}

TEST(Quantize, MeasuresRanges) {
  const Resource resource;
  OnBothRoads([&] {
    float scale = 0;
    for (const auto& [value, expected] :
         {std::pair{0.0f, 1.27e6f}, {0.0001f, 1.27e6f}, {-2, 63.5}, {4, 31.75}}) {
      // In every part of the loops; a NaN beside it changes nothing.
      for (const int place : {0, 31, 35, 44, 45 + 20}) {
        Blob blob = {1, 1, 2, 45, std::vector<float>(90, value / 2)};
        blob.values[place] = value;
        blob.values[place + 8] = NAN;
        std::shared_ptr<ZEMTensor> tensor = TensorOf(resource, blob);
        EXPECT_EQ(ZEM_OK, StatisticsRange(tensor, scale));
        EXPECT_EQ(expected, scale);
        StatisticsRange(blob.values.data(), 90, scale);
        EXPECT_EQ(expected, scale);
      }
    }
    StatisticsRange(nullptr, 0, scale);
    EXPECT_EQ(127 / FLT_MAX, scale);
    std::shared_ptr<ZEMTensor> empty = MakeTensor(1, 1, 1, 1);
    EXPECT_EQ(ZEM_NO_DATA, StatisticsRange(empty, scale));
  });
}

TEST(Quantize, MakesInt8CodesAndFloatsOfThem) {
  const Resource resource;
  OnBothRoads([&] {
    for (const int w : {1, 8, 17, 55}) {
      const Blob blob = Wild(2, w, 50);
      const auto floats = TensorOf(resource, blob);
      const auto codes = MakeTensor(2, 2, 3, w);
      auto* float_buff = BuffOf<ZEMBuffFp32>(resource, *floats, ZEM_FP32);
      auto* code_buff = BuffOf<ZEMBuffInt8>(resource, *codes, ZEM_INT8);
      ASSERT_EQ(ZEM_OK, Quantize(float_buff, code_buff, 3));
      ASSERT_EQ(ZEM_OK, Dequantize(code_buff, float_buff, 3));
      const Blob back = BlobOf(resource, *floats);
      for (size_t i = 0; i < blob.values.size(); ++i) {
        const int code = Int8View(*code_buff).data[i / w * ((w + 31) / 32 * 32) + i % w];
        ExpectCode(3.0 * blob.values[i], -128, 127, code);
        EXPECT_FLOAT_EQ(code / 3.0f, back.values[i]);
      }
    }
  });
}

TEST(Quantize, MakesUint8PixelsOfBothLayouts) {
  const Resource resource;
  OnBothRoads([&] {
    for (const auto& [c, w] : {std::pair{1, 7}, {2, 3}, {3, 131}, {4, 3}, {6, 2}, {9, 2}}) {
      Blob blob = Wild(c, w, 2);
      const int pixel = (c + 3) / 4 * 4;
      const auto codes = MakeTensor(2, c, 3, w);
      auto* out = BuffOf<ZEMBuffNhwc4UInt8>(resource, *codes, ZEM_NHWC4_UINT8);
      const auto floats = TensorOf(resource, blob);
      for (const bool planar : {true, false}) {
        std::fill_n(Uint8View(*out).data, 6 * w * pixel, 0xAB);
        if (planar) {
          StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(BuffOf<ZEMBuffFp32>(resource, *floats, ZEM_FP32),
                                                  out, 77, 0.01f);
        } else {
          auto* in = BuffOf<ZEMBuffNhwcFp32>(resource, *floats, ZEM_FP32_NHWC);
          std::ranges::copy(blob.values, NhwcView(*in).data);
          StaticQuantizeToUInt8(in, out, 77, 0.01f);
        }
        for (int i = 0; i < 6 * w * pixel; ++i) {
          const int p = i / pixel;
          const int ch = i % pixel;
          const int place = planar ? (p / (3 * w) * c + ch) * 3 * w + p % (3 * w) : p * c + ch;
          ExpectCode(ch < c ? blob.values[place] / (planar ? 0.01 : 0.01001) + 77 : 0, 0, 255,
                     Uint8View(*out).data[i]);
        }
      }
    }
  });
}

TEST(Quantize, VectorsTakeTiesToTheEvenCode) {
  if (!UseAvx2()) GTEST_SKIP() << "the processor lacks the instructions";
  const std::vector<float> halves(17, 0.5f);
  const std::vector<float> fives(17, 5);
  std::vector<int8_t> expected(16, 2);
  expected.push_back(3);
  std::vector<int8_t> codes(17);
  QuantizeInt8ArrayAVX2(halves.data(), codes.data(), 5, 17);
  EXPECT_EQ(expected, codes);
  codes.assign(17, 0);
  QuantizeInt8PerElementAVX2(halves.data(), codes.data(), fives.data(), 17);
  EXPECT_EQ(expected, codes);
  ZEMBuffInt8Proxy interleaved;
  interleaved.layout_code = 1;
  EXPECT_EQ(ZEM_NOT_SUPPORTED, QuantizeInt8AVX2({}, interleaved, 1));
  EXPECT_EQ(ZEM_NOT_SUPPORTED, DequantizeInt8AVX2(interleaved, {}, 1));
}

TEST(Quantize, AddsAndCutsBordersOfCodes) {
  const Resource resource;
  const auto source = MakeTensor(1, 1, 1, 2);
  std::ranges::copy(std::vector{1, -2},
                    Int8View(*BuffOf<ZEMBuff>(resource, *source, ZEM_INT8)).data);
  const auto codes = [&](ZEMTensor& tensor) {
    const ZEMBuffInt8Proxy view = Int8View(*BuffOf<ZEMBuff>(resource, tensor, ZEM_INT8));
    std::vector<int> all;
    ForEachRowPair(view, view,
                   [&](int8_t* row, int8_t*) { all.insert(all.end(), row, row + view.w); });
    return all;
  };
  const auto grown = std::make_shared<ZEMTensor>();
  ASSERT_EQ(ZEM_OK, CreateTensorWithConstValueBorderINT8(resource.rt(), false, source, grown, 1, 0,
                                                         0, 1, -5, 1));
  EXPECT_EQ((std::vector{-5, -5, -5, 1, -2, -5}), codes(*grown));
  ASSERT_EQ(ZEM_OK,
            CreateTensorWithReplicateBorderINT8(resource.rt(), false, source, grown, 0, 1, 1, 0));
  EXPECT_EQ((std::vector{1, 1, -2, 1, 1, -2}), codes(*grown));
  ASSERT_EQ(ZEM_OK, CreateTensorByCuttingBorderINT8(resource.rt(), grown, source, 1, 0, 0, 2));
  EXPECT_EQ(std::vector{1}, codes(*source));
}

}  // namespace
}  // namespace zem::test
