/*
 * Exercises link lists that are fetched from other servers: decoding of their bodies, Refresh,
 * which fetches for the rows of client_external_links, and Get, which hands the links to apps.
 * Most tests insert a row, let a local server answer, call Refresh and then look at the links or
 * the recorded error. Time is the fixture's Now, moved by hand, so waiting periods are tested to
 * the millisecond. The recorded error arrives late and has to be polled for.
 */
#include "subscription/collect/external_sources.h"

#include <filesystem>
#include <future>
#include <latch>

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "subscription/subscription_fixture.h"
#include "support/http_server.h"

namespace subscription {
namespace {

using testing::ElementsAre;
using Texts = std::vector<std::string>;

TEST(ExternalBodyTest, KeepsTheLinksOfPlainAndEncodedBodies) {
  // A lone \r ends a line too, which is why "no link" does not stick to the first link. The tildes
  // start at byte 30, a multiple of 3, so they encode to "fn5+" in the standard alphabet and
  // "fn5-" in the URL one. With 79 bytes in total, the unpadded form lacks two equals signs.
  const std::string plain =
      "# a://comment\r\n\r\n vless://one?~~~ \rno link\ntrojan://two\nsee https://a\nhttps://a";
  std::string folded = Base64Encode(plain);
  folded.insert(20, "\r\n ");
  for (const std::string& body : {plain, folded, Base64Encode(plain, Base64::UrlUnpadded)})
    EXPECT_THAT(DecodeSubscriptionBody(body), ElementsAre("vless://one?~~~", "trojan://two"));
}

TEST(ExternalBodyTest, AFloodOfTinyLinksIsCut) {
  EXPECT_EQ(DecodeSubscriptionBody(Join(Texts(50'000, "wg://"), "\n")).size(), 10'000);
}

TEST(ExternalBodyTest, LinesThatAreNotTextAreDropped) {
  using namespace std::string_literals;
  // The s suffix keeps the text after the zero byte. The first two lines have a bad byte in the
  // link proper and are dropped; in the third it comes after the #, and the link is kept
  // unchanged.
  EXPECT_THAT(DecodeSubscriptionBody("a://\0\na://\xff#name\na://é#\xff"s), ElementsAre("a://é#\xff"));
}

class ExternalSourcesTest : public test::SubscriptionTest {
 protected:
  ExternalSources& sources() { return Wings().Subscriptions.External; }
  Texts get(const std::string& url) { return *sources().Get({{url}}).at(0); }

  // The outcome is stored after the callers have their links.
  std::string errorRecordedNow() {
    // Waits without a limit for a row fetched at exactly Now, so call it only after a Refresh that
    // does fetch. Two fetches of a row at the same Now could not be told apart.
    for (;; std::this_thread::yield())
      if (const auto row = db::First<ClientExternalLink>(Database(), "WHERE last_fetch_at = ?", Now))
        return row->LastFetchError;
  }
};

TEST_P(ExternalSourcesTest, AFailingSourceKeepsItsLastGoodLinks) {
  test::HttpServer server;
  const std::string url = server.Url("/list");
  ASSERT_TRUE(
      db::Insert(Database(), ClientExternalLink{.Kind = "subscription", .Value = url, .Enable = true}));
  // The first line takes 9 bytes, so the body is exactly 2 MiB (2,097,152 bytes), the largest that
  // is accepted. The filler is one line starting with # and adds no link.
  const std::string largest = "a://good\n" + std::string((2 << 20) - 9, '#');
  const struct {
    UnixMs Later;
    std::string Body;
    // Requests is the running total, not the number for this step.
    int Status, Requests;
    // A null Error marks a step without a fetch, for which errorRecordedNow would never return.
    const char *Link, *Error;
  } steps[] = {
      {0, largest, 200, 1, "a://good", ""},
      {299'999, "a://early", 200, 1, "a://good", nullptr},
      {1, "a://broken", 500, 2, "a://good", "non-2xx subscription response"},
      {29'999, "a://early", 200, 2, "a://good", nullptr},
      {1, largest + "#", 200, 3, "a://good", "subscription response body exceeds size limit"},
      {30'000, "<html>\n<a href=\"https://shop.example\">\n</html>", 200, 4, "a://good",
       "the answer holds no link that can be read"},
      {30'000, "a://new", 200, 5, "a://new", ""},
  };
  for (const auto& step : steps) {
    Now += step.Later;
    server.Serve("/list", step.Body, step.Status);
    sources().Refresh(Context());
    if (step.Error) {
      EXPECT_EQ(errorRecordedNow(), step.Error);
    }
    EXPECT_THAT(get(url), ElementsAre(step.Link));
    EXPECT_EQ(server.Requests(), step.Requests) << "an app causes no fetch";
  }
}

TEST_P(ExternalSourcesTest, GoodLinksOutliveTheProcessAndGoWithTheirAddress) {
  test::HttpServer server;
  const std::string url = server.Url("/list");
  ASSERT_TRUE(
      db::Insert(Database(), ClientExternalLink{.Kind = "subscription", .Value = url, .Enable = true}));
  server.Serve("/list", "a://one\na://two");
  sources().Refresh(Context());
  // From here on the server gives no links, so what the second object returns must come from what
  // the first one left in the shared folder.
  server.Serve("/list", "", 500);

  wiring::Subscriptions& wing = Wings().Subscriptions;
  ExternalSources next({.Http = Wings().Outside.Http,
                        .Database = wing.Database,
                        .Writer = Wings().Storage.Writer,
                        .Settings = Settings(),
                        .Folder = Wings().Storage.Environment.GetDBFolderPath() + "/external",
                        .Now = [this] { return Now; }});
  next.Refresh(Context());
  EXPECT_THAT(*next.Get({{url}}).at(0), ElementsAre("a://one", "a://two"));
  ASSERT_TRUE(Database().Execute("DELETE FROM client_external_links"));
  // This Refresh finds the row gone and forgets the links; the Get before the deletion still had
  // them.
  next.Refresh(Context());
  EXPECT_THAT(*next.Get({{url}}).at(0), testing::IsEmpty());
}

// The names of this test's servers can't change, so the panel's own note stands for an address that was
// outside.
TEST_P(ExternalSourcesTest, WhetherANameIsPrivateIsDecidedOnce) {
  test::HttpServer server;
  server.Serve("/list", "a://one");
  const auto errorOf = [&](const std::string& url) {
    EXPECT_TRUE(
        db::Insert(Database(), ClientExternalLink{.Kind = "subscription", .Value = url, .Enable = true}));
    sources().Refresh({});
    return errorRecordedNow();
  };
  EXPECT_EQ(errorOf(server.Url("/list")), "");
  const std::string folder = Wings().Storage.Environment.GetDBFolderPath() + "/external";
  // Rewriting the stored note makes the local server look like an address that was public when
  // first seen and now leads inside.
  for (const auto& file : std::filesystem::directory_iterator(folder))
    if (ReadFile(file.path()) == "private") {
      ASSERT_TRUE(WriteFile(file.path(), "public"));
    }
  Now += 300'000;
  sources().Refresh({});
  EXPECT_THAT(errorRecordedNow(), testing::HasSubstr("blocked private/internal address"));
  ASSERT_TRUE(Database().Execute("DELETE FROM client_external_links"));
  // Refresh has to run while the row is missing, so that the note is forgotten before the same
  // address is inserted again.
  sources().Refresh({});
  EXPECT_EQ(errorOf(server.Url("/list")), "") << "the operator has entered it anew";
}

TEST_P(ExternalSourcesTest, APrivateServerLeadsToNoOtherPort) {
  test::HttpServer inner;
  inner.Serve("/list", "a://inner");
  // The handler uses inner, which is declared first and so outlives this server.
  test::SmallServer outer([&](test::Peer& peer) {
    peer.ReadRequest();
    peer.Write(test::HttpAnswer("", "302 Found", "Location: " + inner.Url("/list") + "\r\n"));
  });
  const std::string url = fmt::format("http://127.0.0.1:{}/", outer.Port());
  ASSERT_TRUE(
      db::Insert(Database(), ClientExternalLink{.Kind = "subscription", .Value = url, .Enable = true}));
  sources().Refresh({});
  EXPECT_THAT(errorRecordedNow(), testing::HasSubstr("redirects to its port"));
  EXPECT_EQ(inner.Requests(), 0);
}

TEST_P(ExternalSourcesTest, LinksThatAppsHaveAreMissedForFiveMinutes) {
  test::HttpServer server;
  // A null result means that the links are not known yet, an empty list that there are none. An
  // app that already has links gets null until 300,000 ms have passed; one without gets the empty
  // list at once.
  const auto links = [&](bool hasDelivered) {
    return sources().Get({{server.Url(hasDelivered ? "/old" : "/new"), hasDelivered}}).at(0);
  };
  const auto isEmpty = testing::Pointee(testing::IsEmpty());
  EXPECT_THAT(links(false), isEmpty);
  EXPECT_EQ(links(true), nullptr);
  Now += 299'999;
  EXPECT_EQ(links(true), nullptr);
  Now += 1;
  EXPECT_THAT(links(true), isEmpty);
}

TEST_P(ExternalSourcesTest, SlowSourcesAreFetchedTogetherAndHoldOnlyAFewCallers) {
  constexpr int slow = 5, extra = 4;
  // The server holds back its answers until released opens. Since asked needs all five requests to
  // be open together, fetching one after another would hang the test here.
  std::latch asked(slow), released(1);
  test::SmallServer server([&](test::Peer& peer) {
    EXPECT_THAT(peer.ReadRequest().value_or(""),
                testing::AllOf(testing::HasSubstr("User-Agent: v2rayNG"), testing::HasSubstr("X-HWID: ")));
    asked.count_down();
    released.wait();
    peer.Write(test::HttpAnswer("a://slow"));
  });
  std::vector<ExternalSources::Wanted> wanted;
  for (int i = 0; i < slow; ++i) wanted.push_back({fmt::format("http://127.0.0.1:{}/{}", server.Port(), i)});

  std::latch turnedAway(extra);
  std::vector<std::future<bool>> callers;
  for (int i = 0; i < ExternalSources::MostWaiting + extra; ++i)
    callers.push_back(std::async(std::launch::async, [&] {
      const bool isServed = sources().Get(wanted).back() != nullptr;
      if (!isServed) turnedAway.count_down();
      return isServed;
    }));
  // Release comes last: had the answers arrived before the extra callers were turned away, those
  // might have been served as well.
  asked.wait();
  turnedAway.wait();
  released.count_down();
  // Calling get waits for each caller and may be done once per future. Five connections for all
  // these callers show that they share the fetches.
  EXPECT_EQ(std::ranges::count_if(callers, &std::future<bool>::get), ExternalSources::MostWaiting);
  EXPECT_EQ(server.Connections(), slow);
}

// Its row is gone, but apps still ask, again and again.
TEST_P(ExternalSourcesTest, ASourceMayBeRemovedWhileAppsAskForIt) {
  std::atomic<bool> ends = false;
  std::vector<std::future<void>> apps;
  for (int i = 0; i < 4; ++i)
    apps.push_back(std::async(std::launch::async, [&] {
      while (!ends) get("none");
    }));
  for (int i = 0; i < 2000; ++i) sources().Refresh({});
  // Must be set before the function returns, because the destructor of a future from std::async
  // waits for its thread. The test has no expectation; it passes if the concurrent calls neither
  // crash nor hang.
  ends = true;
}

TEST_ON_BOTH_ENGINES(ExternalSourcesTest);

}  // namespace
}  // namespace subscription
