#pragma once

#include <cstdint>
#include <vector>

#include "zem/core/large_vector.h"
#include "zem/core/zembuff_proxy.h"

namespace zem {

class ZEMConvolution;
class ZEMRTResource;
struct PairRow;

// What the int8 and the uint8 convolution compute: it turns a strip of input rows into pairs
// (layers/quant/pair_sums.h), with a border of zeros, has the sums of each output row made, and
// hands them to the layer's rounding.
class PairConvolution {
 public:
  // `codes` are in the order of the weights file, `bias` has one for each output channel.
  void Load(const ZEMConvolution& layer, int input_channels, const int8_t* codes,
            const int32_t* bias);
  bool loaded() const { return loaded_; }

  // code = sum * output_scale / divisors[channel], with AVX2 where that may be used.
  void Run(ZEMRTResource& rt, const ZEMBuffInt8Proxy& in, const ZEMBuffInt8Proxy& out,
           float output_scale, const float* divisors);
  // code = max(sum, least_sum) * factors[channel] + the output's zero point. Only one group;
  // `factors` is padded to a multiple of 4.
  void Run(ZEMRTResource& rt, const ZEMBuffNhwc4UInt8Proxy& in, const ZEMBuffNhwc4UInt8Proxy& out,
           int32_t least_sum, const float* factors);

 private:
  using SumRow = void (*)(const PairRow& row);

  struct Axis {
    int kernel;
    int stride;
    int dilation;
    int pad;
    int64_t reach() const { return int64_t{dilation} * (kernel - 1); }
  };

  template <class Source, typename Finish>
  void RunStrips(ZEMRTResource& rt, const Source& in, const ZEMBuffProxy& out, SumRow sum_row,
                 Finish finish);

  bool loaded_ = false;
  Axis rows_ = {};
  Axis columns_ = {};
  int groups_ = 1;
  int inputs_ = 0;  // channels of one group
  int outputs_ = 0;
  LargeVector<int32_t> weights_;  // by group, block of output channels, step, channel of the block
  std::vector<int32_t> bias_;     // by group and block
  std::vector<int64_t> offsets_;  // of the steps in the running request's strip
};

}  // namespace zem
