// The clients of the panel's own protocol servers, whose traffic goes through the core.
#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "real_core/tuic_app.h"
#include "support/ports.h"

namespace {

using namespace std::chrono_literals;

constexpr std::int64_t megabyte = 1 << 20;

class TunnelsTest : public test::RealCoreTest {
 protected:
  wiring::Wings& wings() { return Panel().Panel->Wings; }

  // Collects the traffic on demand, from the core and then from the panel's own servers, so that a
  // test can read the rows right afterwards.
  void runJobs() {
    wings().Traffic.CoreTraffic.Run();
    for (changes::ServerTraffic& servers : wings().Traffic.OwnServers) servers.Run();
  }

  ClientTraffic row(const std::string& email) {
    return db::First<ClientTraffic>(wings().Storage.Database, "WHERE email = ?", email).value();
  }

  // Runs the jobs until the client's traffic row meets the condition, for at most 20 s.
  bool becomes(const std::string& email, const std::function<bool(const ClientTraffic&)>& condition) {
    // Each pass sleeps first, then runs the jobs and reads the row anew, so the condition sees
    // what that run has stored.
    for (const Context patience = Context().WithTimeout(20s); patience.Sleep(100ms);) {
      runJobs();
      if (condition(row(email))) return true;
    }
    return false;
  }

  // TUIC runs over QUIC, which needs TLS, so the server gets the fixture's certificate and key.
  json::object addTuicInbound() {
    const json::object server{{"certificate", Certificate().CertificatePem},
                              {"private_key", Certificate().KeyPem}};
    return AddInbound("tuic", {}, server);
  }

  // Without obfuscation, so that a core can play the client.
  json::object addAmneziaWGInbound() {
    const json::object server{{"subnetIp", "10.8.1.0"}, {"subnetCidr", 24}};
    return AddInbound("amneziawg", {}, {{"server", server}});
  }

  // Reads the stored inbound, because the caller's object usually dates from before the client was
  // added and lacks his id and keys.
  json::object clientOf(const json::object& inbound, const std::string& email) {
    const json::object stored = Stored(inbound);
    for (const json::value& client : Elements(stored.at("settings"), "clients"))
      if (FindText(client, "email") == email) return client.as_object();
    throw std::invalid_argument("the inbound has no client " + email);
  }

  // The braces build the app in the caller's variable; it can't be copied or moved.
  test::TuicApp tuicApp(const json::object& inbound, const std::string& email) {
    const json::object client = clientOf(inbound, email);
    return {inbound.at("port").as_int64(), std::string(FindText(client, "id")),
            std::string(FindText(client, "password"))};
  }

  // The client comes from the stored inbound, but the port and the server's public key come from
  // the argument. After an update the caller must pass a fresh Stored(inbound), or the app would
  // knock at the old port.
  json::object wireguardOutbound(const json::object& inbound, const std::string& email) {
    const json::object client = clientOf(inbound, email);
    const json::object peer{{"endpoint", fmt::format("127.0.0.1:{}", inbound.at("port").as_int64())},
                            {"publicKey", inbound.at("settings").at("server").at("publicKey")},
                            {"preSharedKey", FindText(client, "preSharedKey")}};
    return {{"protocol", "wireguard"},
            {"settings",
             {{"secretKey", client.at("privateKey")},
              {"address", client.at("allowedIPs")},
              {"noKernelTun", true},
              {"peers", json::array{peer}}}}};
  }

  void addClient(const json::object& inbound, json::object fields) {
    Do("/clients/add", {{"client", std::move(fields)}, {"inboundIds", json::array{inbound.at("id")}}});
  }

  // Adds a client to the inbound and deletes it again, which the download must survive.
  void comeAndGoBeside(const test::SlowDownload& download, const json::object& inbound) {
    // The same process at the end means that the core took both changes without a restart.
    // Reconcile runs after each change, as adding and deleting before a single run could cancel
    // each other out.
    const auto process = CoreProcess();
    addClient(inbound, {{"email", "carl"}});
    Reconcile();
    Do("/clients/del/carl");
    Reconcile();
    EXPECT_TRUE(download.IsAlive());
    EXPECT_EQ(CoreProcess(), process);
  }
};

// Ann's fetches of 2 and 1 megabytes reach her quota of 3, while Ben has none. The result of her
// last megabyte is dropped, because the cut may come in the middle of it.
TEST_P(TunnelsTest, ATuicClientDownloadsUntilItsQuotaWhileOthersGoOn) {
  const json::object inbound = addTuicInbound();
  addClient(inbound, {{"email", "ann"}, {"totalGB", 3 * megabyte}});
  addClient(inbound, {{"email", "ben"}});
  Reconcile();
  const test::TuicApp ann = tuicApp(inbound, "ann"), ben = tuicApp(inbound, "ben");
  const test::SlowDownload ofAnn = ann.StartDownload(), ofBen = ben.StartDownload();
  ASSERT_TRUE(ofAnn.Fetch(2 * megabyte) && ofBen.Fetch(megabyte));
  // At 2 of 3 megabytes the row must already show the traffic and still be enabled, which proves
  // that the later cut comes from the quota.
  ASSERT_TRUE(becomes("ann", [](const ClientTraffic& row) { return row.Down >= 2 * megabyte; }));
  EXPECT_TRUE(row("ann").Enable);

  (void)ofAnn.Fetch(megabyte);
  ASSERT_TRUE(becomes("ann", [](const ClientTraffic& row) { return !row.Enable; }));
  // Both ways must be closed to her: the connection that was open before the cut, and a new one
  // through the app that had logged in by then.
  EXPECT_FALSE(ofAnn.Fetch(1024, 2s));
  EXPECT_TRUE(ann.IsLockedOut());
  EXPECT_TRUE(ofBen.IsAlive());

  comeAndGoBeside(ofBen, inbound);
  // No Reconcile follows this addition, so her login has to work as soon as the call returns.
  addClient(inbound, {{"email", "dora"}});
  EXPECT_TRUE(tuicApp(inbound, "dora").Download()) << "she waits for no comparison";
}

// Each ClientApp here is a core of its own with a WireGuard outbound. StartDownload already
// fetches 1024 bytes, so Ann stands slightly above 2 megabytes at the first check, still well
// below her 3.
TEST_P(TunnelsTest, AnAmneziaWGClientDownloadsUntilItsQuotaWhileOthersGoOn) {
  const json::object inbound = addAmneziaWGInbound();
  addClient(inbound, {{"email", "ann"}, {"totalGB", 3 * megabyte}});
  addClient(inbound, {{"email", "ben"}});
  Reconcile();
  const test::ClientApp ann(wireguardOutbound(inbound, "ann")), ben(wireguardOutbound(inbound, "ben"));
  const test::SlowDownload ofAnn = ann.StartDownload(), ofBen = ben.StartDownload();
  ASSERT_TRUE(ofAnn.Fetch(2 * megabyte) && ofBen.Fetch(megabyte));
  ASSERT_TRUE(becomes("ann", [](const ClientTraffic& row) { return row.Down >= 2 * megabyte; }));

  (void)ofAnn.Fetch(megabyte);
  ASSERT_TRUE(becomes("ann", [](const ClientTraffic& row) { return !row.Enable; }));
  EXPECT_FALSE(ofAnn.Fetch(1024, 2s));
  EXPECT_TRUE(ofBen.IsAlive());

  comeAndGoBeside(ofBen, inbound);
}

TEST_P(TunnelsTest, AnInboundHasTheTrafficOfItsClientsAndNoOther) {
  const json::object tuic = addTuicInbound(), amneziawg = addAmneziaWGInbound();
  addClient(tuic, {{"email", "ann"}});
  addClient(amneziawg, {{"email", "ben"}});
  Reconcile();
  // A run before any download must leave both inbounds at zero, so what they show later comes from
  // the downloads.
  runJobs();
  const auto used = [&](const json::object& inbound) {
    const json::object stored = Stored(inbound);
    return std::pair(stored.at("up").as_int64(), stored.at("down").as_int64());
  };
  for (const json::object& inbound : {tuic, amneziawg}) EXPECT_EQ(used(inbound), std::pair(0L, 0L));

  // An app that left at once would not confirm its last bytes.
  const test::TuicApp ann = tuicApp(tuic, "ann");
  const test::ClientApp ben(wireguardOutbound(amneziawg, "ben"));
  EXPECT_TRUE(ann.Download(megabyte) && ben.Download(megabyte));
  // Each inbound has one client, so its up and down must equal that client's row exactly. Traffic
  // booked on the wrong inbound, or twice, would keep the pair unequal until the wait runs out.
  for (const auto& [inbound, email] : {std::pair(tuic, "ann"), {amneziawg, "ben"}})
    EXPECT_TRUE(becomes(email, [&](const ClientTraffic& row) {
      return row.Down >= megabyte && used(inbound) == std::pair(row.Up, row.Down);
    })) << email;
}

// Both inbounds are led to the VPN by their tags, so a changed tag would lose its route if the
// rules didn't follow. Direct traffic must stay at 0 throughout.
TEST_P(TunnelsTest, ClientsKeepTheirWayWhileTheirInboundsMove) {
  const json::object tuic = addTuicInbound(), amneziawg = addAmneziaWGInbound();
  addClient(tuic, {{"email", "ann"}});
  addClient(amneziawg, {{"email", "ben"}});
  for (const json::object& inbound : {tuic, amneziawg}) LeadToVpn(FindText(inbound, "tag"));
  Reconcile();
  const auto core = CoreProcess();
  // Builds new apps from the stored inbounds in each round, since the ports may have changed since
  // the last one.
  const auto expectOneWay = [&](const char* after) {
    SCOPED_TRACE(after);
    EXPECT_TRUE(tuicApp(Stored(tuic), "ann").Download(megabyte));
    EXPECT_TRUE(test::ClientApp(wireguardOutbound(Stored(amneziawg), "ben")).Download(megabyte));
    EXPECT_EQ(DownloadedBy("direct"), 0);
  };
  // Sends the whole stored inbound back with one key replaced. The new value is worked out from
  // the inbound as it was first added.
  const auto change = [&](const char* key, const std::function<json::value(const json::object&)>& value) {
    for (const json::object& inbound : {tuic, amneziawg}) {
      json::object changed = Stored(inbound);
      changed[key] = value(inbound);
      Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), changed);
    }
  };
  expectOneWay("nothing");
  // The rounds after the new port and the new tag run before any Reconcile, so the way must hold
  // even while the core hasn't been brought up to date.
  change("port", [](auto&) { return test::FreePort(); });
  expectOneWay("another port");
  change("tag", [](const json::object& inbound) { return inbound.at("protocol"); });
  expectOneWay("another tag");
  Reconcile();
  expectOneWay("the core has followed");
  // Four rounds of two downloads at one megabyte each make 8 megabytes through the VPN; the bound
  // lies one below that.
  EXPECT_GT(DownloadedBy("vpn"), 7 * megabyte);
  EXPECT_EQ(CoreProcess(), core);
}

TEST_WITH_REAL_CORE(TunnelsTest);

}  // namespace
