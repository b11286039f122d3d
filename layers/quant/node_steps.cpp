/*
 * Prepares a node's tensors in the types it asks for, then opens its first input for reading and
 * its first output for writing; whichever step fails is logged and ends the work.
 */
#include "layers/quant/node_steps.h"

namespace zem {

ZEMErrorCode_ PrepareNode(ZEMLayer& node, const std::shared_ptr<ZEMRTResource>& rt, bool shape_only,
                          ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                          std::shared_ptr<ZEMBuff>& in, std::shared_ptr<ZEMBuff>& out,
                          const LogPlace& place) {
  const auto failed = [&](const char* what, ZEMErrorCode_ code) {
    ZEM_LOG_AT(kLogError, place, "%s failed, layer name:%s ret:%d", what, node.name().c_str(),
               code);
    return code;
  };
  const ZEMDataType_ from = node.perfer_input_data_type();
  const ZEMDataType_ to = node.CalcRequirementDataType();
  ZEMErrorCode_ code = node.GenerateBlobData(from, to, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) return failed("gen data", code);
  // Here in and out are left as the caller passed them, so they mustn't be used after a call for
  // shapes only.
  if (shape_only) return ZEM_OK;
  code = inputs[0]->GetDataBuff2Read(from, in);
  if (code != ZEM_OK) return failed("gen buff to read", code);
  code = outputs[0]->GetDataBuff2Write(to, out);
  return code == ZEM_OK ? ZEM_OK : failed("gen buff to write", code);
}

ZEMErrorCode_ NoProducer(const ZEMLayer& node, ZEMErrorCode_ code, const LogPlace& place) {
  // A node without inputs is logged with an empty name, because there is no first blob to read.
  ZEM_LOG_AT(kLogError, place, "get the prodocor of %s failed, ret:%d, prodocor_layer:%llu",
             node.input_blobs().empty() ? "" : node.input_blobs()[0].c_str(), code, 0ULL);
  return code;
}

}  // namespace zem
