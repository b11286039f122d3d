#pragma once

#include "d3d/zemlayer_d3d.h"

namespace zem {

// The pass's constant buffer for the words, or null and a log line.
template <class Words>
ID3D11Buffer* HoldingOrLogging(ConstantBuffer& buffer, ID3D11Device* device, const Words& words,
                               const ShaderTable& table, const char* tag) {
  ID3D11Buffer* held = buffer.Holding(device, words);
  if (!held) ZEM_LOG_AT(kLogError, LogPlace(tag, table.where), "CreateConstantBuffer.fail");
  return held;
}

// A layer that gives elements new places. Its twin's checks are those of its output's size.
template <class Twin, class DeviceParamT, int N, const ShaderTable* kShaders>
class MoveD3D : public ZEMLayerD3DWithShaderMap<Twin, DeviceParamT, N, kShaders> {
 protected:
  ZEMErrorCode_ CheckForDevice(bool, const ZEMLayer::Tensors& inputs) override {
    ZEMBlobDimension_ dim;
    return this->GetOutputblobDimension(0, dim, inputs);
  }
};

// Of the two shuffles.
struct GroupWords {
  int32_t group;
  int32_t channel_pre_group;
};

// For programs: `channels` channels of the pass's rows, as they lie. Both views have one format.
// Ranges that are moved in rising order make a whole tensor.
void MoveTexelChannels(Band rows, const DeviceView& from, int from_first, const DeviceView& to,
                       int to_first, int channels);

}  // namespace zem
