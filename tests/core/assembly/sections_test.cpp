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
         {R"({"access": "..", "error": "//"})", R"({"access": "none", "error": "none"})"},
         {R"({"access": "/etc/a\u0000/.", "acce\u017f\u017f": "/etc/b", "error": "/etc/c\\."})",
          R"({"access": "none", "error": "none"})"},
         {R"({"error": 5, "loglevel": "x"})", R"({"error": 5, "loglevel": "x"})"},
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

TEST(SectionsTest, WhateverTheTemplateSaysTheCoreCounts) {
  const std::string user = R"("statsUserUplink": true, "statsUserDownlink": true, "statsUserOnline": true)";
  const std::string system = R"("system": {"statsInboundUplink": true, "statsInboundDownlink": true,
                                           "statsOutboundUplink": true, "statsOutboundDownlink": true})";
  const auto policy = [&](const std::string& levels) {
    return fmt::format(R"({{"levels": {{{}}}, {}}})", levels, system);
  };
  const std::vector<core::InboundConfig> inbounds = {
      {.Settings = {R"({"userLevel": 3, "clients": [{"email": "a", "Level": 7}, {"email": "b"}]})"}},
      {.Settings = {"broken"}}};
  const std::string ofInbounds = fmt::format(R"("0": {{{0}}}, "3": {{{0}}}, "7": {{{0}}})", user);
  const std::pair<std::string, std::string> cases[] = {
      {"null", policy(ofInbounds)},
      {"{}", policy(ofInbounds)},
      {R"({"levels": {"0": null, "3": 5, "9": {"StatsUserUplink": false}}})",
       policy(fmt::format(R"("0": {{{0}}}, "3": 5, "7": {{{0}}}, "9": {{{0}}})", user))},
      {R"({"Levels": {"0": {"handshake": 4}}, "system": {"statsInboundUplink": false}})",
       policy(fmt::format(R"("0": {{"handshake": 4, {0}}}, "3": {{{0}}}, "7": {{{0}}})", user))},
      {"[]", "[]"}};
  for (const auto& [before, after] : cases) {
    json::value section = Json(before);
    core::EnsureStatsPolicy(section, inbounds);
    EXPECT_EQ(Written(section), Written(after)) << before;
  }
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
