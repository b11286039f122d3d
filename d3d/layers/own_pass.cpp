/*
 * Wraps three steps of a layer's Forward: making the tensors' data, and opening a tensor to read
 * or to write. Each returns the code of the call beneath it, while the views come back through a
 * reference.
 */
#include "d3d/layers/own_pass.h"

#include "net/open_buffs.h"

namespace zem {

ZEMErrorCode_ GenerateTextures(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                               bool shape_only, ZEMLayer::Tensors& inputs,
                               ZEMLayer::Tensors& outputs, const LogPlace& place) {
  const ZEMErrorCode_ code =
      layer.GenerateBlobData(layer.perfer_input_data_type(), rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) ZEM_LOG_AT(kLogError, place, "gen data failed, ret:%d", code);
  return code;
}

ZEMErrorCode_ ViewToRead(ZEMTensor& tensor, ZEMDataType_ type, ID3D11ShaderResourceView*& view,
                         const LogPlace& place) {
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code = OpenToRead(type, tensor, buff, place);
  // A cast of null gives null, so a failed opening and a buffer of another kind both end in a null
  // view. The code alone doesn't tell the latter.
  auto* texture = dynamic_cast<ZEMBuffD3d*>(buff.get());
  view = texture ? texture->GetSRV() : nullptr;
  return code;
}

ZEMErrorCode_ ViewToWrite(ZEMTensor& tensor, ZEMDataType_ type, ID3D11UnorderedAccessView*& view,
                          const LogPlace& place) {
  std::shared_ptr<ZEMBuff> buff;
  const ZEMErrorCode_ code = OpenToWrite(type, tensor, buff, place);
  auto* texture = dynamic_cast<ZEMBuffD3d*>(buff.get());
  view = texture ? texture->GetUAV() : nullptr;
  return code;
}

}  // namespace zem
