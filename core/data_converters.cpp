#include "core/data_converters.h"

#include <bit>
#include <memory>
#include <new>

#include "core/data_types.h"
#include "core/device_buff.h"
#include "platform/half.h"
#include "zem/core/zemlog.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMDataConverter";

uint16_t FloatToHalf(float value) {
  const uint32_t bits = std::bit_cast<uint32_t>(value);
  const uint32_t sign = bits >> 16 & 0x8000;
  const int exponent = static_cast<int>(bits >> 23 & 0xFF) - 127;
  const uint32_t mantissa = bits & 0x7FFFFF;
  if (exponent == 128) return sign | 0x7C00 | mantissa >> 13;
  if (exponent > 15) return sign | 0x7C00;
  if (exponent >= -14) return sign | (exponent + 15) << 10 | mantissa >> 13;
  if (exponent >= -24) return sign | (mantissa | 0x800000) >> (-exponent - 1);
  return sign;
}

}  // namespace

bool CanConvert(ZEMDataType_ from, ZEMDataType_ to) {
  constexpr DataTypeSet kOthers = {ZEM_FP32_NC4HW4, ZEM_FP32_NC8X, ZEM_FP32_NC16X, ZEM_D3D_FP32,
                                   ZEM_D3D_FP16};
  return (from == ZEM_FP32 && kOthers.has(to)) || (to == ZEM_FP32 && kOthers.has(from));
}

ZEMErrorCode_ ConvertBuff(ZEMBuff& source, ZEMBuff& destination) {
  if (auto* texture = dynamic_cast<DeviceBuff*>(&source)) {
    return texture->GivePlanes(Fp32View(destination));
  }
  if (auto* texture = dynamic_cast<DeviceBuff*>(&destination)) {
    return texture->TakePlanes(Fp32View(source));
  }
  if (!source.Overlaps(destination)) {
    static_cast<ZEMBuffCpu&>(destination).CopyFrom(static_cast<ZEMBuffCpu&>(source));
    return ZEM_OK;
  }

  const uint64_t count = uint64_t{1} * source.n() * source.c() * source.h() * source.w();
  const std::unique_ptr<float[]> planes(new (std::nothrow) float[count]);
  if (!planes) {
    ZEM_LOG(kLogError, kTag, "alloc failed:%lld", static_cast<long long>(count * sizeof(float)));
    return ZEM_ALLOC_FAILED;
  }
  const ZEMErrorCode_ code = source.SyncToCustomBuff(ZEM_FP32, planes.get());
  return code == ZEM_OK ? destination.SyncFromCustomBuff(ZEM_FP32, planes.get()) : code;
}

void HalfToFloatArray(const uint16_t* source, float* destination, int count) {
  for (int i = 0; i < count; ++i) destination[i] = HalfToFloat(source[i]);
}

void FloatToHalfArray(const float* source, uint16_t* destination, int count) {
  for (int i = 0; i < count; ++i) destination[i] = FloatToHalf(source[i]);
}

}  // namespace zem
