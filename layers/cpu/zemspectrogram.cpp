/*
 * Cuts a signal into windowed frames and turns each into logarithmic levels of its spectrum.
 * LoadBin reads the window, SyncParamToDev then creates the FFT plan, and CheckInputs refuses to
 * run without it. ComputeFrames takes the level function as an argument and reuses frame_ and
 * spectrum_ for each frame.
 */
#include "zem/layers/cpu/zemspectrogram.h"

#include <algorithm>
#include <cmath>

#include "layers/cpu/map_row.h"
#include "layers/cpu/real_fft.h"
#include "layers/cpu/windows.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMSpectrogram";

float Level(float re, float im) {
  // The small addend keeps the root above 0, so a silent bin gives about 0.0063 rather than 0.
  const float magnitude = static_cast<float>(std::sqrt(double{re * re + im * im} + 1e-5));
  return std::log((magnitude + 1) * (magnitude + 1));
}

void Levels(const float* spectrum, int count, float* levels) {
  levels[0] = Level(spectrum[0], 0);
  // The first value is real, and pairs of real and imaginary parts follow. An even count ends with
  // one more real value: 8 floats hold 1 + 3 pairs + 1, which makes 5 levels; 7 floats make 4.
  for (int k = 1; 2 * k < count; ++k) levels[k] = Level(spectrum[2 * k - 1], spectrum[2 * k]);
  if (count % 2 == 0) levels[count / 2] = Level(spectrum[count - 1], 0);
}

}  // namespace

ZEMErrorCode_ ZEMSpectrogram::ReadParams(ParamReader& reader) {
  return reader.Int("nperseg", nperseg_, 1).Int("noverlap", noverlap_, 1).code();
}

ZEMErrorCode_ ZEMSpectrogram::LoadBin(std::istream& weights) {
  const ZEMErrorCode_ code = ReadWeights(weights, nperseg_, 0, window_, kTag);
  if (code != ZEM_OK) return code;
  // Sized only after the window is read, so that SyncParamToDev can tell by an empty frame_ that
  // there is none.
  frame_.resize(nperseg_);
  spectrum_.resize(nperseg_);
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSpectrogram::SyncParamToDev() {
  if (!frame_.empty()) plan_.reset(RealFftPlanCreate(nperseg_), RealFftPlanDestroy);
  return ZEM_OK;
}

LogPlace ZEMSpectrogram::log_place() const { return kTag; }

ZEMErrorCode_ ZEMSpectrogram::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                     const Tensors& inputs) {
  const ZEMBlobDimension_ input = inputs[0]->dim();
  const bool has_rows = std::min(input.c, input.h) > 0;
  // noverlap_ is used as the step from one frame's start to the next, not as the length they
  // share.
  const int frames = has_rows ? WindowCount(input.w, nperseg_, noverlap_) : 0;
  if (index != 0 || frames == 0) {
    ZEM_LOG_AT(kLogError, log_place(), "no output %d for rows of %d samples, layer_name:%s", index,
               input.w, name_.c_str());
    return ZEM_FAILED;
  }
  // Frames go to c and frequencies to w: 400 samples per frame give 201 levels.
  dim = {input.n, frames, input.h, nperseg_ / 2 + 1};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMSpectrogram::CheckInputs(const Tensors&) const {
  if (plan_) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "there is no window, layer_name:%s", name_.c_str());
  return ZEM_FAILED;
}

void ZEMSpectrogram::Compute(const std::vector<ZEMBuffFp32Proxy>& in, const ZEMBuffFp32Proxy& out) {
  ComputeFrames(in[0], out, Levels);
}

void ZEMSpectrogram::ComputeFrames(const ZEMBuffFp32Proxy& in, const ZEMBuffFp32Proxy& out,
                                   LevelsOf levels_of) {
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      // With a step of 160, frame 2 starts at sample 320. Samples come from the first row of
      // channel 0.
      const float* samples = in.plane(b, 0) + int64_t{ch} * noverlap_;
      const auto multiply = [](float x, float factor) { return x * factor; };
      MapRows(frame_.data(), nperseg_, multiply, samples, window_.data());
      RealFftForward(plan_.get(), frame_.data(), spectrum_.data());

      levels_of(spectrum_.data(), nperseg_, out.plane(b, ch));
      // The output keeps the input's h, but levels fill only row 0.
      for (int y = 1; y < out.h; ++y) std::fill_n(out.row(b, ch, y), out.w, 0.0f);
    }
  }
}

}  // namespace zem
