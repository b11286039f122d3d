#pragma once

#include <istream>
#include <string>

#include <json/forwards.h>

#include "zem/core/zemlog.h"
#include "zem_core.h"

namespace zem {

// Reads one JSON document, whatever the host's locale. False when it is damaged, with a log line
// that says where; `root` then holds what stood before the damage.
bool ReadJson(std::istream& stream, Json::Value& root);

// Reads a quantisation table, which may be enciphered: 12 and a log line when it can't be read.
// Without a path there is an empty document.
ZEMErrorCode_ ReadTableFile(const std::string& path, Json::Value& root, LogPlace place);

}  // namespace zem
