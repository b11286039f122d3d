#pragma once

#include <string>

#include <json/forwards.h>

#include "zem/core/zemlog.h"

namespace zem {

// A check that a library runs in a process of its own.
struct RemoteProbe {
  const char* module;
  const char* entry_stem;
  LogPlace place;

  // Start and check each take the time-out at most. 2 for a request that the record can't hold, 18
  // when the answer is neither a JSON object nor null.
  ZEMErrorCode_ Run(const std::string& request, int timeout_ms, Json::Value& answer) const;

 private:
  ZEMErrorCode_ GetAnswer(const std::string& request, int timeout_ms, std::string& text) const;
};

}  // namespace zem
