#include "subscription/routing/payload.h"

#include "base/encoding/encoding.h"
#include "base/text/text.h"
#include "net/url.h"
#include "subscription/yaml/yaml.h"

namespace subscription {
namespace {

constexpr std::string_view happOnAdd = "happ://routing/onadd/";
constexpr std::string_view routingDeeplinkPrefixes[] = {happOnAdd, "happ://routing/add/",
                                                        "incy://routing/onadd/"};

Result<std::shared_ptr<const ClashLayout>> layoutOf(const json::object& remote, RemoteDns dns) {
  auto layout = TRY(Wrap(ClashLayout::WithRemoteRules(remote, dns), "invalid remote Clash routing schema"));
  return std::make_shared<const ClashLayout>(std::move(layout));
}

}  // namespace

std::optional<std::string_view> RoutingDeeplinkPayload(std::string_view text) {
  for (const std::string_view prefix : routingDeeplinkPrefixes)
    if (text.starts_with(prefix)) return text.substr(prefix.size());
  return std::nullopt;
}

Result<std::string> ValidateAndCompactJSONObject(std::string_view text) {
  const json::value value = TRY(ParseJson(text));
  if (!value.is_object()) return Fail("expected a JSON object");
  return SortedJson(value);
}

Result<std::string> NormalizeHappRouting(std::string_view untrimmed) {
  const std::string text = Trim(untrimmed);
  if (text.empty()) return Fail("empty Happ routing response");
  if (text.starts_with('{')) {
    const auto compact = TRY(Wrap(ValidateAndCompactJSONObject(text), "invalid Happ routing JSON"));
    return std::string(happOnAdd) + Base64Encode(compact);
  }
  if (text == "happ://routing/off") return text;
  if (text.find_first_of("\r\n") != text.npos) return Fail("Happ deeplink must be a single line");
  const std::string_view payload = RoutingDeeplinkPayload(text).value_or("");
  if (payload.empty() || !text.starts_with("happ:"))
    return Fail("Happ response is neither routing JSON nor a routing deeplink");
  const auto decoded = TRY(Wrap(Base64DecodeAny(Trim(payload)), "invalid Happ routing payload"));
  TRY(Wrap(ValidateAndCompactJSONObject(decoded), "invalid Happ routing payload JSON"));
  return text;
}

Result<ClashRouting> NormalizeClashRouting(std::string_view text) {
  ClashRouting routing{.Text = Trim(text)};
  if (routing.Text.empty()) return Fail("empty Clash routing response");
  const auto parsed = TRY(Wrap(ParseYaml(routing.Text), "invalid Clash routing YAML"));
  if (parsed.is_null() || parsed == json::object()) return Fail("Clash routing response must be a YAML map");
  if (!parsed.is_object()) return Fail("invalid Clash routing YAML: the document is not a map");
  const json::object& remote = parsed.get_object();
  if (!HasClashRoutingKey(remote)) return Fail("Clash routing response has no supported routing keys");
  routing.WithoutDns = TRY(layoutOf(remote, RemoteDns::Dropped));
  routing.WithDns = TRY(layoutOf(remote, RemoteDns::Allowed));
  return routing;
}

Result<void> CheckClashRules(const std::string& setting) {
  if (!TRY(net::ParseRemoteRoutingURL(setting)).empty()) return {};
  const ClashLayout layout = ClashLayout::WithInlineRules(setting);
  if (!layout.Fault()) return {};
  // Text that is no YAML is taken for one rule on each line.
  if (const auto yaml = ParseYaml(Trim(setting)); !yaml)
    return Fail("{} (as YAML: {})", layout.Fault()->Text, yaml.error().Text);
  return tl::unexpected(*layout.Fault());
}

}  // namespace subscription
