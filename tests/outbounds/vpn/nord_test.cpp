/*
 * Checks the NordVPN service against a local provider: listing countries and servers, fetching the
 * private key with an access token, and storing both in the settings. The fixture supplies the
 * provider, the HTTP client and the database, and the tests run on both database engines.
 */
#include "outbounds/vpn/nord.h"

#include "outbounds/vpn/vpn_fixture.h"

namespace outbounds {
namespace {

class NordTest : public test::VpnTest {
 protected:
  NordService open() { return NordService(Settings(), Http, Provider.Url()); }
};

TEST_P(NordTest, ListsCountriesAndTheirServers) {
  const NordService nord = open();
  EXPECT_EQ(nord.GetCountries({}).value(), R"([{"id": 81, "name": "Germany"}])");
  EXPECT_EQ(nord.GetServers({}, "81").value(), R"({"country": "81"})");
  EXPECT_EQ(nord.GetServers({}, "").value(), R"({"country": ""})");
  // The ID becomes part of a request, where "1&limit=9" would add a parameter of its own. Anything
  // but digits is refused, but the empty ID above passes.
  for (const char* id : {"8a", "8 1", "-1", "1&limit=9"})
    EXPECT_EQ(nord.GetServers({}, id).error().Text, "invalid country ID\n");
  Provider.Refuse("/v1/servers", 503);
  EXPECT_EQ(nord.GetCountries({}).error().Text, "NordVPN API error: 503 Service Unavailable");
}

TEST_P(NordTest, KeepsTheKeySealedAndOnlyAfterSuccess) {
  NordService nord = open();
  EXPECT_EQ(nord.GetNordData().value(), "");
  EXPECT_EQ(nord.GetCredentials({}, "wrong").error().Text, "NordVPN API error: 401 Unauthorized");
  // The status is 200 each time, but the key is missing, empty or not a text. None of these may be
  // stored, as the check after Relent shows.
  for (const char* answer : {"{}", R"({"nordlynx_private_key": ""})", R"({"nordlynx_private_key": 5})"}) {
    Provider.Refuse("/credentials", 200, answer);
    EXPECT_EQ(nord.GetCredentials({}, Provider.NordToken).error().Text,
              "failed to retrieve NordLynx private key\n");
  }
  Provider.Relent();
  EXPECT_EQ(nord.GetNordData().value(), "");

  const std::string data = R"({"private_key":"nord-private-key","token":"nord-access-token"})";
  EXPECT_EQ(nord.GetCredentials({}, Provider.NordToken).value(), data);
  EXPECT_EQ(nord.GetNordData().value(), data);
  // The caller gets plain JSON while the row holds it encrypted.
  EXPECT_TRUE(Codec::IsEncrypted(Row("nord")));

  EXPECT_EQ(nord.SetKey("").error().Text, "private key cannot be empty\n");
  // A key of one's own replaces the whole record, so the old token goes with it.
  EXPECT_EQ(nord.SetKey("own").value(), R"({"private_key":"own","token":""})");
  ASSERT_TRUE(nord.DelNordData());
  EXPECT_EQ(nord.GetNordData().value(), "");
}

// TEST_P only describes tests. Without this line they would have no engine to run on.
TEST_ON_BOTH_ENGINES(NordTest);

}  // namespace
}  // namespace outbounds
