/*
 * Sends requests to the /xray/ routes and checks the answers against what a test has put into the
 * database, the settings or the data folder. Records go in through Add; Object then takes the
 * payload out of an answer and Fault the message of a refusal. No test here starts the core, so
 * answers that depend on it show the stopped state. Ids written as 1 rely on fresh tables that
 * number their rows in order of insertion.
 */
#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "base/files/files.h"
#include "core/geodata/files.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/outbound_subscription.h"
#include "model/traffic/rows.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;

constexpr const char* changed = "The parameters have been changed.";

class CoreSettingsApiTest : public test::ApiTest {
 protected:
  // A failed assertion ends only this helper: the test is marked as failed, but its body goes on.
  template <class Record>
  void Add(const Record& record) {
    ASSERT_TRUE(db::Insert(Database(), record));
  }
  json::value Object(const std::string& path, const json::value& body = json::object()) {
    return Post(path, body)["obj"];
  }
  // An empty text stands for success, so comparing with "" proves that a request was accepted.
  std::string Fault(const std::string& path, const json::value& body) {
    const json::object answer = Post(path, body);
    return answer.at("success") == true ? "" : std::string(answer.at("msg").as_string());
  }
};

TEST_P(CoreSettingsApiTest, ReadsAndStoresTheTemplate) {
  Add(Inbound{.Protocol = "vless", .Tag = "in"});
  // The blanks around the tag are gone when the view below lists it as "r".
  Add(ClientRecord{.Email = "a", .Reverse = {R"({"tag": " r "})"}});
  Add(ClientInbound{.ClientId = 1, .InboundId = 1});
  const std::string text =
      R"({"routing": {"rules": [{"outboundTag": "api", "inboundTag": "api"}]}, "x": 1.0})";
  EXPECT_EQ(Post("/xray/update", {{"xraySetting", text}})["msg"], changed);
  // Compared as text, so the spacing and the 1.0 must be stored just as they were sent.
  EXPECT_EQ(Settings().GetString("xrayTemplateConfig").value(), text);
  EXPECT_EQ(Panel().Core.Xray.CurrentProcess(), nullptr);  // a stopped core stays so

  // The payload is a string that itself holds JSON, hence the second parse.
  json::value view = Json(Object("/xray/").as_string());
  EXPECT_THAT(view.at("outboundTestUrl").as_string().c_str(), testing::StartsWith("https://"));
  // Members checked on their own are erased, so that the comparison below can cover the whole rest
  // of the view.
  view.get_object().erase("outboundTestUrl");
  EXPECT_EQ(view.at("geodataSources").at(1), Json(R"({"file": "geoip_IR.dat", "url":
      "https://github.com/Chocolate4U/Iran-v2ray-rules/releases/latest/download/geoip.dat"})"));
  view.get_object().erase("geodataSources");
  EXPECT_EQ(Written(view), Written(R"({"xraySetting": )" + text +
                                   R"(, "inboundTags": ["in"], "clientReverseTags": ["r"]})"));

  // A tag that is not a string is passed over: of "s" and 5 only "s" is listed.
  Add(OutboundSubscription{.LastFetchedOutbounds = R"([{"tag": "s"}, {"tag": 5}])"});
  EXPECT_EQ(Json(Object("/xray/").as_string()).at("subscriptionOutboundTags"), Json(R"(["s"])"));

  EXPECT_THAT(Fault("/xray/update", {{"xraySetting", "{"}}), testing::HasSubstr("line 1, column 2"));
  // A refusal opens with the same sentence as a success, so only the flag that Fault reads tells
  // them apart.
  EXPECT_THAT(Fault("/xray/update", {{"xraySetting", text}, {"outboundTestUrl", "ftp://x"}}),
              testing::StartsWith(changed));
  EXPECT_EQ(Get("/xray/getDefaultJsonConfig")["obj"].at("api").at("tag"), "api");
  EXPECT_EQ(Get("/xray/getXrayResult")["obj"], "");
}

TEST_P(CoreSettingsApiTest, ADamagedTemplateIsNotHandedOutAsAText) {
  // Stored directly, because the update route refuses text that does not parse.
  ASSERT_TRUE(Settings().SetString("xrayTemplateConfig", R"({"log": )"));
  EXPECT_THAT(Fault("/xray/", json::object()),
              testing::StartsWith("An error occurred while retrieving parameters."));
}

TEST_P(CoreSettingsApiTest, CountsOutbounds) {
  Add(OutboundTraffics{.Tag = "a", .Up = 1, .Down = 2, .Total = 3});
  Add(OutboundTraffics{.Tag = "b", .Up = 4});
  EXPECT_EQ(Object("/xray/resetOutboundsTraffic", {{"tag", "a"}}), "");
  EXPECT_EQ(Written(Get("/xray/getOutboundsTraffic")["obj"]), Written(R"([
      {"id": 1, "tag": "a", "up": 0, "down": 0, "total": 0}, {"id": 2, "tag": "b", "up": 4, "down": 0, "total": 0}])"));
  // This name stands for every row, so "b", which the reset of "a" left at 4, drops to 0 too.
  Object("/xray/resetOutboundsTraffic", {{"tag", "-alltags-"}});
  EXPECT_EQ(Get("/xray/getOutboundsTraffic")["obj"].at(1).at("up"), 0);
}

TEST_P(CoreSettingsApiTest, AsksTheCoreOnlyWhatItCanAnswer) {
  // The list is split at commas and trimmed: " b" is found as "b".
  EXPECT_EQ(Object("/xray/balancerStatus", {{"tags", " b, ,"}}).at("b").at("running"), false);
  const std::string wrong = "Something went wrong";
  const auto routeFault = [&](const json::value& body) { return Fault("/xray/routeTest", body); };
  EXPECT_EQ(Fault("/xray/balancerOverride", {{"target", "x"}}), wrong + " (tag is required\n)");
  // The port may come as text or as a number; both forms go through the same range check.
  EXPECT_EQ(routeFault({{"port", "70000"}, {"domain", "x"}}), wrong + " (invalid port\n)");
  EXPECT_EQ(routeFault({{"port", -1}, {"domain", "x"}}), wrong + " (invalid port\n)");
  EXPECT_EQ(routeFault({{"port", 443}}), wrong + " (domain or ip is required\n)");
  // A missing port is no fault: this request passes the checks and fails only at the stopped core.
  EXPECT_THAT(routeFault({{"domain", "x"}}), testing::HasSubstr("xray is not running"));
}

TEST_P(CoreSettingsApiTest, BrowsesDataFiles) {
  using namespace test::geo;
  // The number given with a domain is its kind; 3 is read back below as "full".
  ASSERT_TRUE(WriteFile(Storage().Environment.GetBinFolderPath() + "/geosite.dat",
                        List({Category("cn", {Domain("a.cn", 2), Domain("b.cn", 3)})})));
  EXPECT_EQ(Get("/xray/geodata/files")["obj"].at(0).at("name"), "geosite.dat");
  EXPECT_EQ(Get("/xray/geodata/categories?file=geosite.dat&q=C")["obj"].at("items").at(0).at("entries"), 2);
  // The offset skips a.cn, while the total still counts both entries.
  EXPECT_EQ(Written(Get("/xray/geodata/entries?file=geosite.dat&code=cn&offset=1")["obj"]),
            Written(R"({"total": 2, "items": [{"kind": "full", "value": "b.cn"}]})"));
  EXPECT_EQ(Get("/xray/geodata/entries?file=geosite.dat")["msg"],
            "Something went wrong (code is required\n)");

  // Only faulty tokens are listed, so an empty array means that none was found.
  EXPECT_EQ(Object("/xray/geodata/validate", {{"tokens", "geosite:cn,,x"}}), json::array());
  EXPECT_EQ(Object("/xray/geodata/validate", {{"tokens", "geosite:cn"}, {"kind", "ip"}}).at(0).at("reason"),
            "wrongKind");
  // Empty tokens count as well: 499 commas separate 500 tokens, which is just allowed, and 500
  // commas make 501.
  EXPECT_EQ(Fault("/xray/geodata/validate", {{"tokens", std::string(499, ',')}}), "");
  EXPECT_EQ(Fault("/xray/geodata/validate", {{"tokens", std::string(500, ',')}}),
            "Something went wrong (too many tokens: over 500)");
}

TEST_ON_BOTH_ENGINES(CoreSettingsApiTest);

}  // namespace
