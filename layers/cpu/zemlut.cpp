/*
 * Holds a square table and two levels as settings. It computes nothing: both ways to run it answer
 * that they aren't supported, while Config can change the levels after loading.
 */
#include "zem/layers/cpu/zemlut.h"

#include <sstream>

#include <json/value.h>

#include "net/json_document.h"
#include "net/param_reader.h"

namespace zem {
namespace {

constexpr char kTag[] = "zem.ZEMLut";

}  // namespace

ZEMErrorCode_ ZEMLut::ReadParams(ParamReader& reader) {
  int beauty = 0;
  int whitening = 0;
  reader.ExpectTokens(3).Int("beauty_level", beauty, 0).Int("whitening_level", whitening, 0);
  beauty_level_ = beauty;
  whitening_level_ = whitening;
  return reader.Int("table_size", table_size_, 0).code();
}

ZEMErrorCode_ ZEMLut::LoadBin(std::istream& weights) {
  // The cast widens before the product: size 512 means 262144 entries.
  return ReadWeights(weights, static_cast<int64_t>(table_size_) * table_size_, 0, table_, kTag);
}

ZEMErrorCode_ ZEMLut::Forward(std::shared_ptr<ZEMRTResource>, bool, Tensors&, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMLut::ForwardInplace(std::shared_ptr<ZEMRTResource>, bool, Tensors&) {
  return ZEM_NOT_SUPPORTED;
}

ZEMErrorCode_ ZEMLut::Config(const char* text) {
  std::istringstream stream(text);
  Json::Value root;
  // Text that isn't a JSON object is ignored and still counts as success.
  if (!ReadJson(stream, root) || !root.isObject()) return ZEM_OK;
  const Json::Value& beauty = root["beauty_level"];
  // A level changes only if its value is a whole number that fits an unsigned int. A missing key,
  // -1 or a string leaves it alone.
  if (beauty.isUInt()) set_beauty_level(beauty.asUInt());
  const Json::Value& whitening = root["whitening_level"];
  if (whitening.isUInt()) set_whitening_level(whitening.asUInt());
  return ZEM_OK;
}

}  // namespace zem
