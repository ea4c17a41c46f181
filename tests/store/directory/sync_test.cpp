#include "store/directory/sync.h"

#include "store/clients_fixture.h"
#include "store/directory/attachments.h"

namespace {

class ClientTablesTest : public test::ClientsTest {
 protected:
  // What the client is in the eyes of an inbound.
  Client In(std::int64_t inbound, const std::string& email) {
    const auto clients = store::ListForInbound(Database(), inbound).value();
    for (const Client& client : clients)
      if (client.Email == email) return client;
    ADD_FAILURE() << email << " is not on " << inbound;
    return {};
  }

  std::string Change(std::int64_t id, const std::string& clients, const store::ClientTables::Delta& delta) {
    return Write([&](store::Write& write) {
      return Tables.ApplyInboundClientDelta(
          write, id, SettingsDocument::Parse("{\"clients\": " + clients + "}").value(), delta);
    });
  }
};

TEST_P(ClientTablesTest, RowsAndAttachmentsFollowTheSettings) {
  AddInbound(
      1, "vless",
      R"([{"email": " a ", "enable": false, "created_at": 5}, {"email": "b", "enable": true}, {"email": " "}, {"id": "x"}])");
  AddInbound(2, "vless", R"([{"email": "b", "enable": true}])");
  EXPECT_EQ(Links(), "1:a 1:b 2:b");
  EXPECT_FALSE(Row("a").Enable);
  EXPECT_EQ(Row("a").CreatedAt, 5);
  EXPECT_EQ(Row("b").CreatedAt, Now);
  EXPECT_LT(Row("a").Id, Row("b").Id);

  EXPECT_EQ(Put(1, "[]"), "");
  EXPECT_EQ(Links(), "2:b");
  EXPECT_EQ(Row("a").Email, "a");  // rows are never deleted here
}

TEST_P(ClientTablesTest, AChangeOfFewLeavesTheOthersAlone) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}, {"email": "c"}])");
  EXPECT_EQ(
      Change(
          1,
          R"([{"email": "a", "comment": "new", "flow": "f"}, {"email": "c", "comment": "unseen"}, {"email": "d"}])",
          {.Changed = {"a", "d", "gone"}, .Removed = {" b ", "a", "nobody"}}),
      "");
  EXPECT_EQ(Links(), "1:a=f 1:c 1:d");
  EXPECT_EQ(Row("a").Comment, "new");
  EXPECT_EQ(Row("c").Comment, "");
}

TEST_P(ClientTablesTest, TheSettingsSayWhatAClientIs) {
  AddInbound(
      1, "vless",
      R"([{"email": "a", "id": "u", "password": "p", "subId": "s", "comment": "c", "group": "g", "totalGB": 5,
                  "trafficReset": "daily", "trafficResetDay": 3, "clientHostRuleIds": [3, 0, 3], "created_at": 50, "updated_at": 60}])");
  EXPECT_EQ(Row("a").ClientHostRuleIds, std::vector<std::int64_t>{3});
  EXPECT_EQ(Put(1, R"([{"email": "a", "created_at": 40, "updated_at": 50}])"), "");
  const ClientRecord row = Row("a");
  EXPECT_EQ(row.UUID + row.Password + row.Group + row.TrafficReset, "upgdaily");  // empty ones change nothing
  EXPECT_EQ(row.TrafficResetDay, 3);
  EXPECT_EQ(row.ClientHostRuleIds, std::vector<std::int64_t>{3});
  EXPECT_EQ(row.SubID + row.Comment, "");
  EXPECT_EQ(row.TotalGB, 0);
  EXPECT_EQ(row.CreatedAt, 40);
  EXPECT_EQ(row.UpdatedAt, 60);
  EXPECT_EQ(Put(1, R"([{"email": "a", "clientHostRuleIds": []}])"), "");
  EXPECT_EQ(Row("a").ClientHostRuleIds, std::vector<std::int64_t>());
}

TEST_P(ClientTablesTest, TheFlowIsThatOfTheFirstInboundWithAny) {
  AddInbound(3, "vless", R"([{"email": "a"}])");
  AddInbound(7, "vless", R"([{"email": "a", "flow": "seven"}])");
  AddInbound(9, "vless", R"([{"email": "a", "flow": "nine"}])");
  EXPECT_EQ(Row("a").Flow, "seven");
  EXPECT_EQ(In(3, "a").Flow, "");
  EXPECT_EQ(In(9, "a").Flow, "nine");
  EXPECT_EQ(Put(9, R"([{"email": "a", "flow": "ten"}])"), "");
  EXPECT_EQ(Row("a").Flow, "seven");
  EXPECT_EQ(Put(7, "[]"), "");
  EXPECT_EQ(Row("a").Flow, "ten");
  EXPECT_EQ(Put(9, R"([{"email": "a"}])"), "");
  EXPECT_EQ(Row("a").Flow, "");
}

TEST_P(ClientTablesTest, TheFirstTunnelOwnsKeysAndAddresses) {
  const auto peer = [](const char* key) {
    return fmt::format(
        R"([{{"email": "a", "publicKey": "{}", "allowedIPs": ["10.0.0.2/32"], "preSharedKey": "{}"}}])", key,
        key);
  };
  AddInbound(3, "wireguard", peer("three"));
  AddInbound(7, "amneziawg", peer("seven"));
  AddInbound(1, "vless", peer("one"));
  EXPECT_EQ(Row("a").PublicKey, "three");
  EXPECT_EQ(Put(3, peer("new")), "");
  EXPECT_EQ(Row("a").PreSharedKey, "new");
  EXPECT_EQ(Put(3, R"([{"email": "a"}])"), "");
  EXPECT_EQ(Row("a").PublicKey, "new");
  EXPECT_EQ(Row("a").PreSharedKey, "");
}

TEST_P(ClientTablesTest, ForwardedPortsCanBeTakenAway) {
  AddInbound(3, "amneziawg", R"([{"email": "a", "forwardedPorts": "80"}])");
  EXPECT_EQ(Put(3, R"([{"email": "a"}])"), "");
  EXPECT_EQ(Row("a").ForwardedPorts, "80");
  EXPECT_EQ(Put(3, R"([{"email": "a", "forwardedPorts": ""}])"), "");
  EXPECT_EQ(Row("a").ForwardedPorts, "");
}

TEST_P(ClientTablesTest, AShadowsocks2022KeyIsNoPasswordElsewhere) {
  constexpr const char* method = R"("method": "2022-blake3-aes-128-gcm")";
  AddInbound(1, "shadowsocks", R"([{"email": "a", "password": "key"}])", method);
  EXPECT_EQ(Row("a").Password, "key");
  AddInbound(2, "trojan", R"([{"email": "a", "password": "word"}])");
  EXPECT_EQ(Put(1, R"([{"email": "a", "password": "new key"}])", method), "");
  EXPECT_EQ(Row("a").Password, "word");
  EXPECT_EQ(In(1, "a").Password, "new key");
  EXPECT_EQ(In(2, "a").Password, "word");
}

TEST_P(ClientTablesTest, RefusesIdentitiesThatTwoShare) {
  constexpr const char* first = "6ba7b810-9dad-11d1-80b4-00c04fd430c8";
  constexpr const char* same = "{6BA7B810-9DAD-11D1-80B4-00C04FD430C8}";
  const auto two = [](const char* a, const char* b) {
    return fmt::format(R"([{{"email": "a", "id": "{}"}}, {{"email": "b", "id": "{}"}}])", a, b);
  };
  AddInbound(1, "tuic", two(first, ""));
  AddInbound(2, "tuic", R"([{"email": "c"}])");
  constexpr const char* duplicate = "TUIC: duplicate client UUID within inbound";
  EXPECT_EQ(Put(1, two(first, same)), duplicate);
  EXPECT_EQ(Put(1, two(first, "x")), "TUIC: invalid client UUID");
  EXPECT_EQ(Put(1, fmt::format(R"([{{"email": "a", "id": "{}", "uuid": "x"}}])", first)),
            "TUIC: invalid client UUID");
  EXPECT_EQ(Change(1, two(first, same), {.Changed = {"b"}}), duplicate);

  // Here the two meet only in the row that all inbounds share.
  AddInbound(3, "vless", R"([{"email": "b"}])");
  EXPECT_EQ(Put(3, fmt::format(R"([{{"email": "b", "id": "{}"}}])", first)), duplicate);
  EXPECT_EQ(Row("b").UUID, "");

  AddInbound(4, "masque", "[]");
  EXPECT_EQ(Put(4, R"([{"email": "a:b"}])"), R"(MASQUE: client email "a:b" cannot contain ":")");
  EXPECT_EQ(Put(4, R"([{"email": "d", "resetDay": 32}])"),
            "client resetDay must be between 0 and 31, got: 32\n");
  EXPECT_EQ(Put(99, "[]"), "record not found");
}

TEST_P(ClientTablesTest, ACreatedClientIsNoLongerDeleted) {
  AddInbound(1, "vless", R"([{"email": "old"}])");
  Tombstones.Add({{.Email = "new"}, {.Email = "old"}});
  Now += 90'000;
  const auto create = [&](bool succeeds) {
    return Write([&](store::Write& write) -> Result<void> {
      TRY(Tables.SyncInbound(
          write, 1, SettingsDocument::Parse(R"({"clients": [{"email": "new"}, {"email": "old"}]})").value()));
      if (succeeds) return {};
      return Fail("no");
    });
  };
  const auto isDeleted = [&](const std::string& email) {
    SettingsDocument reported =
        SettingsDocument::Parse(fmt::format(R"({{"clients": [{{"email": "{}"}}]}})", email)).value();
    return Tombstones.StripTombstonedClients(reported);
  };
  EXPECT_EQ(create(false), "no");
  EXPECT_TRUE(isDeleted("new"));
  EXPECT_EQ(create(true), "");
  EXPECT_FALSE(isDeleted("new"));
  EXPECT_TRUE(isDeleted("old"));
  EXPECT_FALSE(isDeleted("OLD"));
  Now += 1;
  EXPECT_FALSE(isDeleted("old"));
}

TEST_P(ClientTablesTest, AFailureChangesNothing) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}, {"email": "c"}])");
  AddInbound(2, "tuic", R"([{"email": "a"}])");
  const SettingsDocument settings =
      SettingsDocument::Parse(
          R"({"clients": [{"email": "a", "flow": "f"}, {"email": "b", "comment": "x"}, {"email": "d"}]})")
          .value();
  WriteDespiteFaults([&](store::Write& write) { return Tables.SyncInbound(write, 1, settings); });
  EXPECT_EQ(Links(), "1:a=f 1:b 1:d 2:a");
}

TEST_P(ClientTablesTest, TakesFewStatementsForManyClients) {
  std::string clients;
  for (int i = 0; i < 1000; ++i)
    clients += fmt::format(R"({}{{"email": "c{}", "flow": "f"}})", i ? ", " : "", i);
  AddInbound(1, "vless", "[" + clients + "]");
  FailAt(60);  // would be reached by a statement for each
  EXPECT_EQ(Put(1, "[" + clients + R"(, {"email": "last"}])"), "");
  FailNoMore();
  EXPECT_EQ(Column("SELECT COUNT(*) FROM client_inbounds"), "1001");
}

TEST_ON_BOTH_ENGINES(ClientTablesTest);

}  // namespace
