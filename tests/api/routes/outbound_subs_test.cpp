#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "support/http_server.h"

namespace {

using testing::StartsWith;

class OutboundSubsApiTest : public test::ApiTest {
 protected:
  OutboundSubsApiTest() {
    Lists.Serve("/list", "vless://b831381d-6324-4d53-ad4f-8cda48b30811@a.test:443?security=tls#One");
  }

  // As the pages send it.
  json::object Form(const std::string& path, const std::string& body = "") {
    const web::Response response =
        SendAsAdmin("POST", "/xray/outbound-subs" + path, "application/x-www-form-urlencoded", body);
    return ParseJsonObject(response.Body).value_or(json::object());
  }

  json::value List() { return Get("/xray/outbound-subs")["obj"]; }
  bool ConcernsTheCore() { return !Panel().Core.Xray.Debts().Take(core::Debt::Comparison).empty(); }

  test::HttpServer Lists;
};

TEST_P(OutboundSubsApiTest, KeepsFetchesAndOrdersSubscriptions) {
  const std::string url = "url=" + Lists.Url("/list") + "&allowPrivate=true";
  EXPECT_EQ(Form("", url + "&updateInterval=abc")["obj"].at("updateInterval"), 600);
  EXPECT_EQ(Form("", url + "&updateInterval=30&enabled=false&prepend=true")["obj"].at("enabled"), false);
  EXPECT_EQ(Form("/2", url + "&remark=new&tagPrefix=t")["obj"], "");
  EXPECT_TRUE(ConcernsTheCore());
  EXPECT_EQ(Form("/2/refresh")["obj"].at(0).at("tag"), "t-one");
  EXPECT_TRUE(ConcernsTheCore());
  EXPECT_EQ(Form("/2x/move", "dir=up")["success"], true);
  EXPECT_TRUE(ConcernsTheCore());
  EXPECT_EQ(List().at(0).at("remark"), "new");
  EXPECT_EQ(List().at(0).at("outboundCount"), 1);
  EXPECT_EQ(Form("/2/del")["obj"], "");
  EXPECT_TRUE(ConcernsTheCore());
  EXPECT_EQ(List().as_array().size(), 1);

  EXPECT_EQ(Form("/parse", url)["obj"].at(0).at("tag"), "sub2-one");
  EXPECT_EQ(List().as_array().size(), 1);
}

TEST_P(OutboundSubsApiTest, ReadsASingleLink) {
  const auto read = [&](const std::string& link) {
    return Post("/xray/parseLink", json::object{{"link", link}});
  };
  const auto outbound = read(" trojan://secret@a.test:443#One\n")["obj"];
  EXPECT_EQ(outbound.at("protocol"), "trojan");
  EXPECT_EQ(outbound.at("tag"), "One");
  EXPECT_EQ(read("https://a.test")["success"], false);
  EXPECT_EQ(read("tuic://id@a.test")["fault"].at("rule"), "unknown")
      << "which the form tells in its own words";
}

TEST_P(OutboundSubsApiTest, TellsWhatIsWrong) {
  const auto fault = [&](const std::string& path, const std::string& body = "") {
    return std::string(Form(path, body)["msg"].as_string());
  };
  EXPECT_EQ(fault(""), "Failed to create outbound subscription (subscription URL is required\n)");
  EXPECT_THAT(fault("/x/refresh"), StartsWith("Invalid id ("));
  EXPECT_EQ(fault("/7/refresh"), "Refresh failed (record not found)");
  EXPECT_EQ(fault("/7/move"), "Failed to reorder outbound subscription (subscription not found\n)");
  EXPECT_EQ(fault("/7", "url=http://a.test"), "Failed to update outbound subscription (record not found)");
  EXPECT_EQ(fault("/7/del"), "");
  EXPECT_EQ(fault("/parse"), "url is required (missing url\n)");
  EXPECT_THAT(fault("/parse", "url=http://127.0.0.1/"), StartsWith("Failed to preview subscription ("));
  EXPECT_EQ(fault("/parse", "allowPrivate=true&url=" + Lists.Url("/none")),
            "Failed to fetch/parse subscription (http 404)");
}

TEST_ON_BOTH_ENGINES(OutboundSubsApiTest);

}  // namespace
