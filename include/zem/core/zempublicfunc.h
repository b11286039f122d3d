#pragma once

#include <cstdint>
#include <istream>
#include <map>
#include <string>
#include <vector>

#include <json/forwards.h>

#include "zem_core.h"

namespace zem {

// ---- running modes (core/running_modes.cpp)

// What a host may ask for in place of a mode; the engine resolves it.
inline constexpr auto kDefaultFp32 = static_cast<ZEMRunningMode_>(-1);
inline constexpr auto kDefaultInt8 = static_cast<ZEMRunningMode_>(-2);
inline constexpr auto kDefaultWtsInt8ActFp32 = static_cast<ZEMRunningMode_>(-3);
inline constexpr auto kDefaultQatUint8 = static_cast<ZEMRunningMode_>(-4);
inline constexpr auto kDefaultNCxWtsInt8ActFp32 = static_cast<ZEMRunningMode_>(-5);
inline constexpr auto kDefaultX86NCx = static_cast<ZEMRunningMode_>(-6);
// No running mode: asks a probe about Direct3D 12.
inline constexpr auto kProbeD3D12 = static_cast<ZEMRunningMode_>(53);
// One past the last number: what an unknown name gives.
inline constexpr auto kUnknownRunningMode = static_cast<ZEMRunningMode_>(54);

ZEM_API ZEMRunningMode_ String2RunningMode(const std::string& name);
ZEM_API std::string GetRunningModeIdentifier(ZEMRunningMode_ mode);
ZEM_API bool IsGpuRunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsD3DRunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsInt8RunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsUint8RunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsWtInt8ActFp32RunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsOpenVINORunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsNPURunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsArmInt8QATRunningMode(ZEMRunningMode_ mode);
ZEM_API bool IsArmInt7QATRunningMode(ZEMRunningMode_ mode);

// ---- measuring: set before the work starts (core/public_helpers.cpp)

ZEM_API void EnablePerfDump(int level);  // 0 off, 1 whole runs, 2 every layer
ZEM_API int IsEnablePerfDump();
ZEM_API void SetPerfCount(int count);  // runs in one processing call
ZEM_API int GetPerfCount();
ZEM_API void SetPerfDumpDir(const std::string& directory);  // empty: dumps go to the log
ZEM_API std::string GetPerfDumpDir();

// ---- files and texts (core/public_helpers.cpp); paths are UTF-8

ZEM_API ZEMErrorCode_ ConfirmDir(const std::string& directory);  // makes it when missing
ZEM_API std::string GetDateString(const std::string& format);
ZEM_API std::string GetFileExtName(const std::string& path);
ZEM_API std::string GetFileName(const std::string& path);
ZEM_API uint64_t GetFileSize(const std::string& path);
ZEM_API bool IsFileExist(const std::string& path);
ZEM_API ZEMErrorCode_ LoadFileToString(const std::string& path, std::string& text);
ZEM_API ZEMErrorCode_ Stream2String(std::istream& stream, std::string& text);
ZEM_API void SplitString(const std::string& text, const std::string& delimiters,
                         std::vector<std::string>& tokens);

// ---- switches and reports of the global object (core/public_helpers.cpp)

ZEM_API bool GetEnableDefaultComplexMode();
ZEM_API void SetEnableDefatulComplexMode(bool enable);
ZEM_API ZEMErrorCode_ ReportKeyValueData(const std::string& event,
                                         const std::map<std::string, std::string>& pairs);
ZEM_API void SetGpuBlockList(const std::vector<std::string>& indices);

// ---- this machine (config/dev_power.cpp)

ZEM_API bool ConfirmDevPower(Json::Value& request);
ZEM_API std::string ZEMGetModelName();
ZEM_API std::string ZEMGetSystemVersion();

// ---- remote calculation (core/remote_client.cpp)

ZEM_API void RemoteCalcFinalDestroy();
// Whether a device probe may run in a process of its own, as the switch of that name says.
ZEM_API bool IsZEMExExist(const std::string& switch_name);

}  // namespace zem
