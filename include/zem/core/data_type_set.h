#pragma once

#include <cstdint>
#include <initializer_list>

#include "zem_core.h"

namespace zem {

// A set of data types, a bit for each. Values beyond the table never get in.
class DataTypeSet {
 public:
  static constexpr int kCount = 43;

  constexpr DataTypeSet() = default;
  constexpr DataTypeSet(std::initializer_list<ZEMDataType_> types) {
    for (ZEMDataType_ type : types) insert(type);
  }

  constexpr bool empty() const { return bits_ == 0; }
  constexpr bool has(ZEMDataType_ type) const { return bits_ & Bit(type); }
  constexpr void insert(ZEMDataType_ type) { bits_ |= Bit(type); }
  constexpr void erase(ZEMDataType_ type) { bits_ &= ~Bit(type); }

 private:
  static constexpr uint64_t Bit(ZEMDataType_ type) {
    return type >= 0 && type < kCount ? uint64_t{1} << type : 0;
  }

  uint64_t bits_ = 0;
};

}  // namespace zem
