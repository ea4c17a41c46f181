#include "store/inbounds/ports.h"

#include "base/text/text.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/inbounds/settings.h"
#include "model/node.h"
#include "support/store_fixture.h"

namespace {

class PortConflictsTest : public test::StoreTest {
 protected:
  std::int64_t add(Inbound inbound) {
    inbound.Tag = fmt::format("tag-{}", ++inbounds);
    return db::Insert(Database(), inbound).value();
  }
  std::string conflictOf(const Inbound& inbound) {
    const store::BuiltInPorts ports{{"api", 62789, "127.0.0.1"}};
    return textOf(
        store::CheckPortConflict(Database(), inbound, SettingsWithoutClients(inbound.Settings.Text), ports));
  }
  static std::string textOf(const Result<void>& checked) { return checked ? "" : Trim(checked.error().Text); }

  int inbounds = 0;
};

Inbound at(std::int64_t port, const std::string& listen, const std::string& protocol = "vless",
           const std::string& stream = "", const std::string& settings = "") {
  return {.Listen = listen,
          .Port = port,
          .Protocol = protocol,
          .Settings = {settings},
          .StreamSettings = {stream}};
}

TEST_P(PortConflictsTest, TellWhoHasTheSocket) {
  const std::string udp = R"({"udp":true})";
  const std::string kcp = R"({"network":"kcp"})";
  const std::string v6only = R"({"sockopt":{"v6only":true}})";
  const struct {
    Inbound Stored;
    Inbound Wanted;
    std::string Conflict;  // "" for none
  } cases[] = {
      {at(1, "0.0.0.0"), at(1, "::"), "port 1 (tcp) already used by inbound 'tag-1' (#1) on *"},
      {at(2, "::1"), at(2, "0.0.0.0"), "port 2 (tcp) already used by inbound 'tag-2' (#2) on ::1"},
      {at(3, "::1"), at(3, "127.0.0.1"), ""},
      {at(4, "::", "vless", v6only), at(4, "127.0.0.1"), ""},
      {at(5, "::", "vless", v6only), at(5, "::1"), "port 5 (tcp) already used by inbound 'tag-5' (#5) on *"},
      {at(6, ""), at(6, "", "hysteria"), ""},
      {at(7, "", "vless", kcp), at(7, "", "hysteria"),
       "port 7 (udp) already used by inbound 'tag-7' (#7) on *"},
      {at(8, "", "mixed", "", udp), at(8, "", "hysteria"),
       "port 8 (udp) already used by inbound 'tag-8' (#8) on *"},
      {at(9, ""), at(62789, ""), "port 62789 (tcp) already used by inbound 'api' on 127.0.0.1"},
      {at(10, ""), at(62789, "127.0.0.2"), ""},
      {at(11, ""), at(62789, "", "hysteria"), ""},
      {at(12, "", "tuic", "", "{}"), at(64012, ""),
       "port 64012 (tcp) already used by inbound 'tag-12' (#12) on 127.0.0.1"},
      {at(13, "", "tuic", "", "{}"), at(64013, "192.0.2.10"), ""},
      {at(14, "", "amneziawg", "",
          R"({"server":{},"clients":[{"email":"ann","enable":true,"publicKey":"k","allowedIPs":["10.0.0.2"],)"
          R"("forwardedPorts":"80;443"}]})"),
       at(443, "", "hysteria"),
       "port 443 (udp) already forwarded on inbound 'tag-14' (#14) on * by its client ann"},
      {at(15, "", "amneziawg", "", R"({"server":{"kernelMode":true}})"), at(65115, ""), ""},
      {at(0, "", "tun"), at(0, "", "tun"), ""},
      {at(0, "/run/a.sock"), at(0, "", "tun"), ""},
      {at(0, "/run/b.sock"), at(0, "/run/b.sock"),
       "port 0 (tcp) already used by inbound 'tag-18' (#18) on /run/b.sock"},
      {at(19, "", "mtproto", "", R"({"routeThroughXray":true,"routeXrayPort":41000})"), at(41000, ""),
       "port 41000 (tcp) already used by inbound 'tag-19' (#19) on 127.0.0.1"},
  };
  for (const auto& [stored, wanted, conflict] : cases) {
    add(stored);
    EXPECT_EQ(conflictOf(wanted), conflict) << inbounds;
  }
  Inbound elsewhere = at(1, "");
  elsewhere.NodeID = 7;
  EXPECT_EQ(conflictOf(elsewhere), "");
}

// A relay's port is derived from the inbound's id, so two ids may get the same port.
TEST_P(PortConflictsTest, CountThePortsBehindTuicAndAmneziaWG) {
  add(at(1, "", "tuic", "", "{}"));
  Inbound far = at(2, "", "tuic", "", "{}");
  far.Id = 1001;
  EXPECT_EQ(textOf(store::CheckRelayConflict(Database(), far, nullptr)),
            "relay port 64001 (tcp) already used by inbound 'tag-1' (#1) on 127.0.0.1");
  Inbound own = at(64007, "", "tuic", "", "{}");
  own.Id = 7;
  EXPECT_EQ(
      conflictOf(own),
      "TUIC port 64007 is inbound #7's own SOCKS5 relay port on 127.0.0.1; choose a different TUIC port");
  own.Listen = "192.0.2.10";
  EXPECT_EQ(conflictOf(own), "");
  add(at(64007, "", "amneziawg", "", R"({"server":{"kernelMode":true}})"));
  EXPECT_EQ(conflictOf(own), "relay port 64007 (tcp) already used by inbound 'tag-2' (#2) on *");

  add(at(3, "", "amneziawg", "", R"({"server":{}})"));
  Inbound tunnel = at(4, "", "amneziawg", "", R"({"server":{}})");
  tunnel.Id = 3 + 435;
  EXPECT_EQ(conflictOf(tunnel), "relay port 65103 (tcp) already used by inbound 'tag-3' (#3) on 127.0.0.1");
  tunnel.Settings.Text = R"({"server":{"kernelMode":true}})";
  EXPECT_EQ(conflictOf(tunnel), "");
}

TEST_ON_BOTH_ENGINES(PortConflictsTest);

class ForwardedPortsTest : public test::StoreTest {
 protected:
  void add(Inbound inbound) {
    inbound.Tag = std::to_string(inbound.Port);
    inbound.Enable = true;
    ASSERT_TRUE(db::Insert(Database(), inbound));
  }
  std::string conflict(std::optional<std::int64_t> nodeId, const char* ports) {
    return store::FindForwardConflict(
        store::GetPortsInUse(Database(), nodeId, {{"panel", 2053}, {"api", 62789}}).value(), ports);
  }
};

TEST_P(ForwardedPortsTest, NamesWhatHoldsAPort) {
  add({.Remark = "web", .Port = 443, .Protocol = "vless"});
  add({.Port = 7000, .Protocol = "tuic", .Settings = {"{}"}});
  add({.Port = 7001, .Protocol = "amneziawg", .Settings = {R"({"server": {"kernelMode": false}})"}});
  add({.Port = 7002, .Protocol = "amneziawg", .Settings = {R"({"server": {"kernelMode": true}})"}});
  add({.Port = 8000, .Protocol = "vless", .NodeID = 3});

  EXPECT_EQ(conflict({}, "80, 8000"), "");
  EXPECT_EQ(conflict({}, ""), "");
  EXPECT_EQ(conflict({}, "2000-2050, 2053"), "the panel's own port (2053)");
  EXPECT_EQ(conflict({}, "62780-62790"), "the panel's internal port 'api' (62789)");
  EXPECT_EQ(conflict({}, "443"), "inbound 'web' (#1, port 443)");
  EXPECT_EQ(conflict({}, "7000"), "inbound '7000' (#2, port 7000)");
  EXPECT_EQ(conflict({}, "64002"), "inbound '7000' (#2)'s own SOCKS5 relay port (64002)");
  EXPECT_EQ(conflict({}, "65103"), "inbound '7001' (#3)'s own SOCKS5 relay port (65103)");
  EXPECT_EQ(conflict({}, "65104"), "");
  EXPECT_EQ(conflict({}, "1-101"), "more than 100 forwarded ports");
  EXPECT_EQ(conflict(3, "2053, 443, 62789"), "");
  EXPECT_EQ(conflict(3, "8000"), "inbound '8000' (#5, port 8000)");
}

TEST_ON_BOTH_ENGINES(ForwardedPortsTest);

}  // namespace
