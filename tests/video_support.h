/*
 * Wraps making, running and ending the engines for tests. Denoiser and Brightener return handles
 * that own their engine, and Denoised and Brightened run one frame and return the result. They
 * check for success themselves, so tests of errors call the C functions directly.
 */
#pragma once

#include <memory>

#include <gtest/gtest.h>

#include "tests/net_harness.h"
#include "tests/video_formulas.h"
#include "zem_core.h"

namespace zem::test {

inline constexpr ZEMRunningMode_ kProcessorModes[] = {ZEMRUNNINGMODE_C, ZEMRUNNINGMODE_AVX};

using EngineHandle = std::unique_ptr<void, ZEMErrorCode_ (*)(void*)>;

inline EngineHandle Denoiser(const Context& ctx, int width, int height, ZEMRunningMode_ mode,
                             bool v2) {
  // Stays null if creation fails, unless the function writes to it; a handle with null calls no
  // destroy function.
  void* engine = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMVideoDenoiseEngineCreate(ctx.handle(), width, height, 1, mode, v2, &engine));
  return {engine, ZEMVideoDenoiseEngineDestroy};
}

inline EngineHandle Brightener(const Context& ctx, int width, int height, ZEMRunningMode_ mode) {
  void* engine = nullptr;
  EXPECT_EQ(ZEM_OK, ZEMLowlightEngineCreate(ctx.handle(), width, height, 0, 0, mode, &engine));
  return {engine, ZEMLowlightEngineDestroy};
}

// The engine works in place on this copy, so the caller's frame stays as it was. The engine's
// state does move on, so repeated calls with one frame may differ.
inline Frame Denoised(const EngineHandle& engine, Frame frame) {
  void* frames[] = {frame.data()};
  EXPECT_EQ(ZEM_OK, ZEMVideoDenoiseDoProcessInplace(engine.get(), frames));
  return frame;
}

// And seldom that: a value has to lie next to a step to fall on its other side.
inline void ExpectWithinOne(const Frame& expected, const Frame& actual) {
  ASSERT_EQ(expected.size(), actual.size());
  size_t off = 0;
  for (size_t i = 0; i < expected.size(); ++i) {
    ASSERT_NEAR(expected[i], actual[i], 1) << "byte " << i;
    off += expected[i] != actual[i];
  }
  // Allows about one byte in twenty to be off, and two more for tiny frames: 59 of the 1155 bytes
  // of a 33x35 frame.
  EXPECT_LE(off, 2 + expected.size() / 20);
}

inline Frame Brightened(const EngineHandle& engine, Frame frame, float strength = 1) {
  // Neither 0 nor 1, so the check below fails if the engine doesn't write the flag.
  uint8_t enhanced = 7;
  void* inputs[] = {frame.data(), &strength};
  void* outputs[] = {nullptr, &enhanced};
  EXPECT_EQ(ZEM_OK, ZEMLowlightEngineDoProcess(engine.get(), inputs, outputs));
  EXPECT_EQ(1, enhanced);
  return frame;
}

}  // namespace zem::test
