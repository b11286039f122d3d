#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zem_core.h"

struct OrtEnv;
struct OrtMemoryInfo;
struct OrtSession;
struct OrtSessionOptions;
struct OrtValue;

// The peer for whole nets. The environment variable ONNXRUNTIME names its library, which is loaded
// when first needed.
namespace zem::bench {

class OnnxRuntime {
 public:
  static bool IsThere();

  struct Blob {
    ZEMBlobDimension_ size;
    std::vector<float>& values;  // which it reads or writes in every run
  };
  // The model's blobs are called "input" and "output"; the peer may keep the latter to itself.
  // Throws when a call fails.
  OnnxRuntime(const std::string& model_file, int threads, const Blob& input,
              const std::optional<Blob>& output = {});
  ~OnnxRuntime();
  OnnxRuntime(const OnnxRuntime&) = delete;

  void Run();

 private:
  OrtValue* Tensor(const Blob& blob);

  OrtMemoryInfo* memory_ = nullptr;
  OrtSessionOptions* options_ = nullptr;
  OrtSession* session_ = nullptr;
  OrtValue* input_ = nullptr;
  OrtValue* output_ = nullptr;
};

}  // namespace zem::bench
