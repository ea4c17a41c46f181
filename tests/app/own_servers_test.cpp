// Each protocol of the table that one of the panel's own servers speaks, on a whole panel. A new one is in
// these tests by itself.
#include <filesystem>

#include <gmock/gmock.h>

#include "app/core_panel_fixture.h"
#include "core/config/bind_conflicts.h"
#include "model/protocols.h"
#include "net/certificates.h"
#include "net/listen_trial.h"
#include "store/inbounds/rows.h"
#include "support/ports.h"

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Field;
using testing::StartsWith;

// Where the defaults don't do.
json::object settingsOf(std::string_view protocol) {
  if (protocol == "amneziawg") return {{"server", {{"subnetIp", "10.8.1.0"}}}};
  if (protocol != "tuic") return {};
  // This server needs a certificate of its own, so a new self-signed pair is made for each call.
  const net::KeyPair pair = net::SelfSigned({"a.test"}).value();
  return {{"certificate", pair.CertificatePem}, {"private_key", pair.KeyPem}};
}

// An inbound as the test added it. The form is kept so that it can be sent again, and the port is
// picked when the object is made, so each has its own.
struct Served {
  std::string Protocol;
  std::int64_t Id = 0;
  std::string Tag;
  json::object Form;
  std::int64_t Port = test::FreePort();

  // Whether a server has the port.
  bool IsServed() const {
    // Tries to take the port itself: if that works, nobody serves it. This shows that the port is
    // held, not that the right protocol is spoken there. The address is JSON text, hence the
    // quotes inside.
    return !core::TryBind({.Listen = {R"("127.0.0.1")"}, .Port = Port, .Protocol = Protocol});
  }
};

class OwnServersTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    // If the base has skipped the test, panel stays null and no test body runs.
    if (!IsSkipped()) panel = &StartPanel(On(GetParam()));
  }

  wiring::Wings& wings() const { return panel->Panel->Wings; }

  // A refusal is noted as a failure, but the test goes on with the answer it got.
  json::object succeed(const std::string& path, const json::object& body) const {
    json::object answer = panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer;
  }

  // Adds an inbound of each protocol, with a client.
  std::vector<Served> serveAll() const {
    std::vector<Served> all;
    // The protocols come from the table, which is how a new one gets into the tests without a
    // change here.
    for (const std::string& protocol : ProtocolsWhere([](auto& one) { return !one.OwnServer.empty(); })) {
      // The reference holds only until the next element is added, so it isn't used beyond this
      // round.
      Served& served = all.emplace_back(Served{.Protocol = protocol});
      json::object settings = settingsOf(protocol);
      settings["clients"] = json::array();
      served.Form = {{"enable", true},
                     {"listen", "127.0.0.1"},
                     {"port", served.Port},
                     {"protocol", protocol},
                     {"settings", settings}};
      const json::object added = succeed("/inbounds/add", served.Form);
      served.Id = added.at("obj").at("id").to_number<std::int64_t>();
      served.Tag = FindText(added.at("obj"), "tag");
      succeed("/clients/add",
              {{"client", {{"email", protocol}, {"enable", true}}}, {"inboundIds", json::array{served.Id}}});
      // Read back after the client was added. The form sent above has an empty list of clients,
      // and an update with it would not describe the inbound as it is now.
      served.Form["settings"] = store::GetInbound(wings().Storage.Database, served.Id)->Settings.Text;
      EXPECT_TRUE(served.IsServed()) << protocol << ": is its server in wiring::Servers::All?";
    }
    return all;
  }

  // Only in the table, so its server doesn't know yet.
  void movePort(const Served& served, std::int64_t port) const {
    EXPECT_TRUE(
        wings().Storage.Database.Execute("UPDATE inbounds SET port = ? WHERE id = ?", port, served.Id));
  }

  // Does at once what the jobs do, so that a change made only in the table reaches the servers
  // without a wait.
  void runJobs() const {
    for (changes::ServerTraffic& servers : wings().Traffic.OwnServers) servers.Run();
  }

  // The inbounds that the current status names as not served, by tag.
  core::RefusedInbounds unserved() const { return wings().Host.Monitor.CurrentStatus().Xray.LeftOut; }

  test::RunningPanel* panel = nullptr;
};

TEST_P(OwnServersTest, FollowTheirInbounds) {
  for (const Served& served : serveAll()) {
    SCOPED_TRACE(served.Protocol);
    const std::string path = std::to_string(served.Id);
    succeed("/inbounds/setEnable/" + path, {{"enable", false}});
    EXPECT_FALSE(served.IsServed());
    succeed("/inbounds/setEnable/" + path, {{"enable", true}});
    EXPECT_TRUE(served.IsServed());
    // The table now has another port than the server. For the update, the form's port is therefore
    // a new one that is already in use, namely by the inbound's own server, and this must not be
    // taken for a conflict.
    movePort(served, test::FreePort());
    succeed("/inbounds/update/" + path, served.Form);  // its server still has this port
    EXPECT_TRUE(served.IsServed());
    succeed("/inbounds/del/" + path, {});
    EXPECT_FALSE(served.IsServed());
  }
}

TEST_P(OwnServersTest, TheStatusNamesWhatTheyCannotServe) {
  // Both stay until the test ends, so a server that is moved to this port can't open it.
  const net::ReservedPort taken = net::ReservedPort::Take().value();
  const auto listener = web::Listener::Open("127.0.0.1", static_cast<std::uint16_t>(taken.Number())).value();
  for (const Served& served : serveAll()) {
    const auto isNamed = Contains(Field(&core::RefusedPart::Tag, served.Tag));
    EXPECT_THAT(unserved(), Not(isNamed));
    // The move alone changes nothing in the status. The server fails when the job makes it follow
    // the table.
    movePort(served, taken.Number());
    runJobs();
    EXPECT_THAT(unserved(), isNamed) << served.Protocol;
    // Goes back to a free port, which must clear the entry and bring the server back. It also
    // leaves the taken port to the next protocol.
    movePort(served, served.Port);
    runJobs();
    EXPECT_THAT(unserved(), Not(isNamed)) << served.Protocol;
    EXPECT_TRUE(served.IsServed()) << served.Protocol;
  }
}

TEST_P(OwnServersTest, FollowAnImportAtOnceAndEndWithThePanel) {
  const std::vector<Served> stored = serveAll();
  // Made before the ports change, so it holds the ports in stored.
  const host::BackupFile backup = wings().Upkeep.Backups.GetDb(Context(), "").value();
  std::vector<Served> later = stored;
  // The new port is assigned in the argument, so later has it as well as the table, while stored
  // keeps the old one.
  for (Served& served : later) movePort(served, served.Port = test::FreePort());
  runJobs();
  for (const Served& served : later) EXPECT_TRUE(served.IsServed()) << served.Protocol;

  const host::Upload upload = wings().Upkeep.Import.NewUpload().value();
  // Puts the backup where the panel expects an uploaded file, and replaces what may be there
  // already.
  std::filesystem::copy_file(backup.Path, upload.Path, std::filesystem::copy_options::overwrite_existing);
  ASSERT_TRUE(wings().Upkeep.Import.ImportDB(upload, host::HostSettings::Keep, host::Purpose::TakeOver));
  // No job is run in between: by the time the import returns, the servers must have left the later
  // ports and be back on those of the backup.
  for (const Served& served : later) EXPECT_FALSE(served.IsServed()) << served.Protocol;
  for (const Served& served : stored) EXPECT_TRUE(served.IsServed()) << served.Protocol;

  // Only stopped, not destroyed. The ports must be free while the panel object still exists.
  panel->Panel->Stop();
  for (const Served& served : stored) EXPECT_FALSE(served.IsServed()) << served.Protocol;
}

class RelayedClientsTest : public test::CorePanelTest {};

TEST_P(RelayedClientsTest, AreKnownToTheCoreBeforeTheirServerLetsThemIn) {
  for (const std::string& protocol : RelayedProtocols()) {
    json::object settings = settingsOf(protocol);
    settings["clients"] = json::array();
    const json::object inbound = Succeed("/inbounds/add", {{"enable", true},
                                                           {"listen", "127.0.0.1"},
                                                           {"port", test::FreePort()},
                                                           {"protocol", protocol},
                                                           {"settings", settings}})
                                     .at("obj")
                                     .as_object();
    // Settles what adding the inbound still owes the core, then reads the calls to empty the list.
    // Otherwise they would be counted with those of the client.
    Wings().Core.Xray.PayDebts(core::XrayService::Pay::All);
    standin->Calls();
    const std::string email = "client-" + protocol;
    Succeed("/clients/add", {{"client", {{"email", email}}}, {"inboundIds", json::array{inbound.at("id")}}});
    const std::string tag(FindText(inbound, "tag"));
    // Exactly one call, and it was made by the time the request was answered, as nothing is paid
    // in between. Reading it empties the list again, so the removal below is checked by itself.
    EXPECT_THAT(standin->Calls(), ElementsAre(StartsWith(fmt::format("AddUser {} {}", tag, email))));
    Succeed("/clients/del/" + email, {});
    EXPECT_THAT(standin->Calls(), ElementsAre(StartsWith(fmt::format("RemoveUser {} {}", tag, email))));
  }
}

TEST_ON_BOTH_ENGINES(OwnServersTest);
TEST_ON_BOTH_ENGINES(RelayedClientsTest);

}  // namespace
