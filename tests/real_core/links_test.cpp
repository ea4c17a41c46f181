// An app that knows nothing but a share link gets through the inbound that the link was written for.
#include "core/assembly/outbound_config.h"
#include "model/links/reader.h"
#include "real_core/real_core_fixture.h"
#include "subscription/links/list.h"
#include "support/json.h"

namespace {

// Puts each case through a whole round: a Kind becomes an inbound with one client, the panel
// writes the share link of that client, the link is parsed back into an outbound, and an app that
// has only this outbound must download through it. Check runs its cases one after another against
// the same panel, so inbounds pile up during a test and a running number keeps the clients apart.
// streamOf builds the stream settings from security and network and lays the further members over
// them. One test crosses protocols with transports, the other goes through credentials and kinds
// of security.
struct Kind {
  const char* Protocol;
  const char* Security;
  const char* Network;
  // Owns its text, as some cases build it with fmt::format, while the other members point to
  // literals.
  std::string Stream = "{}";  // further members
  const char* Settings = "{}";
  const char* Client = "{}";
};

class LinksTest : public test::RealCoreTest {
 protected:
  void Check(std::initializer_list<Kind> kinds) {
    for (const Kind& kind : kinds) {
      // The number runs on over several calls of Check: four protocols with eight cases each give
      // client1 to client32, so an email finds exactly one client.
      const std::string email = fmt::format("client{}", ++clients_);
      const json::object inbound =
          AddInbound(kind.Protocol, streamOf(kind), test::Json(kind.Settings).as_object());
      AddClient(inbound, email, test::Json(kind.Client).as_object());
      Reconcile();
      auto content = Panel().Panel->Wings.Subscriptions.Collector.OfClient("127.0.0.1", email).value();
      const std::string link = subscription::SingleLinks(content).at(0);
      // The app's outbound comes from the text of the link alone, so whatever the link loses or
      // garbles shows as a failed download.
      const json::object outbound = core::OutboundForCore(ParseLink(link).value().Outbound);
      EXPECT_TRUE(test::ClientApp(outbound).Download()) << link;
    }
  }

 private:
  json::object streamOf(const Kind& kind) {
    const std::string_view security = kind.Security;
    json::object stream{{"network", kind.Network}};
    if (security == "reality") stream = Reality(kind.Network);
    if (security == "tls") {
      stream = Tls(kind.Network);
      // Hysteria runs over QUIC and speaks HTTP/3, so the protocol offered in the TLS handshake
      // has to be h3.
      if (stream.at("network") == "hysteria")
        stream.at("tlsSettings").as_object()["alpn"] = json::array{"h3"};
    }
    const json::value more = test::Json(kind.Stream);
    // Comes last and replaces whole members without merging: "tlsSettings" given here would also
    // drop the alpn set above.
    for (const auto& member : more.as_object()) stream[member.key()] = member.value();
    return stream;
  }

  int clients_ = 0;
};

const char* const vision = R"({"flow": "xtls-rprx-vision"})";
const char* const ws = R"({"wsSettings": {"path": "/ws?ed=2048", "host": "cdn.test"}})";
const char* const httpupgrade = R"({"httpupgradeSettings": {"path": "/up?ed=2048", "host": "cdn.test"}})";
const char* const grpc = R"({"grpcSettings": {"serviceName": "service", "multiMode": true}})";
const char* const xhttp = R"({"xhttpSettings": {"path": "/x", "mode": "packet-up", "xPaddingBytes": "10-20",
    "xPaddingObfsMode": true, "xPaddingKey": "pad", "xPaddingHeader": "X-Pad", "xPaddingPlacement": "header",
    "sessionIDPlacement": "query", "sessionIDKey": "s", "seqPlacement": "query", "seqKey": "n"}})";
// The padding options sit under "extra" here, and xPaddingBytes is a plain number instead of a
// range in a string.
const char* const xhttpExtra = R"({"xhttpSettings": {"path": "/x", "extra": {"xPaddingObfsMode": true,
    "xPaddingKey": "pad", "xPaddingHeader": "X-Pad", "xPaddingPlacement": "header", "xPaddingBytes": 15}}})";
const char* const kcp = R"({"kcpSettings": {"mtu": 1300, "tti": 30}, "finalmask": {"udp": [
    {"type": "mkcp-legacy", "settings": {"value": "seed"}},
    {"type": "mkcp-legacy", "settings": {"header": "wechat"}}]}})";

std::string httpHeader(const char* path) {
  // Doubled braces are literal ones for fmt. The path goes into the JSON unescaped, so it must
  // hold no quotes or backslashes.
  return fmt::format(R"({{"tcpSettings": {{"header": {{"type": "http",
      "request": {{"path": ["{}"], "headers": {{"Host": ["cdn.test"]}}}}}}}}}})",
                     path);
}

TEST_P(LinksTest, EveryTransportCarriesBytes) {
  for (const char* protocol : {"vless", "vmess", "trojan", "shadowsocks"})
    Check({{protocol, "none", "tcp"},
           {protocol, "tls", "tcp"},
           {protocol, "none", "tcp", httpHeader(protocol == std::string_view("shadowsocks") ? "/" : "/path")},
           {protocol, "tls", "ws", ws},
           {protocol, "none", "httpupgrade", httpupgrade},
           {protocol, "tls", "grpc", grpc},
           {protocol, "tls", "xhttp", xhttp},
           {protocol, "none", "kcp", kcp}});
}

TEST_P(LinksTest, EveryKindOfCredentialAndSecurityCarriesBytes) {
  const auto hysteria = [](const char* salamander) {
    return fmt::format(R"({{"hysteriaSettings": {{"version": 2}},
        "finalmask": {{"udp": [{{"type": "salamander", "settings": {}}}]}}}})",
                       salamander);
  };
  // The "{}" entries only fill places up to a later member. The odd credentials hold characters
  // that mean something in a URL: left bare, "no #uuid" would end before the #.
  Check({
      {"vless", "tls", "tcp", "{}", "{}", vision},
      {"vless", "reality", "tcp", "{}", "{}", vision},
      {"vless", "reality", "xhttp", xhttp},
      {"vless", "none", "splithttp", xhttpExtra},
      {"vless", "reality", "raw", "{}", "{}", vision},
      {"vless", "none", "tcp", "{}", "{}", R"({"id": "no #uuid"})"},
      {"trojan", "reality", "grpc", grpc, "{}", R"({"password": "a+b:c@d e"})"},
      {"shadowsocks", "none", "tcp", "{}", R"({"method": "chacha20-ietf-poly1305"})"},
      {"hysteria", "tls", "hysteria", R"({"hysteriaSettings": {"version": 2}})"},
      {"hysteria", "tls", "hysteria", hysteria(R"({"password": "a b+c"})")},
      {"hysteria", "tls", "hysteria", hysteria(R"({"password": "secret", "packetSize": "600-1200"})")},
      {"wireguard", "none", "tcp", "{}", R"({"mtu": 1380})",
       R"({"preSharedKey": "iLl5IZMGnXoSnsTcFRhR2ZrPFHZUuH2wDOvTvNlvd1Y=", "keepAlive": 25})"},
  });
}

TEST_WITH_REAL_CORE(LinksTest);

}  // namespace
