#pragma once

#include <istream>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "zem/net/zemlayer.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemmergeablelayer.h"
#include "zem/net/zemnetcalctrace.h"
#include "zem_core.h"

namespace zem {

class ZEMContextInterface;
class ZEMModelEngine;
class ZEMNetParse;
class ZEMPerfCounter;
class ZEMRTResource;
struct ZEMModelDesc;

// One loaded network: its layers, the tensor index of every blob, and the run order of every
// output. The tensors belong to the run-time resource; one engine at a time uses a net.
class ZEM_API ZEMNet : public std::enable_shared_from_this<ZEMNet> {
 public:
  using Tensors = std::vector<std::shared_ptr<ZEMTensor>>;
  using Names = std::vector<std::string>;

  ZEMErrorCode_ Initialize(const std::string& param_file, const std::string& bin_file,
                           bool inplace_mode, Names input_names, Names output_names,
                           std::shared_ptr<ZEMModelDesc> model_desc,
                           const LayerCreatorMap& creators);

  // Runs every layer of the output's graph.
  ZEMErrorCode_ Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                        const Names& input_names, const std::string& output_name, Tensors& tensors,
                        ZEMPerfCounter* perf);
  // The dimensions must be set already, by an earlier run.
  ZEMErrorCode_ CalcNetGflops(std::shared_ptr<ZEMRTResource> rt, const Names& input_names,
                              const std::string& output_name, Tensors& tensors, double& gflops);
  ZEMErrorCode_ GenerateBlobData(std::shared_ptr<ZEMRTResource> rt, const Names& input_names,
                                 const std::string& output_name, Tensors& tensors);
  // What the output's graph needs when no memory is shared; added to the requirement.
  ZEMErrorCode_ GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                           const Names& input_names, const std::string& output_name,
                                           Tensors& tensors,
                                           ZEMCalcResourceRequirement& requirement);
  // Packs all tensors into shared blocks and hands the plan to the resource. `unshared_bytes`
  // gets what the planned tensors take without a plan.
  ZEMErrorCode_ GetMemPingpongPlanByTensorTopo(std::shared_ptr<ZEMRTResource> rt,
                                               const Names& input_names, const Names& output_names,
                                               Tensors& tensors,
                                               ZEMCalcResourceRequirement& requirement,
                                               uint64_t* unshared_bytes = nullptr);
  ZEMErrorCode_ Clear();
  ZEMErrorCode_ ClearCalcCache();

  int GetConsumerCount(int tensor_index);
  ZEMErrorCode_ GetConsumers(const std::string& blob, int count,
                             std::vector<std::shared_ptr<ZEMLayer>>& consumers);
  ZEMErrorCode_ GetLayer(const std::string& name, std::shared_ptr<ZEMLayer>& layer);
  // Who makes a blob. If nobody does, the first answers 0 and leaves `layer` as it was, the second
  // answers 7: programs that call them count on either.
  ZEMErrorCode_ GetProdocor(int tensor_index, std::shared_ptr<ZEMLayer>& layer);
  ZEMErrorCode_ GetProducor(const std::string& blob, std::shared_ptr<ZEMLayer>& layer);
  ZEMErrorCode_ GetTensorNameByIdx(int tensor_index, std::string& name);
  // Whether the layer writes its output over its input. Nobody else may need that tensor.
  bool RunsInplace(ZEMLayer& layer) const;

  const std::vector<std::shared_ptr<ZEMLayer>>& layers() const { return layers_; }
  bool can_cache() const { return can_cache_; }
  void set_can_cache(bool can_cache) { can_cache_ = can_cache; }
  ZEMContextInterface* ctx() const { return ctx_; }
  void set_ctx(ZEMContextInterface* ctx) { ctx_ = ctx; }
  ZEMModelEngine* engine_impl() const { return engine_impl_; }
  void set_engine_impl(ZEMModelEngine* engine) { engine_impl_ = engine; }
  std::string net_tag() const { return net_tag_; }
  void set_net_tag(const std::string& tag) { net_tag_ = tag; }
  // Pooling layers round their sizes as this tool does.
  ZEMTrainingTool_ training_tool() const { return training_tool_; }
  void set_training_tool(ZEMTrainingTool_ tool) { training_tool_ = tool; }
  // In which the present engine's host hands over its inputs.
  void set_host_input_type(ZEMDataType_ type) { host_input_type_ = type; }
  std::shared_ptr<ZEMNetCalcTrace> tracer() const { return tracer_; }
  std::map<std::string, int>& tensor_name_to_idx() { return tensor_name_to_idx_; }

 private:
  // What the net knows of the tensor with the same index.
  struct Blob {
    std::shared_ptr<ZEMLayer> producer;  // the first, in net order
    int consumer_cnt = 0;
    bool requested = false;               // an output of the engine
    MergeableLayer* mergeable = nullptr;  // the producer, and what it said of itself
    bool makes_rows = false;
    bool takes_rows = false;
    bool takes_sums = false;
    bool is_sum = false;  // of two blobs, as they are
  };
  // What a layer of a graph may do for its neighbours: see Merging.
  struct Offer {
    MergeableLayer* layer = nullptr;
    size_t behind = 0;
    size_t sum = 0;  // which of them adds another blob, counted from 1; 0: none
    bool may_wait = false;
  };

  // Reads the net description, then the layers' weights, table and hyper-parameters.
  ZEMErrorCode_ LoadLayers(ZEMNetParse& reader, std::istream& desc, const std::string& bin_file,
                           const Names& input_names, const Names& output_names,
                           const std::shared_ptr<ZEMModelDesc>& model_desc);
  ZEMErrorCode_ LoadWeights(ZEMNetParse& reader, const std::string& bin_file);
  ZEMErrorCode_ LoadHyperParams(ZEMNetParse& reader);
  // Gives every blob its tensor index, in the order of the names, and lets layers compute in their
  // inputs' type.
  ZEMErrorCode_ IndexBlobs(const Names& output_names);
  bool IsBlob(int tensor_index) const {
    return tensor_index >= 0 && static_cast<size_t>(tensor_index) < blobs_.size();
  }

  ZEMErrorCode_ GetGraph(const Names& input_names, const std::string& output_name,
                         CalcGraph*& graph);
  ZEMErrorCode_ AdjustTensorMemory(const std::shared_ptr<ZEMRTResource>& rt, const CalcGraph& graph,
                                   Tensors& tensors);
  // Calls visit(layer, inplace, inputs, outputs) for each layer in run order, up to the first
  // failure. In place, both lists hold the one tensor that the layer works on.
  template <typename Visit>
  ZEMErrorCode_ Walk(const CalcGraph& graph, bool may_inplace, Tensors& tensors, Visit visit);
  ZEMErrorCode_ GatherInputs(ZEMLayer& layer, const Tensors& tensors);
  // What the blob takes in the types that its readers prefer to its producer's.
  ZEMErrorCode_ AddConvertedCopies(ZEMLayer& producer, const std::string& blob, ZEMTensor& tensor,
                                   ZEMCalcResourceRequirement& need);
  // For each tensor the last layer that touches it, counted over all graphs.
  std::vector<int> NeededUntil(const std::vector<CalcGraph*>& graphs);

  void FindMergeableLayers();
  // Null unless the layer has one output, whose first producer it is.
  const Blob* OnlyOutputOf(ZEMLayer& layer) const;
  // Whether nobody but the next layer, which has so many inputs, reads a layer's output.
  bool OnlyFeedsNext(size_t at, size_t inputs = 1) const;
  // Fills order_ and offers_.
  void MakeOffers(const CalcGraph& graph);
  // The sum that a layer is offered, or null.
  MergeableSum* OfferSum(size_t at, const std::shared_ptr<ZEMTensor>& output, Tensors& tensors);
  // For a graph whose first layer runs at the time `start`.
  void KeepInputsOfWaitingLayers(const CalcGraph& graph, int start, std::vector<int>& needed_until);

  std::vector<std::shared_ptr<ZEMLayer>> layers_;  // every search walks them in this order
  std::vector<Blob> blobs_;
  ZEMTrainingTool_ training_tool_ = 2;
  ZEMDataType_ host_input_type_ = ZEM_FP32;
  bool inplace_mode_ = false;
  std::string net_tag_;  // the key under which the pool keeps the net
  ZEMModelEngine* engine_impl_ = nullptr;
  ZEMContextInterface* ctx_ = nullptr;
  std::map<std::string, int> tensor_name_to_idx_;
  std::shared_ptr<ZEMNetCalcTrace> tracer_;
  bool can_cache_ = true;
  LayerStats net_stats_;
  Tensors inputs_;  // of the layer that a walk has reached; kept, so that a run allocates nothing
  Tensors outputs_;
  std::vector<ZEMLayer*> order_;  // of the graph that runs
  std::vector<Offer> offers_;
  MergeableSum sum_;  // that the running layer is offered
};

}  // namespace zem
