#include "zem/layers/cpu/zemcplxbn.h"

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMCplxBN";

}  // namespace

ZEMErrorCode_ ZEMCplxBN::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_NO_KERNEL;
  return reader.Int("middle_num", middle_num_, 0).code();
}

ZEMErrorCode_ ZEMCplxBN::LoadBin(std::istream& weights) {
  for (std::vector<float>& factors : factors_) {
    const ZEMErrorCode_ code = ReadWeights(weights, middle_num_, 0, factors, kTag);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

LogPlace ZEMCplxBN::log_place() const { return kTag; }

ZEMErrorCode_ ZEMCplxBN::CheckInputs(const Tensors& inputs) const {
  const size_t channels = inputs[0]->c();
  if (channels == 2 * factors_[kImag].size()) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "%d channels, not two for each of %d, layer_name:%s",
             static_cast<int>(channels), middle_num_, name_.c_str());
  return ZEM_FAILED;
}

void ZEMCplxBN::Compute(const std::vector<ZEMBuffFp32Proxy>& inputs, const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& in = inputs[0];
  const int half = out.c / 2;
  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < half; ++ch) {
      const auto part = [&](Factor from_real, Factor from_imag, Factor addend) {
        return
            [=, r = factors_[from_real][ch], i = factors_[from_imag][ch], a = factors_[addend][ch]](
                float real, float imag) { return i * imag + r * real + a; };
      };
      const auto real_part = part(kRealToReal, kImagToReal, kReal);
      const auto imag_part = part(kRealToImag, kImagToImag, kImag);
      for (int y = 0; y < out.h; ++y) {
        const float* real = in.row(b, ch, y);
        const float* imag = in.row(b, half + ch, y);
        MapRows(out.row(b, ch, y), out.w, real_part, real, imag);
        MapRows(out.row(b, half + ch, y), out.w, imag_part, real, imag);
      }
    }
  }
}

}  // namespace zem
