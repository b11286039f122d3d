#include "bench/net_race.h"

#include <stdexcept>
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
  NetWriter writer(net.input.c, IsUint8RunningMode(mode));
  net.write(writer);
  Create(writer, net.input, mode, writer.last().number);
}

NetRunner::NetRunner(const NetWriter& net, const ZEMBlobDimension_& input)
    : context_(ZEMRUNNINGMODE_AVX, 1) {
  Create(net, input, ZEMRUNNINGMODE_AVX, 0);
}

void NetRunner::Create(const NetWriter& net, ZEMBlobDimension_ input, ZEMRunningMode_ mode,
                       int first_output) {
  ZEMModelEngineParam_ param = {};
  const std::string text = folder_.Write("net.json", net.Description());
  std::string weights(reinterpret_cast<const char*>(net.weights().data()),
                      net.weights().size() * sizeof(float));
  std::string table;
  if (IsInt8RunningMode(mode) || IsUint8RunningMode(mode)) {
    const std::vector<Range> ranges = Calibrate(net, input);
    param.use_int8bin = IsUint8RunningMode(mode);
    if (param.use_int8bin) weights = Uint8Weights(net, ranges);
    table = folder_.Write("table.json", QuantisationTable(net, ranges, param.use_int8bin));
    param.table_file = table.c_str();
  }
  weights = folder_.Write("net.bin", weights);
  std::vector<std::string> names;
  for (int blob = first_output; blob <= net.last().number; ++blob)
    names.push_back(std::to_string(blob));
  std::vector<const char*> outputs;
  for (const std::string& name : names) outputs.push_back(name.c_str());
  const char* first = "0";
  param.param_file = text.c_str();
  param.bin_file = weights.c_str();
  param.input_blobs = &first;
  param.output_blobs = outputs.data();
  param.output_count = outputs.size();
  param.input_count = param.inplace_mode = 1;
  param.input_dim = &input;
  param.running_mode = mode;
  param.input_data_type = param.output_data_type = ZEM_FP32;

  Check(ZEMModelEngineCreate(context_.handle(), &param, &engine_), "ZEMModelEngineCreate");
  AddNoise(size_t{1} * input.n * input.c * input.h * input.w, 1, input_);
  for (const char* output : outputs) {
    ZEMBlobDimension_& size = output_size_;
    Check(ZEMModelEngineGetBlobDimension(engine_, output, &size), "ZEMModelEngineGetBlobDimension");
    outputs_.emplace_back(size_t{1} * size.n * size.c * size.h * size.w);
  }
}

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
