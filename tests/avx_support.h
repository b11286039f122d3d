#pragma once

#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/test_support.h"

// For tests that hold the layers of mode 2 against the plain ones.
namespace zem::test {

class AvxTest : public testing::Test {
  void SetUp() override {
    if (!ZEMDevInfo::IsSupportFMAInner()) GTEST_SKIP() << "the processor lacks AVX2 or FMA";
  }
};

// The first output.
Blob OutputOf(const Net& net, const std::vector<Blob>& inputs, int threads = 1);
Blob OutputOf(const LayerCase& row, ZEMRunningMode_ mode, int threads = 1);
// In mode 2, with `padding` behind every row of the inputs. The row must have JSON.
Blob OutputWithPadding(const LayerCase& row, float padding);

}  // namespace zem::test
