#include "net/json_document.h"

#include <sstream>

#include <json/reader.h>

#include "zem/config/tea.h"

namespace zem {

bool ReadJson(std::istream& stream, Json::Value& root) {
  Json::CharReaderBuilder builder;
  builder["collectComments"] = false;
  builder["allowTrailingCommas"] = false;
  return Json::parseFromStream(builder, stream, &root, nullptr);
}

ZEMErrorCode_ ReadTableFile(const std::string& path, Json::Value& root, LogPlace place) {
  if (path.empty()) return ZEM_OK;
  std::stringstream stream;
  if (!decryptFileByExeNameToStream(path.c_str(), stream)) {
    ZEM_LOG_AT(kLogInfo, place, "decrypt file(%s) failed", path.c_str());
    return ZEM_TABLE_FAILED;
  }
  if (!ReadJson(stream, root)) {
    ZEM_LOG_AT(kLogError, place, "parse json_file:%s failed", path.c_str());
    return ZEM_TABLE_FAILED;
  }
  return ZEM_OK;
}

}  // namespace zem
