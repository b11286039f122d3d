#pragma once

#include <optional>

#include "zem/core/zemlog.h"
#include "zem/net/zemlayer.h"

namespace zem {

class MergeableLayer;
struct Merging;

// The JSON parameters of an inner layer that doesn't read the composite's own keys. It gets these
// and no others.
struct InnerParams {
  const char* prefix = "";
  std::vector<const char*> keys = {};                   // the composite has them behind the prefix
  std::vector<std::pair<const char*, int>> fixed = {};  // what no description decides

  static InnerParams SecondConvolution() {
    return {"M_",
            {"output_channel", "kernel", "stride", "pad", "has_bias", "group", "weight_data_size"}};
  }
  static InnerParams Sizes(const char* prefix) { return {prefix, {"num_input", "num_output"}}; }
};

// One of the layers that a composite layer is made of.
struct InnerLayer {
  std::shared_ptr<ZEMLayer> layer;
  const char* suffix;                    // of its name, behind the composite's
  const char* load_failed;               // logged when its parameters can't be read
  const char* type = nullptr;            // its type string, where its formula depends on one
  const char* forward_failed = nullptr;  // null: a line with the suffix
  std::optional<InnerParams> params = {};
  // Whose results it takes: the numbers of inner layers before it, or CompositeInput. Left empty,
  // it takes those of the layer before it, and changes them in place if it can.
  std::vector<int> from = {};
  bool whole_suffix = false;  // in the line about unreadable weights: not without its underscore

  static constexpr int CompositeInput(int index) { return -1 - index; }
};

using InnerLayers = std::vector<InnerLayer>;

// The base of layers that are made of others. ReadParams makes them and adds them in the order in
// which they take their parameters and weights. They also run in this order, and the last one's
// results are the composite's.
class ZEM_API ZEMCompositeLayer : public ZEMLayer {
 public:
  ZEMErrorCode_ LoadParamJson(Json::Value& param, bool inlined) override;
  ZEMErrorCode_ LoadParam(std::list<std::string>& tokens, bool inlined) override;
  ZEMErrorCode_ LoadBin(std::istream& weights) override;
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only, Tensors& inputs,
                        Tensors& outputs) override;
  ZEMErrorCode_ ForwardInplace(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                               Tensors& tensors) override;
  ZEMErrorCode_ ClearCalcCache() override;
  ZEMErrorCode_ Clear() override;
  ZEMErrorCode_ SyncParamToDev() override;
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt, const Tensors& inputs,
                                           Tensors& outputs, bool inplace,
                                           ZEMCalcResourceRequirement& requirement) override;
  bool support_inplace() override;
  ZEMErrorCode_ GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                       const Tensors& inputs) override;

 protected:
  // Whose name the log lines bear: `return kTag;`.
  virtual LogPlace log_place() const = 0;

  // The body of a creation hook. Other forms of a composite choose other classes there, or none.
  template <class Layer>
  static ZEMErrorCode_ Make(std::shared_ptr<Layer>& layer) {
    layer = std::make_shared<Layer>();
    return ZEM_OK;
  }
  void Add(InnerLayer inner);
  // 18 and a log line when the layer was never loaded.
  ZEMErrorCode_ CheckMade() const;
  // The sum of the inner layers' work, each on the composite's own inputs and outputs.
  ZEMErrorCode_ CalcInnerGflops(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                                Tensors& outputs, LayerStats& stats) const;
  // Forward for a composite that is a MergeableLayer: its inner layers get the offers.
  ZEMErrorCode_ RunMerged(const std::shared_ptr<ZEMRTResource>& rt, Tensors& inputs,
                          Tensors& outputs, Merging& outer);
  // The inner layer that makes the outputs, or null where it isn't one.
  const MergeableLayer* LastMergeable() const;
  // With `any`, whatever the rows are that wait: a layer that can't take them writes them.
  bool MayTakeRows(size_t index, bool any = false) const;

  InnerLayers inner_;

 private:
  ZEMErrorCode_ Run(const std::shared_ptr<ZEMRTResource>& rt, bool shape_only, Tensors* inputs,
                    Tensors& outputs);
  // Calls work(inner layer, its inputs, its outputs) for each up to the first failure. The inputs
  // are null for a layer that is to work in place, as are the composite's own. For two branches of
  // convolution and PReLU, a concatenation and a ReLU:
  //
  //   0 convolution                       inputs      -> results_[0]
  //   1 PReLU                             null           results_[1], which is results_[0]
  //   2 convolution, from CompositeInput  inputs[0]   -> results_[2]
  //   3 PReLU                             null           results_[3], which is results_[2]
  //   4 concatenation, from {1, 3}        both        -> outputs, since it is the last to make any
  //   5 ReLU                              null           outputs
  template <typename Work>
  ZEMErrorCode_ ForEach(Tensors* inputs, Tensors& outputs, Work work);
  bool ChangesPrevious(size_t index) const;
  size_t MakerOfOutputs() const;  // those behind it only change them
  ZEMErrorCode_ LogFailure(const InnerLayer& part, ZEMErrorCode_ code) const;

  std::vector<Tensors> results_;   // of the inner layers that don't write the outputs: one tensor
  Tensors taken_;                  // by the running layer, from several others
  std::vector<ZEMLayer*> behind_;  // what it is offered
};

}  // namespace zem
