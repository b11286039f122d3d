#pragma once

#include <string>
#include <vector>

#include "bench/layer_race.h"

// Whole nets through the C interface, in any running mode of the processor that computes in floats.
namespace zem::bench {

// A chain of convolutions with a border of half their kernel. All but the last have a ReLU.
struct ConvNet {
  // Behind a step's ReLU. Sums and concatenations take the input of the step before it as well.
  enum Then { kNothing, kPool2x2, kSum, kConcat, kEnlarge };
  struct Step {
    int outputs;  // kDepthwise: one for each input
    int kernel;
    int stride = 1;
    Then then = kNothing;
  };
  static constexpr int kDepthwise = 0;

  std::string name;
  ZEMBlobDimension_ input;
  std::vector<Step> steps;
};
// One of every kind.
const std::vector<ConvNet>& ConvNets();

// An engine on a context of its own, with repeatable weights and inputs. Throws when a call fails.
class NetRunner {
 public:
  NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads = 1);
  ~NetRunner();
  NetRunner(const NetRunner&) = delete;

  void Run();

 private:
  test::TempFolder folder_;
  void* context_ = nullptr;
  void* engine_ = nullptr;
  std::vector<float> input_, output_;
};

// Rows "<prefix>/<net>/...": against `rival` on one thread, the first frame against later ones, and
// 2, 4 and 8 threads against one, without and with pauses between the requests.
void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival);

}  // namespace zem::bench
