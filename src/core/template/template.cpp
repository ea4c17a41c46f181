#include "core/template/template.h"

#include "core/config/canonical.h"
#include "core/config/outbounds.h"
#include "core/template/edits.h"
#include "model/panel/xray_template.h"
#include "store/panel/setting_keys.h"

namespace core {
namespace {

constexpr int mostWrappers = 8;

// Returns the content of a wrapper. A real configuration that also has a field "xraySetting" is not a
// wrapper.
std::optional<std::string> contentOf(const std::string& text) {
  constexpr std::string_view sections[] = {"inbounds", "outbounds", "routing", "api",
                                           "dns",      "log",       "policy",  "stats"};
  const Result<std::vector<RawMember>> members = SplitJsonObject(text);
  if (!members) return std::nullopt;
  const auto isSection = [&](const RawMember& member) {
    return std::ranges::find(sections, member.Key) != std::end(sections);
  };
  const auto wrapped = std::ranges::find(*members, "xraySetting", &RawMember::Key);
  if (wrapped == members->end() || std::ranges::any_of(*members, isSection)) return std::nullopt;
  const Result<json::value> value = ParseJson(wrapped->Value);
  return std::string(value && value->is_string() ? std::string_view(value->get_string()) : wrapped->Value);
}

Result<json::value> parse(const std::optional<std::string>& stored) {
  return TRY(ParseJsonObject(UnwrapXrayTemplateConfig(stored.value_or(DefaultXrayTemplate))));
}

// What the panel changes by itself can't make a good template bad, so there is nothing to validate.
Result<bool> follow(store::Write& write, const store::Settings& settings,
                    const std::function<bool(json::value&)>& change) {
  auto config = parse(TRY(settings.GetStored(write, store::XrayTemplateKey)));
  if (!config || !change(*config)) return false;
  TRY(settings.SetAll(write, {{store::XrayTemplateKey, WrittenJson(*config)}}));
  return true;
}

}  // namespace

std::string UnwrapXrayTemplateConfig(std::string text) {
  for (int i = 0; i < mostWrappers; ++i) {
    std::optional<std::string> content = contentOf(text);
    if (!content) break;
    text = *std::move(content);
  }
  return text;
}

Result<std::string> Template::GetXraySetting() {
  const std::string stored = TRY(settings_.GetXrayConfigTemplate());
  const std::string text = UnwrapXrayTemplateConfig(stored);
  if (text == stored) return text;
  if (const Result<std::string> prepared = prepare(text))
    (void)settings_.Replace(store::XrayTemplateKey, stored, *prepared);  // the next reader tries again
  return text;
}

Result<void> Template::SaveXraySetting(const std::string& text, const store::OutboundRenames& renamed) {
  const std::string prepared = TRY(prepare(UnwrapXrayTemplateConfig(text)));
  TRY(hooks_.Try(prepared, renamed));
  return settings_.SetAll({{store::XrayTemplateKey, prepared}}, [&](store::Write& write) {
    return store::RenameOutbounds(write, settings_, renamed);
  });
}

Result<bool> PropagateInboundTagRename(store::Write& write, const store::Settings& settings,
                                       const std::string& from, const std::string& to) {
  if (from.empty() || to.empty() || from == to) return false;
  return follow(write, settings, [&](json::value& config) { return RenameInboundTag(config, from, to); });
}

Result<bool> RemoveInboundTagReferences(store::Write& write, const store::Settings& settings,
                                        const std::string& tag) {
  if (tag.empty()) return false;
  return follow(write, settings, [&](json::value& config) { return RemoveInboundTag(config, tag); });
}

Result<bool> RemoveTunnelKeys(store::Write& write, const store::Settings& settings) {
  return follow(write, settings, [](json::value& config) {
    bool changed = false;
    for (json::value& outbound : Elements(config, "outbounds")) {
      if (!outbound.is_object()) continue;
      for (const char* key : {"protocol", "settings"}) UnifyKey(outbound.get_object(), key);
      json::object* settings = IsTunnel(outbound) ? FindObject(outbound, "settings") : nullptr;
      json::value* key = settings ? UnifyKey(*settings, "secretKey") : nullptr;
      if (!key || *key == "") continue;
      *key = "";
      changed = true;
    }
    return changed;
  });
}

Result<bool> NamesInbound(db::Handle& handle, const store::Settings& settings, const std::string& tag) {
  auto config = parse(TRY(settings.GetStored(handle, store::XrayTemplateKey)));
  return config && RemoveInboundTag(*config, tag);
}

Result<bool> Template::PropagateClientRename(store::Write& write, const std::string& from,
                                             const std::string& to) {
  return follow(write, settings_, [&](json::value& config) { return RenameUser(config, from, to); });
}

Result<void> Template::UpdateWarpXraySetting(const WarpData& data, const json::value& registration) {
  return edit([&](json::value& config) { return ApplyWarp(config, data, registration); },
              &Template::prepareAndTry);
}

// Validates a template and returns the text to store: the same bytes, unless the panel's rules need a change.
Result<std::string> Template::prepare(const std::string& text) const {
  TRY(CheckXrayConfig(text, loader_, hooks_));
  json::value config = TRY(ParseJson(text));
  bool changed = false;
  for (const auto upkeep : {EnsureStatsRouting, EnsureDnsServerRouting, RewriteDNSOutboundQTypeZero})
    changed |= upkeep(config);
  return changed ? WrittenJson(config) : text;
}

// Like prepare, but also has the core judge the result.
Result<std::string> Template::prepareAndTry(const std::string& text) const {
  std::string prepared = TRY(prepare(text));
  TRY(hooks_.Try(prepared, {}));
  return prepared;
}

Result<bool> Template::edit(const std::function<bool(json::value&)>& change, Check check) {
  while (true) {
    const std::optional<std::string> stored = TRY(settings_.GetStored(store::XrayTemplateKey));
    json::value config = TRY(parse(stored));
    if (!change(config)) return false;
    if (TRY(settings_.Replace(store::XrayTemplateKey, stored, TRY((this->*check)(WrittenJson(config))))))
      return true;
  }
}

}  // namespace core
