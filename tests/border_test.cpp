#include <algorithm>

#include <gtest/gtest.h>

#include "layers/cpu/border.h"
#include "tests/blob_tensor.h"
#include "tests/test_support.h"
#include "zem/core/zembuff_proxy.h"

namespace zem::test {
namespace {

enum Kind { kConst, kReplicate, kReflect, kCut };

struct Border {
  int top, left, bottom, right;
};

ZEMErrorCode_ Make(Kind kind, const Resource& resource, bool shape_only,
                   const std::shared_ptr<ZEMTensor>& from, const std::shared_ptr<ZEMTensor>& to,
                   const Border& b, ZEMDataType_ type = ZEM_FP32) {
  const auto& rt = resource.rt();
  switch (kind) {
    case kConst:
      return CreateTensorWithConstValueBorder(rt, shape_only, from, to, b.top, b.left, b.bottom,
                                              b.right, 7, 3, type);
    case kReplicate:
      return CreateTensorWithReplicateBorder(rt, shape_only, from, to, b.top, b.left, b.bottom,
                                             b.right, type);
    case kReflect:
      return CreateTensorWithReflectBorder(rt, shape_only, from, to, b.top, b.left, b.bottom,
                                           b.right, 3, type);
    case kCut:
      return CreateTensorByCuttingBorder(rt, from, to, b.top, b.left, b.bottom, b.right, type);
  }
  return ZEM_FAILED;
}

TEST(Borders, SurroundEveryPlane) {
  const Resource resource;
  const Blob row = {1, 1, 1, 3, {1, 2, 3}};
  const Blob column = {1, 1, 3, 1, {1, 2, 3}};
  const Blob planes = {2, 1, 2, 2, {1, 2, 3, 4, 5, 6, 7, 8}};
  const struct {
    Kind kind;
    Blob source;
    Border border;
    Blob expected;
  } cases[] = {
      {kConst, row, {0, 2, 0, 1}, {1, 1, 1, 6, {7, 7, 1, 2, 3, 7}}},
      {kReplicate, row, {0, 2, 0, 2}, {1, 1, 1, 7, {1, 1, 1, 2, 3, 3, 3}}},
      {kReflect, row, {0, 2, 0, 2}, {1, 1, 1, 7, {3, 2, 1, 2, 3, 2, 1}}},
      {kReflect, column, {2, 0, 1, 0}, {1, 1, 6, 1, {3, 2, 1, 2, 3, 2}}},
      {kConst,
       planes,
       {1, 0, 0, 1},
       {2, 1, 3, 3, {7, 7, 7, 1, 2, 7, 3, 4, 7, 7, 7, 7, 5, 6, 7, 7, 8, 7}}},
      {kReplicate,
       planes,
       {1, 1, 0, 0},
       {2, 1, 3, 3, {1, 1, 2, 1, 1, 2, 3, 3, 4, 5, 5, 6, 5, 5, 6, 7, 7, 8}}},
      {kReflect,
       planes,
       {1, 1, 0, 0},
       {2, 1, 3, 3, {4, 3, 4, 2, 1, 2, 4, 3, 4, 8, 7, 8, 6, 5, 6, 8, 7, 8}}},
      {kCut, planes, {1, 0, 0, 1}, {2, 1, 1, 1, {3, 7}}},
      {kReplicate, planes, {0, 0, 0, 0}, planes},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.kind);
    const auto made = std::make_shared<ZEMTensor>();
    const auto source = TensorOf(resource, c.source);
    ASSERT_EQ(ZEM_OK, Make(c.kind, resource, false, source, made, c.border));
    ExpectBlob(c.expected, BlobOf(resource, *made), 0);
  }
}

// Large enough for threads.
TEST(Borders, AreTheSameInBands) {
  const Resource resource;
  const Blob source = Noise(2, 3, 61, 123);
  const Border border = {2, 5, 7, 1};
  for (const Kind kind : {kConst, kReflect}) {
    SCOPED_TRACE(kind);
    Blob expected = {2, 3, 70, 129, {}};
    const auto mirrored = [&](int at, int size) {
      const bool outside = at < 0 || at >= size;
      if (!outside || kind == kConst) return outside ? -1 : at;
      return at < 0 ? -at : 2 * (size - 1) - at;
    };
    for (int plane = 0; plane < 6; ++plane) {
      for (int i = 0; i < 70 * 129; ++i) {
        const int y = mirrored(i / 129 - border.top, 61), x = mirrored(i % 129 - border.left, 123);
        expected.values.push_back(std::min(x, y) < 0 ? 7
                                                     : source.values[(plane * 61 + y) * 123 + x]);
      }
    }
    const auto made = std::make_shared<ZEMTensor>();
    ASSERT_EQ(ZEM_OK, Make(kind, resource, false, TensorOf(resource, source), made, border));
    ExpectBlob(expected, BlobOf(resource, *made), 0);
  }
}

TEST(Borders, AreRefusedWhereTheSourceIsTooSmall) {
  const Resource resource;
  const struct {
    Kind kind;
    Border border;
  } cases[] = {{kReflect, {0, 3, 0, 0}},      {kReflect, {0, 0, 2, 0}}, {kCut, {0, 2, 0, 1}},
               {kCut, {2, 0, 0, 0}},          {kCut, {-1, 0, 0, 0}},    {kConst, {0, 0, 0, -1}},
               {kConst, {0, INT32_MAX, 0, 0}}};
  for (const auto& c : cases) {
    const auto source = TensorOf(resource, Noise(1, 1, 2, 3));
    const auto made = std::make_shared<ZEMTensor>();
    EXPECT_EQ(ZEM_FAILED, Make(c.kind, resource, false, source, made, c.border)) << c.kind;
  }
}

// The same functions make the borders of quantised pictures.
TEST(Borders, SurroundBytesToo) {
  const Resource resource;
  const auto source = MakeTensor(2, 1, 1, 2);
  ASSERT_EQ(ZEM_OK, source->GenerateData(resource.rt(), ZEM_INT8, false, false));
  std::shared_ptr<ZEMBuff> buff;
  ZEMBuffInt8Proxy view;
  ASSERT_EQ(ZEM_OK, source->GetDataBuff2Write(ZEM_INT8, buff));
  FillBuffInt8Proxy(*buff, view);
  for (int b = 0; b < 2; ++b) {
    for (int x = 0; x < 2; ++x) view.data[b * view.batch_stride + x] = -(10 * b + x);
  }
  const struct {
    Kind kind;
    std::vector<int> expected;
  } cases[] = {{kConst, {7, 0, -1, 7, 7, -10, -11, 7}},
               {kReplicate, {0, 0, -1, -1, -10, -10, -11, -11}}};
  for (const auto& c : cases) {
    const auto made = std::make_shared<ZEMTensor>();
    ASSERT_EQ(ZEM_OK, Make(c.kind, resource, false, source, made, {0, 1, 0, 1}, ZEM_INT8));
    ASSERT_EQ(ZEM_OK, made->GetDataBuff2Read(ZEM_INT8, buff));
    FillBuffInt8Proxy(*buff, view);
    std::vector<int> values;
    for (int b = 0; b < 2; ++b) {
      for (int x = 0; x < 4; ++x) values.push_back(view.data[b * view.batch_stride + x]);
    }
    EXPECT_EQ(c.expected, values);
  }
}

// A picture that comes in pieces gets the borders that it has as a whole.
TEST(Borders, CarryAStreamFromPieceToPiece) {
  const Resource resource;
  const Blob pieces[] = {{1, 2, 2, 2, {1, 2, 3, 4, 10, 20, 30, 40}},
                         {1, 2, 2, 2, {5, 6, 7, 8, 50, 60, 70, 80}},
                         {1, 2, 2, 2, {9, 9, 9, 9, 90, 90, 90, 90}}};
  const struct {
    Border border;
    Blob expected[3];
  } cases[] = {
      // Three rows, more than a piece has.
      {{3, 0, 0, 0},
       {{1, 2, 5, 2, {0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 0, 0, 0, 0, 0, 0, 10, 20, 30, 40}},
        {1, 2, 5, 2, {0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 10, 20, 30, 40, 50, 60, 70, 80}},
        {1, 2, 5, 2, {3, 4, 5, 6, 7, 8, 9, 9, 9, 9, 30, 40, 50, 60, 70, 80, 90, 90, 90, 90}}}},
      // One column, and one of zeros at the other side.
      {{0, 1, 0, 1},
       {{1, 2, 2, 4, {0, 1, 2, 0, 0, 3, 4, 0, 0, 10, 20, 0, 0, 30, 40, 0}},
        {1, 2, 2, 4, {2, 5, 6, 0, 4, 7, 8, 0, 20, 50, 60, 0, 40, 70, 80, 0}},
        {1, 2, 2, 4, {6, 9, 9, 0, 8, 9, 9, 0, 60, 90, 90, 0, 80, 90, 90, 0}}}},
  };
  for (const auto& c : cases) {
    std::vector<float> cache;
    const auto made = std::make_shared<ZEMTensor>();
    const auto next = [&](const Blob& piece, bool shape_only, const Border& b) {
      return CreateTensorWithCacheValueBorder(resource.rt(), shape_only, TensorOf(resource, piece),
                                              made, b.top, b.left, b.bottom, b.right, cache, 1,
                                              ZEM_FP32);
    };
    for (int i = 0; i < 3; ++i) {
      SCOPED_TRACE(i);
      ASSERT_EQ(ZEM_OK, next(pieces[i], true, c.border));
      ASSERT_EQ(ZEM_OK, next(pieces[i], false, c.border));
      ExpectBlob(c.expected[i], BlobOf(resource, *made), 0);
    }
    EXPECT_EQ(ZEM_PARAM_FAILED, next(pieces[0], false, {1, 1, 0, 0}));
    EXPECT_EQ(ZEM_PARAM_FAILED, next(pieces[0], false, {0, 0, 0, 0}));
    // Another width begins a new stream.
    ASSERT_EQ(ZEM_OK, next({1, 1, 1, 1, {5}}, false, c.border));
    EXPECT_EQ(0, BlobOf(resource, *made).values[0]);
  }
}

}  // namespace
}  // namespace zem::test
