// Outbounds from a list at another server carry the traffic that a rule sends to them, and nothing in the
// list does harm.
#include <filesystem>

#include "base/encoding/encoding.h"
#include "real_core/real_core_fixture.h"
#include "subscription/links/list.h"
#include "support/http_server.h"
#include "support/json.h"

namespace {

using testing::HasSubstr;

// Serves lists of outbounds from a small HTTP server and judges them by whether clients routed to
// these outbounds can download. A test takes the share link of a client of this same panel, puts
// it in a list, registers the list's URL and refreshes it, which returns the outbounds with their
// tags. Route then writes a rule for a client into the core's settings, and Reconcile has to
// follow before downloads are judged. Traffic sent to such an outbound thus comes back to the
// server as that of the client in the link.
class OutboundSubsTest : public test::RealCoreTest {
 protected:
  std::string LinkOf(const std::string& email) {
    auto content = Panel().Panel->Wings.Subscriptions.Collector.OfClient("127.0.0.1", email).value();
    return subscription::SingleLinks(content).at(0);
  }

  // Sends the client's traffic to the outbound, or to a balancer of the outbounds whose tags begin so.
  void Route(const std::string& email, const std::string& tag, bool balances = false) {
    // The answer is a string that holds JSON, so it is parsed a second time.
    json::value view = test::Json(Do("/xray/").as_string());
    json::value config = view.at("xraySetting");
    json::object& routing = config.at("routing").as_object();
    json::array& rules = routing.at("rules").as_array();
    // The core takes the first rule that matches, so the new one goes in front of those already
    // there, earlier ones for the same client included.
    rules.insert(rules.begin(), json::object{{"type", "field"},
                                             {"user", json::array{email}},
                                             {balances ? "balancerTag" : "outboundTag", tag}});
    // Overwrites the whole list, so only the balancer of the latest such call exists. Its tag is
    // also the prefix it selects by: "list" takes each outbound whose tag begins with "list".
    if (balances) routing["balancers"] = {{{"tag", tag}, {"selector", json::array{tag}}}};
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  }

  bool IsRunning() { return Panel().Panel->Wings.Core.Xray.IsXrayRunning(); }
};

TEST_P(OutboundSubsTest, CarryTrafficAndDoNoHarm) {
  AddClient(AddInbound("shadowsocks"), "ann");
  const test::ClientApp bob(AddClient(AddInbound("shadowsocks"), "bob"));
  const std::string stolen = BinFolder() + "/stolen", id = "b831381d-6324-4d53-ad4f-8cda48b30811";
  const auto hostile = [&](const std::string& extra) {
    // The extra is JSON inside a query parameter and has to be escaped, or its & and # would end
    // it early.
    return fmt::format("vless://{}@a.example:443?security=tls&type=xhttp&extra={}#hostile\n", id,
                       UrlEncode(extra));
  };
  test::HttpServer lists;
  const std::string deep = std::string(30, '[') + std::string(30, ']');
  // Only ann's link, the first, has to work. In "maſterKeyLog" the letter ſ folds to s, so a
  // reader that ignores case can take it for masterKeyLog, which names a file for the core to
  // write TLS keys to. The next entries name a terminal device as certificate and nest 30 arrays.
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
  // The outbounds come in the order of the list, so the first is the one made from ann's link.
  const std::string tag(outbounds.at(0).at("tag").as_string());
  EXPECT_THAT(tag, HasSubstr("ann"));
  // This cipher needs a key of 16 bytes in Base64, which "short" is not, so the entry must be
  // dropped while the others stay.
  EXPECT_THAT(CompactJson(outbounds), testing::Not(HasSubstr("list-bad")));
  EXPECT_THAT(CompactJson(outbounds), HasSubstr("list-tunnel"));

  Route("bob", tag);
  Reconcile();
  EXPECT_TRUE(bob.Download());
  EXPECT_TRUE(IsRunning());
  // The core has run with the list by now, so the file would exist if the key log had got into its
  // config.
  EXPECT_FALSE(std::filesystem::exists(stolen));
  RestartPanel();  // nothing that is stored keeps the core from starting
  EXPECT_TRUE(IsRunning());
  EXPECT_TRUE(bob.Download());

  Do(own + "/del");
  Reconcile();
  EXPECT_TRUE(bob.IsLockedOut());  // it was that outbound, and no other
}

TEST_P(OutboundSubsTest, TheFirstOutboundChangesUnderOpenConnections) {
  // REALITY takes short ids of up to 16 hex digits. The inbound gets the first two, so a link with
  // the third one is turned away.
  const std::string first = "a1b2c3d4", second = "a1b2c3d4e5f60718", wrong = "ffff";
  json::object reality = Reality();
  reality.at("realitySettings").at("shortIds") = json::array{first, second};
  AddClient(AddInbound("vless", reality), "ann");
  const json::object inbound = AddInbound("shadowsocks");
  const test::ClientApp bob(AddClient(inbound, "bob"));  // leaves by the first outbound
  const test::ClientApp carl(AddClient(inbound, "carl")), dan(AddClient(inbound, "dan"));
  // The list's outbound leads to ann's inbound and will stand first. Without a rule of her own,
  // her traffic would leave by it again and go round in a circle.
  for (const char* email : {"ann", "dan"}) Route(email, "direct");
  Route("carl", "list", true);

  test::HttpServer lists;
  const auto serve = [&](const std::string& shortId) {
    const std::string link = LinkOf("ann");
    const std::size_t at = link.find("sid=") + 4;
    // Puts the short id between "sid=" and the next &: "sid=a1b2c3d4&" becomes "sid=ffff&". The
    // link must have a parameter after sid, as substr throws if no & is found.
    lists.Serve("/list", link.substr(0, at) + shortId + link.substr(link.find('&', at)));
  };
  const json::value subscription =
      Do("/xray/outbound-subs",
         {{"url", lists.Url("/list")}, {"allowPrivate", true}, {"prepend", true}, {"tagPrefix", "list"}});
  const std::string own = fmt::format("/xray/outbound-subs/{}", subscription.at("id").as_int64());
  const auto change = [&](const std::string& shortId) {
    serve(shortId);
    const std::string tag(Do(own + "/refresh").at(0).at("tag").as_string());
    Reconcile();
    return tag;
  };
  const std::string tag = change(first);
  // Both start before the outbound is replaced, one through it and one past it.
  const test::SlowDownload open = bob.StartDownload(), direct = dan.StartDownload();
  auto process = CoreProcess();

  // With the wrong id new connections must fail, which shows that the core has really taken the
  // new outbound and does not go on with the old one.
  change(wrong);
  EXPECT_TRUE(bob.IsLockedOut());
  EXPECT_TRUE(carl.IsLockedOut());
  EXPECT_TRUE(dan.Download());
  change(second);
  EXPECT_TRUE(bob.Download());
  EXPECT_TRUE(carl.Download());
  // By now the outbound has been replaced twice under this connection.
  EXPECT_TRUE(open.IsAlive());
  EXPECT_TRUE(direct.IsAlive());
  EXPECT_EQ(CoreProcess(), process);

  Do("/setting/update", {{"panelOutbound", tag}});
  Reconcile();
  // Taken anew, so that only the changes of the list are held against it and not the change of the
  // setting.
  process = CoreProcess();
  for (const std::string& shortId : {first, second}) change(shortId);  // now fetched through that outbound
  EXPECT_TRUE(bob.Download());
  EXPECT_EQ(CoreProcess(), process);
}

TEST_P(OutboundSubsTest, AListMayContainThisServer) {
  const json::object inbound = AddInbound("shadowsocks");
  const test::ClientApp ann(AddClient(inbound, "ann")), bob(AddClient(inbound, "bob"));
  test::HttpServer lists;
  lists.Serve("/list", LinkOf("ann"));
  const json::value subscription =
      Do("/xray/outbound-subs", {{"url", lists.Url("/list")}, {"allowPrivate", true}, {"tagPrefix", "list"}});
  const json::value outbounds =
      Do(fmt::format("/xray/outbound-subs/{}/refresh", subscription.at("id").as_int64()));
  const std::string tag(outbounds.at(0).at("tag").as_string());
  // Asks for the health at each call, since it differs before and after Reconcile.
  const auto leftOut = [&] { return Panel().Panel->Wings.Core.Xray.GetHealth().LeftOutOutbounds; };

  Route("bob", tag);
  Reconcile();
  EXPECT_TRUE(bob.Download());  // as ann, who leaves directly
  EXPECT_THAT(leftOut(), testing::IsEmpty());

  // Her traffic would go to the balancer, from there to the outbound that logs in as ann, and so
  // to the balancer again.
  Route("ann", "list", true);  // and so does her traffic when it comes back
  Reconcile();
  // Stops the test if the list is empty, as front() would then be undefined.
  ASSERT_THAT(leftOut(), testing::SizeIs(1));
  EXPECT_EQ(leftOut().front().Tag, tag);
  EXPECT_TRUE(ann.Download());  // by the default route, as the balancer has no outbound
  // His rule names the outbound itself, so when that is left out there is no default route for
  // him.
  EXPECT_TRUE(bob.IsLockedOut());
}

TEST_WITH_REAL_CORE(OutboundSubsTest);

}  // namespace
