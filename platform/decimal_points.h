#pragma once

#include <locale.h>

namespace zem::platform {

// While it lives, numbers in this thread's texts have a decimal point, whatever locale the host has
// set.
class DecimalPoints {
 public:
  DecimalPoints();
  ~DecimalPoints();
  DecimalPoints(const DecimalPoints&) = delete;
  DecimalPoints& operator=(const DecimalPoints&) = delete;

 private:
  const locale_t own_;  // null when there is no memory for one
  const locale_t host_;
};

}  // namespace zem::platform
