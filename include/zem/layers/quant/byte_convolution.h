#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "zem/core/large_vector.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

class CodeRows;
class CodeTable;
class ZEMConvolution;
class ZEMRTResource;
struct ByteBlock;
struct ByteConvKernels;

// The 8-bit convolutions' road with AVX2 and better: it packs the weights for the kernels of
// layers/avx/kernels/byte_conv.h, and feeds them bordered strips of the input, in bands of rows.
class ByteConvolution {
 public:
  ByteConvolution();
  ByteConvolution(ByteConvolution&&) noexcept;
  ByteConvolution& operator=(ByteConvolution&&) noexcept;
  ~ByteConvolution();

  // What the layer holds. The arrays have one entry for each output channel, and outlive the run.
  struct Source {
    const ZEMConvolution& layer;
    int inputs;
    const int8_t* codes;  // in the order of the weights file
    const int32_t* bias;
    const float* scales;
    int zero_point;          // of a uint8 input; kInt8 for int8
    float output_scale = 0;  // of int8
  };
  static constexpr int kInt8 = -1;

  // Whether this processor, as it may be used now, has a kernel for the layer. Packs the weights
  // unless they are packed for that kernel. Throws std::bad_alloc, as the runs do.
  bool Prepare(const Source& source);

  // Both need a Prepare that has just answered true. The codes are those of PairConvolution, except
  // that uint8 layers add their products in pairs of 16 bits, and round halves to even. `tables`,
  // which may be null, map the codes of rows that have just been written. Unless `before` is null,
  // the input isn't written yet, and the layer is depthwise, or 1x1 without a stride or a border.
  void Run(ZEMRTResource& rt, const Source& source, const ZEMBuffInt8Proxy& in,
           const ZEMBuffInt8Proxy& out, const std::vector<CodeTable>* tables,
           const CodeRows* before);
  void Run(ZEMRTResource& rt, const Source& source, const ZEMBuffNhwc4UInt8Proxy& in,
           const ZEMBuffNhwc4UInt8Proxy& out, int32_t least_sum);
  // In place of an int8 run: null unless planes are convolved one by one, so that the next layer
  // can have any rows computed while it reads them.
  const CodeRows* LeaveRows(const Source& source, const ZEMBuffInt8Proxy& in,
                            const ZEMBuffInt8Proxy& out, const std::vector<CodeTable>* tables,
                            const CodeRows* before);

 private:
  struct Strips;
  class Planes;

  void PackPanels(const Source& source);
  void FindFactors(const Source& source);
  void FindBorderErrors(const Source& source);
  // The block's fields that don't depend on the strip.
  ByteBlock BlockOf(const ZEMConvolution& layer, const ZEMBuffProxy& out, int64_t column,
                    int64_t row, int64_t next_four);
  void SumWithMendedBorder(const ZEMConvolution& layer, const ZEMBuffProxy& in, int first,
                           const ByteBlock& strip, int32_t* bias) const;

  std::unique_ptr<Planes> planes_;
  // That the rest was made for.
  const ByteConvKernels* kernels_ = nullptr;
  float output_scale_ = 0;
  int fours_ = 0;  // of input channels
  LargeVector<int8_t> weight_packed_;
  std::vector<int> order_;  // of the steps of each tile
  std::vector<int> exact_;
  std::vector<int32_t> bias_adjusted_;
  std::vector<float> scales_;
  std::vector<float> factors_;
  // For each place of the kernel, what a bias must gain where that place lies in the border: there
  // a zero point above 128 can saturate pairs. Empty where it never does.
  std::vector<int32_t> border_errors_;
  std::vector<int64_t> offsets_;         // of the steps in order_
  std::array<int64_t, 3> strides_ = {};  // of the strips that those are for
};

}  // namespace zem
