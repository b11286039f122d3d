/*
 * Builds single layers in working contexts and measures them against rivals. Layer's constructor
 * does all the preparation, from context and parameters through scales and weights to inputs and a
 * first run, so that Race times little besides Forward. Race takes turns between the work and its
 * rivals and keeps the best time of each. Failures travel as exceptions up to AddRow, which turns
 * them into a skipped row. RaceAvxLayer and RaceTwin put together the common pairings from these
 * parts.
 */
#include "bench/layer_race.h"

#include <ctime>
#include <iterator>
#include <sstream>
#include <stdexcept>

#include <json/json.h>

#include "bench/layer_loop.h"
#include "d3d/zemlayer_d3d.h"
#include "zem/core/zemmultithreadacc.h"
#include "zem/core/zempublicfunc.h"
#include "zem/engine/zemcontext.h"
#include "zem/layers/quant/zemquantize.h"
#include "zem/net/zemlayerreg.h"
#include "zem/net/zemnet.h"

namespace zem::bench {
namespace {

void Require(ZEMErrorCode_ code, const std::string& what) {
  if (code != ZEM_OK) throw std::runtime_error(what + " answers " + std::to_string(code));
}

ZEMErrorCode_ LoadParams(ZEMLayer& layer, const std::string& params) {
  std::istringstream text(params);
  // The brace must be the very first character to select JSON. Other text is split at white space,
  // and an empty string gives an empty list of tokens.
  if (params.starts_with('{')) {
    Json::Value json;
    text >> json["layer_param"];
    return layer.LoadParamJson(json, true);
  }
  std::list<std::string> tokens{std::istream_iterator<std::string>(text), {}};
  return layer.LoadParam(tokens, true);
}

// A table that fits inputs between -1 and 1.
void LoadScales(ZEMLayer& layer, ZEMRunningMode_ mode, const Layer::Setup& setup) {
  constexpr int kMostChannels = 4096;
  const bool uint8 = IsUint8RunningMode(mode);
  // The uint8 modes take the size of one step, the others the factor to multiply by: 127 for
  // inputs becomes 1/127 or stays 127. An input of 1 is then code 127, or 255 with the zero point
  // at 128.
  const auto scale = [&](float multiplier) { return uint8 ? 1 / multiplier : multiplier; };
  Json::Value table;
  // All entries are equal, so the table only has to be at least as long as the layer has channels.
  for (int i = 0; i < kMostChannels; ++i)
    table[uint8 ? "weight_qat_scale" : "weight_scale"].append(scale(127));
  if (uint8) {
    layer.LoadTable4StaticQuantization(table, "per_channel");
  } else if (IsInt8RunningMode(mode)) {
    layer.LoadTable(table, false, true, true, "per_channel");  // a dynamic one names no blobs
    layer.set_dynamic_quantization(false);
  } else {
    layer.LoadTable(table, true, "per_channel");
  }
  layer.set_input_scale(std::vector<float>(setup.inputs.size(), scale(127)));
  // A factor of 8 leaves room for outputs up to about 16 in size, 127 / 8, before they saturate.
  layer.set_output_scale({scale(8)});
  layer.set_input_uint8_zero_point(std::vector<uint8_t>(setup.inputs.size(), 128));
  layer.set_output_uint8_zero_point({128});
}

// Tensors don't convert between floats and codes by themselves.
void MakeCodes(const std::shared_ptr<ZEMRTResource>& rt, ZEMDataType_ type, ZEMTensor& tensor) {
  std::shared_ptr<ZEMBuff> floats;
  std::shared_ptr<ZEMBuff> codes;
  // The floats are fetched before the coded form is generated, and this pointer keeps them alive
  // while they are read.
  tensor.GetDataBuff(ZEM_FP32, floats);
  tensor.GenerateData(rt, type, false, false);
  tensor.GetDataBuff2Write(type, codes);
  auto* from = static_cast<ZEMBuffFp32*>(floats.get());
  if (type == ZEM_INT8) {
    // The factor 127 here, and the zero point 128 and step 1/127 below, must match what LoadScales
    // tells the layer, or it would misread its inputs.
    Quantize(from, static_cast<ZEMBuffInt8*>(codes.get()), 127);
  } else {
    StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(from, static_cast<ZEMBuffNhwc4UInt8*>(codes.get()), 128,
                                            1.0f / 127);
  }
}

double Now(Clock clock) {
  timespec time;
  // The thread clock counts only processor time of the caller, so waiting and other threads' work
  // don't show. Only differences between two readings mean anything.
  clock_gettime(clock == Clock::kThread ? CLOCK_THREAD_CPUTIME_ID : CLOCK_MONOTONIC, &time);
  return time.tv_sec + time.tv_nsec * 1e-9;
}

// The time of one run with warm caches. Short runs are repeated: reading a clock takes time too.
double TimeOf(const std::function<void()>& run, Clock clock) {
  // The first run warms the caches and gives an estimate of the length. Above 20 ms it is the
  // answer itself, since a cold start hardly matters there.
  double start = Now(clock);
  run();
  const double cold = Now(clock) - start;
  if (cold > 0.02) return cold;
  // Aims at about 200 microseconds of work: a run of 10 microseconds is repeated 20 times, one of
  // 1 ms once, and the very short ones 200 times at most.
  const int runs = static_cast<int>(std::clamp(200e-6 / cold, 1.0, 200.0));
  start = Now(clock);
  for (int i = 0; i < runs; ++i) run();
  return (Now(clock) - start) / runs;
}

// The library's lines would stand between the figures.
const bool g_quiet = (ZEMSetLogFuncSimple([](int, const char*) {}), true);

}  // namespace

ContextFor::ContextFor(ZEMRunningMode_ mode, int threads)
    : device_key_("enable_software_device", IsD3DRunningMode(mode) ? "1" : "") {
  ZEMInitParam_* param = nullptr;
  Require(IsD3DRunningMode(mode) ? ZEMGetInitParam4D3D(threads, -1, &param)
                                 : ZEMGetInitParam4CPU(threads, &param),
          "the init parameter");
  Require(ZEMInitialize(param, &handle_), "ZEMInitialize");
}

ContextFor::~ContextFor() { ZEMUninitialize(handle_); }

Layer::Layer(ZEMRunningMode_ mode, const Setup& setup) : context_(mode, setup.threads) {
  auto* const context = static_cast<ZEMContextInterface*>(context_.handle());
  rt_ = context->rt_resource_mgr()->rtresource();
  rt_->set_use_tensor_mem_cache(false);

  InitLayerMap();
  // The registry has to be filled by InitLayerMap first. A type unknown in this mode makes at()
  // throw, and the row is skipped.
  layer_ = ZEMLayerRegistry::ShareRegistry()->GetLayerCreatorMap(mode).at(setup.type)();
  layer_->set_layer_type(setup.type);
  if (IsD3DRunningMode(mode)) {
    net_ = std::make_shared<ZEMNet>();
    net_->set_ctx(context);
    layer_->set_net(net_);
  }
  layer_->set_default_thread_cnt(setup.threads);
  Require(LoadParams(*layer_, setup.params), setup.type + " " + setup.params);
  if (IsInt8RunningMode(mode) || IsUint8RunningMode(mode) || IsWtInt8ActFp32RunningMode(mode))
    LoadScales(*layer_, mode, setup);
  const std::vector<float> weights = Values(setup.weights);
  // The length is passed explicitly because the floats' bytes contain zeros, which would otherwise
  // end the string.
  std::istringstream file(setup.file + std::string(reinterpret_cast<const char*>(weights.data()),
                                                   weights.size() * sizeof(float)));
  Require(layer_->LoadBin(file), "LoadBin of " + setup.type);
  Require(layer_->SyncParamToDev(), "SyncParamToDev of " + setup.type);

  for (const ZEMBlobDimension_& dim : setup.inputs) {
    std::vector<float> values = Values(size_t{1} * dim.n * dim.c * dim.h * dim.w);
    inputs_.push_back(test::MakeTensor(dim.n, dim.c, dim.h, dim.w));
    inputs_.back()->SyncFromCustomBuff(rt_, ZEM_FP32, ZEM_FP32, values.data());
    // Frames can't be made of floats: they get the floats' bytes.
    const ZEMDataType_ type = layer_->perfer_input_data_type();
    if (type == ZEM_UINT8_RAW || type == ZEM_D3D_UINT8) {
      // There are bytes enough: a 1x3xHxW input has 12 bytes of floats per pixel, and NV12 reads
      // one and a half.
      inputs_.back()->SyncFromCustomBuff(rt_, type, type == ZEM_UINT8_RAW ? type : ZEM_UINT8_NV12,
                                         values.data());
    }
    if (layer_->is_int8_layer()) MakeCodes(rt_, layer_->perfer_input_data_type(), *inputs_.back());
  }
  for (int i = 0; i < setup.outputs; ++i) outputs_.push_back(std::make_shared<ZEMTensor>());
  // Also gives the outputs their shape and memory, which callers rely on when they take references
  // to those buffers right after construction.
  Run();
}

void Layer::Run() {
  rt_->acc_threads()->BeginRequest();
  const ZEMErrorCode_ code = layer_->Forward(rt_, false, inputs_, outputs_);
  rt_->acc_threads()->EndRequest();
  // Checked only after EndRequest, so a failed Forward doesn't leave the request open when this
  // throws.
  Require(code, layer_->layer_type());
}

void Race(benchmark::State& state, const std::function<void()>& work,
          const std::vector<Rival>& rivals, Clock clock) {
  constexpr int kLeastRounds = 3;
  double own = 1e9;
  std::vector<double> best(rivals.size(), 1e9);
  for (auto _ : state) {
    for (int round = 0; round < kLeastRounds; ++round) {
      // Work and rivals alternate within a round, so a change in the machine's speed touches all
      // of them. With the five iterations of AddRow each gets 15 measurements, and the minimum
      // discards disturbed ones.
      own = std::min(own, TimeOf(work, clock));
      for (size_t i = 0; i < rivals.size(); ++i)
        best[i] = std::min(best[i], TimeOf(rivals[i].run, clock));
    }
  }
  state.counters["us"] = own * 1e6;
  // Above 1 means the work is faster: 2 microseconds against a rival's 8 gives 4.
  for (size_t i = 0; i < rivals.size(); ++i)
    state.counters["times_" + rivals[i].name] = best[i] / own;
}

void AddRow(const std::string& name, std::function<void(benchmark::State&)> row) {
  benchmark::RegisterBenchmark(name.c_str(),
                               [row](benchmark::State& state) {
                                 try {
                                   row(state);
                                 } catch (const std::exception& error) {
                                   // An exception that left the benchmark function would end the
                                   // whole program; here the remaining rows still run.
                                   state.SkipWithError(error.what());
                                 }
                               })
      ->Iterations(5)
      ->Unit(benchmark::kMillisecond);
}

void RaceAvxLayer(benchmark::State& state, const Layer::Setup& setup, std::vector<Rival> more) {
  Layer plain(ZEMRUNNINGMODE_C, setup);
  Layer avx(ZEMRUNNINGMODE_AVX, setup);
  more.push_back({"plain", [&] { plain.Run(); }});
  {
    // The inner block ends the ruling-out before the wide lanes are asked for and timed below.
    const test::RuledOut eight_lanes({ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32});
    Race(
        state, [&] { avx.Run(); }, more);
  }
  if (!UseAvx512()) return;
  double wide = 1e9;
  // Fifteen rounds equal what Race makes over five iterations, so both minima come from equally
  // many tries.
  for (int round = 0; round < 15; ++round)
    wide = std::min(wide, TimeOf([&] { avx.Run(); }, Clock::kThread));
  // Turns the microseconds stored by Race back into seconds: 100 there and 0.00005 here give a
  // gain of 2.
  state.counters["gain_of_16_lanes"] = state.counters["us"] / 1e6 / wide;
}

void RaceTwin(benchmark::State& state, ZEMRunningMode_ mode, const Layer::Setup& setup) {
  Layer device(mode, setup);
  Layer twin(ZEMRUNNINGMODE_AVX, setup);
  ZEMLayer::Tensors outputs = {std::make_shared<ZEMTensor>()};
  const auto through_twin = [&] {
    // Without this mark the twin could reuse the floats of its previous pass, and the input
    // conversion would be timed only once.
    for (const auto& input : device.inputs()) input->MarkValid(DeviceDataType(mode));
    twin.layer().Forward(device.rt(), false, device.inputs(), outputs);
    outputs[0]->GenerateData(device.rt(), DeviceDataType(mode), true, false);
  };
  Race(state, [&] { device.Run(); }, {{"twin_and_conversions", through_twin}});
}

}  // namespace zem::bench
