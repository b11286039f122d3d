#pragma once

#include <memory>
#include <vector>

#include "zem/config/instruction_sets.h"
#include "zem/layers/avx/zembilinearupsample_avx.h"
#include "zem/layers/avx/zemconcat_avx.h"
#include "zem/layers/avx/zemeltwise_avx.h"
#include "zem/layers/cpu/zemprelu.h"
#include "zem/layers/cpu/zemsoftmax.h"

// What the layers of the channel-blocked modes share, for 4, 8 and 16 lanes. A mode's own class
// derives from one of these and brings its log texts.
namespace zem {

struct Between;

constexpr ZEMDataType_ BlockedType(int lanes) {
  return lanes == 4 ? ZEM_FP32_NC4HW4 : lanes == 8 ? ZEM_FP32_NC8X : ZEM_FP32_NC16X;
}

// Parameters, checks and sizes stay the plain class's, which also runs, on planes, wherever the
// kernels may not.
template <int kLanes, class Plain>
class ZEM_API BlockedForm : public Plain {
 public:
  using Tensors = ZEMLayer::Tensors;
  static constexpr ZEMDataType_ kType = BlockedType(kLanes);

  ZEMDataType_ perfer_input_data_type() override {
    return this->stays_in_planes_ ? ZEM_FP32 : kType;
  }
  bool support_inplace() override { return false; }

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override try {
    if (!UseBlocks(kType) || LeavesToParent(inputs, outputs)) {
      return ForwardOnPlanes(std::move(rt), shape_only, inputs, outputs);
    }
    ZEMErrorCode_ code = CheckBlocked(shape_only, inputs);
    if (code != ZEM_OK) return code;
    if (this->stays_in_planes_) return ForwardOnPlanes(std::move(rt), shape_only, inputs, outputs);
    const ZEMDataType_ type =
        this->reads_planes_ && !inputs[0]->IsDataTypeValid(kType) ? ZEM_FP32 : kType;
    code = this->GenerateBlobData(type, kType, rt, shape_only, inputs, outputs);
    if (code != ZEM_OK) LogGenerateFailure(code);
    if (code != ZEM_OK || shape_only) return code;

    std::shared_ptr<ZEMBuff> buff;  // the tensors keep them
    buffs_.clear();
    for (const std::shared_ptr<ZEMTensor>& input : inputs) {
      code = input->GetDataBuff2Read(type, buff);
      if (code != ZEM_OK) return Failed("get data buff to read failed", code);
      buffs_.push_back(buff.get());
    }
    code = outputs[0]->GetDataBuff2Write(kType, buff);
    if (code != ZEM_OK) return Failed("get data buff to write failed", code);
    return ComputeBlocks(*rt, buffs_, *buff);
  } catch (const std::bad_alloc&) {
    return Failed("no memory for scratch or packed weights", ZEM_ALLOC_FAILED);
  }

 protected:
  using Buffs = std::vector<ZEMBuff*>;

  virtual LogPlace log_place() const = 0;
  virtual void LogGenerateFailure(ZEMErrorCode_) const {
    ZEM_LOG_AT(kLogError, log_place(), "generate data failed, layer_name:%s", this->name_.c_str());
  }
  virtual bool LeavesToParent(const Tensors& /*inputs*/, const Tensors& /*outputs*/) const {
    return false;
  }
  virtual ZEMErrorCode_ ForwardOnPlanes(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                        Tensors& inputs, Tensors& outputs) {
    return Plain::Forward(std::move(rt), shape_only, inputs, outputs);
  }
  // Asked before anything is written. It logs what doesn't fit.
  virtual ZEMErrorCode_ CheckBlocked(bool /*shape_only*/, const Tensors& /*inputs*/) {
    return ZEM_OK;
  }
  // May throw std::bad_alloc.
  virtual ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const Buffs& in, ZEMBuff& out) = 0;

  ZEMErrorCode_ Failed(const char* text, ZEMErrorCode_ code) const {
    ZEM_LOG_AT(kLogError, log_place(), "%s", text);
    return code;
  }

 private:
  Buffs buffs_;  // of the running Forward, kept for its memory
};

// Two inputs, of which one may have one channel, one pixel, or both.
template <int kLanes>
class ZEM_API BlockedEltwise : public BlockedForm<kLanes, ZEMEltwiseAVX> {
 public:
  BlockedEltwise() { this->follows_planes_ = true; }

 protected:
  // How the log lines of refused inputs begin.
  virtual const char* log_prefix() const = 0;

  ZEMErrorCode_ CheckBlocked(bool shape_only, const ZEMLayer::Tensors& inputs) override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override;
};

// Along the channels; other axes are the parent's.
template <int kLanes>
class ZEM_API BlockedConcat : public BlockedForm<kLanes, ZEMConcatAVX> {
 public:
  BlockedConcat() { this->follows_planes_ = true; }

 protected:
  bool joins_blocks() const { return this->axis_ == 1 && UseBlocks(this->kType); }
  void LogUnequalSize(const ZEMLayer::Tensors& inputs, int index) const override;

  bool LeavesToParent(const ZEMLayer::Tensors& inputs,
                      const ZEMLayer::Tensors& outputs) const override;
  ZEMErrorCode_ CheckBlocked(bool, const ZEMLayer::Tensors& inputs) override {
    return this->CheckInputs(inputs);
  }
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override;
};

template <int kLanes>
class ZEM_API BlockedPReLU : public BlockedForm<kLanes, ZEMPReLU> {
 protected:
  // Which refuses too few slopes.
  bool LeavesToParent(const ZEMLayer::Tensors& inputs, const ZEMLayer::Tensors&) const override {
    return this->CheckInput(inputs[0]->dim()) != ZEM_OK;
  }
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override {
    Rectify(rt, *in[0], out);
    return ZEM_OK;
  }
  void Rectify(ZEMRTResource& rt, ZEMBuff& in, ZEMBuff& out) const;
};

template <int kLanes>
class ZEM_API BlockedSoftmax : public BlockedForm<kLanes, ZEMSoftmax> {
 protected:
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override;
};

template <int kLanes>
class ZEM_API BlockedBilinear : public BlockedForm<kLanes, ZEMBilinearUpsampleAVX> {
 public:
  BlockedBilinear();
  ~BlockedBilinear() override;

 protected:
  // The plain layer's places and bits, on planes too.
  using Place = ZEMBilinearUpsample::Place;
  Place PlaceOf(int index, int in_size, int out_size) const override {
    return ZEMBilinearUpsample::PlaceOf(index, in_size, out_size);
  }
  bool may_fuse() const override { return false; }
  ZEMErrorCode_ CheckBlocked(bool shape_only, const ZEMLayer::Tensors& inputs) override;
  ZEMErrorCode_ ComputeBlocks(ZEMRTResource& rt, const std::vector<ZEMBuff*>& in,
                              ZEMBuff& out) override;

 private:
  std::vector<Between> places_;  // of the rows, then of the columns; kept for its memory
};

}  // namespace zem
