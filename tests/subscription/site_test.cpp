#include "subscription/site.h"

#include <future>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/logging/logger.h"
#include "base/text/text.h"
#include "db/record.h"
#include "subscription/subscription_fixture.h"
#include "support/http_server.h"
#include "support/json.h"

namespace subscription {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Headers = std::vector<web::Header>;

std::string headerOf(const web::Response& response, std::string_view name) {
  const auto header = std::ranges::find(response.Headers, name, &web::Header::Name);
  return header == response.Headers.end() ? "(none)" : header->Value;
}

// Returns what kind of answer it is, or its status.
std::string kindOf(const web::Response& response) {
  const std::string body = response.Body + std::string(response.Lasting);
  if (response.Status != 200) return std::to_string(response.Status);
  for (const auto& [mark, kind] : {std::pair("__SUB_PAGE_DATA__", "page"),
                                   {"proxy-groups:", "clash"},
                                   {"\"sId\"", "info"},
                                   {"\"registered\"", "slots"},
                                   {"script()", "asset"}})
    if (body.contains(mark)) return kind;
  return body.starts_with('[') ? "json array" : body.starts_with('{') ? "json" : "links";
}

class SiteTest : public test::SubscriptionTest {
 protected:
  void SetUp() override {
    SubscriptionTest::SetUp();
    if (IsSkipped()) return;
    AddClient({.Email = "ann", .TotalGB = 1000}, {AddInbound({.Remark = "one", .Protocol = "vless"})});
    restart({{"subJsonEnable", "true"}, {"subClashEnable", "true"}});
  }

  void restart(const store::Settings::Texts& settings) {
    ASSERT_TRUE(Settings().SetAll(settings));
    wiring::Subscriptions& wing = Wings().Subscriptions;
    site_ = Site::Open({wing.Database, Settings(), wing.Collector, wing.Routing, wing.JsonRouting,
                        Wings().Changes.Devices, wing.Fetches, files_,
                        [](const std::vector<std::string>& emails) {
                          return std::map<std::string, bool>{{"ann", true}}.at(emails[0]);
                        },
                        Wings().Changes.Certificates, [] { return 0; }},
                       Settings().GetAllSetting().value())
                .value();
  }

  web::Response get(const std::string& target, Headers headers = {}, const char* method = "GET",
                    const char* peer = "203.0.113.7") {
    headers.push_back({"Host", "sub.example:2096"});
    web::Request request{
        .Method = method, .Target = target, .Headers = std::move(headers), .RemoteAddress = peer};
    return site_->Answer(request);
  }

  json::value info() { return test::Json(get("/sub/sub?format=info").Body); }

  UnixMs lastFetch() {
    Wings().Subscriptions.Fetches.Store();
    return Database().Query<UnixMs>("SELECT last_sub_fetch FROM client_traffics")->at(0);
  }

 private:
  const web::Files files_{{"subpage.html", {R"(<head><script src="/assets/app.js"></script></head>)"}},
                          {"assets/app.js", {"script()"}},
                          {"index.html", {"the panel"}}};
  std::shared_ptr<Site> site_;
};

TEST_P(SiteTest, ChoosesTheAnswer) {
  const Headers browser{{"Accept", "Text/HTML,*/*"}}, mihomo{{"User-Agent", "MIHOMO/1"}},
      v2{{"User-Agent", "v2"}};
  const struct {
    store::Settings::Texts Changes;  // they add up
    const char* Target;
    Headers Sent;
    const char* Expected;
  } cases[] = {
      {{}, "/sub/sub", mihomo, "links"},
      {{}, "/sub/s%75b?html=0", {}, "links"},
      {{}, "/sub/sub?format=INFO", browser, "info"},
      {{}, "/sub/sub", browser, "page"},
      {{}, "/sub/sub?view=HTML", {}, "page"},
      {{}, "/sub/sub/hwid-status", {}, "slots"},
      {{}, "/json/sub", {}, "json"},
      {{}, "/json/sub?html=1", {}, "page"},
      {{}, "/json/sub?view=raw", browser, "json"},
      {{}, "/clash/sub", {}, "clash"},
      {{}, "/mihomo/sub?view=raw", browser, "clash"},
      {{}, "/clash-legacy/sub", {}, "422"},
      {{}, "/assets/app.js", {}, "asset"},
      {{}, "/sub/assets/app.js", {}, "asset"},
      {{}, "/sub/sub/assets/app.js", {}, "asset"},
      {{}, "/assets/../index.html", {}, "404"},
      {{}, "/json/sub/hwid-status", {}, "404"},
      {{{"subClashAutoDetect", "true"}, {"subClashUserAgentRegex", "("}}, "/sub/sub", mihomo, "clash"},
      {{{"subJsonAutoDetect", "true"}}, "/sub/sub", v2, "links"},
      {{{"subJsonUserAgentRegex", "(?i)^V2"}}, "/sub/sub", v2, "json array"},
      {{{"subJsonAlwaysArray", "true"}}, "/json/sub", {}, "json array"},
      {{{"subPath", "/clash-legacy"}}, "/clash-legacy/sub", {}, "links"},
      {{{"subPath", "/café/"}}, "/caf%c3%a9/sub", {}, "links"},
      {{{"subPath", "/"}}, "/sub", {}, "links"},
      {{}, "/json/sub", {}, "json array"},
      {{}, "/assets/app.js", {}, "asset"},
      {{{"subClashEnable", "false"}}, "/sub", mihomo, "links"},
      {{}, "/mihomo/sub", {}, "404"},
      {{{"subDomain", "other.example"}}, "/assets/app.js", {}, "403"},
      {{{"subDomainsBefore", "first.example,sub.example"}}, "/assets/app.js", {}, "asset"},
  };
  for (const auto& one : cases) {
    restart(one.Changes);
    EXPECT_EQ(kindOf(get(one.Target, one.Sent)), one.Expected) << one.Target;
  }
}

TEST_P(SiteTest, UnknownAndHostileIdsGetNothingAndStayOutOfTheLog) {
  for (const std::string prefix : {"/sub/", "/json/", "/clash/", "/clash-legacy/"})
    for (const char* rest :
         {"secret", "secret?html=1", "secret%00%ff", "%20", "%27%20OR%201=1", "secret%00/hwid-status"}) {
      const web::Response response = get(prefix + rest, {{"X-HWID", "device"}});
      EXPECT_EQ(response.Status, 404) << prefix << rest;
      EXPECT_EQ(response.Body, "");
    }
  EXPECT_EQ(get("/sub/sub", {}, "POST").Status, 404);
  EXPECT_EQ(headerOf(get("/sub/secret"), "Pragma"), "no-cache");
  EXPECT_THAT(Join(logger::GetLogs(1000, "debug"), "\n"), Not(HasSubstr("secret")));
}

TEST_P(SiteTest, AFloodLeavesRoomInTheLog) {
  const auto lines = [] { return logger::GetLogs(10'000, "debug").size(); };
  const std::size_t before = lines();
  for (int i = 0; i < 400; ++i) get("/sub/unknown", {{"X-Forwarded-Host", "a"}});
  EXPECT_LT(lines() - before, 200U);
}

TEST_P(SiteTest, AnExceptionDoesNotReachTheWebServerWhichWouldLogThePath) {
  Execute("UPDATE clients SET email = 'ben'");  // whom the fixture's IsAnyOnline doesn't know, so it throws
  EXPECT_EQ(get("/sub/sub?html=1").Status, 500);
}

TEST_P(SiteTest, AFailedReadIsNeverAnEmptySubscription) {
  for (const char* target : {"/sub/sub", "/clash/sub", "/sub/sub?format=info"})
    for (int step = 0;; ++step) {
      FailAt(step);
      const web::Response response = get(target);
      if (!FailNoMore()) break;
      EXPECT_EQ(response.Status, 500) << target << step;
      EXPECT_EQ(headerOf(response, "Expires"), "0");
    }
}

TEST_P(SiteTest, WhileTheDatabaseIsReplacedAppsAreAskedToComeBack) {
  const auto fetchAll = [&] {
    for (const char* target : {"/sub/sub", "/json/sub", "/sub/sub?html=1", "/sub/sub/hwid-status"}) {
      const web::Response response = get(target);
      EXPECT_EQ(response.Status, 503) << target;
      EXPECT_EQ(headerOf(response, "Retry-After"), "5");
    }
  };
  const auto replace = [&]() -> Result<void> {
    std::async(std::launch::async, fetchAll).get();
    return {};
  };
  EXPECT_TRUE(Database().Replace({.Replace = replace}));
  EXPECT_EQ(get("/sub/sub").Status, 200);
}

TEST_P(SiteTest, AnExternalSubscriptionThatIsNotReadYetTakesNoServersFromApps) {
  restart({{"subEncrypt", "false"}});
  test::HttpServer source;
  const ClientExternalLink link{
      .ClientId = 1, .Kind = "subscription", .Value = source.Url("/"), .LastFetchAt = 1};
  ASSERT_TRUE(db::Insert(Database(), link));
  for (const char* target : {"/sub/sub", "/json/sub", "/clash/sub"}) {
    const web::Response response = get(target);
    EXPECT_EQ(response.Status, 503) << target;
    EXPECT_EQ(headerOf(response, "Retry-After"), "5");
  }
  EXPECT_EQ(kindOf(get("/sub/sub?html=1")), "page");
  source.Serve("/", "trojan://key@far.example:443#far");
  Now += 30'000;
  web::Response response = get("/sub/sub");
  while (response.Status == 503) response = get("/sub/sub");
  EXPECT_THAT(response.Body, HasSubstr("far.example"));
}

TEST_P(SiteTest, SendsUsageAndMetadataWithEveryFormat) {
  Execute("UPDATE client_traffics SET up = 1, down = 2, expiry_time = 1893456000999");
  Execute("UPDATE clients SET uuid = 'a b&c'");
  restart({{"subTitle", " {{EMAIL}} {{TRAFFIC_LEFT}}"},
           {"subSupportUrl", "help.example/?id={{ID}}"},
           {"subProfileMode", "builtin"},
           {"subAnnounce", "Ab"}});
  for (const std::string path : {"/sub/sub", "/json/sub", "/clash/sub"}) {
    const web::Response response = get(path);
    EXPECT_EQ(headerOf(response, "Subscription-Userinfo"),
              "upload=1; download=2; total=1000; expire=1893456000");
    EXPECT_EQ(headerOf(response, "Profile-Update-Interval"), "12");
    EXPECT_EQ(headerOf(response, "Profile-Title"), "base64:" + Base64Encode("ann {{TRAFFIC_LEFT}}"));
    EXPECT_EQ(headerOf(response, "Support-Url"), "https://help.example/?id=a%20b%26c");
    EXPECT_EQ(headerOf(response, "Profile-Web-Page-Url"), "http://sub.example:2096" + path + "?html=1");
    EXPECT_EQ(headerOf(response, "Announce"), "base64:QWI=");
  }
  EXPECT_EQ(headerOf(get("/clash/sub"), "Content-Disposition"),
            "attachment; filename*=UTF-8''ann%20%7B%7BTRAFFIC_LEFT%7D%7D");
  EXPECT_EQ(headerOf(get("/json/sub?view=raw"), "Content-Disposition"),
            R"(attachment; filename="subscription.json")");
}

TEST_P(SiteTest, BelievesForwardingHeadersOnlyFromTrustedProxies) {
  restart({{"subProfileMode", "builtin"}, {"subEncrypt", "false"}});
  const struct {
    const char *Peer, *Forwarded, *Page, *Address;
  } cases[] = {
      {"203.0.113.7", "cdn.example", "http://sub.example:2096/", "@sub.example:1001"},
      {"127.0.0.1", "cdn.example:8443, inner", "https://cdn.example:8443/", "@cdn.example:1001"},
      {"::1", "[2001:db8::1]", "https://[2001:db8::1]/", "@[2001:db8::1]:1001"},
      {"127.0.0.1", "", "https://sub.example:2096/", "@sub.example:1001"},
  };
  for (const auto& one : cases) {
    const web::Response response = get(
        "/sub/sub", {{"X-Forwarded-Host", one.Forwarded}, {"X-Forwarded-Proto", "HTTPS"}}, "GET", one.Peer);
    EXPECT_THAT(headerOf(response, "Profile-Web-Page-Url"), StartsWith(one.Page));
    EXPECT_THAT(response.Body, HasSubstr(one.Address));
  }
}

TEST_P(SiteTest, RoutingGoesToEachAppInItsOwnWay) {
  restart({{"subHappAutoDetect", "true"}, {"subRoutingRules", "happ://routing/add/x"}});
  const auto routing = [&](const char* agent) {
    const web::Response response = get("/sub/sub", {{"User-Agent", agent}});
    return Join({headerOf(response, "Routing-Enable"), headerOf(response, "Routing"),
                 headerOf(response, "Hide-Settings"), headerOf(response, "Socks-Auth-Mode")},
                " ");
  };
  EXPECT_EQ(routing("Happ/3.1"), "0 happ://routing/add/x 0 auto");
  EXPECT_EQ(routing("Happiness/1"), "(none) happ://routing/add/x (none) (none)");

  restart({{"subEnableRouting", "true"},
           {"subHideSettings", "true"},
           {"subJsonRoutingRules", R"({"DirectIp":["::1"]})"}});
  EXPECT_EQ(routing("Happ/3.1"), "true happ://routing/add/x 1 auto");
  EXPECT_THAT(routing("INCY/2"), StartsWith("(none) happ://routing/"));

  restart({{"subIncyEnableRouting", "true"}, {"subIncyRoutingRules", "incy://own"}});
  EXPECT_EQ(routing("INCY/2"), "(none) (none) 1 (none)");
  EXPECT_THAT(Base64Decode(get("/sub/sub", {{"User-Agent", "INCY/2"}}).Body).value(),
              testing::EndsWith("\nincy://own\n"));
}

TEST_P(SiteTest, TheDeviceGateGuardsEveryBodyButNotThePage) {
  Execute("UPDATE clients SET limit_hwid = 1");
  EXPECT_EQ(get("/sub/sub", {{"X-HWID", "phone-1"}}, "HEAD").Status, 200);
  EXPECT_EQ(lastFetch(), 0);
  for (const char* target :
       {"/sub/sub", "/json/sub", "/json/sub?view=raw", "/clash/sub", "/clash-legacy/sub"}) {
    const web::Response refused = get(target, {{"X-HWID", "phone-2"}});
    EXPECT_EQ(refused.Status, 404);
    EXPECT_EQ(headerOf(refused, "X-Hwid-Max-Devices-Reached"), "true");
    EXPECT_EQ(headerOf(get(target), "X-Hwid-Not-Supported"), "true");
  }
  EXPECT_EQ(kindOf(get("/sub/sub?html=1")), "page");
  EXPECT_EQ(get("/sub/sub/hwid-status").Body,
            R"({"active":true,"limit":1,"registered":1,"remaining":0,"full":true})");
  EXPECT_EQ(lastFetch(), 0);

  const web::Response admitted = get("/sub/sub", {{"X-HWID", "phone-1"}});
  EXPECT_EQ(headerOf(admitted, "X-Hwid-Limit"), "true");
  EXPECT_EQ(headerOf(admitted, "X-Hwid-Max-Devices-Reached"), "(none)");
  EXPECT_EQ(lastFetch(), Now);
}

TEST_P(SiteTest, ARefusedDeviceReadsWhyIfAppsAreToldOfTheUsage) {
  Execute("UPDATE clients SET limit_hwid = 1");
  Execute(
      "INSERT INTO client_external_links(client_id, kind, value, enable) "
      "VALUES (1, 'link', 'trojan://secret@far.example:443', TRUE)");
  restart({{"subInfoNodeEnable", "true"}, {"subEncrypt", "false"}});
  EXPECT_THAT(get("/sub/sub", {{"X-HWID", "phone-1"}}, "HEAD").Body,
              testing::AllOf(HasSubstr("vless://"), HasSubstr("far.example")));
  for (const char* target : {"/sub/sub", "/json/sub", "/clash/sub"})
    for (const auto& [device, reason] : {std::pair("phone-2", "A further device was refused"),
                                         {"", "The app sends no device ID, unlike Happ"}}) {
      const web::Response refused = get(target, {{"X-HWID", device}});
      EXPECT_EQ(refused.Status, 200);
      EXPECT_THAT(UrlDecode(refused.Body), HasSubstr(fmt::format("🚫 ann | {}", reason)));
      EXPECT_THAT(refused.Body, Not(testing::AnyOf(HasSubstr("vless"), HasSubstr("far.example"))));
    }
  EXPECT_EQ(lastFetch(), 0);
}

TEST_P(SiteTest, TheInfoDocumentHasThePagesDataWithoutLinks) {
  AddHost({.InboundId = 1, .Address = "a"});
  AddHost({.InboundId = 1, .Address = "b"});
  Execute("UPDATE client_traffics SET up = 1024, down = 2, last_online = 7");
  EXPECT_EQ(get("/sub/sub", {{"X-HWID", "phone-1"}}).Status, 200);
  Wings().Changes.Devices.StoreSightings();
  EXPECT_EQ(test::Written(info()), test::Written(R"({
    "sId": "sub", "enabled": true, "isOnline": true, "download": "2.00B", "upload": "1.00KB", "total": "1000.00B",
    "used": "1.00KB", "remained": "0.00B", "expire": 0, "lastOnline": 7, "downloadByte": 2, "uploadByte": 1024,
    "totalByte": 1000, "subUrl": "http://sub.example:2096/sub/sub", "subJsonUrl": "http://sub.example:2096/json/sub",
    "subClashUrl": "http://sub.example:2096/clash/sub", "subTitle": "", "subSupportUrl": "", "subUpdates": 12,
    "emails": ["ann"], "datepicker": "gregorian", "timeZone": "Etc/UTC", "announce": "", "devices": 1,
    "deviceLimit": 0, "hindrance": "usedUp", "hinderedServers": ""})"));

  restart({{"subURI", "https://cdn.example/s"},
           {"subClashURI", "https://c.example/"},
           {"subClashEnable", "false"}});
  EXPECT_EQ(info().at("subUrl"), "https://cdn.example/s/sub");
  EXPECT_EQ(info().at("subJsonUrl"), "https://cdn.example/json/sub");
  EXPECT_EQ(info().at("subClashUrl"), "");
}

TEST_P(SiteTest, NothingBreaksOutOfAPageAndABrokenThemeFallsBack) {
  restart({{"subTitle", "</script><b>\"'"}});
  Execute(
      "INSERT INTO client_external_links(client_id, kind, value, enable) "
      "VALUES (1, 'link', 'JavaScript://%0aalert(1)', TRUE)");
  const auto page = [&] { return get("/sub/sub?html=1").Body; };
  EXPECT_THAT(
      page(),
      StartsWith(R"(<head><script src="./assets/app.js"></script><script>window.TOLVI_BASE_PATH="./";)"));
  EXPECT_THAT(page(), HasSubstr(R"("subTitle":"\u003c/script\u003e\u003cb\u003e\"'")"));

  const test::TemporaryFolder folder;
  Set("subThemeDir", folder.Path());
  EXPECT_THAT(page(), HasSubstr("__SUB_PAGE_DATA__"));
  ASSERT_EQ(::mkfifo((folder / "index.html").c_str(), 0600), 0);  // nobody will ever write into it
  EXPECT_THAT(page(), HasSubstr("__SUB_PAGE_DATA__"));
  ASSERT_TRUE(WriteFile(folder / "index.html", "index"));
  EXPECT_EQ(page(), "index");
  ASSERT_TRUE(WriteFile(folder / "sub.html",
                        "<p>{{subTitle}}</p><script>a = '{{subTitle}}'</script>{{#enabled}}on{{/enabled}}"
                        "{{#no_expire}}never{{/no_expire}}{{>../index.html}}"
                        "{{#links}}<a href=\"{{link:h:none}}\">{{email}}</a>{{/links}}"));
  EXPECT_THAT(page(), HasSubstr("__SUB_PAGE_DATA__"));  // that is no name of a variable

  ASSERT_TRUE(WriteFile(
      folder / "sub.html",
      "<p>{{subTitle}}</p><script>a = '{{subTitle}}'</script>{{#enabled}}on{{/enabled}}"
      "{{#no_expire}}never{{/no_expire}}{{#links}}<a href=\"{{link:h:none}}\">{{email}}</a>{{/links}}"));
  EXPECT_THAT(page(), testing::MatchesRegex(
                          R"(<p>&lt;/script&gt;&lt;b&gt;&quot;&#39;</p><script>a = '[^<'"]+'</script>)"
                          R"(onnever<a href="vless://[^"]+&amp;[^"]+">ann</a>)"));
}

TEST_ON_BOTH_ENGINES(SiteTest);

}  // namespace
}  // namespace subscription
