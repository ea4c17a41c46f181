#include "model/protocols.h"

#include <set>

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "base/json/json_members.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/mtproto.h"
#include "model/protocols/tuic.h"
#include "support/json.h"
#include "support/members.h"

namespace {

json::array credentialsOf(const ProtocolInfo& protocol) {
  switch (protocol.ClientCredential) {
    case Credential::None: return {};
    case Credential::Id: return {"id"};
    case Credential::Password: return {"password"};
    case Credential::Auth: return {"auth"};
    case Credential::Key: return {"publicKey"};
    case Credential::Secret: return {"secret"};
    case Credential::IdAndPassword: return {"id", "password"};
  }
  return {};
}

TEST(ProtocolsTest, ThePagesKnowTheSameProtocols) {
  json::object pages = test::Json(ReadFile(PROTOCOLS_OF_THE_PAGES).value()).as_object();
  for (const ProtocolInfo& protocol : Protocols()) {
    json::object row{{"credentials", credentialsOf(protocol)}};
    if (!protocol.OwnServer.empty()) row["ownServer"] = true;
    if (protocol.HasFallbacks) row["hasFallbacks"] = true;
    row["link"] = At(pages[protocol.Name], "link");  // ShareLinksTest knows it
    EXPECT_EQ(test::Written(pages[protocol.Name]), test::Written(row))
        << protocol.Name << " in " << PROTOCOLS_OF_THE_PAGES;
    pages.erase(protocol.Name);
  }
  EXPECT_EQ(pages, json::object());
}

TEST(ProtocolsTest, RelayPortsRepeatAndBelongToOneProtocol) {
  EXPECT_EQ(RelayPort("vless", 1), 0);
  EXPECT_EQ(RelayPort("tuic", 1), 64001);
  EXPECT_EQ(RelayPort("tuic", 1000), 65000);
  EXPECT_EQ(RelayPort("tuic", 1001), 64001);
  EXPECT_EQ(RelayPort("amneziawg", 435), 65535);
  EXPECT_EQ(RelayPort("amneziawg", 436), 65101);
  std::set<std::int64_t> taken;
  for (const ProtocolInfo& protocol : Protocols())
    for (std::int64_t port = protocol.Relays.First; protocol.Relays.Include(port); ++port)
      ASSERT_TRUE(taken.insert(port).second) << protocol.Name << " shares port " << port;
}

TEST(ProtocolsTest, EveryOwnServerSaysWhatItListensOnAndWhichNodesHaveIt) {
  for (const ProtocolInfo& protocol : Protocols()) {
    if (protocol.OwnServer.empty()) continue;
    EXPECT_TRUE(protocol.ListensOn) << protocol.Name << " lacks ListensOn";
    EXPECT_TRUE(!protocol.HasClients() || !protocol.NodeVersion.empty())
        << protocol.Name << " lacks NodeVersion: older panels can't serve it";
  }
}

TEST(ProtocolsTest, EverySettingOfAnOwnServerHasItsLineInFields) {
  EXPECT_EQ(TuicServerSettings::Fields().size(), test::MembersOf<TuicServerSettings>());
  EXPECT_EQ(MtprotoServer::Fields().size(), test::MembersOf<MtprotoServer>());
  EXPECT_EQ(Obfuscation31::Fields().size(), test::MembersOf<Obfuscation31>());
  EXPECT_EQ(AmneziaWGServer::Fields().size(), test::MembersOf<AmneziaWGServer>() - 1);  // its base
}

}  // namespace
