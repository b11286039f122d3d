#pragma once

#include "zem/layers/cpu/zemplanar.h"

namespace zem {

// Gives every region of values other than 0, joined along rows and columns, a label: 1 more than
// y * w + x of its first element. The background is 0.
class ZEM_API ZEMConnectComponentsLabeling : public ZEMPlanarLayer {
 public:
  static constexpr int kBackground = -1;

  ZEMErrorCode_ Clear() override;

  // `parents` has y * w + x for each element of the foreground and kBackground for the others.
  // Afterwards the former have the number of their region's first element.
  static void JoinRegions(int* parents, int h, int w);

 protected:
  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  void Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) override;
  bool checks_in_shape_pass() const override { return true; }
  void LogGenerateFailure(ZEMErrorCode_ code) const override;

  // The device's rule, also where the processor stands in for it: only values above 0 of the first
  // channel are foreground, and further channels become 0.
  virtual bool only_above_zero() const { return false; }
  void CCL_init(const ZEMBuffFp32Proxy& in, int b, int* parents) const;
  static int CCL_find(int* parents, int i);
  static void CCL_union(int* parents, int a, int b);
  static void CCL_compress(int* parents, int i) { parents[i] = CCL_find(parents, i); }

 private:
  std::vector<int> parents_;
};

}  // namespace zem
