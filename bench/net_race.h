#pragma once

#include <functional>
#include <string>
#include <vector>

#include "bench/layer_race.h"

// Whole nets through the C interface, in any running mode that computes in floats.
namespace zem::bench {

class NetWriter;

struct ConvNet {
  std::string name;
  ZEMBlobDimension_ input;
  std::function<void(NetWriter&)> write;
  bool pads = false;  // with layers that mode 45 refuses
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
  ContextFor context_;
  void* engine_ = nullptr;
  std::vector<float> input_, output_;
};

// Rows "<prefix>/<net>/...": against `rival` on one thread, the first frame against later ones, and
// 2, 4 and 8 threads against one, without and with pauses between the requests.
void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival);

}  // namespace zem::bench
