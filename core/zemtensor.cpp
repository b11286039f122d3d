/*
 * Keeps the data of one tensor in up to one buffer per data type and records which types hold the
 * current data. GenerateData makes a buffer and can fill it by conversion from a valid one, while
 * MarkValid makes a freshly written type the only valid one. SyncFromCustomBuff and
 * SyncToCustomBuff exchange data with the caller's memory. A usable shape has to be set with
 * SetDimension before buffers can be made, and dropping a buffer also ends the validity of its
 * type.
 */
#include "zem/core/zemtensor.h"

#include <new>

#include "core/data_converters.h"
#include "core/data_types.h"
#include "zem/core/zemlog.h"
#include "zem/core/zemrtresource.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMTensor";

}  // namespace

ZEMErrorCode_ ZEMTensor::SetDimension(int n, int w, int h, int c) {
  // The same shape again keeps buffers and data.
  if (n == n_ && w == w_ && h == h_ && c == c_) return ZEM_OK;
  valid_types_ = {};
  // The buffers were sized for the old shape. ZEMTensorMemCache::DropBuffers passes -1 for each
  // size just to get here.
  buffs_.fill(nullptr);
  n_ = n;
  w_ = w;
  h_ = h;
  c_ = c;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensor::GenerateData(std::shared_ptr<ZEMRTResource> resource, ZEMDataType_ type,
                                      bool convert, bool forbid_cache) {
  if (!IsUsable(dim())) return ZEM_FAILED;
  if (!Find(type)) {
    const ZEMErrorCode_ code = MakeBuff(resource, type, forbid_cache);
    if (code != ZEM_OK) return code;
  }
  if (!valid()) {
    // While no type is valid there is nothing to convert, so the first buffer asked for becomes
    // the valid one, though nothing has been written to it yet.
    valid_types_.insert(type);
    return ZEM_OK;
  }
  // Without `convert` the buffer exists but doesn't count as valid until it is written.
  return convert && !IsDataTypeValid(type) ? ConvertTo(type) : ZEM_OK;
}

// The try block spans the whole body, so running out of memory at any step becomes
// ZEM_ALLOC_FAILED. The buffer is stored last, and a failure leaves the tensor without it.
ZEMErrorCode_ ZEMTensor::MakeBuff(const std::shared_ptr<ZEMRTResource>& resource, ZEMDataType_ type,
                                  bool forbid_cache) try {
  const DataTypeInfo& info = GetDataTypeInfo(type);
  if (!info.make) {
    ZEM_LOG(kLogError, kTag, "generate data failed, data type:%d, size:%dx%dx%dx%d", type, n_, w_,
            h_, c_);
    return ZEM_NOT_SUPPORTED;
  }
  const std::shared_ptr<ZEMBuff> buff = info.make();
  buff->set_forbid_tensor_mem_cache(forbid_cache);
  const ZEMErrorCode_ code = buff->Initialize(resource, n_, w_, h_, c_,
                                              IsEnableMemPingpong() ? shared_from_this() : nullptr);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "initialize data failed, data type:%d, size:%dx%dx%dx%d", type, n_, w_,
            h_, c_);
    return code;
  }
  // A buffer in the cache must be known there, so that a resize can drop it. During a net's
  // request other buffers are registered too, which lets DropBuffers free them when the net is
  // returned.
  if (buff->use_tensor_mem_cache() || (resource && resource->tensor_mem_cache().net())) {
    resource->tensor_mem_cache().RegisterTensor(shared_from_this());
  }
  buffs_[type] = buff;
  return ZEM_OK;
} catch (const std::bad_alloc& e) {
  ZEM_LOG(kLogError, kTag, "alloc exception raised, %s", e.what());
  return ZEM_ALLOC_FAILED;
}

ZEMErrorCode_ ZEMTensor::ConvertTo(ZEMDataType_ type) {
  // The buffer must exist already; GenerateData sees to that.
  ZEMBuff& destination = *Find(type);
  for (int i = 0; i < kDataTypeCount; ++i) {
    const ZEMDataType_ source = static_cast<ZEMDataType_>(i);
    // The valid type with the lowest number that has a conversion is taken. If converting fails,
    // no other source is tried.
    if (!IsDataTypeValid(source) || !Find(source) || !CanConvert(source, type)) continue;
    const ZEMErrorCode_ code = ConvertBuff(*Find(source), destination);
    if (code != ZEM_OK) return code;
    // A memory plan may put two types of one tensor in the same place, though a net's own doesn't.
    for (int other = 0; other < kDataTypeCount; ++other) {
      // Conversion has overwritten whatever shares these bytes, possibly the source itself. The
      // destination can match here too, so it is inserted only after the loop.
      if (buffs_[other] && buffs_[other]->Overlaps(destination)) {
        valid_types_.erase(static_cast<ZEMDataType_>(other));
      }
    }
    valid_types_.insert(type);
    return ZEM_OK;
  }
  return ZEM_NOT_SUPPORTED;
}

ZEMBuff* ZEMTensor::Find(ZEMDataType_ type) const {
  // Type numbers outside the table give null, just as a missing buffer does.
  return type >= 0 && type < kDataTypeCount ? buffs_[type].get() : nullptr;
}

ZEMErrorCode_ ZEMTensor::GetDataBuff(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer) {
  buffer = Find(type) ? buffs_[type] : nullptr;
  return buffer ? ZEM_OK : ZEM_NO_DATA;
}

ZEMErrorCode_ ZEMTensor::GetDataBuff2Read(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer) {
  if (!IsDataTypeValid(type)) {
    ZEM_LOG(kLogError, kTag, "the type:%d is not valid", type);
    return ZEM_FAILED;
  }
  return GetDataBuff(type, buffer);
}

ZEMErrorCode_ ZEMTensor::GetDataBuff2Write(ZEMDataType_ type, std::shared_ptr<ZEMBuff>& buffer) {
  const ZEMErrorCode_ code = GetDataBuff(type, buffer);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "no data type %d", type);
    return code;
  }
  // Marked before the caller has written anything, so the whole buffer should be filled before the
  // next read.
  return MarkValid(type);
}

ZEMErrorCode_ ZEMTensor::MarkValid(ZEMDataType_ type) {
  written_ = true;
  // Replaces the set rather than adding to it, since a write leaves the other types out of date.
  valid_types_ = {type};
  if (kGuardBuffs && Find(type)) Find(type)->SetGuard();
  return ZEM_OK;
}

bool ZEMTensor::TakeGuards() {
  bool intact = true;
  // Goes through all buffers even after a broken guard, so that each guard is taken.
  for (int type = 0; type < kDataTypeCount; ++type) {
    // A buffer that has lost the data may lie under the one that has it.
    const bool kept = !buffs_[type] || buffs_[type]->TakeGuard();
    // A broken guard counts only for a type that is valid.
    intact = intact && (kept || !IsDataTypeValid(static_cast<ZEMDataType_>(type)));
  }
  return intact;
}

ZEMErrorCode_ ZEMTensor::Invalide() {
  // The buffers stay and can be written again.
  valid_types_ = {};
  return ZEM_OK;
}

bool ZEMTensor::IsDataTypeValid(ZEMDataType_ type) const { return valid_types_.has(type); }

ZEMErrorCode_ ZEMTensor::CalcRequirement(ZEMDataType_ type,
                                         ZEMCalcResourceRequirement& requirement) {
  if (!IsUsable(dim())) {
    ZEM_LOG(kLogError, kTag, "the dimension is not valid");
    return ZEM_FAILED;
  }
  const DataTypeInfo& info = GetDataTypeInfo(type);
  requirement.calculated = true;
  // Types kept outside the cache need no bytes of it, so their requirement is 0.
  requirement.cpu_mem_size = info.in_cache ? BuffBytes(info, dim()) : 0;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensor::SyncFromCustomBuff(std::shared_ptr<ZEMRTResource> resource,
                                            ZEMDataType_ type, ZEMDataType_ custom_type,
                                            void* data) {
  if (!IsUsable(dim())) return ZEM_FAILED;
  if (!Find(type)) {
    const ZEMErrorCode_ code = MakeBuff(resource, type, false);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "generate data failed, ret:%d", code);
      return code;
    }
  }
  // On failure the set of valid types stays as it was.
  const ZEMErrorCode_ code = Find(type)->SyncFromCustomBuff(custom_type, data);
  if (code == ZEM_NOT_SUPPORTED)
    ZEM_LOG(kLogError, kTag, "input_data_type:%d doesn't suit the blob", custom_type);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "sync from custom buff failed, ret:%d", code);
    return code;
  }
  return MarkValid(type);
}

ZEMErrorCode_ ZEMTensor::SyncToCustomBuff(std::shared_ptr<ZEMRTResource>, ZEMDataType_ custom_type,
                                          void* data) {
  if (!valid()) {
    ZEM_LOG(kLogError, kTag, "no valid data exist");
    return ZEM_NO_DATA;
  }
  ZEMErrorCode_ code = ZEM_NOT_SUPPORTED;
  // Takes the first valid type whose buffer supports the custom type. Nothing is converted between
  // the tensor's own types here, so a match that needs it ends in ZEM_NOT_SUPPORTED.
  for (int type = 0; type < kDataTypeCount; ++type) {
    ZEMBuff* buff = buffs_[type].get();
    if (buff && IsDataTypeValid(static_cast<ZEMDataType_>(type)) &&
        buff->IsSupportCustomType(custom_type)) {
      code = buff->SyncToCustomBuff(custom_type, data);
      break;
    }
  }
  if (code == ZEM_NOT_SUPPORTED)
    ZEM_LOG(kLogError, kTag, "output_data_type:%d doesn't suit the blob", custom_type);
  return code;
}

ZEMErrorCode_ ZEMTensor::FillWithZeros(const ZEMTensor& written, uint8_t zero_point) {
  for (int i = 0; i < kDataTypeCount; ++i) {
    const ZEMDataType_ type = static_cast<ZEMDataType_>(i);
    // Picks the first type that is valid in `written` and has a buffer here, so that both tensors
    // hold their data in the same type.
    if (!written.IsDataTypeValid(type) || !Find(type)) continue;
    MarkValid(type);
    return Find(type)->FillWithZeros(zero_point);
  }
  return ZEM_NO_DATA;
}

ZEMErrorCode_ ZEMTensor::RecycleBuff() {
  DropBuffs(&ZEMBuff::recyclable);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMTensor::ClearReuseMemory() {
  DropBuffs(&ZEMBuff::use_tensor_mem_cache);
  return ZEM_OK;
}

// `wanted` is the ZEMBuff test that picks the buffers to drop; the others keep their data.
void ZEMTensor::DropBuffs(bool (ZEMBuff::*wanted)() const) {
  for (int type = 0; type < kDataTypeCount; ++type) {
    if (!buffs_[type] || !(buffs_[type].get()->*wanted)()) continue;
    buffs_[type] = nullptr;
    // If this was the last valid type, the next GenerateData treats the tensor as empty.
    valid_types_.erase(static_cast<ZEMDataType_>(type));
  }
}

}  // namespace zem
