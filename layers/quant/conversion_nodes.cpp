/*
 * Makes the layers that convert between floats and codes, and the uint8 counterparts of layers
 * that merely move values. One table ties each conversion to its type name and its maker, so the
 * name that is looked up and the type set on a new node agree. Counterparts are chosen by the
 * exact class of the plain layer and built from it.
 */
#include "net/conversion_nodes.h"

#include <typeinfo>

#include "net/layer_table.h"
#include "zem/layers/avx/zemconcat_avx.h"
#include "zem/layers/avx/zemnearestupsample_avx.h"
#include "zem/layers/quant/zemconcat_nhwc4_uint8.h"
#include "zem/layers/quant/zemdequant.h"
#include "zem/layers/quant/zemnearestupsample_nhwc4_uint8.h"
#include "zem/layers/quant/zemquant.h"

namespace zem {
namespace {

struct Node {
  const char* type;
  std::shared_ptr<ZEMLayer> (*make)();
};

// In the order of Conversion.
constexpr Node kNodes[] = {
    {"Quant", MakeLayer<ZEMQuant>},
    {"Dequant", MakeLayer<ZEMDequant>},
    // Its text says the layouts in the order of its twin below, though it goes the other way.
    {"QUANT_NHWC4_U8_TO_NCHW_FP32", MakeLayer<ZEMQuant_NCHW_FP32_To_NHWC4_U8>},
    {"DEQUANT_NHWC4_U8_TO_NCHW_FP32", MakeLayer<ZEMDequant_NHWC4_U8_To_NCHW_FP32>},
    {"U8Quant", MakeLayer<ZEMU8Quant>},
    {"U8Dequant", MakeLayer<ZEMU8Dequant>},
};

// The enum's value is the index, so a new conversion needs its entry at the same position in
// kNodes.
const Node& NodeFor(Conversion conversion) { return kNodes[static_cast<int>(conversion)]; }

}  // namespace

const char* ConversionTypeName(Conversion conversion) { return NodeFor(conversion).type; }

std::shared_ptr<ZEMLayer> MakeConversionNode(Conversion conversion) {
  const Node& node = NodeFor(conversion);
  std::shared_ptr<ZEMLayer> layer = node.make();
  layer->set_layer_type(node.type);
  layer->set_least_blobs(1, 1);
  return layer;
}

// Null means that the layer has no uint8 counterpart. Concatenations can get null too, when the
// new layer reports that it doesn't fit.
std::shared_ptr<ZEMLayer> MakeUint8MoveLayer(const ZEMLayer& plain) {
  // Classes that derive from these may compute anything.
  const std::type_info& type = typeid(plain);
  if (type == typeid(ZEMConcat) || type == typeid(ZEMConcatAVX)) {
    const auto moves = std::make_shared<ZEMConcatNhwc4UInt8>(static_cast<const ZEMConcat&>(plain));
    return moves->fits() ? moves : nullptr;
  }
  if (type == typeid(ZEMNearestUpsample) || type == typeid(ZEMNearestUpsampleAVX)) {
    return std::make_shared<ZEMNearestUpsampleNhwc4UInt8>(
        static_cast<const ZEMNearestUpsample&>(plain));
  }
  return nullptr;
}

}  // namespace zem
