// Whole nets against onnxruntime, and 8-bit nets against their floats as well.

#include <cmath>
#include <map>
#include <optional>
#include <stdexcept>
#include <thread>

#include "bench/compare.h"
#include "bench/net_race.h"
#include "bench/onnx_model.h"
#include "bench/onnxruntime.h"
#include "zem/core/zempublicfunc.h"

namespace zem::bench {
namespace {

// The same net with the same weights, on the inputs of `own`.
class Peer {
 public:
  // The vector gets its full size before the session is tied to its memory. The input is the
  // runner's own vector, so `own` must outlive this object.
  Peer(const ConvNet& net, int threads, NetRunner& own, bool codes) : output_(own.output().size()) {
    const NetWriter writer(net);
    const std::vector<Range> ranges = codes ? Calibrate(writer) : std::vector<Range>();
    const std::string file = folder_.Write("net.onnx", OnnxModel(writer, ranges));
    session_ =
        std::make_unique<OnnxRuntime>(file, threads, OnnxRuntime::Blob{net.input, own.input()},
                                      OnnxRuntime::Blob{own.output_size(), output_});
  }

  void Run() { session_->Run(); }
  const std::vector<float>& output() const { return output_; }

 private:
  test::TempFolder folder_;
  std::vector<float> output_;
  // Declared last so that it is destroyed first, before the vector that it writes to.
  std::unique_ptr<OnnxRuntime> session_;
};

// The median of as many runs as fill 50 ms. Workers look out for work for a while after a run, and
// take time from whoever comes next: hence the pause.
double MedianAfterPause(const std::function<void()>& run) {
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  std::vector<double> times;
  // Runs at least once. Runs of 20 ms stop after three, at 60 ms, and give the middle one; a run
  // of 70 ms stands alone.
  for (double sum = 0; sum < 0.05; sum += times.back()) times.push_back(Seconds(run));
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void RequireSame(const std::vector<float>& values, const std::vector<float>& expected,
                 double most_error) {
  // The error is measured against the largest expected value, not value by value, so that numbers
  // near zero don't fail for tiny differences. With a largest of 2 and a limit of 1e-3, 0.002 is
  // allowed. `values` must be at least as long as `expected`.
  double error = 0, largest = 0;
  for (size_t i = 0; i < expected.size(); ++i) {
    error = std::max(error, std::abs(double{values[i]} - expected[i]));
    largest = std::max(largest, std::abs(double{expected[i]}));
  }
  if (!(error <= most_error * largest))
    throw std::runtime_error("not the same: off by " + std::to_string(error / largest));
}

// Runs all in turn. Reports each one's time, and ours divided by those of the rivals.
void RaceAfterPauses(benchmark::State& state, const std::function<void()>& own,
                     const std::vector<Rival>& rivals) {
  double time = 1e9;
  std::vector<double> best(rivals.size(), 1e9);
  for (auto _ : state) {
    // Own and rivals alternate within an iteration, so that a slow spell of the machine hits them
    // alike. The best median counts.
    time = std::min(time, MedianAfterPause(own));
    for (size_t i = 0; i < rivals.size(); ++i)
      best[i] = std::min(best[i], MedianAfterPause(rivals[i].run));
  }
  state.counters["ms"] = time * 1e3;
  for (size_t i = 0; i < rivals.size(); ++i) {
    state.counters[rivals[i].name + "_ms"] = best[i] * 1e3;
    // Below 1 ours is faster: 4 ms against 5 ms gives 0.8.
    state.counters["of_" + rivals[i].name] = time / best[i];
  }
}

void RaceFloats(benchmark::State& state, const ConvNet& net, int threads) {
  NetRunner own(net, ZEMRUNNINGMODE_AVX, threads);
  Peer peer(net, threads, own, false);
  // One run of both fills the outputs for the check; a race between different results would mean
  // nothing.
  own.Run();
  peer.Run();
  RequireSame(peer.output(), own.output(), 1e-3);
  RaceAfterPauses(state, [&] { own.Run(); }, {{"peer", [&] { peer.Run(); }}});
}

void RaceCodes(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  constexpr double kMostError = 0.15;  // deep nets of noise magnify what is rounded
  NetRunner own(net, mode, threads), floats(net, ZEMRUNNINGMODE_AVX, threads);
  own.Run();
  floats.Run();
  // Both 8-bit sides are held against the float net, not against each other, so their errors don't
  // add up in one comparison.
  RequireSame(own.output(), floats.output(), kMostError);
  std::vector<Rival> rivals = {{"floats", [&] { floats.Run(); }}};
  std::optional<Peer> peer;
  // The peer's model has int8 weights, with a range for each blob, so it joins the int8 modes but
  // not the uint8 ones.
  if (IsInt8RunningMode(mode) && OnnxRuntime::IsThere()) {
    peer.emplace(net, threads, own, true);
    peer->Run();
    RequireSame(peer->output(), floats.output(), kMostError);
    // The lambdas hold references to the peer and the runners, which stay alive until the race
    // below is over.
    rivals.push_back({"peer", [&] { peer->Run(); }});
  }
  RaceAfterPauses(
      state, [&] { own.Run(); }, rivals);
}

// Initialising this constant registers the rows before main runs; its value is of no use.
const bool g_registered = [] {
  constexpr ZEMRunningMode_ kInt8 = ZEMRUNNINGMODE_AVX2_INT8;
  constexpr ZEMRunningMode_ kUint8 = ZEMRUNNINGMODE_QAT_AVX2_UINT8;
  // A multimap, since a net may have rows in several modes: swish_256x144 gets one for int8 and
  // one for uint8.
  const std::multimap<std::string, ZEMRunningMode_> quantised = {
      {"detector_512x512", kInt8}, {"portrait_640x368", kInt8},  {"swish_256x144", kInt8},
      {"swish_256x144", kUint8},   {"enlarging_128x96", kUint8},
  };
  for (const ConvNet& net : ConvNets()) {
    for (const int threads : {1, 4, 8}) {
      const std::string end = "/threads:" + std::to_string(threads);
      if (OnnxRuntime::IsThere()) {
        AddRow("Peer/" + net.name + end,
               [=](benchmark::State& state) { RaceFloats(state, net, threads); });
      }
      // Empty for nets that the table doesn't name; they get no "Codes" rows.
      const auto [first, last] = quantised.equal_range(net.name);
      for (auto row = first; row != last; ++row) {
        const ZEMRunningMode_ mode = row->second;
        AddRow("Codes/" + net.name + "/mode:" + std::to_string(mode) + end,
               [=](benchmark::State& state) { RaceCodes(state, net, mode, threads); });
      }
    }
  }
  return true;
}();

}  // namespace
}  // namespace zem::bench
