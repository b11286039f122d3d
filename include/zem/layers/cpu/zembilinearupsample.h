#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Resizes every plane with bilinear interpolation. "Bilinearupsampling" multiplies both sizes by a
// factor, "Bilinearupsampling2Size" gives the new size or a factor for each side.
class ZEM_API ZEMBilinearUpsample : public ZEMPlanarLayer {
 public:
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

  // An output row or column lies between two of the input: this much of the second, the rest of
  // the first.
  struct Place {
    int first;
    int second;
    float part;
  };
  static Place PlaceBetween(int index, int in_size, int out_size, bool align_corners);

 protected:
  virtual Place PlaceOf(int index, int in_size, int out_size) const;

  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  void LogGenerateFailure(ZEMErrorCode_ code) const override;

  int obj_width_ = 0;  // 0: the factors count
  int obj_height_ = 0;
  float scale_h_ = 0;
  float scale_w_ = 0;
  bool align_corners_ = true;  // corner pixels meet at their centres, else at their outer edges

 private:
  void ReadTarget(ParamReader& reader);

  std::vector<Place> columns_;
  std::vector<float> rows_;  // two input rows in the output's width
};

}  // namespace zem
