#pragma once

#include <utility>

namespace zem::platform {

// Owns something that the system knows by a number.
class Handle {
 public:
  explicit Handle(int value = -1);
  Handle(Handle&& other) noexcept : value_(std::exchange(other.value_, -1)) {}
  Handle& operator=(Handle&& other) noexcept {
    std::swap(value_, other.value_);
    return *this;
  }
  ~Handle();

  explicit operator bool() const { return value_ >= 0; }
  int value() const { return value_; }

 private:
  int value_;
};

}  // namespace zem::platform
