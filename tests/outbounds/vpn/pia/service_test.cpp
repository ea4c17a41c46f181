/*
 * Checks the PIA service from login to a WireGuard outbound, against a local provider. Login
 * stores an account with its token in the "pia" row, GetCountries and GetServers read the signed
 * region list, and AddKey registers a new key at the chosen server with the stored token. The
 * clock is the fixture's Now, in milliseconds, so the ageing of token and list can be tested
 * without waiting. Services opened in turn share the settings and thus the account, but each has
 * its own codec.
 */
#include "outbounds/vpn/pia/service.h"

#include <future>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/secrets/wireguard_keys.h"
#include "outbounds/vpn/vpn_fixture.h"

namespace outbounds {
namespace {

using testing::HasSubstr;
using testing::Not;

// A codec without a key, which stores the token as it is. Sealing from the fixture is its
// counterpart.
const Codec plain;

class PiaTest : public test::VpnTest {
 protected:
  // A further call acts like a restart of the panel: the new service knows only what the settings
  // hold.
  std::unique_ptr<PiaService> open(const Codec& codec) {
    return std::make_unique<PiaService>(PiaService::Sources{.Settings = Settings(),
                                                            .Codec = codec,
                                                            .Http = Http,
                                                            .KeysFolder = Provider.KeysFolder(),
                                                            .Now = TestClock(),
                                                            .Tokens = Provider.Url("/token"),
                                                            .Servers = Provider.Url("/servers/v6"),
                                                            .KeyPort = Provider.PiaPort()});
  }

  void login(PiaService& pia) { ASSERT_TRUE(pia.Login({}, Provider.PiaUser, Provider.PiaPassword)); }
};

TEST_P(PiaTest, AnAccountTurnsIntoAnOutbound) {
  const auto pia = open(Sealing);
  EXPECT_EQ(ToJson(pia->GetCountries({}).value()).Text, R"([{"code":"AT"},{"code":"DE"}])");
  // The code is trimmed and its case ignored. A well-formed code without regions, such as FR,
  // gives empty lists, while three letters are an error.
  EXPECT_EQ(ToJson(pia->GetServers({}, " de ").value()).Text,
            R"({"regions":[{"id":"de_berlin","name":"DE Berlin"}],"servers":[)"
            R"({"hostname":"berlin423","ip":"127.0.0.1","regionId":"de_berlin","regionName":"DE Berlin"},)"
            R"({"hostname":"berlin424","ip":"127.0.0.2","regionId":"de_berlin","regionName":"DE Berlin"}]})");
  EXPECT_EQ(ToJson(pia->GetServers({}, "FR").value()).Text, R"({"regions":[],"servers":[]})");
  EXPECT_EQ(pia->GetServers({}, "deu").error().Text, "Select a country.");

  // The server exists, but AddKey needs the token of a login.
  EXPECT_EQ(pia->AddKey({}, "berlin423").error().Text, "Sign in with a PIA account first.");
  EXPECT_FALSE(pia->GetPiaData().value());
  const auto account = pia->Login({}, " " + Provider.PiaUser + " ", Provider.PiaPassword);
  EXPECT_EQ(ToJson(account.value()).Text, R"({"username":"p1234567","accountHint":"p1****67"})");
  EXPECT_THAT(Row("pia"), Not(HasSubstr(Provider.PiaToken)));

  // A server can be chosen by its host name or by the tag of its outbound, with blanks around it.
  // The tag contains the host name, so both lead to the same server.
  for (const char* name : {"berlin423", " pia-de-berlin-berlin423 "}) {
    const PiaKeyView key = pia->AddKey({}, name).value();
    EXPECT_EQ(key.Tag, "pia-de-berlin-berlin423");
    EXPECT_EQ(key.Address, "10.2.3.4/32");
    EXPECT_EQ(key.Endpoint, "127.0.0.1:1337");
    // The provider has received the public half of the very key that the view returns.
    EXPECT_TRUE(Provider.PiaKeys.contains(PublicKeyFromPrivate(key.SecretKey).value()));
  }
  // Unlike country codes, host names must match in case.
  EXPECT_EQ(pia->AddKey({}, "Berlin423").error().Text, "The selected PIA server was not found.");
  // Every call so far was served from one download.
  EXPECT_EQ(Provider.Requests("/servers"), 1);

  // One day, 86,400,000 milliseconds, after which the token no longer counts. The account is still
  // shown until it is deleted.
  Now += 24 * 3'600'000;
  EXPECT_EQ(pia->AddKey({}, "berlin423").error().Text, "The PIA token has expired. Sign in again.");
  EXPECT_TRUE(pia->GetPiaData().value());
  ASSERT_TRUE(pia->DelPiaData());
  EXPECT_FALSE(pia->GetPiaData().value());
}

TEST_P(PiaTest, ARefusedLoginKeepsTheAccount) {
  const auto pia = open(Sealing);
  login(*pia);
  const std::string before = Row("pia");
  const auto refusal = [&](const std::string& user, const std::string& password) {
    return pia->Login({}, user, password).error().Text;
  };
  EXPECT_EQ(refusal("p1", "wrong"), "The PIA username or password was rejected.");
  // Counted before the malformed logins, to show that they are refused without a request to the
  // provider.
  const int requests = Provider.Requests("/token");
  // A map keeps one entry for each key, so every case needs a user name of its own. 1025
  // characters are too long for a password, and control characters are refused in both fields.
  for (const auto& [user, password] : std::map<std::string, std::string>{
           {" ", "x"}, {"a\nb", "x"}, {"a", ""}, {"b", std::string(1025, 'x')}, {"c", "x\r"}})
    EXPECT_EQ(refusal(user, password), "Enter a valid PIA username and password.");
  EXPECT_EQ(Provider.Requests("/token"), requests);

  const std::string token = R"({"token": "0123456789abcdef"})";
  struct Case {
    int Status;
    std::string Body;
    std::string Type;
    std::string Text;
  };
  // Apart from the first two, the answers have status 200 and one flaw each: the content type, a
  // length of over 70,000 bytes, two JSON documents in a row, and a token of 15 characters. The
  // redirect isn't followed but counts as a failure.
  for (const Case& given : std::initializer_list<Case>{
           {302, "", "text/html", "PIA authentication could not be reached."},
           {500, "", "text/html", "PIA authentication returned HTTP 500."},
           {200, token, "text/html", "PIA authentication returned an unexpected content type."},
           {200, token + std::string(70'000, ' '), "application/json",
            "PIA authentication returned an invalid response."},
           {200, token + token, "application/json", "PIA authentication returned an invalid token response."},
           {200, R"({"token": "0123456789abcde"})", "application/json",
            "PIA authentication returned an invalid token response."}}) {
    Provider.Refuse("/token", given.Status, given.Body, given.Type);
    EXPECT_EQ(refusal("a", "b"), given.Text);
  }
  // None of the refusals above has touched the stored account.
  EXPECT_EQ(Row("pia"), before);
}

TEST_P(PiaTest, AnotherServerInItsPlaceGetsNoToken) {
  const auto pia = open(Sealing);
  login(*pia);
  // The machine trusts the certificate at this port, and it fits the name "localhost".
  Provider.PiaList = R"({"groups": {"wg": []}, "regions": [{"id": "x", "name": "X", "country": "DE",
      "geo": false, "offline": false, "servers": {"wg": [{"ip": "127.0.0.1", "cn": "localhost"}]}}]})";
  // The trust of the machine isn't enough here. The server has to prove itself by PIA's own
  // authority, and before that no request may carry the token, as the count below shows.
  const auto key = pia->AddKey({}, "localhost");
  EXPECT_EQ(key.error().Text, "PIA's server identity could not be verified.");
  EXPECT_EQ(Provider.Requests("/addKey"), 0);
}

TEST_P(PiaTest, AnUnusableRegistrationGivesNoKey) {
  const auto pia = open(Sealing);
  login(*pia);
  // An answer that passes, with the highest port there is. Each case below changes one member of
  // it.
  const json::object good = {{"status", "OK"},
                             {"peer_ip", "10.0.0.2/32"},
                             {"server_key", Base64Encode(std::string(32, 's'))},
                             {"server_ip", "10.0.0.1"},
                             {"server_port", 65535}};
  const auto answer = [&](const char* member, const json::value& value) {
    json::object reply = good;
    reply[member] = value;
    Provider.Refuse("/addKey", 200, CompactJson(reply));
    const auto key = pia->AddKey({}, "berlin423");
    // Gives the endpoint on success, so that one helper serves both outcomes.
    return key ? key->Endpoint : key.error().Text;
  };
  // Puts in the value that is there already. This proves that the answer is good as it stands, and
  // that the later cases fail by their own change.
  EXPECT_EQ(answer("status", "OK"), "10.0.0.1:65535");
  EXPECT_EQ(answer("status", "ok"), "The PIA server rejected WireGuard key registration.");
  EXPECT_EQ(answer("peer_ip", "10.0.0.0/24"), "PIA returned an invalid WireGuard peer address.");
  EXPECT_EQ(answer("server_key", "c2hvcnQ="), "PIA returned an invalid WireGuard server key.");
  EXPECT_EQ(answer("server_ip", "::1"), "PIA returned an invalid WireGuard server address.");
  // One above the highest port is a number out of range, whereas a text in the next case already
  // fails as the wrong type.
  EXPECT_EQ(answer("server_port", 65536), "PIA returned an invalid WireGuard server port.");
  EXPECT_EQ(answer("server_port", "x"), "PIA key registration returned malformed JSON.");
  Provider.Refuse("/addKey", 403);
  EXPECT_EQ(pia->AddKey({}, "berlin423").error().Text, "The PIA authentication token was rejected.");
}

TEST_P(PiaTest, TheTokenFollowsTheSwitchOfEncryption) {
  login(*open(plain));
  EXPECT_THAT(Row("pia"), HasSubstr(Provider.PiaToken));
  // Reading the account with a codec that has a key is enough to rewrite the row.
  EXPECT_TRUE(open(Sealing)->GetPiaData().value());  // seals it
  EXPECT_THAT(Row("pia"), Not(HasSubstr(Provider.PiaToken)));
  EXPECT_TRUE(open(Sealing)->AddKey({}, "berlin423"));
  // There is no way back: without the key the sealed token can't be read, so a new login is
  // needed.
  EXPECT_EQ(open(plain)->GetPiaData().error().Text,
            "The PIA token is encrypted but NODE_TOKEN_ENCRYPTION is off. Sign in again.");
}

TEST_P(PiaTest, TheListIsDownloadedOnceForAllAndAgainWhenItIsOld) {
  const auto pia = open(Sealing);
  std::vector<std::future<bool>> callers;
  // Eight callers ask at about the same time, while no list is there yet. Those that come during
  // the download must share it and not start their own.
  for (int i = 0; i < 8; ++i)
    callers.push_back(std::async(std::launch::async, [&] { return pia->GetCountries({}).has_value(); }));
  for (auto& caller : callers) EXPECT_TRUE(caller.get());
  EXPECT_EQ(Provider.Requests("/servers"), 1);

  // Six hours, 21,600,000 milliseconds. The list is now too old, and when the new download fails
  // the caller gets the error and not the old list.
  Now += 6 * 3'600'000;
  Provider.Refuse("/servers", 503);
  EXPECT_EQ(pia->GetCountries({}).error().Text, "PIA returned HTTP 503 for the region list.");
  Provider.Relent();
  // The failure isn't remembered: the next call downloads again.
  EXPECT_TRUE(pia->GetCountries({}));
}

TEST_P(PiaTest, MissingKeysAreNamed) {
  const auto pia = open(Sealing);
  login(*pia);
  // Removed after the login, and still missed, so this file is read when a key is added and not
  // when the service is opened.
  std::filesystem::remove(Provider.KeysFolder() + "/pia-authority.pem");
  EXPECT_EQ(pia->AddKey({}, "berlin423").error().Text,
            "PIA is unavailable: the panel's folder of keys has no file pia-authority.pem.");
  std::filesystem::remove(Provider.KeysFolder() + "/pia-servers.pem");
  // A new service has no list yet, so it must verify one, for which it needs this file.
  EXPECT_EQ(open(Sealing)->GetCountries({}).error().Text,
            "PIA is unavailable: the panel's folder of keys has no file pia-servers.pem.");
}

TEST_ON_BOTH_ENGINES(PiaTest);

}  // namespace
}  // namespace outbounds
