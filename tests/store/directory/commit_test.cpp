#include "store/directory/commit.h"

#include "store/clients_fixture.h"
#include "store/inbounds/rows.h"

namespace {

class ClientSettingsTest : public test::ClientsTest {
 protected:
  std::string Stored(std::int64_t id) { return store::GetInbound(Database(), id)->Settings.Text; }
};

TEST_P(ClientSettingsTest, ACommitKeepsWhatOthersStoredMeanwhile) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": "b"}])");
  Inbound inbound = store::GetInbound(Database(), 1).value();
  SettingsDocument settings = SettingsDocument::Parse(inbound.Settings.Text).value();
  settings.AppendClient({{"email", "c"}});
  EXPECT_EQ(Put(1, R"([{"email": "a", "enable": true}])"), "");

  EXPECT_EQ(Write([&](store::Write& write) {
              return store::CommitInboundClientSettings(write, inbound, settings);
            }),
            "");
  EXPECT_EQ(CompactJson(ParseJson(Stored(1)).value()),
            R"({"clients":[{"email":"a","enable":true},{"email":"c"}]})");
  EXPECT_EQ(inbound.Settings.Text, Stored(1));
  EXPECT_EQ(settings.Text(), Stored(1));
}

TEST_P(ClientSettingsTest, ACommitWritesExactlyWhatWasEdited) {
  AddInbound(1, "vless", "[]");
  Inbound inbound = store::GetInbound(Database(), 1).value();
  SettingsDocument settings = SettingsDocument::Parse(inbound.Settings.Text).value();
  const std::string before = Stored(1);
  const auto commit = [&](store::Write& write) {
    return store::CommitInboundClientSettings(write, inbound, settings);
  };
  EXPECT_EQ(Write(commit), "");
  EXPECT_EQ(Stored(1), before);  // byte for byte
  settings.Edit()["decryption"] = "none";
  EXPECT_EQ(Write(commit), "");
  EXPECT_EQ(Stored(1), settings.Text());

  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = '{'"));
  EXPECT_NE(Write(commit), "");
  EXPECT_EQ(Stored(1), "{");
  ASSERT_TRUE(Database().Execute("DELETE FROM inbounds"));
  EXPECT_EQ(Write(commit), "");
}

TEST_P(ClientSettingsTest, ClientsWithoutARowAreCompacted) {
  AddInbound(1, "vless", R"([{"email": "a"}, {"email": " b "}])");
  const auto compact = [&](const char* clients) {
    SettingsDocument settings = SettingsDocument::Parse(fmt::format("{{\"clients\":{}}}", clients)).value();
    store::CompactOrphans(Database(), 1, settings);
    return CompactJson(ParseJson(settings.Text())->at("clients"));
  };
  EXPECT_EQ(compact(R"([{"email":" b "},{"email":"x"},{"email":"a"},{"email":"A"},7,{}])"),
            R"([{"email":" b "},{"email":"a"},7,{}])");
  EXPECT_EQ(compact("[]"), "[]");
  EXPECT_EQ(compact(R"([{"email":"a"},{"email":"x"},{"email":"y"}])"),
            R"([{"email":"a"},{"email":"x"},{"email":"y"}])")
      << "one of them is called b already";
}

TEST_P(ClientSettingsTest, VisionComesBackWhereTheInboundCarriesIt) {
  AddInbound(1, "vless", R"([{"email": "a", "flow": "xtls-rprx-vision"}, {"email": "b", "flow": "other"}])");
  const auto restore = [&](const char* protocol, const char* security) {
    SettingsDocument settings =
        SettingsDocument::Parse(R"({"clients": [{"email": "a"}, {"email": "b"}]})").value();
    const Inbound inbound{
        .Protocol = protocol,
        .StreamSettings = {fmt::format(R"({{"network": "tcp", "security": "{}"}})", security)}};
    const bool restored = store::RestoreVisionFlowForEligibleInbound(Database(), inbound, settings);
    return restored ? CompactJson(ParseJson(settings.Text())->at("clients")) : "";
  };
  EXPECT_EQ(restore("vless", "reality"), R"([{"email":"a","flow":"xtls-rprx-vision"},{"email":"b"}])");
  EXPECT_EQ(restore("vless", "none"), "");
  EXPECT_EQ(restore("trojan", "tls"), "");
}

TEST_ON_BOTH_ENGINES(ClientSettingsTest);

}  // namespace
