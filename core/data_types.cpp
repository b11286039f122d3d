#include "core/data_types.h"

#include <algorithm>

#include "core/device_buff.h"
#include "zem/core/zembuff_fp32.h"
#include "zem/core/zembuff_int8.h"

namespace zem {
namespace {

template <class Buff>
std::shared_ptr<ZEMBuff> Make() {
  return std::make_shared<Buff>();
}

constexpr ZEMDataType_ Type(int value) { return static_cast<ZEMDataType_>(value); }

constexpr DataTypeInfo kDataTypes[] = {
    {.type = ZEM_FP32,
     .reported_size = 4,
     .element_size = 4,
     .row_multiple = 8,
     .alignment = 64,
     .spare_bytes = 128,
     .spare_bytes_per_column = 4,
     .in_cache = true,
     .make = Make<ZEMBuffFp32>,
     .supports = {ZEM_FP32, ZEM_FP32_NC4HW4, ZEM_UINT8_IMAGE},
     .exchanges = {ZEM_FP32, ZEM_FP32_X16, ZEM_FP32_NC4HW4, ZEM_FP32_NC8X, ZEM_UINT8_IMAGE}},
    {.type = ZEM_FP32_NC4HW4,
     .element_size = 4,
     .lanes = 4,
     .alignment = 64,
     .spare_bytes = 128,
     .spare_bytes_per_column = 4,
     .in_cache = true,
     .make = Make<ZEMBuffFp32Nc4hw4>,
     .supports = {ZEM_FP32, ZEM_FP32_NC4HW4, ZEM_UINT8_IMAGE},
     .exchanges = {ZEM_FP32, ZEM_FP32_NC4HW4, ZEM_UINT8_IMAGE}},
    {.type = ZEM_INT8,
     .reported_size = 1,
     .element_size = 1,
     .row_multiple = 32,
     .alignment = 32,
     .spare_bytes = 32,
     .in_cache = true,
     .make = Make<ZEMBuffInt8>,
     .supports = {ZEM_FP32}},
    {.type = ZEM_UINT8_IMAGE, .element_size = 1, .channels = Channels::kInPixels},
    {.type = ZEM_UINT8_RAW,
     .element_size = 1,
     .make = Make<ZEMBuffUin8Raw>,
     .supports = {ZEM_UINT8_RAW},
     .exchanges = {ZEM_UINT8_RAW}},
    // Counted with more padding than the buffer has, which is a ZEMBuffFp32.
    {.type = ZEM_FP32_X16,
     .element_size = 4,
     .row_multiple = 16,
     .spare_bytes = 256,
     .spare_bytes_per_column = 4,
     .in_cache = true,
     .make = Make<ZEMBuffFp32x16>},
    {.type = ZEM_NHWC_UINT8, .element_size = 1, .channels = Channels::kInPixels},
    {.type = ZEM_NHWC4_UINT8,
     .element_size = 1,
     .channels = Channels::kInPixels,
     .lanes = 4,
     .alignment = 32,
     .spare_bytes = 32,
     .in_cache = true,
     .make = Make<ZEMBuffNhwc4UInt8>,
     .supports = {ZEM_NHWC_UINT8, ZEM_NHWC4_UINT8},
     .exchanges = {ZEM_NHWC_UINT8, ZEM_NHWC4_UINT8}},
    {.type = ZEM_FP32_NHWC,
     .element_size = 4,
     .channels = Channels::kInPixels,
     .alignment = 64,
     .spare_bytes_per_batch = 256,
     .in_cache = true,
     .make = Make<ZEMBuffNhwcFp32>,
     .supports = {ZEM_FP32_NHWC},
     .exchanges = {ZEM_FP32_NHWC}},
    {.type = ZEM_FP32_NC8X,
     .element_size = 4,
     .lanes = 8,
     .alignment = 64,
     .spare_bytes = 128,
     .spare_bytes_per_column = 4,
     .in_cache = true,
     .make = Make<ZEMBuffFp32NC8x>,
     .supports = {ZEM_FP32, ZEM_FP32_NC8X},
     .exchanges = {ZEM_FP32, ZEM_FP32_NC8X}},
    {.type = ZEM_NHWC_INT8,
     .element_size = 1,
     .channels = Channels::kInPixels,
     .alignment = 64,
     .spare_bytes = 64,
     .in_cache = true,
     .make = Make<ZEMBuffNhwcInt8>,
     .supports = {ZEM_NHWC_INT8},
     .exchanges = {ZEM_NHWC_INT8}},
    {.type = ZEM_FP32_NC16X,
     .element_size = 4,
     .lanes = 16,
     .alignment = 64,
     .spare_bytes = 128,
     .in_cache = true,
     .make = Make<ZEMBuffFp32NC16x>,
     .supports = {ZEM_FP32, ZEM_FP32_NC16X},
     .exchanges = {ZEM_FP32, ZEM_FP32_NC16X}},
    {.type = ZEM_D3D_FP32, .make = MakeBuffD3dFp32},
    {.type = ZEM_D3D_FP16, .make = MakeBuffD3dFp16},
    {.type = ZEM_D3D_UINT8, .make = MakeBuffD3dU8},
    // Sized like ZEM_NHWC_INT8, though nothing makes such buffers.
    {.type = Type(41),
     .element_size = 1,
     .channels = Channels::kInPixels,
     .spare_bytes = 64,
     .in_cache = true},
    // Formats of other back-ends: all that is known here is their size.
    {.type = Type(0), .reported_size = 1},
    {.type = Type(3), .reported_size = 2},
    {.type = Type(6), .reported_size = 4},
    {.type = Type(7), .reported_size = 2},
    {.type = Type(8), .reported_size = 4},
    {.type = Type(9), .reported_size = 2},
    {.type = Type(10), .reported_size = 4},
    {.type = Type(11), .reported_size = 2},
};

int64_t RoundUp(int64_t value, int64_t multiple) {
  return (value + multiple - 1) / multiple * multiple;
}

ZEMBuffLayout MakeLayout(const DataTypeInfo& info, const ZEMBlobDimension_& dim, int64_t columns) {
  const bool in_pixels = info.channels == Channels::kInPixels;
  ZEMBuffLayout layout;
  layout.lanes = in_pixels ? RoundUp(std::max(dim.c, 1), info.lanes) : info.lanes;
  layout.pixel = in_pixels && dim.c == 0 ? 0 : layout.lanes;  // such a buffer has no bytes
  layout.row = columns * layout.pixel;
  layout.group = dim.h * layout.row;
  layout.batch = RoundUp(dim.c, layout.lanes) / layout.lanes * layout.group;
  return layout;
}

}  // namespace

const DataTypeInfo& GetDataTypeInfo(ZEMDataType_ type) {
  static constexpr DataTypeInfo kUnknown = {.type = Type(-1)};
  for (const DataTypeInfo& info : kDataTypes) {
    if (info.type == type) return info;
  }
  return kUnknown;
}

bool IsUsable(const ZEMBlobDimension_& dim) {
  // Beyond any memory, yet padded sizes in bytes still fit 64 bits.
  constexpr double kMostElements = 1ull << 51;
  double elements = 1;
  for (int extent : {dim.n, dim.c, dim.h, dim.w}) {
    if (extent < 0) return false;
    elements *= std::max(extent, 1);
  }
  return elements <= kMostElements;
}

ZEMBuffLayout PackedLayout(const DataTypeInfo& info, const ZEMBlobDimension_& dim) {
  return MakeLayout(info, dim, dim.w);
}

ZEMBuffLayout BuffLayout(const DataTypeInfo& info, const ZEMBlobDimension_& dim) {
  return MakeLayout(info, dim, RoundUp(dim.w, info.row_multiple));
}

uint64_t BuffBytes(const DataTypeInfo& info, const ZEMBlobDimension_& dim) {
  const uint64_t elements = dim.n * BuffLayout(info, dim).batch;
  return elements * info.element_size + info.spare_bytes +
         uint64_t{info.spare_bytes_per_column} * dim.w +
         uint64_t{info.spare_bytes_per_batch} * dim.n;
}

unsigned int ZEMGetDataTypeSize(ZEMDataType_ type) { return GetDataTypeInfo(type).reported_size; }

}  // namespace zem
