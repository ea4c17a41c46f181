/*
 * Feeds whole template texts to CheckXrayConfig and compares the complete error text, since that
 * text is what tells the user where to look. Each text goes through faultOf, which turns the
 * result into a string in which empty means accepted. The faults come from several stages: the
 * JSON text, the shape of the sections, the panel's own rules, and finally the loader or the
 * AmneziaWG hook for single outbounds.
 */
#include "core/template/check.h"

#include <gtest/gtest.h>

#include "model/panel/xray_template.h"
#include "support/json.h"
#include "support/loader.h"

namespace {

std::string faultOf(const std::string& text) {
  test::Loader loader;
  // This hook refuses whatever it is asked about and puts the tag in its answer, so the fault text
  // proves both that it was called and for which outbound.
  const core::TemplateHooks hooks{
      .ValidateAmneziaWGOutbound = [](const std::string& tag, const json::value&) -> Result<void> {
        return Fail("asked about {}", tag);
      }};
  const Result<void> checked = core::CheckXrayConfig(text, loader, hooks);
  return checked ? "" : checked.error().Text;
}

TEST(TemplateCheckTest, FaultsNameTheirPlace) {
  // Each text holds one fault. Line and column count from one: after two spaces, "log", a colon
  // and a space, the stray x is at column 10. Array places count from zero, so inbounds[1] is the
  // second inbound. In the last case the hook's words appear instead of the "refused" text, so the
  // hook answers for AmneziaWG, in whatever letter case.
  const std::pair<const char*, const char*> cases[] = {
      {"{\n  \"log\": x\n}", "xray template config invalid: line 2, column 10: syntax error\n"},
      {R"({"inbounds": [{}, {"port": "443"}]})",
       "xray template config invalid: inbounds[1]: port has a value of the wrong type\n"},
      {R"({"inbounds": {}})", "xray template config invalid: inbounds: not a JSON array\n"},
      {R"({"outbounds": {}})",
       "xray template config invalid: outbounds is not an array: it holds another value\n"},
      {R"({"routing": {"script": "s"}})",
       "xray template routing: \"script\" cannot be used, xray-core refuses it beside routing rules and the "
       "panel always keeps its api rule.\n"},
      {R"({"dns": {"script": "s", "disableFallback": true}})",
       "xray template dns: \"script\" cannot be used with disableFallback, disableFallbackIfMatch, "
       "enableParallelQuery, or a server's domains, skipFallback or finalQuery.\n"},
      {R"({"inbounds": [{"tag": "a"}, {"tag": "b", "protocol": "vmess", "streamSettings": {"network": "xdrive",
           "xdriveSettings": {"service": "local", "remoteFolder": "/"}}}]})",
       "xray template inbound \"b\": XDRIVE carries only VLESS, not vmess. (inbounds[1].streamSettings)\n"},
      {R"({"outbounds": [{"tag": "a", "streamSettings": {"finalmask": {"udp": [{"type": "salamander"}]}}}]})",
       "xray template outbound \"a\": salamander finalmask password must be at least 4 bytes; "
       "xray-core refuses a shorter one (outbounds[0].streamSettings)\n"},
      {R"({"outbounds": [{"tag": "a", "streamSettings": {"tlsSettings": {"allowInsecure": true}}}]})",
       "xray template outbound \"a\": xray-core no longer knows \"allowInsecure\"; use "
       "\"pinnedPeerCertSha256\" "
       "(outbounds[0].streamSettings)\n"},
      {R"({"outbounds": [{"tag": "a"}, {"tag": "b", "refused": "unknown cipher"}]})",
       "xray core rejects outbound \"b\": unknown cipher (outbounds[1])\n"},
      {R"({"outbounds": [{"tag": "w", "protocol": "AmneziaWG", "refused": "never asked"}]})",
       "asked about w"},
  };
  for (const auto& [text, fault] : cases) EXPECT_EQ(faultOf(text), fault) << text;
}

TEST(TemplateCheckTest, TakesWhatTheCoreTakes) {
  EXPECT_EQ(faultOf(DefaultXrayTemplate), "");
  // An empty script counts as none, though "s" in the same place is refused above.
  EXPECT_EQ(faultOf(R"({"routing": {"script": ""}, "outbounds": []})"), "");
}

}  // namespace
