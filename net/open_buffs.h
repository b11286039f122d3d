#pragma once

#include <memory>

#include "zem/core/zemlog.h"
#include "zem/core/zemtensor.h"

// How a layer gets at the buffers of tensors that it has prepared. A failure is logged in the name
// of `place`.
namespace zem {

inline ZEMErrorCode_ OpenToRead(ZEMDataType_ type, ZEMTensor& tensor,
                                std::shared_ptr<ZEMBuff>& buff, const LogPlace& place) {
  const ZEMErrorCode_ code = tensor.GetDataBuff2Read(type, buff);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "get data buff to read failed, ret:%d", code);
  return code;
}

// The tensor's other types no longer hold its data.
inline ZEMErrorCode_ OpenToWrite(ZEMDataType_ type, ZEMTensor& tensor,
                                 std::shared_ptr<ZEMBuff>& buff, const LogPlace& place) {
  const ZEMErrorCode_ code = tensor.GetDataBuff2Write(type, buff);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "get data buff to write failed, ret:%d", code);
  return code;
}

inline ZEMErrorCode_ OpenBuffs(ZEMDataType_ type, ZEMTensor& input, ZEMTensor& output,
                               std::shared_ptr<ZEMBuff>& in_buff,
                               std::shared_ptr<ZEMBuff>& out_buff, const LogPlace& place) {
  const ZEMErrorCode_ code = OpenToRead(type, input, in_buff, place);
  return code == ZEM_OK ? OpenToWrite(type, output, out_buff, place) : code;
}

}  // namespace zem
