/*
 * Runs nets through the engine's C interface and races them against another running mode or
 * against a single thread. WriteNet turns a net into the files that a mode loads, NetRunner
 * creates an engine from them and keeps its buffers for all runs, and AddNetRows registers the
 * races. Calls that create, query or run an engine go through Check, which turns error codes into
 * exceptions.
 */
#include "bench/net_race.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "bench/compare.h"
#include "bench/quantised_net.h"
#include "zem/core/zempublicfunc.h"

namespace zem::bench {
namespace {

void Check(ZEMErrorCode_ code, const char* call) {
  if (code != ZEM_OK) throw std::runtime_error(call + (" answers " + std::to_string(code)));
}

// As between the frames of a video. The median, since what counts is how workers mostly wake.
double TimeAfterPauses(NetRunner& runner) {
  std::vector<double> times(15);
  for (double& time : times) {
    // The pause stays outside the timed part, which begins with the request.
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    time = Seconds([&] { runner.Run(); });
  }
  std::sort(times.begin(), times.end());
  return times[times.size() / 2];
}

void RaceRival(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode,
               ZEMRunningMode_ rival_mode) {
  NetRunner own(net, mode), rival(net, rival_mode);
  // Has to come before Race, whose runs would leave no first frame to time. The ratio is formed
  // after it, since it needs the "us" counter: 0.003 s against 2000 us gives 1.5.
  const double first = Seconds([&] { own.Run(); });
  Race(state, [&] { own.Run(); }, {{"mode_" + std::to_string(rival_mode), [&] { rival.Run(); }}});
  state.counters["first_frame_slower"] = first * 1e6 / state.counters["us"];
}

void RaceOneThread(benchmark::State& state, const ConvNet& net, ZEMRunningMode_ mode, int threads) {
  NetRunner own(net, mode, threads), one(net, mode);
  Race(
      state, [&] { own.Run(); }, {{"one_thread", [&] { one.Run(); }}}, Clock::kWall);
  // Above 1, more threads still win when each request follows a pause.
  state.counters["with_pauses"] = TimeAfterPauses(one) / TimeAfterPauses(own);
}

}  // namespace

void WriteNet(const NetWriter& net, ZEMRunningMode_ mode, const std::string& folder) {
  const auto write = [&](const char* name, std::string_view content) {
    // The temporary stream closes at the end of the statement, so the file is complete before
    // anything loads it.
    std::ofstream(folder + name, std::ios::binary) << content;
  };
  write("/net.json", net.Description());
  const std::vector<float>& weights = net.weights();
  const bool uint8 = IsUint8RunningMode(mode);
  std::vector<Range> ranges;
  // Both quantised kinds get a table of calibrated ranges. Only uint8 modes get quantised weights
  // too, made from the same ranges so that both files agree; int8 modes load the floats.
  if (uint8 || IsInt8RunningMode(mode)) {
    ranges = Calibrate(net);
    write("/table.json", QuantisationTable(net, ranges, uint8));
  }
  if (uint8) return write("/net.bin", Uint8Weights(net, ranges));
  write("/net.bin", {reinterpret_cast<const char*>(weights.data()), 4 * weights.size()});
}

NetRunner::NetRunner(const ConvNet& net, ZEMRunningMode_ mode, int threads)
    : context_(mode, threads) {
  const test::TempFolder folder;
  // The folder lasts no longer than this constructor, so the engine must have read its files when
  // Create returns.
  WriteNet(NetWriter(net, IsUint8RunningMode(mode)), mode, folder.path());
  Create(folder.path(), net.input, mode, {"output"});
}

NetRunner::NetRunner(const std::string& folder, const ZEMBlobDimension_& input,
                     ZEMRunningMode_ mode, const std::vector<std::string>& outputs)
    : context_(mode, 1) {
  Create(folder, input, mode, outputs);
}

void NetRunner::Create(const std::string& folder, ZEMBlobDimension_ input, ZEMRunningMode_ mode,
                       const std::vector<std::string>& outputs) {
  const std::string text = folder + "/net.json", weights = folder + "/net.bin";
  const std::string table = folder + "/table.json";
  const char* first = "input";
  std::vector<const char*> names;
  for (const std::string& output : outputs) names.push_back(output.c_str());
  // Holds bare pointers to locals and to the strings in `outputs`, which outlive the call that
  // creates the engine.
  ZEMModelEngineParam_ param = {};
  param.param_file = text.c_str();
  param.bin_file = weights.c_str();
  if (std::filesystem::exists(table)) param.table_file = table.c_str();
  param.use_int8bin = IsUint8RunningMode(mode);
  param.input_blobs = &first;
  param.output_blobs = names.data();
  param.output_count = names.size();
  param.input_count = param.inplace_mode = 1;
  param.input_dim = &input;
  param.running_mode = mode;
  param.input_data_type = param.output_data_type = ZEM_FP32;

  Check(ZEMModelEngineCreate(context_.handle(), &param, &engine_), "ZEMModelEngineCreate");
  // input_ is still empty, so the noise has the same seed in each runner.
  AddNoise(size_t{1} * input.n * input.c * input.h * input.w, 1, input_);
  for (const char* output : names) {
    ZEMBlobDimension_& size = output_size_;
    Check(ZEMModelEngineGetBlobDimension(engine_, output, &size), "ZEMModelEngineGetBlobDimension");
    outputs_.emplace_back(size_t{1} * size.n * size.c * size.h * size.w);
  }
}

// The body runs before members are destroyed, so the engine goes before its context.
NetRunner::~NetRunner() { ZEMModelEngineDestroy(engine_); }

void NetRunner::Run() {
  void* input = input_.data();
  std::vector<void*> outputs;
  for (std::vector<float>& output : outputs_) outputs.push_back(output.data());
  Check(ZEMModelEngineDoProcess(engine_, &input, outputs.data()), "ZEMModelEngineDoProcess");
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
