#include "core/assembly/sections.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;
using test::Written;

struct Case {
  const char* Before;
  const char* After;
};

void check(const std::function<void(json::value&)>& repair, std::initializer_list<Case> cases) {
  for (const auto& [before, after] : cases) {
    json::value section = Json(before);
    repair(section);
    EXPECT_EQ(Written(section), Written(after)) << before;
  }
}

TEST(SectionsTest, LogFilesGoIntoThePanelsFolder) {
  check([](json::value& log) { core::ResolveXrayLogPaths(log, "/var/log/panel"); },
        {{R"({"access": "/tmp/a.log", "error": "C:\\logs\\e.log\\"})",
          R"({"access": "/var/log/panel/a.log", "error": "/var/log/panel/e.log"})"},
         {R"({"Access": "x/a.log", "Error": "none"})",
          R"({"access": "/var/log/panel/a.log", "error": "none"})"},
         {R"({"ACCESS": "b", "access": "a"})", R"({"access": "/var/log/panel/a"})"},
         {R"({"access": "  ", "error": "None"})", R"({"access": "  ", "error": "None"})"},
         {R"({"access": "..", "error": "//"})", R"({"access": "..", "error": "//"})"},
         {R"({"access": "a/./", "error": 5, "loglevel": "x"})",
          R"({"access": "a/./", "error": 5, "loglevel": "x"})"},
         {"[]", "[]"},
         {"null", "null"}});
}

TEST(SectionsTest, TheApiOffersWhatThePanelCalls) {
  check(core::EnsureAPIServices,
        {{R"({"tag": "api", "services": ["StatsService", 5]})",
          R"({"tag": "api", "services": ["StatsService", 5, "HandlerService", "RoutingService"]})"},
         {R"({"services": "x"})", R"({"services": ["HandlerService", "StatsService", "RoutingService"]})"},
         {"null", "null"}});
}

TEST(SectionsTest, EveryLevelCountsWhoIsOnline) {
  check(core::EnsureStatsPolicy,
        {{R"({"levels": {"0": {"statsUserOnline": false}, "1": {}, "2": 5}})",
          R"({"levels": {"0": {"statsUserOnline": true}, "1": {"statsUserOnline": true}, "2": 5}})"},
         {R"({"levels": {"1": {}}})",
          R"({"levels": {"0": {"statsUserOnline": true}, "1": {"statsUserOnline": true}}})"},
         {"{}", R"({"levels": {"0": {"statsUserOnline": true}}})"},
         {"null", "null"}});
}

TEST(SectionsTest, DisabledRulesGoButNotTheApiRule) {
  check(
      core::StripDisabledRules,
      {{R"({"rules": [{"outboundTag": "a", "enabled": false}, {"outboundTag": "b", "enabled": true, "comment": "c"},
                        {"outboundTag": "c", "enabled": "no"}, 5,
                        {"outboundTag": "api", "inboundTag": ["x", "api"], "enabled": false}]})",
        R"({"rules": [{"outboundTag": "b"}, {"outboundTag": "c"}, 5,
                        {"outboundTag": "api", "inboundTag": ["x", "api"]}]})"},
       {R"({"rules": "x"})", R"({"rules": "x"})"}});
  EXPECT_TRUE(core::IsApiRule(Json(R"({"outboundTag": "api", "inboundTag": "api"})")));
  EXPECT_FALSE(core::IsApiRule(Json(R"({"outboundTag": "API", "inboundTag": ["api"]})")));
  EXPECT_FALSE(core::IsApiRule(Json(R"({"outboundTag": "api"})")));
}

TEST(SectionsTest, ScriptsStandAloneOrGo) {
  check([](json::value& section) { core::DropRefusedScript(section, "routing", core::RoutingScriptRefused); },
        {{R"({"script": "s", "domainStrategy": "AsIs"})", R"({"domainStrategy": "AsIs"})"},
         {R"({"script": "s", "rules": [1]})", R"({"rules": [1]})"},
         {R"({"script": "s", "rules": [], "domainStrategy": null})",
          R"({"script": "s", "rules": [], "domainStrategy": null})"},
         {R"({"script": 5, "rules": [1]})", R"({"script": 5, "rules": [1]})"}});
  check([](json::value& section) { core::DropRefusedScript(section, "dns", core::DnsScriptRefused); },
        {{R"({"script": "s", "disableFallback": true})", R"({"disableFallback": true})"},
         {R"({"script": "s", "servers": ["a", {"domains": ["b"]}]})",
          R"({"servers": ["a", {"domains": ["b"]}]})"},
         {R"({"script": "s", "servers": [{"finalQuery": true}]})", R"({"servers": [{"finalQuery": true}]})"},
         {R"({"script": "s", "servers": ["a", {"domains": []}]})",
          R"({"script": "s", "servers": ["a", {"domains": []}]})"}});
}

}  // namespace
