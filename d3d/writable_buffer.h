#pragma once

#include "d3d/zemfunction_d3d.h"
#include "zem/core/zemlog.h"

namespace zem {

// A typed buffer that programs read and write, and that follows its size: nets meet other frames.
class WritableBuffer {
 public:
  // Keeps a buffer that has `count` elements; a new one holds `data`, or 0. False, and a log line
  // in the name of `place`, when it can't be made.
  bool Fit(ID3D11Device* device, int64_t count, ZEMDataType_ type, const LogPlace& place,
           const void* data = nullptr);
  void Release() { *this = {}; }

  // Null after a failure.
  ID3D11Buffer* buffer() const { return buffer_; }
  ID3D11UnorderedAccessView* view() const { return view_; }

 private:
  Ref<ID3D11Buffer> buffer_;
  Ref<ID3D11UnorderedAccessView> view_;
};

}  // namespace zem
