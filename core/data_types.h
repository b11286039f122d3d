#pragma once

#include <cstdint>
#include <memory>

#include "zem/core/data_type_set.h"
#include "zem/core/zembuff_cpu.h"

namespace zem {

enum class Channels : uint8_t {
  kInGroups,  // a plane for each group of `lanes` channels
  kInPixels,  // all side by side, filled up to a multiple of `lanes`
};

// What there is to know of a data type.
struct DataTypeInfo {
  ZEMDataType_ type;
  uint8_t reported_size = 0;  // the answer of ZEMGetDataTypeSize

  // The layout in host memory.
  uint8_t element_size = 0;  // 4: float, 1: bytes, 0: no data in host memory
  Channels channels = Channels::kInGroups;
  uint8_t lanes = 1;

  // Buffers, as opposed to packed host arrays.
  uint8_t row_multiple = 1;  // rows are padded to so many pixels
  uint8_t alignment = 1;     // of the first element, in bytes
  // What a buffer takes beyond its elements, for the alignment and for reads past the end.
  uint16_t spare_bytes = 0;
  uint8_t spare_bytes_per_column = 0;
  uint16_t spare_bytes_per_batch = 0;
  bool in_cache = false;  // counted in memory requirements, and may lie in the cache
  std::shared_ptr<ZEMBuff> (*make)() = nullptr;

  DataTypeSet supports = {};   // the host types that IsSupportCustomType names
  DataTypeSet exchanges = {};  // those that the buffer really reads and writes
};

// A type that isn't in the table has neither memory nor buffers.
const DataTypeInfo& GetDataTypeInfo(ZEMDataType_ type);

// Whether all dimensions are set and sizes computed from them can't overflow.
bool IsUsable(const ZEMBlobDimension_& dim);

ZEMBuffLayout PackedLayout(const DataTypeInfo& info, const ZEMBlobDimension_& dim);
ZEMBuffLayout BuffLayout(const DataTypeInfo& info, const ZEMBlobDimension_& dim);
// The bytes that a buffer takes.
uint64_t BuffBytes(const DataTypeInfo& info, const ZEMBlobDimension_& dim);

}  // namespace zem
