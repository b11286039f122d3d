/*
 * Works out, for each requested output, which layers must run and in which order. Initialize
 * traces the outputs one after the other with one shared set of blobs that are already there, so a
 * later graph can leave out work that an earlier one has done and has to run after it. A graph is
 * a list of sequences, found by walking back from the output to available blobs. The graphs stay
 * in graphs_, and GetCalcGraph hands out pointers into it.
 */
#include "zem/net/zemnetcalctrace.h"

#include "zem/core/zemlog.h"
#include "zem/net/zemlayer.h"
#include "zem/net/zemnet.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNetCalcTrace";

using BlobSet = std::set<std::string>;
using Sequence = std::vector<std::shared_ptr<ZEMLayer>>;

// The first blob that the layer still waits for.
const std::string* MissingInput(const ZEMLayer& layer, const BlobSet& available) {
  for (const std::string& blob : layer.input_blobs()) {
    if (!available.count(blob)) return &blob;
  }
  return nullptr;
}

bool IsJoinOrFork(const ZEMLayer& layer) {
  return layer.input_blobs().size() > 1 || layer.output_blobs().size() > 1;
}

}  // namespace

ZEMErrorCode_ ZEMNetCalcTrace::Initialize(const std::vector<std::string>& inputs,
                                          const std::vector<std::string>& outputs) {
  BlobSet available(inputs.begin(), inputs.end());
  for (const std::string& output : outputs) {
    if (graphs_.count(output)) continue;  // listed twice
    for (auto it = available.begin(); it != available.end();) {
      std::shared_ptr<ZEMLayer> producer;
      // Net inputs need a producer too: some layer must have them among its outputs.
      if (net_->GetProducor(*it, producer) != ZEM_OK) {
        ZEM_LOG(kLogError, kTag, "get producor failed, blob:%s", it->c_str());
        return ZEM_FAILED;
      }
      // What a Split made is forgotten before each output is traced. If a Split turns x into a and
      // b and the first graph used a, a second graph that needs b finds it missing and runs the
      // Split again.
      it = producer->layer_type() == "Split" ? available.erase(it) : std::next(it);
    }
    const ZEMErrorCode_ code = TraceCalcGraph(output, available, graphs_[output]);
    if (code != ZEM_OK) {
      ZEM_LOG(kLogError, kTag, "trace calc graph failed, ret:%d", code);
      return code;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetCalcTrace::GetCalcGraph(const std::vector<std::string>&,
                                            const std::string& output, CalcGraph*& graph) {
  if (graphs_.empty()) return ZEM_NOT_INITED;
  const auto found = graphs_.find(output);
  if (found == graphs_.end()) {
    ZEM_LOG(kLogError, kTag, "no graph for blob:%s", output.c_str());
    return ZEM_FAILED;
  }
  graph = &found->second;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMNetCalcTrace::TraceCalcGraph(const std::string& output, BlobSet& available,
                                              CalcGraph& graph) {
  // An output that is already there needs no layers, and nothing is added to its graph.
  if (available.count(output) || TraceCalcGraphImpl(output, available, graph)) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "trace blob %s failed", output.c_str());
  return ZEM_TRACE_FAILED;
}

bool ZEMNetCalcTrace::TraceCalcGraphImpl(const std::string& output, BlobSet& available,
                                         CalcGraph& graph) {
  std::shared_ptr<ZEMLayer> producer;
  const ZEMErrorCode_ code = net_->GetProducor(output, producer);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "get producor for blob:%s failed, ret code:%d", output.c_str(), code);
    return false;
  }
  // Each layer on the stack waits for the one above it.
  Sequence stack{producer};
  // Holds the same layers as the stack. Meeting one of them again as a producer means a circle
  // that could never run.
  std::set<const ZEMLayer*> waiting{producer.get()};
  while (!stack.empty()) {
    if (const std::string* missing = MissingInput(*stack.back(), available)) {
      if (net_->GetProducor(*missing, producer) != ZEM_OK) {
        ZEM_LOG(kLogError, kTag, "no layer makes the blob:%s, an input of the layer:%s",
                missing->c_str(), stack.back()->name().c_str());
        return false;
      }
      if (!waiting.insert(producer.get()).second) return false;  // it waits for itself
      stack.push_back(producer);
      continue;
    }
    // As many layers as can run one after the other; a join or fork stands alone.
    Sequence sequence;
    while (!stack.empty() && !MissingInput(*stack.back(), available)) {
      const std::shared_ptr<ZEMLayer> layer = stack.back();
      // A join or fork that comes up here is left for the next round of the outer loop: A, a join
      // J and B give three sequences, not one.
      if (IsJoinOrFork(*layer) && !sequence.empty()) break;
      // All outputs count, also those nobody has asked for yet, so the other branches of a fork
      // don't run it again in this graph.
      available.insert(layer->output_blobs().begin(), layer->output_blobs().end());
      waiting.erase(layer.get());
      stack.pop_back();
      sequence.push_back(layer);
      if (IsJoinOrFork(*layer)) break;
    }
    graph.push_back({std::move(sequence)});
  }
  return available.count(output) > 0;
}

}  // namespace zem
