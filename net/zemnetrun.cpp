// Runs a loaded net over the caller's tensors, and works out how many operations it takes and how
// much memory it needs. Forward, CalcNetGflops and GetCalcResourceRequirement each get a
// calculation graph from the tracer and hand Walk a callback that deals with one layer at a time.
// The first two let the layers adjust the tensors' memory before the walk. inputs_, sum_ and
// net_stats_ are members that later calls reuse, so calls on one net must not overlap.
#define ZEM_LOG_FILE "zemnet"

#include <algorithm>
#include <ranges>

#include "net/net_walk.h"
#include "zem/core/zemperfcounter.h"
#include "zem/core/zemutils.h"
#include "zem/net/zemmergeablelayer.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNet";

// A blob that nobody has made in this request would have the size and the values that an earlier
// one left. Layers of type "Input" make none.
ZEMErrorCode_ CheckMade(const ZEMLayer& layer, const ZEMNet::Tensors& inputs) {
  for (size_t i = 0; i < inputs.size(); ++i) {
    if (inputs[i]->valid()) continue;
    ZEM_LOG(kLogError, kTag, "nobody has filled the blob:%s for layer:%s",
            layer.input_blobs()[i].c_str(), layer.name().c_str());
    return ZEM_FAILED;
  }
  return ZEM_OK;
}

ZEMErrorCode_ CheckGuards(const ZEMLayer& layer, const ZEMNet::Tensors& outputs) {
  for (const std::shared_ptr<ZEMTensor>& output : outputs) {
    if (output->TakeGuards()) continue;
    ZEM_LOG(kLogError, kTag, "layer:%s wrote past the end of its output", layer.name().c_str());
    return ZEM_FAILED;
  }
  return ZEM_OK;
}

// A description may name more outputs than the layer computes. The others hold zeros.
ZEMErrorCode_ ForwardToSeveral(const std::shared_ptr<ZEMRTResource>& rt, ZEMLayer& layer,
                               ZEMNet::Tensors& inputs, ZEMNet::Tensors& outputs) {
  // This has to come before the run: written() is asked afterwards, to tell the outputs that the
  // layer filled from those it left alone.
  for (const std::shared_ptr<ZEMTensor>& output : outputs) output->AwaitWriter();
  ZEMErrorCode_ code = layer.Forward(rt, false, inputs, outputs);
  // Output 0 is what FillWithZeros gets as the pattern for the others, so the loop starts at 1. If
  // the layer wrote outputs 0 and 1 of three, only output 2 is filled, with the zero point of its
  // own blob.
  for (size_t i = 1; i < outputs.size() && code == ZEM_OK; ++i) {
    if (outputs[i]->written()) continue;
    code = outputs[i]->FillWithZeros(*outputs[0], layer.OutputZeroPointOf(layer.output_blobs()[i]));
  }
  return code;
}

}  // namespace

ZEMErrorCode_ ZEMNet::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                              const Names& input_names, const std::string& output_name,
                              Tensors& tensors, ZEMPerfCounter* perf) {
  CalcGraph* graph = nullptr;
  ZEMErrorCode_ code = GetGraph(input_names, output_name, graph);
  if (code == ZEM_OK) code = AdjustTensorMemory(rt, *graph, tensors);
  if (code != ZEM_OK) return code;

  MakeOffers(*graph);
  // The position in the walk. offers_ and order_ are read by it, so it has to move on for skipped
  // layers too.
  size_t next = 0;
  Merging merging;
  const auto forward = [&](ZEMLayer& layer, bool inplace, Tensors& inputs, Tensors& outputs) {
    const size_t at = next++;
    const Offer& offer = offers_[at];
    // An earlier ForwardMerged has done this layer's work. If it took 2 layers at position 3, the
    // calls for 4 and 5 end here and 6 runs normally.
    if (merging.taken > 0) {
      --merging.taken;
      return ZEM_OK;
    }
    if (const ZEMErrorCode_ code = CheckMade(layer, inputs); code != ZEM_OK) return code;
    if (inplace) return layer.ForwardInplace(rt, shape_only, outputs);
    if (!shape_only && outputs.size() > 1) return ForwardToSeveral(rt, layer, inputs, outputs);
    if (shape_only || !offer.layer) return layer.Forward(rt, shape_only, inputs, outputs);
    // The span starts just behind this layer, as next has already moved on: at position 3 with
    // behind 2 it holds order_[4] and order_[5]. What is waiting passes from one merging to the
    // next, and is read before the assignment replaces it.
    merging = {std::span(order_).subspan(next, offer.behind), offer.may_wait, merging.waiting,
               OfferSum(at, outputs[0], tensors)};
    const ZEMErrorCode_ code = offer.layer->ForwardMerged(rt, inputs, outputs, merging);
    // A net may be kept for long, and these tensors with it.
    sum_.inputs.clear();
    sum_.outputs.clear();
    return code;
  };

  const int run = perf->current_run();
  return Walk(*graph, true, tensors,
              [&](ZEMLayer& layer, bool inplace, Tensors& inputs, Tensors& outputs) {
                if (!shape_only) perf->RecordLayerStart(layer.name(), run);
                const ZEMErrorCode_ code = forward(layer, inplace, inputs, outputs);
                if (code != ZEM_OK) {
                  ZEM_LOG(kLogError, kTag, "layer:%s %s failed, rets %d", layer.name().c_str(),
                          inplace ? "ForwardInplace" : "Forward", code);
                  return code;
                }
                if (shape_only) return ZEM_OK;
                perf->RecordLayerEnd(layer.name(), run);
                // The guards are checked after the end is recorded, so that the check doesn't
                // count as the layer's time.
                return kGuardBuffs ? CheckGuards(layer, outputs) : ZEM_OK;
              });
}

ZEMErrorCode_ ZEMNet::CalcNetGflops(std::shared_ptr<ZEMRTResource> rt, const Names& input_names,
                                    const std::string& output_name, Tensors& tensors,
                                    double& gflops) {
  net_stats_ = {};
  CalcGraph* graph = nullptr;
  ZEMErrorCode_ code = GetGraph(input_names, output_name, graph);
  if (code == ZEM_OK) code = AdjustTensorMemory(rt, *graph, tensors);
  if (code != ZEM_OK) return code;

  code =
      Walk(*graph, false, tensors, [&](ZEMLayer& layer, bool, Tensors& inputs, Tensors& outputs) {
        LayerStats stats;
        const ZEMErrorCode_ code = layer.CalcLayerGflops(rt, inputs, outputs, stats);
        if (code != ZEM_OK) {
          ZEM_LOG(kLogError, kTag, "layer:%s CalcLayerGflops failed, ret:%d", layer.name().c_str(),
                  code);
        }
        net_stats_ += stats;
        return code;
      });
  if (code != ZEM_OK) return code;
  // A multiply-accumulate counts as two operations: 1e9 multiplications, 1e9 additions and 4e9
  // multiply-accumulates give (1 + 1 + 8)e9 / 1e9 = 10.
  gflops = (net_stats_.mul_cnt + net_stats_.add_cnt + 2 * net_stats_.mac_cnt) / 1e9;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GenerateBlobData(std::shared_ptr<ZEMRTResource>, const Names&,
                                       const std::string&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMNet::GetCalcResourceRequirement(std::shared_ptr<ZEMRTResource> rt,
                                                 const Names& input_names,
                                                 const std::string& output_name, Tensors& tensors,
                                                 ZEMCalcResourceRequirement& requirement) {
  // Without memory reuse nothing is summed. The call succeeds but leaves calculated as it was, so
  // a caller has to look at that too and not just at the code.
  if (!IsEnableMemReuse()) return ZEM_OK;
  CalcGraph* graph = nullptr;
  ZEMErrorCode_ code = GetGraph(input_names, output_name, graph);
  if (code != ZEM_OK) return code;
  code = Walk(*graph, true, tensors,
              [&](ZEMLayer& layer, bool inplace, Tensors& inputs, Tensors& outputs) {
                // Each output adds the whole layer: hosts size their caches by these figures.
                for (size_t i = 0; i < outputs.size(); ++i) {
                  ZEMCalcResourceRequirement need;
                  ZEMErrorCode_ code = layer.AddRequirement(rt, inputs, outputs, inplace, need);
                  if (code != ZEM_OK) {
                    ZEM_LOG(kLogError, kTag, "layer:%s GetOutputblobDimension failed, ret:%d",
                            layer.name().c_str(), code);
                    return code;
                  }
                  code = AddConvertedCopies(layer, layer.output_blobs()[i], *outputs[i], need);
                  if (code != ZEM_OK) return code;
                  // This adds to what the caller passed in. A layer with two outputs that needs
                  // 100 bytes and no converted copies adds 200. After a failure the sums so far
                  // remain, but calculated isn't set.
                  requirement.cpu_mem_size += need.cpu_mem_size;
                  ZEM_LOG(kLogDebug, kTag, "~~~:layer:%s need:%llu", layer.name().c_str(),
                          static_cast<unsigned long long>(need.cpu_mem_size));
                }
                return ZEM_OK;
              });
  if (code == ZEM_OK) requirement.calculated = true;
  return code;
}

// Adds one copy of the blob for each other layer that reads it in a type different from the
// producer's; two readers that want the same type count twice. The search covers layers_ and not a
// graph, so a reader counts even if the current request doesn't run it.
ZEMErrorCode_ ZEMNet::AddConvertedCopies(ZEMLayer& producer, const std::string& blob,
                                         ZEMTensor& tensor, ZEMCalcResourceRequirement& need) {
  for (const std::shared_ptr<ZEMLayer>& reader : layers_) {
    if (reader.get() == &producer || !reader->IsConsumer(blob)) continue;
    const ZEMDataType_ type = reader->InputTypeFor(producer.CalcRequirementDataType());
    if (type == producer.CalcRequirementDataType()) continue;
    ZEMCalcResourceRequirement copy;
    const ZEMErrorCode_ code = tensor.CalcRequirement(type, copy);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "calc requirement failed, layer:%s, ret:%d", reader->name().c_str(),
              code);
      return code;
    }
    need.cpu_mem_size += copy.cpu_mem_size;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GetGraph(const Names& input_names, const std::string& output_name,
                               CalcGraph*& graph) {
  // Without a tracer there is no order to run in. Callers only borrow the graph and don't free it.
  const ZEMErrorCode_ code =
      tracer_ ? tracer_->GetCalcGraph(input_names, output_name, graph) : ZEM_NOT_INITED;
  if (code != ZEM_OK) ZEM_LOG(kLogError, kTag, "get the order failed, the ret:%d", code);
  return code;
}

ZEMErrorCode_ ZEMNet::AdjustTensorMemory(const std::shared_ptr<ZEMRTResource>& rt,
                                         const CalcGraph& graph, Tensors& tensors) {
  // Goes backwards on all three levels, so that a layer has its turn before those that stand
  // earlier in the graph. For the stages {[a, b], [c]} and {[d]} the order is d, c, b, a.
  for (const auto& stage : graph | std::views::reverse) {
    for (const auto& sequence : stage | std::views::reverse) {
      for (const std::shared_ptr<ZEMLayer>& layer : sequence | std::views::reverse) {
        const ZEMErrorCode_ code = layer->AdjustTensorMemory(rt, tensors);
        if (code != ZEM_OK) {
          ZEM_LOG(kLogError, kTag, "adjust tensor memory failed, layer:%s", layer->name().c_str());
          return code;
        }
      }
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNet::GatherInputs(ZEMLayer& layer, const Tensors& tensors) {
  inputs_.clear();
  for (const int index : layer.input_blob_idx()) {
    if (!tensors[index]) {
      // The number of inputs gathered so far is the position of the missing one: after two good
      // ones its name is input_blobs()[2].
      ZEM_LOG(kLogError, kTag, "no input blob:%s for layer:%s",
              layer.input_blobs()[inputs_.size()].c_str(), layer.name().c_str());
      return ZEM_FAILED;
    }
    inputs_.push_back(tensors[index]);
  }
  return ZEM_OK;
}

bool ZEMNet::RunsInplace(ZEMLayer& layer) const {
  const std::vector<int32_t>& inputs = layer.input_blob_idx();
  const std::vector<int32_t>& outputs = layer.output_blob_idx();
  if (!inplace_mode_ || !layer.support_inplace()) return false;
  // all_of is true for an empty list, so a layer without inputs has to be turned away here.
  if (inputs.empty() || outputs.size() != 1 || blobs_[outputs.front()].requested) return false;
  // The output overwrites the inputs, so nobody else may need their values: each has to come from
  // a layer that permits it, have at most one reader and not be requested. A blob that two layers
  // read has consumer_cnt 2 and forces a separate output.
  return std::all_of(inputs.begin(), inputs.end(), [this](int index) {
    const Blob& blob = blobs_[index];
    return blob.producer && !blob.producer->forbid_being_inplaced() && blob.consumer_cnt <= 1 &&
           !blob.requested;
  });
}

}  // namespace zem
