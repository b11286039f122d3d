#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMLayer;
class ZEMNet;

// Stages of sequences of layers; walked in order they are a valid run order.
using CalcGraph = std::vector<std::vector<std::vector<std::shared_ptr<ZEMLayer>>>>;

// Finds once per net which layers must run, in which order, for each output. The graph of a later
// output holds only the layers that those of the outputs before it lack.
class ZEM_API ZEMNetCalcTrace {
 public:
  explicit ZEMNetCalcTrace(ZEMNet* net) : net_(net) {}

  ZEMErrorCode_ Initialize(const std::vector<std::string>& inputs,
                           const std::vector<std::string>& outputs);
  ZEMErrorCode_ GetCalcGraph(const std::vector<std::string>& inputs, const std::string& output,
                             CalcGraph*& graph);

 protected:
  using BlobSet = std::set<std::string>;

  ZEMErrorCode_ TraceCalcGraph(const std::string& output, BlobSet& available, CalcGraph& graph);
  bool TraceCalcGraphImpl(const std::string& output, BlobSet& available, CalcGraph& graph);

 private:
  std::map<std::string, CalcGraph> graphs_;
  ZEMNet* net_;
};

}  // namespace zem
