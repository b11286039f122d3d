#pragma once

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace zem {

// A log line, built piece by piece. What doesn't fit is cut.
class LineBuffer {
 public:
  void Append(const char* format, ...) __attribute__((format(printf, 2, 3))) {
    va_list arguments;
    va_start(arguments, format);
    AppendList(format, arguments);
    va_end(arguments);
  }

  void AppendList(const char* format, va_list arguments) __attribute__((format(printf, 2, 0))) {
    const int wanted = std::vsnprintf(text_ + length_, kSize - length_, format, arguments);
    if (wanted > 0) length_ = std::min(length_ + wanted, kSize - 1);
  }

  const char* text() const { return text_; }

 private:
  static constexpr int kSize = 10240;
  char text_[kSize] = "";
  int length_ = 0;
};

}  // namespace zem
