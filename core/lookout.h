#pragma once

#include <atomic>
#include <chrono>

namespace zem {

// Going to sleep and being woken costs a thread 10 to 150 microseconds, more than many layers take.
// So threads that begin to wait while a request runs look out for a while first. They do it on a
// busy machine too: without it, live video there took up to five times as long.
class Lookout {
 public:
  using Microseconds = std::chrono::microseconds;

  // Whether no other request is running.
  bool Open() { return requests_++ == 0; }
  void Close() { --requests_; }
  // With far fewer processors than threads, who looks out keeps the one it waits for from running.
  void SetCrowded(bool crowded) { crowded_ = crowded; }

  // Returns when done() holds, or when it is time to sleep.
  template <typename Done>
  void Watch(Done done, Microseconds longest = kLongest) const {
    if (done() || requests_ == 0 || crowded_) return;
    const auto start = std::chrono::steady_clock::now();
    for (int rounds = 1; !done(); ++rounds) {
#ifdef __x86_64__
      __builtin_ia32_pause();
#endif
      if (rounds % 16 != 0) continue;
      const auto time = std::chrono::steady_clock::now() - start;
      if (time > longest || (time > kAfterRequest && requests_ == 0)) return;
    }
  }

 private:
  // Not shorter than a late thread's delay: it would send the others to sleep, batch after batch.
  static constexpr Microseconds kLongest{1000};
  static constexpr Microseconds kAfterRequest{200};  // another one may follow at once

  alignas(64) std::atomic<int> requests_{0};
  std::atomic<bool> crowded_{false};
};

}  // namespace zem
