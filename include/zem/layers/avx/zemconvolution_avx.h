/*
 * Runs a convolution with AVX routines and lets it merge with neighbouring layers. Forward brings
 * a shape_only flag and ForwardMerged a Merging; Run takes both. Between runs, what the class adds
 * to the plain layer lives behind kept_.
 */
#pragma once

#include "zem/layers/cpu/zemconvolution.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {

struct ConvAVXState;
struct ConvForms;
struct ConvGeometry;

// Every run asks the table of layers/avx/conv_rules.cpp for the routine that fits its frame.
class ZEM_API ZEMConvolutionAVX : public ZEMConvolution, public MergeableLayer {
 public:
  ZEMConvolutionAVX();
  // Defined out of line because Kept is incomplete here, and unique_ptr needs the full type to
  // delete it.
  ~ZEMConvolutionAVX() override;

  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ Clear() override;

  bool may_make_rows() const override;
  bool may_take_rows() const override;
  bool may_take_sums() const override { return true; }
  ZEMErrorCode_ ForwardMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                              Tensors& outputs, Merging& merging) override;

  // ConvGeometry is only declared in this header, so a caller must include its definition first.
  ConvGeometry geometry() const;

 protected:
  void KeepWeight() const override;

 private:
  friend class ZEMDeconvolutionAVX;  // runs the kernel in parts
  struct Kept;

  bool TakesPlainRoad(const ZEMTensor& input) const;
  ZEMErrorCode_ Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, Tensors& inputs,
                    Tensors& outputs, Merging& merging);
  ConvAVXState StateFor(ZEMRTResource& rt, const ConvGeometry& geometry, int inputs);
  void RunRoutine(const std::shared_ptr<ZEMRTResource>& rt, ZEMBuffFp32Proxy in,
                  ZEMBuffFp32Proxy out, Merging& merging);
  void DropWeight();

  std::unique_ptr<Kept> kept_;
};

}  // namespace zem
