#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace zreport {

struct HttpResponse {
  int32_t status = 0;  // 0 until a status line has been read
  std::vector<std::string> headers;
  std::string body;
};

// Reads an answer that arrives in pieces of any size.
class HttpResponseParser {
 public:
  explicit HttpResponseParser(bool stop_after_status) : stop_after_status_(stop_after_status) {}

  // False as soon as there is no more to read: the answer is complete, or can't be understood.
  bool Feed(std::string_view bytes);
  // What has been read so far.
  const HttpResponse& response() const { return response_; }

 private:
  enum class State { kStatusLine, kHeaders, kBody, kChunkSize, kChunk, kChunkEnd, kDone };

  void TakeByteOfLine(char byte);
  size_t TakeData(std::string_view bytes);
  State ReadStatusLine(const std::string& line);
  State ReadHeader(const std::string& line);
  State ReadChunkSize(const std::string& line);
  State BeginBody();

  const bool stop_after_status_;
  State state_ = State::kStatusLine;
  HttpResponse response_;
  std::string line_;
  size_t line_bytes_ = 0;  // of all header lines together, or of one chunk-size line
  int32_t content_length_ = -1;
  bool chunked_ = false;
  uint64_t left_ = 0;  // bytes of the body, the chunk or its end
};

}  // namespace zreport
