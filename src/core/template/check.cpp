#include "core/template/check.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "core/assembly/amneziawg_outbounds.h"
#include "core/assembly/outbound_config.h"
#include "core/assembly/sections.h"
#include "core/config/document.h"
#include "core/config/outbounds.h"
#include "model/stream/client_values.h"
#include "model/stream/finalmask.h"
#include "model/stream/rules.h"

namespace core {
namespace {

json::value valueOf(const RawJson& section) { return ParseJson(section.Text).value_or(json::value()); }

// Parses the inbounds one by one, so that the error names the malformed one.
Result<void> checkInboundTypes(std::string_view text) {
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    if (!EqualIgnoringCase(member.Key, "inbounds") || member.Value == "null") continue;
    const auto inbounds = TRY(Wrap(SplitJsonArray(member.Value), "inbounds"));
    for (std::size_t i = 0; i < inbounds.size(); ++i)
      TRY(Wrap(FromJson<InboundConfig>(inbounds[i]), "inbounds[{}]", i));
  }
  return {};
}

Result<Config> readConfig(const std::string& text) {
  TRY(checkInboundTypes(text));
  return FromJson<Config>(text);
}

Result<void> checkTemplateLuaScripts(const Config& config) {
  if (!FindText(valueOf(config.RouterConfig), "script").empty())
    return Fail(
        "xray template routing: \"script\" cannot be used, xray-core refuses it beside routing rules and the "
        "panel always keeps its api rule.\n");
  if (DnsScriptRefused(valueOf(config.DNSConfig)))
    return Fail(
        "xray template dns: \"script\" cannot be used with disableFallback, disableFallbackIfMatch, "
        "enableParallelQuery, or a server's domains, skipFallback or finalQuery.\n");
  return {};
}

Result<void> checkStream(const json::value& stream) {
  TRY(CheckSalamanderPasswords(At(stream, "finalmask")));
  return ValidateXDriveStorage(stream);
}

Result<void> checkInbounds(const std::vector<InboundConfig>& inbounds) {
  for (std::size_t i = 0; i < inbounds.size(); ++i) {
    const InboundConfig& inbound = inbounds[i];
    const json::value stream = valueOf(inbound.StreamSettings);
    Result<void> checked = checkStream(stream);
    if (checked) checked = ValidateXDriveInbound(inbound.Protocol, valueOf(inbound.Settings), stream);
    if (!checked)
      return Fail("xray template inbound \"{}\": {} (inbounds[{}].streamSettings)\n", inbound.Tag,
                  Trim(checked.error().Text), i);
  }
  return {};
}

Result<void> checkAmneziaWG(const json::value& outbound, const TemplateHooks& hooks) {
  const json::value* tag = FindMember(outbound, "tag");
  if (tag && !tag->is_null() && !tag->is_string())
    return Fail("xray template config invalid: amneziawg outbound tag unreadable: not a text\n");
  return hooks.ValidateAmneziaWGOutbound(std::string(FindText(outbound, "tag")), outbound);
}

// Stored or received from elsewhere, the option is dropped without a word. Who writes it must know that it
// does nothing.
Result<void> checkOwnStream(const json::value& stream) {
  const json::value* insecure = SearchKey(&stream, "allowInsecure");
  if (insecure && *insecure == true)
    return Fail("xray-core no longer knows \"allowInsecure\"; use \"pinnedPeerCertSha256\"");
  return checkStream(stream);
}

Result<void> checkOutbounds(const RawJson& section, Loader& loader, const TemplateHooks& hooks) {
  if (section.Text.empty()) return {};
  const json::value outbounds = valueOf(section);
  if (!outbounds.is_array())
    return Fail("xray template config invalid: outbounds is not an array: it holds another value\n");

  // All in one run of the loader, with a verdict for each.
  std::vector<RawJson> questions;
  for (const json::value& outbound : outbounds.get_array())
    if (!IsAmneziaWGOutbound(outbound) && !IsTunnelWithoutKey(outbound))
      questions.push_back({CompactJson(OutboundForCore(outbound))});
  const std::vector<Result<void>> verdicts = loader.ValidateOutbounds(questions);

  auto verdict = verdicts.begin();
  for (std::size_t i = 0; i < outbounds.get_array().size(); ++i) {
    const json::value& outbound = outbounds.get_array()[i];
    if (IsTunnelWithoutKey(outbound)) continue;  // TemplateHooks::Try refuses a new one
    if (IsAmneziaWGOutbound(outbound)) {
      TRY(checkAmneziaWG(outbound, hooks));
      continue;
    }
    const std::string_view tag = FindText(outbound, "tag");
    if (const Result<void> checked = checkOwnStream(At(outbound, "streamSettings")); !checked)
      return Fail("xray template outbound \"{}\": {} (outbounds[{}].streamSettings)\n", tag,
                  Trim(checked.error().Text), i);
    if (const Result<void>& accepted = *verdict++; !accepted)
      return Fail("xray core rejects outbound \"{}\": {} (outbounds[{}])\n", tag, accepted.error().Text, i);
  }
  return {};
}

}  // namespace

Result<void> CheckXrayConfig(const std::string& text, Loader& loader, const TemplateHooks& hooks) {
  const Result<Config> config = readConfig(text);
  if (!config) return Fail("xray template config invalid: {}\n", config.error().Text);
  TRY(checkTemplateLuaScripts(*config));
  TRY(checkInbounds(config->InboundConfigs));
  return checkOutbounds(config->OutboundConfigs, loader, hooks);
}

}  // namespace core
