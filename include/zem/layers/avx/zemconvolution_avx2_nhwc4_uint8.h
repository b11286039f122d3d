#pragma once

#include "zem/layers/quant/byte_convolution.h"
#include "zem/layers/quant/zemconvrelu_nhwc4_uint8.h"

namespace zem {

// Products are added in pairs of input channels, which saturate at 16 bits: weights within +-64
// never get there. Halves go to the even code.
template <class Plain>
class ZEM_API Uint8ConvolutionAVX2 : public Plain {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                        ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs) override;

 protected:
  void ComputeCodes(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in,
                    const ZEMBuffNhwc4UInt8Proxy& out) override;

 private:
  ByteConvolution::Source source() const;

  ByteConvolution bytes_;
};

extern template class Uint8ConvolutionAVX2<ZEMConvolutionNhwc4UInt8>;
extern template class Uint8ConvolutionAVX2<ZEMConvReluNhwc4UInt8>;

class ZEM_API ZEMConvolutionAVX2Nhwc4UInt8 : public Uint8ConvolutionAVX2<ZEMConvolutionNhwc4UInt8> {
 protected:
  LogPlace log_place() const override;
};

class ZEM_API ZEMConvReluAVX2Nhwc4UInt8 : public Uint8ConvolutionAVX2<ZEMConvReluNhwc4UInt8> {
 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
