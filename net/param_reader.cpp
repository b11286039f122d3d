// Takes a layer's parameters from either of two sources: a list of text tokens, used up from the
// front, or a JSON object, looked up by key. Each constructor sets one of tokens_ and json_, and
// Read chooses between them for single values. The first failure stays in code_ and turns later
// reads into no-ops that leave their targets alone, so calls can be chained and code() asked once
// at the end. In text the order of the calls is the format.
#define ZEM_LOG_FILE "zem_net_parse"

#include "net/param_reader.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <utility>

#include <json/value.h>

namespace zem {
namespace {

// The description's parser, whose line names the layer, has the same.
constexpr char kTag[] = "ZEMNetParse";

void LogWrong(const char* key) {
  ZEM_LOG(kLogError, kTag, "the parameter %s is missing or can't be right", key);
}

// As atoi, but a number out of range becomes the nearest one.
void Convert(const std::string& token, int& value) {
  // Text that doesn't begin with a number gives 0, and "3000000000" becomes 2147483647.
  const long long number = std::strtoll(token.c_str(), nullptr, 10);
  value = static_cast<int>(std::clamp<long long>(number, INT_MIN, INT_MAX));
}

// As atof, but the host's locale must not change what a model means.
void Convert(const std::string& token, float& value) {
  const char* begin = token.c_str();
  while (*begin == ' ' || *begin == '\t') ++begin;
  // from_chars accepts neither leading blanks nor a plus sign, so without these two steps "+0.5"
  // would read as 0.
  if (*begin == '+') ++begin;
  double number = 0;
  std::from_chars(begin, token.c_str() + token.size(), number);
  value = static_cast<float>(number);
}

// Goes by way of int, so "1" and "1.0" are true, while "2" and "true" are false.
void Convert(const std::string& token, bool& value) {
  int number = 0;
  Convert(token, number);
  value = number == 1;
}

void Convert(const std::string& token, std::string& value) { value = token; }

void Convert(const Json::Value& json, int& value) { value = json.asInt(); }

void Convert(const Json::Value& json, float& value) { value = json.asFloat(); }

void Convert(const Json::Value& json, bool& value) { value = json.asInt() == 1; }

void Convert(const Json::Value& json, std::string& value) { value = json.asString(); }

// Throws for a value of another kind.
template <typename T>
void Convert(const char* key, const Json::Value& json, T& value) {
  try {
    Convert(json, value);
  } catch (const Json::Exception&) {
    LogWrong(key);
    throw;
  }
}

}  // namespace

// The const operator[] gives a null value for an absent "layer_param", where the other one would
// insert the key. The reader keeps a pointer into `layer`, which must outlive it.
ParamReader::ParamReader(Json::Value& layer) : json_(&std::as_const(layer)["layer_param"]) {}

bool ParamReader::Has(const char* key) const { return is_text() || !(*json_)[key].isNull(); }

// For JSON only, as text has no object to look in. The comparison covers length and type: {1, 1}
// matches [1, 1], but neither [1, 1, 1] nor [1.0, 1].
bool ParamReader::HasList(const char* key, std::initializer_list<int> numbers) const {
  Json::Value list(Json::arrayValue);
  for (const int number : numbers) list.append(number);
  return (*json_)[key] == list;
}

void ParamReader::Refuse(const char* key) {
  if (code_ != ZEM_OK) return;
  LogWrong(key);
  Fail();
}

template <typename T>
bool ParamReader::Read(const char* key, bool required, T& value) {
  if (code_ != ZEM_OK) return false;
  if (is_text()) {
    // Tokens are told apart by position alone, so `required` doesn't matter here: an optional
    // parameter without a token fails too.
    if (tokens_->empty()) {
      Refuse(key);
      return false;
    }
    Convert(tokens_->front(), value);
    tokens_->pop_front();
    return true;
  }
  const Json::Value& member = (*json_)[key];
  if (member.isNull()) {
    if (required) Refuse(key);
    return false;
  }
  Convert(key, member, value);
  return true;
}

ParamReader& ParamReader::ReadInt(const char* key, bool required, int& value, int least) {
  // Read into a local first, so that a number below `least` is refused without replacing the
  // caller's default.
  int number = 0;
  if (!Read(key, required, number)) return *this;
  if (number < least) {
    Refuse(key);
  } else {
    value = number;
  }
  return *this;
}

ParamReader& ParamReader::Int(const char* key, int& value, int least) {
  return ReadInt(key, true, value, least);
}

ParamReader& ParamReader::OptionalInt(const char* key, int& value, int least) {
  return ReadInt(key, false, value, least);
}

ParamReader& ParamReader::Ints(const char* key, std::span<int> values, int least) {
  if (is_text()) {
    for (int& value : values) Int(key, value, least);
    return *this;
  }
  if (code_ != ZEM_OK) return *this;
  const Json::Value& list = (*json_)[key];
  // A longer list is fine and its surplus is ignored. Refuse sets code_, which keeps the loop from
  // starting on a short one.
  if (!list.isArray() || list.size() < values.size()) Refuse(key);
  for (size_t i = 0; i < values.size() && code_ == ZEM_OK; ++i) {
    Convert(key, list[static_cast<Json::ArrayIndex>(i)], values[i]);
    if (values[i] < least) Refuse(key);
  }
  return *this;
}

ParamReader& ParamReader::IntPair(const char* key, const char* first_key, int& first,
                                  const char* second_key, int& second, int least) {
  // Has is always true in text, so one token 3 gives 3 and 3. In JSON the common key wins over the
  // separate ones.
  if (!Has(key)) return Int(first_key, first, least).Int(second_key, second, least);
  Int(key, first, least);
  second = first;
  return *this;
}

ParamReader& ParamReader::Float(const char* key, float& value) {
  Read(key, true, value);
  return *this;
}

ParamReader& ParamReader::OptionalFloat(const char* key, float& value) {
  Read(key, false, value);
  return *this;
}

ParamReader& ParamReader::Flag(const char* key, bool& value) {
  Read(key, true, value);
  return *this;
}

ParamReader& ParamReader::OptionalFlag(const char* key, bool& value) {
  Read(key, false, value);
  return *this;
}

ParamReader& ParamReader::Text(const char* key, std::string& value) {
  Read(key, true, value);
  return *this;
}

ParamReader& ParamReader::OptionalText(const char* key, std::string& value) {
  Read(key, false, value);
  return *this;
}

ParamReader& ParamReader::ExpectJson(LogPlace place) {
  if (!is_text()) return *this;
  ZEM_LOG_AT(kLogError, place, "This layer can not load from .param file");
  Fail(ZEM_NOT_SUPPORTED);
  return *this;
}

ParamReader& ParamReader::ExpectTokens(size_t count) { return ExpectTokens(count, kTag); }

ParamReader& ParamReader::ExpectTokens(size_t count, LogPlace place, const char* text) {
  if (is_text() && tokens_left() != count) {
    ZEM_LOG_AT(kLogError, place, text, static_cast<int>(tokens_left()));
    Fail();
  }
  return *this;
}

}  // namespace zem
