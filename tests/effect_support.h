#pragma once

#include <cmath>

#include <gtest/gtest.h>

#include "platform/half.h"
#include "tests/avx_support.h"
#include "tests/device_support.h"
#include "tests/net_harness.h"
#include "zem/core/zempublicfunc.h"

namespace zem::test {

// Repeatable whole values from 0 to 255.
inline Blob Picture(int n, int c, int h, int w, uint32_t seed = 1) {
  Blob blob = Noise(n, c, h, w, seed);
  for (float& value : blob.values) value = std::floor((value + 1) * 127.99f);
  return blob;
}

// The device takes one image at a time.
inline Blob ImagesFor(ZEMRunningMode_ mode, Blob blob) {
  if (IsD3DRunningMode(mode)) blob.n = 1;
  blob.values.resize(blob.n * blob.c * blob.h * blob.w);
  return blob;
}

// Text lines of the chroma-key layers have seven tokens more than are read.
inline std::string Ten(const std::string& three) { return three + " 0 0 0 0 0 0 0"; }

inline Blob OutputOf(Engine& engine, const std::vector<Blob>& inputs) {
  std::vector<Blob> outputs;
  EXPECT_EQ(ZEM_OK, engine.Run(inputs, outputs));
  return outputs.empty() ? Blob{} : outputs[0];
}

template <typename Work>
void InEachMode(Work work) {
  for (const TestedMode& tested : TestedModes()) {
    SCOPED_TRACE("running mode " + std::to_string(tested.mode));
    if (tested.IsSupported()) work(tested);
  }
}

}  // namespace zem::test
