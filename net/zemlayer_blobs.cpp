// How layers prepare their blobs for a forward pass.

#define ZEM_LOG_FILE "zem_net_parse"

#include "net/open_buffs.h"
#include "zem/config/instruction_sets.h"
#include "zem/net/zemlayer.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLayer";

}  // namespace

// Blocks are taken only in the very type that FollowInput settled on. Planes are a separate
// question, answered by reads_planes_, so a layer that follows blocks can still take planes. With
// followed_type_ at ZEM_FP32_NC4HW4, an offer of ZEM_FP32_NC8X is declined and the preferred type
// comes back.
ZEMDataType_ ZEMLayer::InputTypeFor(ZEMDataType_ offered) {
  const bool taken = offered == ZEM_FP32 ? reads_planes_ : offered == followed_type_;
  return taken ? offered : perfer_input_data_type();
}

// ZEMNet::IndexBlobs calls this with the one type in which the inputs come. Both fields are set
// anew on each call, and ZEM_FP32 in followed_type_ means that no blocks are followed, which
// StaysInBlocks tests first.
void ZEMLayer::FollowInput(ZEMDataType_ type) {
  stays_in_planes_ = follows_planes_ && type == ZEM_FP32;
  constexpr DataTypeSet kBlocked = {ZEM_FP32_NC4HW4, ZEM_FP32_NC8X, ZEM_FP32_NC16X};
  const bool follows = follows_blocks_ && perfer_input_data_type() == ZEM_FP32;
  followed_type_ = follows && kBlocked.has(type) ? type : ZEM_FP32;
}

// A producer that had to leave its work to its plain parent has made planes after all.
bool ZEMLayer::StaysInBlocks(const ZEMTensor& input) const {
  return followed_type_ != ZEM_FP32 && input.IsDataTypeValid(followed_type_) &&
         UseBlocks(followed_type_);
}

// Stops at the first failure and hands its code back; the tensors prepared before it stay as they
// are.
ZEMErrorCode_ ZEMLayer::GenerateBlobData(ZEMDataType_ in_type, ZEMDataType_ out_type,
                                         std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                         Tensors& inputs, Tensors& outputs) {
  const auto failed = [this](const char* what, ZEMErrorCode_ code) {
    ZEM_LOG(kLogError, kTag, "%s, layer name: %s", what, name_.c_str());
    return code;
  };
  // Inputs come first because the output dimensions are worked out from them.
  for (const std::shared_ptr<ZEMTensor>& input : inputs) {
    const ZEMErrorCode_ code = input->GenerateData(rt, in_type, !shape_only, false);
    if (code != ZEM_OK) return failed("generate data failed", code);
  }
  for (size_t i = 0; i < outputs.size(); ++i) {
    ZEMBlobDimension_ dim = {};
    ZEMErrorCode_ code = GetOutputblobDimension(static_cast<int>(i), dim, inputs);
    if (code != ZEM_OK) return failed("GetOutputblobDimension failed", code);
    // The dimension is set before GenerateData, whose arguments don't tell it the size of the
    // output.
    code = outputs[i]->SetDimension(dim.n, dim.w, dim.h, dim.c);
    if (code != ZEM_OK) return failed("set dimension failed", code);
    code = outputs[i]->GenerateData(rt, out_type, false, false);
    if (code != ZEM_OK) return failed("generate data failed", code);
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMLayer::GenerateBlobData(ZEMDataType_ type, std::shared_ptr<ZEMRTResource> rt,
                                         bool shape_only, Tensors& inputs, Tensors& outputs) {
  return GenerateBlobData(type, type, std::move(rt), shape_only, inputs, outputs);
}

// Only the first input and the first output are opened, so both lists need at least one tensor.
// With shape_only the two buffers are left untouched, and the caller must not count on them.
ZEMErrorCode_ ZEMLayer::GenerateOutputBlobDataForSameShape(std::shared_ptr<ZEMRTResource>& rt,
                                                           bool shape_only, ZEMDataType_ type,
                                                           Tensors& inputs, Tensors& outputs,
                                                           std::shared_ptr<ZEMBuff>& in_buff,
                                                           std::shared_ptr<ZEMBuff>& out_buff) {
  const ZEMErrorCode_ code = GenerateBlobData(type, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate data failed, layer name: %s", name_.c_str());
    return code;
  }
  if (shape_only) return ZEM_OK;
  return OpenBuffs(type, *inputs[0], *outputs[0], in_buff, out_buff, kTag);
}

// The one tensor is input and output at once, so no output dimension is asked for: the shape stays
// that of the input.
ZEMErrorCode_ ZEMLayer::GenerateOutputBlobDataForSameShapeInplaceMode(
    std::shared_ptr<ZEMRTResource>& rt, bool shape_only, ZEMDataType_ type, Tensors& tensors,
    std::shared_ptr<ZEMBuff>& buff) {
  const ZEMErrorCode_ code = tensors[0]->GenerateData(rt, type, !shape_only, false);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate bot data failed, layer_name:%s,to type:%d, ret:%d",
            name_.c_str(), type, code);
    return code;
  }
  if (shape_only) return ZEM_OK;
  return OpenToWrite(type, *tensors[0], buff, kTag);
}

}  // namespace zem
