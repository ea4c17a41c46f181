#include "core/config/bind_conflicts.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/descriptor.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

core::InboundConfig inbound(const char* tag, std::int64_t port, const char* listen,
                            const char* protocol = "vless", const char* settings = "{}") {
  return {.Listen = {listen}, .Port = port, .Protocol = protocol, .Settings = {settings}, .Tag = tag};
}

std::vector<std::string> texts(const std::vector<core::BindConflict>& conflicts) {
  std::vector<std::string> texts;
  for (const core::BindConflict& conflict : conflicts) texts.push_back(conflict.Text());
  return texts;
}

TEST(BindConflictsTest, NamesPairsThatTakeTheSameSocket) {
  core::InboundConfig kcp = inbound("kcp", 9443, "", "shadowsocks", R"({"network": "tcp"})");
  kcp.StreamSettings.Text = R"({"network": "kcp"})";
  core::Config config;
  config.InboundConfigs = {
      inbound("z", 8443, ""),
      inbound("b", 443, ""),
      inbound("a", 443, R"("127.0.0.1")"),
      inbound("udp", 443, "null", "hysteria"),
      inbound("socks", 8443, R"("::1")", "socks", R"({"udp": true})"),
      inbound("none", 0, ""),
      inbound("none too", 0, ""),
      kcp,
      inbound("tcp", 9443, ""),
      inbound("quic", 9443, "", "hysteria"),
  };
  EXPECT_THAT(texts(core::RawBindConflicts(config)),
              ElementsAre("inbounds \"b\" and \"a\" both bind *:443 (tcp)",
                          "inbounds \"z\" and \"socks\" both bind *:8443 (tcp)",
                          "inbounds \"kcp\" and \"quic\" both bind *:9443 (udp)"));
}

TEST(BindConflictsTest, TheCoresOtherListenersCountToo) {
  const char* conflict = R"(inbounds "metrics.listen" and "a" both bind )";
  const char* unreadable = "not an address with a port";
  const struct {
    const char* Listen;
    std::string Conflict;
    const char* Fault;
  } cases[] = {
      {"127.0.0.1:443", conflict + std::string("127.0.0.1:443 (tcp)"), ""},
      {":443", conflict + std::string("*:443 (tcp)"), ""},
      {"[::]:443", conflict + std::string("*:443 (tcp)"), ""},
      {"[::1]:443", "", ""},
      {"127.0.0.1:444", "", ""},
      {"localhost:https", "", ""},
      {"localhost:", "", ""},
      {"", "", ""},
      {"443", "", unreadable},
      {"::1:443", "", unreadable},
      {"*:443", "", unreadable},
      {"127.0.0.1:44e", "", unreadable},
      {"127.0.0.1:70000", "", unreadable},
  };
  for (const auto& [listen, text, fault] : cases) {
    const core::Config config{
        .InboundConfigs = {inbound("a", 443, R"("127.0.0.1")"), inbound("socket", 443, R"("/a.sock")")},
        .Metrics = {fmt::format(R"({{"listen": "{}"}})", listen)}};
    const std::vector<core::BindConflict> conflicts = core::RawBindConflicts(config);
    EXPECT_EQ(conflicts.empty() ? "" : conflicts.front().Text(), text) << listen;
    const Result<void> bound = core::TryBindMetrics(config, {});
    EXPECT_THAT(bound ? "" : bound.error().Text, testing::HasSubstr(fault)) << listen;
  }
}

TEST(BindConflictsTest, FindsTheSocketOfAnOldHttp3Inbound) {
  Descriptor old(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  const int on = 1;
  ::setsockopt(old.Get(), SOL_SOCKET, SO_REUSEPORT, &on, sizeof on);
  sockaddr_in place{
      .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t size = sizeof place;
  ASSERT_EQ(::bind(old.Get(), reinterpret_cast<sockaddr*>(&place), size), 0);
  ASSERT_EQ(::getsockname(old.Get(), reinterpret_cast<sockaddr*>(&place), &size), 0);

  core::InboundConfig next = inbound("next", ntohs(place.sin_port), R"("127.0.0.1")");
  next.StreamSettings = {R"({"network": "xhttp", "security": "tls", "tlsSettings": {"alpn": ["h3"]}})"};
  EXPECT_EQ(core::FindHttp3Socket(next)->Port, next.Port);
  EXPECT_TRUE(core::TryBind(next));
  old.Close();
  EXPECT_FALSE(core::FindHttp3Socket(next));
}

TEST(BindConflictsTest, ToleratesWhatTheRunningCoreLivesWith) {
  core::Config running;
  running.InboundConfigs = {inbound("old 1", 443, ""), inbound("old 2", 443, R"("0.0.0.0")")};
  core::Config next;
  next.InboundConfigs = {inbound("new 1", 443, R"("0.0.0.0")"), inbound("new 2", 443, "")};
  EXPECT_THAT(core::BindConflicts(next, &running), IsEmpty());
  EXPECT_EQ(core::BindConflicts(next, nullptr).size(), 1U);

  for (core::InboundConfig& inbound : next.InboundConfigs) {
    inbound.Protocol = "mixed";
    inbound.Settings.Text = R"({"udp": true})";  // now they share UDP too
  }
  EXPECT_EQ(core::BindConflicts(next, &running).size(), 1U);
}

}  // namespace
