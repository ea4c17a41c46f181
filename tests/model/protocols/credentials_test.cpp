/*
 * Checks that FillCredentials draws whatever CheckCredentials demands for a protocol and leaves
 * existing values alone. Two checks judge a client: CheckCredentials for a new one, and
 * CheckChangedCredentials for an edited one, which forgives some gaps.
 */
#include "model/protocols/credentials.h"

#include <gtest/gtest.h>

namespace {

TEST(ClientCredentialsTest, AFilledClientPassesTheCheckOfItsProtocol) {
  for (const char* protocol :
       {"vless", "vmess", "trojan", "masque", "hysteria", "tuic", "mtproto", "shadowsocks"}) {
    // Only the email is set, so everything else the check demands must come from filling.
    Client client{.Email = "ann"};
    FillCredentials(protocol, "example.org", client);
    EXPECT_TRUE(CheckCredentials(protocol, client)) << protocol;

    // A second fill must change nothing, or saving a client again would replace credentials that
    // people already use.
    const Client filled = client;
    FillCredentials(protocol, "example.org", client);
    EXPECT_EQ(ToJson(client), ToJson(filled)) << protocol << " draws again";
  }
}

TEST(ClientCredentialsTest, OneIdServesAllProtocolsThatTakeIds) {
  Client client;
  // The ID drawn for vless is taken over for tuic, which adds only the password it lacks.
  FillCredentials("vless", "", client);
  const std::string id = client.ID;
  FillCredentials("tuic", "", client);
  EXPECT_EQ(client.ID, id);
  EXPECT_EQ(client.Password.size(), 32u);
}

TEST(ClientCredentialsTest, SaysWhatAClientLacks) {
  // One byte more than the 255 that the checks admit.
  const std::string longEmail(256, 'a');
  const struct {
    const char* Protocol;
    ::Client Client;
    // The answer for a new client; the next member is the answer for a changed one. They differ
    // where a tuic password or an mtproto secret is missing: a new client is refused, a changed
    // one passes. The text "empty client ID" also reports a missing trojan password, even when an
    // ID is set. A blank email counts as none, and an ad tag of 31 characters is one short.
    const char* New;
    const char* Changed;
  } cases[] = {
      {"vless", {.Email = "a"}, "empty client ID\n", "empty client ID\n"},
      {"trojan", {.ID = "x", .Email = "a"}, "empty client ID\n", "empty client ID\n"},
      {"hysteria", {.ID = "x", .Email = "a"}, "empty client ID\n", "empty client ID\n"},
      {"shadowsocks", {.Email = "a"}, "", ""},
      {"shadowsocks", {.Email = " "}, "client email is required\n", "client email is required\n"},
      {"wireguard", {.Email = "a"}, "", ""},
      {"tuic", {.Password = "x", .Email = "a"}, "empty client ID\n", "empty client ID\n"},
      {"tuic", {.ID = "x", .Email = "a"}, "tuic client requires a password\n", ""},
      {"tuic",
       {.ID = "x", .Password = "x", .Email = longEmail},
       "TUIC client email must contain 1 to 255 UTF-8 bytes",
       "TUIC client email must contain 1 to 255 UTF-8 bytes"},
      {"amneziawg",
       {.Email = longEmail},
       "AmneziaWG client email must contain at most 255 UTF-8 bytes",
       "AmneziaWG client email must contain at most 255 UTF-8 bytes"},
      {"mtproto", {.Email = "a"}, "mtproto client requires a secret\n", ""},
      {"mtproto",
       {.Secret = "x", .AdTag = std::string(31, 'a'), .Email = "a"},
       "mtproto client ad tag must be 32 hex characters\n",
       "mtproto client ad tag must be 32 hex characters\n"},
      {"mtproto", {.Secret = "x", .AdTag = "0123456789abcdefABCDEF0123456789", .Email = "a"}, "", ""},
  };
  // Success becomes an empty text, so one comparison covers both outcomes.
  const auto text = [](const Result<void>& checked) { return checked ? "" : checked.error().Text; };
  for (const auto& [protocol, client, asNew, asChanged] : cases) {
    EXPECT_EQ(text(CheckCredentials(protocol, client)), asNew) << protocol;
    EXPECT_EQ(text(CheckChangedCredentials(protocol, client)), asChanged) << protocol;
  }
}

}  // namespace
