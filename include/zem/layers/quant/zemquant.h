#pragma once

#include "zem/net/zemmergeablelayer.h"

namespace zem {

// Layers that turn fp32 data into 8-bit codes.

// fp32 to int8. Its scale is that of its producer or, in dynamic nets, measured in every request.
class ZEM_API ZEMQuant : public ZEMLayer, public MergeableLayer {
 public:
  ZEMQuant();
  ZEMErrorCode_ ParseLayerScale() override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ perfer_input_data_type() override { return ZEM_FP32; }
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_INT8; }

  // Codes that only got a border are handed on as they are.
  bool may_make_rows() const override;
  bool may_take_rows() const override;
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;
};

// fp32 pixels with interleaved channels to uint8.
class ZEM_API ZEMU8Quant : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ perfer_input_data_type() override { return ZEM_FP32_NHWC; }
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_NHWC4_UINT8; }
  bool is_support_u8_static_quantize() override { return true; }
};

class ZEM_API ZEMQuant_NCHW_FP32_To_NHWC4_U8 : public ZEMLayer, public MergeableLayer {
 public:
  ZEMQuant_NCHW_FP32_To_NHWC4_U8() : MergeableLayer(typeid(ZEMQuant_NCHW_FP32_To_NHWC4_U8)) {}

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_NHWC4_UINT8; }
  bool is_support_u8_static_quantize() override { return true; }

  bool may_make_rows() const override { return false; }
  bool may_take_rows() const override { return true; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;
};

}  // namespace zem
