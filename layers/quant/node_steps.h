#pragma once

#include "layers/quant/codes.h"

// The steps that the conversion nodes share; the convolutions of codes prepare as they do.
namespace zem {

// Prepares a node's tensors in the types that it names and, unless shape_only, gives the buffers.
ZEMErrorCode_ PrepareNode(ZEMLayer& node, const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                          ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                          std::shared_ptr<ZEMBuff>& in, std::shared_ptr<ZEMBuff>& out,
                          const LogPlace& place);

// Logs that the producer of the node's input wasn't found, and answers the code.
ZEMErrorCode_ NoProducer(const ZEMLayer& node, ZEMErrorCode_ code, const LogPlace& place);

}  // namespace zem
