#pragma once

#include <memory>
#include <string>

#include "zem_core.h"

namespace zem {

// Reads a core configuration file into the process-wide configuration.
class ZEM_API ZEMCoreConfigParser {
 public:
  // By the kind of file that the path names; null for one that can't be read.
  static std::unique_ptr<ZEMCoreConfigParser> Create(const std::string& path);

  virtual ~ZEMCoreConfigParser() = default;
  virtual ZEMErrorCode_ Parse(const std::string& path) = 0;
};

}  // namespace zem
