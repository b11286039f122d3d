#pragma once

#include <optional>
#include <vector>

#include "layers/avx/conv_strips.h"
#include "layers/cpu/rows.h"

namespace zem {

// A deconvolution along one axis.
struct SpreadAxis {
  int kernel;
  int stride;
  int cut;         // outputs that are left out at the beginning
  bool on_canvas;  // the input is the canvas, zeros and all, and not the elements alone
};

// The convolution over a deconvolution's canvas, without the zeros. As in SpreadConvolution,
// outputs that lie a stride apart are a small dense convolution of their own. A few rows of such
// parts are computed into scratch memory and interleaved from there.
class ConvInParts {
 public:
  // `whole` is the convolution over the canvas. Throws std::bad_alloc.
  void Run(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out, const ConvAVXState& whole,
           const SpreadAxis& rows, const SpreadAxis& columns);

 private:
  struct Part {
    ConvForms forms;
    int first_row = -1, first_column = -1;  // of the kernel, which the forms were made for
    ZEMBuffFp32Proxy size;
    std::optional<ConvStrips> strips;  // none under a stride larger than the kernel
  };

  void Prepare(Part& part, int y, int x, const ZEMBuffFp32Proxy& in, const ConvAVXState& whole,
               int most);
  // Rows [first, first + count) of every part.
  void MakeRows(int picture, int first, int count, float* scratch) const;

  ConvForms::Source source_;
  std::vector<Part> parts_;  // row after row
  SpreadAxis rows_ = {}, columns_ = {};
  ZEMBuffFp32Proxy out_;
  const float* bias_ = nullptr;
};

}  // namespace zem
