#pragma once

#include "zem/layers/cpu/zemlstm.h"
#include "zem/layers/quant/recurrent_factors.h"
#include "zem/layers/quant/zemlayer_int8.h"

namespace zem {

// Both matrices multiply codes in int32; the gates and the states are floats. A gate's sum is
//
//   input sum / (its weights' scale x the input's) + recurrent sum / (its weights' x the state's)
//
// plus the biases. A step reads the first row of its plane. The output is rounded when both
// directions are done, in a dynamic net with the scale that fits it.
class ZEM_API ZEMLstmINT8 : public Int8Form<ZEMLstm> {
 public:
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  bool is_support_dynamic_quantize() override { return true; }

 protected:
  // Which of the table's weight scales a unit has: for its input weights, for its recurrent ones.
  enum class Method {
    kPerChannel,  // 2 x unit, and the next
    kPerTensor,   // 0, 1
    kPerUnit,     // unit, for both
  };

  LogPlace log_place() const override;
  ZEMErrorCode_ CheckInputs(const Tensors& inputs) const override;
  // The floats of steps.in are the input's codes; those of steps.out are real values. The shared
  // work space is taken. Other forms replace this.
  void RunSteps(int direction, const RecurrentSteps& steps, float* state) override;
  // Of the hidden state's codes; 0: it is measured in every step.
  float StateScale() const;

  Method method_ = Method::kPerUnit;
  std::vector<RecurrentWeights<int8_t>> codes_;  // of each direction
  RecurrentFactors factors_;                     // the reciprocals of the weights' scales

 private:
  float WeightScale(size_t unit, bool recurrent) const;
  ZEMErrorCode_ ReadCodes(std::istream& weights, RecurrentWeights<int8_t>& codes);
  LargeVector<int8_t> QuantizePanels(const LargeVector<float>& panels, int columns,
                                     bool recurrent) const;

  std::vector<int16_t> operand_;  // the codes that a matrix is multiplying
};

}  // namespace zem
