/*
 * Checks how FaultOf reads a complaint of the core and names the field of the inbound that is to
 * blame, together with the kind of rule it broke. An empty field or rule means that the words
 * don't tell.
 */
#include "core/trial/blame.h"

#include <gtest/gtest.h>

namespace {

TEST(BlameTest, TheCoresWordsTellWhichValueIsWrong) {
  // Its two file names let a complaint about a path be traced to the field that holds it.
  const core::InboundConfig inbound{
      .StreamSettings = {
          R"({"tlsSettings":{"certificates":[{"certificateFile":"/a.pem","keyFile":"/a.key"}]}})"}};
  // Columns are the complaint, the field and the rule. "shortIds[0]" is reported without its
  // index. /b.pem occurs nowhere in the inbound, so no field can be named, though the missing file
  // still gives the rule "unknown".
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"infra/conf: Failed to build REALITY config. > infra/conf: invalid \"privateKey\": abcd", "privateKey",
       ""},
      {"infra/conf: Failed to build REALITY config. > infra/conf: too long \"shortIds[0]\": abab", "shortIds",
       ""},
      {"infra/conf: VLESS settings: please add/set \"decryption\":\"none\" to every settings", "decryption",
       ""},
      {"infra/conf: failed to build inbound config with tag in > infra/conf: unable to listen on domain "
       "address: example.com",
       "listen", "format"},
      {"proxy/wireguard: len(slice) != 32", "secretKey", "format"},
      {"infra/conf: failed to parse certificate > open /a.pem: no such file or directory", "certificateFile",
       "unknown"},
      {"infra/conf: failed to parse key > open /a.key: permission denied", "keyFile", ""},
      {"infra/conf: failed to parse certificate > open /b.pem: no such file or directory", "", "unknown"},
      {"infra/conf: Config: unknown transport protocol: pigeon", "", ""},
      {"netip.ParsePrefix(\"x\"): no '/'", "", ""},
  };
  for (const auto& [complaint, key, rule] : cases) {
    const Fault fault = core::FaultOf(inbound, complaint);
    EXPECT_EQ(fault.Field, key) << complaint;
    EXPECT_EQ(fault.Rule, rule) << complaint;
  }
}

}  // namespace
