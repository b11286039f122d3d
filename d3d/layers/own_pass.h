#pragma once

#include "d3d/zemlayer_d3d.h"

// The steps of layers with a Forward of their own, which answer with the code of the step that
// failed and log in their own name.
namespace zem {

ZEMErrorCode_ GenerateTextures(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                               bool shape_only, ZEMLayer::Tensors& inputs,
                               ZEMLayer::Tensors& outputs, const LogPlace& place);

// Of prepared tensors. A view that can't be made is null, which RunPass answers.
ZEMErrorCode_ ViewToRead(ZEMTensor& tensor, ZEMDataType_ type, ID3D11ShaderResourceView*& view,
                         const LogPlace& place);
ZEMErrorCode_ ViewToWrite(ZEMTensor& tensor, ZEMDataType_ type, ID3D11UnorderedAccessView*& view,
                          const LogPlace& place);

}  // namespace zem
