/*
 * zem_core: runs trained neural networks inside the host's process.
 *
 * The usual road: ZEMGetInitParam4CPU, ZEMInitialize, ZEMModelEngineCreate, then any number of
 * ZEMModelEngineDoProcess, and at the end ZEMModelEngineDestroy and ZEMUninitialize.
 *
 * Unless a function says otherwise it answers a ZEMErrorCode_, and texts and arrays handed in stay
 * the caller's and may be freed after the call. Calls on engines of one context must not overlap,
 * making and destroying one included, unless it is a scheduler context; different contexts may work
 * on different threads at the same time.
 */
#ifndef ZEM_CORE_H
#define ZEM_CORE_H

#include <stdarg.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#if defined(_WIN32)
#define ZEM_API __declspec(dllexport)
#else
#define ZEM_API __attribute__((visibility("default")))
#endif

#ifdef __cplusplus
/* Values from hosts and files may lie outside the named ones, so the type is fixed. */
#define ZEM_ENUM_BASE : int32_t
namespace zem {
struct ZEMModelDesc;
}
using zem::ZEMModelDesc;
extern "C" {
#else
#define ZEM_ENUM_BASE
typedef struct ZEMModelDesc ZEMModelDesc;
#endif

/* ---- results ---------------------------------------------------------------------------- */

typedef enum ZEMErrorCode_ ZEM_ENUM_BASE {
  ZEM_OK = 0,
  ZEM_ALLOC_FAILED = 1, /* no memory, or a resource could not be made */
  ZEM_INVALID_ARGUMENT = 2,
  ZEM_NOT_SUPPORTED = 3,
  ZEM_ALREADY_INITED = 4,
  ZEM_NOT_INITED = 5,
  ZEM_NO_DATA = 6,
  ZEM_TRACE_FAILED = 7,      /* an output cannot be reached from the inputs */
  ZEM_PARAM_FAILED = 8,      /* a net description or a layer's parameters cannot be read */
  ZEM_MODEL_FILE_FAILED = 9, /* a model file cannot be read or is too short */
  ZEM_NO_KERNEL = 11,
  ZEM_TABLE_FAILED = 12, /* the quantisation table cannot be read or doesn't fit */
  ZEM_DATA_UNREADY = 13,
  ZEM_ILLEGAL_HANDLE = 14,
  ZEM_SCRIPT_FAILED = 15,
  ZEM_SCRIPT_NOT_INITED = 16,
  ZEM_NO_SUCH_KEY = 17,
  ZEM_FAILED = 18,   /* something needed is missing, or a shape does not fit */
  ZEM_DISABLED = 20, /* the key "enable_zem" is "0" */
  ZEM_RESOURCE_GONE = 21,
  ZEM_RESIZE_CACHE_FAILED = 27,
  ZEM_ENGINE_UNREADY = 29,
  ZEM_NO_ENGINE_PARAM = 30,
  ZEM_PERF_FAILED = 41
  /* Calculation in a process of its own: 10001 not started, 10007 timed out, 10013 died;
   * a code c of that process is 9999 + c, so these three may also be its 2, 8 and 14. */
} ZEMErrorCode_;

/* ---- running modes and data types -------------------------------------------------------- */

/*
 * Back-end and number format of an engine. An engine may also be asked for a family's default on
 * this machine: -1 fp32, -2 int8, -3 int8 weights with fp32 activations, -4 uint8
 * quantisation-aware, -5 channel-blocked int8 weights, -6 channel-blocked fp32.
 */
typedef enum ZEMRunningMode_ ZEM_ENUM_BASE {
  ZEMRUNNINGMODE_C = 0,
  ZEMRUNNINGMODE_NEON = 1,
  ZEMRUNNINGMODE_AVX = 2,
  ZEMRUNNINGMODE_METAL_FP32 = 3,
  ZEMRUNNINGMODE_METAL_FP16 = 4,
  ZEMRUNNINGMODE_OPENCL_FP32 = 5,
  ZEMRUNNINGMODE_OPENCL_FP16 = 6,
  ZEMRUNNINGMODE_OPENGL = 7,
  ZEMRUNNINGMODE_CUDA_FP32 = 8,
  ZEMRUNNINGMODE_CUDA_FP16 = 9,
  ZEMRUNNINGMODE_TRT = 10,
  ZEMRUNNINGMODE_OPENVINO = 11,
  ZEMRUNNINGMODE_D3D_FP32 = 12,
  ZEMRUNNINGMODE_D3D_FP16 = 13,
  ZEMRUNNINGMODE_C_INT8 = 14,
  ZEMRUNNINGMODE_AVX2_INT8 = 15,
  ZEMRUNNINGMODE_NEON_INT8 = 16,
  ZEMRUNNINGMODE_OPENGL_FP32 = 17,
  ZEMRUNNINGMODE_OPENGL_FP16 = 18,
  ZEMRUNNINGMODE_METAL_NC4HWC4_FP32 = 19,
  ZEMRUNNINGMODE_METAL_NC4HWC4_FP16 = 20,
  ZEMRUNNINGMODE_NEON_NC4HW4 = 21,
  ZEMRUNNINGMODE_C_WTS_INT8_ACT_FP32 = 22,
  ZEMRUNNINGMODE_AVX2_WTS_INT8_ACT_FP32 = 23,
  ZEMRUNNINGMODE_NEON_WTS_INT8_ACT_FP32 = 24,
  ZEMRUNNINGMODE_AVX512 = 25,
  ZEMRUNNINGMODE_AVX_NC4HW4 = 26,
  ZEMRUNNINGMODE_QAT_C_UINT8 = 27,
  ZEMRUNNINGMODE_QAT_AVX2_UINT8 = 28,
  ZEMRUNNINGMODE_TRITON = 29,
  ZEMRUNNINGMODE_NEON_FP16 = 30,
  ZEMRUNNINGMODE_C_NCxHWCx_WTS_INT8_ACT_FP32 = 31,
  ZEMRUNNINGMODE_AVX2_NC8HWC8_WTS_INT8_ACT_FP32 = 32,
  ZEMRUNNINGMODE_NEON_NC4HWC4_WTS_INT8_ACT_FP32 = 33,
  ZEMRUNNINGMODE_OPENCL_NHXCW4_FP32 = 35,
  ZEMRUNNINGMODE_OPENCL_NHXCW4_FP16 = 36,
  ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP32 = 37,
  ZEMRUNNINGMODE_METAL_TEX_ARRAY_FP16 = 38,
  ZEMRUNNINGMODE_D3D_TEX3D_FP32 = 39,
  ZEMRUNNINGMODE_D3D_TEX3D_FP16 = 40,
  ZEMRUNNINGMODE_NEON_FP16_NC8X = 41,
  ZEMRUNNINGMODE_QAT_NEON_INT8 = 42,
  ZEMRUNNINGMODE_QAT_NEON_INT7 = 43,
  ZEMRUNNINGMODE_AVX_NC8HWC8_FP32 = 44,
  ZEMRUNNINGMODE_FMA_NC8HWC8_FP32 = 45,
  ZEMRUNNINGMODE_AVX512F_NC16HWC16_FP32 = 46,
  ZEMRUNNINGMODE_APPLE_COREML_NPU = 47,
  ZEMRUNNINGMODE_MTK_NEUROPILOT_NPU = 48,
  ZEMRUNNINGMODE_QUALCOMM_QNN = 49,
  ZEMRUNNINGMODE_OPENVINO_CPU = 50,
  ZEMRUNNINGMODE_OPENVINO_GPU = 51,
  ZEMRUNNINGMODE_OPENVINO_NPU = 52
} ZEMRunningMode_;

/* Element type and memory layout of a buffer. Host arrays are packed: no padding anywhere. */
typedef enum ZEMDataType_ ZEM_ENUM_BASE {
  ZEM_FP32 = 1,        /* float, n c h w */
  ZEM_FP32_NC4HW4 = 2, /* float, channels in blocks of 4 */
  ZEM_INT8 = 4,
  ZEM_D3D_FP32 = 14,
  ZEM_D3D_FP16 = 15,
  /* 8-bit pixels with interleaved channels, host data only. The network sees numbers from 0 to 255;
   * outputs lose their fraction. In mode 26, and for blobs on the device of the Direct3D modes, a
   * pixel has at most 3 bytes: take ZEM_FP32 for more channels. Outputs beyond 0 to 255 end at
   * these bounds on the device, and wrap around elsewhere. */
  ZEM_UINT8_IMAGE = 16,
  /* Host data of the Direct3D modes only: w x h bytes of luma, then a pair U, V for every 2 x 2
   * pixels. Both sides are even. The network sees red, green and blue from 0 to 1. Only for layers
   * that run on the device, and as an output not from textures of halves. */
  ZEM_UINT8_NV12 = 20,
  ZEM_D3D_UINT8 = 29,
  ZEM_UINT8_RAW = 32,
  ZEM_FP32_X16 = 33,
  ZEM_NHWC_UINT8 = 34, /* host data only */
  ZEM_NHWC4_UINT8 = 35,
  ZEM_FP32_NHWC = 36,
  ZEM_FP32_NC8X = 38,
  ZEM_NHWC_INT8 = 40,
  ZEM_FP32_NC16X = 42
} ZEMDataType_;

/* Why something is not supported here. A core configuration file may set any value up to 11. */
typedef enum ZEMUnsupportedCode_ ZEM_ENUM_BASE {
  ZEM_SUPPORTED = 0,
  ZEM_UNSUPPORTED_MISSING = 1,   /* the instruction set, runtime, device or platform is missing */
  ZEM_UNSUPPORTED_BLOCKED = 3,   /* the device or its driver is on a block list */
  ZEM_UNSUPPORTED_UNDECIDED = 6, /* the check could not be completed */
  /* The check ran in a process of its own, and that process: */
  ZEM_UNSUPPORTED_PROBE_TIMED_OUT = 7,
  ZEM_UNSUPPORTED_PROBE_NOT_STARTED = 8,
  ZEM_UNSUPPORTED_PROBE_NO_RESULT = 9 /* died, or gave none */
} ZEMUnsupportedCode_;

/* The tool a model was trained with; 0 stands for 2. It decides how pooling rounds its sizes. */
typedef int32_t ZEMTrainingTool_;

typedef struct ZEMBlobDimension_ {
  int32_t n;
  int32_t c;
  int32_t h;
  int32_t w;
} ZEMBlobDimension_;

/* ---- logging ----------------------------------------------------------------------------- */

/*
 * Levels: 0 debug, 1 info, 2 warning, 3 error. A callback runs on the thread that logs while the
 * log is locked: it must neither set a log function nor call one that logs, such as ZEMGetVersion,
 * nor wait for a thread that does. `line` is the finished text, not a format for the arguments.
 */
typedef void (*ZEMLogFunc)(int level, const char* product, const char* line, va_list arguments);
typedef void (*ZEMLogFuncSimple)(int level, const char* line);
typedef void (*ZEMLogFuncV2)(int level, const char* time, const char* thread_id, const char* line);

/* Each replaces its callback; null removes it. Lines go to the first set of V2, full, simple; with
 * none set they are written to standard output. Any thread may call. */
ZEM_API ZEMErrorCode_ ZEMSetLogFunc(ZEMLogFunc function);
ZEM_API ZEMErrorCode_ ZEMSetLogFuncSimple(ZEMLogFuncSimple function);
ZEM_API ZEMErrorCode_ ZEMSetLogFuncV2(ZEMLogFuncV2 function);
/* The callbacks in force, null when there is none. */
ZEM_API ZEMLogFunc ZEMGetLogFunc(void);
ZEM_API ZEMLogFuncSimple ZEMGetLogFuncSimple(void);

/* ---- initialisation ---------------------------------------------------------------------- */

/* Init types: 0 CPU, 1 CUDA, 2 OpenCL, 3 Metal, 4 Direct3D, 5 OpenGL. */
typedef struct ZEMInitParam_ {
  int32_t type;
  void* param; /* the type's block; its first field is an int32 thread count */
} ZEMInitParam_;

/* Make an init parameter. It belongs to the host until an initialisation with it has succeeded;
 * the context then frees it. To drop one, free() its block and then the parameter. */
ZEM_API ZEMErrorCode_ ZEMGetInitParam4CPU(int32_t thread_count, ZEMInitParam_** out);
ZEM_API ZEMErrorCode_ ZEMGetInitParam4Cuda(int32_t thread_count, int32_t second, uint64_t third,
                                           uint64_t fourth, ZEMInitParam_** out);
ZEM_API ZEMErrorCode_ ZEMGetInitParam4OpenCL(int32_t thread_count, const char* name,
                                             ZEMInitParam_** out);
ZEM_API ZEMErrorCode_ ZEMGetInitParam4Metal(int32_t thread_count, const char* name,
                                            ZEMInitParam_** out);
ZEM_API ZEMErrorCode_ ZEMGetInitParam4D3D(int32_t thread_count, int32_t gpu_index,
                                          ZEMInitParam_** out);
ZEM_API ZEMErrorCode_ ZEMGetInitParam4OpenGL(int32_t thread_count, ZEMInitParam_** out);

/* Makes a context for one device. On failure the handle becomes null; it stays unwritten only when
 * the library is disabled (20). A missing device is 3 for CUDA and OpenCL, 18 for the others.
 * After fork() the child must neither use nor end its parent's contexts; one that it makes itself
 * works. Fork while no other thread makes or ends a context or an engine: the child would wait for
 * ever for a lock that it held.
 * The context's threads take no SIGHUP, SIGINT, SIGQUIT, SIGTERM, SIGALRM, SIGCHLD or SIGPIPE, nor
 * do programs that your callbacks start there, unless these unblock them. Other signals may reach
 * the threads. While you make the context, or make or end a video engine, block those that you wait
 * for, and those whose handlers need a thread of your own, as Perl's do.
 * The threads take over the priority of the one that makes the context. For an audio callback, make
 * the context beforehand on a thread of that callback's priority, without SCHED_RESET_ON_FORK. */
ZEM_API ZEMErrorCode_ ZEMInitialize(ZEMInitParam_* param, void** ctx);
/* A context whose looper side starts in the background on a thread of its own while the direct
 * side serves at once. Either parameter may be null; without a direct side the call waits for the
 * other. 0 says nothing of the looper side: when its start fails the direct side goes on alone. On
 * 0 both parameters are the context's, otherwise both are still the host's. */
ZEM_API ZEMErrorCode_ ZEMInitializeComplex(ZEMInitParam_* looper_param, ZEMInitParam_* direct_param,
                                           void** ctx);
/* A context with one worker thread per parameter. Requests to an engine on it may come from several
 * threads at once; each runs on the next free worker, which has a stream of its own. On 0 all
 * parameters are the context's, otherwise all are still the host's and the handle is unwritten. */
ZEM_API ZEMErrorCode_ ZEMInitializeWithScheduler(ZEMInitParam_** params, uint32_t count,
                                                 void** ctx);
/* Releases a context, after its engines. 14 for anything that is no live context. */
ZEM_API ZEMErrorCode_ ZEMUninitialize(void* ctx);

/* ---- model engines ----------------------------------------------------------------------- */

/*
 * Describes one model. Everything stays the host's but model_desc and extra_param: both are taken
 * over as soon as an engine object is made, also when its creation then fails, and their fields are
 * set to null here. A refusal before that leaves them with the host.
 *
 * Running modes 50 to 52 hand the model to the OpenVINO run-time (see ZEMSetPluginDir): param_file
 * is that model's text, plain or with .en, .en2, and bin_file its weights. The counts must be the
 * model's, and so must the input_dim of each input that has four dimensions. All other fields, blob
 * names, data types and use_remote_calc among them, play no part.
 */
typedef struct ZEMModelEngineParam_ {
  ZEMTrainingTool_ training_tool;
  const char* param_file;       /* net description: .param text, .json, or either with .en, .en2 */
  const char* bin_file;         /* weights */
  const char* table_file;       /* quantisation table, for quantised running modes only */
  const char* hyper_param_file; /* per-machine overrides of layer settings */
  const char* config_file;
  bool use_int8bin;         /* the weights file holds int8 weights already */
  const char** input_blobs; /* input_count names */
  int32_t input_count;
  const char** output_blobs; /* output_count names */
  int32_t output_count;
  int32_t inplace_mode;         /* 1 lets layers overwrite their inputs, which saves memory */
  ZEMBlobDimension_* input_dim; /* one for each input */
  int32_t running_mode;         /* a ZEMRunningMode_, or -1 to -6 */
  int32_t input_data_type;      /* a ZEMDataType_: what the host's input buffers hold */
  int32_t output_data_type;     /* a ZEMDataType_: what the host's output buffers receive */
  ZEMModelDesc* model_desc;     /* layers described in memory, or null */
  const char* data_report_tag;  /* names a model that has no file */
  bool use_remote_calc;         /* run the model in a process of its own, see below */
  int32_t remote_calc_option;   /* handed to that process as it is */
  void* extra_param;            /* from malloc; read in running modes 8 and 9 only, three int32 */
  bool disable_net_cache;       /* free the net with its engine, see ZEMModelEngineDestroy */
  const char* remote_calc_tag;  /* names that process in system tools, at most 50 characters */
} ZEMModelEngineParam_;

/* Makes an engine on a context. On a plain or scheduler context the handle is written even when
 * the engine's initialisation failed; such an engine can only be destroyed. */
ZEM_API ZEMErrorCode_ ZEMModelEngineCreate(void* ctx, ZEMModelEngineParam_* param, void** engine);
/* An engine on a complex context with a parameter for each side; either may be null. Requests go to
 * the looper side once it is ready, and to the direct side before that and when the other fails;
 * without a direct side they answer 29 until then. `synchronous` waits for the looper side.
 * 0 doesn't say that a side has loaded the model. Ask ZEMModelEngineGetBlobDimension for an output:
 * 0 once a side serves, 29 while only the looper side may still do so, another code when none will.
 * The context has one looper: while an engine starts there, requests to its others wait, and so
 * does the end of that engine. */
ZEM_API ZEMErrorCode_ ZEMModelEngineComplexCreate(void* ctx, ZEMModelEngineParam_* looper_param,
                                                  ZEMModelEngineParam_* direct_param,
                                                  bool synchronous, void** engine);
/* Releases an engine, before its context. Its net, weights included, stays for the next engine of
 * the same model until the context ends, unless the engine was made with disable_net_cache: set
 * that where every engine's model has a file name or a description of its own. */
ZEM_API ZEMErrorCode_ ZEMModelEngineDestroy(void* engine);
/* One inference: a buffer for each name of input_blobs and output_blobs, in that order, each large
 * enough for its whole blob. Comes back when the outputs are filled.
 * In running modes 50 to 52 buffers go by the model's indexes. An input's bytes are copied as they
 * are; every output arrives as a softmax over its channels, in 32-bit floats. 18 for one with fewer
 * than four dimensions, or with too few bytes for floats. */
ZEM_API ZEMErrorCode_ ZEMModelEngineDoProcess(void* engine, void** inputs, void** outputs);
/* Size of an output. 0 for any other name too, whose dimension then stays unwritten, or 18 with
 * use_remote_calc; 1 when memory is too short to find it out. In running modes 50 to 52: of the
 * model's input or output of that name, and 2 when there is none or it hasn't four dimensions. */
ZEM_API ZEMErrorCode_ ZEMModelEngineGetBlobDimension(void* engine, const char* name,
                                                     ZEMBlobDimension_* dimension);
/* No engine supports it: 3. */
ZEM_API ZEMErrorCode_ ZEMModelEngineSetDynamicBlobDimension(void* engine, const char** names,
                                                            ZEMBlobDimension_* dimensions,
                                                            int* values, int count);
/* Hands a text to the layer of that name; 2 when there is none. With use_remote_calc that answers
 * 10001, and a text that isn't JSON 18. */
ZEM_API ZEMErrorCode_ ZEMModelEngineConfig(void* engine, const char* layer_name,
                                           const char* content);
/* Starts a new stream: hidden states, cached borders and stored frames begin as new. Until then a
 * single NaN or infinity among the inputs may make all later outputs of such a network NaN. */
ZEM_API ZEMErrorCode_ ZEMModelEngineClearCalcCache(void* engine);
/* The work of one inference in units of 10^9 operations. Of several outputs each counts what those
 * named before it left to do, and the largest count is given. The arrays are not read. 3 with
 * use_remote_calc, on a scheduler context and for video engines. */
ZEM_API ZEMErrorCode_ ZEMModelEngineDoCalcNetGflops(void* engine, void** inputs, void** outputs,
                                                    double* gflops);
/* The same for a model's files, without a context or an engine of the host's. */
ZEM_API ZEMErrorCode_ ZEMCalcNetGflops(const char* param_file, const char* bin_file,
                                       const char** input_names,
                                       const ZEMBlobDimension_* input_dims, int input_count,
                                       const char** output_names, int output_count, double* gflops);

/* ---- models described in memory ---------------------------------------------------------- */

/* An empty description. The host's until an engine takes it over (ZEMModelEngineParam_). */
ZEM_API ZEMErrorCode_ ZEMGetModelDesc(ZEMModelDesc** desc);
/* Two texts that tell this description from others of the same layers. */
ZEM_API ZEMErrorCode_ ZEMAddModelFileDesc(ZEMModelDesc* desc, const char* first,
                                          const char* second);
/* Adds a layer whose one output is named after it. The parameters are those that its line in a
 * .param file has after the blob names; the layers named in next_layers then read this one. */
ZEM_API ZEMErrorCode_ ZEMModelDescAddLayer(ZEMModelDesc* desc, const char* layer_type,
                                           int param_count, const char** params, int input_count,
                                           const char** inputs, int next_count,
                                           const char** next_layers, const char* layer_name);
/* The same with the layer's weights, laid out as in a weights file; they are copied. */
ZEM_API ZEMErrorCode_ ZEMModelDescAddLayerWithBin(ZEMModelDesc* desc, const char* layer_type,
                                                  int param_count, const char** params,
                                                  int bin_size, const void* bin, int input_count,
                                                  const char** inputs, int next_count,
                                                  const char** next_layers, const char* layer_name);

/* ---- video engines ----------------------------------------------------------------------- */

/*
 * Two engines that need no model. A frame is 8-bit 4:2:0: width x height bytes of luma, row after
 * row from the top without padding, then its chroma. The luma is rewritten in place; the chroma is
 * neither read nor written and may be missing.
 *
 * Creating answers 2 for a null context or handle, a side below 1, or width x height x 1.5 above
 * 2^31 - 1; 18 on a scheduler context, and on a complex one without the direct side that would
 * serve. The handle is written on success only. Running mode -1 is the fastest of this machine; one
 * for which an engine has no code runs as mode 0. The other functions answer 14 for anything that
 * is no live engine, and 2 for a null array, frame, strength or flag.
 *
 * ZEMModelEngineGetBlobDimension answers {1, 1, 1, width x height x 1.5} for a denoising engine and
 * {1, 1, height, width} for a low-light one, whatever the name, which may be null. Each engine
 * sends one usage report when it is destroyed (ZEMSetReportSvr), one with two sides a report for
 * each.
 */

/* Takes noise out of one video. `use_v2` follows motion more closely and adapts to the noise that
 * it measures; mode 12 on the software device ignores it. `level` changes nothing. */
ZEM_API ZEMErrorCode_ ZEMVideoDenoiseEngineCreate(void* ctx, int width, int height, int level,
                                                  ZEMRunningMode_ running_mode, bool use_v2,
                                                  void** engine);
/* The same with a running mode for each side of a complex context, which serve as those of
 * ZEMModelEngineComplexCreate do. 18 on any other context. */
ZEM_API ZEMErrorCode_ ZEMVideoDenoiseEngineComplexCreate(void* ctx, int width, int height,
                                                         int level, ZEMRunningMode_ looper_mode,
                                                         ZEMRunningMode_ direct_mode, bool use_v2,
                                                         bool synchronous, void** engine);
/* frames[0] is the video's next frame. ZEMModelEngineClearCalcCache starts another video. */
ZEM_API ZEMErrorCode_ ZEMVideoDenoiseDoProcessInplace(void* engine, void** frames);
/* Releases the engine, before its context. 2 for null. */
ZEM_API ZEMErrorCode_ ZEMVideoDenoiseEngineDestroy(void* engine);

/* Brightens dark frames, each by itself, on the calling thread. The two settings change nothing. */
ZEM_API ZEMErrorCode_ ZEMLowlightEngineCreate(void* ctx, int width, int height, int setting_a,
                                              int setting_b, ZEMRunningMode_ running_mode,
                                              void** engine);
/*
 * inputs[0] is the frame, whose outermost rows and columns stay as they are. inputs[1] points to a
 * float, the strength: 0 or NaN changes nothing, 1 is the whole effect, more goes beyond it, less
 * than 0 only darkens. Only running mode 2 with AVX2 heeds it; all others work as with 1.
 * outputs[1] points to a byte that receives 1 when the frame was enhanced; outputs[0] is not used.
 */
ZEM_API ZEMErrorCode_ ZEMLowlightEngineDoProcess(void* engine, void** inputs, void** outputs);
/* Releases the engine, before its context. 2 for null. */
ZEM_API ZEMErrorCode_ ZEMLowlightEngineDestroy(void* engine);

/* ---- configuration, before the work that reads it ------------------------------------------ */

/* Runs a Lua configuration file. Another path than the last one, also an empty one, first empties
 * the whole configuration, key-value pairs included. */
ZEM_API ZEMErrorCode_ ZEMSetCoreConfigFile(const char* path);
/* Switches a part of the library. "enable_mem_reuse" with "0" gives every blob memory of its own;
 * docs/scripts.md lists the keys. */
ZEM_API ZEMErrorCode_ ZEMSetKVConfig(const char* key, const char* value);
/* Copies a value with its end mark; an absent key reads as empty. 18 when len is too short. */
ZEM_API ZEMErrorCode_ ZEMGetKVConfig(const char* key, char* buf, int len);
/* Plug-in types: "openvino" and "qnn"; 2 for any other. zem::LoadOpenVINOLib
 * (zem/openvino/openvino_import.h) loads the OpenVINO run-time from the first; with none set it
 * looks in the current folder, so set one where others may write there. Until then engines of
 * running modes 50 to 52 answer 18. They cache compiled models there, encrypted ones' too. */
ZEM_API ZEMErrorCode_ ZEMSetPluginDir(const char* plugin_dir, const char* plugin_type);
ZEM_API ZEMErrorCode_ ZEMGetPluginDir(char* buf, uint32_t len, const char* plugin_type);
/* Adds graphics adapters, by number in decimal text, to those that must not be used. */
ZEM_API ZEMErrorCode_ ZEMSetGpuBlockList(const char** gpu_list, int count);
/* A name for the user, which configuration scripts can ask for. */
ZEM_API ZEMErrorCode_ ZEMSetUserIndentifier(const char* id);
/* A folder for the dumps of programs that use the library's classes. It writes none by itself. */
ZEM_API void ZEMSetDumpPath(const char* path);

/* ---- reports to the host and usage reports ------------------------------------------------ */

typedef struct ZEMKeyValuePair_ {
  const char* key;
  const char* value;
} ZEMKeyValuePair_;

/* Receives the library's events on the thread where they happen; the texts live for the call. It
 * must not call ZEMRemoteCalcFinalDestroy, which may wait for it, nor end the engine whose start or
 * request the event comes from. */
typedef void (*ZEMKeyValueReportFunc)(const char* event, int count, const char** keys,
                                      const char** values);
ZEM_API ZEMErrorCode_ ZEMSetKeyValueReport(ZEMKeyValueReportFunc callback);
/* Sends an event of the host's own down the same road. */
ZEM_API void ZEMDoKeyValueReport(const char* event, ZEMKeyValuePair_** pairs, int count);

/* Where a context sends its usage reports; null or empty texts take the build's settings. Call it
 * first: it forgets the function of ZEMSetCustomReport, and earlier engines report nothing. */
ZEM_API ZEMErrorCode_ ZEMSetReportSvr(void* ctx, const char* url, const char* dc_table,
                                      const char* key, const char* appid, const char* uin);
/* The host sends the reports itself: it gets every one, and the library connects to nothing. The
 * function must not end a complex context, nor wait for another thread that uses it: it may be
 * called on the looper's thread. */
typedef void (*ZEMCustomReportFunc)(const char* url, unsigned char* data, int size);
ZEM_API ZEMErrorCode_ ZEMSetCustomReport(void* ctx, ZEMCustomReportFunc function);

/* ---- what this machine can do ------------------------------------------------------------- */

/* The machine's, also where a container lets you use fewer. */
ZEM_API int ZEMGetCPUCount(void);
ZEM_API int ZEMGetPhysicalCPUCount(void); /* 0 where the system doesn't tell */
ZEM_API ZEMErrorCode_ ZEMGetGPUCount(int* count);
/* Texts in buffers of the library that the next call overwrites. */
ZEM_API const char* ZEMGetCpuInfoString(void);
ZEM_API const char* ZEMGetGpuInfoString(void);
/* Whether a running mode works here, and why not. 2 for a number above 53. */
ZEM_API ZEMErrorCode_ ZEMIsSupportModelRunningMode(int running_mode, int* supported);
ZEM_API ZEMErrorCode_ ZEMIsSupportModelRunningModeDetails(int running_mode, int* supported,
                                                          ZEMUnsupportedCode_* reason);
/* Direct3D, and video decoding by the graphics card. */
ZEM_API bool ZEMIsSupportD3DInner(ZEMUnsupportedCode_* code, bool create_device);
ZEM_API bool ZEMIsSupportDecoderHwaccels(void);
/* Reports the event "device_support_info" with everything known of this machine. */
ZEM_API ZEMErrorCode_ ZEMReportDeviceSupportInfo(void);

/* Kept for hosts of other platforms: 3 from the first four, 0 from the last two. */
ZEM_API ZEMErrorCode_ ZEMGetCudaGPUInfo(void);
ZEM_API ZEMErrorCode_ ZEMGetCudaRuntimeVersion(void);
ZEM_API ZEMErrorCode_ ZEMGetCudnnVersion(void);
ZEM_API ZEMErrorCode_ SetCpuPowersave(void);
ZEM_API int ZEMGetRunningPlatform(void);
ZEM_API ZEMErrorCode_ SetSchedAffinity(void);

/* ---- scripts of the host's own ------------------------------------------------------------ */

/* Called for each command of the script. To answer it, add the results with
 * ZEMLuaConfigResultAddString and set *handled; texts and result live for the call. A script's
 * numbers have a decimal point in both directions, while atof and printf follow your locale. */
typedef void (*ZEMLuaConfigCommandFunc)(const char* command, const char** params,
                                        size_t param_count, void* result, bool* handled);
/* Runs a Lua script once, on the calling thread. The parser is the caller's to destroy. */
ZEM_API ZEMErrorCode_ ZEMLuaConfigParserCreate(const char* path, ZEMLuaConfigCommandFunc callback,
                                               void** parser);
ZEM_API ZEMErrorCode_ ZEMLuaConfigParserDestroy(void* parser);
ZEM_API ZEMErrorCode_ ZEMLuaConfigResultAddString(void* result, const char* text);

/* ---- calculation in a process of its own --------------------------------------------------- */

/*
 * An engine with use_remote_calc runs its model in the program ZemExternal, which lies beside this
 * library together with liboffload_bridge; making such an engine answers 10001 without the former,
 * 18 without the latter. The process ends with its engine or its host. When it dies, the call that
 * ran and all later ones answer 10013; destroy the engine and make a new one. When it hangs, it
 * blocks its caller until another thread calls ZEMRemoteCalcFinalDestroy. It ignores SIGINT,
 * SIGHUP, SIGQUIT and SIGTERM.
 * The paths of its model's files must be UTF-8.
 * At most 8 inputs and 8 outputs; inputs are ZEM_FP32 or ZEM_UINT8_IMAGE, outputs ZEM_FP32. Layers
 * described in memory can't go there: 3.
 */

/* Off: no process is started, and whatever needs one answers 10001. On at the start. */
ZEM_API ZEMErrorCode_ ZEMSetRemoteCalcEnable(bool enable);
/*
 * The host starts the processes itself, as the same user: `executable` with `arguments`, the name
 * of a socket on which it reports back, as its only argument, in the folder `working_dir`. Answers
 * 0 once it is started, and puts its process id into `process` as a number, if it has one; the
 * library then also waits for its end. Null: the library starts them again.
 */
typedef int (*ZEMRemoteProcessGenerator)(const char* executable, const char* arguments,
                                         const char* working_dir, void** process);
ZEM_API ZEMErrorCode_ ZEMSetRemoteProcessGenerator(ZEMRemoteProcessGenerator generator);
/* Processes started from now on add their log lines to ZemExternal.log in this folder. */
ZEM_API ZEMErrorCode_ ZEMSetRemoteCalcLogDir(const char* dir);
/* Those that crash leave a file in this folder that says where. Does nothing unless the key
 * "enable_gen_remote_dump_file" is "1" already. */
ZEM_API void ZEMSetRemoteCalcDumpFileDir(const char* dir);
/* Ends all such processes, before the host's own ends; those that hang take 3 seconds together.
 * Their engines can then only be destroyed; new ones work again. */
ZEM_API ZEMErrorCode_ ZEMRemoteCalcFinalDestroy(void);
/* Debugging: the looper side of complex contexts and engines starts 4 seconds late. */
ZEM_API void ZEMSetDbg4ComplexMode(bool on);

/* ---- version and time ---------------------------------------------------------------------- */

/* "1.0." and the source revision. This and the texts below live as long as the library. */
ZEM_API const char* ZEMGetVersion(void);
ZEM_API const char* ZEMGetCommitHash(void);
ZEM_API const char* ZEMGetTOVJob(void);
ZEM_API const char* ZEMGetTOVBuild(void);
ZEM_API const char* ZEMGetTOVBuildNum(void);
/* A steady clock, in milliseconds and in microseconds. */
ZEM_API uint64_t ZEMGetTickCount(void);
ZEM_API uint64_t ZEMGetTickCountUS(void);
/* Logs the averages of all recorded times. */
ZEM_API ZEMErrorCode_ ZEMPrintTimeInRecord(void);

#ifdef __cplusplus
}
#endif

#endif
