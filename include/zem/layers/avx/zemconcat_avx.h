#pragma once

#include "zem/layers/cpu/zemconcat.h"

namespace zem {

// What doesn't lie in its place yet is copied by the threads that hold its rows.
class ZEM_API ZEMConcatAVX : public ZEMConcat {
 protected:
  void Copy(ZEMRTResource& rt, const Planes& to, const Planes& from) const override;
};

}  // namespace zem
