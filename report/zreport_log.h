#pragma once

#include "zem/core/zemlog.h"

// The reporter's own log: hosts take its lines apart from the library's (ZReportSetLogCallback).
void ZReportLog(const char* tag, const char* format, int level, const char* file,
                const char* function, int line, ...) __attribute__((format(printf, 2, 7)));

#define ZREPORT_LOG(level, tag, format, ...) \
  ZReportLog(tag, format, level, __FILE__, __func__, __LINE__ __VA_OPT__(, ) __VA_ARGS__)
