#pragma once

#include <string>
#include <vector>

#include "bench/layer_race.h"
#include "bench/nets.h"

// Whole nets through the C interface, in any running mode that computes in floats.
namespace zem::bench {

// An engine on a context of its own, with repeatable weights and inputs. Throws when a call fails.
class NetRunner {
 public:
  NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads = 1);
  ~NetRunner();
  NetRunner(const NetRunner&) = delete;

  void Run();
  std::vector<float>& input() { return input_; }
  const std::vector<float>& output() const { return output_; }
  const std::string& output_name() const { return output_name_; }
  const ZEMBlobDimension_& output_size() const { return output_size_; }

 private:
  test::TempFolder folder_;
  ContextFor context_;
  void* engine_ = nullptr;
  std::vector<float> input_, output_;
  std::string output_name_;
  ZEMBlobDimension_ output_size_ = {};
};

// Rows "<prefix>/<net>/...": against `rival` on one thread, the first frame against later ones, and
// 2, 4 and 8 threads against one, without and with pauses between the requests.
void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival);

}  // namespace zem::bench
