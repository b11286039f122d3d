#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "platform/device_memory.h"
#include "platform/device_view.h"
#include "zem/core/band.h"

// The programs of the software device are C++ functions. docs/device.md shows one.
namespace zem {

inline constexpr int kDeviceSlots = 8;  // of each kind

struct Extent3 {
  uint32_t x = 1;
  uint32_t y = 1;
  uint32_t z = 1;
};

// What is bound during a dispatch, by register.
struct Bindings {
  DeviceView t[kDeviceSlots];  // shader-resource views
  DeviceView u[kDeviceSlots];  // unordered-access views
  std::span<const uint8_t> b[kDeviceSlots];

  // What the buffer lacks is 0.
  template <class Words>
  Words Constants(int slot) const {
    Words words{};
    const size_t size = std::min(sizeof(Words), b[slot].size());
    if (size > 0) std::memcpy(static_cast<void*>(&words), b[slot].data(), size);
    return words;
  }
};

// One worker's share of a dispatch: the positions that it computes, none of them empty.
class ProgramPass {
 public:
  ProgramPass(const Bindings& bound, Band x, Band y, Band z, std::vector<DeviceBlock>& scratch)
      : bound(bound), x(x), y(y), z(z), scratch_(scratch) {}

  // Another piece of this worker's own memory, which holds anything and lasts until the program
  // returns: ask before loops, not in them. Pieces are kept for the next pass.
  template <typename T = float>
  T* Scratch(int64_t count) {
    return reinterpret_cast<T*>(NextPiece(count * sizeof(T)));
  }

  const Bindings& bound;
  const Band x;  // never dealt: it begins at 0
  const Band y;
  const Band z;

 private:
  uint8_t* NextPiece(size_t bytes);

  std::vector<DeviceBlock>& scratch_;
  size_t pieces_ = 0;
};

// What a shader's bytecode points to.
struct Program {
  static constexpr uint64_t kMark = 0x31'67'6f'72'70'4d'45'5a;

  enum Deal { kRows, kSlices, kWhole };
  // A bound view.
  struct Register {
    char kind = 0;  // 't' or 'u'
    int slot = 0;
  };

  uint64_t mark = kMark;
  Extent3 group = {6, 6, 8};
  // Called for every worker's share, at the same time. No result may depend on where shares end.
  void (*run)(ProgramPass& pass) = nullptr;
  // The view whose texels the positions stand for, if any: those beyond it are left out.
  Register frame = {};
  Deal deal = kRows;
  // For programs that do much with each texel: the vectors of 8 that go through an instruction.
  double (*work)(const Bindings& bound) = nullptr;
};

// The threads that a device may compute on, which whoever owns them hands down.
class DeviceWorkers {
 public:
  // `light` work counts each vector once.
  virtual int BandsFor(double work, bool light) = 0;
  // run(work, band) for every band; returns when all are done.
  virtual void RunBands(int bands, const void* work, void (*run)(const void* work, int band)) = 0;

 protected:
  ~DeviceWorkers() = default;
};

}  // namespace zem
