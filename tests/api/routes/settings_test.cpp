#include "api/api_fixture.h"
#include "base/logging/logger.h"
#include "db/record.h"
#include "store/panel/setting_keys.h"

namespace {

// Its code at 59 s is 287082.
constexpr const char* secret = "GEZDGNBVGY3TQOJQGEZDGNBVGY3TQOJQ";

class SettingsApiTest : public test::ApiTest {
 protected:
  wiring::Wings::Hooks Hooks() override {
    return {.ReloadTelegram = [this] { done += "telegram "; },
            .ReloadDiscord = [this] { done += "discord "; }};
  }
  std::string Update(const json::object& changes) {
    return std::string(Post("/setting/update", changes)["msg"].as_string());
  }
  std::int64_t Epoch() { return db::First<User>(Database(), "ORDER BY id")->LoginEpoch; }

  std::string done;  // what was reloaded
};

constexpr const char* changed = "The parameters have been changed.";

TEST_P(SettingsApiTest, ReadsAndSavesThePage) {
  json::object view = Post("/setting/all")["obj"].as_object();
  EXPECT_EQ(view.size(), store::SettingsView::Fields().size());
  EXPECT_EQ(view["pageSize"], 25);
  EXPECT_EQ(view["hasApiToken"], true);

  view["pageSize"] = 50;
  view["smtpPassword"] = "mail";
  EXPECT_EQ(Update(view), changed);
  EXPECT_EQ(Settings().Get<&AllSetting::PageSize>().value(), 50);

  // What isn't sent stays, secrets too unless they are cleared.
  EXPECT_EQ(Update({{"trafficDiff", 5}}), changed);
  EXPECT_EQ(Settings().Get<&AllSetting::PageSize>().value(), 50);
  EXPECT_EQ(Settings().Get<&AllSetting::SmtpPassword>().value(), "mail");
  EXPECT_EQ(Update({{"clearSmtpPassword", true}}), changed);
  EXPECT_EQ(Settings().Get<&AllSetting::SmtpPassword>().value(), "");

  EXPECT_EQ(Update({{"timeLocation", "Nowhere"}}),
            std::string(changed) + " (time location not exist: Nowhere\n)");
  const json::object refused = Post("/setting/update", {{"webPort", 0}});
  EXPECT_EQ(refused.at("success"), false);
  EXPECT_EQ(refused.at("msg"), "request body failed validation");
  EXPECT_EQ(refused.at("obj").at("issues").at(0).at("field"), "webPort");
}

TEST_P(SettingsApiTest, ShowsNoSecretButKeepsItUntilItIsCleared) {
  for (const Field& field : AllSetting::Fields()) {
    const std::string key = field.Json;
    if (!store::PlaceOfSecret(key)) continue;
    if (key == "twoFactorToken") continue;  // it goes with its switch
    std::string name = key;
    name[0] = static_cast<char>(std::toupper(name[0]));
    ASSERT_TRUE(Settings().SetString(key, "secret"));
    json::object view = Post("/setting/all")["obj"].as_object();
    EXPECT_EQ(view[key], "");
    EXPECT_EQ(view["has" + name], true) << key;
    EXPECT_EQ(Update(view), changed);
    EXPECT_EQ(Settings().GetString(key).value(), "secret");
    EXPECT_EQ(Update({{"clear" + name, true}}), changed);
    EXPECT_EQ(Settings().GetString(key).value(), "") << key;
  }
}

TEST_P(SettingsApiTest, AFaultThatWasStoredBeforeIsToldAndBlocksNothing) {
  ASSERT_TRUE(Settings().SetAll({{"sessionMaxAge", "0"}, {"webCertFile", "/missing"}}));
  EXPECT_EQ(Update({{"pageSize", 50}}), changed);
  EXPECT_EQ(Update(Post("/setting/all")["obj"].as_object()), changed);
  const json::object refused = Post("/setting/update", {{"sessionMaxAge", -1}, {"pageSize", 2000}});
  EXPECT_EQ(refused.at("obj").at("issues").as_array().size(), 2);
  EXPECT_EQ(Post("/setting/all")["obj"].at("faults").at(0).at("field"), "sessionMaxAge");
}

TEST_P(SettingsApiTest, AnswersDefaults) {
  EXPECT_EQ(Post("/setting/defaultSettings")["obj"].at("subEnable"), true);
  EXPECT_EQ(Post("/setting/factoryDefaults")["obj"].at("subPort"), "2096");
  EXPECT_EQ(Get("/setting/getDefaultJsonConfig")["obj"].at("api").at("tag"), "api");
}

TEST_P(SettingsApiTest, GuardsTheSecondFactor) {
  Now = 59'000;
  EXPECT_EQ(Update({{"twoFactorEnable", true}, {"twoFactorToken", secret}}), changed);
  EXPECT_EQ(Epoch(), 1);  // every session ends

  EXPECT_EQ(Update({{"pageSize", 50}}), changed);  // needs no code
  const std::string refusal = std::string(changed) + " (invalid two factor code\n)";
  EXPECT_EQ(Update({{"twoFactorEnable", false}}), refusal);
  EXPECT_EQ(Update({{"twoFactorToken", "MFRGG"}}), refusal);
  EXPECT_EQ(Settings().Get<&AllSetting::TwoFactorToken>().value(), secret);
  EXPECT_EQ(Update({{"twoFactorEnable", false}, {"twoFactorCode", "287082"}}), changed);
  EXPECT_EQ(Settings().Get<&AllSetting::TwoFactorEnable>().value(), false);
  EXPECT_EQ(Epoch(), 1);
}

// There is no core, so every attempt to bring it up to date leaves this line.
std::ptrdiff_t failedUpdates() {
  return std::ranges::count_if(logger::GetLogs(1000, "error"), [](const std::string& line) {
    return line.contains("reconcile xray failed");
  });
}

TEST_P(SettingsApiTest, AppliesAtOnceWhatCannotWait) {
  const std::string token = "1:" + std::string(35, 't');
  const struct {
    json::object Changes;
    const char* Done;
  } cases[] = {
      {{{"pageSize", 50}}, ""},
      {{{"panelOutbound", "warp"}}, "core "},
      {{{"panelOutbound", "warp"}}, ""},
      {{{"tgBotChatId", "1"}}, ""},  // the bot is off
      {{{"tgBotEnable", true}, {"tgBotToken", token}}, "telegram "},
      {{{"pageSize", 60}, {"tgBotToken", ""}}, ""},  // as the page sends it
      {{{"tgBotToken", token}}, ""},
      {{{"tgBotToken", "2" + token}}, "telegram "},
      {{{"clearTgBotToken", true}}, ""},  // refused while the bot is on
      {{{"discordRunTime", "@hourly"}, {"tgBotEnable", false}}, "telegram discord "},
      {{{"discordBotEnable", true}}, ""},
      {{{"discordBotEnable", true}, {"discordBotToken", "t"}, {"discordChannelId", "6"}}, "discord "},
      {{{"discordChannelId", "7"}}, "discord "},
      {{{"pageSize", 30}}, ""},
      {{{"discordChannelId", "8"}, {"webPort", 0}}, ""},
  };
  for (const auto& [changes, expected] : cases) {
    done.clear();
    const auto failedBefore = failedUpdates();
    Update(changes);
    Panel().Core.Xray.PayDebts();
    if (failedUpdates() > failedBefore) done += "core ";
    EXPECT_EQ(done, expected) << CompactJson(changes);
  }
}

TEST_P(SettingsApiTest, ChecksRegularExpressions) {
  const auto check = [&](const std::string& expression) {
    const json::object answer = Post("/setting/validateRegex", {{"regex", expression}});
    return fmt::format("{} {}", answer.at("success").as_bool(),
                       std::string_view(answer.at("msg").as_string()));
  };
  EXPECT_EQ(check("(?i)clash"), "true ");
  EXPECT_EQ(check(std::string(2048, 'a')), "true ");
  EXPECT_EQ(check(std::string(2049, 'a')), "false Regular expression must not exceed 2048 characters");
  EXPECT_TRUE(check("(").starts_with("false Regular expression is invalid: "));
}

TEST_P(SettingsApiTest, ChangesTheUser) {
  const auto update = [&](const json::object& form) {
    return std::string(Post("/setting/updateUser", form)["msg"].as_string());
  };
  const std::string failed = "An error occurred while changing administrator credentials. ";
  const std::string wrong = failed + "(The current username or password is invalid)";
  EXPECT_EQ(update({{"oldUsername", "ann"}, {"oldPassword", "wrong"}}), wrong);
  EXPECT_EQ(update({{"oldUsername", "bob"}, {"oldPassword", "right"}}), wrong);
  json::object form = {{"oldUsername", "ann"}, {"oldPassword", "right"}, {"newUsername", "eve"}};
  EXPECT_EQ(update(form), failed + "(The new username and password are empty)");
  EXPECT_EQ(Epoch(), 0);
  form["newPassword"] = "new";
  const std::string changed = "You have successfully changed the credentials of the administrator.";
  EXPECT_EQ(update(form), changed);
  EXPECT_EQ(update(form), changed) << "asked for again, after the answer was lost";
  EXPECT_EQ(Epoch(), 1);
  EXPECT_TRUE(Panel().Access.Users.CheckUser(Context(), "eve", "new", ""));
}

TEST_P(SettingsApiTest, ManagesApiTokens) {
  const json::value made =
      Post("/setting/apiTokens/create", {{"name", "phone"}, {"scope", "monitor"}})["obj"];
  EXPECT_EQ(made.at("token").as_string().size(), 48u);
  const json::array list = Get("/setting/apiTokens")["obj"].as_array();
  ASSERT_EQ(list.size(), 2u);
  EXPECT_EQ(list[1].at("name"), "phone");
  EXPECT_FALSE(list[1].as_object().contains("token"));

  const std::string id = std::to_string(made.at("id").as_int64());
  const std::string refusal = std::string(changed) + " (token not found with expected scope\n)";
  const json::object refused = Post("/setting/apiTokens/delete/" + id, {{"expectedScope", "admin"}});
  EXPECT_EQ(refused.at("msg").as_string(), refusal);
  EXPECT_EQ(
      Post("/setting/apiTokens/setEnabled/" + id, {{"expectedScope", "monitor"}, {"enabled", false}})["msg"],
      changed);
  EXPECT_EQ(Post("/setting/apiTokens/delete/x")["success"], false);
  EXPECT_EQ(Post("/setting/apiTokens/delete/" + id, {{"expectedScope", "monitor"}})["success"], true);
  EXPECT_EQ(Get("/setting/apiTokens")["obj"].as_array().size(), 1u);
}

TEST_P(SettingsApiTest, TellsWhyANotifierCantWork) {
  const auto message = [&](const char* route) {
    return std::string(Post(std::string("/setting/") + route)["msg"].as_string());
  };
  EXPECT_EQ(message("testSmtp"), "smtpHostNotConfigured");
  EXPECT_EQ(message("testTgBot"), "Telegram bot is not enabled (telegram bot disabled)");
  EXPECT_EQ(message("testDiscord"), "Discord bot is not enabled (discord bot disabled)");
  for (const char* bot : {"tgBotEnable", "discordBotEnable"}) ASSERT_TRUE(Settings().SetBool(bot, true));
  const auto failed = [](const std::string& test, const std::string& reason) {
    return fmt::format("{} test failed: {} ({})", test, reason, reason);
  };
  EXPECT_EQ(message("tgBotCapabilities"), failed("Telegram", "bot is not initialised"));
  EXPECT_EQ(message("testDiscord"), failed("Discord", "discord bot token is not configured"));
}

TEST_P(SettingsApiTest, RestartsThePanelAfterTheAnswer) {
  std::chrono::milliseconds delay{0};
  Panel().RestartPanel = [&](std::chrono::milliseconds asked) { delay = asked; };
  EXPECT_EQ(Post("/setting/restartPanel")["msg"], "The panel was successfully restarted.");
  EXPECT_EQ(delay, std::chrono::seconds(3));
}

TEST_ON_BOTH_ENGINES(SettingsApiTest);

}  // namespace
