#pragma once

#include "zem/net/zemmergeablelayer.h"

namespace zem {

// Layers that turn 8-bit codes into fp32 data.

// int8 to fp32. Its scale is that of its producer.
class ZEM_API ZEMDequant : public ZEMLayer, public MergeableLayer {
 public:
  ZEMDequant();
  ~ZEMDequant() override;

  ZEMErrorCode_ ParseLayerScale() override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ perfer_input_data_type() override { return ZEM_INT8; }
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_FP32; }

  // Layers that compute element by element on the floats are taken along: for whoever makes codes
  // of these again, all is a table of 256.
  bool may_make_rows() const override { return !dynamic_quantization_; }
  bool may_take_rows() const override { return false; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

 private:
  class Rows;

  ZEMErrorCode_ Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, Tensors& inputs,
                    Tensors& outputs, Merging& merging);

  std::unique_ptr<Rows> rows_;
};

// uint8 to fp32 pixels with interleaved channels.
class ZEM_API ZEMU8Dequant : public ZEMLayer {
 public:
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ perfer_input_data_type() override { return ZEM_NHWC4_UINT8; }
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_FP32_NHWC; }
  bool is_support_u8_static_quantize() override { return true; }
};

class ZEM_API ZEMDequant_NHWC4_U8_To_NCHW_FP32 : public ZEMLayer, public MergeableLayer {
 public:
  ZEMDequant_NHWC4_U8_To_NCHW_FP32();
  ~ZEMDequant_NHWC4_U8_To_NCHW_FP32() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMDataType_ perfer_input_data_type() override { return ZEM_NHWC4_UINT8; }
  ZEMDataType_ CalcRequirementDataType() override { return ZEM_FP32; }
  bool is_support_u8_static_quantize() override { return true; }

  // As ZEMDequant.
  bool may_make_rows() const override { return true; }
  bool may_take_rows() const override { return false; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

 private:
  class Pixels;

  ZEMErrorCode_ Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, Tensors& inputs,
                    Tensors& outputs, Merging& merging);

  std::unique_ptr<Pixels> pixels_;
};

}  // namespace zem
