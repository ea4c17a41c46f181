/*
 * Checks what WithEmptyLists makes of a configuration that names list files which the folder
 * lacks. Each case puts one section into a small document, sends it through core::Config and back
 * to JSON, and compares that section alone. References to files that exist, and text that only
 * looks like a reference, have to come through unchanged.
 */
#include "core/geodata/missing_lists.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "support/json.h"
#include "support/temporary_folder.h"

namespace {

// On this server, geoip.dat is all that there is.
TEST(MissingListsTest, WhateverNamesOneKeepsAllElse) {
  const test::TemporaryFolder folder;
  // An empty file is enough here: the references to geoip.dat in the cases stay although it holds
  // no categories.
  ASSERT_TRUE(WriteFile(folder / "geoip.dat", "", 0600));
  struct Case {
    const char* Section;
    const char* Written;
    // "null" stands for a section that is gone altogether.
    const char* Meanwhile;
  };
  const Case cases[] = {
      // Alone, and beside others
      {"routing", R"({"rules": [{"ip": ["ext:geoip_IR.dat:ir"], "domain": ["geosite:google@ads"]}]})",
       R"({"rules": [{"ip": ["192.0.2.0"], "domain": ["full:geosite:google@ads"]}]})"},
      {"routing", R"({"rules": [{"ip": ["geoip:cn", "ext-ip:geoip_IR.dat:ir", "10.0.0.1"]}]})",
       R"({"rules": [{"ip": ["geoip:cn", "10.0.0.1"]}]})"},
      {"routing", R"({"rules": [{"domain": "domain:a.ir, ext:geosite_IR.dat:ir"}]})",
       R"({"rules": [{"domain": ["domain:a.ir"]}]})"},

      // Private networks
      {"routing", R"({"rules": [{"ip": ["ext:geoip_IR.dat:private", "ext:geoip_IR.dat:ir"]}]})",
       R"({"rules": [{"ip": ["geoip:private"]}]})"},

      // What lies outside
      {"routing", R"({"rules": [{"ip": ["ext:geoip_IR.dat:!ir"], "outboundTag": "abroad"}]})",
       R"({"rules": [{"ip": ["geoip:!private"], "outboundTag": "abroad"}]})"},
      {"routing", R"({"rules": [{"ip": ["!ext:geoip_IR.dat:ir"], "outboundTag": "blocked"}]})",
       R"({"rules": [{"ip": ["geoip:!private", "geoip:private"], "outboundTag": "blocked"}]})"},
      {"routing",
       R"({"rules": [{"ip": ["ext:geoip_IR.dat:!ir", "geoip:!private"], "outboundTag": "blocked"}]})",
       R"({"rules": [{"ip": ["geoip:!private", "geoip:!private"], "outboundTag": "blocked"}]})"},
      {"routing", R"({"rules": [{"source": ["ext:geoip_IR.dat:!ir"], "outboundTag": "abroad"}]})",
       R"({"rules": [{"source": ["geoip:!private", "geoip:private"], "outboundTag": "abroad"}]})"},

      {"dns", R"({"hosts": {"geosite:ads": "127.0.0.1", "a.ir": "10.0.0.1"},
                  "servers": ["1.1.1.1", {"domains": ["geosite:cn"], "expectedIPs": ["ext:geoip_IR.dat:ir"]}]})",
       R"({"hosts": {"a.ir": "10.0.0.1"},
           "servers": ["1.1.1.1", {"domains": ["full:geosite:cn"], "expectedIPs": ["192.0.2.0"]}]})"},
      {"outbounds",
       R"([{"protocol": "freedom", "settings": {"finalRules": [{"action": "allow", "ip": ["ext:a.dat:b"]}]}}])",
       R"([{"protocol": "freedom", "settings": {"finalRules": [{"action": "allow", "ip": ["192.0.2.0"]}]}}])"},
      {"geodata", R"({"cron": "0 4 * * *", "assets": [{"url": "https://a.ir/", "file": "geoip_IR.dat"}]})",
       "null"},

      // What isn't missing, or no list
      {"outbounds", R"([{"protocol": "trojan", "settings": {"password": "ext:a:b"}}])",
       R"([{"protocol": "trojan", "settings": {"password": "ext:a:b"}}])"},
      {"routing", R"({"rules": [{"ip": "geoip:cn, geoip:!private", "domain": [], "user": ["ext:a:b"]}]})",
       R"({"rules": [{"ip": "geoip:cn, geoip:!private", "domain": [], "user": ["ext:a:b"]}]})"},
      {"geodata", R"({"assets": [{"url": "https://a.ir/", "file": "geoip.dat"}]})",
       R"({"assets": [{"url": "https://a.ir/", "file": "geoip.dat"}]})"},
  };
  for (const auto& [section, written, meanwhile] : cases) {
    // Gives the rules that send to "blocked" an outbound of that tag. The "outbounds" cases
    // replace it on the next line.
    json::object document{{"outbounds", {{{"protocol", "blackhole"}, {"tag", "blocked"}}}}};
    document[section] = test::Json(written);
    const auto config = FromJson<core::Config>(CompactJson(document)).value();
    const json::value emptied = test::Json(ToJson(core::WithEmptyLists(config, folder.Path())).Text);
    // A missing section gives a null pointer, which is then compared as JSON null.
    const json::value* found = emptied.get_object().if_contains(section);
    EXPECT_EQ(test::Written(found ? *found : nullptr), test::Written(meanwhile));
  }
}

}  // namespace
