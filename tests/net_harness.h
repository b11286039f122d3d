#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "zem_core.h"

// Runs small nets through the C interface, from files in a temporary folder.
namespace zem::test {

// Its dimensions and its values in n, c, h, w order.
struct Blob {
  int n, c, h, w;
  std::vector<float> values;
};

// Repeatable values between -1 and 1.
Blob Noise(int n, int c, int h, int w, uint32_t seed = 1);
// Sizes must agree; values may differ by tolerance * (1 + |expected|).
void ExpectBlob(const Blob& expected, const Blob& actual, double tolerance = 1e-5);

// Parts of a weights file; join them with +.
std::string Floats(const std::vector<float>& values);
std::string Word(int32_t value);

std::string Bytes(const std::vector<int>& codes);
std::string Words(const std::vector<int32_t>& values);

// ---- quantisation tables

// What a table says about one layer. Empty lists are left out.
struct Scales {
  std::vector<float> inputs = {};
  std::vector<float> outputs = {};
  std::vector<float> weights = {};
  std::vector<int> input_zeros = {};  // uint8 only
  std::vector<int> output_zeros = {};
};
// With the keys of all quantised modes: each reads its own.
std::string TableEntry(const std::string& type, const std::string& name, const Scales& scales);
// `keys` stand beside the entries: R"("dynamic_quantization": true)".
std::string Table(const std::vector<std::string>& entries, const std::string& keys = "");

// ---- one layer: most layer tests are a table of these

// What a row gives in some running modes in place of its outputs: a code, or other outputs.
struct Otherwise {
  std::vector<int> modes;
  ZEMErrorCode_ code = ZEM_OK;
  std::vector<Blob> outputs = {};
};

// {"Power", "2 1 0", {{1, 1, 1, 2, {3, -4}}}, {{1, 1, 1, 2, {9, 16}}}}
struct LayerCase {
  std::string type;
  std::string params;  // as behind the blob names of its text line
  std::vector<Blob> inputs;
  std::vector<Blob> outputs;  // what must come out
  std::string weights = {};   // Floats({...}), Word(0) + Floats({...})
  std::string json = {};      // the same parameters as "layer_param" of a JSON description
  std::vector<Otherwise> otherwise = {};
  // For quantised modes. The row's blobs are real values still: the net converts at both ends.
  std::optional<Scales> scales = {};
  std::string table_keys = {};
  bool use_int8bin = false;
  bool pixels = false;  // the layer takes whole values from 0 to 255, at the other frame size too
};

// Each row runs in every running mode that has layers, in place and not, from text and (when the
// row has it) from JSON, or from JSON alone when it has nothing else, on a net that has just worked
// on another frame size, and again after its stream was cleared. All of that must give the row's
// outputs. On the other frame size, which is wide enough for whole vectors, all modes must agree of
// which the row says the same: mostly with mode 0. Without its weights the layer must
// refuse to run. Modes that this machine lacks are left out.
void CheckLayers(const std::vector<LayerCase>& rows, double tolerance = 1e-5);
// The same for rows with scales, in one quantised mode, and without the comparison with mode 0.
void CheckQuantisedLayers(const std::vector<LayerCase>& rows, ZEMRunningMode_ mode,
                          double tolerance = 1e-5);
// What loading the layer answers, or running it once it is loaded. Nothing is compared.
ZEMErrorCode_ TryLayer(const LayerCase& row, ZEMRunningMode_ mode = ZEMRUNNINGMODE_C);

// ---- whole nets

struct Net {
  std::string text;  // the layer lines of a .param file, or a JSON document
  std::vector<std::string> inputs;
  std::vector<std::string> outputs;
  std::string weights = {};
  ZEMRunningMode_ mode = ZEMRUNNINGMODE_C;
  bool inplace = false;
  std::string table = {};        // quantisation table, JSON
  std::string hyper = {};        // hyper-parameters, JSON
  ZEMModelDesc* desc = nullptr;  // the first engine takes it over
  ZEMTrainingTool_ training_tool = 0;
  bool disable_net_cache = false;
  ZEMDataType_ input_type = ZEM_FP32;
  ZEMDataType_ output_type = ZEM_FP32;
  bool remote = false;  // in a process of its own
  bool use_int8bin = false;
};

// The net of one row, for tests that run it themselves.
Net NetOf(const LayerCase& row, ZEMRunningMode_ mode = ZEMRUNNINGMODE_C);

// A CPU context, or one made otherwise. Engines on it must go first.
class Context {
 public:
  explicit Context(int thread_count = 1);
  explicit Context(void* handle, std::shared_ptr<void> keep = {}) : handle_(handle), keep_(keep) {}
  // Of the kind that the running mode needs.
  static Context For(ZEMRunningMode_ mode, int thread_count = 1);
  ~Context();
  Context(const Context&) = delete;
  Context& operator=(const Context&) = delete;

  void* handle() const { return handle_; }

 private:
  void* handle_ = nullptr;
  std::shared_ptr<void> keep_;  // settings that must last as long as the context
};

// A running mode that has layers of its own, in floats.
struct TestedMode {
  ZEMRunningMode_ mode;
  Context (*context)(int thread_count);
  double tolerance;  // rows are held to no less

  bool IsSupported() const;
};
std::span<const TestedMode> TestedModes();

// Describes a net to ZEMModelEngineCreate. Nets of the same content have the same files, so that a
// context's pool knows them again.
class EngineParam {
 public:
  // Of the inputs only the sizes count here.
  EngineParam(const Net& net, const std::vector<Blob>& inputs);
  EngineParam(const EngineParam&) = delete;
  EngineParam& operator=(const EngineParam&) = delete;

  ZEMModelEngineParam_* get() { return &param_; }

 private:
  Net net_;
  std::string files_[4];
  std::vector<const char*> input_names_;
  std::vector<const char*> output_names_;
  std::vector<ZEMBlobDimension_> dims_;
  ZEMModelEngineParam_ param_{};
};

class Engine {
 public:
  Engine(const Context& ctx, const Net& net, const std::vector<Blob>& inputs);
  // One made otherwise.
  Engine(void* handle, const Net& net);
  ~Engine();
  Engine(const Engine&) = delete;
  Engine& operator=(const Engine&) = delete;

  ZEMErrorCode_ create_code() const { return create_code_; }
  void* handle() const { return handle_; }
  // Blobs are rearranged for hosts' types with interleaved channels; of bytes they hold the codes.
  ZEMErrorCode_ Run(const std::vector<Blob>& inputs, std::vector<Blob>& outputs);

 private:
  std::vector<std::string> output_names_;
  ZEMDataType_ input_type_;
  ZEMDataType_ output_type_;
  ZEMErrorCode_ create_code_ = ZEM_OK;
  void* handle_ = nullptr;
};

// One run of a net in a context of its own: the first code other than 0.
ZEMErrorCode_ RunNet(const Net& net, const std::vector<Blob>& inputs, std::vector<Blob>& outputs);

}  // namespace zem::test
