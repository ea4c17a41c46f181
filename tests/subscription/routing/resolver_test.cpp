#include "subscription/routing/resolver.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "subscription/routing/source_fixture.h"
#include "support/warnings.h"

namespace {

using namespace std::chrono_literals;
using subscription::RemoteDns;
using test::HttpAnswer;
using test::NewWarnings;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using enum subscription::RemoteRoutingKind;

constexpr const char* unavailable = "remote routing source is temporarily unavailable";
constexpr const char* off = "happ://routing/off";
constexpr const char* emptyProfile = "happ://routing/onadd/e30=";
constexpr const char* clashRules = "rules: ['MATCH,DIRECT']";

std::string redirect(const std::string& location) {
  return HttpAnswer("", "302 Found", "Location: " + location + "\r\n");
}

std::string padded(std::string text, std::size_t size) { return text.append(size - text.size(), '\n'); }

// A valid deeplink of `size` bytes.
std::string deeplink(std::size_t size) {
  const std::string prefix = "happ://routing/onadd/";
  return prefix + std::string((size - prefix.size()) % 4, ' ') +
         Base64Encode(padded("{}", (size - prefix.size()) / 4 * 3));
}

class RoutingResolverTest : public test::RoutingSourceTest {
 protected:
  // Returns the value or the error.
  std::string Resolve(const std::string& setting, subscription::RemoteRoutingKind kind = Happ) {
    const auto value = Resolver->ResolveRoutingSource(kind, setting);
    return value ? *value : value.error().Text;
  }

  // Returns "" or the error.
  std::string Refresh(const std::string& setting, subscription::RemoteRoutingKind kind = Happ) {
    const auto outcome = Resolver->RefreshSource({}, kind, setting);
    return outcome ? "" : outcome.error().Text;
  }

  // Polls as clients do, so that nothing but resolving starts a fetch or a load.
  bool ResolvesSoonTo(const std::string& setting, const std::string& expected) {
    const Context patience = Context().WithTimeout(20s);
    while (Resolve(setting) != expected)
      if (!patience.Sleep(1ms)) return false;
    return true;
  }
};

TEST_P(RoutingResolverTest, InlineValuesPassAndBadUrlsFail) {
  EXPECT_EQ(Resolve(" http://example.org/rules "), " http://example.org/rules ");
  EXPECT_EQ(Resolver->ResolveClashRoutingSource(clashRules, RemoteDns::Dropped).value(), nullptr);
  EXPECT_EQ(Resolve("https://me:secret@example.org/"), "must not contain URL credentials");
  EXPECT_EQ(Refresh("https:///rules"), "must be an absolute HTTPS URL");

  EXPECT_EQ(subscription::ResolveIncyRoutingSource(" HTTPS://example.org/a#b ").value(),
            "incy://autorouting/onadd/https://example.org/a");
  EXPECT_EQ(subscription::ResolveIncyRoutingSource("incy://routing/off").value(), "incy://routing/off");
}

TEST_P(RoutingResolverTest, RequestsNeverWaitAndShareOneFetch) {
  Serve("/rules", HttpAnswer(off));
  const std::string url = Url("/rules");
  {
    const std::lock_guard slow(Gate);
    EXPECT_EQ(Resolve(url), unavailable);
    EXPECT_EQ(Resolve("HTTPS" + url.substr(5) + "#fragment"), unavailable);
    EXPECT_TRUE(Resolver->RefreshSource(Context().WithTimeout(1ms), Happ, url).error().Is(Expired));
  }
  EXPECT_EQ(Refresh(url), "");
  Time += 599'000;
  EXPECT_EQ(Resolve(url), off);
  EXPECT_EQ(Refresh(url), "");
  EXPECT_THAT(Requests(), ElementsAre(HasSubstr("\r\nUser-Agent: korvo-remote-routing/1.0\r\n")));

  Time += 1000;
  Serve("/rules", HttpAnswer("{}"));
  EXPECT_EQ(Resolve(url), off);
  EXPECT_TRUE(ResolvesSoonTo(url, emptyProfile));
  EXPECT_EQ(Requests().size(), 2);
}

TEST_P(RoutingResolverTest, AFailedSourceRestsAndKeepsItsLastValue) {
  const std::string url = Url("/secret");
  EXPECT_EQ(Refresh(url), "remote source returned HTTP 404");
  Serve("/secret", HttpAnswer(off));
  Time += 29'999;
  EXPECT_EQ(Resolve(url), unavailable);
  EXPECT_EQ(Refresh(url), unavailable);
  EXPECT_EQ(Requests().size(), 1);
  Time += 1;
  EXPECT_EQ(Refresh(url), "");

  Time += 86'400'000;
  Serve("/secret", HttpAnswer("<html>"));
  EXPECT_NE(Refresh(url), "");
  EXPECT_EQ(Resolve(url), off);
  EXPECT_THAT(
      NewWarnings(),
      ElementsAre(
          EndsWith("Remote happ routing refresh from 127.0.0.1 failed; no validated value is cached"),
          EndsWith("Remote happ routing refresh from 127.0.0.1 failed; keeping the last valid value")));
}

TEST_P(RoutingResolverTest, ChecksStatusRedirectsAndSizes) {
  Serve("/0", HttpAnswer(off));
  for (int hop = 1; hop <= 5; ++hop) Serve(fmt::format("/{}", hop), redirect(std::to_string(hop - 1)));
  const std::string onHttps = "remote routing redirect must stay on an absolute HTTPS URL";
  const std::string longBody = "remote routing response exceeds the size limit";
  const std::string longHeader = "Happ routing header exceeds the size limit";
  const struct {
    std::string Response;
    std::string Expected;  // the value or the error
    subscription::RemoteRoutingKind Kind = Happ;
  } cases[] = {
      {redirect(Url("/3")), off},
      {redirect(Url("/4")), "stopped after 5 redirects"},
      {redirect("http://example.org/"), onHttps},
      {redirect("file:///etc/passwd"), onHttps},
      {redirect("https://me:secret@example.org/"), onHttps},
      {redirect(emptyProfile), emptyProfile, JsonHapp},
      {redirect(emptyProfile), "remote source returned HTTP 302", Clash},
      {redirect("HAPP://routing/on"),
       "invalid Happ redirect target: Happ response is neither routing JSON nor a routing deeplink"},
      {redirect(deeplink(8193)), longHeader},
      {HttpAnswer("", "304 Not Modified"), "remote source returned 304 without a cached value"},
      {HttpAnswer(padded("", 20'000), "503 Busy"), "remote source returned HTTP 503"},
      {HttpAnswer(deeplink(8192)), deeplink(8192)},
      {HttpAnswer(deeplink(8193)), longHeader},
      {HttpAnswer(padded(off, 16'384)), off},
      {HttpAnswer(padded(off, 16'385)), longBody},
      {HttpAnswer(padded(clashRules, 2 << 20)), clashRules, Clash},
      {HttpAnswer(padded(clashRules, (2 << 20) + 1)), longBody, Clash},
  };
  for (const auto& one : cases) {
    const std::string path = fmt::format("/case{}", &one - cases);
    Serve(path, one.Response);
    const std::string error = Refresh(Url(path), one.Kind);
    EXPECT_EQ(error.empty() ? Resolve(Url(path), one.Kind) : error, one.Expected) << path;
  }
}

TEST_P(RoutingResolverTest, RefusesSourcesOnInternalAddresses) {
  const net::HttpClient http;
  subscription::RemoteRoutingResolver guarded(*Settings, http, SystemClock);
  test::SmallServer internal([](test::Peer&) {});
  EXPECT_FALSE(guarded.RefreshSource({}, Happ, fmt::format("https://localhost:{}/", internal.Port())));
  EXPECT_EQ(internal.Connections(), 0);
}

TEST_P(RoutingResolverTest, AnExceptionEndsTheFetchLikeAnError) {
  const auto send = [](const Context&, net::Request) -> Result<net::Response> {
    throw std::runtime_error("boom");
  };
  subscription::RemoteRoutingResolver broken(*Settings, send, SystemClock);
  EXPECT_EQ(broken.RefreshSource({}, Happ, Url("/")).error().Text, "remote routing fetch panicked: boom");
}

TEST_P(RoutingResolverTest, TheStoredValueSurvivesARestartAndIsRevalidated) {
  const std::string url = Url("/rules");
  Serve("/rules", HttpAnswer(clashRules, "200 OK", "ETag: \"v1\"\r\nLast-Modified: Monday\r\n"));
  ASSERT_EQ(Refresh(url, Clash), "");
  Restart();
  EXPECT_EQ(Refresh(url, Clash), "");
  EXPECT_EQ(Requests().size(), 1);

  Time += 600'000;
  Restart();
  Serve("/rules", HttpAnswer("", "304 Not Modified", "Last-Modified: Tuesday\r\n"));
  EXPECT_EQ(Refresh(url, Clash), "");
  EXPECT_THAT(Requests().at(1),
              AllOf(HasSubstr("If-None-Match: \"v1\""), HasSubstr("If-Modified-Since: Monday")));
  const auto layout = Resolver->ResolveClashRoutingSource(url, RemoteDns::Allowed).value();
  EXPECT_THAT(layout->Write({}, {}).value(), EndsWith("rules:\n  - MATCH,DIRECT\n"));
  EXPECT_EQ(Settings->GetStored("_subRemoteRoutingCache_clash").value(),
            fmt::format(
                R"({{"source":"{}","content":"{}","fetchedAt":{},"etag":"\"v1\"","lastModified":"Tuesday"}})",
                url, clashRules, Time / 1000));
}

TEST_P(RoutingResolverTest, AStoredValueIsCheckedAndLoadedAgainAfterADatabaseError) {
  const std::string url = Url("/gone");
  const auto store = [&](const char* kind, const char* content) {
    const auto row = fmt::format(R"({{"source": "{}", "content": "{}", "fetchedAt": 1}})", url, content);
    ASSERT_TRUE(Settings->SetString(fmt::format("_subRemoteRoutingCache_{}", kind), row));
  };
  store("happ", off);
  store("clash", "rules: ['MATCH,Nowhere']");
  FailAt(0);
  EXPECT_EQ(Refresh(url), "remote source returned HTTP 404");
  EXPECT_TRUE(FailNoMore());
  EXPECT_TRUE(ResolvesSoonTo(url, off));
  EXPECT_NE(Refresh(url, Clash), "");
  EXPECT_EQ(Resolve(url, Clash), unavailable);
}

TEST_P(RoutingResolverTest, AValueThatCannotBeStoredIsServedAllTheSame) {
  Serve("/rules", HttpAnswer(off));
  EXPECT_NE(Refresh(Url("/other")), "");  // loads the stored values
  NewWarnings();
  FailAt(0);
  EXPECT_EQ(Refresh(Url("/rules")), "");
  EXPECT_TRUE(FailNoMore());
  EXPECT_EQ(Resolve(Url("/rules")), off);
  EXPECT_THAT(NewWarnings(),
              testing::Contains(EndsWith("Could not persist the last valid happ remote routing value")));
}

TEST_P(RoutingResolverTest, TheJobSkipsAnInvalidSourceAndRefreshesTheOthers) {
  Serve("/rules", HttpAnswer(off));
  ASSERT_TRUE(Settings->SetAll({{"subRoutingRules", Url("/rules")},
                                {"subClashRules", "https://me:secret@example.org/"},
                                {"subJsonRoutingRules", Url("/rules")}}));
  Resolver->RefreshRemoteRoutingSources({});
  EXPECT_EQ(Requests().size(), 2);
  EXPECT_EQ(Resolve(Url("/rules"), Happ), off);
  EXPECT_EQ(Resolve(Url("/rules"), JsonHapp), off);
  EXPECT_THAT(NewWarnings(), ElementsAre(EndsWith("Remote clash routing source is invalid")));

  FailAt(1);
  Resolver->RefreshRemoteRoutingSources({});
  EXPECT_THAT(NewWarnings(), ElementsAre(HasSubstr("Could not read Clash routing source: ")));
}

TEST_ON_BOTH_ENGINES(RoutingResolverTest);

}  // namespace
