// One client's connections end, on every kind of inbound, and those of another behind the same address go on.
#include "base/files/files.h"
#include "core/program/executable.h"
#include "real_core/real_core_fixture.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;

// Keeps downloads running through real apps, makes one client leave or one inbound disappear, and
// checks that exactly those downloads end. A test takes the door of an inbound from the running
// configuration, disables the client and asks for the end of his connections at that door. A
// bystander's download must survive, in most tests while he uses the same loopback address. Other
// tests switch clients off and on, or change where the core writes its logs, since neither may get
// in the way of ending connections or making new ones.
class ConnectionsTest : public test::RealCoreTest {
 protected:
  // Reconciles first, because a new inbound needn't be in the running configuration yet, and the
  // search would then find nothing to take the door from.
  core::Door DoorOf(const json::object& inbound) {
    Reconcile();
    return core::DoorOf(*core::FindInbound(*CoreProcess()->GetConfig(), FindText(inbound, "tag")));
  }

  // Disables the client and ends its connections.
  void CutOff(const std::string& email, const core::Door& door) {
    // The disabling comes first, or the app could simply connect again after the end.
    Do("/clients/bulkDisable", {{"emails", json::array{email}}});
    // What comes back are those whose connections couldn't be ended, so it has to be empty.
    EXPECT_THAT(CoreProcess()->GetConnections()->End(std::vector<core::Leaver>{{email, door}}), IsEmpty());
  }

  json::object OverHttp3() {
    json::object stream = Tls("xhttp");
    // With h3 as the only protocol on offer, XHTTP runs over QUIC and therefore UDP, where there
    // is no TCP connection per client to close.
    stream["tlsSettings"].as_object()["alpn"] = json::array{"h3"};
    return stream;
  }
};

TEST_P(ConnectionsTest, OnlyTheOneWhoLeavesIsCutOff) {
  const auto plain = [](const char* network) { return json::object{{"network", network}}; };
  // A row names only what differs from a plain inbound. Stream and settings go to the inbound, the
  // client's fields to both clients on it.
  const struct {
    const char* Protocol;
    json::object Stream = {};
    json::object Settings = {};
    json::object Client = {};
    bool HasMux = false;
  } kinds[] = {
      {"vless"},
      {"vless", {}, {}, {}, true},
      {"vless", plain("ws")},
      {"vless", plain("httpupgrade")},
      {"vless", plain("grpc")},
      {"vless", plain("xhttp")},
      {"vless", Tls(), {}, {{"flow", "xtls-rprx-vision"}}},
      {"vless", Tls("xhttp")},
      {"vless", Reality(), {}, {{"flow", "xtls-rprx-vision"}}},
      {"vmess", Tls("ws")},
      {"trojan", Tls("grpc")},
      {"shadowsocks"},
      {"shadowsocks", {}, {{"method", "chacha20-ietf-poly1305"}}},
      {"hysteria"},
      {"vless", OverHttp3()},
      {"vless", plain("kcp")},
      {"wireguard"},
  };
  const auto process = CoreProcess();
  // If the connections can't be ended on this machine at all, each kind would fail for the same
  // reason, so the test stops with that reason.
  ASSERT_EQ(process->GetConnections()->Obstacle(), "");
  int count = 0;
  for (const auto& kind : kinds) {
    const json::object inbound = AddInbound(kind.Protocol, kind.Stream, kind.Settings);
    SCOPED_TRACE(fmt::format("{} {} {}", kind.Protocol, kind.HasMux ? "mux" : "", CompactJson(kind.Stream)));
    // Numbered, as the clients of earlier kinds are still there: ann1 and bob1, ann2 and bob2.
    const std::string ann = fmt::format("ann{}", ++count);
    json::object outbound = AddClient(inbound, ann, kind.Client);
    json::object other = AddClient(inbound, fmt::format("bob{}", count), kind.Client);
    // Up to eight streams share a connection, so both of the leaver's downloads fit into one. Both
    // clients get the setting, so the one who stays is tried under the same conditions.
    if (kind.HasMux) outbound["mux"] = other["mux"] = {{"enabled", true}, {"concurrency", 8}};
    // Fetched before the downloads start, since it reconciles, and what ends them should be the
    // cut-off alone.
    const core::Door door = DoorOf(inbound);
    const test::ClientApp leaving(outbound);
    const test::ClientApp staying(other);
    const test::SlowDownload ending = leaving.StartDownload();
    // A second one, because ending only the first connection that is found wouldn't be enough.
    const test::SlowDownload second = leaving.StartDownload();
    const test::SlowDownload going = staying.StartDownload();
    CutOff(ann, door);
    EXPECT_TRUE(Ends(ending));
    EXPECT_TRUE(Ends(second));
    EXPECT_TRUE(leaving.IsLockedOut());
    EXPECT_TRUE(going.IsAlive());
    // Besides his running download he must be able to open new connections, so the inbound itself
    // still works.
    EXPECT_TRUE(staying.Download());
  }
  // The same process as before all the kinds. A restart would have ended everybody's connections,
  // and this shows that none was needed.
  EXPECT_EQ(CoreProcess(), process);
}

// The app lives through all the changes, so whatever it keeps of its old connection must not stop
// it from coming back.
TEST_P(ConnectionsTest, WhoIsSwitchedOnAgainGoesOnWithTheSameApp) {
  for (const std::string protocol : {"vless", "hysteria"}) {
    const test::ClientApp app(AddClient(AddInbound(protocol), protocol));
    EXPECT_TRUE(app.Download());
    Do("/clients/bulkDisable", {{"emails", json::array{protocol}}});
    Reconcile();
    EXPECT_TRUE(app.IsLockedOut());
    Do("/clients/bulkEnable", {{"emails", json::array{protocol}}});
    Reconcile();
    EXPECT_TRUE(app.Download()) << protocol;
    Do("/clients/bulkDisable", {{"emails", json::array{protocol}}});
    Reconcile();
    // No reconciling in between, so the core may get both changes at once. Only the last state
    // counts.
    for (const char* action : {"/clients/bulkEnable", "/clients/bulkDisable"})
      Do(action, {{"emails", json::array{protocol}}});
    Reconcile();
    EXPECT_TRUE(app.IsLockedOut()) << protocol << " was on for a moment only";
  }
}

// One bystander on an inbound of his own lasts through all the rounds, so his download would also
// show a restart of the core in any of them.
TEST_P(ConnectionsTest, ARemovedInboundTakesItsConnectionsAlong) {
  const test::ClientApp bystander(AddClient(AddInbound("vless"), "bystander"));
  const test::SlowDownload going = bystander.StartDownload();
  int count = 0;
  for (const auto& [protocol, stream] :
       std::vector<std::pair<const char*, json::object>>{{"vless", {}},
                                                         {"vless", {{"network", "ws"}}},
                                                         {"vless", {{"network", "xhttp"}}},
                                                         {"vless", {{"network", "kcp"}}},
                                                         {"vless", OverHttp3()},
                                                         {"shadowsocks", {}},
                                                         {"hysteria", {}}}) {
    const json::object inbound = AddInbound(protocol, stream);
    SCOPED_TRACE(fmt::format("{} {}", protocol, CompactJson(stream)));
    const test::ClientApp app(AddClient(inbound, fmt::format("ann{}", ++count)));
    const test::SlowDownload ending = app.StartDownload();
    // The client isn't disabled first. His connections have to end because the inbound is gone.
    Do(fmt::format("/inbounds/del/{}", inbound.at("id").as_int64()));
    Reconcile();
    EXPECT_TRUE(Ends(ending));
    EXPECT_TRUE(going.IsAlive());
  }
}

// The core takes the client's address from a header here, so the address it knows him by isn't the
// one on his socket. He can't be picked out by it, so his whole inbound ends. The bystander is
// therefore on another one.
TEST_P(ConnectionsTest, BehindAProxyThatTellsHisAddressHisInboundEnds) {
  const json::object inbound =
      AddInbound("vless", {{"network", "ws"}, {"sockopt", {{"trustedXForwardedFor", json::array{"X-Cdn"}}}}});
  json::object outbound = AddClient(inbound, "ann");
  // The first header names an address, and the second is the one whose presence makes the core
  // believe it.
  outbound["streamSettings"].as_object()["wsSettings"] = {
      {"headers", {{"X-Forwarded-For", "198.51.100.7"}, {"X-Cdn", "1"}}}};
  const test::ClientApp ann(outbound);
  const test::ClientApp bystander(AddClient(AddInbound("vless"), "bystander"));
  const core::Door door = DoorOf(inbound);
  const test::SlowDownload ending = ann.StartDownload();
  const test::SlowDownload going = bystander.StartDownload();
  CutOff("ann", door);
  EXPECT_TRUE(Ends(ending));
  EXPECT_TRUE(going.IsAlive());
}

TEST_P(ConnectionsTest, TheOperatorsLogsLookAsTheCoreWouldWriteThem) {
  const test::ClientApp ann(AddClient(AddInbound("vless"), "ann"));
  const std::string access = Panel().Environment.GetLogFolder() + "/access.log";
  const std::string errors = Panel().Environment.GetLogFolder() + "/error.log";
  store::Settings& settings = Panel().Panel->Wings.Storage.Settings;
  json::value config = ParseJson(settings.GetXrayConfigTemplate().value()).value();
  // Replaces the whole section. With half masking the core writes only the first two parts of an
  // IPv4 address, which is too little to find a connection by.
  config.at("log") = {{"access", access}, {"error", errors}, {"maskAddress", "half"}, {"loglevel", "info"}};
  ASSERT_TRUE(settings.SetString("xrayTemplateConfig", CompactJson(config)));
  // The template was written straight to the settings, so the core learns of it only through this
  // restart. Ann's app outlives it and connects again.
  ASSERT_TRUE(Panel().Panel->Wings.Core.Xray.RestartXray(core::Force::Yes));
  EXPECT_EQ(core::GetAccessLogPath(Panel().Environment).value(), access);

  const test::SlowDownload download = ann.StartDownload();
  // Shared by both logs, so together they are waited for thirty seconds at most.
  const Context patience = Context().WithTimeout(30s);
  // Reads until the target of the download appears, as the core may write it a little later. When
  // patience ends it gives back what is there, so that a failing check shows it.
  const auto contentOf = [&](const std::string& path) {
    std::string text;
    while (!(text = ReadFile(path).value_or("")).contains("192.0.") && patience.Sleep(50ms)) continue;
    return text;
  };
  EXPECT_THAT(contentOf(access), AllOf(HasSubstr(" from 127.0.*.*:"), HasSubstr(" accepted tcp:192.0.*.*:"),
                                       HasSubstr("email: ann\n")));
  // The core's own messages must be masked too, for the client's address as well as for the
  // target's.
  EXPECT_THAT(contentOf(errors), Not(AnyOf(HasSubstr("127.0.0.1"), HasSubstr("192.0.2.1"))));

  // A copy, so that the reference to the inbound below stays valid whatever happens to the
  // process's own configuration.
  const core::Config running = *CoreProcess()->GetConfig();
  const core::InboundConfig& inbound = running.InboundConfigs.back();
  // Nobody disables her here. What is tried is whether her connection can be found although the
  // operator's logs hide her address.
  EXPECT_THAT(CoreProcess()->GetConnections()->End(std::vector<core::Leaver>{{"ann", core::DoorOf(inbound)}}),
              IsEmpty());
  EXPECT_TRUE(Ends(download));
}

TEST_P(ConnectionsTest, LogsThatCannotBeWrittenKeepNobodyOut) {
  const test::ClientApp ann(AddClient(AddInbound("vless"), "ann"));
  store::Settings& settings = Panel().Panel->Wings.Storage.Settings;
  json::value config = ParseJson(settings.GetXrayConfigTemplate().value()).value();
  config.at("log") = {{"access", "access.log"}, {"error", "error.log"}};
  ASSERT_TRUE(settings.SetString("xrayTemplateConfig", CompactJson(config)));
  // A folder under the name of the log makes it impossible to open it as a file.
  for (const char* name : {"/access.log", "/error.log"})
    ASSERT_TRUE(MakeFolder(Panel().Environment.GetLogFolder() + name));
  core::XrayService& xray = Panel().Panel->Wings.Core.Xray;
  // Once the core is restarted while it runs and once from a standstill, since the first round
  // ends by stopping it.
  for (const bool wasRunning : {true, false}) {
    EXPECT_TRUE(xray.RestartXray(core::Force::Yes)) << wasRunning;
    EXPECT_TRUE(ann.Download());
    ASSERT_TRUE(xray.StopXray());
  }
}

TEST_WITH_REAL_CORE(ConnectionsTest);

}  // namespace
