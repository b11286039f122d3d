#include "zem/effects/zemlowlight.h"

#include <algorithm>
#include <cmath>

#include "effects/kernels/video_kernels.h"

namespace zem {
namespace {

// Far beyond what turns every pixel black or white. An infinite one would blend to NaN.
constexpr float kMaxStrength = 1e5f;

float LimitToByte(float value) { return std::min(std::max(value, 0.0f), 255.0f); }

}  // namespace

// The darker its surroundings, the more a pixel is raised; a gamma then gives back some contrast.
void ZEMLowLight::Init(int width) {
  for (int mean = 0; mean < 256; ++mean) {
    const float light = std::pow(mean * 0.0039f + 0.044f, 0.7f);
    for (int value = 0; value < 256; ++value) {
      const float raised = LimitToByte((value - 3.0f) / light + 3.0f);
      tones_[value * 256 + mean] = LimitToByte(std::pow(raised / 255.0f, 1.22f) * 255.0f);
    }
  }
  Blend(1);
  ReserveRows(width);
}

void ZEMLowLight::Blend(float strength) {
  strength_ = strength;
  for (int value = 0; value < 256; ++value) {
    const float kept = value * (1 - strength);
    const float most = strength < 0 ? value : 255;  // a negative strength only darkens
    for (int mean = 0; mean < 256; ++mean) {
      const float enhanced = tones_[value * 256 + mean] * 0.6f + mean * 0.4f;
      finished_[value * 256 + mean] = std::min(std::max(enhanced * strength + kept, 0.0f), most);
    }
  }
}

void ZEMLowLight::ReserveRows(int width) {
  if (width <= std::ssize(places_)) return;
  rows_.resize(int64_t{kLowLightRows} * width);
  places_.resize(width);
}

LowLightState ZEMLowLight::Prepare(int width, int height, float strength) {
  strength = std::isnan(strength) ? 0 : std::clamp(strength, -kMaxStrength, kMaxStrength);
  if (strength != strength_) Blend(strength);
  ReserveRows(width);
  return {finished_.data(), rows_.data(), places_.data(), width, height};
}

int ZEMLowLight::Apply(uint8_t* luma, int width, int height) {
  LowLightKernel(Prepare(width, height, 1), luma);
  return 0;
}

}  // namespace zem
