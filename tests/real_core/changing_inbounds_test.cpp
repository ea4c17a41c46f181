// A client who connects without a pause, in several ways, while the operator changes his inbounds.
#include "base/files/files.h"
#include "base/json/json_members.h"
#include "core/assembly/outbound_config.h"
#include "model/links/reader.h"
#include "real_core/real_core_fixture.h"
#include "subscription/links/list.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

constexpr auto pace = std::chrono::milliseconds(50);

// The client has one inbound of this kind, and a stranger has another.
struct Kind {
  std::string Protocol;
  const char* Way;  // see LeadToVpn
  json::object Stream = {};
  json::object Settings = {};
  json::object Strangers = {};  // settings, too

  std::string Email() const { return Protocol + "-client"; }
};

class ChangingInboundsTest : public test::RealCoreTest {
 protected:
  void Change(const json::object& inbound, const char* key, const json::value& value) {
    json::object edited = Stored(inbound);
    edited[key] = value;
    Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
  }

  // Deletes the inbound, and makes one like it in its place.
  json::object MakeAnew(const Kind& kind, const json::object& inbound) {
    json::object form = Stored(inbound);
    const json::value tag = form.at("tag"), id = form.at("id");
    Do(fmt::format("/inbounds/del/{}", id.as_int64()));
    LeadToVpn(tag.as_string(), kind.Way);
    for (const char* key : {"id", "tag", "up", "down", "clientStats"}) form.erase(key);
    if (json::object* settings = FindObject(form, "settings"); settings->contains("clients"))
      (*settings)["clients"] = json::array();
    const json::object next = Do("/inbounds/add", form).as_object();
    EXPECT_EQ(next.at("tag"), tag);
    Admit(kind, next);
    return next;
  }

  void Admit(const Kind& kind, const json::object& inbound) {
    if (kind.Protocol == "mixed") return;
    if (!std::exchange(isKnown_[kind.Protocol], true)) AddClient(inbound, kind.Email());
    else Do(fmt::format("/clients/{}/attach", kind.Email()), {{"inboundIds", json::array{inbound.at("id")}}});
  }

  // Returns what an app makes of the profile that the client would fetch now.
  json::object Profile(const Kind& kind, const json::object& inbound) {
    if (kind.Protocol == "mixed") {
      const json::object stored = Stored(inbound);
      const json::value& account = stored.at("settings").at("accounts").at(0);
      return {{"protocol", "socks"},
              {"settings",
               {{"address", "127.0.0.1"},
                {"port", stored.at("port")},
                {"user", account.at("user")},
                {"pass", account.at("pass")}}}};
    }
    auto content = Panel().Panel->Wings.Subscriptions.Collector.OfClient("127.0.0.1", kind.Email()).value();
    return core::OutboundForCore(ParseLink(subscription::SingleLinks(content).at(0)).value().Outbound);
  }

  void RenewCertificate() {
    const net::KeyPair renewed = net::SelfSigned({"renewed.test"}).value();
    EXPECT_TRUE(WriteFile(BinFolder() + "/key.pem", renewed.KeyPem));
    EXPECT_TRUE(WriteFile(BinFolder() + "/cert.pem", renewed.CertificatePem));
    Panel().Panel->Wings.Changes.Inbounds.FollowCertificates();
  }

 private:
  std::map<std::string, bool> isKnown_;  // by protocol
};

json::object accountOf(const char* user) {
  return {{"auth", "password"}, {"accounts", json::array{json::object{{"user", user}, {"pass", "p"}}}}};
}

// The app finds the door as soon as it opens, on whatever port.
json::object at(json::object outbound, const json::value& port) {
  json::object& settings = outbound.at("settings").as_object();
  for (const char* list : {"vnext", "servers"})
    if (json::array* servers = FindArray(settings, list)) servers->at(0).as_object()["port"] = port;
  if (settings.contains("port")) settings["port"] = port;
  return outbound;
}

TEST_P(ChangingInboundsTest, AClientIsNeitherRefusedNorLedAstrayNorPaidForByOthers) {
  const auto core = CoreProcess();
  const Kind kinds[] = {{"vless", "outboundTag"},
                        {"shadowsocks", "balancerTag"},
                        {"trojan", "balancerTag", Tls()},
                        {"mixed", "outboundTag", {}, accountOf("ann"), accountOf("eve")}};
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(kind.Protocol);
    json::object his = AddInbound(kind.Protocol, kind.Stream, kind.Settings);
    const json::object strangers = AddInbound(kind.Protocol, kind.Stream, kind.Strangers);
    const json::value ports[] = {his.at("port"), strangers.at("port")};
    LeadToVpn(FindText(his, "tag"), kind.Way);
    Admit(kind, his);
    Reconcile();
    const auto expectServed = [&](const char* after) {
      Reconcile();
      EXPECT_TRUE(test::ClientApp(Profile(kind, his)).Download()) << "after " << after;
    };
    expectServed("nothing");

    std::list<std::jthread> restless;
    for (const json::value& port : ports)
      restless.emplace_back([app = at(Profile(kind, his), port)](const std::stop_token& stop) {
        const test::ClientApp client(app);
        while (!stop.stop_requested() && Context().Sleep(pace)) std::ignore = client.IsLockedOut();
      });
    for (int round = 0; round < 2; ++round) {
      Change(strangers, "port", test::FreePort());
      Change(his, "port", ports[1 - round % 2]);
      Change(strangers, "port", ports[round % 2]);
      expectServed("a swap of ports");
      RenewCertificate();
      expectServed("another certificate");
      his = MakeAnew(kind, his);
      expectServed("a new inbound in place of his");
      Change(his, "tag", json::value(fmt::format("{}-{}", kind.Protocol, round)));
      Change(his, "tag", "");
      expectServed("changes of the tag");
    }
    restless.clear();
    EXPECT_EQ(DownloadedBy("direct"), 0);
    EXPECT_LT(Stored(strangers).at("down").as_int64(), 64 << 10) << "more than the answers to his knocks";
  }
  EXPECT_GT(DownloadedBy("vpn"), 1 << 20);
  EXPECT_EQ(CoreProcess(), core);
}

TEST_WITH_REAL_CORE(ChangingInboundsTest);

}  // namespace
