#pragma once

#include <memory>

#include "zem/net/zemlayerreg.h"

namespace zem {

template <class Layer>
std::shared_ptr<ZEMLayer> MakeLayer() {
  return std::make_shared<Layer>();
}

// A row of a layer folder's table (layers/*/register_*.cpp). A net whose layer has fewer inputs or
// outputs than the row says doesn't load.
struct LayerRow {
  ZEMRunningMode_ mode;
  int least_inputs;
  int least_outputs;
  const char* types[4];
  std::shared_ptr<ZEMLayer> (*make)();
};

// Called by every folder's register function, which RegisterAllLayers calls.
void RegisterLayerRows(const LayerRow* rows, size_t count);

template <size_t N>
void RegisterLayerRows(const LayerRow (&rows)[N]) {
  RegisterLayerRows(rows, N);
}

void RegisterCpuLayers();
void RegisterQuantLayers();
void RegisterAvxLayers();
void RegisterD3dLayers();
void RegisterBlockedLayers();

}  // namespace zem
