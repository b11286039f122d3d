#include <condition_variable>
#include <mutex>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/loopback_server.h"
#include "report/zreport.h"
#include "report/zreport_log.h"
#include "zem/config/tea.h"
#include "zem/core/zemutils.h"

namespace zem {
namespace {

using platform::LoopbackServer;
using testing::HasSubstr;
using testing::StartsWith;

constexpr char kKey[] = "0123456789abcdef";

// Gets the reporter's lines, from whatever thread.
class ReportLog {
 public:
  ReportLog() {
    State().lines.clear();
    ZReportSetLogCallback([](int level, const char* line) {
      std::lock_guard lock(State().mutex);
      State().lines.push_back(std::to_string(level) + "|" + line);
      State().added.notify_all();
    });
  }
  ~ReportLog() { ZReportSetLogCallback(nullptr); }

  // The first line with the text; waits until there is one, and gives "" after ten seconds.
  std::string WaitFor(const std::string& text) const {
    std::unique_lock lock(State().mutex);
    std::string found;
    State().added.wait_for(lock, std::chrono::seconds(10), [&] {
      for (const std::string& line : State().lines) {
        if (line.find(text) != std::string::npos) found = line;
      }
      return !found.empty();
    });
    return found;
  }

 private:
  struct Lines {
    std::mutex mutex;
    std::condition_variable added;
    std::vector<std::string> lines;
  };
  // Never destroyed: a sending thread may still log.
  static Lines& State() {
    static Lines& lines = *new Lines;
    return lines;
  }
};

std::string Decipher(const std::string& cipher, const char* key = kKey) {
  int64_t length = cipher.size();
  std::string plain(cipher.size(), '\0');
  EXPECT_TRUE(teaDecrypt(reinterpret_cast<const uint8_t*>(cipher.data()), cipher.size(),
                         reinterpret_cast<uint8_t*>(plain.data()), &length,
                         reinterpret_cast<const uint8_t*>(key)));
  return plain.substr(0, length);
}

struct Sent {
  std::string url;
  std::string cipher;
  std::thread::id thread;
};
std::vector<Sent> g_sent;

void HostSender(const char* url, unsigned char* data, int size) {
  g_sent.push_back(
      {url, std::string(reinterpret_cast<char*>(data), size), std::this_thread::get_id()});
}

// A report without its time stamp, which it must begin with.
std::string WithoutTime(const std::string& report) {
  EXPECT_THAT(report, StartsWith("gmt_time_stamp="));
  EXPECT_LE(std::abs(std::stoll(report.substr(15)) - GetGmtTimeStamp()), 20);
  return report.substr(report.find('&') + 1);
}

class ZReport : public testing::Test {
 protected:
  void Open(const std::string& url, const char* key, ZEMCustomReportFunc sender = HostSender) {
    g_sent.clear();
    ASSERT_EQ(0, ZReportInit(url.c_str(), "table=7", key, &handle_));
    ASSERT_EQ(0, ZReportSetCustomHttp(handle_, sender));
  }
  ~ZReport() override { EXPECT_EQ(0, ZReportUninit(handle_)); }

  const ReportLog log_;
  void* handle_ = nullptr;
};

using ZReportThread = ZReport;

TEST_F(ZReport, HostSenderGetsTheEncipheredReport) {
  Open("http://127.0.0.1:1/report", kKey);
  int64_t report = 7;
  EXPECT_EQ(0, ZReportGenReportData(handle_, &report));
  EXPECT_EQ(0, report);
  const std::pair<const char*, const char*> pairs[] = {
      {"b", "replaced"}, {"b", " =&\t\r\n%%% x "}, {"B", "   "}, {"a", ""}, {"platform", "\t 50%"},
  };
  for (const auto& [key, value] : pairs) EXPECT_EQ(0, ZReportAddKV(handle_, report, key, value));
  EXPECT_EQ(0, ZReportDoReport(handle_, report));

  ASSERT_EQ(1u, g_sent.size());
  EXPECT_EQ("http://127.0.0.1:1/report", g_sent[0].url);
  EXPECT_EQ(std::this_thread::get_id(), g_sent[0].thread);
  const std::string text = Decipher(g_sent[0].cipher);
  EXPECT_EQ(
      "platform=0&dc_table=table=7&B=[][][]&a=&"
      "b={eq}{and}{tab}{return}{enter}{percent}%[]x[]&platform={tab}[]50%",
      WithoutTime(text));
  EXPECT_THAT(log_.WaitFor("report string is:"), HasSubstr(text));
}

TEST_F(ZReport, EachReportIsSentOnce) {
  Open("", "");
  int64_t reports[2];
  for (int64_t& report : reports) ZReportGenReportData(handle_, &report);
  EXPECT_THAT(reports, testing::ElementsAre(0, 1));
  EXPECT_EQ(0, ZReportDoReport(handle_, 1));
  EXPECT_EQ(2, ZReportDoReport(handle_, 1));
  EXPECT_EQ(2, ZReportAddKV(handle_, 1, "a", "b"));
  EXPECT_EQ(2, ZReportDoReport(handle_, 2));
  EXPECT_EQ(0, ZReportAddKV(handle_, 0, "a", "b"));
  EXPECT_EQ(1u, g_sent.size());  // the first one stays open and is never sent
}

TEST(ZReportSender, MayEndItsContext) {
  static void* handle;
  static std::string seen;
  ZReportInit("an address too long to lie inside its string", "", "", &handle);
  ZReportSetCustomHttp(handle, [](const char* url, unsigned char*, int) {
    int64_t another = 0;
    ZReportGenReportData(handle, &another);
    ZReportUninit(handle);
    seen = url;
  });
  int64_t report = 0;
  ZReportGenReportData(handle, &report);
  EXPECT_EQ(0, ZReportDoReport(handle, report));
  EXPECT_EQ("an address too long to lie inside its string", seen);
}

TEST_F(ZReport, NullHandlesAreRefused) {
  int64_t report = 7;
  EXPECT_EQ(1, ZReportGenReportData(nullptr, &report));
  EXPECT_EQ(-1, report);
  EXPECT_THAT(log_.WaitFor("gen data failed, ret:1"), StartsWith("3|"));
  EXPECT_EQ(1, ZReportAddKV(nullptr, 0, "a", "b"));
  EXPECT_EQ(1, ZReportDoReport(nullptr, 0));
  EXPECT_EQ(1, ZReportSetCustomHttp(nullptr, HostSender));
}

TEST_F(ZReport, ShortKeysEndInZeros) {
  Open("", "short");
  int64_t report = 0;
  ZReportGenReportData(handle_, &report);
  ZReportDoReport(handle_, report);
  ASSERT_EQ(1u, g_sent.size());
  WithoutTime(Decipher(g_sent[0].cipher, "short\0\0\0\0\0\0\0\0\0\0"));
}

TEST_F(ZReportThread, PostsOneReport) {
  std::string request;
  LoopbackServer server([&](LoopbackServer::Connection& connection) {
    request = connection.ReadRequest();
    connection.Write("HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\nbody");
  });
  Open(server.url() + "/report?v=1", kKey);
  int64_t reports[2];
  for (int64_t& report : reports) {
    ZReportGenReportData(handle_, &report);
    ZReportAddKV(handle_, report, "key", "= & \t \r \n %%");
  }
  ZReportDoReport(handle_, reports[0]);
  EXPECT_EQ(1u, g_sent.size());
  EXPECT_EQ(0, server.connection_count());

  ZReportSetCustomHttp(handle_, nullptr);
  ZReportDoReport(handle_, reports[1]);
  EXPECT_THAT(log_.WaitFor("SendRequest succ, http_ret:200, body:\n\r"), StartsWith("1|"));
  EXPECT_EQ(1, server.connection_count());
  const size_t body = request.find("\r\n\r\n") + 4;
  EXPECT_EQ(
      "POST /report?v=1 HTTP/1.1\r\n"
      "Content-Type: application/x-www-form-urlencoded\r\n"
      "User-Agent: zreport/0.1\r\n"
      "Host: 127.0.0.1\r\n"
      "Content-Length: " +
          std::to_string(request.size() - body) + "\r\n\r\n",
      request.substr(0, body));
  EXPECT_EQ(
      "platform=0&dc_table=table=7&"
      "key={eq}[]{and}[]{tab}[]{return}[]{enter}[]{percent}",
      WithoutTime(Decipher(request.substr(body))));
}

TEST_F(ZReportThread, ManyReportsOutliveTheirHandle) {
  constexpr int kReports = 20;
  std::atomic<int> answered = 0;
  LoopbackServer server([&](LoopbackServer::Connection& connection) {
    connection.ReadRequest();
    ++answered;
    connection.Write("HTTP/1.1 500 No\r\n");
  });
  Open(server.url(), kKey, nullptr);
  std::vector<std::thread> threads;
  for (int i = 0; i < kReports; ++i) {
    threads.emplace_back([this] {
      int64_t report = 0;
      ZReportGenReportData(handle_, &report);
      ZReportDoReport(handle_, report);
    });
  }
  for (std::thread& thread : threads) thread.join();
  ZReportUninit(std::exchange(handle_, nullptr));
  for (int i = 0; i < 1000 && answered < kReports; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  EXPECT_EQ(kReports, answered);
  EXPECT_THAT(log_.WaitFor("SendRequest failed, http_ret:500 body:\n\r"), StartsWith("3|"));
}

TEST_F(ZReport, NothingIsSentWithoutAddressOrKey) {
  LoopbackServer server([](LoopbackServer::Connection&) {});
  for (const auto& [url, key] : {std::pair{std::string(), kKey}, std::pair{server.url(), ""}}) {
    Open(url, key, nullptr);
    int64_t report = 0;
    ZReportGenReportData(handle_, &report);
    EXPECT_EQ(0, ZReportDoReport(handle_, report));
    ZReportUninit(std::exchange(handle_, nullptr));
  }
  EXPECT_EQ(0, server.connection_count());
}

TEST_F(ZReport, LogLinesHaveTheirOwnForm) {
  ZReportLog("100%d", "%s", kLogError, "a/b\\file.cpp", "Function%s", 12, "50%");
  const std::string line = log_.WaitFor("file.cpp");
  // A time such as "Thu Mar  5 07:09:02 2024\n" stands before the tag.
  EXPECT_EQ("\n|100%d|" + GetCurThreadIdentifier() + "|file.cpp:12|Function%s|50%\r\n",
            line.substr(2 + 24));

  ZReportLog("tag", "%s", kLogError, "file", "", 1, std::string(20000, 'x').c_str());
  EXPECT_EQ(2 + 10239u, log_.WaitFor("xxx").size());
}

}  // namespace
}  // namespace zem
