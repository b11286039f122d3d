// The software device by itself: formats, views, programs.

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <mutex>
#include <set>

#include "core/data_converters.h"
#include "d3d/texels.h"
#include "d3d/transfers.h"
#include "d3d/uploads.h"
#include "platform/half.h"
#include "platform/wide_string.h"
#include "tests/device_support.h"
#include "tests/test_support.h"

namespace zem::test {
namespace {

using Values = std::vector<float>;

// Copies count floats of row y in slice z, starting at float first, which may lie before or past
// the row. The copy is taken from the pointer that Read returns, which need not be spare. As spare
// starts out as NaN, which equals nothing, a float that Read left unfilled fails the comparisons
// in the tests.
Values RowOf(const DeviceView& view, int y, int z, int count, int first = 0) {
  Values spare(count, NAN);
  const float* row = view.Read(y, z, count, spare.data(), first);
  return {row, row + count};
}

class SoftwareDevice : public testing::Test {
 protected:
  // Here w counts texels of four floats, so a row of a texture 37 wide is read as 4 * 37 floats.
  Ref<ID3D11Texture3D> Texture(uint32_t w, uint32_t h, uint32_t d,
                               ZEMDataType_ type = ZEM_D3D_FP32) {
    Ref<ID3D11Texture3D> texture;
    EXPECT_TRUE(CreateRGBATexture(device_, w, h, d, type, texture));
    return texture;
  }
  // Hands over the bytes of program as if they were compiled shader code, then binds in as t[0]
  // and out as u[0]. The results of the two creating calls aren't looked at, so a test judges by
  // what RunPass returns.
  ZEMErrorCode_ Run(const Program& program, ID3D11ShaderResourceView* in, ID3D11Texture3D* out,
                    Extent3 groups) {
    Ref<ID3D11ComputeShader> shader;
    Ref<ID3D11UnorderedAccessView> write;
    CreateComputeShader(device_, &program, sizeof(program), shader);
    CreateUAV(device_, out, write);
    return RunPass(context_, shader, {in}, {{0, write}}, {}, groups);
  }

  // Must stay declared before device_ and context_, which are initialised from it. Its three
  // threads decide the shares that the dealing test expects.
  const Device host_{3};
  ID3D11Device* const device_ = host_.rt->device();
  ID3D11DeviceContext* const context_ = host_.rt->immediate_context();
};

TEST(Halves, RoundToTheNearestAndCutAsParametersAre) {
  // Ties go to the even half: 65520 lies midway between 65504, the largest finite half, and 65536,
  // so it becomes infinity. 0x1p-25 is half of the smallest subnormal and falls to 0, while
  // 0x3p-25 is one and a half of it and rises to 2. The last case lies just below the smallest
  // normal half and must round up into it, across the subnormal border.
  const std::pair<float, uint16_t> cases[] = {{1, 0x3C00},
                                              {65504, 0x7BFF},
                                              {65519.9f, 0x7BFF},
                                              {65520, 0x7C00},
                                              {0x1p-25f, 0},
                                              {0x1.01p-25f, 1},
                                              {0x3p-25f, 2},
                                              {-0.0f, 0x8000},
                                              {1 + 0x1p-11f, 0x3C00},
                                              {1 + 0x3p-11f, 0x3C02},
                                              {NAN, 0x7E00},
                                              {0x1.ffep-15f, 0x400}};
  for (const auto& [value, half] : cases) EXPECT_EQ(half, zd3d::FloatToHalf(value)) << value;

  Values values;
  // The counter has 64 bits because a 32-bit one would wrap before it reached the limit. The odd
  // step varies the low bits too and gives about 150,000 values of both signs, NaNs included.
  for (uint64_t bits = 0; bits < 1ull << 32; bits += 0x7001) {
    values.push_back(std::bit_cast<float>(static_cast<uint32_t>(bits)));
  }
  std::vector<uint16_t> rounded(values.size()), cut(values.size()), expected(values.size());
  RoundToHalves(values.data(), rounded.data(), values.size());
  FloatToHalfArray(values.data(), expected.data(), static_cast<int>(values.size()));
  Values shortened(values.size());
  // Once a value is cut to half precision, rounding has nothing left to decide, so both steps
  // together must give what FloatToHalfArray gives in one.
  CutToHalfPrecision(values.data(), shortened.data(), values.size());
  RoundToHalves(shortened.data(), cut.data(), values.size());
  for (size_t i = 0; i < values.size(); ++i) {
    ASSERT_EQ(zd3d::FloatToHalf(values[i]), rounded[i]) << values[i];
    // NaNs are exempt here only; the line above wants the same bits from RoundToHalves and
    // FloatToHalf for them as well.
    ASSERT_TRUE(expected[i] == cut[i] || std::isnan(values[i])) << values[i];
  }
}

TEST(WideStrings, TurnBothWays) {
  // One character each of one, two, three and four bytes; the last becomes a surrogate pair in
  // UTF-16.
  const std::string text = "a\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80";
  EXPECT_EQ(u"a\u00E4\u20AC\U0001F600", Utf8ToWideStringD3d(text));
  EXPECT_EQ(text, WideStringToUtf8(u"a\u00E4\u20AC\U0001F600"));
  // In order: a stray continuation byte, a sequence cut short, an overlong form of zero, an
  // encoded surrogate and a code point above U+10FFFF. One bad sequence empties the whole result,
  // even after a good letter.
  for (const char* bad : {"a\x80", "\xC3", "\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80"}) {
    EXPECT_EQ(u"", Utf8ToWideStringD3d(bad));
  }
}

TEST_F(SoftwareDevice, ViewsConvertAndKeepToTheirSides) {
  // What -3, 0.5002 and 70000 become in each format. Halves near 0.5 are about 0.0005 apart, so
  // 0.5002 rounds to 0.5, and 70000 overflows to infinity. Bytes clamp to 0 and 1, and 0.5002 *
  // 255 = 127.55 rounds to 128.
  const struct {
    ZEMDataType_ type;
    Values stored;
  } cases[] = {{ZEM_D3D_FP32, {-3, 0.5002f, 70000}},
               {ZEM_D3D_FP16, {-3, 0.5f, INFINITY}},
               {ZEM_D3D_UINT8, {0, 128 / 255.0f, 1}}};
  for (const auto& [type, v] : cases) {
    const Ref<ID3D11Texture3D> texture = Texture(1, 2, 2, type);
    // With 7 channels, slice 1 holds channels 4 to 6, and its fourth float belongs to none. The
    // infinity stored there must therefore read as 0.
    texture->set_channels(7);
    const DeviceView& view = texture->view();
    const Values wide = {9, 9, 9, 9, -3, 0.5002f, 70000, INFINITY, 9, 9, 9, 9};
    // Starting at -4 drops the first four nines and puts -3 at float 0; the last four nines fall
    // past the one texel. Rows -1 and 2 don't exist, and storing to them must change nothing.
    for (const int y : {-1, 0, 2}) view.Store(y, 1, 12, wide.data(), -4);
    EXPECT_EQ((Values{0, 0, v[0], v[1], v[2], 0, 0}), RowOf(view, 0, 1, 7, -2));
    // The first two rows exist but were never written, the other two lie outside; both kinds read
    // as zeros.
    for (const auto& [y, z] : {std::pair{1, 0}, {1, 1}, {-1, 1}, {0, 2}}) {
      EXPECT_EQ(Values(4), RowOf(view, y, z, 4));
    }
  }
  EXPECT_EQ(Values(5), RowOf(DeviceView(), 0, 0, 5));
}

TEST_F(SoftwareDevice, SamplesBetweenCentresAndRepeatsTheEdge) {
  const uint8_t bytes[] = {0, 255, 255, 255, 51, 0, 102, 0};
  Ref<ID3D11Texture2D> texture;
  ASSERT_EQ(S_OK, device_->CreateTexture2D({2, 2, 1, DXGI_FORMAT_R8G8_UNORM, D3D11_USAGE_IMMUTABLE},
                                           bytes, texture));
  const DeviceView& view = texture->view();
  // The point where the four texels meet, so red is the mean of 0, 1, 0.2 and 0.4.
  EXPECT_FLOAT_EQ(0.4f, view.Sample(0.5f, 0.5f)[0]);
  // Texel centres lie at 0.25 and 0.75, so 0.375 is a quarter of the way from red 0 to red 1. The
  // -7 is held to the top row.
  EXPECT_FLOAT_EQ(0.25f, view.Sample(0.375f, -7)[0]);
  // Held to the lower right texel, 102 / 255 = 0.4. Channels that the format lacks read as 0,
  // alpha too.
  EXPECT_EQ((std::array<float, 4>{0.4f, 0}), view.Sample(9, 1));
}

TEST_F(SoftwareDevice, RefusesWhatItCannotMake) {
  const LogLines log;
  Ref<ID3D11Buffer> buffer;
  Ref<ID3D11ShaderResourceView> view;
  Ref<ID3D11Texture3D> texture;
  Ref<ID3D11ComputeShader> shader;
  EXPECT_FALSE(CreateConstantBuffer(device_, nullptr, 20, buffer));
  EXPECT_TRUE(log.Has("buffer_size.must.align.with.16"));
  EXPECT_FALSE(CreateBufferSRV(device_, nullptr, 16, kInt32Elements, buffer, view));
  EXPECT_FALSE(CreateRGBATexture(device_, 1, 0, 1, ZEM_D3D_FP32, texture));
  EXPECT_FALSE(CreateRGBATexture(device_, 1, 1, 1, ZEM_FP32, texture));
  // The sides multiply to 2^80 texels, which wraps to 0 in 64 bits, so a plain product would look
  // like a tiny texture.
  EXPECT_FALSE(CreateRGBATexture(device_, 1 << 30, 1 << 30, 1 << 20, ZEM_D3D_FP32, texture));
  // As long as a real Program, so the length alone can't give it away.
  const char junk[sizeof(Program)] = "DXBC";
  EXPECT_FALSE(CreateComputeShader(device_, junk, sizeof(junk), shader));
  // Lasts to the end of the test. A view needs its buffer first, so the last check also shows that
  // a failed view leaves no buffer behind in the caller's reference.
  const FailingCall failing("CreateShaderResourceView");
  EXPECT_FALSE(CreateBufferSRV(device_, nullptr, 16, ZEM_D3D_FP32, buffer, view));
  EXPECT_TRUE(log.Has("CreateShaderResourceView.failed:80004005"));
  EXPECT_FALSE(buffer || view || texture || shader);
}

TEST_F(SoftwareDevice, CopiesRowsThroughWiderOnesAndHandsOutZeros) {
  const Values values = Noise(1, 2, 3, 16).values;
  Ref<ID3D11Texture3D> texture;
  Ref<ID3D11ShaderResourceView> view;
  ASSERT_TRUE(
      CreateTexture3DSRV(device_, context_, values.data(), 16, 3, 2, ZEM_D3D_FP32, texture, view));
  Values back(values.size());
  // The type asked for must be the texture's own; a download doesn't convert.
  EXPECT_FALSE(DownloadD3dTexture(device_, context_, texture, back.data(), ZEM_D3D_FP16));
  ASSERT_TRUE(DownloadD3dTexture(device_, context_, texture, back.data(), ZEM_D3D_FP32));
  EXPECT_EQ(values, back);

  const uint8_t* memory = texture->view().data;
  ReleaseD3dTexture(texture);
  EXPECT_EQ(values.back(), RowOf(view->view, 2, 1, 16).back());  // the view holds it
  // Until the view lets go, the memory is in use. Only then can the next texture, also of 4 * 4 *
  // 3 * 2 = 96 floats, get the same address, and it must read as zeros despite the old values.
  view = nullptr;
  texture = Texture(4, 3, 2);
  EXPECT_EQ(memory, texture->view().data);
  EXPECT_EQ(Values(16), RowOf(texture->view(), 2, 1, 16));
  ASSERT_TRUE(
      UpdateD3dRGBATextureWithImageBuff(device_, context_, texture, values.data(), ZEM_D3D_FP32));
  EXPECT_EQ(values.back(), RowOf(texture->view(), 2, 1, 16).back());
}

TEST_F(SoftwareDevice, PacksTheWeightsOfAConvolution) {
  Values weights(2 * 5 * 3 * 3);
  for (size_t i = 0; i < weights.size(); ++i) weights[i] = i;
  for (const ZEMDataType_ type : {ZEM_D3D_FP32, ZEM_D3D_FP16}) {
    const Ref<ID3D11Texture3D> texture = Texture(3, 6, 2, type);
    ASSERT_TRUE(UpdateD3dRGBAConvWeight(device_, context_, texture, weights, type, 5, 3));
    // Weights are laid out as [2][5][3][3]. Slices take the five channels by fours, and rows take
    // the first index times 3 plus the kernel row. Slice 1, row 4, texel 1 is thus weight
    // [1][4][1][1] = 45 + 36 + 3 + 1 = 85, with three empty lanes after it.
    EXPECT_EQ((Values{85, 0, 0, 0}), RowOf(texture->view(), 4, 1, 4, 4));
    EXPECT_EQ((Values{8, 17, 26, 35}), RowOf(texture->view(), 2, 0, 4, 8));
    // One weight short of 90, which must be refused.
    EXPECT_FALSE(UpdateD3dRGBAConvWeight(device_, context_, texture, std::span(weights).first(89),
                                         type, 5, 3));
  }
}

TEST_F(SoftwareDevice, DealsEveryPositionOnceToTheContextsThreads) {
  // Static, so that the lambda can use them without a capture and still become a plain function
  // pointer. The lock is needed because shares run on several threads.
  static std::mutex mutex;
  static std::set<int> shares;
  constexpr Program kAdd = {.run =
                                [](ProgramPass& pass) {
                                  MapTexels(
                                      pass, pass.bound.u[0], [](float a, float b) { return a + b; },
                                      TexelsOf(pass, pass.bound.u[0]),
                                      PerChannel(pass, pass.bound.t[0]));
                                  const std::lock_guard lock(mutex);
                                  shares.insert(pass.y.first);
                                },
                            .frame = {'u', 0}};
  Ref<ID3D11ShaderResourceView> one;
  ASSERT_EQ(Upload::kDone, UploadPerChannel(*host_.rt, Values{1}, ZEM_D3D_FP32, one));
  const Ref<ID3D11Texture3D> texture = Texture(37, 31, 9);
  EXPECT_EQ(ZEM_OK, Run(kAdd, one, texture, {7, 6, 2}));
  // Three threads split 31 rows at 31 * i / 3, rounded down.
  EXPECT_EQ((std::set{0, 10, 20}), shares);
  // This pass succeeds as well, yet the loop below finds 1 everywhere, so the two passes together
  // may add to a texel just once.
  EXPECT_EQ(ZEM_OK, Run(kAdd, one, texture, {7, 6, CalcSliceGroupCountByDepth(0, 8)}));
  EXPECT_EQ(ZEM_FAILED, Run(kAdd, nullptr, texture, {7, 6, 2}));
  for (int row = 0; row < 31 * 9; ++row) {
    ASSERT_EQ(Values(4 * 37, 1), RowOf(texture->view(), row % 31, row / 31, 4 * 37)) << row;
  }
}

TEST_F(SoftwareDevice, HandsPlanesToTheProcessorsLoops) {
  // Both mirror each row and add the channel's number.
  static constexpr auto kMirror = [](const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                                     int first = 0) {
    for (int i = 0; i < out.c * out.h * out.w; ++i) {
      const int ch = i / out.w / out.h, y = i / out.w % out.h, x = i % out.w;
      out.row(0, ch, y)[x] = in.row(0, ch, y)[in.w - 1 - x] + (first + ch);
    }
  };
  const Program programs[] = {
      {.run = [](ProgramPass& p) { MapSlices(p, p.bound.t[0], p.bound.u[0], kMirror); },
       .frame = {'u', 0},
       .deal = Program::kSlices},
      {.run = [](ProgramPass& p) { MapAllPlanes(p, p.bound.t[0], p.bound.u[0], kMirror); },
       .deal = Program::kWhole}};
  const Blob blob = Noise(1, 14, 100, 21);
  Ref<ID3D11ShaderResourceView> in;
  // Fifteen channels need 31,500 values, and the blob has 29,400.
  EXPECT_EQ(Upload::kNotFilled,
            UploadPlanes(*host_.rt, blob.values, {1, 15, 100, 21}, ZEM_D3D_FP32, in));
  ASSERT_EQ(Upload::kDone,
            UploadPlanes(*host_.rt, blob.values, {1, 14, 100, 21}, ZEM_D3D_FP32, in));
  for (const Program& program : programs) {
    const Ref<ID3D11Texture3D> out = Texture(21, 100, 4);
    out->set_channels(14);
    ASSERT_EQ(ZEM_OK, Run(program, in, out, {4, 17, 1}));
    // Runs over 16 channels, not 14, to see that the two spare lanes of the last slice read as 0.
    for (int i = 0; i < 16 * 100 * 21; ++i) {
      const int ch = i / 2100, y = i / 21 % 100, x = i % 21;
      // i - x is the start of the row and 20 - x the mirrored column. Channel 13 is read from
      // slice 3, lane 1. The test of ch also keeps the index inside the blob.
      ASSERT_EQ(ch < 14 ? blob.values[i - x + 20 - x] + ch : 0,
                RowOf(out->view(), y, ch / 4, 1, 4 * x + ch % 4)[0]);
    }
  }
}

}  // namespace
}  // namespace zem::test
