#include "bench/net_race.h"

#include <stdexcept>
#include <thread>

#include "bench/compare.h"

namespace zem::bench {
namespace {

void Check(ZEMErrorCode_ code, const char* call) {
  if (code != ZEM_OK) throw std::runtime_error(call + (" answers " + std::to_string(code)));
}

// As between the frames of a video. The median, since what counts is how workers mostly wake.
double TimeAfterPauses(NetRunner& runner) {
  std::vector<double> times(15);
  for (double& time : times) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    time = Seconds([&] { runner.Run(); });
  }
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void RaceRival(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode,
               ZEMRunningMode_ rival_mode) {
  NetRunner own(net, mode), rival(net, rival_mode);
  const double first = Seconds([&] { own.Run(); });
  Race(state, [&] { own.Run(); }, {{"mode_" + std::to_string(rival_mode), [&] { rival.Run(); }}});
  state.counters["first_frame_slower"] = first * 1e6 / state.counters["us"];
}

void RaceOneThread(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  NetRunner own(net, mode, threads), one(net, mode);
  Race(
      state, [&] { own.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  state.counters["with_pauses"] = TimeAfterPauses(one) / TimeAfterPauses(own);
}

}  // namespace

NetRunner::NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads)
    : context_(mode, threads) {
  NetWriter files(net.input.c);
  net.write(files);
  const std::string text = folder_.Write("net.json", files.Description());
  const std::string weights = folder_.Write(
      "net.bin",
      {reinterpret_cast<const char*>(files.weights().data()), 4 * files.weights().size()});
  output_name_ = std::to_string(files.last().number);
  const char *input = "0", *output = output_name_.c_str();
  ZEMBlobDimension_ size = net.input;
  ZEMModelEngineParam_ param = {};
  param.param_file = text.c_str();
  param.bin_file = weights.c_str();
  param.input_blobs = &input;
  param.output_blobs = &output;
  param.input_count = param.output_count = param.inplace_mode = 1;
  param.input_dim = &size;
  param.running_mode = mode;
  param.input_data_type = param.output_data_type = ZEM_FP32;

  Check(ZEMModelEngineCreate(context_.handle(), &param, &engine_), "ZEMModelEngineCreate");
  AddNoise(size_t{1} * size.n * size.c * size.h * size.w, 1, input_);
  Check(ZEMModelEngineGetBlobDimension(engine_, output, &output_size_),
        "ZEMModelEngineGetBlobDimension");
  const ZEMBlobDimension_& out = output_size_;
  output_.resize(size_t{1} * out.n * out.c * out.h * out.w);
}

NetRunner::~NetRunner() { ZEMModelEngineDestroy(engine_); }

void NetRunner::Run() {
  void *input = input_.data(), *output = output_.data();
  Check(ZEMModelEngineDoProcess(engine_, &input, &output), "ZEMModelEngineDoProcess");
}

void AddNetRows(const std::string& prefix, ZEMRunningMode_ mode, ZEMRunningMode_ rival) {
  for (const ConvNet& net : ConvNets()) {
    if (net.pads && mode == ZEMRUNNINGMODE_FMA_NC8HWC8_FP32) continue;
    const std::string name = prefix + "/" + net.name + "/threads:";
    AddRow(name + "1", [=](benchmark::State& state) { RaceRival(state, net, mode, rival); });
    for (const int threads : {2, 4, 8}) {
      AddRow(name + std::to_string(threads),
             [=](benchmark::State& state) { RaceOneThread(state, net, mode, threads); });
    }
  }
}

}  // namespace zem::bench
