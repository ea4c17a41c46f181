#include "core/trial/blame.h"

#include <gtest/gtest.h>

namespace {

TEST(BlameTest, TheCoresWordsTellWhichValueIsWrong) {
  const core::InboundConfig inbound{
      .StreamSettings = {
          R"({"tlsSettings":{"certificates":[{"certificateFile":"/a.pem","keyFile":"/a.key"}]}})"}};
  const std::pair<const char*, const char*> cases[] = {
      {"infra/conf: Failed to build REALITY config. > infra/conf: invalid \"privateKey\": abcd",
       "privateKey"},
      {"infra/conf: Failed to build REALITY config. > infra/conf: too long \"shortIds[0]\": abab",
       "shortIds"},
      {"infra/conf: VLESS settings: please add/set \"decryption\":\"none\" to every settings", "decryption"},
      {"infra/conf: failed to build inbound config with tag in > infra/conf: unable to listen on domain "
       "address: example.com",
       "listen"},
      {"proxy/wireguard: len(slice) != 32", "secretKey"},
      {"infra/conf: failed to parse certificate > open /a.pem: no such file or directory", "certificateFile"},
      {"infra/conf: failed to parse key > open /a.key: permission denied", "keyFile"},
      {"infra/conf: failed to parse certificate > open /b.pem: no such file or directory", ""},
      {"infra/conf: Config: unknown transport protocol: pigeon", ""},
      {"netip.ParsePrefix(\"x\"): no '/'", ""},
  };
  for (const auto& [complaint, key] : cases) EXPECT_EQ(core::MemberToBlame(inbound, complaint), key);
}

}  // namespace
