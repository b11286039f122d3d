// Direct3D contexts, their buffers and their time stamps.

#include <gtest/gtest.h>

#include "core/data_converters.h"
#include "d3d/zembuff_d3d.h"
#include "d3d/zemperfcounter_d3d.h"
#include "tests/device_support.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/core/zemperfdump.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem::test {
namespace {

using platform::Adapter;
using Image = std::vector<uint8_t>;

TEST(DeviceSwitch, BringsOneAdapterAndNoDecoder) {
  // Asks afresh each time. The -1 would show if the call left the answer alone.
  const auto supported = [] {
    int answer = -1;
    ZEMIsSupportModelRunningMode(ZEMRUNNINGMODE_D3D_FP16, &answer);
    return answer;
  };
  EXPECT_EQ(0, supported());
  {
    // The software device is there as long as this object, so the mode is supported inside the
    // block and not before or after it.
    const Device device;
    EXPECT_EQ(1, supported());
    int count = 0;
    EXPECT_EQ(ZEM_OK, ZEMGetGPUCount(&count));
    EXPECT_EQ(1, count);
    EXPECT_STREQ("0\nZEM software device\n0\n0\n0\n0\n", ZEMGetGpuInfoString());
    EXPECT_EQ("name:ZEM software device,vendor:0,version:0.0.0.0", device.rt->GetDeviceDesc());
    EXPECT_FALSE(ZEMIsSupportDecoderHwaccels());
    ZEMUnsupportedCode_ code = ZEM_UNSUPPORTED_UNDECIDED;
    EXPECT_EQ(ZEM_OK, ZEMRunningModeRemoteCheck::Check(ZEMRUNNINGMODE_D3D_FP32, 20000, &code));
    EXPECT_EQ(ZEM_SUPPORTED, code);
  }
  EXPECT_EQ(0, supported());
}

TEST(DeviceAdapters, AreChosenByIndexCheckAndBlockList) {
  // One adapter for each reason to be passed over: no device at all, a feature level too low
  // (0xA100 is the 41216 of the log line), no compute shaders, no answer.
  const Adapter good{}, none{.feature_level = 0}, old{.feature_level = 0xA100},
      no_compute{.compute_shaders = false}, silent{.answers = false};
  const struct {
    std::vector<Adapter> adapters;
    // A wanted -1 takes the first usable adapter. Any other number means that adapter or none:
    // with 1 blocked, adapter 0 does not step in. A chosen -1 means that the initialization fails.
    int wanted, chosen;
    const char* line;
    std::vector<std::string> blocked = {};
    const char* failing = nullptr;
  } cases[] = {
      {{none, good, good}, -1, 1, "D3D11CreateDevice failed"},
      {{old, good}, -1, 1, "feature_level is too lower:41216"},
      {{no_compute, good}, -1, 1, "DirectCompute is not supported"},
      {{silent, good}, -1, 1, "the adapter idx:0 is nullptr"},
      {{none, good, good}, -1, 2, "the adapter idx:1 does not support shader", {"1"}},
      {{good, good}, 1, 1, "not use device name:,deviceid:0,v_mem:0,luid:0_1"},
      {{good, good}, 1, -1, "no adapters is available", {"1"}},
      {{good, good}, 5, -1, "no adapters is available"},
      {{good}, -2, -1, "no adapters is available"},
      {{good}, 0, -1, "isKernelBinaryLoadSuccess fail.", {}, "CreateComputeShader"},
      {{good}, 0, -1, "create factory failed", {}, "CreateDXGIFactory1"},
  };
  // A copy, because the rows are const and the next line but one writes into the adapters.
  for (auto row : cases) {
    SCOPED_TRACE(row.line);
    // Gives each adapter a key of its own that also fills the upper half, so a key cut to 32 bits
    // would not match below. The log prints the lower half first, hence 0_1 for adapter 0.
    for (size_t i = 0; i < row.adapters.size(); ++i) row.adapters[i].luid = (1ull << 32) + i;
    const Adapters adapters(row.adapters);
    const RuledOut emptied_afterwards({});
    if (!row.blocked.empty()) SetGpuBlockList(row.blocked);
    const FailingCall failing(row.failing);
    const LogLines log;
    ZEMInitParam_* param = nullptr;
    ZEMGetInitParam4D3D(1, row.wanted, &param);
    void* handle = nullptr;
    ASSERT_EQ(row.chosen < 0 ? ZEM_FAILED : ZEM_OK, ZEMInitialize(param, &handle));
    EXPECT_TRUE(log.Has(row.line));
    // After a failure the parameters still belong to the caller and are freed here. After a
    // success only the handle is left to look after.
    if (row.chosen < 0) {
      FreeInitParam(param);
      continue;
    }
    const Context ctx(handle);
    const auto manager = static_cast<ZEMContextInterface*>(handle)->rt_resource_mgr();
    EXPECT_EQ((1ull << 32) + row.chosen, WithDevice(manager->rtresource())->device_key());
  }
}

class DeviceBuffers : public testing::Test {
 protected:
  // The tensor is gone on return. The shared pointer keeps the buffer alive beyond it.
  std::shared_ptr<ZEMBuff> Make(ZEMDataType_ type, int c, int h, int w) {
    const auto tensor = MakeTensor(1, c, h, w);
    std::shared_ptr<ZEMBuff> buff;
    EXPECT_EQ(ZEM_OK, tensor->GenerateData(device_.rt, type, false, false));
    tensor->GetDataBuff(type, buff);
    return buff;
  }
  static std::vector<float> Planes(ZEMBuff& buff) {
    // Starts at -1, so that values a download leaves out are noticed. The order is plane after
    // plane, each row by row.
    std::vector<float> values(buff.c() * buff.h() * buff.w(), -1);
    EXPECT_EQ(ZEM_OK, buff.SyncToCustomBuff(ZEM_FP32, values.data()));
    return values;
  }

  const Device device_{2};
};

TEST_F(DeviceBuffers, RefuseWhatNoTextureHolds) {
  // A 3D texture of Direct3D 11 has at most 2048 texels a side. With four channels to a texel,
  // 8192 channels just fit, and 8193 would need 2049. An empty side gives ZEM_FAILED, not
  // ZEM_NOT_SUPPORTED.
  const std::pair<ZEMBlobDimension_, ZEMErrorCode_> cases[] = {{{1, 1, 1, 2048}, ZEM_OK},
                                                               {{1, 8192, 1, 1}, ZEM_OK},
                                                               {{1, 1, 1, 2049}, ZEM_NOT_SUPPORTED},
                                                               {{1, 1, 2049, 1}, ZEM_NOT_SUPPORTED},
                                                               {{1, 8193, 1, 1}, ZEM_NOT_SUPPORTED},
                                                               {{2, 1, 1, 1}, ZEM_NOT_SUPPORTED},
                                                               {{1, 1, 0, 1}, ZEM_FAILED}};
  for (const auto& [d, code] : cases) {
    EXPECT_EQ(code,
              MakeTensor(d.n, d.c, d.h, d.w)->GenerateData(device_.rt, ZEM_D3D_FP16, true, true));
  }
}

TEST_F(DeviceBuffers, KeepPlanesOnEveryWay) {
  for (const int c : {1, 2, 3, 5}) {
    Blob blob = Noise(1, c, 131, 73);
    const int count = static_cast<int>(blob.values.size());
    std::vector<uint16_t> halves(count), halves_back(count);
    std::vector<float> cut(count);
    // Takes the values to halves and back, which is what a half texture can be expected to return.
    FloatToHalfArray(blob.values.data(), halves.data(), count);
    HalfToFloatArray(halves.data(), cut.data(), count);
    for (const ZEMDataType_ type : {ZEM_D3D_FP32, ZEM_D3D_FP16}) {
      const std::vector<float>& expected = type == ZEM_D3D_FP32 ? blob.values : cut;
      std::shared_ptr<ZEMBuff> buff = Make(type, c, 131, 73);
      // A new buffer reads as zeros before anything is written to it.
      EXPECT_EQ(std::vector<float>(count), Planes(*buff));
      ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_FP32, blob.values.data()));
      EXPECT_EQ(expected, Planes(*buff));

      const std::shared_ptr<ZEMBuff> padded = Make(ZEM_FP32, c, 131, 73);
      ASSERT_EQ(ZEM_OK, ConvertBuff(*buff, *padded));
      EXPECT_EQ(expected, Planes(*padded));
      // Puts the full floats back, as the buffer now holds what came out of the texture. For
      // halves the conversion below has to do the cutting itself.
      padded->SyncFromCustomBuff(ZEM_FP32, blob.values.data());
      // A fresh target, so that the planes left from the first upload can't pass for converted
      // ones.
      buff = Make(type, c, 131, 73);
      ASSERT_EQ(ZEM_OK, ConvertBuff(*padded, *buff));
      EXPECT_EQ(expected, Planes(*buff));
    }
    const std::shared_ptr<ZEMBuff> buff = Make(ZEM_D3D_FP16, c, 131, 73);
    ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(kHostFp16, halves.data()));
    EXPECT_EQ(cut, Planes(*buff));
    ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(kHostFp16, halves_back.data()));
    // Compares the bits of the halves. No value may change on the way in and out.
    EXPECT_EQ(halves, halves_back);
  }
}

TEST_F(DeviceBuffers, TakeAndGiveFrames) {
  for (const ZEMDataType_ type : {ZEM_D3D_FP32, ZEM_D3D_UINT8}) {
    const auto white = Make(type, 4, 2, 2);
    ASSERT_EQ(ZEM_OK, white->SyncFromCustomBuff(ZEM_UINT8_NV12,
                                                Image{255, 255, 255, 255, 128, 128}.data()));
    // Frames become colours from 0 to 1, and the fourth channel, which NV12 doesn't have, is
    // filled with 1.
    EXPECT_EQ(std::vector<float>(16, 1), Planes(*white));

    const auto buff = Make(type, 3, 8, 34);
    Image grey(8 * 34 * 3 / 2, 128), back(grey.size());
    // The 272 pixels run through each byte value at least once, wrapping after 255. The chroma
    // stays at 128.
    for (int i = 0; i < 8 * 34; ++i) grey[i] = i;
    ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_UINT8_NV12, grey.data()));
    ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_UINT8_NV12, back.data()));
    for (size_t i = 0; i < grey.size(); ++i) {
      // Luma must come back exactly. Chroma may lose one, since 128 can land just below itself and
      // be cut to 127.
      ASSERT_TRUE(back[i] == grey[i] || (i >= 8 * 34 && back[i] == 127)) << i << " " << +back[i];
    }
  }
  // A red block and a blue one; only a block's top left pixel gives it its colour.
  const auto buff = Make(ZEM_D3D_FP32, 3, 2, 4);
  std::vector<float> planes(24);
  // Planes have 8 values. Red is set at pixel 0, blue at pixel 2 and green at pixel 7, the bottom
  // right of the second block. The green one gets its luma of 149 but leaves that block's chroma,
  // 255 and 107, purely blue.
  planes[0] = planes[16 + 2] = planes[8 + 7] = 1;
  buff->SyncFromCustomBuff(ZEM_FP32, planes.data());
  Image frame(12);
  ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_UINT8_NV12, frame.data()));
  EXPECT_EQ((Image{76, 0, 29, 0, 0, 0, 0, 149, 84, 255, 255, 107}), frame);
  ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_UINT8_NV12, frame.data()));
  const std::vector<float> colours = Planes(*buff);
  // Compares the top left pixel of each block, the one whose colour the chroma carries.
  ExpectBlob(
      {1, 1, 1, 6, {1, 0, 0, 0, 0, 1}},
      {1, 1, 1, 6, {colours[0], colours[8], colours[16], colours[2], colours[10], colours[18]}},
      0.005);

  // Refused are an odd width, a texture of halves for frames, and pixels from a texture of bytes.
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            Make(ZEM_D3D_FP32, 3, 2, 3)->SyncFromCustomBuff(ZEM_UINT8_NV12, frame.data()));
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            Make(ZEM_D3D_FP16, 3, 2, 2)->SyncToCustomBuff(ZEM_UINT8_NV12, frame.data()));
  EXPECT_EQ(ZEM_NOT_SUPPORTED,
            Make(ZEM_D3D_UINT8, 3, 2, 2)->SyncToCustomBuff(ZEM_UINT8_IMAGE, frame.data()));
}

TEST_F(DeviceBuffers, TakeAndGivePixelsOfUpToThreeBytes) {
  // Two pixels, plane after plane. Pixels come out interleaved, with fractions cut off and values
  // held within 0 to 255: 10.7 gives 10, 300 gives 255 and -3 gives 0.
  const float planes[] = {10.7f, 300, 20.2f, 1, -3, 2, 9, 9};
  const std::pair<int, Image> cases[] = {
      {1, {10, 255}}, {2, {10, 20, 255, 1}}, {4, {10, 20, 0, 255, 1, 2}}};
  for (const auto& [c, expected] : cases) {
    const auto buff = Make(ZEM_D3D_FP32, c, 2, 1);
    buff->SyncFromCustomBuff(ZEM_FP32, planes);
    Image image(expected.size());
    ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_UINT8_IMAGE, image.data()));
    EXPECT_EQ(expected, image);
    ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_UINT8_IMAGE, image.data()));
    // The way back doesn't scale to 0 to 1 as frames do. The fourth channel had no byte in the
    // image, so it returns as 0 and not as 9.
    std::vector<float> whole = {10, 255, 20, 1, 0, 2, 0, 0};
    whole.resize(2 * c);
    EXPECT_EQ(whole, Planes(*buff));
  }
}

// Of more than one group across and down, and no two pixels alike.
TEST_F(DeviceBuffers, ConvertWholePictures) {
  constexpr int kH = 70, kW = 118, kPixels = kH * kW;
  Image bytes(3 * kPixels), back(bytes.size());
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i * i / 7;
  const auto buff = Make(ZEM_D3D_FP32, 3, kH, kW);

  ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_UINT8_IMAGE, bytes.data()));
  std::vector<float> planes = Planes(*buff);
  // Byte i belongs to pixel i / 3 and plane i % 3. Byte 4 is the second pixel's value in the
  // second plane, at kPixels + 1.
  for (int i = 0; i < 3 * kPixels; ++i) ASSERT_EQ(bytes[i], planes[i % 3 * kPixels + i / 3]) << i;
  ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_UINT8_IMAGE, back.data()));
  EXPECT_EQ(bytes, back);

  // The same bytes now serve as a frame, which takes up the first half of them.
  ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(ZEM_UINT8_NV12, bytes.data()));
  planes = Planes(*buff);
  ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(ZEM_UINT8_NV12, back.data()));
  // True if got is the clamped exact value with its fraction cut off, with 0.01 to spare: 76.2 and
  // 76 differ by 0.3 after the shift of 0.5, whereas 77 is 1.3 away.
  const auto cut = [](double exact, double got) {
    return std::abs(std::clamp(exact, 0.0, 255.0) - 0.5 - got) < 0.51;
  };
  for (int i = 0; i < kPixels; ++i) {
    // Finds the chroma pair of the pixel's 2 x 2 block. Pixel 359 is row 3, column 5, so its pair
    // begins at 8260 + 118 + 4 = 8382.
    const int pair = kPixels + i / kW / 2 * kW + i % kW / 2 * 2;
    const double y = bytes[i], u = bytes[pair] - 128, v = bytes[pair + 1] - 128;
    const double r = 255 * planes[i], g = 255 * planes[kPixels + i];
    const double b = 255 * planes[2 * kPixels + i];
    ASSERT_TRUE(cut(y + 1.402 * v, r) && cut(y - 0.34413 * u - 0.71414 * v, g) &&
                cut(y + 1.772 * u, b) && cut(0.299 * r + 0.587 * g + 0.114 * b, back[i]))
        << i;
    // Only the top left pixel of a block is compared with the chroma written back.
    if (i % 2 != 0 || i / kW % 2 != 0) continue;
    ASSERT_TRUE(cut(128 - 0.1687 * r - 0.3313 * g + 0.5 * b, back[pair]) &&
                cut(128 + 0.5 * r - 0.4187 * g - 0.0813 * b, back[pair + 1]))
        << i;
  }
}

TEST_F(DeviceBuffers, SayWhenATransferFails) {
  float value = 1;
  for (const char* call : {"CreateComputeShader", "CreateBuffer", "CreateUnorderedAccessView",
                           "CreateShaderResourceView", "Map"}) {
    SCOPED_TRACE(call);
    const auto buff = Make(ZEM_D3D_FP32, 1, 1, 1);
    const FailingCall failing(call);
    const LogLines log;
    // An upload gets by without Map, so with that call failing it still succeeds and only the
    // download reports 21. The other calls stop both directions.
    const bool uploads = call == std::string("Map");
    EXPECT_EQ(uploads ? 0 : 21, buff->SyncFromCustomBuff(ZEM_FP32, &value));
    EXPECT_EQ(!uploads, log.Has("update d3d rgba texture failed."));
    EXPECT_EQ(21, buff->SyncToCustomBuff(ZEM_FP32, &value));
    EXPECT_TRUE(log.Has("download d3d rgba texture failed."));
  }
}

TEST(DeviceStamps, AreTakenWhereTheClockAllows) {
  // At 999'999 ticks a second the clock is just short of one tick a microsecond, and no device
  // stamps are kept. Failing queries cost the device stamps too, but the recording calls still
  // answer ZEM_OK.
  const struct {
    uint64_t frequency;
    const char* failing;
    size_t stamps;
  } cases[] = {{10'000'000, nullptr, 2},
               {999'999, nullptr, 0},
               {10'000'000, "GetData", 0},
               {10'000'000, "CreateQuery", 0}};
  for (const auto& row : cases) {
    const Adapters adapters({Adapter{.timestamp_frequency = row.frequency}});
    const Device device;
    EnablePerfDump(2);
    const auto counter = device.rt->CreateZEMPerfCounter(2, device.rt);
    EnablePerfDump(3);
    EXPECT_TRUE(device.rt->CreateZEMPerfCounter(2, device.rt));
    // The counter made under level 2 goes on recording after the dump is switched off, so the
    // level matters when a counter is created.
    EnablePerfDump(0);
    const FailingCall failing(row.failing);
    // The counter was made for 2, so -1 and 2 are just outside its range of 0 and 1.
    EXPECT_EQ(ZEM_FAILED, counter->RecordLayerStart("a", -1));
    EXPECT_EQ(ZEM_FAILED, counter->RecordLayerEnd("a", 2));
    // An end without a start is no error, but it must leave no device stamp, as checked below for
    // index 0.
    EXPECT_EQ(ZEM_OK, counter->RecordLayerEnd("never begun", 0));
    const uint64_t before = GetTickCountUS();
    EXPECT_EQ(ZEM_OK, counter->RecordLayerStart("a", 1));
    // Spins for 200 microseconds to give the layer a length that can be checked.
    for (const uint64_t start = GetTickCountUS(); GetTickCountUS() < start + 200;) continue;
    EXPECT_EQ(ZEM_OK, counter->RecordLayerEnd("a", 1));
    const uint64_t spent = GetTickCountUS() - before;
    PerfRecord record = TakePerfRecord(*counter);
    // The host's two stamps are there in each row, whether or not the device gave any.
    EXPECT_EQ(2u, record.host_stamps[1].size());
    EXPECT_TRUE(record.device_stamps[0].empty());
    ASSERT_EQ(row.stamps, record.device_stamps[1].size());
    if (row.stamps == 0) continue;
    const uint64_t cost = record.device_stamps[1]["a@@end"] - record.device_stamps[1]["a@@start"];
    // The device's time must cover the wait and fit within the host's time around it, with 2
    // microseconds of leeway for the rounding of the two clocks.
    EXPECT_TRUE(cost >= 198 && cost <= spent + 2) << cost;
  }
}

}  // namespace
}  // namespace zem::test
