#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "zem_core.h"

namespace zem {

class ZEMContextInterface;
class ZEMLayer;
class ZEMRTResource;
class ZEMTensor;

// ---- clocks and recorded times (core/clocks.cpp)

ZEM_API uint64_t GetTickCountUS();  // steady
ZEM_API uint64_t GetTickCount();    // steady, milliseconds
ZEM_API int64_t GetGmtTimeStamp();  // seconds since 1970
ZEM_API std::string GetCurThreadIdentifier();

// A stopwatch by tag: the i-th end pairs with the i-th start.
ZEM_API void RecordStartTimeWithTAG(std::string tag);
ZEM_API void RecordEndTimeWithTAG(std::string tag);
ZEM_API float GetAVGTimeByTag(std::string tag);  // microseconds, -1 without a pair
ZEM_API ZEMErrorCode_ PrintTimeInRecord();

// ---- switches read from the key-value configuration at every call (core/memory_switches.cpp)

ZEM_API bool IsEnableMemReuse();
ZEM_API bool IsEnableMemPingpong();

// ---- engine parameters and file-system helpers (core/engine_param_copy.cpp, core/files.cpp)

// A copy owns all that it points to.
ZEM_API ZEMErrorCode_ CopyModelEngineParam(ZEMModelEngineParam_* destination,
                                           const ZEMModelEngineParam_* source);
// Frees what a copy still holds: an engine has set to null what it took over.
ZEM_API ZEMErrorCode_ DestroyModelEngineParam(ZEMModelEngineParam_* copy);

ZEM_API bool CreateDir(std::string path);  // with every missing folder above it
ZEM_API std::string FileNameWithoutExt(const std::string& path);
ZEM_API std::string GetFileCatalog(const std::string& path);   // the folder part
ZEM_API bool IsFileReadable(const std::string& path);          // false for a folder
bool ReadFile(const std::string& path, std::string& content);  // whole; false when it can't be read
ZEM_API bool FindFileInDir(const std::string& directory, const std::string& pattern,
                           std::string& name);
ZEM_API std::vector<std::string> SplitToVector(const std::string& text, char delimiter);

// ---- default running modes and built-in support (config/default_modes.cpp)

ZEM_API ZEMRunningMode_ GetDefaultRunningMode(ZEMContextInterface* ctx);
ZEM_API ZEMRunningMode_ GetINT8DefaultRunningMode(ZEMContextInterface* ctx);
ZEM_API ZEMRunningMode_ GetWtsInt8ActFp32DefaultRunningMode(ZEMContextInterface* ctx);
ZEM_API ZEMRunningMode_ GetQatU8DefaultRunningMode(ZEMContextInterface* ctx);
ZEM_API ZEMRunningMode_ GetNCxHWCxWtsInt8ActFp32DefaultRunningMode(ZEMContextInterface* ctx);
ZEM_API ZEMRunningMode_ GetX86NCxDefaultRunningMode(ZEMContextInterface* ctx);
// The support code of a mode before any configured one.
ZEM_API ZEMErrorCode_ IsSupportRunningModeInner(ZEMRunningMode_ mode, ZEMUnsupportedCode_* code);

ZEM_API std::string ZEMGetDumpPath();
ZEM_API void ZEMSetDumpPath(const std::string& path);
ZEM_API void SetRemoteCalcDumpFileDirIfEnabled(const char* directory);
ZEM_API ZEMErrorCode_ SetRemoteCalcLogDir(const std::string& directory);

// ---- dumps for debugging (core/tensor_dumps.cpp)

ZEM_API void DumpTensor2File(std::shared_ptr<ZEMTensor> tensor, const std::string& path);
ZEM_API void DumpTensor2File(std::shared_ptr<ZEMRTResource> rt, std::shared_ptr<ZEMTensor> tensor,
                             const std::string& path);
ZEM_API void DumpCudaBuff2File(std::shared_ptr<ZEMRTResource> rt, void* device_buffer,
                               const ZEMBlobDimension_& dimension, const std::string& path);
ZEM_API void DumpFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path);
ZEM_API void DumpInt8Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path);
ZEM_API void DumpDeQuantFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, float scale,
                                       const std::string& path);
ZEM_API void DumpARMInt8Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, const std::string& path);
ZEM_API void DumpDeQuantArmFp32Tensor2Bin(std::shared_ptr<ZEMTensor> tensor, float scale,
                                          signed char zero_point, const std::string& path);
ZEM_API void DumpTensor(ZEMTensor* tensor);
ZEM_API void DumpTraceOrder(
    const std::vector<std::vector<std::vector<std::shared_ptr<ZEMLayer>>>>& trace);

}  // namespace zem
