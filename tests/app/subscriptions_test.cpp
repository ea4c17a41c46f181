// The subscription server of a whole panel, over HTTP.
#include <gmock/gmock.h>

#include "app/panel_fixture.h"
#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "net/certificates.h"
#include "support/ports.h"
#include "support/temporary_folder.h"
#include "support/trusted_certificate.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Changes settings or clients on a running panel and checks what the subscription port then
// serves, from the links themselves to redirects and certificates. Settings are written straight
// to the storage and take effect through a restart, so the routes that check a settings form are
// passed by. The panel object keeps the port numbers that the requests go to; a test that moves a
// port must update them itself before it asks again.
class SubscriptionServerTest : public test::PanelTest {
 protected:
  static void restartWith(test::RunningPanel& panel, const store::Settings::Texts& settings) {
    // A failed assertion leaves only this helper, not the test that called it; the test goes on
    // with the old settings.
    ASSERT_TRUE(panel.Panel->Wings.Storage.Settings.SetAll(settings));
    ASSERT_TRUE(panel.Panel->Restart());
  }

  static std::string links(std::uint16_t port) {
    // A body that is not Base64 becomes an empty string, so the caller's matcher fails with a
    // readable message instead of an exception.
    return Base64Decode(test::Ask(port, "GET /sub/key").Body).value_or("");
  }
};

TEST_P(SubscriptionServerTest, EveryChangeIsInTheNextFetch) {
  test::RunningPanel& panel = StartPanel();
  panel.AddAnn();
  EXPECT_THAT(links(panel.SubPort), HasSubstr("#ann\n"));

  const std::string id = "00000000-0000-4000-8000-000000000001";
  // The name and the id change but subId stays "key", so the same address must show the new values
  // at once.
  panel.Post("/clients/update/ann", {{"email", "anna"}, {"id", id}, {"subId", "key"}, {"enable", true}});
  EXPECT_THAT(links(panel.SubPort), AllOf(HasSubstr(id), HasSubstr("#anna\n")));
  panel.Post("/inbounds/setEnable/1", {{"enable", false}});
  // With its inbound off the client has no links left, and the answer is 404, not an empty list.
  EXPECT_EQ(test::Ask(panel.SubPort, "GET /sub/key").Status, 404);

  // The fetches are stored when the server stops, at the latest.
  ASSERT_TRUE(panel.Panel->Restart());
  EXPECT_NE(panel.Get("/clients/traffic/anna").at("obj").at("lastSubFetch"), 0);
}

TEST_P(SubscriptionServerTest, ATakenPortStopsNothingAndIsTriedAgain) {
  test::RunningPanel& panel = StartPanel();
  panel.AddAnn();
  const std::uint16_t port = test::FreePort();
  // Holds the port while the panel restarts. The restart must succeed all the same and the taken
  // port show up among the troubles.
  auto other = web::Listener::Open("127.0.0.1", port).value();
  restartWith(panel, {{"subListen", "127.0.0.1"}, {"subPort", std::to_string(port)}});
  panel.Panel->Wings.Host.Monitor.RefreshStatus();  // the latest one may be older than the restart
  const json::value troubles = panel.Get("/server/status").at("obj").at("troubles");
  EXPECT_EQ(FindText(troubles.at(0), "part"), "subscriptions");
  EXPECT_THAT(std::string(FindText(troubles.at(0), "reason")), HasSubstr("already in use"));

  // From here the port is free, and the test probes it until opening it fails, which means the
  // panel has taken it. A probe that succeeds lets go of the port before the pause, so it is not
  // in the way of the panel's next try.
  other.reset();
  while (web::Listener::Open("127.0.0.1", port)) std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_THAT(links(port), HasSubstr("vless://"));

  // The port is the panel's own, so it is no obstacle to a change of the address.
  json::object settings = panel.Post("/setting/all", {}).at("obj").as_object();
  settings["subListen"] = "";
  EXPECT_EQ(panel.Post("/setting/update", settings)["success"], true);

  restartWith(panel, {{"subEnable", "false"}});
  // With subscriptions switched off, the port must have been given back.
  EXPECT_TRUE(web::Listener::Open("127.0.0.1", port));
}

TEST_P(SubscriptionServerTest, ThePanelGetsAPortThatBothWant) {
  test::RunningPanel& panel = StartPanel();
  panel.AddAnn();
  const std::uint16_t contested = test::FreePort();
  restartWith(panel, {{"webPort", std::to_string(contested)}, {"subPort", std::to_string(contested)}});
  // The requests go to the port noted here, so it has to follow the setting.
  panel.Port = contested;
  EXPECT_EQ(panel.Get("/inbounds/list")["success"], true);

  restartWith(panel, {{"subPort", std::to_string(panel.SubPort)}});
  // Each server now wants the port that the other held until this restart, so both must be let go
  // before either is opened again. The notes are swapped first, because the settings are written
  // from them.
  std::swap(panel.Port, panel.SubPort);
  restartWith(panel, {{"webPort", std::to_string(panel.Port)}, {"subPort", std::to_string(panel.SubPort)}});
  EXPECT_EQ(panel.Get("/inbounds/list")["success"], true);
  EXPECT_THAT(links(panel.SubPort), HasSubstr("vless://"));
}

TEST_P(SubscriptionServerTest, ServesNoPlainHttpWhileItsKeyCannotBeRead) {
  test::RunningPanel& panel = StartPanel();
  panel.AddAnn();
  const test::TemporaryFolder folder;
  const net::KeyPair pair = net::SelfSigned({"localhost"}).value();
  ASSERT_TRUE(WriteFile(folder / "cert", pair.CertificatePem));
  for (int start = 0; start < 2; ++start) {  // the next server goes on with the stand-in of the first
    restartWith(panel, {{"subCertFile", folder / "cert"}, {"subKeyFile", folder / "key"}});
    test::Line line(panel.SubPort);
    // The Host header names port 2096, though the line goes to another one. The redirect repeats
    // 2096, so it follows the header and not the port that was listened on.
    line.Send("GET /sub/key HTTP/1.1\r\nHost: 192.0.2.7:2096\r\n\r\n");
    EXPECT_EQ(line.ReadAnswer().Header("Location"), "https://192.0.2.7:2096/sub/key");
  }
  const auto fetch = [&] {
    return net::HttpClient().Send({}, {.Url = fmt::format("https://localhost:{}/sub/key", panel.SubPort),
                                       .AllowPrivate = true,
                                       .Tls = {.CaPem = pair.CertificatePem}});
  };
  EXPECT_FALSE(fetch());

  // No restart follows: the server has to pick up the key by itself. The loop tries every 200
  // milliseconds for up to 30 seconds, and if no response has come by then, value() fails the
  // test.
  ASSERT_TRUE(WriteFile(folder / "key", pair.KeyPem));
  const Context patience = Context().WithTimeout(std::chrono::seconds(30));
  auto response = fetch();
  for (; !response && patience.Sleep(std::chrono::milliseconds(200)); response = fetch()) {
  }
  EXPECT_EQ(response.value().Status, 200);
}

// An app that has had its address since before the certificate would refuse one for another name.
TEST_P(SubscriptionServerTest, NobodyIsSentToANameThatTheCertificateDoesNotHave) {
  test::RunningPanel& panel = StartPanel();
  panel.AddAnn();
  const test::TemporaryFolder folder;
  // Returns where the app is sent, or if it is answered, the address on the client's page.
  const auto ask = [&](const std::string& host) {
    test::Line line(panel.SubPort);
    line.Send(fmt::format("GET /sub/key?format=info HTTP/1.1\r\nHost: {}\r\n\r\n", host));
    const test::Answer answer = line.ReadAnswer();
    const std::string address = answer.Status == 200
                                    ? std::string(FindText(json::parse(answer.Body), "subUrl"))
                                    : answer.Header("Location");
    // Leaves the scheme, the host and the port, which is what the cases compare.
    return address.substr(0, address.find("/sub/"));
  };
  const std::string port = fmt::format(":{}", panel.SubPort);
  // A host that the certificate covers is kept, with https, whatever the domain says. Otherwise
  // the domain is used, with https if the certificate covers it and http if not; with no domain
  // the host stays, with http. The port comes from the Host header, so the case without one
  // expects none. Names match regardless of case and IPv6 addresses by value, but the answer keeps
  // the spelling of the request.
  const struct {
    std::string Certificate, Domain, Host, Answer;
  } cases[] = {
      {"sub.example", "", "192.0.2.7" + port, "http://192.0.2.7" + port},
      {"sub.example", "sub.example", "192.0.2.7" + port, "https://sub.example" + port},
      {"sub.example", "sub.example", "[2001:db8::7]", "https://sub.example"},
      {"sub.example", "other.example", "192.0.2.7" + port, "http://other.example" + port},
      {"sub.example", "other.example", "Sub.Example" + port, "https://Sub.Example" + port},
      {"192.0.2.7", "sub.example", "192.0.2.7" + port, "https://192.0.2.7" + port},
      {"2001:db8::7", "", "[2001:db8:0::7]" + port, "https://[2001:db8:0::7]" + port},
  };
  for (const auto& [name, domain, host, answer] : cases) {
    const net::KeyPair pair = net::SelfSigned({name}).value();
    ASSERT_TRUE(WriteFile(folder / "cert", pair.CertificatePem));
    ASSERT_TRUE(WriteFile(folder / "key", pair.KeyPem));
    // The cases share one panel, so all four settings are written each time and none is left over
    // from the case before.
    restartWith(panel, {{"subCertFile", folder / "cert"},
                        {"subKeyFile", folder / "key"},
                        {"subDomain", domain},
                        {"subDomainsBefore", ""}});  // as it was empty
    EXPECT_EQ(ask(host), answer) << host;
  }
}

TEST_P(SubscriptionServerTest, AReloadBeforeTheRenewedKeyIsThereKeepsTheCertificate) {
  test::RunningPanel& panel = StartPanel();
  const test::TemporaryFolder folder;
  const net::KeyPair pair = net::SelfSigned({"localhost"}).value();
  const test::TrustedCertificate authority(pair);
  ASSERT_TRUE(WriteFile(folder / "cert", pair.CertificatePem));
  ASSERT_TRUE(WriteFile(folder / "key", pair.KeyPem));
  restartWith(panel, {{"webCertFile", folder / "cert"},
                      {"webKeyFile", folder / "key"},
                      {"subCertFile", folder / "cert"},
                      {"subKeyFile", folder / "key"}});
  // The new certificate belongs to a key that is never written, so the two files no longer match
  // when the panel restarts.
  ASSERT_TRUE(WriteFile(folder / "cert", net::SelfSigned({"localhost"}).value().CertificatePem));
  ASSERT_TRUE(panel.Panel->Restart());
  // The client trusts only the first certificate, so an answer proves that this one is still
  // served, on the panel's port as well as on the subscriptions' port.
  for (const std::uint16_t port : {panel.Port, panel.SubPort})
    EXPECT_TRUE(net::HttpClient().Send({}, {.Url = fmt::format("https://localhost:{}/", port),
                                            .AllowPrivate = true,
                                            .Tls = {.CaPem = pair.CertificatePem}}))
        << port;
  // The status is refreshed first, so that the troubles are those after the restart. The mismatch
  // must be reported although both servers answer.
  const auto troubles = panel.Panel->Wings.Host.Monitor.RefreshStatus().Troubles;
  EXPECT_THAT(ToJson(troubles).Text, AllOf(HasSubstr(R"("certificate")"), Not(HasSubstr("vouches"))));
}

TEST_ON_BOTH_ENGINES(SubscriptionServerTest);

}  // namespace
