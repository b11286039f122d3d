/*
 * Builds one log line from the UTC time, the tag, the thread, the place in the source and the
 * caller's text, then gives it to the host's callback or, without one, prints it.
 */
#include "report/zreport_log.h"

#include <atomic>
#include <cstdio>
#include <ctime>
#include <string_view>

#include "core/line_buffer.h"
#include "report/zreport.h"
#include "zem/core/zemutils.h"

static std::atomic<void (*)(int level, const char* line)> g_callback = nullptr;

int32_t ZReportSetLogCallback(void (*function)(int level, const char* line)) {
  g_callback = function;
  return 0;
}

void ZReportLog(const char* tag, const char* format, int level, const char* file,
                const char* function, int line, ...) {
  const std::time_t now = std::time(nullptr);
  std::tm utc{};
  gmtime_r(&now, &utc);
  char time_text[32];
  asctime_r(&utc, time_text);  // ends in a line feed, which stays
  std::string_view name = file;
  // Without a separator npos + 1 is 0 and the whole name stays. What is left still ends where
  // `file` ends, so data() is a terminated string.
  name.remove_prefix(name.find_last_of("/\\") + 1);

  zem::LineBuffer buffer;
  buffer.Append("%s|%s|%s|%s:%d|%s|", time_text, tag, zem::GetCurThreadIdentifier().c_str(),
                name.data(), line, function);
  va_list arguments;
  va_start(arguments, line);
  buffer.AppendList(format, arguments);
  va_end(arguments);
  buffer.Append("\r\n");

  // Loaded once, so the pointer tested is the pointer called.
  if (const auto callback = g_callback.load()) {
    callback(level, buffer.text());
  } else {
    std::printf("%s\n", buffer.text());
  }
}
