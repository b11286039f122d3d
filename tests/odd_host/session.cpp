/*
 * Writes small nets with known weights to disk and drives the library's C interface through them,
 * from a context's start to its end. The constructors write the files, and the Run methods make
 * one context and then two engines in turn, check what these compute and destroy them. Calls that
 * may fail go through one Calls object per run, which repeats them until its budget of failures is
 * spent. Anything else that goes wrong ends the process through Require. An engine has to be
 * destroyed before the context it was made on.
 */
#include "tests/odd_host/session.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <fstream>

#include "tests/odd_host/failing_new.h"
#include "zem_core.h"

namespace zem::test {
namespace {

// Unlike assert, this also checks in builds that define NDEBUG.
void Require(bool condition, const char* what, int code = 0) {
  if (condition) return;
  std::fprintf(stderr, "%s failed, code %d\n", what, code);
  std::abort();
}

// The inner block goes first, because its address is read from the outer one.
void Drop(ZEMInitParam_* param) {
  std::free(param->param);
  std::free(param);
}

// On success the blocks handed over are not freed here, and on failure both are. A plain context
// takes only params[0], so params[1] is freed even when all went well.
ZEMErrorCode_ MakeContext(Session::Kind kind, bool on_device, void** ctx) {
  ZEMInitParam_* params[2] = {};
  if (on_device)
    ZEMGetInitParam4D3D(2, -1, &params[0]);
  else
    ZEMGetInitParam4CPU(2, &params[0]);
  ZEMGetInitParam4CPU(1, &params[1]);
  const ZEMErrorCode_ code = kind == Session::kPlain ? ZEMInitialize(params[0], ctx)
                             : kind == Session::kComplex
                                 ? ZEMInitializeComplex(params[0], params[1], ctx)
                                 : ZEMInitializeWithScheduler(params, 2, ctx);
  if (code != ZEM_OK) Drop(params[0]);
  if (code != ZEM_OK || kind == Session::kPlain) Drop(params[1]);
  return code;
}

// Both sides of a complex engine get the same parameter block. The engine pointer is cleared
// first, so that after a failure a value in it means an engine was left behind, which must go
// before the next try overwrites the pointer.
ZEMErrorCode_ MakeEngine(const Session& session, ZEMBlobDimension_ size, void* ctx, void** engine) {
  const char* input = "in";
  const char* output = "out";
  ZEMModelEngineParam_ param{};
  param.param_file = session.description.c_str();
  param.bin_file = session.weights.c_str();
  param.table_file = session.table.c_str();
  param.input_blobs = &input;
  param.output_blobs = &output;
  param.input_count = param.output_count = 1;
  param.input_dim = &size;
  param.input_data_type = param.output_data_type = ZEM_FP32;
  param.use_remote_calc = session.remote;
  param.running_mode = session.mode;
  param.inplace_mode = session.inplace;
  *engine = nullptr;
  const ZEMErrorCode_ code = session.kind == Session::kComplex
                                 ? ZEMModelEngineComplexCreate(ctx, &param, &param, true, engine)
                                 : ZEMModelEngineCreate(ctx, &param, engine);
  if (code != ZEM_OK && *engine) {
    Require(ZEMModelEngineDestroy(*engine) == ZEM_OK, "destroying an engine that failed");
  }
  return code;
}

// Makes a call again when it fails, as often as is allowed.
struct Calls {
  template <typename Function>
  void operator()(const char* what, Function function) {
    for (ZEMErrorCode_ code; (code = function()) != ZEM_OK;) {
      // The value before the decrement counts: with 0 allowed the first failure ends the process,
      // with 2 the third.
      Require(failures_allowed-- > 0, what, code);
    }
  }

  // Used up by all calls made through one object, so it limits a whole run and not a single call.
  int failures_allowed;
};

}  // namespace

Session::Session(const std::string& folder, int large_layers)
    : description(folder + "/net.param"), weights(folder + "/net.bin") {
  std::ofstream text(description), numbers(weights, std::ios::binary);
  // Five fixed layers, and around the large ones a layer that widens to 512 channels and one that
  // narrows again: 3 large layers make 10.
  text << 5 + (large_layers > 0 ? large_layers + 2 : 0) << " 0\nInput in 0 1 in\n";
  std::string blob = "in";
  // A word of 0, and a kernel that holds a single 1. The file has holes, which read as zeros.
  const auto pass_on = [&](int inputs, int outputs, int kernel) {
    const std::string next = blob + "_";
    const std::streamoff begin = numbers.tellp(), count = inputs * outputs * kernel * kernel;
    text << "Convolution " << next << " 1 1 " << blob << ' ' << next << ' ' << outputs << ' '
         << kernel << " 1 " << kernel / 2 << " 0 1 " << count << '\n';
    const float one = 1, zero = 0;
    // Skips the leading word and lands in the middle of the first kernel: for kernel 3, 1 + 9 / 2
    // is word 5, the centre of nine. So output channel 0 repeats input channel 0, and the other
    // channels are 0.
    numbers.seekp(begin + 4 * (1 + kernel * kernel / 2));
    numbers.write(reinterpret_cast<const char*>(&one), 4);
    // Writing the last weight gives the file its full length, and puts tellp where the next layer
    // begins.
    numbers.seekp(begin + 4 * count);
    numbers.write(reinterpret_cast<const char*>(&zero), 4);
    blob = next;
  };
  constexpr int kWidth = 512;
  if (large_layers > 0) pass_on(1, kWidth, 1);
  for (int i = 0; i < large_layers; ++i) pass_on(kWidth, kWidth, 3);
  if (large_layers > 0) pass_on(kWidth, 1, 1);
  text << "Convolution sum 1 1 " << blob
       << " summed 1 3 1 1 1 1 9\n"
          "ReLU rectify 1 1 summed rectified 0.5\n"
          "Deconvolution spread 1 1 rectified pairs 1 2 2 0 0 1 4\n"
          "Scale last 1 1 pairs out 1 1\n";
  // A word of 0, kernel, bias; a word of 0, kernel; factor and addend.
  const float file[] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, -60, 0, 1, 1, 2, 2, 2, 3};
  numbers.write(reinterpret_cast<const char*>(file), sizeof(file));
}

void Session::Run(int failures_allowed) const {
  Calls call = {failures_allowed};
  void* ctx = nullptr;
  call("making a context",
       [&] { return MakeContext(kind, mode == ZEMRUNNINGMODE_D3D_FP32, &ctx); });
  for (int i = 0; i < 2; ++i) {
    void* engine = nullptr;
    call("making an engine", [&] { return MakeEngine(*this, {1, 1, 2, 2}, ctx, &engine); });
    ZEMBlobDimension_ size{};
    call("asking a size", [&] { return ZEMModelEngineGetBlobDimension(engine, "out", &size); });
    Require(size.n == 1 && size.c == 1 && size.h == 4 && size.w == 4, "the size");

    std::array<float, 4> in = {1, 2, 3, 4};
    std::array<float, 16> out = {};
    void* inputs[] = {in.data()};
    void* outputs[] = {out.data()};
    call("a request", [&] { return ZEMModelEngineDoProcess(engine, inputs, outputs); });
    // The first pixel gives 5 * 1 + 6 * 2 + 8 * 3 + 9 * 4 - 60 = 17, spread as 17 and 34, then
    // doubled plus 3: 37 and 71. The third gives 47 - 60 = -13, which the ReLU halves to -6.5,
    // hence -10 and -23.
    Require(out == std::array<float, 16>{37, 37, 17, 17, 71, 71, 31, 31,  //
                                         -10, -10, -20, -20, -23, -23, -43, -43},
            "the result");
    call("a new stream", [&] { return ZEMModelEngineClearCalcCache(engine); });
    Require(ZEMModelEngineDestroy(engine) == ZEM_OK, "destroying an engine");
  }
  Require(ZEMUninitialize(ctx) == ZEM_OK, "ending a context");
}

GrowingSession::GrowingSession(const std::string& folder, ZEMRunningMode_ mode) : session_(folder) {
  constexpr int kWidth = 16;
  session_.mode = mode;
  session_.inplace = true;
  // The member session_ has already written its own net to these paths. Opening them again empties
  // both files.
  std::ofstream text(session_.description), numbers(session_.weights, std::ios::binary);
  if (mode == ZEMRUNNINGMODE_C) {
    text << "2 0\nInput in 0 1 in\nSmoothWeight out 1 1 in out 1 4\n";
    // The weights file stays empty in this mode, and no table is named.
    return;
  }
  session_.table = folder + "/net.json";
  std::ofstream table(session_.table);
  std::string blob = "in";
  // The table gets one entry for each layer, in the order of the description, so a layer added
  // below must be written to both and counted in the 7.
  table << R"({"quant_table":[{"layer_type":"Input","output_scale":[127]})";
  const auto convolve = [&](const std::string& to, int inputs, int outputs, int kernel) {
    const int count = inputs * outputs * kernel * kernel;
    text << "Convolution " << to << " 1 1 " << blob << ' ' << to << ' ' << outputs << ' ' << kernel
         << " 1 " << kernel / 2 << " 0 1 " << count << '\n';
    table << R"(,{"layer_type":"Convolution","output_scale":[32],"weight_scale":[127)";
    for (int i = 1; i < outputs; ++i) table << ",127";
    table << "]}";
    for (int i = 0; i <= count; ++i) {  // behind a word without a meaning
      // Weight 1 is (37 - 20) / 64 = 0.265625 for kernel 1 and a third of that for kernel 3.
      // Before the division by the kernel, values run from -20 / 64 to 43 / 64.
      const float weight = static_cast<float>(i * 37 % 64 - 20) / 64 / kernel;
      numbers.write(reinterpret_cast<const char*>(&weight), 4);
    }
    blob = to;
  };
  text << "7 0\nInput in 0 1 in\n";
  convolve("open", 1, kWidth, 1);
  convolve("mix", kWidth, kWidth, 3);
  text << "Sigmoid bend 1 1 mix bent\n";
  table << R"(,{"layer_type":"Sigmoid","output_scale":[127]})";
  text << "Permute turn 1 1 bent turned 2 1 0\n";  // in planes, which changes nothing
  table << R"(,{"layer_type":"Permute","output_scale":[127]})";
  // The two layers written by hand don't move blob on, so the next convolution would otherwise
  // read "mix".
  blob = "turned";
  convolve("more", kWidth, kWidth, 3);
  convolve("out", kWidth, 1, 1);
  table << "]}";
}

void GrowingSession::Run(int failures_allowed) const {
  constexpr ZEMBlobDimension_ kSizes[] = {{1, 1, 3, 5}, {1, 1, 24, 40}};
  constexpr int kMost = 24 * 40;
  // Static, so they need neither heap nor stack. Runs share them and must not overlap.
  static std::array<float, kMost> in, out;
  for (int i = 0; i < kMost; ++i) in[i] = static_cast<float>(i * 29 % 101) / 128;
  Calls call = {failures_allowed};
  void* ctx = nullptr;
  call("making a context", [&] { return MakeContext(Session::kPlain, false, &ctx); });
  // Asked before the loop, because the first size already fills results_.
  const bool first = results_.empty();
  size_t done = 0;
  for (const ZEMBlobDimension_& size : kSizes) {
    void* engine = nullptr;
    call("making an engine", [&] { return MakeEngine(session_, size, ctx, &engine); });
    void* inputs[] = {in.data()};
    void* outputs[] = {out.data()};
    const auto process = [&] { return ZEMModelEngineDoProcess(engine, inputs, outputs); };
    for (int frame = 0; frame < 4; ++frame) call("a request", process);
    // The request that is checked comes after this, so the four frames before it must leave no
    // trace in its result.
    call("a new stream", [&] { return ZEMModelEngineClearCalcCache(engine); });
    // The value is dropped: only what the next request takes is to be measured.
    TakeLargestNew();
    call("a request", process);
    Require(TakeLargestNew() < 8192, "to do without memory");
    const size_t count = size_t{1} * size.h * size.w;
    if (first) results_.insert(results_.end(), out.begin(), out.begin() + count);
    // The first size's 15 values lie at 0 and the second's 960 at 15. In the first run this
    // compares the values with their own copy.
    Require(std::equal(out.begin(), out.begin() + count, results_.begin() + done), "the result");
    done += count;
    Require(ZEMModelEngineDestroy(engine) == ZEM_OK, "destroying an engine");
  }
  Require(ZEMUninitialize(ctx) == ZEM_OK, "ending a context");
}

}  // namespace zem::test
