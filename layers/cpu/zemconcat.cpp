/*
 * Joins the inputs along one axis, with an optional constant from the weights after the last of
 * them. GetOutputblobDimension adds up the extents and Forward copies each input to its offset.
 * AdjustTensorMemory can place the inputs inside the output's buffer beforehand; Forward then
 * finds them in position and skips the copy.
 */
#include "zem/layers/cpu/zemconcat.h"

#include <cstring>

#include "layers/cpu/planes.h"
#include "net/param_reader.h"
#include "zem/core/zembuff_cpu.h"
#include "zem/core/zemrtresource.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMConcat";

std::shared_ptr<ZEMBuffCpu> Fp32Buff(ZEMTensor* tensor) {
  std::shared_ptr<ZEMBuff> buff;
  // Without a tensor the result is null, which the callers test.
  if (tensor) tensor->GetDataBuff(ZEM_FP32, buff);
  return std::static_pointer_cast<ZEMBuffCpu>(buff);
}

}  // namespace

ZEMErrorCode_ ZEMConcat::ReadParams(ParamReader& reader) {
  if (reader.is_text()) return ZEM_OK;
  return reader.OptionalInt("axis", axis_)
      .OptionalInt("concat_mode", concat_mode_)
      .OptionalInt("constant_size", constant_size_, 0)
      .OptionalText("platform", platform_)
      .code();
}

ZEMErrorCode_ ZEMConcat::LoadBin(std::istream& weights) {
  return has_constant() ? ReadWeights(weights, constant_size_, 0, constant_, kTag) : ZEM_OK;
}

ZEMErrorCode_ ZEMConcat::CheckInputs(const Tensors& inputs) const {
  if (axis_ < 0 || axis_ >= kAxisCount) {
    ZEM_LOG(kLogError, kTag, "the _axis[%d], is out of range", axis_);
    return ZEM_INVALID_ARGUMENT;
  }
  // A constant is expected but LoadBin has not supplied it.
  if (has_constant() && !constant_) return ZEM_FAILED;
  const ZEMBlobDimension_ first = inputs[0]->dim();
  for (size_t i = 1; i < inputs.size(); ++i) {
    std::array<int64_t, 4> extents = ExtentsOf(inputs[i]->dim());
    // Makes the joined axis equal, so that the comparison covers just the other three: 1,3,4,4 and
    // 1,5,4,4 fit along channels.
    extents[axis_] = ExtentsOf(first)[axis_];
    if (extents == ExtentsOf(first)) continue;
    LogUnequalSize(inputs, static_cast<int>(i));
    return ZEM_FAILED;
  }
  return ZEM_OK;
}

void ZEMConcat::LogUnequalSize(const Tensors& inputs, int index) const {
  const ZEMBlobDimension_ dim = inputs[index]->dim(), first = inputs[0]->dim();
  ZEM_LOG(kLogError, kTag,
          "concat wrong enter [axis: %d] !!bot[%d][%d,%d,%d,%d] bot[0][%d,%d,%d,%d]", axis_, index,
          dim.n, dim.c, dim.h, dim.w, first.n, first.c, first.h, first.w);
}

ZEMErrorCode_ ZEMConcat::GetOutputblobDimension(int, ZEMBlobDimension_& dim,
                                                const Tensors& inputs) {
  const ZEMErrorCode_ code = CheckInputs(inputs);
  if (code != ZEM_OK) return code;
  std::array<int64_t, 4> extents = ExtentsOf(inputs[0]->dim());
  // With 1 on the joined axis, the product below is the number of values in one step along it. For
  // 1,3,4,5 joined by channels that is 20, so a constant of 40 values adds two channels.
  extents[axis_] = 1;
  const auto [n, c, h, w] = extents;
  const int64_t section = n * c * h * w;
  extents[axis_] = 0;
  for (const auto& input : inputs) extents[axis_] += ExtentsOf(input->dim())[axis_];
  if (has_constant()) {
    // The zero test has to come first, as the remainder would divide by zero.
    if (section == 0 || constant_size_ % section != 0) {
      const ZEMBlobDimension_ first = inputs[0]->dim();
      ZEM_LOG(kLogError, kTag,
              "constant_size error, [axis: %d], [constant_size: %d], bot[0][%d,%d,%d,%d]", axis_,
              constant_size_, first.n, first.c, first.h, first.w);
      return ZEM_INVALID_ARGUMENT;
    }
    extents[axis_] += constant_size_ / section;
  }
  return ToDimension(extents, dim);
}

ZEMErrorCode_ ZEMConcat::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                 Tensors& inputs, Tensors& outputs) {
  const ZEMErrorCode_ code = GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "gen data failed, rets:%d", code);
    return code;
  }
  if (shape_only) return ZEM_OK;

  std::shared_ptr<ZEMBuff> buff;
  outputs[0]->GetDataBuff2Write(ZEM_FP32, buff);
  const Planes out(*buff);
  int64_t offset = 0;
  for (const auto& input : inputs) {
    input->GetDataBuff(ZEM_FP32, buff);
    const Planes in(*buff);
    const int64_t extent = in.extents[axis_];
    const Planes place = out.Part(axis_, offset, extent);
    // An input that already lies at its place needs no copy.
    if (in.data != place.data) Copy(*rt, place, in);
    offset += extent;
  }
  // After the loop, offset is where the constant starts. Its shape is that of the output with the
  // joined axis cut down to what is left.
  const Planes rest = out.Part(axis_, offset, out.extents[axis_] - offset);
  if (has_constant()) CopyPlanes(rest, Planes(constant_.get(), rest.extents));
  return ZEM_OK;
}

void ZEMConcat::Copy(ZEMRTResource&, const Planes& to, const Planes& from) const {
  CopyPlanes(to, from);
}

// A place inside the output is tried anew for every request. The input may have moved into another
// concatenation, which reads it too, or have got a buffer of its own together with a new size. The
// net asks the last layer first, so a concatenation that is itself an input is already where its
// inputs follow it.
ZEMErrorCode_ ZEMConcat::AdjustTensorMemory(std::shared_ptr<ZEMRTResource> rt, Tensors& tensors) {
  // Along channels, with a batch of one, each input is an unbroken stretch of the output, so its
  // buffer can be a piece of the larger one. Other axes are left to the copy in Forward.
  if (axis_ != kChannel || perfer_input_data_type() != ZEM_FP32) return ZEM_OK;
  const std::shared_ptr<ZEMBuffCpu> whole = Fp32Buff(tensors[output_blob_idx_[0]].get());
  // Not being able to share is no error, since Forward copies whatever is not in place.
  if (!whole || !FillOutput(tensors, whole->dim())) return ZEM_OK;

  float* place = static_cast<float*>(whole->data());
  for (const int index : input_blob_idx_) {
    ZEMTensor& input = *tensors[index];
    const std::shared_ptr<ZEMBuffCpu> part = Fp32Buff(&input);
    const int64_t size = part->batch_stride();
    if (part->data() != place) {
      // Values already computed must move before PlaceInside, while data() still points to the old
      // buffer.
      if (input.IsDataTypeValid(ZEM_FP32)) std::memcpy(place, part->data(), size * sizeof(float));
      part->PlaceInside(whole, place);
      rt->tensor_mem_cache().RegisterTensor(tensors[index]);
    }
    // FillOutput allows one batch only, so this stride spans the whole input and the next one
    // follows directly.
    place += size;
  }
  return ZEM_OK;
}

// Sizes may still be those of the last request, which may have had another frame size.
bool ZEMConcat::FillOutput(const Tensors& tensors, const ZEMBlobDimension_& output) const {
  int64_t channels = 0;
  for (const int index : input_blob_idx_) {
    const std::shared_ptr<ZEMBuffCpu> part = Fp32Buff(tensors[index].get());
    if (!part || part->n() != 1 || part->h() != output.h || part->w() != output.w) return false;
    channels += part->c();
  }
  // The channels must add up exactly; an output with a constant has more and is therefore not
  // shared.
  return output.n == 1 && channels == output.c;
}

}  // namespace zem
