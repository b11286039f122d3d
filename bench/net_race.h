#pragma once

#include <string>
#include <vector>

#include "bench/layer_race.h"
#include "bench/nets.h"

// Whole nets through the C interface.
namespace zem::bench {

// Writes the files that a running mode loads. Quantised modes get a net with 8-bit numbers.
void WriteNet(const NetWriter& net, ZEMRunningMode_ mode, const std::string& folder);

// An engine on a context of its own, with repeatable weights and inputs. Throws when a call fails.
class NetRunner {
 public:
  NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads = 1);
  // On one thread, with the files in `folder`.
  NetRunner(const std::string& folder, const ZEMBlobDimension_& input, ZEMRunningMode_ mode,
            const std::vector<std::string>& outputs = {"output"});
  ~NetRunner();
  NetRunner(const NetRunner&) = delete;

  void Run();
  std::vector<float>& input() { return input_; }
  const std::vector<std::vector<float>>& outputs() const { return outputs_; }
  const std::vector<float>& output() const { return outputs_.back(); }
  const ZEMBlobDimension_& output_size() const { return output_size_; }

 private:
  void Create(const std::string& folder, ZEMBlobDimension_ input, ZEMRunningMode_ mode,
              const std::vector<std::string>& outputs);

  ContextFor context_;
  void* engine_ = nullptr;
  std::vector<float> input_;
  std::vector<std::vector<float>> outputs_;
  ZEMBlobDimension_ output_size_ = {};  // of the last
};

// Rows "<prefix>/<net>/...": against `rival` on one thread, the first frame against later ones, and
// 2, 4 and 8 threads against one, without and with pauses between the requests.
void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival);

}  // namespace zem::bench
