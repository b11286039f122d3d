/*
 * Builds an output whose channels are picked from the data by an index, separately for each batch
 * item. Data and index are each a Source, either a blob stored with the weights or an input
 * tensor, and dim() and planes() hide which. ReadParams settles that, LoadBin fills the stored
 * ones, and Forward checks the indices before it copies a plane.
 */
#include "zem/layers/cpu/zemgather.h"

#include <cmath>

#include "core/data_types.h"
#include "layers/cpu/planes.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMGather";

// The first element of an index plane.
float IndexAt(const Planes& index, int64_t b, int64_t ch) {
  // Narrowed to one batch item and one channel, the view's data points at the first value of that
  // plane.
  return *reinterpret_cast<const float*>(index.Part(kBatch, b, 1).Part(kChannel, ch, 1).data);
}

}  // namespace

void ZEMGather::Source::Read(ParamReader& reader, const char* use_key, const char* length_key,
                             const char* shape_key) {
  reader.Flag(use_key, in_weights);
  // An input tensor brings its own shape, so the other two keys matter only for a stored blob.
  if (!in_weights) return;
  int declared = 0;
  int sizes[4] = {};
  reader.Int(length_key, declared, 0).Ints(shape_key, sizes, 0);
  const ZEMBlobDimension_ dim = {sizes[0], sizes[1], sizes[2], sizes[3]};
  // The shape and length members change only after this test, so a refused shape leaves both as
  // they were.
  if (!IsUsable(dim)) return reader.Refuse(shape_key);
  shape = dim;
  length = declared;
}

ZEMBlobDimension_ ZEMGather::Source::dim(const Tensors& inputs) const {
  return in_weights ? shape : inputs[input]->dim();
}

Planes ZEMGather::Source::planes(const Tensors& inputs) const {
  if (in_weights) return Planes(weights.get(), ExtentsOf(shape));
  std::shared_ptr<ZEMBuff> buff;
  inputs[input]->GetDataBuff(ZEM_FP32, buff);
  return Planes(*buff);
}

ZEMErrorCode_ ZEMGather::ReadParams(ParamReader& reader) {
  if (!reader.is_text()) {
    data_.Read(reader, "data_use_weight", "data_weight_len", "data_weight_shape");
    data_.length = data_.elements();  // whatever the description says
    index_.Read(reader, "idx_use_weight", "idx_weight_len", "idx_weight_shape");
    // The index may declare more values than its shape needs, and LoadBin then reads them all.
    // Fewer would let reads run past the end.
    if (index_.length < index_.elements()) reader.Refuse("idx_weight_len");
    int axis = kChannel;
    reader.Int("axis", axis);
    if (axis != kChannel) {
      ZEM_LOG(kLogError, kTag, "Gather Only support on c axis, run on %d", axis);
      reader.Fail();
    }
  }
  // With the data stored, the index is the only source that can be an input, so it takes the first
  // place.
  if (data_.in_weights) index_.input = 0;
  // The sum is the number of sources that are inputs: 0, 1 or 2.
  set_least_blobs(!data_.in_weights + !index_.in_weights, 1);
  return reader.code();
}

ZEMErrorCode_ ZEMGather::LoadBin(std::istream& stream) {
  // In the stream the data comes before the index.
  for (Source* source : {&data_, &index_}) {
    if (!source->in_weights) continue;
    const ZEMErrorCode_ code = ReadWeights(stream, source->length, 0, source->weights, kTag);
    if (code != ZEM_OK) return code;
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMGather::GetOutputblobDimension(int index, ZEMBlobDimension_& dim,
                                                const Tensors& inputs) {
  if (index != 0) {
    ZEM_LOG(kLogError, kTag, "the output_idx is %d", index);
    return ZEM_FAILED;
  }
  const ZEMBlobDimension_ data = data_.dim(inputs);
  const ZEMBlobDimension_ indices = index_.dim(inputs);
  // The index gives only the channel count. Its height and width don't matter, as one value per
  // plane is used.
  dim = {data.n, indices.c, data.h, data.w};
  return ZEM_OK;
}

ZEMErrorCode_ ZEMGather::CheckInputs(const Tensors& inputs) const {
  // Tested before the views are built, since reading an index through a null pointer would crash.
  if (data_.in_weights && !data_.weights) return ZEM_FAILED;
  if (index_.in_weights && !index_.weights) return ZEM_FAILED;
  const Planes data = data_.planes(inputs);
  const Planes index = index_.planes(inputs);
  const auto [batches, channels, height, width] = index.extents;
  // The index may have more batch items than the data, not fewer, and its planes need at least one
  // value.
  if (batches < data.extents[kBatch] || height * width == 0) return ZEM_FAILED;
  for (int64_t b = 0; b < data.extents[kBatch]; ++b) {
    for (int64_t ch = 0; ch < channels; ++ch) {
      // With 8 channels, 7.9 counts as 7 and -0.5 as 0, while 8, -1 and NaN fail.
      const float source = IndexAt(index, b, ch);
      // An index is cut towards 0.
      if (!(source > -1 && std::trunc(source) < data.extents[kChannel])) return ZEM_FAILED;
    }
  }
  return ZEM_OK;
}

ZEMErrorCode_ ZEMGather::Forward(std::shared_ptr<ZEMRTResource> rt, bool shape_only,
                                 Tensors& inputs, Tensors& outputs) {
  ZEMErrorCode_ code = GenerateBlobData(ZEM_FP32, rt, shape_only, inputs, outputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "generate data failed, layer_name:%s", name_.c_str());
    return code;
  }
  // A shape-only pass ends before the indices are read.
  if (shape_only) return ZEM_OK;
  code = CheckInputs(inputs);
  if (code != ZEM_OK) {
    ZEM_LOG(kLogError, kTag, "an index names no channel, layer_name:%s", name_.c_str());
    return code;
  }

  std::shared_ptr<ZEMBuff> buff;
  outputs[0]->GetDataBuff2Write(ZEM_FP32, buff);
  const Planes out(*buff);
  const Planes data = data_.planes(inputs);
  const Planes index = index_.planes(inputs);
  for (int64_t b = 0; b < out.extents[kBatch]; ++b) {
    for (int64_t ch = 0; ch < out.extents[kChannel]; ++ch) {
      // The cast cuts towards 0 just as CheckInputs did, so the channel it accepted is the one
      // copied.
      const int64_t source = static_cast<int64_t>(IndexAt(index, b, ch));
      CopyPlanes(out.Part(kBatch, b, 1).Part(kChannel, ch, 1),
                 data.Part(kBatch, b, 1).Part(kChannel, source, 1));
    }
  }
  return ZEM_OK;
}

}  // namespace zem
