#pragma once

#include "d3d/layers/effect_d3d.h"
#include "zem/layers/cpu/zemlut.h"

namespace zem {

// A level of 100 is 1.
struct Levels {
  float beauty;
  float whitening;
};

// The table stays bytes in both modes: they stand for byte / 255, and four times as many of them
// fit a cache.
struct DeviceParamLut : DeviceParam {
  ConstantBuffer matrix_buffer;
  Ref<ID3D11ShaderResourceView> table_srv;
};

// What the two layers with a colour table share.
template <class State, int N, const ShaderTable* kShaders>
class ZEMLutFormD3D : public ZEMLayerD3DWithShaderMap<ZEMLut, State, N, kShaders> {
 protected:
  Levels levels() const { return {this->beauty_level_ / 100.0f, this->whitening_level_ / 100.0f}; }
  // Null when there is none, or one so large that programs couldn't count its entries.
  const uint32_t* table() const {
    constexpr int kLongestSide = 16384;
    return this->table_size_ > 0 && this->table_size_ <= kLongestSide ? this->table_.get()
                                                                      : nullptr;
  }
};

}  // namespace zem
