#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "support/small_server.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

class OutboundTrialsApiTest : public test::ApiTest {
 protected:
  std::string Fault(const std::string& path, const json::value& body) {
    const json::object answer = Post(path, body);
    return answer.at("success") == true ? "" : std::string(answer.at("msg").as_string());
  }
};

TEST_P(OutboundTrialsApiTest, TestsOutboundsEvenIfThePanelCannotFindThePage) {
  ASSERT_TRUE(Settings().SetString("xrayOutboundTestUrl", "http://name.invalid/"));
  const test::SmallServer server([](test::Peer&) {});
  const json::object outbound = {
      {"tag", "a"},
      {"protocol", "socks"},
      {"settings", {{"servers", {json::object{{"address", "127.0.0.1"}, {"port", server.Port()}}}}}}};
  const json::object body = {{"outbound", CompactJson(outbound)}, {"mode", "tcp"}};
  EXPECT_EQ(Post("/xray/testOutbound", body)["obj"].at("success"), true);

  const json::value results =
      Post("/xray/testOutbounds", {{"outbounds", {outbound, nullptr}}, {"mode", "tcp"}})["obj"];
  EXPECT_EQ(results.at(0).at("tag"), "a");
  EXPECT_EQ(results.at(1).at("error"), "Invalid outbound JSON");

  const std::string wrong = "Something went wrong";
  EXPECT_EQ(Fault("/xray/testOutbound", json::object()), wrong + " (outbound parameter is required\n)");
  EXPECT_EQ(Fault("/xray/testOutbounds", json::object()), wrong + " (outbounds parameter is required\n)");
  EXPECT_EQ(Fault("/xray/testOutbounds", {{"outbounds", json::array(51)}}),
            wrong + " (too many outbounds in one request (max 50))");

  ASSERT_TRUE(Settings().SetString("xrayOutboundTestUrl", "http://127.0.0.1/"));
  EXPECT_THAT(Fault("/xray/testOutbound", body), HasSubstr("private"));
}

TEST_P(OutboundTrialsApiTest, ScansForRealityTargets) {
  const json::value refused = Post("/server/scanRealityTarget", {{"target", "127.0.0.1:1"}})["obj"];
  EXPECT_EQ(refused.at("privateTarget"), true);
  const json::value allowed =
      Post("/server/scanRealityTarget", {{"target", "127.0.0.1:1"}, {"allowPrivate", true}})["obj"];
  EXPECT_THAT(allowed.at("reason").as_string().c_str(), HasSubstr("refused"));
  EXPECT_THAT(Fault("/server/scanRealityTarget", {{"target", "example.org:0"}}),
              StartsWith("Failed to scan REALITY target."));

  ASSERT_TRUE(Settings().SetString("realityScanCandidates", "127.0.0.1:5"));
  const json::value results = Post("/server/scanRealityTargets")["obj"];
  EXPECT_EQ(results.at(0).at("target"), "127.0.0.1:5");
}

TEST_ON_BOTH_ENGINES(OutboundTrialsApiTest);

}  // namespace
