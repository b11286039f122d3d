#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "tests/test_support.h"
#include "zem/net/zemlayer.h"

// Whole layers against their other forms and against peers.
namespace zem::bench {

// A context of the kind that a running mode needs.
class ContextFor {
 public:
  ContextFor(ZEMRunningMode_ mode, int threads);
  ~ContextFor();
  ContextFor(const ContextFor&) = delete;

  void* handle() const { return handle_; }

 private:
  test::KVConfig device_key_;  // engines ask for it too
  void* handle_ = nullptr;
};

// One layer of a running mode, with repeatable inputs between -1 and 1 and a context of its own.
// Quantised modes get a static table; where their files hold codes, these are the floats' bytes.
class Layer {
 public:
  struct Setup {
    std::string type;
    std::string params;  // as in a text line, or "layer_param" of JSON
    std::vector<ZEMBlobDimension_> inputs;
    int64_t weights = 0;  // floats in its file, at least
    int outputs = 1;
    int threads = 1;
    std::string file = {};  // what stands in front of those floats
  };

  Layer(ZEMRunningMode_ mode, const Setup& setup);

  // Inputs are converted to the layer's type once, in the first run, which the constructor makes.
  void Run();
  ZEMLayer& layer() const { return *layer_; }
  ZEMLayer::Tensors& inputs() { return inputs_; }
  ZEMLayer::Tensors& outputs() { return outputs_; }
  const std::shared_ptr<ZEMRTResource>& rt() const { return rt_; }

 private:
  ContextFor context_;
  std::shared_ptr<ZEMRTResource> rt_;
  std::shared_ptr<ZEMNet> net_;  // through which a layer finds its device
  std::shared_ptr<ZEMLayer> layer_;
  ZEMLayer::Tensors inputs_;
  ZEMLayer::Tensors outputs_;
};

struct Rival {
  std::string name;
  std::function<void()> run;
};

enum class Clock {
  kThread,  // the calling thread's own time, which other processes disturb least
  kWall,    // for work on several threads
};

// Runs `work` and its rivals in turn. Reports the best time as "us", and how many times faster that
// is than each rival's best as "times_<name>".
void Race(benchmark::State& state, const std::function<void()>& work,
          const std::vector<Rival>& rivals, Clock clock = Clock::kThread);

// A row of the benchmark; registers itself where it is defined.
void AddRow(const std::string& name, std::function<void(benchmark::State&)> row);

// The usual row: mode 2 with 8 lanes against mode 0, and 16 lanes against 8 where there are any.
void RaceAvxLayer(benchmark::State& state, const Layer::Setup& setup, std::vector<Rival> more = {});

// A layer of the device against what it costs there without a form of its own: its twin, and the
// conversions around it.
void RaceTwin(benchmark::State& state, ZEMRunningMode_ mode, const Layer::Setup& setup);

}  // namespace zem::bench
