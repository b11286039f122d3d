#define ZEM_LOG_FILE "zempublicfunc"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <sstream>

#include "platform/platform.h"
#include "zem/core/zemglobal.h"
#include "zem/core/zemlog.h"
#include "zem/core/zempublicfunc.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMPublicFunc";
constexpr char kDefaultComplexMode[] = "enable_default_complex_mode";

int g_perf_dump_level = 0;
int g_perf_count = 1;

std::string& PerfDumpDir() {
  static std::string& directory = *new std::string;
  return directory;
}

// Removes the first character of that kind, and no other.
void EraseFirst(std::string& text, char character) {
  const size_t position = text.find(character);
  if (position != std::string::npos) text.erase(position, 1);
}

}  // namespace

void EnablePerfDump(int level) { g_perf_dump_level = level; }

int IsEnablePerfDump() { return g_perf_dump_level; }

void SetPerfCount(int count) { g_perf_count = count; }

int GetPerfCount() { return g_perf_count; }

void SetPerfDumpDir(const std::string& directory) {
  if (!directory.empty()) ConfirmDir(directory);
  PerfDumpDir() = directory;
}

std::string GetPerfDumpDir() { return PerfDumpDir(); }

ZEMErrorCode_ ConfirmDir(const std::string& directory) {
  if (CreateDir(directory)) return ZEM_OK;
  ZEM_LOG(kLogError, kTag, "Create dir %s failed", directory.c_str());
  return ZEM_FAILED;
}

std::string GetDateString(const std::string& format) {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  char text[2048];
  return std::string(text, std::strftime(text, sizeof(text), format.c_str(), &local));
}

std::string GetFileExtName(const std::string& path) {
  const size_t dot = path.rfind('.');
  return dot == std::string::npos ? "" : path.substr(dot + 1);
}

std::string GetFileName(const std::string& path) {
  const size_t separator = path.find_last_of("/\\");
  const bool has_name = separator != std::string::npos && separator + 1 < path.size();
  return has_name ? path.substr(separator + 1) : path;
}

uint64_t GetFileSize(const std::string& path) {
  std::error_code error;
  const uint64_t size = std::filesystem::file_size(platform::NativePath(path), error);
  if (!error && IsFileReadable(path)) return size;
  ZEM_LOG(kLogError, kTag, "Open file(%s) failed.", path.c_str());
  return 0;
}

bool IsFileExist(const std::string& path) {
  if (IsFileReadable(path)) return true;
  ZEM_LOG(kLogError, kTag, "the file:%s is not exist!", path.c_str());
  return false;
}

ZEMErrorCode_ LoadFileToString(const std::string& path, std::string& text) {
  std::string content;
  if (!ReadFile(path, content)) {
    ZEM_LOG(kLogError, kTag, "open the %s file failed", path.c_str());
    return ZEM_SCRIPT_FAILED;
  }
  std::istringstream stream(content);
  for (std::string line; std::getline(stream, line);) {
    // Files written on Windows: a carriage return belongs to the line end.
    if (line.ends_with('\r') && !stream.eof()) line.pop_back();
    text += line + '\n';
  }
  return ZEM_OK;
}

ZEMErrorCode_ Stream2String(std::istream& stream, std::string& text) {
  for (std::string line; std::getline(stream, line);) text += line + '\n';
  return ZEM_OK;
}

void SplitString(const std::string& text, const std::string& delimiters,
                 std::vector<std::string>& tokens) {
  if (delimiters.empty()) return;
  std::string line = text;
  EraseFirst(line, '\r');
  EraseFirst(line, '\n');
  for (size_t start = 0; (start = line.find_first_not_of(delimiters, start)) != line.npos;) {
    const size_t end = std::min(line.find_first_of(delimiters, start), line.size());
    tokens.push_back(line.substr(start, end - start));
    start = end;
  }
}

bool GetEnableDefaultComplexMode() {
  std::string value;
  return GetGlobalInstance()->core_config().GetKVConfig(kDefaultComplexMode, &value) == ZEM_OK &&
         value == "1";
}

void SetEnableDefatulComplexMode(bool enable) {
  GetGlobalInstance()->core_config().SetKVConfig(kDefaultComplexMode, enable ? "1" : "0");
}

ZEMErrorCode_ ReportKeyValueData(const std::string& event,
                                 const std::map<std::string, std::string>& pairs) {
  GetGlobalInstance()->key_value_report().Report(event, pairs);
  return ZEM_OK;
}

void SetGpuBlockList(const std::vector<std::string>& indices) {
  GetGlobalInstance()->core_config().SetGpuBlockList(indices);
}

}  // namespace zem
