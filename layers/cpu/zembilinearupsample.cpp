/*
 * Resizes planes by bilinear interpolation, either to a fixed size or by factors, as layer_type_
 * and the parameters decide. A nonzero obj_width_ means that the fixed size applies; otherwise the
 * factors do. Compute asks PlaceBetween for the two input pixels and the blend behind an output
 * position, widens the input rows it needs into rows_, and then blends two of those into an output
 * row.
 */
#include "zem/layers/cpu/zembilinearupsample.h"

#include <algorithm>

#include "layers/cpu/map_row.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMBilinearUpsample";

// Rounds down. False for what is no size.
bool ToSize(float number, int& size) {
  // Written as a negated range so that NaN fails too. The upper limit is 2 to the power of 31, the
  // first float too large for an int.
  if (!(number >= 0 && number < 2147483648.0f)) return false;
  size = static_cast<int>(number);
  return true;
}

}  // namespace

ZEMErrorCode_ ZEMBilinearUpsample::ReadParams(ParamReader& reader) {
  if (layer_type_ == "Bilinearupsampling") {
    reader.Float("stride", scale_h_);
    scale_w_ = scale_h_;
  } else if (layer_type_ == "Bilinearupsampling2Size") {
    ReadTarget(reader);
  } else {
    ZEM_LOG_AT(kLogError, log_place(), "error layer type:%s", layer_type_.c_str());
    return ZEM_PARAM_FAILED;
  }
  const bool has_factors = scale_h_ > 0 && scale_w_ > 0;
  if (obj_width_ == 0 && !has_factors) reader.Refuse("stride, scale_h or scale_w");
  // In text form the flag is an optional last token, so it is read only if a token is left.
  if (!reader.is_text() || reader.tokens_left() > 0) {
    reader.OptionalFlag("align_corners", align_corners_);
  }
  return reader.code();
}

void ZEMBilinearUpsample::ReadTarget(ParamReader& reader) {
  float width = 0;
  float height = 0;
  reader.Float("obj_width", width).Float("obj_height", height);
  const bool sizes = ToSize(width, obj_width_) && ToSize(height, obj_height_);
  // Either both sizes are given or both are zero, because the other methods test obj_width_ alone.
  if (!sizes || (obj_width_ == 0) != (obj_height_ == 0)) {
    reader.Refuse("obj_width or obj_height");
  }
  if (obj_width_ == 0 && !reader.is_text()) {
    reader.Float("scale_h", scale_h_).Float("scale_w", scale_w_);
  }
}

LogPlace ZEMBilinearUpsample::log_place() const { return kTag; }

void ZEMBilinearUpsample::LogGenerateFailure(ZEMErrorCode_ code) const {
  ZEM_LOG_AT(kLogError, log_place(), "gen data failed, layer:%s, ret:%d", name_.c_str(), code);
}

ZEMErrorCode_ ZEMBilinearUpsample::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                          const Tensors& inputs) {
  dim = inputs[0]->dim();
  if (obj_width_ > 0) {
    dim.h = obj_height_;
    dim.w = obj_width_;
    return ZEM_OK;
  }
  // Rounds down: a height of 5 with a factor of 1.5 gives 7.
  return ToSize(dim.h * scale_h_, dim.h) && ToSize(dim.w * scale_w_, dim.w) ? ZEM_OK : ZEM_FAILED;
}

ZEMErrorCode_ ZEMBilinearUpsample::CheckInputs(const Tensors& inputs) const {
  const ZEMBlobDimension_ dim = inputs[0]->dim();
  // A scaled size below 1 would round down to an output without rows or columns.
  const bool vanishes = obj_width_ == 0 && std::min(dim.h * scale_h_, dim.w * scale_w_) < 1;
  if (std::min(dim.h, dim.w) > 0 && !vanishes) return ZEM_OK;
  ZEM_LOG_AT(kLogError, log_place(), "the input [%d,%d] is too small", dim.h, dim.w);
  return ZEM_FAILED;
}

ZEMBilinearUpsample::Place ZEMBilinearUpsample::PlaceOf(int index, int in_size,
                                                        int out_size) const {
  return PlaceBetween(index, in_size, out_size, align_corners_);
}

ZEMBilinearUpsample::Place ZEMBilinearUpsample::PlaceBetween(int index, int in_size, int out_size,
                                                             bool align_corners) {
  const int last = in_size - 1;
  float at = 0;
  if (out_size > 1 && align_corners) {
    // Lays the corners onto each other: from 3 to 5 pixels the step is 0.5, so index 3 lies at
    // 1.5, halfway between pixels 1 and 2.
    at = index * (static_cast<float>(last) / (out_size - 1));
  } else if (out_size > 1) {
    const float step = static_cast<float>(in_size) / out_size;
    // Lines up pixel centres: from 2 to 4 pixels the indices lie at -0.25, 0.25, 0.75 and 1.25,
    // and the first is raised to 0.
    at = std::max(static_cast<float>(step * (index + 0.5) - 0.5), 0.0f);
  }
  // At the far edge both pixels are the last one, so the blend changes nothing there and no read
  // goes past the end.
  const int first = std::min(static_cast<int>(at), last);
  return {first, std::min(first + 1, last), at - first};
}

void ZEMBilinearUpsample::Compute(const std::vector<ZEMBuffFp32Proxy>& in,
                                  const ZEMBuffFp32Proxy& out) {
  const ZEMBuffFp32Proxy& image = in[0];
  // The horizontal places depend on the widths alone, so one list serves all rows and channels of
  // this call.
  columns_.clear();
  for (int x = 0; x < out.w; ++x) columns_.push_back(PlaceOf(x, image.w, out.w));
  rows_.resize(2 * static_cast<size_t>(out.w));

  for (int b = 0; b < out.n; ++b) {
    for (int ch = 0; ch < out.c; ++ch) {
      // Output rows that follow each other mostly lie between the same two input rows. Neighbours
      // never share a slot.
      int held[2] = {-1, -1};
      // The held row numbers start afresh for each channel, because a number alone does not tell
      // which plane a widened row came from.
      const auto widened = [&](int y) {
        float* row = rows_.data() + static_cast<size_t>(y % 2) * out.w;
        if (held[y % 2] == y) return row;
        held[y % 2] = y;
        const float* source = image.row(b, ch, y);
        for (int x = 0; x < out.w; ++x) {
          const Place& place = columns_[x];
          row[x] = place.part * source[place.second] + (1 - place.part) * source[place.first];
        }
        return row;
      };
      for (int y = 0; y < out.h; ++y) {
        const Place place = PlaceOf(y, image.h, out.h);
        const float* upper = widened(place.first);
        const float* lower = widened(place.second);
        MapRows(
            out.row(b, ch, y), out.w,
            [part = place.part](float upper, float lower) {
              return lower * part + upper * (1 - part);
            },
            upper, lower);
      }
    }
  }
}

}  // namespace zem
