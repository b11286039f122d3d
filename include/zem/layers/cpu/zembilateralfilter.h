#pragma once

#include "zem/layers/cpu/zemeffect.h"

namespace zem {

// Smoothes a map and keeps its steps: the mean of a window, in which values count less the further
// they are from the centre, in place and in value.
class ZEM_API ZEMBilateralFilter : public ZEMEffectLayer {
 public:
  ZEMBilateralFilter() { ZEMBilateralFilter::GetSpaceTable(); }

  virtual float GetColorValue(float a, float b) const;
  virtual float GetSpaceValue(int x1, int y1, int x2, int y2) const;
  // Values are any floats, so their weights have no table.
  virtual ZEMErrorCode_ GetColorTable() { return ZEM_OK; }
  virtual ZEMErrorCode_ GetSpaceTable();

 protected:
  ZEMErrorCode_ ReadParams(ParamReader& reader) override;
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;

 private:
  void ReadTokens(ParamReader& reader);
  float MeanAround(const ZEMBuffFp32Proxy& in, int b, int y, int x) const;
  int table_side() const { return d_ / 2 + 1; }

  int d_ = 5;
  float sigma_color_ = 5;
  float sigma_space_ = 2;
  // Descriptions have these four, but no result depends on them.
  int min_color_ = 0;
  int max_color_ = 100;
  float map_coefficient_ = 100;
  bool use_table_value_ = true;
  std::vector<float> space_table_;  // by distance in rows, then in columns
};

}  // namespace zem
