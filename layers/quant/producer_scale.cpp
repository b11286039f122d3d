/*
 * Looks up the producer of a node's first input and sets the scale it has for that blob as the
 * node's input and output scale alike.
 */
#include "layers/quant/producer_scale.h"

#include "zem/net/zemnet.h"

namespace zem {

ZEMErrorCode_ TakeProducerScale(ZEMLayer& node, LogPlace place) {
  if (node.input_blobs().empty()) return ZEM_FAILED;
  const std::string& blob = node.input_blobs()[0];
  const std::shared_ptr<ZEMNet> net = node.net();
  std::shared_ptr<ZEMLayer> producer;
  // A node without a net fails like one whose producer isn't found.
  const ZEMErrorCode_ code = net ? net->GetProducor(blob, producer) : ZEM_FAILED;
  if (code != ZEM_OK) {
    ZEM_LOG_AT(kLogError, place, "get the prodocor of %s failed, ret:%d, prodocor_layer:%llu",
               blob.c_str(), code, 0ULL);
    return code;
  }
  const float scale = producer->OutputScaleOf(blob);
  node.set_input_scale({scale});
  node.set_output_scale({scale});
  return ZEM_OK;
}

}  // namespace zem
