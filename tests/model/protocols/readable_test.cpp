#include "model/protocols/readable.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

const std::string uuid = "d342d11e-d424-4583-b36e-524ab1f0afa4";
const std::string key = std::string(43, 'A') + "=";

std::string textOf(const Result<void>& checked) { return checked ? "fine" : checked.error().Text; }

TEST(ReadableTest, JudgesWhatTheProtocolUses) {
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
    EXPECT_TRUE(CheckReadable(protocol, client, client)) << "unchanged values are not judged";
  }
}

TEST(ReadableTest, AnIdBelongsToOneClientHoweverItIsSpelled) {
  const std::string otherRoute = "d342d11e-d424-0001-b36e-524ab1f0afa4";
  IdHolders vless("vless");
  EXPECT_TRUE(vless.Claim(uuid, "ann"));
  EXPECT_TRUE(vless.Claim(uuid, "ann"));
  EXPECT_EQ(textOf(vless.Claim("D342D11ED4244583B36E524AB1F0AFA4", "bob")),
            R"(client id already in use by "ann")");
  EXPECT_FALSE(vless.Claim(otherRoute, "bob"));

  IdHolders vmess("vmess");
  EXPECT_TRUE(vmess.Claim(uuid, "ann"));
  EXPECT_TRUE(vmess.Claim(otherRoute, "bob"));
}

TEST(ReadableTest, AListIsBlamedOnlyForWhatItChanges) {
  const std::vector<Client> earlier{
      {.ID = uuid + "0", .Email = "typo"}, {.ID = "twice", .Email = "ann"}, {.ID = "twice", .Email = "bob"}};
  EXPECT_TRUE(CheckListedClients("vless", earlier, earlier));
  std::vector<Client> clients = earlier;
  clients.front().ID = "twice";
  EXPECT_EQ(textOf(CheckListedClients("vless", clients, earlier)),
            R"(client "typo": client id already in use by "ann")");
}

}  // namespace
