#include "zem/core/zemlog.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <string>

#include "zem/core/zemutils.h"

namespace zem {
namespace {

constexpr int kLineSize = 10240;

struct LogState {
  std::mutex mutex;
  ZEMLogFunc full = nullptr;
  ZEMLogFuncSimple simple = nullptr;
  ZEMLogFuncV2 v2 = nullptr;
};

// Never destroyed: static destructors of the host may still log.
LogState& State() {
  static LogState& state = *new LogState;
  return state;
}

const char* AfterLastSeparator(const char* file) {
  const char* name = file;
  for (const char* p = file; *p; ++p) {
    if ((*p == '/' || *p == '\\') && p != file) name = p + 1;
  }
  return name;
}

// Appends to a line that never grows past its buffer; what doesn't fit is cut.
class LineBuffer {
 public:
  void Append(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list arguments;
    va_start(arguments, format);
    AppendList(format, arguments);
    va_end(arguments);
  }

  void AppendList(const char* format, va_list arguments) __attribute__((format(printf, 2, 0))) {
    const int wanted = std::vsnprintf(text_ + length_, kLineSize - length_, format, arguments);
    if (wanted > 0) length_ = std::min(length_ + wanted, kLineSize - 1);
  }

  const char* text() const { return text_; }

 private:
  char text_[kLineSize] = "";
  int length_ = 0;
};

}  // namespace

void ZEMLogImpl(const char* tag, const char* format, int level, const char* file,
                const char* function, int line, ...) {
  char time_text[32];
  const std::time_t now = std::time(nullptr);
  std::tm utc{};
  gmtime_r(&now, &utc);
  std::strftime(time_text, sizeof(time_text), "%Y-%m-%d %H:%M:%S", &utc);
  const char* name = AfterLastSeparator(file);
  const std::string thread = GetCurThreadIdentifier();

  LogState& state = State();
  LineBuffer buffer;
  va_list arguments;
  std::lock_guard lock(state.mutex);
  if (!state.v2) buffer.Append("%s|%s|", time_text, thread.c_str());
  buffer.Append("%s|%s:%d|%s|", tag, name, line, function);
  va_start(arguments, line);
  buffer.AppendList(format, arguments);
  va_end(arguments);
  buffer.Append("\r\n");

  if (state.v2) {
    state.v2(level, time_text, thread.c_str(), buffer.text());
  } else if (state.full) {
    va_start(arguments, line);  // the message has used up the first list
    state.full(level, "ZEM", buffer.text(), arguments);
    va_end(arguments);
  } else if (state.simple) {
    state.simple(level, buffer.text());
  } else {
    std::fputs(buffer.text(), stdout);
  }
}

}  // namespace zem

using zem::State;

ZEMErrorCode_ ZEMSetLogFunc(ZEMLogFunc function) {
  std::lock_guard lock(State().mutex);
  State().full = function;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSetLogFuncSimple(ZEMLogFuncSimple function) {
  std::lock_guard lock(State().mutex);
  State().simple = function;
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSetLogFuncV2(ZEMLogFuncV2 function) {
  std::lock_guard lock(State().mutex);
  State().v2 = function;
  return ZEM_OK;
}

ZEMLogFunc ZEMGetLogFunc(void) { return State().full; }

ZEMLogFuncSimple ZEMGetLogFuncSimple(void) { return State().simple; }
