#pragma once

#include <array>
#include <vector>

#include "zem/core/zembuff_proxy.h"
#include "zem/layers/quant/rounding.h"
#include "zem/net/zemlayer.h"

namespace zem {

// The second base of int8 layers, for those that compute in floats: it has fp32 shadows of their
// tensors. These lie in the shared work space, so they last for one Forward, in which nobody else
// may ask for it.
class ZEM_API ZEMLayerINT8 {
 protected:
  // Shadows in the sizes of all inputs and of the first output, laid out as fp32 buffers are.
  void GenerateFp32Data(ZEMRTResource& rt, const ZEMLayer::Tensors& inputs,
                        const ZEMLayer::Tensors& outputs);
  ZEMErrorCode_ DequantizeInputs(ZEMRTResource& rt, const ZEMLayer& layer,
                                 const ZEMLayer::Tensors& inputs);
  ZEMErrorCode_ QuantizeOutputs(ZEMRTResource& rt, const ZEMLayer& layer,
                                const ZEMLayer::Tensors& outputs);

  // A whole Forward of a layer whose inputs have been checked: compute() makes fp32_output_ of
  // fp32_inputs_ and answers a code.
  template <typename Compute>
  ZEMErrorCode_ ForwardInFp32(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                              bool shape_only, ZEMLayer::Tensors& inputs,
                              ZEMLayer::Tensors& outputs, const LogPlace& place, Compute compute) {
    ZEMErrorCode_ code = EnterFp32(layer, rt, shape_only, inputs, outputs, place);
    if (code != ZEM_OK || shape_only) return code;
    code = compute();
    return code == ZEM_OK ? LeaveFp32(layer, *rt, outputs, place) : code;
  }

  // Checks that the table has all scales, and prepares the tensors.
  ZEMErrorCode_ PrepareInt8(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                            bool shape_only, ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                            const LogPlace& place);

  std::vector<ZEMBuffFp32Proxy> fp32_inputs_;
  ZEMBuffFp32Proxy fp32_output_;

 private:
  ZEMErrorCode_ EnterFp32(ZEMLayer& layer, const std::shared_ptr<ZEMRTResource>& rt,
                          bool shape_only, ZEMLayer::Tensors& inputs, ZEMLayer::Tensors& outputs,
                          const LogPlace& place);
  ZEMErrorCode_ LeaveFp32(ZEMLayer& layer, ZEMRTResource& rt, const ZEMLayer::Tensors& outputs,
                          const LogPlace& place);
};

// The int8 form of a plain class.
template <class Plain>
class ZEM_API Int8Form : public Plain, public ZEMLayerINT8 {
 public:
  Int8Form() { this->is_int8_layer_ = true; }
  ZEMDataType_ perfer_input_data_type() override { return ZEM_INT8; }
};

struct CodeRun;

// What each of the 256 codes becomes. Its functions serve uint8 codes as well, which are bytes too.
class ZEM_API CodeTable {
 public:
  static constexpr int kSize = 256;

  // row(values) replaces kSize floats by their results.
  template <typename Row>
  CodeTable(float input_scale, float output_scale, Row row) {
    float values[kSize];
    for (int i = 0; i < kSize; ++i) values[i] = static_cast<int8_t>(i) / input_scale;
    row(values);
    Fill(values, output_scale);
  }
  explicit CodeTable(const std::array<int8_t, kSize>& codes) : codes_(codes) { FindLimits(); }

  bool operator==(const CodeTable& other) const { return codes_ == other.codes_; }

  // In place too.
  void Map(const int8_t* in, int8_t* out, int64_t count) const;
  void MapRows(const CodeRun& run) const;

  // Many tables do no more than limit the codes; null for others.
  const CodeLimits* limits() const { return only_limits_ ? &limits_ : nullptr; }
  bool changes_nothing() const {
    return only_limits_ && limits_.least == -128 && limits_.most == 127;
  }

 private:
  void Fill(const float* values, float scale);
  void FindLimits();

  std::array<int8_t, kSize> codes_;  // by the code's byte
  CodeLimits limits_;
  bool only_limits_ = false;
};

// One table serves all channels, else each has its own; the views' first is number `channel`. In
// place both views are the same. The rows' padding is mapped along.
ZEM_API void MapCodes(const std::vector<CodeTable>& tables, const ZEMBuffInt8Proxy& in,
                      const ZEMBuffInt8Proxy& out, int channel = 0);

}  // namespace zem
