/*
 * Checks what makes the credentials of clients acceptable. CheckReadable judges the form of the
 * values that a protocol uses, and IdentityHolders finds two clients who share the value that
 * tells them apart. The list checks combine both, and CheckChangedClients forgives faults that
 * were already in the earlier list. EmailsOfNamesakes looks for such shared values in stored
 * settings.
 */
#include "model/protocols/readable.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

const std::string uuid = "d342d11e-d424-4583-b36e-524ab1f0afa4";
// This has 44 characters, the length of 32 bytes in base64.
const std::string key = std::string(43, 'A') + "=";

std::string textOf(const Result<void>& checked) { return checked ? "fine" : checked.error().Text; }

TEST(ReadableTest, JudgesWhatTheProtocolUses) {
  // For vless, text of up to 30 characters passes as an ID without being a UUID, while 31 is too
  // long for that and too short for a UUID. Hyphens may be missing. Braces around a UUID pass only
  // where no protocol is named. Trojan doesn't use ID, flow or public key, so nonsense in them is
  // no fault.
  const struct {
    const char* Protocol;
    ::Client Client;
    const char* Answer;
  } cases[] = {
      {"vless", {.ID = uuid, .Flow = "xtls-rprx-vision-udp443"}, "fine"},
      {"vless", {.ID = "D342D11ED4244583B36E524AB1F0AFA4"}, "fine"},
      {"vless", {.ID = std::string(30, 'x')}, "fine"},
      {"vless", {.ID = std::string(31, 'x')}, "neither a UUID"},
      {"vless", {.ID = uuid + "0"}, "neither a UUID"},
      {"vless", {.ID = uuid.substr(1)}, "neither a UUID"},
      {"vmess", {.ID = "z" + uuid.substr(1)}, "neither a UUID"},
      {"vmess", {.ID = "{" + uuid + "}"}, "neither a UUID"},
      {"", {.ID = "{" + uuid + "}"}, "fine"},
      {"", {.ID = uuid + "0"}, "neither a UUID"},
      {"trojan", {.ID = uuid + "0", .Flow = "any", .PublicKey = "short"}, "fine"},
      {"vless", {.ID = uuid, .Flow = "xtls-rprx-direct"}, R"(flow "xtls-rprx-direct" is unknown)"},
      {"wireguard", {.PublicKey = key, .PreSharedKey = std::string(64, 'a')}, "fine"},
      {"wireguard", {.PublicKey = "YWJj"}, "publicKey is not"},
      {"wireguard", {.PublicKey = key + "="}, "publicKey is not"},
      {"wireguard", {.PublicKey = key, .PreSharedKey = "YWJj"}, "preSharedKey is not"},
  };
  for (const auto& [protocol, client, answer] : cases) {
    EXPECT_THAT(textOf(CheckReadable(protocol, client)), HasSubstr(answer)) << protocol << " " << client.ID;
    // The third argument is the client as it was before. Old values stay acceptable when
    // unchanged, or a client with an old fault could no longer be edited at all.
    EXPECT_TRUE(CheckReadable(protocol, client, client)) << "unchanged values are not judged";
  }
}

TEST(ReadableTest, WhatTellsClientsApartBelongsToOneHoweverItIsSpelled) {
  // Differs from uuid only in the third group, 0001 for 4583. Vless takes both for the same ID,
  // vmess for two.
  const std::string otherRoute = "d342d11e-d424-0001-b36e-524ab1f0afa4";
  const std::string digits = "D342D11ED4244583B36E524AB1F0AFA4";
  // The same key in two base64 alphabets: "_" in the one and "/" in the other stand for the same
  // six bits, so comparing the text would miss the clash.
  const std::string urlSafeKey = std::string(42, '_') + "8=";
  const std::string standardKey = std::string(42, '/') + "8=";
  const struct {
    const char* Protocol;
    std::string Ann;
    std::string Bob;
    const char* Answer;
  } cases[] = {
      {"vless", uuid, digits, R"(client id already in use by "ann")"},
      {"vless", uuid, otherRoute, R"(client id already in use by "ann")"},
      {"vmess", uuid, otherRoute, "fine"},
      {"tuic", uuid, "{" + uuid + "}", R"(client id already in use by "ann")"},
      {"trojan", "secret", "secret", R"(client password already in use by "ann")"},
      {"trojan", "secret", "Secret", "fine"},
      {"trojan", "", "", "fine"},
      {"shadowsocks", "secret", "secret", R"(client password already in use by "ann")"},
      {"hysteria", "secret", "secret", R"(client auth already in use by "ann")"},
      {"wireguard", standardKey, urlSafeKey, R"(client publicKey already in use by "ann")"},
      {"amneziawg", key, key, R"(client publicKey already in use by "ann")"},
      {"mtproto", "EEAB", "eeab", R"(client secret already in use by "ann")"},
      {"masque", "secret", "secret", "fine"},
  };
  for (const auto& [protocol, ann, bob, answer] : cases) {
    IdentityHolders holders(protocol);
    EXPECT_TRUE(holders.Claim(ann, "ann"));
    // Claiming a value twice for the same holder is no conflict; only another holder is refused.
    EXPECT_TRUE(holders.Claim(ann, "ann"));
    EXPECT_EQ(textOf(holders.Claim(bob, "bob")), answer) << protocol;
  }
}

TEST(ReadableTest, AListIsBlamedOnlyForWhatItChanges) {
  // Two old faults: an ID with one digit too many, and two clients sharing an ID. Passing the same
  // list as both new and earlier must raise neither.
  const std::vector<Client> earlier{
      {.ID = uuid + "0", .Email = "typo"}, {.ID = "twice", .Email = "ann"}, {.ID = "twice", .Email = "bob"}};
  EXPECT_TRUE(CheckChangedClients("vless", earlier, earlier));
  std::vector<Client> clients = earlier;
  // Now the fault is new: the ID is still malformed but differs from the earlier one, so bob is
  // blamed while the unchanged typo is not.
  clients.back().ID = uuid + "1";
  EXPECT_THAT(textOf(CheckChangedClients("vless", clients, earlier)),
              HasSubstr(R"(client "bob": client id is)"));
  // CheckListedClients gets no earlier list and forgives nothing, so the malformed entry must go
  // first for the shared ID to be the fault reported.
  clients.erase(clients.begin());
  clients.back().ID = "twice";
  EXPECT_EQ(textOf(CheckListedClients("vless", clients)),
            R"(client "bob": client id already in use by "ann")");
}

TEST(ReadableTest, StoredNamesakesAreFound) {
  const auto settings = SettingsDocument::Parse(R"({"clients": [
      {"email": "ann", "password": "p"}, {"email": "bob", "password": "p"}, {"email": "cid", "password": "q"},
      {"email": "dan"}, {"email": "eve"}, {"email": "cid", "password": "q"}]})");
  // The two entries of cid share an email and so are one person, and the missing passwords of dan
  // and eve don't count as equal. For vless the IDs would matter, and nobody has one.
  EXPECT_THAT(EmailsOfNamesakes("trojan", *settings), testing::UnorderedElementsAre("ann", "bob"));
  EXPECT_THAT(EmailsOfNamesakes("vless", *settings), testing::IsEmpty());
}

}  // namespace
