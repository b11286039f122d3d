/*
 * Turns the bytes of an HTTP answer into an HttpResponse with a state machine that keeps its place
 * between calls of Feed. Lines are gathered byte by byte until CR LF, and the reader of each line
 * picks the next state; body bytes are taken in runs that left_ measures. Both a complete answer
 * and an unreadable one end in kDone, and what was read until then stays in the response.
 */
#include "report/http_response_parser.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>

#include "zem/core/zempublicfunc.h"

namespace zreport {
namespace {

constexpr size_t kMaxLineBytes = 64 << 10;
constexpr int kLineEnd = 2;

// The number that a text begins with; false when there is none or it is too large.
bool ReadNumber(const std::string& text, int base, int32_t& number) {
  char* end = nullptr;
  // Reading stops at the first character that doesn't fit, so "1a;x" in base 16 gives 26. A number
  // beyond the range of long long comes back as the nearest limit, which in_range then refuses.
  const long long value = std::strtoll(text.c_str(), &end, base);
  if (end == text.c_str() || !std::in_range<int32_t>(value)) return false;
  number = static_cast<int32_t>(value);
  return true;
}

std::string Trim(const std::string& text) {
  constexpr char kBlanks[] = " \t\n\v\f\r";
  const size_t start = text.find_first_not_of(kBlanks);
  if (start == std::string::npos) return "";
  return text.substr(start, text.find_last_not_of(kBlanks) + 1 - start);
}

}  // namespace

bool HttpResponseParser::Feed(std::string_view bytes) {
  while (!bytes.empty() && state_ != State::kDone) {
    const bool is_data =
        state_ == State::kBody || state_ == State::kChunk || state_ == State::kChunkEnd;
    if (is_data) {
      bytes.remove_prefix(TakeData(bytes));
    } else {
      TakeByteOfLine(bytes.front());
      bytes.remove_prefix(1);
    }
  }
  // A body of unknown length is what came along with the end of the headers.
  if (state_ == State::kBody && content_length_ < 0) state_ = State::kDone;
  return state_ != State::kDone;
}

void HttpResponseParser::TakeByteOfLine(char byte) {
  line_ += byte;
  // Bounds line_ when a peer never sends CR LF.
  if (++line_bytes_ >= kMaxLineBytes) {
    state_ = State::kDone;
    return;
  }
  if (!line_.ends_with("\r\n")) return;
  const std::string line = line_.substr(0, line_.size() - kLineEnd);
  line_.clear();
  if (state_ == State::kChunkSize) {
    state_ = ReadChunkSize(line);
  } else if (line.empty()) {
    state_ = BeginBody();
  } else {
    state_ = state_ == State::kStatusLine ? ReadStatusLine(line) : ReadHeader(line);
  }
}

HttpResponseParser::State HttpResponseParser::ReadStatusLine(const std::string& line) {
  std::vector<std::string> pieces;
  zem::SplitString(line, " ", pieces);
  const bool has_number = pieces.size() >= 2;
  if (has_number && !ReadNumber(pieces[1], 10, response_.status)) return State::kDone;
  return stop_after_status_ ? State::kDone : State::kHeaders;
}

HttpResponseParser::State HttpResponseParser::ReadHeader(const std::string& line) {
  response_.headers.push_back(line);
  const size_t colon = line.find(':');
  if (colon == std::string::npos) return State::kHeaders;
  const std::string name = line.substr(0, colon);
  const std::string value = Trim(line.substr(colon + 1));
  if (name == "Transfer-Encoding" && value == "chunked") chunked_ = true;
  if (name == "Content-Length" && !ReadNumber(value, 10, content_length_)) return State::kDone;
  return State::kHeaders;
}

HttpResponseParser::State HttpResponseParser::BeginBody() {
  line_bytes_ = 0;
  if (chunked_) return State::kChunkSize;
  // The largest count stands for an unknown length, so Feed and not TakeData ends such a body.
  // Chunks win over a length.
  left_ = content_length_ < 0 ? std::numeric_limits<uint64_t>::max() : content_length_;
  return left_ == 0 ? State::kDone : State::kBody;
}

HttpResponseParser::State HttpResponseParser::ReadChunkSize(const std::string& line) {
  line_bytes_ = 0;
  int32_t size = 0;
  // A chunk of size 0 ends the answer; trailers behind it aren't read.
  if (!ReadNumber(line, 16, size) || size <= 0) return State::kDone;
  left_ = size;
  return State::kChunk;
}

size_t HttpResponseParser::TakeData(std::string_view bytes) {
  // left_ is above 0 whenever Feed comes here, so each call takes at least one byte and the loop
  // there moves on. After a chunk of 26 bytes left_ becomes 2, for the CR LF that is skipped and
  // not stored.
  const size_t count = std::min<uint64_t>(left_, bytes.size());
  if (state_ != State::kChunkEnd) response_.body.append(bytes.substr(0, count));
  left_ -= count;
  if (left_ > 0) return count;
  if (state_ == State::kChunk) {
    left_ = kLineEnd;
    state_ = State::kChunkEnd;
  } else {
    state_ = state_ == State::kChunkEnd ? State::kChunkSize : State::kDone;
  }
  return count;
}

}  // namespace zreport
