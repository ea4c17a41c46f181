#include "host/log_views.h"

#include <fstream>

#include <gmock/gmock.h>

#include "base/files/files.h"
#include "support/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class LogViewsTest : public testing::Test {
 protected:
  std::vector<host::LogEntry> Read(const std::string& log, const host::AccessLogQuery& query) {
    std::ofstream(folder / "access.log") << log;
    return host::GetXrayLogs(folder / "access.log", query);
  }

  test::TemporaryFolder folder;
};

TEST_F(LogViewsTest, TakesALineApart) {
  const auto entries = Read(
      "2025/01/02 03:04:05.123456 from /10.0.0.2:51000 accepted //192.0.2.7:443 [in-443 >> far] email: "
      "ann\r\n"
      "a bare message from",
      {.Count = 9, .Zone = TimeZone::Load("Asia/Tehran").value()});
  EXPECT_EQ(
      ToJson(entries).Text,
      R"([{"DateTime":"2025-01-02T03:04:05.123456+03:30","FromAddress":"10.0.0.2:51000",)"
      R"("ToAddress":"192.0.2.7:443","Inbound":"in-443","Outbound":"far","Email":"ann","Event":2},)"
      R"({"DateTime":"0001-01-01T00:00:00Z","FromAddress":"","ToAddress":"","Inbound":"","Outbound":"",)"
      R"("Email":"","Event":2}])");

  const std::pair<std::string, std::string> times[] = {
      {"2025/01/02 03:04:05", "2025-01-02T03:04:05Z"},
      {"2025/01/02 03:04:00.000000", "2025-01-02T03:04:00Z"},
      {"2025/01/02 03:04:05.0100", "2025-01-02T03:04:05.01Z"},
      {"2025/02/30 03:04:05", "0001-01-01T00:00:00Z"},
      {"2025/01/02 24:04:05", "0001-01-01T00:00:00Z"},
      {"2025/01/02 03:04", "0001-01-01T00:00:00Z"},
  };
  for (const auto& [written, time] : times)
    EXPECT_EQ(Read(written, {.Count = 1, .Zone = TimeZone::Utc()}).at(0).DateTime, time) << written;
}

// A site's name is whatever a client's app has asked for.
TEST_F(LogViewsTest, NoSiteForgesAConnection) {
  const std::string site = "a:1 [in >> blocked] email: eve from 192.0.2.9:1 accepted b:443 [api -> api]";
  const std::string log =
      "2025/01/02 03:04:05 from 10.0.0.2:51000 accepted " + site + " [in-443 >> ~c5d955d96e51:far]";
  const host::LogEntry nameless = Read(log, {.Count = 1}).at(0);
  const host::LogEntry named = Read(log + " email: ann lee", {.Count = 1, .ShowBlocked = false}).at(0);
  EXPECT_EQ(nameless.Email, "");
  EXPECT_EQ(named.Email, "ann lee");
  for (const host::LogEntry& entry : {nameless, named}) {
    EXPECT_EQ(entry.FromAddress, "10.0.0.2:51000");
    EXPECT_EQ(entry.ToAddress, site);
    EXPECT_EQ(entry.Inbound, "in-443");
    EXPECT_EQ(entry.Outbound, "far");
    EXPECT_EQ(entry.Event, host::LogEntry::Proxied);
  }
}

TEST_F(LogViewsTest, AnswersTheLastLinesThatFit) {
  const std::string start = "2025/01/02 03:04:05 from [::1]:5 accepted ";
  const std::string log = start + "a:1 [in >> direct] email: d\n" +  //
                          "  \n" +  //
                          start + "a:1 [in -> blocked] email: b\n" +  //
                          start + "a:1 [api -> ~:api] email: panel\n" +  //
                          start + "[blocked] [in >> direct] email: both\n" +  //
                          start + "a:1 [in >> far] email: p\n";
  const std::pair<host::AccessLogQuery, std::string> cases[] = {
      {{.Count = 9}, "d:0 b:1 both:0 p:2 "},
      {{.Count = 2}, "both:0 p:2 "},
      {{.Count = 0}, ""},
      {{.Count = 2, .ShowDirect = false}, "b:1 p:2 "},
      {{.Count = 9, .ShowBlocked = false, .ShowProxy = false}, "d:0 both:0 "},
      {{.Count = 9, .Filter = "email: b"}, "b:1 both:0 "},
      {{.Count = 9, .Filter = "FAR"}, ""},
  };
  for (const auto& [query, expected] : cases) {
    std::string found;
    for (const host::LogEntry& entry : Read(log, query))
      found += fmt::format("{}:{} ", entry.Email, entry.Event);
    EXPECT_EQ(found, expected);
  }
}

TEST_F(LogViewsTest, WhatIsNoLogIsEmpty) {
  EXPECT_THAT(Read("fine\n" + std::string(70'000, 'x') + "\nfine\n", {.Count = 9}), IsEmpty());
  for (const char* path : {"", "none", "/dev/zero"})
    EXPECT_THAT(host::GetXrayLogs(path, {.Count = 9}), IsEmpty());
}

TEST_F(LogViewsTest, TheJournalIsReadLikeThePanelsOwnLog) {
  const std::string program = folder / "journalctl";
  EXPECT_THAT(host::GetSyslog({}, 0, "info", program),
              ElementsAre(testing::StartsWith("Syslog is not available")));
  ASSERT_TRUE(WriteFile(
      program, "#!/bin/sh\nprintf 'd t ERROR - oldest\\nd t WARNING - old\\nd t INFO - noise\\ncrash\\n'\n",
      0755));
  EXPECT_THAT(host::GetSyslog({}, 2, "warning", program), ElementsAre("crash", "d t WARNING - old"));
}

}  // namespace
