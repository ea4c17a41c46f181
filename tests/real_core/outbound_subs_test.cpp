// Outbounds from a list at another server carry the traffic that a rule sends to them, and nothing in the
// list does harm.
#include <filesystem>

#include "base/encoding.h"
#include "real_core/real_core_fixture.h"
#include "subscription/links/list.h"
#include "support/http_server.h"
#include "support/json.h"

namespace {

using testing::HasSubstr;

class OutboundSubsTest : public test::RealCoreTest {
 protected:
  std::string LinkOf(const std::string& email) {
    auto content = Panel().Panel->Wings.Subscriptions.Collector.OfClient("127.0.0.1", email).value();
    return subscription::SingleLinks(content).at(0);
  }

  // Sends the client's traffic to the outbound.
  void Route(const std::string& email, const std::string& tag) {
    json::value view = test::Json(Do("/xray/").as_string());
    json::value config = view.at("xraySetting");
    json::array& rules = config.at("routing").at("rules").as_array();
    rules.insert(rules.begin(),
                 json::object{{"type", "field"}, {"user", json::array{email}}, {"outboundTag", tag}});
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  }

  bool IsRunning() { return Panel().Panel->Wings.Core.Xray.IsXrayRunning(); }
};

TEST_P(OutboundSubsTest, CarryTrafficAndDoNoHarm) {
  AddClient(AddInbound("shadowsocks"), "ann");
  const test::ClientApp bob(AddClient(AddInbound("shadowsocks"), "bob"));
  const std::string stolen = BinFolder() + "/stolen", id = "b831381d-6324-4d53-ad4f-8cda48b30811";
  const auto hostile = [&](const std::string& extra) {
    return fmt::format("vless://{}@a.example:443?security=tls&type=xhttp&extra={}#hostile\n", id,
                       UrlEncode(extra));
  };
  test::HttpServer lists;
  const std::string deep = std::string(30, '[') + std::string(30, ']');
  lists.Serve("/list",
              LinkOf("ann") + "\n" +
                  hostile(R"({"downloadSettings": {"security": "tls", "tlsSettings": )"
                          R"({"maſterKeyLog": ")" +
                          stolen + R"("}}})") +
                  hostile(R"({"downloadSettings": {"security": "tls", "tlsSettings": {"certificates": )"
                          R"([{"certificateFile": "/dev/ptmx", "keyFile": "/dev/ptmx"}]}}})") +
                  hostile(R"({"x": )" + deep + "}") +
                  "wg://yAnz5TF%2BlXXJte14tji3zlMNq%2Bhd2rYUIgJBgB3fBmk%3D@a.example:51820?publickey="
                  "bmXOC%2BF1FxEMF9dyiK2H5%2F1SUtzH0JuVo51h2wPfgyo%3D#tunnel\n" +
                  "ss://" + Base64Encode("2022-blake3-aes-128-gcm:short") + "@a.example:443#bad\n" +
                  fmt::format("vless://{}@198.51.100.1:80?type=quic#gone\n", id));
  const std::string url = lists.Url("/list");
  const json::value subscription =
      Do("/xray/outbound-subs", {{"url", url}, {"allowPrivate", true}, {"tagPrefix", "list"}});
  const std::string own = fmt::format("/xray/outbound-subs/{}", subscription.at("id").as_int64());
  const json::value outbounds = Do(own + "/refresh");
  const std::string tag(outbounds.at(0).at("tag").as_string());
  EXPECT_THAT(tag, HasSubstr("ann"));
  EXPECT_THAT(CompactJson(outbounds), testing::Not(HasSubstr("list-bad")));
  EXPECT_THAT(CompactJson(outbounds), HasSubstr("list-tunnel"));

  Route("bob", tag);
  Reconcile();
  EXPECT_TRUE(bob.Download());
  EXPECT_TRUE(IsRunning());
  EXPECT_FALSE(std::filesystem::exists(stolen));
  RestartPanel();  // nothing that is stored keeps the core from starting
  EXPECT_TRUE(IsRunning());
  EXPECT_TRUE(bob.Download());

  Do(own + "/del");
  Reconcile();
  EXPECT_TRUE(bob.IsLockedOut());  // it was that outbound, and no other
}

TEST_WITH_REAL_CORE(OutboundSubsTest);

}  // namespace
