#include "store/panel/settings.h"

#include <regex>

#include "db/record.h"
#include "model/panel/rows.h"
#include "model/panel/xray_template.h"
#include "store/panel/host_bound.h"
#include "store/panel/setting_keys.h"
#include "support/store_fixture.h"

namespace {

const Codec sealing("k", {{"k", std::string(32, 'k')}});
const Codec plain;

class SettingsTest : public test::StoreTest {
 protected:
  store::Settings Open(const Codec& codec = plain, std::map<std::string, std::string> variables = {}) {
    return store::Settings(Database(), Writer(), codec, Environment(std::move(variables)));
  }

  void Insert(const std::string& key, const std::string& value) {
    ASSERT_TRUE(db::Insert(Database(), Setting{.Key = key, .Value = value}));
  }

  std::vector<std::string> Rows(const std::string& key) {
    return Database().Query<std::string>("SELECT value FROM settings WHERE key = ? ORDER BY id", key).value();
  }
};

TEST_P(SettingsTest, ReadsTheRowElseTheDefault) {
  store::Settings settings = Open();
  EXPECT_EQ(settings.GetString("subPath").value(), "/sub/");
  EXPECT_EQ(settings.Get<&AllSetting::SubPort>().value(), 2096);
  EXPECT_EQ(settings.Get<&AllSetting::SubEnable>().value(), true);
  EXPECT_EQ(settings.GetXrayConfigTemplate().value(), DefaultXrayTemplate);
  EXPECT_EQ(settings.GetString("externalSubHwid").error().Text,
            "key <externalSubHwid> not in defaultValueMap");

  ASSERT_TRUE(settings.SetAll({{"subPath", ""}, {"subPort", ""}, {"subEnable", ""}}));
  EXPECT_EQ(settings.GetString("subPath").value(), "");
  EXPECT_EQ(settings.Get<&AllSetting::SubPort>().value(), 2096);  // an empty text is no number
  EXPECT_EQ(settings.Get<&AllSetting::SubEnable>().value(), true);

  ASSERT_TRUE(settings.SetAll({{"subPort", "1x"}, {"subEnable", "yes"}}));
  EXPECT_FALSE(settings.Get<&AllSetting::SubPort>());
  EXPECT_FALSE(settings.Get<&AllSetting::SubEnable>());

  const AllSetting all = settings.GetAllSetting().value();  // must open even then
  EXPECT_EQ(all.SubPort, 2096);
  EXPECT_EQ(all.SubEnable, true);
  EXPECT_EQ(all.SubPath, "");
}

TEST_P(SettingsTest, KeepsOneValueWhenAKeyHasSeveralRows) {
  Insert("subTitle", "first");
  Insert("subTitle", "second");
  store::Settings settings = Open();
  EXPECT_EQ(settings.GetString("subTitle").value(), "first");
  EXPECT_EQ(settings.GetAllSetting()->SubTitle, "first");
  ASSERT_TRUE(settings.SetString("subTitle", "third"));
  EXPECT_EQ(Rows("subTitle"), (std::vector<std::string>{"third", "third"}));
}

TEST_P(SettingsTest, WritesAllRowsOrNone) {
  store::Settings settings = Open();
  ASSERT_TRUE(settings.SetString("subTitle", "before"));
  const auto before = test::Dump(Database());
  const store::Settings::Texts pair = {{"nodeMtlsCaCertPem", "a"}, {"nodeMtlsCaKeyPem", "b"}};
  bool wrote = false;
  for (int step = 0; !wrote; ++step) {
    FailAt(step);
    wrote = settings.SetAll(pair).has_value();
    FailNoMore();
    if (wrote) break;
    EXPECT_EQ(test::Dump(Database()), before) << "failed at statement " << step;
  }
  EXPECT_EQ(settings.GetString("nodeMtlsCaKeyPem").value(), "b");
}

TEST_P(SettingsTest, ReplacesOnlyWhatTheCallerHasRead) {
  store::Settings settings = Open(sealing);
  for (const char* key : {"xrayTemplateConfig", "warp"}) {
    EXPECT_EQ(settings.Replace(key, "something", "1").value(), false);
    EXPECT_EQ(settings.Replace(key, std::nullopt, "1").value(), true);
    EXPECT_EQ(settings.Replace(key, std::nullopt, "2").value(), false);
    EXPECT_EQ(settings.Replace(key, settings.GetStored(key).value(), "2").value(), true);
    EXPECT_EQ(settings.GetString(key).value(), "2");
  }
}

TEST_P(SettingsTest, SealsSecretsAndReadsPlainOnes) {
  Insert("smtpPassword", "old");
  store::Settings settings = Open(sealing);
  EXPECT_EQ(settings.GetString("smtpPassword").value(), "old");
  const std::regex secrets(".*(secret|password|token|credential|key)(?!File).*", std::regex::icase);
  for (const auto& [key, value] : store::SettingDefaults(Environment())) {
    if (!std::regex_match(key, secrets)) continue;
    ASSERT_TRUE(settings.SetString(key, "secret"));
    EXPECT_TRUE(Codec::IsEncrypted(Rows(key).front())) << key;
    EXPECT_EQ(settings.GetString(key).value(), "secret");
  }
  EXPECT_EQ(settings.GetAllSetting()->SmtpPassword, "secret");
  ASSERT_TRUE(settings.SetString("smtpHost", "mail"));
  EXPECT_EQ(Rows("smtpHost").front(), "mail");

  store::Settings withoutKey = Open(plain);
  EXPECT_FALSE(withoutKey.GetString("smtpPassword"));
  EXPECT_TRUE(withoutKey.IsSet("smtpPassword").value());
  EXPECT_EQ(withoutKey.GetAllSetting()->SmtpPassword, "");
}

TEST_P(SettingsTest, DrawsItsIdentityOnce) {
  store::Settings settings = Open(sealing);
  const std::string guid = settings.GetPanelGuid().value();
  const std::string device = settings.ExternalSubscriptionHwid();
  EXPECT_EQ(guid.size(), 36u);
  EXPECT_TRUE(device.starts_with("korvo-server-"));

  store::Settings later = Open(sealing);
  EXPECT_EQ(later.GetPanelGuid().value(), guid);
  EXPECT_EQ(later.ExternalSubscriptionHwid(), device);

  for (int step = 0, failed = true; failed; ++step) {
    FailAt(step);
    const auto readGuid = later.GetPanelGuid();
    EXPECT_TRUE(!readGuid || *readGuid == guid) << "step " << step;
    failed = FailNoMore();
  }

  // Blank rows count as none.
  ASSERT_TRUE(later.SetAll({{"panelGuid", ""}, {"externalSubHwid", " "}}));
  store::Settings cloned = Open(plain);
  EXPECT_NE(cloned.GetPanelGuid().value(), guid);
  EXPECT_NE(cloned.ExternalSubscriptionHwid(), device);
}

TEST_P(SettingsTest, AnswersAnIdentityThatCannotBeStored) {
  store::Settings settings = Open();
  FailAt(0);
  EXPECT_FALSE(settings.GetPanelGuid());
  FailAt(0);
  EXPECT_EQ(settings.ExternalSubscriptionHwid(), "");
  FailAt(2);  // after both reads
  const std::string guid = settings.GetPanelGuid().value();
  FailNoMore();
  EXPECT_EQ(settings.GetPanelGuid().value(), guid);
}

TEST_P(SettingsTest, MakesLinksOfTypedAddresses) {
  store::Settings settings = Open();
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {" example.org/help ", "https://example.org/help"},
      {"http://example.org", "http://example.org"},
      {"mailto:a@example.org", "mailto:a@example.org"},
      {"tel:+49", "tel:+49"},
      {"example.org:8443", "https://example.org:8443"},
      {"javascript://x%0aalert(1)", ""},
      {"Java\tScript:alert(1)", ""},
      {"data:text/html,x", ""},
  };
  for (const auto& [typed, link] : cases) {
    ASSERT_TRUE(settings.SetString("subSupportUrl", typed));
    EXPECT_EQ(settings.GetSubSupportUrl().value(), link) << typed;
  }
}

TEST_P(SettingsTest, GuessesTheProfileModeOfOldInstallations) {
  store::Settings settings = Open();
  EXPECT_EQ(settings.GetAllSetting()->SubProfileMode, "none");
  ASSERT_TRUE(settings.SetString("subProfileUrl", "https://example.org"));
  EXPECT_EQ(settings.GetAllSetting()->SubProfileMode, "custom") << "the next save would lose the address";
  ASSERT_TRUE(settings.SetString("subProfileMode", "builtin"));
  EXPECT_EQ(settings.GetAllSetting()->SubProfileMode, "builtin");
  ASSERT_TRUE(settings.SetString("subProfileMode", "other"));
  EXPECT_EQ(settings.GetAllSetting()->SubProfileMode, "none");
}

TEST_P(SettingsTest, BuildsTheAddressOfSubscriptions) {
  const struct {
    store::Settings::Texts Settings;
    const char* Host;
    const char* Base;
  } cases[] = {
      {{}, "panel.example.org:2053", "http://panel.example.org:2096"},
      {{}, "[2001:db8::1]:2053", "http://[2001:db8::1]:2096"},
      {{{"subPort", "80"}}, "a", "http://a"},
      {{{"subPort", "443"}}, "a", "http://a:443"},
      {{{"subCertFile", "c"}, {"subKeyFile", "k"}}, "a", "https://a"},
      {{{"subPort", "80"}, {"subDomain", "s.example.org"}}, "a", "https://s.example.org:80"},
      {{{"subKeyFile", ""}}, "a", "http://s.example.org"},
  };
  store::Settings settings = Open();
  for (const auto& [texts, host, base] : cases) {
    ASSERT_TRUE(settings.SetAll(texts));
    EXPECT_EQ(settings.BuildSubURIBase(host).value(), base);
  }
}

TEST_P(SettingsTest, PresetsTheFormsOfThePages) {
  store::Settings settings = Open();
  json::object presets = settings.GetDefaultSettings("a:2053").value();
  EXPECT_EQ(presets["subEnable"], true);
  EXPECT_EQ(presets["pageSize"], 25);
  EXPECT_EQ(presets["subURI"], "http://a:2096/sub/");
  EXPECT_EQ(presets["subJsonURI"], "");

  ASSERT_TRUE(settings.SetAll({{"subURI", "https://cdn.example.org/s"}, {"subJsonEnable", "true"}}));
  presets = settings.GetDefaultSettings("a").value();
  EXPECT_EQ(presets["subURI"], "https://cdn.example.org/s/");  // the id of a subscription follows
  EXPECT_EQ(presets["subJsonURI"], "https://cdn.example.org/json/");

  ASSERT_TRUE(settings.SetAll({{"subURI", ""}, {"subEnable", "false"}}));
  EXPECT_EQ(settings.GetDefaultSettings("a").value()["subURI"], "");

  const store::Settings::Texts defaults = settings.GetFactoryDefaults();
  EXPECT_EQ(defaults.size(), AllSetting::Fields().size() - 5);
  EXPECT_EQ(defaults.at("subPort"), "2096");
  EXPECT_FALSE(defaults.contains("smtpPassword"));
}

TEST_P(SettingsTest, TakesPortAndFirstPathFromOutside) {
  EXPECT_EQ(Open(plain, {{"TOLVI_PORT", "8443"}}).GetWebPort().value(), 8443);
  for (const char* useless : {"0", "65536", "x", ""})
    EXPECT_EQ(Open(plain, {{"TOLVI_PORT", useless}}).GetWebPort().value(), 2053) << useless;

  EXPECT_EQ(Open(plain, {{"TOLVI_INIT_WEB_BASE_PATH", "panel"}}).GetBasePath().value(), "/panel/");
  EXPECT_EQ(Open(plain, {{"TOLVI_INIT_WEB_BASE_PATH", "a b"}}).GetBasePath().value(), "/");
  ASSERT_TRUE(Open().SetString("webBasePath", " x/y "));
  EXPECT_EQ(Open(plain, {{"TOLVI_INIT_WEB_BASE_PATH", "panel"}}).GetBasePath().value(), "/x/y/");
}

TEST_P(SettingsTest, ResetsWhatLocksOperatorsOut) {
  store::Settings settings = Open();
  const store::Settings::Texts defaults = settings.GetFactoryDefaults();
  store::Settings::Texts locking{{"webPort", "1"}, {"webDomain", "x"}, {"webBasePath", "/x/"}};
  for (const auto& [key, value] : defaults)
    if (key.ends_with("Listen")) locking[key] = "192.0.2.1";
  ASSERT_TRUE(settings.SetAll(locking));
  ASSERT_TRUE(settings.SetString("subPort", "3000"));
  ASSERT_TRUE(settings.ResetSettings());
  for (const auto& [key, value] : locking)
    EXPECT_EQ(settings.GetString(key).value(), defaults.at(key)) << key;
  EXPECT_EQ(settings.Get<&AllSetting::SubPort>().value(), 3000);
}

// Otherwise an import would send this machine's clients to another one.
TEST_P(SettingsTest, AddressesAndCertificatesAreBoundToTheMachine) {
  const std::regex ofMachine("(?!smtp|ldap|external|subIncy).*(Listen|Domain|Port|Cert|Key|URI|Guid).*");
  for (const auto& [key, value] : store::SettingDefaults(Environment())) {
    if (!std::regex_match(key, ofMachine)) continue;
    Insert(key, "mine");
    EXPECT_TRUE(store::CaptureHostBoundSettings(Database())->contains(key)) << key;
  }
}

TEST_P(SettingsTest, FallsBackToTheZoneOfTheMachine) {
  store::Settings settings = Open();
  ASSERT_TRUE(settings.SetString("timeLocation", "Asia/Tokyo"));
  EXPECT_EQ(settings.GetTimeLocation()->Name(), "Asia/Tokyo");
  ASSERT_TRUE(settings.SetString("timeLocation", "Nowhere/Town"));
  EXPECT_EQ(settings.GetTimeLocation()->Name(), TimeZone().Name());
}

TEST_ON_BOTH_ENGINES(SettingsTest);

}  // namespace
