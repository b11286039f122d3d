#define ZEM_LOG_FILE "zemnet"

#include <algorithm>
#include <climits>

#include "net/net_walk.h"
#include "zem/core/zemrtresource.h"

// The memory plan of a net. Tensors share a block of the tensor memory cache when none holds data
// that is still needed while another is written. A tensor's buffer keeps its place for as long as
// the plan holds, so it must be right for every request, also for one that failed half-way.
//
// Time is counted in layers, over the graphs of all outputs: that is the order in which they run.
namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMNet";
constexpr int kForever = INT_MAX;

// Which tensors lie in which block. Tensors are known by their index in the net.
class MemoryPlan {
 public:
  // In the first block that nobody needs any more at `now`, or when the tensor was first written if
  // that was before; else in a new one.
  void Place(int index, ZEMDataType_ type, ZEMTensor& tensor, int now, int needed_until) {
    const int written = first_written_.try_emplace(&tensor, now).first->second;
    const auto free = std::ranges::find_if(
        blocks_, [written](const Block& block) { return block.needed_until < written; });
    unshared_bytes_ += PlaceIn(free - blocks_.begin(), index, type, tensor, needed_until);
  }

  void PlaceAlone(int index, ZEMDataType_ type, ZEMTensor& tensor) {
    unshared_bytes_ += PlaceIn(blocks_.size(), index, type, tensor, kForever);
  }

  // Where the tensor `host` lies, in all of its types: a reader may have it converted back.
  void PlaceOver(int host, int index, ZEMTensor& tensor, int needed_until) {
    const std::map<ZEMDataType_, size_t> hosts = places_[host];
    for (const auto& [type, block] : hosts) PlaceIn(block, index, type, tensor, needed_until);
  }

  // What the tensors would take in a block each, those that lie over another one aside.
  uint64_t unshared_bytes() const { return unshared_bytes_; }

  std::vector<std::shared_ptr<ZEMTensorMemBlock>> Blocks(const ZEMNet::Tensors& tensors) const {
    std::vector<std::shared_ptr<ZEMTensorMemBlock>> made;
    uint64_t cpu_offset = 0;
    uint64_t gpu_offset = 0;
    for (const Block& block : blocks_) {
      made.push_back(std::make_shared<ZEMTensorMemBlock>(
          ZEMTensorMemBlock{{}, cpu_offset, gpu_offset, block.cpu_size, block.gpu_size}));
      cpu_offset += block.cpu_size;
      gpu_offset += block.gpu_size;
    }
    for (const auto& [index, types] : places_) {
      for (const auto& [type, block] : types) made[block]->owners.insert({type, tensors[index]});
    }
    return made;
  }

  void Report(const std::map<std::string, int>& names) const {
    std::vector<std::string> users(blocks_.size());
    for (const auto& [name, index] : names) {
      const auto found = places_.find(index);
      if (found == places_.end()) continue;
      for (const auto& [type, block] : found->second) {
        users[block] += name + "~" + std::to_string(type) + " ";
      }
    }
    ZEM_LOG(kLogInfo, kTag, "total mem blocks count:%d", static_cast<int>(blocks_.size()));
    for (size_t i = 0; i < blocks_.size(); ++i) {
      ZEM_LOG(kLogInfo, kTag, "the mem_block:%d, cpu_size:%llu, gpu_size:%llu, use tensors:\n %s",
              static_cast<int>(i), static_cast<unsigned long long>(blocks_[i].cpu_size),
              static_cast<unsigned long long>(blocks_[i].gpu_size), users[i].c_str());
    }
  }

 private:
  struct Block {
    uint64_t cpu_size = 0;
    uint64_t gpu_size = 0;
    int needed_until = 0;
  };

  // Gives the tensor's bytes, or 0 for a blob that is produced a second time: it stays where it is.
  uint64_t PlaceIn(size_t block_index, int index, ZEMDataType_ type, ZEMTensor& tensor,
                   int needed_until) {
    // A layer that works in place gives its output its input's tensor, which has one buffer a type.
    const auto [place, is_new] = buffs_.try_emplace({&tensor, type}, block_index);
    block_index = places_[index][type] = place->second;
    if (block_index == blocks_.size()) blocks_.emplace_back();
    ZEMCalcResourceRequirement need;
    tensor.CalcRequirement(type, need);
    Block& block = blocks_[block_index];
    block.cpu_size = std::max(block.cpu_size, need.cpu_mem_size);
    block.gpu_size = std::max(block.gpu_size, need.gpu_mem_size);
    block.needed_until = std::max(block.needed_until, needed_until);
    return is_new ? need.cpu_mem_size : 0;
  }

  uint64_t unshared_bytes_ = 0;
  std::vector<Block> blocks_;
  std::map<int, std::map<ZEMDataType_, size_t>> places_;  // of each tensor, in each of its types
  std::map<std::pair<const ZEMTensor*, ZEMDataType_>, size_t> buffs_;
  std::map<const ZEMTensor*, int> first_written_;
};

}  // namespace

ZEMErrorCode_ ZEMNet::GetMemPingpongPlanByTensorTopo(std::shared_ptr<ZEMRTResource> rt,
                                                     const Names& input_names,
                                                     const Names& output_names, Tensors& tensors,
                                                     ZEMCalcResourceRequirement& requirement,
                                                     uint64_t* unshared_bytes) {
  std::vector<CalcGraph*> graphs(output_names.size());
  for (size_t i = 0; i < graphs.size(); ++i) {
    const ZEMErrorCode_ code = GetGraph(input_names, output_names[i], graphs[i]);
    if (code != ZEM_OK) return code;
  }
  const std::vector<int> needed_until = NeededUntil(graphs);

  MemoryPlan plan;
  for (const std::string& name : input_names) {
    const auto found = tensor_name_to_idx_.find(name);
    if (found == tensor_name_to_idx_.end()) {
      ZEM_LOG(kLogError, kTag, "the input tensor %s is not exist", name.c_str());
      return ZEM_INVALID_ARGUMENT;
    }
    const int index = found->second;
    if (!tensors[index]) tensors[index] = std::make_shared<ZEMTensor>();
    std::vector<std::shared_ptr<ZEMLayer>> readers;
    GetConsumers(name, 1, readers);
    if (!readers.front()) continue;
    // All inputs are there before the first layer runs, so none finds a free block.
    plan.Place(index, readers.front()->InputTypeFor(host_input_type_), *tensors[index], -1,
               needed_until[index]);
  }

  int now = 0;
  for (const CalcGraph* graph : graphs) {
    const ZEMErrorCode_ code =
        Walk(*graph, true, tensors, [&](ZEMLayer& layer, bool inplace, Tensors&, Tensors& outputs) {
          const ZEMDataType_ type = layer.CalcRequirementDataType();
          for (size_t i = 0; i < outputs.size(); ++i) {
            const int index = layer.output_blob_idx()[i], until = needed_until[index];
            ZEMTensor& tensor = *outputs[i];
            const auto place = [&](ZEMDataType_ type) {
              // Its inputs may be written into its output long before it runs.
              if (layer.forbid_being_inplaced()) return plan.PlaceAlone(index, type, tensor);
              plan.Place(index, type, tensor, now, until);
            };
            if (inplace) plan.PlaceOver(layer.input_blob_idx().front(), index, tensor, until);
            place(type);
            // Readers may want copies in other types. These have their places from now on, since a
            // layer that leaves its work to its plain parent makes planes at once.
            for (const std::shared_ptr<ZEMLayer>& reader : layers_) {
              if (reader->IsConsumer(index)) place(reader->InputTypeFor(type));
            }
          }
          ++now;
          return ZEM_OK;
        });
    if (code != ZEM_OK) return code;
  }

  requirement = {};
  std::vector<std::shared_ptr<ZEMTensorMemBlock>> blocks = plan.Blocks(tensors);
  for (const auto& block : blocks) {
    requirement.cpu_mem_size += block->cpu_size;
    requirement.gpu_mem_size += block->gpu_size;
  }
  requirement.calculated = true;
  if (unshared_bytes) *unshared_bytes = plan.unshared_bytes();
  plan.Report(tensor_name_to_idx_);

  std::shared_ptr<ZEMTensorMemBlockMgr4Net> current;
  rt->GetTensorMemBlockMgr4Net(this, current);
  if (!std::ranges::equal(blocks, current->blocks(),
                          [](const auto& a, const auto& b) { return *a == *b; })) {
    current->blocks() = std::move(blocks);
    rt->tensor_mem_cache().BeginAnew(this);  // its buffers lie where the old plan put them
  }
  return ZEM_OK;
}

std::vector<int> ZEMNet::NeededUntil(const std::vector<CalcGraph*>& graphs) {
  std::vector<int> needed_until(blobs_.size(), -1);
  int now = 0;
  for (const CalcGraph* graph : graphs) {
    const int start = now;
    ForEachLayer(*graph, [&](ZEMLayer& layer) {
      for (const int index : layer.input_blob_idx()) needed_until[index] = now;
      // Also when nobody reads it: the layer writes it beside its other outputs.
      for (const int index : layer.output_blob_idx()) needed_until[index] = now;
      ++now;
      return ZEM_OK;
    });
    KeepInputsOfWaitingLayers(*graph, start, needed_until);
  }
  for (size_t i = 0; i < blobs_.size(); ++i) {
    if (blobs_[i].requested) needed_until[i] = kForever;
  }
  return needed_until;
}

}  // namespace zem
