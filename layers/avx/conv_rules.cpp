/*
 * Chooses how a convolution is computed and what that choice is called. SelectConvAVXKernel goes
 * down a constant table and returns the first rule whose kernel, stride, dilation, groups and
 * width all fit, so a narrow rule must stand above a broad one that covers it. The rule then
 * builds its name from its stem, the layer's stride and the endings. Rules are returned by
 * reference into the table, which lives as long as the program, so callers may keep them.
 */
#include "layers/avx/conv_rules.h"

namespace zem {
namespace {

using enum ConvRule::Groups;
using enum ConvRule::Ending;
constexpr int kAny = ConvRule::kAny;
constexpr int kUpTo4 = ConvRule::kUpTo4;

// ConvInTiles and ConvInRows hand on what they aren't made for: TileSize and ConvRows::KindOf say
// what that is.
// clang-format off
constexpr ConvRule kRules[] = {
    // kernel   stride        dilated groups      width  name
    {3,    3,   1,    1,      true,   kOne,       kAny, "ConvAVX3x3S1Dil",      ConvInStrips},
    {3,    3,   1,    1,      true,   kDepthwise, kAny, "ConvAVX3x3S1DilDW",    ConvInStrips},
    {3,    1,   1,    1,      true,   kOne,       1,    "ConvAVX3x1W1S1DilAVX", ConvInStrips, kNone},
    {1,    3,   1,    1,      true,   kOne,       kAny, "ConvAVX1x3S1Dil",      ConvInStrips},
    {1,    7,   1,    1,      true,   kOne,       kAny, "ConvAVX1x7S1Dil",      ConvInStrips},

    {kAny, 1,   kAny, kAny,   false,  kDepthwise, 1,    "ConvAVXKx1W1DW",   ConvInStrips},
    {2,    1,   kAny, kAny,   false,  kAnyGroups, 1,    "ConvAVX2x1W1",     ConvInStrips},
    {3,    1,   kAny, kAny,   false,  kAnyGroups, 1,    "ConvAVX3x1W1",     ConvInStrips},
    {kAny, 1,   kAny, kAny,   false,  kAnyGroups, 1,    "ConvAVXKx1W1",     ConvInStrips},
    {2,    1,   1,    1,      false,  kOne,       kAny, "ConvAVX2x1S1",     ConvInStrips},
    {3,    1,   1,    1,      false,  kOne,       kAny, "ConvAVX3x1S1",     ConvInStrips},
    {1,    1,   1,    1,      false,  kOne,       kAny, "ConvAVX1x1S1",     ConvInRows,
     kByThreadsAndFusing},
    {1,    1,   2,    2,      false,  kOne,       kAny, "ConvAVX1x1S2",     ConvInStrips},
    {kAny, 1,   kAny, kUpTo4, false,  kAnyGroups, kAny, "ConvAVXKx1",       ConvInStrips},

    {3,    2,   2,    kAny,   false,  kOne,       2,    "ConvAVX3x2W2S2AVX", ConvInStrips, kNone},
    {3,    2,   1,    kAny,   false,  kOne,       3,    "ConvAVX3x2W3S1AVX", ConvInStrips, kNone},

    {3,    3,   1,    1,      false,  kOne,       kAny, "ConvAVX3x3S1",     ConvInTiles},
    {3,    3,   2,    2,      false,  kOne,       kAny, "ConvAVX3x3S2",     ConvInStrips},
    {3,    3,   1,    1,      false,  kDepthwise, kAny, "ConvAVX3x3S1DW",   ConvInRows},
    {3,    3,   2,    2,      false,  kDepthwise, kAny, "ConvAVX3x3S2DW",   ConvInRows},
    {1,    3,   1,    1,      false,  kOne,       kAny, "ConvAVX1x3S1",     ConvInStrips},
    {kAny, 3,   kAny, kUpTo4, false,  kAnyGroups, kAny, "ConvAVXKx3",       ConvInStrips},

    {5,    5,   1,    1,      false,  kDepthwise, kAny, "ConvAVX5x5S1DW",   ConvInRows},
    {5,    5,   2,    2,      false,  kDepthwise, kAny, "ConvAVX5x5S2DW",   ConvInRows},
    {1,    5,   1,    2,      false,  kOne,       kAny, "ConvAVX1x5SW2",    ConvInStrips},
    {kAny, 5,   kAny, kUpTo4, false,  kAnyGroups, kAny, "ConvAVXKx5",       ConvInTiles},

    {1,    7,   1,    1,      false,  kOne,       kAny, "ConvAVX1x7S1",     ConvInStrips},
    {kAny, 7,   kAny, kUpTo4, false,  kAnyGroups, kAny, "ConvAVXKx7",       ConvInStrips},

    {kAny, kAny, kAny, kAny,  false,  kAnyGroups, kAny, "",                 ConvInStrips, kNone},
};
// clang-format on

bool Fits(int wanted, int value) {
  // Under kUpTo4 a value of 3 fits and 5 doesn't; a plain number must be met exactly.
  return wanted == kAny || wanted == value || (wanted == kUpTo4 && value <= 4);
}

}  // namespace

std::span<const ConvRule> ConvRules() { return kRules; }

// Order decides when several rules fit: a 1x1 layer of one group with several inputs and no
// padding gets ConvAVXKx1W1 on a frame of width 1, since that stands above ConvAVX1x1S1.
const ConvRule& SelectConvAVXKernel(const ConvGeometry& g, int inputs, int outputs, int width) {
  // A dilation of 1 is none, and one dilated axis is enough to rule out the undilated rules.
  const bool dilated = g.dilate_y > 1 || g.dilate_x > 1;
  const bool depthwise = g.group == inputs && g.group == outputs;
  for (const ConvRule& rule : kRules) {
    // One group with one input and one output fits both kOne and kDepthwise, so the earlier rule
    // wins.
    const bool groups_fit =
        rule.groups == kAnyGroups || (rule.groups == kOne ? g.group == 1 : depthwise);
    // A rule for a set width also needs zero horizontal padding; a padded frame of that width goes
    // on to broader rules.
    const bool width_fits = rule.width == kAny || (rule.width == width && g.pad_x == 0);
    if (Fits(rule.kernel_w, g.kernel_w) && Fits(rule.kernel_h, g.kernel_h) &&
        Fits(rule.stride_w, g.stride_w) && Fits(rule.stride_h, g.stride_h) &&
        rule.dilated == dilated && groups_fit && width_fits) {
      return rule;
    }
  }
  // The last rule takes undilated layers only, so a dilated 5x5 layer leaves the loop unmatched
  // and gets that same rule here, with its empty name.
  return ConvRules().back();
}

std::string ConvRule::Name(const ConvGeometry& geometry, bool multi_thread, bool fused) const {
  std::string name = stem;
  // A stem with a variable stride doesn't tell which one it is: a 5x5 layer of one group with
  // several channels at stride 1 gets a name that begins with ConvAVXKx5SW1.
  if (stride_w == kUpTo4) name += "SW" + std::to_string(geometry.stride_w);
  // The thread ending comes before the fusing one, as in ConvAVX1x1S1MTFMA.
  if (ending == kByThreadsAndFusing) name += multi_thread ? "MT" : "ST";
  if (ending != kNone) name += fused ? "FMA" : "AVX";
  return name;
}

}  // namespace zem
