/*
 * Formats log lines and hands them to one function of the host, or to stdout if none is set.
 * ZEMLogImpl builds the prefix and message in a LineBuffer and then picks the receiver: v2 comes
 * before full, and full before simple. The setters share a mutex with it, so a function isn't
 * exchanged in the middle of a line.
 */
#include "zem/core/zemlog.h"

#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <ctime>
#include <mutex>
#include <new>
#include <string>

#include "core/line_buffer.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

struct LogState {
  std::mutex mutex;
  ZEMLogFunc full = nullptr;
  ZEMLogFuncSimple simple = nullptr;
  ZEMLogFuncV2 v2 = nullptr;
};

// Never destroyed, since static destructors of the host may still log, nor allocated, which may
// fail.
LogState& State() {
  alignas(LogState) static std::byte memory[sizeof(LogState)];
  // Placement new into static memory; the static reference makes sure that it happens once, even
  // with several threads.
  static LogState& state = *new (memory) LogState;
  return state;
}

const char* AfterLastSeparator(const char* file) {
  const char* name = file;
  for (const char* p = file; *p; ++p) {
    // A separator in first place doesn't count: "src/core/a.cpp" becomes "a.cpp", but "/a.cpp"
    // stays whole.
    if ((*p == '/' || *p == '\\') && p != file) name = p + 1;
  }
  return name;
}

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
  // Held until the host's function returns, which keeps lines in order. That function must not log
  // through here or set a log function itself, because the mutex isn't recursive and the thread
  // would wait for itself.
  std::lock_guard lock(state.mutex);
  // A v2 function gets time and thread as arguments of their own, so its text begins with the tag.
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
    // Not printf: a percent sign in the finished text must not be taken for a format.
    std::fputs(buffer.text(), stdout);
  }
}

}  // namespace zem

using zem::State;

// Null removes the function, and lines then go to the next kind that is set, or to stdout. This
// holds for all three setters.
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
