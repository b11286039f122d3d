#pragma once

#include "zem/config/instruction_sets.h"
#include "zem/config/zemdevinfo.h"

namespace zem {

// A family of kernels is a record of function pointers with one constant instance for each vector
// type: kAvx, kFma and, where 16 lanes give the bits of 8, kAvx512. This picks the fastest that may
// run. The caller has asked UseAvx2().
template <class Family>
const Family& GetKernels() {
  if constexpr (requires { &Family::kAvx512; }) {
    if (UseAvx512()) return Family::kAvx512;
  }
  return ZEMDevInfo::IsSupportFMAInner() ? Family::kFma : Family::kAvx;
}

}  // namespace zem
