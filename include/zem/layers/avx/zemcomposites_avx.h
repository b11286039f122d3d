/*
 * Builds composites around a convolution from AVX inner layers. ConvCompositeAVX sits between a
 * plain composite and its finished class: it makes the convolution and lets the composite take
 * part in merging with its neighbours. A run by itself and a run asked for by a neighbour both end
 * in RunMerged. The finished classes add the makers of their remaining inner layers.
 */
#pragma once

#include "zem/layers/avx/zemclip_avx.h"
#include "zem/layers/avx/zemconvolution_avx.h"
#include "zem/layers/avx/zemprelu_avx.h"
#include "zem/layers/avx/zemrelu_avx.h"
#include "zem/layers/avx/zemscale_avx.h"
#include "zem/layers/avx/zemtorchbn_avx.h"
#include "zem/layers/cpu/zemconvactivation.h"
#include "zem/layers/cpu/zemconvbnscalerelu.h"
#include "zem/layers/cpu/zemmbmsblock.h"
#include "zem/layers/cpu/zempadlayer.h"
#include "zem/layers/cpu/zemseparableconv.h"

// The composites that hold convolutions. They only choose their inner classes.
namespace zem {

// Its convolutions are offered their neighbours' work, inside the composite and around it.
template <class Own, class Plain>
class ConvCompositeAVX : public Plain, public MergeableLayer {
 public:
  // Own is named outright, since typeid(*this) would still give a base class while this
  // constructor runs.
  ConvCompositeAVX() : MergeableLayer(typeid(Own)) {}

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                        ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs) override {
    // Sizes alone need no merging, so the plain composite works them out.
    if (shape_only) return Plain::Forward(rt, true, inputs, outputs);
    // A fresh Merging stands for a run that no neighbour has started, so both entries share one
    // road.
    Merging alone;
    return ForwardMerged(rt, inputs, outputs, alone);
  }

  // Rows leave the composite through its last inner layer, so that one answers. Without a
  // mergeable last layer the answer is no.
  bool may_make_rows() const override {
    const MergeableLayer* last = this->LastMergeable();
    return last && last->may_make_rows();
  }
  // All begin with a convolution.
  bool may_take_rows() const override {
    std::shared_ptr<ZEMLayer> producer;
    // The order around && matters: producer is dereferenced only after FindProducer has returned
    // ZEM_OK. If none is found, the flag is simply false.
    return this->MayTakeRows(
        0, this->FindProducer(0, producer) == ZEM_OK && ZEMPadLayer::AddsZeros(*producer));
  }
  // Sums too are a matter for the last inner layer, with the same no when there is none.
  bool may_take_sums() const override {
    const MergeableLayer* last = this->LastMergeable();
    return last && last->may_take_sums();
  }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, ZEMLayer::Tensors& inputs,
                              ZEMLayer::Tensors& outputs, Merging& merging) override {
    return this->RunMerged(rt, inputs, outputs, merging);
  }

 protected:
  // Base is deduced from the argument, so callers name only Class, which must derive from Base for
  // the assignment to compile. Whatever the pointer held before is released.
  template <class Class, class Base>
  static ZEMErrorCode_ MakeAs(std::shared_ptr<Base>& layer) {
    layer = std::make_shared<Class>();
    return ZEM_OK;
  }
  ZEMErrorCode_ CreateHelperConv(std::shared_ptr<ZEMConvolution>& conv) override {
    return MakeAs<ZEMConvolutionAVX>(conv);
  }
};

class ZEM_API ZEMConvActivationAVX
    : public ConvCompositeAVX<ZEMConvActivationAVX, ZEMConvActivation> {
 protected:
  ZEMErrorCode_ CreateHelperClip(std::shared_ptr<ZEMClip>& clip) override {
    return MakeAs<ZEMClipAVX>(clip);
  }
  ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) override {
    return MakeAs<ZEMPReLUAVX>(prelu);
  }
};

// The batch norm made here holds a scale layer of its own, which ZEMTorchBnAVX picks in
// CreateInnerScale; CreateHelperScale is for the composite's own scale.
class ZEM_API ZEMConvBnScaleReLUAVX
    : public ConvCompositeAVX<ZEMConvBnScaleReLUAVX, ZEMConvBnScaleReLU> {
 protected:
  ZEMErrorCode_ CreateHelperBn(std::shared_ptr<ZEMTorchBn>& bn) override {
    return MakeAs<ZEMTorchBnAVX>(bn);
  }
  ZEMErrorCode_ CreateHelperScale(std::shared_ptr<ZEMScale>& scale) override {
    return MakeAs<ZEMScaleAVX>(scale);
  }
  ZEMErrorCode_ CreateHelperReLU(std::shared_ptr<ZEMReLU>& relu) override {
    return MakeAs<ZEMReLUAVX>(relu);
  }
};

class ZEM_API ZEMSeparableConvAVX : public ConvCompositeAVX<ZEMSeparableConvAVX, ZEMSeparableConv> {
 protected:
  ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) override {
    return MakeAs<ZEMPReLUAVX>(prelu);
  }
  ZEMErrorCode_ CreateHelperClip(std::shared_ptr<ZEMClip>& clip) override {
    return MakeAs<ZEMClipAVX>(clip);
  }
};

class ZEM_API ZEMMBMSBlockAVX : public ConvCompositeAVX<ZEMMBMSBlockAVX, ZEMMBMSBlock> {
 protected:
  ZEMErrorCode_ CreateHelperPReLU(std::shared_ptr<ZEMPReLU>& prelu) override {
    return MakeAs<ZEMPReLUAVX>(prelu);
  }
};

}  // namespace zem
