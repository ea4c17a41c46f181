#include "core/geodata/missing_lists.h"

#include <gtest/gtest.h>

#include "base/files/files.h"
#include "support/json.h"
#include "support/temporary_folder.h"

namespace {

// On this server, geoip.dat is all that there is.
TEST(MissingListsTest, EverythingKeepsWhatElseItNames) {
  const test::TemporaryFolder folder;
  ASSERT_TRUE(WriteFile(folder / "geoip.dat", "", 0600));
  struct Case {
    const char* Section;
    const char* Written;
    const char* Meanwhile;
  };
  const Case cases[] = {
      // Beside other addresses and domains
      {"routing", R"({"rules": [{"ip": ["geoip:cn", "ext:geoip_IR.dat:ir", "10.0.0.1"]}]})",
       R"({"rules": [{"ip": ["geoip:cn", "192.0.2.0", "10.0.0.1"]}]})"},
      {"routing", R"({"rules": [{"source": "geoip:cn, ext-ip:geoip_IR.dat:ir"}]})",
       R"({"rules": [{"source": ["geoip:cn", "192.0.2.0"]}]})"},
      {"routing", R"({"rules": [{"domain": ["domain:a.ir", "geosite:google@ads"]}]})",
       R"({"rules": [{"domain": ["domain:a.ir", "full:invalid"]}]})"},

      // Private networks
      {"routing", R"({"rules": [{"ip": ["ext:geoip_IR.dat:private"]}]})",
       R"({"rules": [{"ip": ["geoip:private"]}]})"},

      // Outside of a list
      {"routing", R"({"rules": [{"ip": ["ext:geoip_IR.dat:!ir"], "outboundTag": "abroad"}]})",
       R"({"rules": [{"ip": ["geoip:!private"], "outboundTag": "abroad"}]})"},
      {"routing", R"({"rules": [{"ip": ["!ext:geoip_IR.dat:ir"], "outboundTag": "blocked"}]})",
       R"({"rules": [{"ip": ["geoip:!private", "geoip:private"], "outboundTag": "blocked"}]})"},
      {"routing",
       R"({"rules": [{"ip": ["geoip:!private", "ext:geoip_IR.dat:!ir"], "outboundTag": "blocked"}]})",
       R"({"rules": [{"ip": ["geoip:!private", "geoip:!private"], "outboundTag": "blocked"}]})"},

      {"dns", R"({"hosts": {"geosite:ads": "127.0.0.1", "a.ir": "10.0.0.1"},
                  "servers": ["1.1.1.1", {"domains": ["ext:geosite_IR.dat:ir"], "expectedIPs": ["*", "ext:geoip_IR.dat:ir"]}]})",
       R"({"hosts": {"full:invalid": "127.0.0.1", "a.ir": "10.0.0.1"},
           "servers": ["1.1.1.1", {"domains": ["full:invalid"], "expectedIPs": ["*", "192.0.2.0"]}]})"},

      // What only looks like a list
      {"outbounds",
       R"([{"protocol": "freedom", "settings": {"finalRules": [{"action": "allow", "ip": ["ext:geoip_IR.dat:ir"]}]}},
           {"protocol": "blackhole", "tag": "blocked"},
           {"protocol": "trojan", "settings": {"password": "ext:a:b"}}])",
       R"([{"protocol": "freedom", "settings": {"finalRules": [{"action": "allow", "ip": ["192.0.2.0"]}]}},
           {"protocol": "blackhole", "tag": "blocked"},
           {"protocol": "trojan", "settings": {"password": "ext:a:b"}}])"},
      {"routing", R"({"rules": [{"ip": "geoip:cn, geoip:!cn", "user": ["ext:a:b"]}]})",
       R"({"rules": [{"ip": "geoip:cn, geoip:!cn", "user": ["ext:a:b"]}]})"},
  };
  for (const auto& [section, written, meanwhile] : cases) {
    json::object document{{"outbounds", {{{"protocol", "blackhole"}, {"tag", "blocked"}}}}};
    document[section] = test::Json(written);
    const auto config = FromJson<core::Config>(CompactJson(document)).value();
    const json::value emptied = test::Json(ToJson(core::WithEmptyLists(config, folder.Path())).Text);
    EXPECT_EQ(test::Written(emptied.at(section)), test::Written(meanwhile));
  }
}

}  // namespace
