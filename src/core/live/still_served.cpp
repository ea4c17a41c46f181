/*
 * Cuts a running configuration down to what a newer one still allows: apart from "api", an inbound
 * survives only if both have its tag and they agree on protocol and method, and it then takes the
 * newer client list.
 */
#include "core/live/still_served.h"

#include "core/config/users.h"

namespace core {
namespace {

// Returns nullopt if the accounts of `next` don't fit the running inbound.
std::optional<InboundConfig> withClientsOf(const InboundConfig& next, InboundConfig running) {
  if (running.Protocol != next.Protocol) return std::nullopt;
  if (running.Settings == next.Settings) return running;
  json::object settings = ParseJsonObject(running.Settings.Text).value_or(json::object());
  json::object stored = ParseJsonObject(next.Settings.Text).value_or(json::object());
  if (FindText(settings, "method") != FindText(stored, "method")) return std::nullopt;
  const std::string_view clients = UsersKey(running);
  // Without a list on either side, the text stays as it is instead of gaining an empty one.
  if (!settings.contains(clients) && !stored.contains(clients)) return running;
  // A list missing from `next` counts as empty: running [a, b] becomes [], not [a, b].
  settings[clients] = stored.contains(clients) ? std::move(stored[clients]) : json::array();
  running.Settings = {SortedJson(std::move(settings))};
  return running;
}

}  // namespace

Config StillServed(const Config& running, const Config& next) {
  Config served = running;
  // "api" stays as it runs, whatever `next` says; the loop puts the others back in the order of
  // `next`.
  std::erase_if(served.InboundConfigs, [](const InboundConfig& inbound) { return inbound.Tag != "api"; });
  for (const InboundConfig& inbound : next.InboundConfigs) {
    const InboundConfig* old = inbound.Tag == "api" ? nullptr : FindInbound(running, inbound.Tag);
    if (auto kept = old ? withClientsOf(inbound, *old) : std::nullopt)
      served.InboundConfigs.push_back(*std::move(kept));
  }
  return served;
}

}  // namespace core
