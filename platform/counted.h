#pragma once

#include <atomic>
#include <cstddef>
#include <utility>

namespace zem {

// An object of the device, which lives as long as somebody holds it.
class Counted {
 public:
  Counted() = default;
  Counted(const Counted&) = delete;
  Counted& operator=(const Counted&) = delete;

  void AddRef() const { holders_.fetch_add(1, std::memory_order_relaxed); }
  void Release() const;

 protected:
  virtual ~Counted() = default;

 private:
  mutable std::atomic<int> holders_{0};
};

// Holds a counted object. Functions that only use one take a plain pointer, which this turns into.
template <class T>
class Ref {
 public:
  Ref() = default;
  Ref(T* object) : object_(object) {
    if (object_) object_->AddRef();
  }
  Ref(const Ref& other) : Ref(other.object_) {}
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_) object_->Release();
  }

  T* get() const { return object_; }
  T* operator->() const { return object_; }
  operator T*() const { return object_; }

 private:
  T* object_ = nullptr;
};

}  // namespace zem
