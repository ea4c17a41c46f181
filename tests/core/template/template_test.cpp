/*
 * Checks the way of a template into the settings store and back, on both database engines. Saving
 * takes off wrappers, runs the check and makes sure of the api rule before anything is stored. The
 * edits for inbound tags run inside a write of the store, so they can take turns with other
 * threads. The last test needs no store: it fills WARP credentials into a parsed template.
 */
#include "core/template/template.h"

#include "core/template/edits.h"
#include "model/panel/xray_template.h"
#include "support/json.h"
#include "support/loader.h"
#include "support/store_fixture.h"

namespace {

using test::Json;
using test::Written;

constexpr const char* key = "xrayTemplateConfig";
constexpr const char* apiRule = R"({"type": "field", "inboundTag": ["api"], "outboundTag": "api"})";

std::string withRules(const std::string& rules) { return R"({"routing": {"rules": [)" + rules + "]}}"; }

// Puts the text in as a JSON string, so wrapping it again escapes it once more.
std::string wrapped(const std::string& text) {
  std::string wrapper = R"({"other": 1, "xraySetting": )";
  AppendJsonString(wrapper, text);
  return wrapper + "}";
}

class TemplateTest : public test::StoreTest {
 protected:
  void SetUp() override {
    StoreTest::SetUp();
    // A skip in the base SetUp only leaves that function, so it has to be asked for here before
    // the database is used.
    if (IsSkipped()) return;
    settings_.emplace(Database(), Writer(), codec_, Environment());
    template_.emplace(*settings_, loader_, core::TemplateHooks());
  }

  std::string stored() { return settings_->GetString(key).value(); }

  Result<bool> forget(const std::string& tag) {
    return Writer().Run(
        [&](store::Write& write) { return core::RemoveInboundTagReferences(write, *settings_, tag); });
  }

  // The optionals are filled in SetUp, after the base has its database. Members are destroyed in
  // reverse order, so template_ goes before the settings and loader it was built with.
  const Codec codec_;
  test::Loader loader_;
  std::optional<store::Settings> settings_;
  std::optional<core::Template> template_;
};

TEST_P(TemplateTest, StoresWhatPassesTheCheck) {
  const std::string text = withRules(apiRule);
  ASSERT_TRUE(template_->SaveXraySetting(text));
  EXPECT_EQ(stored(), text);  // the same bytes
  // A refused template must leave the stored one as it was.
  EXPECT_FALSE(template_->SaveXraySetting(R"({"outbounds": [{"refused": "no"}]})"));
  EXPECT_EQ(stored(), text);

  // Here the api rule has to be added, so the text is written anew and only its JSON content can
  // be compared.
  ASSERT_TRUE(template_->SaveXraySetting("{}"));
  EXPECT_EQ(Written(stored()), Written(withRules(apiRule)));
}

TEST_P(TemplateTest, WrappersAreTakenOffForGood) {
  const std::string text = withRules(apiRule);
  ASSERT_TRUE(template_->SaveXraySetting(wrapped(wrapped(text))));
  EXPECT_EQ(stored(), text);

  // Written past the template's own save, to get a wrapper into the store. This one holds an
  // object instead of a string.
  ASSERT_TRUE(settings_->SetString(key, R"({"xraySetting": )" + text + "}"));
  EXPECT_EQ(template_->GetXraySetting().value(), text);
  // Reading has also put the unwrapped text back into the store.
  EXPECT_EQ(stored(), text);

  // A text with "inbounds" of its own is taken for a template, even though it has an xraySetting
  // member.
  const std::string nested = R"({"xraySetting": {"a": 1}, "inbounds": []})";
  EXPECT_EQ(core::UnwrapXrayTemplateConfig(nested), nested);
  std::string deep = "{}";
  // Unwrapping stops after eight layers, so one of the nine is left.
  for (int i = 0; i < 9; ++i) deep = wrapped(deep);
  EXPECT_EQ(core::UnwrapXrayTemplateConfig(deep), wrapped("{}"));
}

TEST_P(TemplateTest, RulesFollowTheTagsOfInbounds) {
  const auto rename = [&](const std::string& from, const std::string& to) {
    return Writer().Run(
        [&](store::Write& write) { return core::PropagateInboundTagRename(write, *settings_, from, to); });
  };
  ASSERT_TRUE(template_->SaveXraySetting(withRules(apiRule + std::string(R"(, {"inboundTag": ["a"]})"))));
  EXPECT_EQ(rename("a", "b").value(), true);
  EXPECT_EQ(Written(stored()), Written(withRules(apiRule + std::string(R"(, {"inboundTag": ["b"]})"))));
  EXPECT_EQ(rename("a", "b").value(), false);
  // "b" was the only tag of its rule, so the whole rule goes.
  EXPECT_EQ(forget("b").value(), true);
  EXPECT_EQ(Written(stored()), Written(withRules(apiRule)));
  // An empty tag names no inbound and changes nothing.
  EXPECT_EQ(forget("").value(), false);
}

TEST_P(TemplateTest, ChangesOfTwoThreadsBothStay) {
  // Twenty rules with a tag each: one thread removes the even ones and the other the odd ones.
  // Every removal rewrites the whole template, so if reading it were not part of the same write,
  // one thread could bring back what the other had removed.
  std::string rules = apiRule;
  for (int i = 0; i < 20; ++i) rules += fmt::format(R"(, {{"inboundTag": ["a{}"]}})", i);
  ASSERT_TRUE(template_->SaveXraySetting(withRules(rules)));
  {
    // The closing brace of this block joins both threads, so the store is read only after they are
    // done.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 2; ++thread)
      threads.emplace_back([&, thread] {
        for (int i = thread; i < 20; i += 2) EXPECT_EQ(forget(fmt::format("a{}", i)).value(), true);
      });
  }
  EXPECT_EQ(Written(stored()), Written(withRules(apiRule)));
}

TEST_ON_BOTH_ENGINES(TemplateTest);

TEST(WarpTest, CredentialsGoIntoTheOutbound) {
  // Only the third outbound can be filled: the first has its tag in capitals and the second has no
  // settings.
  json::value config = Json(R"({"outbounds": [{"tag": "WARP", "settings": {}}, {"tag": "warp"},
      {"tag": "warp", "settings": {"peers": [{"keepAlive": 5}]}}]})");
  const json::value registration = Json(R"({"config": {"client_id": "AQL/",
      "interface": {"addresses": {"v4": "172.16.0.2", "v6": ""}},
      "peers": [{"public_key": "pk", "endpoint": {"host": "engage:2408"}}]}})");
  // The v4 address gets "/32", the empty v6 adds no entry, and client_id "AQL/" becomes the
  // reserved bytes 1, 2 and 255. The peer keeps its keepAlive.
  EXPECT_TRUE(core::ApplyWarp(config, {{"private_key", "secret"}}, registration));
  EXPECT_EQ(Written(config), Written(R"({"outbounds": [{"tag": "WARP", "settings": {}}, {"tag": "warp"},
      {"tag": "warp", "settings": {"secretKey": "secret", "address": ["172.16.0.2/32"], "reserved": [1, 2, 255],
          "peers": [{"keepAlive": 5, "publicKey": "pk", "endpoint": "engage:2408"}]}}]})"));

  const json::value before = config;
  const json::value poor = Json(R"({"config": {"client_id": "", "interface": {"addresses": {"v4": ""}},
      "peers": [{"public_key": null, "endpoint": {}}]}})");
  // Empty, null and absent values overwrite nothing. The result is still true, because it tells
  // that an outbound was found, not that it changed.
  EXPECT_TRUE(core::ApplyWarp(config, {{"private_key", "secret"}}, poor));
  EXPECT_EQ(config, before);

  EXPECT_TRUE(core::ApplyWarp(config, {{"private_key", "new"}, {"client_id", "AQL/"}}, Json("{}")));
  EXPECT_EQ(FindText(config.at("outbounds").at(2).at("settings"), "secretKey"), "new");
  // An object without outbounds has nothing to fill. Taking it out of an array gives an lvalue to
  // pass, and the temporary array lives until the end of the statement.
  EXPECT_FALSE(core::ApplyWarp(*Json("[{}]").if_array()->begin(), {}, Json("{}")));
}

}  // namespace
