#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <vector>

#include "core/channel_copy.h"
#include "tests/resource_support.h"
#include "tests/test_support.h"
#include "zem/core/zembuff_cpu.h"
#include "zem/core/zembuff_fp32.h"
#include "zem/core/zembuff_int8.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {
namespace {

using test::MakeTensor;

// Where element (b, ch, y, x) of n images of c x h x w lies, in a packed array or in a buffer. A
// buffer's planes have padded rows.
int64_t Index(ZEMDataType_ type, bool buffer, int c, int h, int w, int b, int ch, int y, int x) {
  switch (type) {
    case ZEM_FP32:
    case ZEM_FP32_X16: {
      const int row = buffer ? (w + 7) / 8 * 8 : w;
      return ((b * c + ch) * h + y) * row + x;
    }
    case ZEM_FP32_NC4HW4:
      return (b * ((c + 3) / 4) + ch / 4) * h * w * 4 + (y * w + x) * 4 + ch % 4;
    case ZEM_FP32_NC8X:
      return (b * ((c + 7) / 8) + ch / 8) * h * w * 8 + (y * w + x) * 8 + ch % 8;
    case ZEM_FP32_NC16X:
      return (b * ((c + 15) / 16) + ch / 16) * h * w * 16 + (y * w + x) * 16 + ch % 16;
    case ZEM_NHWC4_UINT8:
      return ((b * h + y) * w + x) * ((c + 3) / 4 * 4) + ch;
    default:
      return ((b * h + y) * w + x) * c + ch;
  }
}

int Lanes(ZEMDataType_ type) {
  return type == ZEM_FP32_NC4HW4 ? 4 : type == ZEM_FP32_NC8X ? 8 : type == ZEM_FP32_NC16X ? 16 : 1;
}

// Moves images through a buffer and compares each element with the formula above. Whatever isn't
// an element holds `junk` before each step, since planned memory isn't cleared.
template <typename HostElement, typename Element>
void CheckExchange(ZEMDataType_ type, ZEMDataType_ host_type, bool in, bool out) {
  const test::Resource resource;
  constexpr int n = 2;
  constexpr int h = 3;
  constexpr int kGuard = 16;
  const HostElement junk = 77;
  for (int c : {1, 2, 3, 4, 5, 17}) {
    for (int w : {1, 5, 8, 11}) {
      SCOPED_TRACE(testing::Message()
                   << "type " << type << " host type " << host_type << " c " << c << " w " << w);
      const bool colours_only = type == ZEM_FP32_NC4HW4 && host_type == ZEM_UINT8_IMAGE;
      const int host_c = colours_only ? std::min(c, 3) : c;
      const int host_lanes = host_type == ZEM_NHWC4_UINT8 ? 4 : Lanes(host_type);
      const int host_size = n * h * w * ((host_c + host_lanes - 1) / host_lanes * host_lanes);

      const auto tensor = MakeTensor(n, c, h, w);
      ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), type, false, false));
      std::shared_ptr<ZEMBuff> buff;
      ASSERT_EQ(ZEM_OK, tensor->GetDataBuff(type, buff));
      Element* data = static_cast<Element*>(buff->data());
      std::fill_n(data, n * static_cast<ZEMBuffCpu&>(*buff).batch_stride(), Element(99));

      const auto for_each = [&](auto check) {
        for (int b = 0; b < n; ++b) {
          for (int ch = 0; ch < host_c; ++ch) {
            for (int y = 0; y < h; ++y) {
              for (int x = 0; x < w; ++x) {
                check(Index(host_type, false, host_c, h, w, b, ch, y, x),
                      Index(type, true, c, h, w, b, ch, y, x),
                      static_cast<HostElement>(1 + b * 113 + ch * 41 + y * 11 + x));
              }
            }
          }
        }
      };

      if (in) {
        std::vector<HostElement> host(host_size, junk);
        for_each([&](int64_t i, int64_t, HostElement value) { host[i] = value; });
        ASSERT_EQ(ZEM_OK, buff->SyncFromCustomBuff(host_type, host.data()));
        for_each(
            [&](int64_t, int64_t i, HostElement value) { ASSERT_EQ(Element(value), data[i]); });
        const int lanes = type == ZEM_NHWC4_UINT8 ? 4 : Lanes(type);
        for (int b = 0; b < n; ++b) {
          for (int ch = host_c; ch < (c + lanes - 1) / lanes * lanes; ++ch) {
            for (int i = 0; i < h * w; ++i) {
              ASSERT_EQ(Element(0), data[Index(type, true, c, h, w, b, ch, i / w, i % w)])
                  << "spare channel " << ch;
            }
          }
        }
      }
      if (out) {
        for_each([&](int64_t, int64_t i, HostElement value) { data[i] = value; });
        std::vector<HostElement> host(host_size + kGuard, junk);
        ASSERT_EQ(ZEM_OK, buff->SyncToCustomBuff(host_type, host.data()));
        for_each([&](int64_t i, int64_t, HostElement value) { ASSERT_EQ(value, host[i]); });
        for (int i = 0; i < kGuard; ++i) ASSERT_EQ(junk, host[host_size + i]) << "overrun";
      }
    }
  }
}

TEST(Buffers, ExchangeEveryHostLayoutThatTheyKnow) {
  const std::pair<ZEMDataType_, std::vector<ZEMDataType_>> floats[] = {
      {ZEM_FP32, {ZEM_FP32, ZEM_FP32_X16, ZEM_FP32_NC4HW4, ZEM_FP32_NC8X}},
      {ZEM_FP32_X16, {ZEM_FP32}},
      {ZEM_FP32_NC4HW4, {ZEM_FP32, ZEM_FP32_NC4HW4}},
      {ZEM_FP32_NC8X, {ZEM_FP32, ZEM_FP32_NC8X}},
      {ZEM_FP32_NC16X, {ZEM_FP32, ZEM_FP32_NC16X}},
      {ZEM_FP32_NHWC, {ZEM_FP32_NHWC}},
  };
  for (const auto& [type, host_types] : floats) {
    for (ZEMDataType_ host_type : host_types)
      CheckExchange<float, float>(type, host_type, true, true);
  }
  CheckExchange<uint8_t, float>(ZEM_FP32, ZEM_UINT8_IMAGE, true, true);
  CheckExchange<uint8_t, float>(ZEM_FP32_NC4HW4, ZEM_UINT8_IMAGE, true, true);
  CheckExchange<uint8_t, uint8_t>(ZEM_NHWC4_UINT8, ZEM_NHWC_UINT8, true, false);
  CheckExchange<uint8_t, uint8_t>(ZEM_NHWC4_UINT8, ZEM_NHWC4_UINT8, false, true);
  CheckExchange<int8_t, int8_t>(ZEM_NHWC_INT8, ZEM_NHWC_INT8, true, true);
}

TEST(Buffers, RefuseOtherHostLayouts) {
  const test::Resource resource;
  const test::LogLines log;
  struct Case {
    ZEMDataType_ type;
    ZEMDataType_ host_type;
    ZEMErrorCode_ in;
    ZEMErrorCode_ out;
  };
  const Case cases[] = {
      {ZEM_FP32, ZEM_FP32_NC16X, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_FP32_NC8X, ZEM_UINT8_IMAGE, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_FP32_NHWC, ZEM_FP32, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_INT8, ZEM_FP32, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_INT8, ZEM_INT8, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_NHWC4_UINT8, ZEM_NHWC_UINT8, ZEM_OK, ZEM_NOT_SUPPORTED},
      {ZEM_NHWC4_UINT8, ZEM_NHWC4_UINT8, ZEM_NOT_SUPPORTED, ZEM_OK},
      {ZEM_NHWC_INT8, ZEM_NHWC_UINT8, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
      {ZEM_UINT8_RAW, ZEM_UINT8_RAW, ZEM_OK, ZEM_OK},
      {ZEM_UINT8_RAW, ZEM_FP32, ZEM_NOT_SUPPORTED, ZEM_NOT_SUPPORTED},
  };
  float host[16] = {};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "type " << c.type << " host type " << c.host_type);
    const auto tensor = MakeTensor(1, 1, 1, 1);
    ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), c.type, false, false));
    std::shared_ptr<ZEMBuff> buff;
    tensor->GetDataBuff(c.type, buff);
    EXPECT_EQ(c.in, buff->SyncFromCustomBuff(c.host_type, host));
    EXPECT_EQ(c.out, buff->SyncToCustomBuff(c.host_type, host));
    if (c.in == ZEM_OK) {
      EXPECT_EQ(ZEM_NO_DATA, buff->SyncFromCustomBuff(c.host_type, nullptr));
    }
  }
  EXPECT_TRUE(log.Has("support sync to buffer with ZEM_NHWC4_UINT8 current"));
  EXPECT_TRUE(log.Has("support sync from buffer with ZEM_NHWC_INT8 current"));
}

TEST(Buffers, FloatsBecomeBytesWithoutClamping) {
  const test::Resource resource;
  std::vector<float> values = {255.9f, -1.0f, 256.0f, 0.99f, 300.0f, 3e9f, -3e9f, NAN, INFINITY};
  std::vector<uint8_t> bytes = {255, 255, 0, 0, 44, 0, 0, 0, 0};
  for (int i = 0; i < 9; ++i) {  // once more, since the last ones are turned singly
    values.push_back(values[i]);
    bytes.push_back(bytes[i]);
  }
  const auto tensor = MakeTensor(1, 1, 1, static_cast<int>(values.size()));
  ASSERT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(resource.rt(), ZEM_FP32, ZEM_FP32,
                                               const_cast<float*>(values.data())));
  std::vector<uint8_t> image(values.size());
  ASSERT_EQ(ZEM_OK, tensor->SyncToCustomBuff(resource.rt(), ZEM_UINT8_IMAGE, image.data()));
  EXPECT_EQ(bytes, image);
}

// Threads share the rows of a picture.
TEST(Buffers, CopiedRowsLeaveTheOthersAlone) {
  const ZEMBuffLayout pixels = {.batch = 18, .group = 18, .row = 6, .pixel = 3, .lanes = 3};
  const ZEMBuffLayout blocks = {.batch = 48, .group = 24, .row = 8, .pixel = 4, .lanes = 4};
  std::vector<uint8_t> from(18);
  std::iota(from.begin(), from.end(), 1);
  std::vector<float> to(48, 99);
  CopyChannels({1, 3, 1, 2}, &to[8], blocks, &from[6], pixels);
  std::vector<float> expected(48, 99);
  const float copied[] = {7, 8, 9, 0, 10, 11, 12, 0};
  std::ranges::copy(copied, &expected[8]);
  std::fill_n(&expected[24 + 8], 8, 0.0f);
  EXPECT_EQ(expected, to);
}

TEST(Buffers, SizesAndStrides) {
  const test::Resource resource;
  struct Case {
    ZEMDataType_ type;
    int n;
    int64_t row, channel, batch;
    uint64_t bytes;
    uint64_t required;
  };
  const Case cases[] = {
      {ZEM_FP32, 1, 8, 16, 48, 340, 340},         {ZEM_FP32_NC4HW4, 1, 20, 40, 40, 308, 308},
      {ZEM_FP32_NC8X, 1, 40, 80, 80, 468, 468},   {ZEM_FP32_NC16X, 1, 80, 160, 160, 768, 768},
      {ZEM_FP32_X16, 1, 8, 16, 48, 340, 660},     {ZEM_FP32_NHWC, 2, 15, 30, 30, 752, 752},
      {ZEM_INT8, 1, 32, 64, 192, 224, 224},       {ZEM_NHWC4_UINT8, 1, 20, 40, 40, 72, 72},
      {ZEM_NHWC4_UINT8, 2, 20, 40, 40, 112, 112}, {ZEM_NHWC_INT8, 2, 15, 30, 30, 124, 124},
      {ZEM_UINT8_RAW, 2, 5, 10, 30, 60, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "type " << c.type << " n " << c.n);
    const auto tensor = MakeTensor(c.n, 3, 2, 5);
    ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), c.type, false, false));
    std::shared_ptr<ZEMBuff> buff;
    tensor->GetDataBuff(c.type, buff);
    const auto& cpu = static_cast<const ZEMBuffCpu&>(*buff);
    EXPECT_EQ(c.row, cpu.row_stride());
    EXPECT_EQ(c.channel, cpu.channel_stride());
    EXPECT_EQ(c.batch, cpu.batch_stride());
    EXPECT_EQ(c.bytes, cpu.byte_size());
    ZEMCalcResourceRequirement requirement;
    EXPECT_EQ(ZEM_OK, tensor->CalcRequirement(c.type, requirement));
    EXPECT_TRUE(requirement.calculated);
    EXPECT_EQ(c.required, requirement.cpu_mem_size);
  }
}

TEST(Buffers, TellTheirSizeBeforehand) {
  using Info = ZEMBuff::MemRequirementInfo;
  struct Case {
    ZEMErrorCode_ (*rule)(int n, int c, int h, int w, Info& info);
    Info expected;
  };
  const Case cases[] = {
      {ZEMBuffFp32::CalcRequirement, {48, 16, 8, 532}},
      {ZEMBuffFp32x16::CalcRequirement, {96, 32, 16, 1044}},
      {ZEMBuffFp32Nc4hw4::CalcRequirement, {40, 40, 20, 468}},
      {ZEMBuffFp32NC8x::CalcRequirement, {80, 80, 40, 788}},
      {ZEMBuffFp32NC16x::CalcRequirement, {160, 160, 80, 1408}},
      {ZEMBuffNhwcFp32::CalcRequirement, {30, 3, 0, 752}},
      {ZEMBuffInt8::CalcRequirement, {192, 64, 32, 416}},
      {ZEMBuffNhwc4UInt8::CalcRequirement, {40, 4, 20, 112}},
      {ZEMBuffNhwcInt8::CalcRequirement, {30, 3, 15, 124}},
      {ZEMBuffUin8Raw::CalcRequirement, {7, 7, 7, 7}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.expected.total_bytes);
    Info info{7, 7, 7, 7};
    EXPECT_EQ(ZEM_OK, c.rule(2, 3, 2, 5, info));
    EXPECT_EQ(c.expected.batch_elements, info.batch_elements);
    EXPECT_EQ(c.expected.first_stride, info.first_stride);
    EXPECT_EQ(c.expected.second_stride, info.second_stride);
    EXPECT_EQ(c.expected.total_bytes, info.total_bytes);
  }
  Info info;
  EXPECT_EQ(ZEM_FAILED, ZEMBuffFp32::CalcRequirement(-1, 3, 2, 5, info));
}

// Every buffer that a requirement counts fits into it wherever its place begins.
TEST(Buffers, StayInsideTheirBlockAtAnyOffset) {
  for (int type = 0; type < ZEMTensor::kDataTypeCount; ++type) {
    const auto tensor = MakeTensor(2, 5, 3, 9);
    ZEMCalcResourceRequirement requirement;
    ASSERT_EQ(ZEM_OK, tensor->CalcRequirement(static_cast<ZEMDataType_>(type), requirement));
    if (requirement.cpu_mem_size == 0 || type == 41) continue;
    for (int offset = 0; offset < 64; offset += 7) {
      const test::Resource resource(offset + requirement.cpu_mem_size);
      resource->tensor_mem_cache().Alloc(offset);
      ASSERT_EQ(ZEM_OK,
                tensor->GenerateData(resource.rt(), static_cast<ZEMDataType_>(type), false, false));
      std::shared_ptr<ZEMBuff> buff;
      tensor->GetDataBuff(static_cast<ZEMDataType_>(type), buff);
      ASSERT_TRUE(buff->use_tensor_mem_cache());
      const auto& cpu = static_cast<const ZEMBuffCpu&>(*buff);
      EXPECT_EQ(0u, reinterpret_cast<uintptr_t>(buff->data()) % 32);
      const bool bytes = type == ZEM_INT8 || type == ZEM_NHWC4_UINT8 || type == ZEM_NHWC_INT8;
      std::memset(buff->data(), 1,
                  2 * cpu.batch_stride() * (bytes ? 1 : 4));  // under the sanitizer
      tensor->ClearReuseMemory();
    }
  }
}

TEST(Buffers, LieInTheCacheOrOnTheHeap) {
  const test::LogLines log;
  const test::Resource resource(1000);
  const auto first = MakeTensor(1, 3, 2, 5);
  const auto forbidding = MakeTensor(1, 3, 2, 5);
  const auto second = MakeTensor(1, 3, 2, 5);
  const auto late = MakeTensor(1, 3, 2, 5);
  const auto buff_of = [&](const std::shared_ptr<ZEMTensor>& tensor, bool forbid_cache) {
    EXPECT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32, false, forbid_cache));
    std::shared_ptr<ZEMBuff> buff;
    tensor->GetDataBuff(ZEM_FP32, buff);
    return buff;
  };
  EXPECT_TRUE(buff_of(first, false)->use_tensor_mem_cache());
  EXPECT_FALSE(buff_of(forbidding, true)->use_tensor_mem_cache());
  EXPECT_TRUE(buff_of(second, false)->use_tensor_mem_cache());
  EXPECT_FALSE(buff_of(late, false)->use_tensor_mem_cache()) << "340 bytes fit only twice";

  resource->tensor_mem_cache().Resize(2000);
  EXPECT_FALSE(first->valid());
  EXPECT_FALSE(second->valid());
  EXPECT_TRUE(forbidding->valid());
  EXPECT_TRUE(late->valid());
}

TEST(Buffers, OutliveTheirResource) {
  const auto tensor = MakeTensor(1, 1, 1, 4);
  std::weak_ptr<ZEMRTResource> gone;
  {
    const test::Resource resource;
    gone = resource.rt();
    ASSERT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), ZEM_FP32, false, false));
  }
  ASSERT_TRUE(gone.expired());
  float row[4] = {1, 2, 3, 4};
  EXPECT_EQ(ZEM_OK, tensor->SyncFromCustomBuff(nullptr, ZEM_FP32, ZEM_FP32, row));
  EXPECT_EQ(ZEM_FAILED, ZEMBuffFp32().Initialize(gone, 1, 4, 1, 1, nullptr));
}

TEST(Buffers, LieInsideAnotherOrInCallerMemory) {
  const test::Resource resource(4096);
  auto host = std::make_shared<ZEMBuffFp32>();
  ASSERT_EQ(ZEM_OK, host->Initialize(resource.rt(), 1, 8, 1, 2, nullptr));
  ZEMBuffFp32 part;
  part.set_forbid_tensor_mem_cache(true);
  ASSERT_EQ(ZEM_OK, part.Initialize(resource.rt(), 1, 8, 1, 1, nullptr));
  EXPECT_FALSE(part.use_tensor_mem_cache());

  float* second_plane = static_cast<float*>(host->data()) + host->channel_stride();
  part.PlaceInside(host, second_plane);
  EXPECT_EQ(second_plane, part.data());
  EXPECT_TRUE(part.use_tensor_mem_cache());
  EXPECT_TRUE(part.Overlaps(*host));

  // On the heap the memory lasts as long as anybody lies in it, wherever the host has gone.
  const test::Resource heap;
  host = std::make_shared<ZEMBuffFp32>();
  ASSERT_EQ(ZEM_OK, host->Initialize(heap.rt(), 1, 8, 1, 2, nullptr));
  second_plane = static_cast<float*>(host->data()) + host->channel_stride();
  part.PlaceInside(host, second_plane);
  EXPECT_FALSE(part.use_tensor_mem_cache());
  alignas(32) float mine[16] = {};
  EXPECT_EQ(ZEM_OK, host->SetCustomBuff(mine));
  second_plane[7] = 3;
  EXPECT_EQ(3, static_cast<float*>(part.data())[7]);

  EXPECT_EQ(ZEM_OK, part.SetCustomBuff(mine));
  EXPECT_EQ(mine, part.data());
  for (ZEMDataType_ type : {ZEM_FP32_NHWC, ZEM_INT8, ZEM_NHWC4_UINT8, ZEM_UINT8_RAW}) {
    const auto tensor = MakeTensor(1, 1, 1, 1);
    std::shared_ptr<ZEMBuff> buff;
    tensor->GenerateData(heap.rt(), type, false, false);
    tensor->GetDataBuff(type, buff);
    EXPECT_EQ(ZEM_NOT_SUPPORTED, buff->SetCustomBuff(mine)) << type;
    EXPECT_NE(mine, buff->data()) << type;
  }
}

TEST(Buffers, ViewsHaveTheStridesOfTheirBuffers) {
  const test::Resource resource;
  const auto buff_of = [&](ZEMDataType_ type, int c, int w) {
    const auto tensor = MakeTensor(2, c, 3, w);
    EXPECT_EQ(ZEM_OK, tensor->GenerateData(resource.rt(), type, false, false));
    std::shared_ptr<ZEMBuff> buff;
    tensor->GetDataBuff(type, buff);
    return buff;
  };
  for (const auto& [w, row] : {std::pair(5, 8), std::pair(8, 8), std::pair(9, 16)}) {
    const auto buff = buff_of(ZEM_FP32, 2, w);
    ZEMBuffFp32Proxy view;
    FillBuffFp32Proxy(*buff, view);
    EXPECT_EQ(row, view.row_stride);
    EXPECT_EQ(3 * row, view.plane_stride);
    EXPECT_EQ(6 * row, view.batch_stride);
    EXPECT_EQ(buff->data(), view.data);
    EXPECT_EQ(std::make_pair(2, w), std::make_pair(view.n, view.w));
  }
  ZEMBuffFp32Nc4hw4Proxy blocked;
  FillBuffFp32Nc4hw4Proxy(*buff_of(ZEM_FP32_NC4HW4, 5, 7), blocked);
  EXPECT_EQ(28, blocked.row_stride);
  EXPECT_EQ(84, blocked.plane_stride);
  EXPECT_EQ(168, blocked.batch_stride);
  ZEMBuffInt8Proxy int8;
  FillBuffInt8Proxy(*buff_of(ZEM_INT8, 2, 33), int8);
  EXPECT_EQ(64, int8.row_stride);
  EXPECT_EQ(192, int8.plane_stride);
  EXPECT_EQ(384, int8.batch_stride);
  ZEMBuffNhwc4UInt8Proxy uint8;
  FillBuffNhwc4UInt8Proxy(*buff_of(ZEM_NHWC4_UINT8, 3, 5), uint8);
  EXPECT_EQ(4, uint8.pixel_stride);
  EXPECT_EQ(20, uint8.row_stride);
  EXPECT_EQ(60, uint8.batch_stride);
  ZEMBuffNhwcFp32Proxy nhwc;
  FillBuffNhwcFp32Proxy(*buff_of(ZEM_FP32_NHWC, 3, 5), nhwc);
  EXPECT_EQ(3, nhwc.pixel_stride);
  EXPECT_EQ(0, nhwc.row_stride);
  EXPECT_EQ(45, nhwc.batch_stride);
}

}  // namespace
}  // namespace zem
