#include "net/layer_table.h"
#include "zem/layers/cpu/zeminput.h"

namespace zem {
namespace {

constexpr ZEMRunningMode_ C = ZEMRUNNINGMODE_C;

// Running mode, least inputs, least outputs, type strings, class.
const LayerRow kRows[] = {
    {C, 0, 1, {"Input"}, MakeLayer<ZEMInput>},
};

}  // namespace

void RegisterCpuLayers() { RegisterLayerRows(kRows); }

}  // namespace zem
