// The most memory that whole nets take on one thread, less what a tiny one takes, in MB. Measured
// processes begin with what this one has, so run these rows in front of all others.

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <stdexcept>

#include "bench/net_race.h"
#include "bench/onnx_model.h"
#include "bench/onnxruntime.h"

namespace zem::bench {
namespace {

// Of a process of its own that does the work.
double PeakOf(const std::function<void()>& work) {
  const pid_t child = fork();
  if (child == 0) {
    try {
      work();
    } catch (...) {
      _exit(1);
    }
    _exit(0);
  }
  int status = 0;
  rusage usage = {};
  if (wait4(child, &status, 0, &usage) != child || status != 0)
    throw std::runtime_error("a process has failed");
  return usage.ru_maxrss / 1024.0;
}

double OwnPeak(const ConvNet& net, ZEMRunningMode_ mode) {
  const test::TempFolder folder;
  // In another process, since what it frees would serve the one that is measured.
  PeakOf([&] { WriteNet(NetWriter(net), mode, folder.path()); });
  return PeakOf([&] {
    NetRunner runner(folder.path(), net.input, mode);
    for (int i = 0; i < 2; ++i) runner.Run();
  });
}

double PeerPeak(const ConvNet& net) {
  const test::TempFolder folder;
  PeakOf([&] { folder.Write("net.onnx", OnnxModel(NetWriter(net))); });
  return PeakOf([&] {
    std::vector<float> input;
    AddNoise(size_t{1} * net.input.n * net.input.c * net.input.h * net.input.w, 1, input);
    OnnxRuntime session(folder.path() + "/net.onnx", 1, {net.input, input});
    for (int i = 0; i < 2; ++i) session.Run();
  });
}

void MeasurePeaks(benchmark::State& state, const ConvNet& net) {
  ConvNet tiny = ConvNets()[0];
  tiny.input.h = tiny.input.w = 8;
  for (const auto mode : {ZEMRUNNINGMODE_AVX, ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32}) {
    int supported = 0;
    ZEMIsSupportModelRunningMode(mode, &supported);
    if (!supported) continue;
    state.counters["mode_" + std::to_string(mode)] = OwnPeak(net, mode) - OwnPeak(tiny, mode);
  }
  if (OnnxRuntime::IsThere()) state.counters["peer"] = PeerPeak(net) - PeerPeak(tiny);
  for (auto _ : state) continue;  // there is nothing to time
}

const bool g_registered = [] {
  std::vector<ConvNet> nets = ConvNets();
  nets.push_back(MattingNet());
  for (const ConvNet& net : nets)
    AddRow("Memory/" + net.name, [=](benchmark::State& state) { MeasurePeaks(state, net); });
  return true;
}();

}  // namespace
}  // namespace zem::bench
