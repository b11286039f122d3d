/*
 * Replaces the four inner loops of ZEMEinsum and inherits the rest. Each loop reads two operands
 * as a Walk directs and writes through out.
 */
#pragma once

#include "zem/layers/cpu/zemeinsum.h"

namespace zem {

class ZEM_API ZEMEinsumAVX : public ZEMEinsum {
 public:
  void InnerProcess_ZS(const float* a, const float* b, const Walk& walk, float* out) override;
  void InnerProcess_SS(const float* a, const float* b, const Walk& walk, float* out) override;
  void InnerProcess_ZMSM(const float* a, const float* b, const Walk& walk, float* out) override;
  void InnerProcess_SMSM(const float* a, const float* b, const Walk& walk, float* out) override;

 protected:
  LogPlace log_place() const override;
};

}  // namespace zem
