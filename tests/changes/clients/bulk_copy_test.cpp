/*
 * Copies clients from one inbound to another and checks who arrives, under which name and with
 * which credentials. Most tests set up a source and a target with the fixture, call the operation
 * through copy, and read the stored clients back. A copy is a client of its own, with new
 * credentials and no used traffic, yet it shares the subscription and the limits of the one it
 * came from. Agreement between the places that hold a client is checked at the end of the larger
 * tests.
 */
#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "changes/clients/bulk.h"
#include "store/directory/rows.h"
#include "store/traffic/rows.h"
#include "support/agreement.h"

namespace {

using changes::CopyRequest;
using testing::ElementsAre;
using testing::IsEmpty;

class BulkCopyTest : public test::ChangesTest {
 protected:
  std::vector<std::string> copy(const CopyRequest& request) {
    // An error fails the test here and gives an empty list, so callers compare emails alone.
    const auto copied = Changes().BulkClients.CopyInboundClients(request);
    EXPECT_TRUE(copied) << copied.error().Text;
    return copied ? copied->Added : std::vector<std::string>();
  }
};

// Returns which credentials the client has, with their lengths.
std::string credentialsOf(const Client& client) {
  // The pairs refer to the client's strings without copying them, which is fine as the client
  // outlives this call.
  const std::pair<const char*, const std::string&> credentials[] = {{"id", client.ID},
                                                                    {"password", client.Password},
                                                                    {"auth", client.Auth},
                                                                    {"secret", client.Secret},
                                                                    {"publicKey", client.PublicKey}};
  std::string text;
  for (const auto& [name, value] : credentials)
    if (!value.empty()) text += fmt::format("{}{} {}", text.empty() ? "" : ", ", name, value.size());
  return text;
}

TEST_P(BulkCopyTest, ACopyLogsInWithWhatTheOtherInboundTakes) {
  const auto from = AddInbound({.Protocol = "wireguard"});
  // Add completes the client with a key and an address, while AddInbound would store what Named
  // returns, which has neither. The comparisons below need both.
  ASSERT_TRUE(Add(from, {Named("ann")}));
  const Client ann = StoredClient(from, "ann");
  // Lengths follow from the formats. A 16-byte key is 24 characters in base64 and a 32-byte key
  // 44. The secret has "ee", 32 hex digits and the domain in hex: 2 + 32 + 2 * 5 = 44 for "a.org".
  const struct {
    const char* protocol;
    const char* settings;
    const char* credentials;
  } cases[] = {
      {"vless", "{}", "id 36"},
      {"vmess", "{}", "id 36"},
      {"trojan", "{}", "password 32"},
      {"masque", "{}", "password 32"},
      {"tuic", "{}", "id 36, password 32"},
      {"hysteria", "{}", "auth 32"},
      {"shadowsocks", R"({"method": "aes-256-gcm"})", "password 32"},
      {"shadowsocks", R"({"method": "2022-blake3-aes-128-gcm"})", "password 24"},
      {"mtproto", R"({"fakeTlsDomain": "a.org"})", "secret 44"},
      {"wireguard", "{}", "publicKey 44"},
      {"amneziawg", R"({"server": {"subnetIp": "10.8.1.0", "subnetCidr": 24}})", "publicKey 44"},
      {"mixed", "{}", "id 36"},
  };
  for (const auto& [protocol, settings, credentials] : cases) {
    const auto to = AddInbound({.Protocol = protocol, .Settings = {settings}});
    // A copy is named after the client and the target's id; the first target has id 2, which gives
    // "ann_2".
    const std::string email = fmt::format("ann_{}", to);
    ASSERT_THAT(copy({.From = from, .To = to}), ElementsAre(email)) << protocol;
    const Client copied = StoredClient(to, email);
    EXPECT_EQ(credentialsOf(copied), credentials) << protocol;
    EXPECT_NE(copied.ID, ann.ID);
    EXPECT_NE(copied.Password, ann.Password);
    // Holds for targets without keys because the copy's is empty and ann's is not; for WireGuard
    // it shows that a new pair was made.
    EXPECT_NE(copied.PublicKey, ann.PublicKey);
    EXPECT_NE(copied.AllowedIPs, ann.AllowedIPs) << protocol;
  }
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
}

TEST_P(BulkCopyTest, CopiesAreClientsOfTheirOwnInTheSameSubscription) {
  Client ann = Named("ann"), bob = Named("Bob");
  ann.TotalGB = 100;
  ann.Group = "friends";
  bob.SubID = "";
  bob.Enable = false;
  const auto from = AddInbound({.Protocol = "vless"}, {ann, bob, Named("bob"), Named("eve")});
  // Takes the name that ann's copy would get, in another case, to force a further suffix.
  const auto to = AddInbound({.Protocol = "vless"}, {Named("ANN_2")});
  // The limit is set in the table because a Client has no such field here; the copy must take it
  // from the record.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET limit_hwid = 3 WHERE email = 'ann'"));
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 99"));

  // Wanted emails are trimmed and matched without regard to case, so "bob" brings both Bob and
  // bob. Bob_2 is then taken for the second, who becomes "bob_2_1". Unknown emails are passed
  // over.
  EXPECT_THAT(copy({.From = from, .To = to, .Emails = {" Ann", "bob", "nobody"}}),
              ElementsAre("ann_2_1", "Bob_2", "bob_2_1"));
  EXPECT_THAT(EmailsOn(to), ElementsAre("ANN_2", "ann_2_1", "Bob_2", "bob_2_1"));
  const auto copied = store::GetRecordByEmail(Database(), "ann_2_1");
  ASSERT_TRUE(copied);
  EXPECT_EQ(std::tuple(copied->SubID, copied->TotalGB, copied->Group, copied->LimitHwid, copied->Enable),
            std::tuple(ann.SubID, 100, "friends", 3, true));
  EXPECT_EQ(copied->CreatedAt, Now);
  EXPECT_EQ(store::GetClientTrafficByEmail(Database(), "ann_2_1", Now).value()->Up, 0);
  EXPECT_FALSE(StoredClient(to, "Bob_2").Enable);
  // The subscription is shared by giving the source an ID as well, so the copy changes Bob's own
  // entry.
  EXPECT_EQ(StoredClient(from, "Bob").SubID.size(), 36u) << "he had none to share";
  EXPECT_EQ(StoredClient(to, "Bob_2").SubID, StoredClient(from, "Bob").SubID);
  EXPECT_EQ(StoredClient(from, "ann").ID, ann.ID);

  // Finding nobody to copy is a success with an empty list, unlike the same inbound on both sides.
  EXPECT_THAT(copy({.From = from, .To = to, .Emails = {"nobody"}}), IsEmpty());
  EXPECT_EQ(Changes().BulkClients.CopyInboundClients({.From = to, .To = to}).error().Text,
            "source and target inbounds must be different\n");
  EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
}

TEST_P(BulkCopyTest, OnlyAKnownFlowIsGivenWhereItWorks) {
  const auto from = AddInbound({.Protocol = "vless"}, {Named("ann")});
  const RawJson reality{R"({"network": "tcp", "security": "reality"})"};
  const struct {
    Inbound target;
    const char* wanted;
    const char* given;
  } cases[] = {
      {{.Protocol = "vless", .StreamSettings = reality}, "xtls-rprx-vision", "xtls-rprx-vision"},
      {{.Protocol = "vless", .StreamSettings = reality}, "xtls-rprx-direct", ""},
      {{.Protocol = "vless", .StreamSettings = reality, .DisableFlow = true}, "xtls-rprx-vision", ""},
      {{.Protocol = "vless"}, "xtls-rprx-vision", ""},
  };
  for (const auto& [target, wanted, given] : cases) {
    const auto to = AddInbound(target);
    // A flow that cannot be given does not stop the copy; the client arrives without one.
    const auto emails = copy({.From = from, .To = to, .Flow = wanted});
    ASSERT_EQ(emails.size(), 1u);
    EXPECT_EQ(StoredClient(to, emails[0]).Flow, given) << wanted;
  }
}

// An earlier version may have stored a day that no month has.
TEST_P(BulkCopyTest, OneWhoIsRefusedKeepsAllAway) {
  const auto from = AddInbound({.Protocol = "vless"}, {Named("ann"), Named("bob")});
  const auto to = AddInbound({.Protocol = "wireguard"});
  // Only bob is broken, and ann, who comes before him, could be copied.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET reset = 30, reset_day = 99 WHERE email = 'bob'"));
  const auto before = test::Dump(Database());
  EXPECT_FALSE(Changes().BulkClients.CopyInboundClients({.From = from, .To = to}));
  // Comparing whole dumps also catches half a copy, such as ann's entry or a traffic row without
  // its client.
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_ON_BOTH_ENGINES(BulkCopyTest);

}  // namespace
