#include "store/panel/settings_page.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/panel/users.h"
#include "model/protocols.h"
#include "support/store_fixture.h"

namespace {

constexpr const char* secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";
const Codec sealing("k", {{"k", std::string(32, 'k')}});
const Codec plain;

// Holds a free port of 127.0.0.1, as another program would.
class Listener {
 public:
  Listener() : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    EXPECT_EQ(::bind(socket_, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(::listen(socket_, 1), 0);
    EXPECT_EQ(::getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size), 0);
    Port = ntohs(address.sin_port);
  }
  ~Listener() { ::close(socket_); }

  std::int64_t Port;

 private:
  const int socket_;
};

class SettingsPageTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    if (!IsSkipped()) Use(plain);
  }

  void Use(const Codec& codec, std::map<std::string, std::string> variables = {}) {
    Settings.emplace(Database(), Writer(), codec, Environment(std::move(variables)));
    store::SettingsPage::Hooks hooks;
    hooks.JsonDns = [](const std::string& dns) -> Result<void> {
      if (dns == "bad") return Fail("no servers");
      return {};
    };
    hooks.JsonSubscription = [](const AllSetting& settings) -> Result<void> {
      if (settings.SubJsonMux == "bad") return Fail("no number");
      if (settings.SubJsonRules == "[1]") return Fail("no rule");
      return {};
    };
    hooks.ClashRules = [](const std::string& rules) -> Result<void> {
      if (rules == "bad") return Fail("no target");
      return {};
    };
    hooks.HoldsPort = [this](std::int64_t port) { return port == OwnPort; };
    Page.emplace(Database(), Writer(), *Settings, hooks);
  }

  // Saves the page with one change; returns the error.
  std::string Save(const std::function<void(store::SettingsForm&)>& change) {
    const AllSetting before = Settings->GetAllSetting().value();
    store::SettingsForm wanted{store::WithoutSecrets(before)};
    change(wanted);
    const auto saved = Page->UpdateAllSetting(before, wanted);
    return saved ? "" : saved.error().Text;
  }

  std::optional<store::Settings> Settings;
  std::optional<store::SettingsPage> Page;
  std::int64_t OwnPort = 0;
};

TEST_P(SettingsPageTest, ShowsNoSecretButWhichAreSet) {
  const AllSettingView empty = Page->GetAllSettingView().value();
  EXPECT_FALSE(empty.HasTgBotToken || empty.HasTwoFactorToken || empty.HasLdapPassword || empty.HasApiToken ||
               empty.HasWarpSecret || empty.HasNordSecret || empty.HasSmtpPassword ||
               empty.HasDiscordBotToken);

  ASSERT_TRUE(Settings->SetAll({{"tgBotToken", "t1"},
                                {"twoFactorToken", "t2"},
                                {"ldapPassword", "t3"},
                                {"smtpPassword", "t4"},
                                {"discordBotToken", "t5"},
                                {"warp", "{}"},
                                {"nord", "{}"}}));
  ASSERT_TRUE(db::Insert(Database(), ApiToken{.Name = "a", .Scope = "admin"}));
  const AllSettingView view = Page->GetAllSettingView().value();
  EXPECT_TRUE(view.HasTgBotToken && view.HasTwoFactorToken && view.HasLdapPassword && view.HasApiToken &&
              view.HasWarpSecret && view.HasNordSecret && view.HasSmtpPassword && view.HasDiscordBotToken);
  EXPECT_EQ(
      view.TgBotToken + view.TwoFactorToken + view.LdapPassword + view.SmtpPassword + view.DiscordBotToken,
      "");
}

TEST_P(SettingsPageTest, KeepsBlankSecretsUnlessTheyAreCleared) {
  ASSERT_TRUE(Settings->SetAll({{"tgBotToken", "t1"},
                                {"twoFactorToken", secret},
                                {"twoFactorEnable", "true"},
                                {"ldapPassword", "t3"},
                                {"smtpPassword", "t4"},
                                {"discordBotToken", "t5"}}));
  const auto save = [](store::SettingsForm& s) {
    s.PageSize = 50;
    s.SmtpPassword = "new";
    s.ClearLdapPassword = s.ClearSmtpPassword = true;
  };
  EXPECT_EQ(Save(save), "");
  AllSetting stored = Settings->GetAllSetting().value();
  EXPECT_EQ(stored.PageSize, 50);
  EXPECT_EQ(stored.TgBotToken, "t1");
  EXPECT_EQ(stored.TwoFactorToken, secret);
  EXPECT_EQ(stored.LdapPassword, "");
  EXPECT_EQ(stored.SmtpPassword, "new");
  EXPECT_EQ(stored.DiscordBotToken, "t5");

  EXPECT_EQ(Save([](AllSetting& s) { s.TwoFactorEnable = false; }), "");
  EXPECT_EQ(Settings->GetString("twoFactorToken").value(), "");
}

TEST_P(SettingsPageTest, KeepsWhatOthersChangedMeanwhile) {
  ASSERT_TRUE(
      Settings->SetAll({{"twoFactorEnable", "true"}, {"twoFactorToken", secret}, {"subPort", "bad"}}));
  const auto change = [&](AllSetting& wanted) {
    wanted.PageSize = 50;
    // As new credentials do. Two-factor login that came back without its secret would let nobody in.
    EXPECT_TRUE(Settings->SetAll({{"twoFactorEnable", "false"}, {"twoFactorToken", ""}, {"pageSize", "7"}}));
  };
  EXPECT_EQ(Save(change), "");
  EXPECT_EQ(Settings->GetBool("twoFactorEnable").value(), false);
  EXPECT_EQ(Settings->GetInt("pageSize").value(), 50);
  EXPECT_EQ(Settings->GetString("subPort").value(), "2096");  // repaired on the way
}

TEST_P(SettingsPageTest, LeavesSecretsAloneThatItCannotOpen) {
  Use(sealing);
  ASSERT_TRUE(
      Settings->SetAll({{"smtpPassword", "mail"}, {"twoFactorToken", secret}, {"twoFactorEnable", "true"}}));
  Use(plain);
  EXPECT_TRUE(Page->GetAllSettingView()->HasSmtpPassword);
  EXPECT_EQ(Save([](AllSetting& s) { s.PageSize = 50; }), "");
  Use(sealing);
  EXPECT_EQ(Settings->GetString("smtpPassword").value(), "mail");
  EXPECT_EQ(Settings->GetString("twoFactorToken").value(), secret);
}

TEST_P(SettingsPageTest, RefusesWhatIsWrongAndStoresNothing) {
  const struct {
    std::function<void(AllSetting&)> Change;
    const char* Complaint;
  } cases[] = {
      {[](auto& s) { s.SubHostSortMode = "x"; },
       "subscription host sort mode must be inbound-first or hosts-first"},
      {[](auto& s) { s.SubProfileMode = "x"; }, "subscription profile mode must be none, builtin, or custom"},
      {[](auto& s) { s.SubURI = "ftp://a"; }, "subURI: unsupported URL scheme \"ftp\""},
      {[](auto& s) { s.TgBotAPIServer = "https://"; }, "tgBotAPIServer: URL host is required"},
      {[](auto& s) { s.SubJsonUserAgentRegex = std::string(2049, 'a'); },
       "Regular expression must not exceed 2048 characters"},
      {[](auto& s) { s.SubClashUserAgentRegex = "("; }, "Regular expression is invalid: missing ): (\n"},
      {[](auto& s) { s.SubJsonDns = "bad"; }, "JSON subscription DNS is invalid: no servers"},
      {[](auto& s) { s.SubJsonMux = "bad"; },
       "the clients' apps would refuse the JSON subscription: no number"},
      {[](auto& s) { s.SubDomain = "https://sub.example.com"; },
       "subscription domain must be a host name without scheme, port or path: https://sub.example.com\n"},
      {[](auto& s) {
         s.SubJsonFinalMask = R"({"udp":[{"type":"Salamander","settings":{"password":"abc"}}]})";
       },
       "salamander finalmask password must be at least 4 bytes; xray-core refuses a shorter one"},
      {[](auto& s) { s.WebListen = "localhost"; }, "web listen is not valid ip: localhost\n"},
      {[](auto& s) { s.SubListen = "1.2.3"; }, "Sub listen is not valid ip: 1.2.3\n"},
      {[](auto& s) { s.WebPort = 0; }, "web port is not a valid port: 0\n"},
      {[](auto& s) { s.SubPort = 65536; }, "Sub port is not a valid port: 65536\n"},
      {[](auto& s) { s.SubPort = s.WebPort; },
       "Sub and Web could not use same ip:port,   : 2053  &   : 2053\n"},
      {[](auto& s) {
         s.SubPort = s.WebPort;
         s.WebListen = "::";
         s.SubListen = "127.0.0.1";
       },
       "Sub and Web could not use same ip:port,  127.0.0.1 : 2053  &  :: : 2053\n"},
      {[](auto& s) { s.WebCertFile = "/dev/null"; },
       "cert file </dev/null> or key file <> invalid: /dev/null is no regular file"},
      {[](auto& s) { s.WebBasePath = "a\\b"; }, "URI path contains an invalid character: web base path\n"},
      {[](auto& s) { s.WebBasePath = "a/.."; }, "URI path contains an invalid character: web base path\n"},
      {[](auto& s) { s.WebBasePath = "//a"; }, "URI path contains an invalid character: web base path\n"},
      {[](auto& s) { s.SubPath = "/a b/"; }, "URI path contains an invalid character: subscription path\n"},
      {[](auto& s) { s.SubJsonPath = "\x7f"; },
       "URI path contains an invalid character: subscription JSON path\n"},
      {[](auto& s) { s.SubClashPath = "\t"; },
       "URI path contains an invalid character: subscription Clash path\n"},
      {[](auto& s) { s.TrustedProxyCIDRs = "10.0.0.0/8, proxy,"; },
       "trusted proxy CIDR is not valid: proxy\n"},
      {[](auto& s) { s.TrustedProxyCIDRs = "fe80::1%eth0"; },
       "trusted proxy CIDR is not valid: fe80::1%eth0\n"},
      {[](auto& s) { s.IpLimitAllowlist = "fe80::1%eth0,x"; }, "IP limit allowlist entry is not valid: x\n"},
      {[](auto& s) { s.TimeLocation = "Nowhere"; }, "time location not exist: Nowhere\n"},
      {[](auto& s) { s.SmtpFrom = "a@b, c@d"; }, "SMTP from address is not valid: a@b, c@d\n"},
      {[](auto& s) { s.SmtpTo = "a@b, c@d; e@f"; }, "SMTP recipient is not a mail address: c@d; e@f\n"},
      {[](auto& s) { s.SmtpTo = "Ann <a@b>"; }, "SMTP recipient is not a mail address: Ann <a@b>\n"},
      {[](auto& s) { s.SmtpHost = "mail.example.org:587"; },
       "smtpHost must be a host name without scheme, port or path: mail.example.org:587\n"},
      {[](auto& s) { s.LdapHost = "ldap://dir.example.org"; },
       "ldapHost must be a host name without scheme, port or path: ldap://dir.example.org\n"},
      {[](auto& s) { s.TgBotToken = "1234567:AAcut-off"; },
       "tgBotToken is no bot token, which has digits, a colon and 35 characters"},
      {[](auto& s) { s.TgBotChatId = "@keeper"; }, "tgBotChatId: \"@keeper\" is no number"},
      {[](auto& s) { s.TgBotChatId = "1 2"; }, "tgBotChatId: \"1 2\" is no number"},
      {[](auto& s) { s.TgBotProxy = "127.0.0.1:1080"; },
       "tgBotProxy must be a URL that begins with socks5://, http:// or https://"},
      {[](auto& s) { s.DiscordChannelId = "#alerts"; }, "discordChannelId: \"#alerts\" is no number"},
      {[](auto& s) { s.DiscordAdminIds = "7, keeper"; }, "discordAdminIds: \"keeper\" is no number"},
      {[](auto& s) { s.TwoFactorEnable = true; }, "two-factor login needs a secret in base32"},
      {[](auto& s) {
         s.TwoFactorEnable = true;
         s.TwoFactorToken = "!";
       },
       "two-factor login needs a secret in base32"},
      {[](auto& s) {
         s.SubClashEnable = true;
         s.SubClashPath = "sub";
       },
       "two subscription routes have the same path: /sub/"},
      {[](auto& s) {
         s.SubClashEnableRouting = true;
         s.SubClashRules = "bad";
       },
       "subClashRules: no target"},
  };
  const auto before = test::Dump(Database());
  for (const auto& [change, complaint] : cases) EXPECT_EQ(Save(change), complaint);
  EXPECT_EQ(test::Dump(Database()), before);

  const std::string schedule = Save([](AllSetting& s) { s.TgRunTime = "soon"; });
  EXPECT_TRUE(schedule.starts_with("tgRunTime: cron schedule <soon> is not valid: ")) << schedule;
  const std::string pair = Save([](AllSetting& s) { s.SubCertFile = "/missing"; });
  EXPECT_TRUE(pair.starts_with("cert file </missing> or key file <> invalid: ")) << pair;
}

TEST_P(SettingsPageTest, OlderFaultsBlockNoOtherChangeAndAreTold) {
  EXPECT_THAT(Page->FindFaults().value(), testing::IsEmpty());
  ASSERT_TRUE(Settings->SetAll({{"subJsonMux", "bad"},
                                {"subJsonRules", "[1]"},
                                {"subDomain", "sub.example.com:2096"},
                                {"webCertFile", "/missing"},
                                {"webKeyFile", "/missing"},
                                {"sessionMaxAge", "0"},
                                {"tgBotChatId", "@keeper"},
                                {"ldapEnable", "true"},
                                {"ldapInboundTags", "in-1, in-2"}}));
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = true, .Port = 1, .Protocol = "vless", .Tag = "in-1"}));
  EXPECT_EQ(Save([](AllSetting& s) {
              s.TwoFactorEnable = true;
              s.TwoFactorToken = secret;
            }),
            "");
  EXPECT_EQ(Save([](AllSetting& s) { s.SubJsonMux = ""; }), "");
  EXPECT_EQ(Save([](AllSetting& s) { s.SubJsonRules = ""; }), "");
  EXPECT_NE(Save([](AllSetting& s) { s.SubJsonMux = "bad"; }), "");
  EXPECT_EQ(Save([](AllSetting& s) { s.SubClashRules = "bad"; }), "") << "nobody gets them";
  EXPECT_NE(Save([](AllSetting& s) { s.SubClashEnableRouting = true; }), "");

  const store::SettingsView view = Page->GetAllSettingView().value();
  std::vector<std::string> faults;
  for (const Issue& fault : view.Faults) faults.push_back(fault.Field + ": " + fault.Message);
  using testing::StartsWith;
  EXPECT_THAT(faults, testing::UnorderedElementsAre(
                          StartsWith("sessionMaxAge: "), StartsWith("subDomain: subscription domain must"),
                          StartsWith("webCertFile: cert file </missing>"), StartsWith("tgBotChatId: "),
                          "ldapHost: ldapHost is missing", "ldapInboundTags: no inbound has the tag in-2"));

  // Whoever touches a faulty setting has to get it right.
  EXPECT_NE(Save([](AllSetting& s) { s.WebKeyFile = "/other"; }), "");
  EXPECT_EQ(Save([](AllSetting& s) { s.WebCertFile = s.WebKeyFile = ""; }), "");
  EXPECT_NE(Save([](AllSetting& s) { s.WebCertFile = s.WebKeyFile = "/missing"; }), "");
}

TEST_P(SettingsPageTest, SwitchesNothingOnThatLacksAPart) {
  const std::string token = "1:" + std::string(35, 't');
  const auto mail = [](AllSetting& s) {
    s.SmtpEnable = true;
    s.SmtpHost = "mail.example.org";
    s.SmtpTo = "ann@example.org";
  };
  const struct {
    std::function<void(AllSetting&)> Change;
    const char* Complaint;
  } cases[] = {
      {[](auto& s) { s.TgBotEnable = true; }, "tgBotToken is missing"},
      {[](auto& s) {
         s.DiscordBotEnable = true;
         s.DiscordChannelId = "7";
       },
       "discordBotToken is missing"},
      {[](auto& s) {
         s.DiscordBotEnable = true;
         s.DiscordBotToken = "t";
       },
       "discordChannelId is missing"},
      {[](auto& s) { s.SmtpEnable = true; }, "smtpHost is missing"},
      {mail, "smtpFrom is missing"},
      {[](auto& s) { s.LdapEnable = true; }, "ldapHost is missing"},
      {[](auto& s) { s.ExternalTrafficInformEnable = true; }, "externalTrafficInformURI is missing"},
      {[&](auto& s) {
         mail(s);
         s.SmtpUsername = "panel@example.org";
         s.TgBotEnable = true;
         s.TgBotToken = token;
       },
       ""},
      {[](auto& s) { s.PageSize = 50; }, ""},  // the page sends no token then
      {[](auto& s) { s.SmtpTo = " "; }, "smtpTo is missing"},
  };
  for (const auto& [change, complaint] : cases) EXPECT_EQ(Save(change), complaint);
  EXPECT_EQ(Save([](store::SettingsForm& s) { s.ClearTgBotToken = true; }), "tgBotToken is missing");
  EXPECT_EQ(Save([](store::SettingsForm& s) { s.TgBotEnable = false, s.ClearTgBotToken = true; }), "");
}

TEST_P(SettingsPageTest, StoresTheNormalForm) {
  EXPECT_EQ(Save([](AllSetting& s) {
              s.SubHostSortMode = "";
              s.SubProfileMode = "";
              s.SubProfileUrl = "https://example.org";
              s.SubURI = " HTTPS://user@example.org/s ";
              s.SubDomain = " Пример.рф ";
              s.WebBasePath = "panel";
              s.SubJsonPath = "";
              s.TgRunTime = " ";
              s.TimeLocation = "";
              s.TrustedProxyCIDRs = " 10.0.0.1, fd00::/8,,";
              s.SubEnable = false;  // nobody tries to listen there
              s.SubListen = " 127.0.0.1 ";
              s.SmtpFrom = "The Panel <panel@example.org>";
            }),
            "");
  const AllSetting stored = Settings->GetAllSetting().value();
  EXPECT_EQ(stored.SubHostSortMode, "inbound-first");
  EXPECT_EQ(stored.SubProfileMode, "custom");
  EXPECT_EQ(stored.SubURI, "https://example.org/s");
  EXPECT_EQ(stored.SubDomain, "xn--e1afmkfd.xn--p1ai");
  EXPECT_EQ(stored.WebBasePath, "/panel/");
  EXPECT_EQ(stored.SubJsonPath, "/");
  EXPECT_EQ(stored.SubListen, "127.0.0.1");
}

TEST_P(SettingsPageTest, RefusesAnAddressThatServersCouldNotOpen) {
  const Listener other;
  const auto move = [&](AllSetting& s) {
    s.WebListen = "127.0.0.1";
    s.WebPort = other.Port;
  };
  EXPECT_NE(Save(move), "");
  OwnPort = other.Port;  // the panel listens there itself, and lets go of it before it starts anew
  EXPECT_EQ(Save(move), "");
  EXPECT_NE(Save([&](AllSetting& s) { s.WebListen = "192.0.2.1"; }), "");  // not of this machine

  // The second server counts only while it is on.
  const Listener third;
  const auto moveSub = [&](AllSetting& s) {
    s.SubListen = "127.0.0.1";
    s.SubPort = third.Port;
  };
  EXPECT_NE(Save(moveSub), "");
  EXPECT_EQ(Save([&](AllSetting& s) {
              moveSub(s);
              s.SubEnable = false;
            }),
            "");
  EXPECT_NE(Save([](AllSetting& s) { s.SubEnable = true; }), "");
}

TEST_P(SettingsPageTest, RefusesThePortOfAnInbound) {
  std::int64_t port;
  { port = Listener().Port; }
  Inbound inbound{.Enable = true, .Listen = "127.0.0.1", .Port = port, .Protocol = "vless", .Tag = "in"};
  inbound.Id = db::Insert(Database(), inbound).value();
  const auto move = [&](AllSetting& s) { s.SubPort = port; };
  EXPECT_EQ(Save(move),
            fmt::format("the subscription server can't listen on port {}: inbound in holds it", port));

  for (const auto& change : std::vector<std::function<void(Inbound&)>>{
           [](Inbound& in) { in.Protocol = "wireguard"; },  // UDP
           [](Inbound& in) { in.Enable = false; },
           [](Inbound& in) { in.NodeID = 1; },
       }) {
    Inbound harmless = inbound;
    change(harmless);
    ASSERT_TRUE(db::Save(Database(), harmless));
    EXPECT_EQ(Save(move), "");
    EXPECT_EQ(Save([](AllSetting& s) { s.SubPort = 2096; }), "");
  }
}

// Nobody listens there while the core is stopped, but it will want these ports back.
TEST_P(SettingsPageTest, RefusesThePortsOfTheCoreItself) {
  const std::int64_t tuic =
      db::Insert(Database(), Inbound{.Enable = true, .Protocol = "tuic", .Tag = "t"}).value();
  const std::int64_t relay = RelayPort("tuic", tuic);
  EXPECT_EQ(Save([&](AllSetting& s) { s.WebPort = relay; }),
            fmt::format("the panel server can't listen on port {}: inbound t has its relay there", relay));
  EXPECT_EQ(
      Save([](AllSetting& s) { s.SubPort = 62789; }),
      "the subscription server can't listen on port 62789: inbound api of the core's template holds it");
}

TEST_P(SettingsPageTest, RefusesAPortThatIsForwardedToAClient) {
  std::int64_t port;
  { port = Listener().Port; }
  const std::string settings =
      fmt::format(R"({{"server": {{}}, "clients": [{{"email": "ann", "enable": true, "publicKey": "k",)"
                  R"("allowedIPs": ["10.8.1.2/32"], "forwardedPorts": "80, {}"}}]}})",
                  port);
  ASSERT_TRUE(db::Insert(
      Database(),
      Inbound{
          .Enable = true, .Port = 51820, .Protocol = "amneziawg", .Settings = {settings}, .Tag = "tunnel"}));
  EXPECT_EQ(
      Save([&](AllSetting& s) { s.WebPort = port; }),
      fmt::format("the panel server can't listen on port {}: inbound tunnel forwards it to its client ann",
                  port));
  EXPECT_NE(Save([&](AllSetting& s) { s.SubPort = port; }), "");
}

TEST_P(SettingsPageTest, MeasuresThePanelByThePortThatItListensOn) {
  Use(plain, {{"TOLVI_PORT", "2096"}});
  EXPECT_EQ(Save([](AllSetting& s) { s.SubPort = 2053; }), "");
  EXPECT_NE(Save([](AllSetting& s) { s.SubPort = 2096; }), "");
  EXPECT_EQ(Page->GetAllSettingView()->WebPort, 2096);
  EXPECT_TRUE(Page->GetAllSettingView()->HasFixedPort);
}

TEST_P(SettingsPageTest, RepairsOneSettingWhateverTheOthersAre) {
  ASSERT_TRUE(Settings->SetAll({{"smtpFrom", "nobody"}, {"subPort", "x"}, {"webCertFile", "/missing"}}));
  ASSERT_TRUE(Page->ChangeSettings({{"webPort", "8443"}, {"webBasePath", "panel"}}));
  EXPECT_EQ(Settings->GetWebPort().value(), 8443);
  EXPECT_EQ(Settings->GetString("webBasePath").value(), "/panel/");
  EXPECT_EQ(Settings->GetString("smtpFrom").value(), "nobody");

  const auto before = test::Dump(Database());
  for (const store::Settings::Texts& wrong : std::vector<store::Settings::Texts>{
           {{"webPort", "70000"}},
           {{"webPort", "x"}},
           {{"unknown", "1"}},
           {{"webListen", "localhost"}},
           {{"webDomain", "http://x/"}},
           {{"webDomain", "example.org:2053"}},
           {{"subDomain", "example.org:2096"}},
           {{"pageSize", "10"}, {"timeLocation", "Nowhere"}},
           {{"webPort", "2096"}},  // that of the subscription server
       })
    EXPECT_FALSE(Page->ChangeSettings(wrong));
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_ON_BOTH_ENGINES(SettingsPageTest);

}  // namespace
