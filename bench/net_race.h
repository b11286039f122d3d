#pragma once

#include <string>
#include <vector>

#include "bench/layer_race.h"
#include "bench/nets.h"

// Whole nets through the C interface.
namespace zem::bench {

// An engine on a context of its own, with repeatable weights and inputs. Throws when a call fails.
class NetRunner {
 public:
  // Quantised modes run the net with 8-bit numbers.
  NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads = 1);
  // In floats, with every blob as an output.
  NetRunner(const NetWriter& net, const ZEMBlobDimension_& input);
  ~NetRunner();
  NetRunner(const NetRunner&) = delete;

  void Run();
  std::vector<float>& input() { return input_; }
  const std::vector<std::vector<float>>& outputs() const { return outputs_; }
  const std::vector<float>& output() const { return outputs_.back(); }
  const ZEMBlobDimension_& output_size() const { return output_size_; }

 private:
  void Create(const NetWriter& net, ZEMBlobDimension_ input, ZEMRunningMode_ mode,
              int first_output);

  test::TempFolder folder_;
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
