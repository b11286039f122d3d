/*
 * Tests the HTTP client from its parser up to whole exchanges with a server on the loopback
 * interface. The parser tests feed answers as text, in one piece or split at every position. The
 * request tests take addresses apart, then send to servers that answer properly, misbehave or are
 * gone. A status of 0 stands for an exchange that yielded no usable status line, and failures show
 * up there rather than as exceptions.
 */
#include <chrono>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/loopback_server.h"
#include "report/http_request.h"

namespace zreport {
namespace {

using std::chrono::milliseconds;
using zem::platform::LoopbackServer;
using Connection = LoopbackServer::Connection;
using Clock = std::chrono::steady_clock;

// Stops as soon as the parser wants no more, as a reader of a socket would. Running out of pieces
// plays the part of a closed connection, so the response may be incomplete.
HttpResponse Parse(const std::vector<std::string>& pieces, bool stop_after_status = false) {
  HttpResponseParser parser(stop_after_status);
  for (const std::string& piece : pieces) {
    if (!parser.Feed(piece)) break;
  }
  return parser.response();
}

TEST(HttpResponseParser, ReadsWhatMakesSense) {
  struct Case {
    std::string answer;
    int status;
    size_t headers;
    std::string body;
  };
  const std::string ok = "HTTP/1.1 200 OK\r\n";
  const std::string chunked = ok + "Transfer-Encoding: chunked\r\n\r\n";
  // Header names are matched by case: a lower-case content-length does not limit the body. A
  // negative length is ignored as well, but an unreadable or overflowing one ends the parsing
  // after that header. Chunk sizes are hexadecimal, so C is 12 bytes, and a bad size keeps the
  // chunks before it. The status 4294967496 is 2^32 + 200 and must not wrap round to 200.
  const Case cases[] = {
      {ok + "Content-Length: 5\r\nX: y\r\n\r\nhello, more", 200, 2, "hello"},
      {ok + "Content-Length: 0\r\n\r\nmore", 200, 1, ""},
      {ok + "Content-Length: 5\r\n\r\nhel", 200, 1, "hel"},
      {ok + "Content-Length:\t 5 \r\n\r\nhello, more", 200, 1, "hello"},
      {ok + "content-length: 5\r\n\r\nhello, more", 200, 1, "hello, more"},
      {ok + "Content-Length: -5\r\n\r\nhello, more", 200, 1, "hello, more"},
      {ok + "Content-Length: many\r\nX: y\r\n\r\nhello", 200, 1, ""},
      {ok + "Content-Length: 99999999999999999999\r\n\r\nhello", 200, 1, ""},
      {chunked + "5\r\nhello\r\nC;x=y\r\n, and more. \r\n0\r\n\r\n", 200, 1, "hello, and more. "},
      {chunked + "b\r\nhello, more\r\nxyz\r\nlost", 200, 1, "hello, more"},
      {chunked + "FFFFFFFFFFFFFFFFFFFFFF\r\nhello", 200, 1, ""},
      {chunked + "-5\r\nhello", 200, 1, ""},
      {"HTTP/1.1  404\r\n\r\n", 404, 0, ""},
      {"HTTP/1.1\r\nX: y\r\n\r\nbody", 0, 1, "body"},
      {"HTTP/1.1 fine\r\nX: y\r\n\r\n", 0, 0, ""},
      {"HTTP/1.1 4294967496 OK\r\nX: y\r\n\r\n", 0, 0, ""},
      {"\r\nrest", 0, 0, "rest"},
  };
  for (const Case& c : cases) {
    const HttpResponse response = Parse({c.answer});
    EXPECT_EQ(c.status, response.status) << c.answer;
    EXPECT_EQ(c.headers, response.headers.size()) << c.answer;
    EXPECT_EQ(c.body, response.body) << c.answer;
  }
}

TEST(HttpResponseParser, PiecesMayEndAnywhere) {
  const std::string head = "HTTP/1.1 200 OK\r\nX: y\r\n";
  // Both answers carry the same 11 bytes, the second one as chunks of 7 and 4, the latter with a
  // leading zero in its size.
  for (const std::string& answer :
       {head + "Content-Length: 11\r\n\r\nhello, more",
        head + "Transfer-Encoding: chunked\r\n\r\n7\r\nhello, \r\n04\r\nmore\r\n0\r\n\r\n"}) {
    std::vector<std::string> bytes;
    // Position 0 makes the first piece empty, which must not be taken for an end.
    for (size_t i = 0; i < answer.size(); ++i) {
      const HttpResponse response = Parse({answer.substr(0, i), answer.substr(i)});
      EXPECT_EQ(200, response.status) << i;
      EXPECT_EQ("X: y", response.headers.at(0)) << i;
      EXPECT_EQ("hello, more", response.body) << i;
      // Collects the single bytes for the harshest split, used after the loop.
      bytes.push_back(answer.substr(i, 1));
    }
    EXPECT_EQ("hello, more", Parse(bytes).body);
    // With this flag the parser gives up after the status line, so the headers and body that
    // follow stay out of the response.
    const HttpResponse status_only = Parse(bytes, true);
    EXPECT_EQ(200, status_only.status);
    EXPECT_TRUE(status_only.headers.empty());
    EXPECT_EQ("", status_only.body);
  }
  EXPECT_EQ("", Parse({"oops\r\nContent-Length: 4\r\n\r\nmore"}, true).body) << "no status either";
}

TEST(HttpRequest, TakesAddressesApart) {
  struct Case {
    const char* url;
    std::vector<std::string> parts;
  };
  // A missing scheme or port becomes http or 80, but a colon with nothing behind it leaves the
  // port empty, even for https. The fragment is removed before the path is looked for, so
  // "host#end/path" has the path "/".
  const Case cases[] = {
      {"host", {"http", "host", "80", "/"}},
      {"http://host:8080/path?a=b#end", {"http", "host", "8080", "/path?a=b"}},
      {"https://host:/", {"https", "host", "", "/"}},
      {"host#end/path", {"http", "host", "80", "/"}},
      {"", {"http", "", "80", "/"}},
  };
  for (const Case& c : cases) {
    const HttpRequest request(c.url, false, {});
    EXPECT_THAT(c.parts, testing::ElementsAre(request.scheme(), request.host(), request.port(),
                                              request.path()))
        << c.url;
  }
}

TEST(HttpRequestThread, ExchangesOneRequestAndAnswer) {
  std::string received;
  HttpResponse response;
  {
    // The block ends the server before the checks read what its function has stored in received.
    LoopbackServer server([&](Connection& connection) {
      received = connection.ReadRequest();
      // The length announces 11 bytes but only 5 come at first. The pause makes the client wait
      // for the other 6 instead of taking the first read as the whole body.
      connection.Write("HTTP/1.1 201 Made\r\nContent-Length: 11\r\n\r\nhello");
      std::this_thread::sleep_for(milliseconds(20));
      connection.Write(", more");
    });
    const HttpRequest request(server.url() + "/path", false, {});
    response = request.SendRequest("PUT", {"A: b", "C: d"}, "body");
  }
  // The caller's headers come first and in their order; the client adds Host, without the port,
  // and Content-Length.
  EXPECT_EQ(
      "PUT /path HTTP/1.1\r\nA: b\r\nC: d\r\nHost: 127.0.0.1\r\nContent-Length: 4\r\n\r\nbody",
      received);
  EXPECT_EQ(201, response.status);
  EXPECT_EQ("hello, more", response.body);
}

// Whatever a server does, the request comes back in time and the process lives on.
TEST(HttpRequestThread, SurvivesBadServers) {
  // No server ends by itself where a limit is short.
  constexpr milliseconds kLong(60000);
  // The long limit exceeds the ten seconds allowed below, so a case that only this limit could end
  // fails the test.
  constexpr HttpRequest::Limits kNoLimit{kLong, kLong};
  constexpr HttpRequest::Limits kShortStep{milliseconds(200), kLong};
  constexpr HttpRequest::Limits kShortWhole{kLong, milliseconds(500)};
  struct Case {
    const char* name;
    size_t body;  // more than the sockets hold, where sending is to fail
    std::function<void(Connection&)> serve;
    HttpRequest::Limits limits;
    int status;
  };
  // Ends once a write fails, that is, when the client has gone away.
  const auto write_for_ever = [](Connection& connection, const std::string& text, int pause) {
    while (connection.Write(text)) std::this_thread::sleep_for(milliseconds(pause));
  };
  const std::string ok = "HTTP/1.1 200 OK\r\n";
  const auto answer = [&](const std::string& start, const std::string& text, int pause) {
    // Captures by copy, because the returned function outlives the parameters of answer.
    return [=](Connection& connection) {
      connection.ReadRequest();
      connection.Write(start);
      write_for_ever(connection, text, pause);
    };
  };
  const std::string kilobyte(1000, 'y');
  // Once a status line has been read, its 200 survives whatever cuts the rest short. The endless
  // headers and the endless line have no short limit, so the client has to stop at some amount of
  // data. In the slow case a header arrives every 20 ms, too often for a limit on a single step,
  // and only the limit on the whole exchange helps.
  const Case cases[] = {
      {"closes at once", 16 << 20, [](Connection&) {}, kNoLimit, 0},
      {"closes in the answer", 9,
       [&](Connection& connection) {
         connection.ReadRequest();
         connection.Write(ok + "Content-Len");
       },
       kNoLimit, 200},
      {"never reads", 16 << 20,
       [&](Connection& connection) { write_for_ever(connection, "x", 10); }, kShortStep, 0},
      {"never answers", 9, [](Connection& connection) { connection.WaitForClose(); }, kShortStep,
       0},
      {"endless headers", 9, answer(ok, "X: " + kilobyte + "\r\n", 0), kNoLimit, 200},
      {"endless line", 9, answer("", kilobyte, 0), kNoLimit, 0},
      {"slow headers", 9, answer(ok, "X: y\r\n", 20), kShortWhole, 200},
  };
  for (const Case& c : cases) {
    LoopbackServer server(c.serve);
    const std::string body(c.body, 'x');
    const Clock::time_point start = Clock::now();
    const HttpRequest request(server.url(), false, c.limits);
    EXPECT_EQ(c.status, request.SendRequest("POST", {}, body).status) << c.name;
    EXPECT_LT(Clock::now() - start, std::chrono::seconds(10)) << c.name;
  }
}

TEST(HttpRequestThread, NoServerGivesNoStatus) {
  std::string closed;
  {
    LoopbackServer server([](Connection&) {});
    closed = server.url();
    EXPECT_EQ(0,
              HttpRequest("https" + closed.substr(4), false, {}).SendRequest("GET", {}, "").status);
    EXPECT_EQ(0, server.connection_count());
  }
  // The server is gone by now, so its former port should refuse the connection.
  EXPECT_EQ(0, HttpRequest(closed, false, {}).SendRequest("GET", {}, "").status);
  EXPECT_EQ(0, HttpRequest("", false, {}).SendRequest("GET", {}, "").status);
}

}  // namespace
}  // namespace zreport
