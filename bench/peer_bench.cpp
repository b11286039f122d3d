// Whole nets against onnxruntime: the time of each, and ours divided by the peer's.

#include <cmath>
#include <stdexcept>
#include <thread>

#include "bench/compare.h"
#include "bench/net_race.h"
#include "bench/onnx_model.h"
#include "bench/onnxruntime.h"

namespace zem::bench {
namespace {

// The same net with the same weights, on the inputs of `own`.
class Peer {
 public:
  Peer(const ConvNet& net, int threads, NetRunner& own)
      : output_(own.output().size()),
        session_(Write(net), threads, {"0", net.input, own.input()},
                 {own.output_name(), own.output_size(), output_}) {}

  void Run() { session_.Run(); }

  // The largest difference from `expected`, as a part of its largest value.
  double ErrorAgainst(const std::vector<float>& expected) const {
    double error = 0, largest = 0;
    for (size_t i = 0; i < expected.size(); ++i) {
      error = std::max(error, std::abs(double{output_[i]} - expected[i]));
      largest = std::max(largest, std::abs(double{expected[i]}));
    }
    return error / largest;
  }

 private:
  std::string Write(const ConvNet& net) const {
    NetWriter writer(net.input.c);
    net.write(writer);
    return folder_.Write("net.onnx", OnnxModel(writer, net.input));
  }

  test::TempFolder folder_;
  std::vector<float> output_;
  OnnxRuntime session_;
};

// The median of as many runs as fill 50 ms. Workers look out for work for a while after a run, and
// take time from whoever comes next: hence the pause.
double MedianAfterPause(const std::function<void()>& run) {
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  std::vector<double> times;
  for (double sum = 0; sum < 0.05; sum += times.back()) times.push_back(Seconds(run));
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void RacePeer(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  NetRunner own(net, mode, threads);
  Peer peer(net, threads, own);
  own.Run();
  peer.Run();
  if (const double error = peer.ErrorAgainst(own.output()); !(error < 1e-3))
    throw std::runtime_error("not the same: off by " + std::to_string(error));

  double time = 1e9, peer_time = 1e9;
  for (auto _ : state) {
    time = std::min(time, MedianAfterPause([&] { own.Run(); }));
    peer_time = std::min(peer_time, MedianAfterPause([&] { peer.Run(); }));
  }
  state.counters["ms"] = time * 1e3;
  state.counters["peer_ms"] = peer_time * 1e3;
  state.counters["of_peer"] = time / peer_time;
}

const bool g_registered = [] {
  if (!OnnxRuntime::IsThere()) return false;
  for (const ConvNet& net : ConvNets()) {
    for (const int threads : {1, 4, 8}) {
      AddRow("Peer/" + net.name + "/threads:" + std::to_string(threads),
             [=](benchmark::State& state) { RacePeer(state, net, ZEMRUNNINGMODE_AVX, threads); });
    }
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
