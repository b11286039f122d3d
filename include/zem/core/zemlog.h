#pragma once

#include <source_location>

#include "zem_core.h"

namespace zem {

enum LogLevel { kLogDebug = 0, kLogInfo = 1, kLogWarning = 2, kLogError = 3 };

// Writes one line to the host's log function, or to standard output. `file` is shown without its
// folder; `function` stays empty everywhere in this library.
ZEM_API void ZEMLogImpl(const char* tag, const char* format, int level, const char* file,
                        const char* function, int line, ...) __attribute__((format(printf, 2, 7)));

// A source file's name as log lines bear it: no folder, no extension.
struct LogFileName {
  char text[48] = {};

  constexpr explicit LogFileName(const char* path) {
    const char* name = path;
    for (const char* p = path; *p; ++p) {
      if (*p == '/') name = p + 1;
    }
    for (int i = 0; i < 47 && name[i] && name[i] != '.'; ++i) text[i] = name[i];
  }
};

// Who logs: a tag and the place in the source that made it. Shared helpers take one, so that their
// lines bear the name of the class that called them: Helper(..., kTag).
struct LogPlace {
  const char* tag;
  std::source_location where;

  LogPlace(const char* tag, std::source_location where = std::source_location::current())
      : tag(tag), where(where) {}
};

}  // namespace zem

// A file whose lines bear the name of another defines ZEM_LOG_FILE above its includes.
#ifndef ZEM_LOG_FILE
#define ZEM_LOG_FILE __FILE__
#endif

#define ZEM_LOG(level, tag, ...)                                        \
  do {                                                                  \
    static constexpr ::zem::LogFileName zem_log_file(ZEM_LOG_FILE);     \
    ZEM_LOG_IMPL(level, tag, zem_log_file.text, __LINE__, __VA_ARGS__); \
  } while (0)

#define ZEM_LOG_AT(level, place, ...)                                                           \
  do {                                                                                          \
    const ::zem::LogFileName zem_log_file((place).where.file_name());                           \
    ZEM_LOG_IMPL(level, (place).tag, zem_log_file.text, static_cast<int>((place).where.line()), \
                 __VA_ARGS__);                                                                  \
  } while (0)

#define ZEM_LOG_IMPL(level, tag, file, line, format, ...) \
  ::zem::ZEMLogImpl(tag, format, level, file, "", line __VA_OPT__(, ) __VA_ARGS__)
