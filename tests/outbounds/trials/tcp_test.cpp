/*
 * Checks the trial that merely opens TCP connections. EndpointsOf finds the servers in an
 * outbound's settings, IsOverUdp tells for which outbounds such a trial would mean nothing,
 * ConnectToAll dials a list of endpoints, and TestOverTcp makes one result of them. The
 * connections go to local sockets that accept, refuse or stay silent.
 */
#include "outbounds/trials/tcp.h"

#include <gmock/gmock.h>
#include <netinet/in.h>

#include "base/files/descriptor.h"
#include "model/protocols.h"
#include "support/json.h"
#include "support/small_server.h"

namespace outbounds {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// For texts written in the tests. Malformed JSON has no value here and throws.
json::object outbound(const std::string& text) { return ParseJsonObject(text).value(); }

TEST(TcpTrialTest, FindsTheServersOfEachProtocol) {
  const auto endpoints = [](const std::string& protocol, const std::string& settings) {
    return EndpointsOf(outbound(R"({"protocol": ")" + protocol + R"(", "settings": )" + settings + "}"));
  };
  // Members without braces, so that they fit both into an entry of a list and directly into the
  // settings.
  const std::string flat = R"("address": "a.example", "port": 443)";
  // Four entries, of which two can be used. The number 5 is no object and port 0 can't be dialled,
  // while a port given as text is accepted.
  const std::string two =
      "[{" + flat + R"(}, 5, {"address": "[::1]", "port": "8443"}, {"address": "b", "port": 0}])";
  for (const char* protocol : {"http", "SOCKS", "trojan", "shadowsocks"})
    EXPECT_THAT(endpoints(protocol, R"({"servers": )" + two + "}"),
                ElementsAre("a.example:443", "[::1]:8443"));
  for (const char* protocol : {"vless", "vmess"})
    EXPECT_THAT(endpoints(protocol, R"({"address": "c", "port": 1, "vnext": )" + two + "}"),
                ElementsAre("a.example:443", "[::1]:8443"));
  for (const char* protocol :
       {"http", "socks", "trojan", "shadowsocks", "vless", "vmess", "hysteria", "masque"})
    EXPECT_THAT(endpoints(protocol, "{" + flat + "}"), ElementsAre("a.example:443"));
  EXPECT_THAT(endpoints("wireguard", R"({"peers": [{"endpoint": "w:1"}, {"endpoint": ""}]})"),
              ElementsAre("w:1"));
  for (const char* protocol : {"amneziawg", "dns"})
    EXPECT_THAT(endpoints(protocol, "{" + flat + "}"), IsEmpty());
}

TEST(TcpTrialTest, FindsAServerOfEveryProtocolThatTheCoreDials) {
  const json::object server{{"address", "a"}, {"port", 1}};
  json::object everyForm = server;
  // The same server in every form a protocol may use. The result must be a single "a:1", so a
  // protocol has to read exactly one form and not collect them all.
  everyForm.insert({{"servers", json::array{server}},
                    {"vnext", json::array{server}},
                    {"peers", json::array{json::object{{"endpoint", "a:1"}}}}});
  // The protocols come from the model's own table, so one that is added there fails here until
  // EndpointsOf knows it.
  for (const std::string& protocol :
       ProtocolsWhere([](auto& one) { return one.HasClients() && one.OwnServer.empty(); }))
    EXPECT_THAT(EndpointsOf({{"protocol", protocol}, {"settings", everyForm}}), ElementsAre("a:1"))
        << "EndpointsOf doesn't know how " << protocol << " names its server";
}

TEST(TcpTrialTest, KnowsWhatRunsOverUdp) {
  // Names are compared without regard to case. For splitHTTP the single ALPN entry h3 means QUIC
  // and so UDP. For masque h3 may also stand beside h2, and UDP is assumed without any settings.
  for (const char* text :
       {R"({"protocol": "Hysteria"})", R"({"protocol": "wireguard"})",
        R"({"protocol": "vless", "streamSettings": {"network": "KCP"}})", R"({"protocol": "masque"})",
        R"({"protocol": "vless", "streamSettings":
            {"network": "splitHTTP", "security": "TLS", "tlsSettings": {"alpn": ["h3"]}}})",
        R"({"protocol": "masque", "streamSettings": {"tlsSettings": {"alpn": ["h2", "h3"]}}})"})
    EXPECT_TRUE(IsOverUdp(outbound(text))) << text;
  // With h3 and h2 together xhttp counts as TCP, unlike masque, which has to list h2 alone.
  for (const char* text : {R"({})", R"({"protocol": "vless", "streamSettings": {"network": "ws"}})",
                           R"({"protocol": "vless", "streamSettings":
                               {"network": "xhttp", "security": "tls", "tlsSettings": {"alpn": ["h3", "h2"]}}})",
                           R"({"protocol": "shadowsocks"})", R"({"protocol": "socks"})",
                           R"({"protocol": "masque", "streamSettings": {"tlsSettings": {"alpn": ["h2"]}}})"})
    EXPECT_FALSE(IsOverUdp(outbound(text))) << text;
}

TEST(TcpTrialTest, OneServerThatAnswersIsEnough) {
  test::SmallServer server([](test::Peer& peer) { peer.Read(1); });
  const auto run = [](const std::string& peers) {
    return TestOverTcp(
        {}, outbound(R"({"tag": "a", "protocol": "wireguard", "settings": {"peers": [)" + peers + "]}}"));
  };
  const std::string good = fmt::format(R"({{"endpoint": "127.0.0.1:{}"}})", server.Port());
  // Expects that nothing listens on port 1, so that the connection is refused at once.
  const std::string bad = R"({"endpoint": "127.0.0.1:1"})";
  const TestOutboundResult both = run(bad + "," + good);
  EXPECT_TRUE(both.Success && both.Error.empty());
  EXPECT_FALSE(both.Endpoints.at(0).Success);
  EXPECT_TRUE(both.Endpoints.at(1).Success);

  const TestOutboundResult none = run(bad + R"(, {"endpoint": "nowhere"})");
  EXPECT_FALSE(none.Success);
  // If no server answers, the error of the first one stands for the whole outbound.
  EXPECT_EQ(none.Error, none.Endpoints.at(0).Error);
  // A protocol with servers whose list is empty gets another text than one that has no endpoint to
  // test at all, as below.
  EXPECT_EQ(run("").Error, "No testable endpoint");
  EXPECT_EQ(TestOverTcp({}, outbound(R"({"protocol": "Freedom"})")).Error,
            "Outbound has no testable endpoint");
}

// The queue of a listener that accepts nobody is soon full, and then the kernel answers no more.
TEST(ConnectsTest, SilentServersDontKeepOthersFromBeingTried) {
  const Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  // The port stays 0, so the kernel picks a free one at bind, and getsockname then writes it into
  // the same structure.
  sockaddr_in address = {.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener.Get(), reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener.Get(), 0), 0);
  ASSERT_EQ(getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&address), &size), 0);
  test::SmallServer server([](test::Peer& peer) { peer.Read(1); });

  const std::string silent = fmt::format("127.0.0.1:{}", ntohs(address.sin_port));
  // Far more silent endpoints than the queue holds, placed before the two that get an answer.
  // Dialling one after the other, or in groups that wait for each other, would use up the two
  // seconds before index 300.
  std::vector<std::string> endpoints(300, silent);
  endpoints.push_back(fmt::format("localhost:{}", server.Port()));
  endpoints.push_back("127.0.0.1:1");
  const auto results = ConnectToAll(Context().WithTimeout(std::chrono::seconds(2)), endpoints);
  ASSERT_EQ(results.size(), endpoints.size());
  // The last of the silent ones is checked, since the kernel may still complete the first few
  // connections into the queue.
  EXPECT_EQ(results[299].Error, "dial tcp " + silent + ": context deadline exceeded");
  EXPECT_TRUE(results[300].Success) << results[300].Error;
  EXPECT_EQ(results[301].Error, "dial tcp 127.0.0.1:1: connect: connection refused");
}

}  // namespace
}  // namespace outbounds
