/*
 * Pins down how running modes are found by name and sorted into classes. Modes appear as plain
 * numbers, so a renumbered enumerator fails here too.
 */
#include <gtest/gtest.h>

#include "tests/test_support.h"
#include "zem/core/zempublicfunc.h"

namespace zem {
namespace {

ZEMRunningMode_ Mode(int value) { return static_cast<ZEMRunningMode_>(value); }

TEST(RunningModes, NamesAreMatchedWhole) {
  test::LogLines log;
  EXPECT_EQ(15, String2RunningMode("ZEMRUNNINGMODE_AVX2_INT8"));
  EXPECT_EQ(11, String2RunningMode("ZEMRUNNINGMODE_OPENVINO"));
  for (const char* name : {"zemrunningmode_avx2_int8", "AVX2_INT8", " ZEMRUNNINGMODE_C", ""}) {
    // Lower case, a missing prefix, a leading space and an empty name all give 54, the answer for
    // no match. Each logs one line, hence the count of 4 below.
    EXPECT_EQ(54, String2RunningMode(name)) << name;
  }
  EXPECT_EQ(4, log.Count("unknown running_mode:"));
}

TEST(RunningModes, IdentifiersAndClasses) {
  struct Case {
    int mode;
    const char* identifier;
    const char* classes;  // g gpu, i int8, u uint8, w weights-int8, o OpenVINO, n NPU, 8 and 7 Arm
  };
  // The table also holds 54 and negative numbers; those without a class still have the identifier
  // "general".
  const Case cases[] = {
      {0, "c", ""},         {3, "general", "g"},   {7, "opengl", "g"},
      {10, "trt", "g"},     {11, "general", ""},   {13, "d3d16", "g"},
      {16, "general", "i"}, {20, "general", "g"},  {28, "avx2uint8_win", "u"},
      {31, "general", "w"}, {32, "general", ""},   {33, "general", "w"},
      {34, "general", ""},  {36, "opencl16", "g"}, {40, "d3d16", "g"},
      {42, "general", "8"}, {43, "general", "7"},  {46, "general", ""},
      {49, "general", "n"}, {50, "openvino", "o"}, {52, "openvino", "on"},
      {54, "general", ""},  {-1, "general", ""},   {-2, "general", "i"},
      {-3, "general", "w"}, {-4, "general", "u"},  {-5, "general", "w"},
      {-6, "general", ""},
  };
  for (const Case& c : cases) {
    const ZEMRunningMode_ mode = Mode(c.mode);
    // Letters are appended in the order g, i, u, w, o, n, 8, 7, and the table has to spell them
    // that way: mode 52 is "on", not "no". Comparing the whole string also catches a class too
    // many.
    std::string classes;
    if (IsGpuRunningMode(mode)) classes += 'g';
    if (IsInt8RunningMode(mode)) classes += 'i';
    if (IsUint8RunningMode(mode)) classes += 'u';
    if (IsWtInt8ActFp32RunningMode(mode)) classes += 'w';
    if (IsOpenVINORunningMode(mode)) classes += 'o';
    if (IsNPURunningMode(mode)) classes += 'n';
    if (IsArmInt8QATRunningMode(mode)) classes += '8';
    if (IsArmInt7QATRunningMode(mode)) classes += '7';
    EXPECT_EQ(c.classes, classes) << c.mode;
    EXPECT_EQ(c.identifier, GetRunningModeIdentifier(mode)) << c.mode;
  }
}

}  // namespace
}  // namespace zem
