#define ZEM_LOG_FILE "zem_net_parse"

#include "net/json_document.h"

#include <algorithm>
#include <charconv>
#include <memory>
#include <optional>
#include <sstream>
#include <string_view>
#include <vector>

#include <json/reader.h>

#include "zem/config/tea.h"

namespace zem {
namespace {

constexpr char kTag[] = "ZEMNetParse";

// jsoncpp reads a number with a point as the host's locale would write it: 0.125 may become 125,
// or damage; and its versions differ about 1e999. So such numbers are read here. It sees a 0 in the
// place of each, and says of every value where it stood.
struct Fraction {
  ptrdiff_t offset;
  double value;
};

bool BeginsNumber(char c) { return c == '-' || c == '+' || (c >= '0' && c <= '9'); }

// The length of the string, comment or number at the front; 1 for anything else.
size_t TokenLength(std::string_view text) {
  size_t end = 1;
  if (text[0] == '"') {
    while (end < text.size() && text[end] != '"') end += text[end] == '\\' ? 2 : 1;
    ++end;
  } else if (text.starts_with("//")) {
    end = text.find_first_of("\r\n");
  } else if (text.starts_with("/*")) {
    end = std::min(text.find("*/", 2), text.size()) + 2;
  } else if (BeginsNumber(text[0])) {
    end = text.find_first_not_of("0123456789+-.eE");
  }
  return std::min(end, text.size());
}

std::optional<double> ToNumber(std::string_view token) {
  if (token[0] == '+' && !token.starts_with("+-")) token.remove_prefix(1);
  double number = 0;
  const auto [end, error] = std::from_chars(token.data(), token.data() + token.size(), number);
  if (end != token.data() + token.size()) return std::nullopt;
  // Out of range: what is too small is 0, what is too large is no number.
  if (error != std::errc() && token.find('-', 1) == token.npos) return std::nullopt;
  return number;
}

std::vector<Fraction> TakeFractions(std::string& text) {
  std::vector<Fraction> fractions;
  for (size_t at = 0, length = 0; at < text.size(); at += length) {
    const std::string_view rest = std::string_view(text).substr(at);
    length = TokenLength(rest);
    const std::string_view token = rest.substr(0, length);
    if (!BeginsNumber(token[0]) || token.find_first_of(".eE") == token.npos) continue;
    const std::optional<double> number = ToNumber(token);
    if (number) fractions.push_back({static_cast<ptrdiff_t>(at), *number});
    text.replace(at, length, length, ' ');
    text[at] = number ? '0' : '?';  // damage stays damage
  }
  return fractions;
}

void PutFractions(const std::vector<Fraction>& fractions, Json::Value& value) {
  for (Json::Value& element : value) PutFractions(fractions, element);
  if (!value.isNumeric()) return;
  const ptrdiff_t offset = value.getOffsetStart();
  const auto found = std::ranges::lower_bound(fractions, offset, {}, &Fraction::offset);
  if (found != fractions.end() && found->offset == offset) value = found->value;
}

}  // namespace

bool ReadJson(std::istream& stream, Json::Value& root) {
  std::ostringstream whole;
  whole << stream.rdbuf();
  std::string text = std::move(whole).str();
  // jsoncpp would count offsets from behind a byte order mark.
  if (text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
  const std::vector<Fraction> fractions = TakeFractions(text);

  Json::CharReaderBuilder builder;
  builder["collectComments"] = false;
  builder["allowTrailingCommas"] = false;
  builder["skipBom"] = false;
  const std::unique_ptr<Json::CharReader> reader(builder.newCharReader());
  std::string error;
  const bool sound = reader->parse(text.data(), text.data() + text.size(), &root, &error);
  if (!sound) {
    std::ranges::replace(error, '\n', ' ');
    ZEM_LOG(kLogError, kTag, "broken JSON: %s", error.c_str());
  }
  PutFractions(fractions, root);
  return sound;
}

ZEMErrorCode_ ReadTableFile(const std::string& path, Json::Value& root, LogPlace place) {
  if (path.empty()) return ZEM_OK;
  std::stringstream stream;
  if (!decryptFileByExeNameToStream(path.c_str(), stream)) {
    ZEM_LOG_AT(kLogInfo, place, "decrypt file(%s) failed", path.c_str());
    return ZEM_TABLE_FAILED;
  }
  if (!ReadJson(stream, root)) {
    ZEM_LOG_AT(kLogError, place, "parse json_file:%s failed", path.c_str());
    return ZEM_TABLE_FAILED;
  }
  return ZEM_OK;
}

}  // namespace zem
