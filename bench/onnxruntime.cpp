/*
 * Runs an ONNX model through onnxruntime without its headers or a link to it. Ort loads the
 * library on first use and gives its table of functions, whose layout is declared here by hand.
 * Calls that can fail return a status, which Check turns into an exception. The constructor makes
 * options, session and tensors in that order; Run then reads and writes the caller's vectors
 * directly.
 */
#include "bench/onnxruntime.h"

#include <cstdint>
#include <cstdlib>
#include <stdexcept>

#include "platform/platform.h"

// These types stay incomplete: the code passes pointers to them and leaves their making and
// release to the library.
struct OrtRunOptions;
struct OrtStatus;

namespace zem::bench {
namespace {

// The peer's table of functions, which only ever grows at its end, with the ones in use. The others
// are counted.
struct Functions {
  // The arrays stand in for slots that aren't called, and their names give the index of the first:
  // slots 0 and 1 here, so GetErrorMessage is slot 2. A wrong length would shift what follows and
  // call the wrong function.
  void* from_0[2];
  const char* (*GetErrorMessage)(const OrtStatus*);
  OrtStatus* (*CreateEnv)(int log_level, const char* name, OrtEnv**);
  void* from_4[3];
  OrtStatus* (*CreateSession)(const OrtEnv*, const char* model_file, const OrtSessionOptions*,
                              OrtSession**);
  void* from_8[1];
  OrtStatus* (*Run)(OrtSession*, const OrtRunOptions*, const char* const* input_names,
                    const OrtValue* const* inputs, size_t input_count,
                    const char* const* output_names, size_t output_count, OrtValue** outputs);
  OrtStatus* (*CreateSessionOptions)(OrtSessionOptions**);
  void* from_11[12];
  OrtStatus* (*SetSessionGraphOptimizationLevel)(OrtSessionOptions*, int level);
  OrtStatus* (*SetIntraOpNumThreads)(OrtSessionOptions*, int threads);
  void* from_25[24];
  OrtStatus* (*CreateTensorWithDataAsOrtValue)(const OrtMemoryInfo*, void* data, size_t bytes,
                                               const int64_t* sizes, size_t size_count, int type,
                                               OrtValue**);
  void* from_50[19];
  OrtStatus* (*CreateCpuMemoryInfo)(int allocator_type, int memory_type, OrtMemoryInfo**);
  void* from_70[23];
  void (*ReleaseStatus)(OrtStatus*);
  void (*ReleaseMemoryInfo)(OrtMemoryInfo*);
  void (*ReleaseSession)(OrtSession*);
  void (*ReleaseValue)(OrtValue*);
  void* from_97[3];
  void (*ReleaseSessionOptions)(OrtSessionOptions*);
};
// Checks the total alone. Two neighbours in the wrong order would pass.
static_assert(sizeof(Functions) == 101 * sizeof(void*));

struct Base {
  const Functions* (*GetApi)(uint32_t version);
  const char* (*GetVersionString)();
};

const Functions& Ort() {
  // Set once for the process. If the lambda throws, the variable stays unset and the next call
  // tries again.
  static const Functions* const functions = [] {
    void* const library = platform::OpenLibrary(std::getenv("ONNXRUNTIME"));
    void* const get_base = library ? platform::FindSymbol(library, "OrtGetApiBase") : nullptr;
    if (!get_base) throw std::runtime_error("ONNXRUNTIME names no library of onnxruntime");
    // Asks for the oldest table, which newer libraries still hand out and which holds the slots
    // used here.
    return reinterpret_cast<const Base* (*)()>(get_base)()->GetApi(1);
  }();
  return *functions;
}

void Check(OrtStatus* status) {
  if (!status) return;
  // The text belongs to the status, so it must be copied before the release.
  const std::string message = Ort().GetErrorMessage(status);
  Ort().ReleaseStatus(status);
  throw std::runtime_error("onnxruntime: " + message);
}

OrtEnv* Environment() {
  // One environment serves the sessions of the whole process and is left alive at exit.
  static OrtEnv* const environment = [] {
    constexpr int kErrors = 3;
    OrtEnv* made = nullptr;
    Check(Ort().CreateEnv(kErrors, "bench", &made));
    return made;
  }();
  return environment;
}

}  // namespace

// Looks at the variable without loading anything; a wrong path shows up at the first call of Ort.
bool OnnxRuntime::IsThere() {
  const char* library = std::getenv("ONNXRUNTIME");
  return library && *library;
}

OnnxRuntime::OnnxRuntime(const std::string& model_file, int threads, const Blob& input,
                         const std::optional<Blob>& output) {
  constexpr int kAllOptimisations = 99, kArenaAllocator = 1, kDefaultMemory = 0;
  Check(Ort().CreateSessionOptions(&options_));
  // The session takes its settings when it is created, so they have to be set before that.
  Check(Ort().SetSessionGraphOptimizationLevel(options_, kAllOptimisations));
  Check(Ort().SetIntraOpNumThreads(options_, threads));
  Check(Ort().CreateSession(Environment(), model_file.c_str(), options_, &session_));
  Check(Ort().CreateCpuMemoryInfo(kArenaAllocator, kDefaultMemory, &memory_));
  // Tensor needs memory_, so this can't move above the line that makes it.
  input_ = Tensor(input);
  if (output) output_ = Tensor(*output);
}

OnnxRuntime::~OnnxRuntime() {
  // This is the tensor over the caller's vector or the one that the library made in Run. Releasing
  // the former leaves the vector's floats alone.
  Ort().ReleaseValue(output_);
  Ort().ReleaseValue(input_);
  Ort().ReleaseSession(session_);
  Ort().ReleaseSessionOptions(options_);
  Ort().ReleaseMemoryInfo(memory_);
}

OrtValue* OnnxRuntime::Tensor(const Blob& blob) {
  constexpr int kFloat = 1;
  const int64_t sizes[] = {blob.size.n, blob.size.c, blob.size.h, blob.size.w};
  OrtValue* value = nullptr;
  // The tensor points into the vector and copies nothing. The vector must outlive this object and
  // must not be resized, or the library would use a stale address.
  Check(Ort().CreateTensorWithDataAsOrtValue(
      memory_, blob.values.data(), blob.values.size() * sizeof(float), sizes, 4, kFloat, &value));
  return value;
}

void OnnxRuntime::Run() {
  const char *input = "input", *output = "output";
  // If output_ is null, the first run allocates a tensor and stores it there; later runs then
  // write into the same one.
  Check(Ort().Run(session_, nullptr, &input, &input_, 1, &output, 1, &output_));
}

}  // namespace zem::bench
