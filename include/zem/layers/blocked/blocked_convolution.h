#pragma once

#include "zem/layers/blocked/blocked_forms.h"
#include "zem/layers/cpu/zemconvactivation.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {

struct BlockedConvParam;
template <int kLanes>
class BlockedConvAccelerator;

// What a composite asks of its convolution.
struct ConvEpilogue {
  int32_t type = 0;  // an Activation::Type
  std::vector<float> slopes = {};
  float min = 0, max = 0;
};

// Leaves the work to an accelerator, which SyncParamToDev chooses by the layer's shape.
template <int kLanes>
class ZEM_API BlockedConvolution : public BlockedForm<kLanes, ZEMConvolution>,
                                   public MergeableLayer {
 public:
  // A class that names itself takes over the activation layer behind it.
  explicit BlockedConvolution(const std::type_info& own_class = typeid(void));
  ~BlockedConvolution() override;

  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                           const ZEMLayer::Tensors& inputs,
                                           ZEMLayer::Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;

  bool may_make_rows() const override { return false; }
  bool may_take_rows() const override { return false; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, ZEMLayer::Tensors& inputs,
                              ZEMLayer::Tensors& outputs, Merging& merging) override;

  // For the next SyncParamToDev. From the second on, only the slopes count.
  void set_epilogue(ConvEpilogue epilogue) { epilogue_ = std::move(epilogue); }

 protected:
  using Accelerator = BlockedConvAccelerator<kLanes>;

  // Null when none fits.
  virtual std::shared_ptr<Accelerator> MakeAccelerator(const BlockedConvParam& param) const = 0;
  virtual void LogNoAccelerator() const = 0;
  virtual void LogInitFailure(ZEMErrorCode_ code) const;

  bool LeavesToParent(const ZEMLayer::Tensors& inputs,
                      const ZEMLayer::Tensors& outputs) const override;
  ZEMErrorCode_ ForwardOnPlanes(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs) override;
  ZEMErrorCode_ CheckBlocked(bool shape_only, const ZEMLayer::Tensors& inputs) override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override;

  void KeepWeight() const override;

  BlockedConvParam PresentParam() const;
  Accelerator* accelerator() const { return accelerator_.get(); }

 private:
  ZEMErrorCode_ CheckSlopes() const;
  void DropWeight();

  std::shared_ptr<Accelerator> accelerator_;
  ConvEpilogue epilogue_;
  std::unique_ptr<BlockedConvParam> param_;
  mutable bool keeps_weight_ = false;
};

// Its activation, which may also be "ReLU", is the convolution's epilogue. CreateHelperConv makes a
// BlockedConvolution of the same lanes.
template <int kLanes>
class ZEM_API BlockedConvActivation : public ZEMConvActivation {
 public:
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource>, bool, Tensors&) override {
    return ZEM_NOT_SUPPORTED;
  }
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  bool support_inplace() override { return false; }
  ZEMDataType_ perfer_input_data_type() override { return BlockedType(kLanes); }

 protected:
  virtual ConvEpilogue Epilogue() const;
};

}  // namespace zem
