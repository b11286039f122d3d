#pragma once

#include "layers/quant/node_steps.h"
#include "zem/layers/cpu/zemconvolution.h"
#include "zem/layers/quant/rounding.h"

// What the int8 and the uint8 convolution do alike. They arrange their weights when they are
// loaded, so the number of weights tells the input's channels.
namespace zem {

// 0 for parameters that no input fits.
inline int InputChannelsOf(const ZEMConvolution& layer) {
  const int outputs = layer.output_channel();
  if (outputs == 0 || outputs % layer.group() != 0) return 0;
  return layer.weight_data_size() / outputs / layer.kernel_h() / layer.kernel_w() * layer.group();
}

inline int64_t WeightsPerChannel(const ZEMConvolution& layer) {
  return int64_t{InputChannelsOf(layer)} / layer.group() * layer.kernel_h() * layer.kernel_w();
}

// As PrepareConv, but without a border.
inline ZEMErrorCode_ PrepareCodes(ZEMConvolution& layer, bool loaded,
                                  const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                                  ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                                  std::shared_ptr<ZEMBuff>& in, std::shared_ptr<ZEMBuff>& out,
                                  const LogPlace& place) {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  if (shape_only ||
      (loaded && dim.c == InputChannelsOf(layer) && layer.CheckInput(dim) == ZEM_OK)) {
    return PrepareNode(layer, rt, shape_only, inputs, outputs, in, out, place);
  }
  ZEM_LOG_AT(kLogError, place,
             "%s, layer name:%s, input:[%d,%d,%d,%d], channels of the weights:%d, kernel:%dx%d",
             loaded ? "the input does not fit the parameters" : "no weights", layer.name().c_str(),
             dim.n, dim.c, dim.h, dim.w, InputChannelsOf(layer), layer.kernel_h(),
             layer.kernel_w());
  return ZEM_FAILED;
}

}  // namespace zem
