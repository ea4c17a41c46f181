/*
 * Checks that OutboundForCore rewrites an operator's outbound into a form that the core accepts.
 * Each case pairs the written JSON with the expected one, and the result is converted a second
 * time. The rewriting covers protocol names, spelling of keys, the layout of the server's address,
 * port hopping and TLS fields, and some of these depend on each other, such as the fingerprint on
 * the flow.
 */
#include "core/assembly/outbound_config.h"

#include <gtest/gtest.h>

#include "support/json.h"

namespace {

using test::Json;
using test::Written;

TEST(OutboundConfigTest, TheCoreGetsAFormThatItTakes) {
  const std::pair<const char*, const char*> cases[] = {
      // A tunnel must not become a device of the machine.
      {R"({"protocol": "WireGuard", "settings": {"secretKey": "k", "noKernelTun": false}})",
       R"({"protocol": "WireGuard", "settings": {"secretKey": "k", "noKernelTun": true,
                                                 "domainStrategy": "ForceIPv4v6"}})"},
      {R"({"protocol": "wireguard", "settings": {"domainStrategy": "ForceIPv6"}})",
       R"({"protocol": "wireguard", "settings": {"noKernelTun": true, "domainStrategy": "ForceIPv6"}})"},
      {R"({"PROTOCOL": "wireguard", "\u017fettings": {"no\u212aernelTun": false, "nokerneltun": false}})",
       R"({"protocol": "wireguard", "settings": {"noKernelTun": true, "domainStrategy": "ForceIPv4v6"}})"},

      // What looks for an outbound's protocol knows one name.
      {R"({"protocol": "Direct"})", R"({"protocol": "freedom"})"},
      {R"({"protocol": "block"})", R"({"protocol": "blackhole"})"},

      // Port hopping has one form, and no hop comes before 5 s.
      {R"({"streamSettings": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": "5-10"}}}}})",
       R"({"streamSettings": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": "5-10"}}}}})"},
      {R"({"streamSettings": {"finalmask": {"udp": [{"type": "udphop", "settings": {"remotePorts": "1-2", "interval": 2}}]}}})",
       R"({"streamSettings": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": "5-5"}}}}})"},
      {R"({"streamSettings": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": "3-30"}}}}})",
       R"({"streamSettings": {"finalmask": {"quicParams": {"udpHop": {"ports": "1-2", "interval": "5-30"}}}}})"},

      // Without encryption only the nested form passes, and with "reverse" only the other one.
      {R"({"protocol": "vless", "settings": {"address": "a", "port": 1, "id": "i", "encryption": "none"}})",
       R"({"protocol": "vless", "settings": {"vnext": [
             {"address": "a", "port": 1, "users": [{"id": "i", "encryption": "none"}]}]}})"},
      {R"({"protocol": "vless", "settings": {"address": "a", "encryption": "none", "reverse": {"tag": "r"}}})",
       R"({"protocol": "vless", "settings": {"address": "a", "encryption": "none", "reverse": {"tag": "r"}}})"},
      {R"({"protocol": "vless", "streamSettings": {"security": "TLS"}, "settings": {"address": "a", "encryption": "none"}})",
       R"({"protocol": "vless", "streamSettings": {"security": "TLS"}, "settings": {"address": "a", "encryption": "none"}})"},
      {R"({"protocol": "trojan", "settings": {"address": "a", "port": 1, "password": "p"}})",
       R"({"protocol": "trojan", "settings": {"servers": [{"address": "a", "port": 1, "password": "p"}]}})"},

      {R"({"streamSettings": {"tlsSettings": {"allowInsecure": true, "fingerprint": "none"}}})",
       R"({"streamSettings": {"tlsSettings": {}}})"},
      {R"({"settings": {"vnext": [{"users": [{"flow": "xtls-rprx-vision"}]}]},
           "streamSettings": {"tlsSettings": {"fingerprint": "android"}}})",
       R"({"settings": {"vnext": [{"users": [{"flow": "xtls-rprx-vision"}]}]},
           "streamSettings": {"tlsSettings": {"fingerprint": "chrome"}}})"},
      {R"({"streamSettings": {"xhttpSettings": {"sessionKey": "k"},
           "finalmask": {"udp": [{"type": "xdns", "settings": {"domains": ["a.b"]}}]}}})",
       R"({"streamSettings": {"xhttpSettings": {"sessionIDKey": "k"}, "finalmask": {"udp": [{"type": "xdns",
           "settings": {"domains": [{"names": ["a.b"], "types": [16], "edns0": 1232}]}}]}}})"},
  };
  // Most cases hold just the part under test, so the conversion must also cope with outbounds that
  // have no protocol, settings or stream.
  for (const auto& [written, expected] : cases) {
    const json::object converted = core::OutboundForCore(Json(written).as_object());
    EXPECT_EQ(Written(converted), Written(expected));
    // Converting the result again must change nothing. An outbound that passes through the
    // conversion twice then stays the same, with no second nesting under vnext and no interval
    // raised again.
    EXPECT_EQ(core::OutboundForCore(converted), converted) << written;
  }
}

}  // namespace
