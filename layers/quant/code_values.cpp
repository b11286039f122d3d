/*
 * Runs all 256 code bytes through floats, lets layers change those floats in place, and keeps the
 * outcome for lookups by byte. Open hands out the memory of one tensor, the caller fills it, and
 * Finish runs the layers on that same tensor and copies it into values_, so Open and the filling
 * come before every Finish. The two free functions are the ends of the uint8 path: codes to
 * floats, and floats to a table of new codes.
 */
#include "layers/quant/code_values.h"

#include <algorithm>
#include <cstring>

#include "zem/layers/cpu/zempointwise.h"
#include "zem/layers/quant/zemquantize.h"

namespace zem {

float* CodeValues::Open(const std::shared_ptr<ZEMRTResource>& rt, int rows) {
  if (tensors_.empty()) tensors_.push_back(std::make_shared<ZEMTensor>());
  ZEMTensor& tensor = *tensors_[0];
  std::shared_ptr<ZEMBuff> buff;
  ZEMErrorCode_ code = tensor.SetDimension(1, kCodes, rows, 1);
  if (code == ZEM_OK) code = tensor.GenerateData(rt, ZEM_FP32, false, true);
  if (code == ZEM_OK) code = tensor.GetDataBuff2Write(ZEM_FP32, buff);
  return code == ZEM_OK ? static_cast<float*>(buff->data()) : nullptr;
}

bool CodeValues::Finish(const std::shared_ptr<ZEMRTResource>& rt,
                        std::span<ZEMLayer* const> layers) {
  // A false return leaves values_ and version_ as they were, though earlier layers may already
  // have changed the tensor.
  for (ZEMLayer* layer : layers) {
    if (!dynamic_cast<ZEMActivationLayer*>(layer)) return false;
    if (layer->ForwardInplace(rt, false, tensors_) != ZEM_OK) return false;
  }
  std::shared_ptr<ZEMBuff> buff;
  if (tensors_[0]->GetDataBuff2Read(ZEM_FP32, buff) != ZEM_OK) return false;
  const auto* const made = static_cast<const float*>(buff->data());
  const size_t count = size_t{kCodes} * tensors_[0]->h();
  // As bytes: NaNs are to equal themselves.
  if (values_.size() == count && std::memcmp(values_.data(), made, count * sizeof(float)) == 0)
    return true;
  // Reached when the row count or any bit differs, so the first filling moves the version from 0
  // to 1.
  values_.assign(made, made + count);
  ++version_;
  return true;
}

void DequantizeAllUint8(float step, uint8_t zero_point, float* values) {
  for (int code = 0; code < CodeValues::kCodes; ++code)
    values[code] = ValueOfUint8(code, zero_point, step);
}

CodeTable QuantizeAllUint8(const float* values, float step, uint8_t zero_point) {
  // Pixels of four channels, so that no byte is spare.
  constexpr int kPixels = CodeValues::kCodes / 4;
  const ZEMBuffProxy size = {1, 4, 1, kPixels};
  std::array<int8_t, CodeValues::kCodes> pixels, codes;
  StaticQuantize_NCHW_FP32_To_NHWC4_UInt8(
      {size, 8, CodeValues::kCodes, kPixels, kPixels, const_cast<float*>(values)},
      {size, 0, 0, CodeValues::kCodes, 4, CodeValues::kCodes,
       reinterpret_cast<uint8_t*>(pixels.data())},
      zero_point, step);
  // The floats went in as four planes of 64, and the bytes came out interleaved by pixel. Code 130
  // was pixel 2 of channel 2, so its byte is at 2 * 4 + 2 = 10.
  for (int i = 0; i < CodeValues::kCodes; ++i) codes[i] = pixels[i % kPixels * 4 + i / kPixels];
  return CodeTable(codes);
}

}  // namespace zem
