#include "runtime/forms.h"

#include "core/assembly/inbound_config.h"
#include "store/inbounds/fallbacks.h"
#include "store/traffic/rows.h"

namespace runtime {
namespace {

// Returns whether the inbound has stored fallbacks. If not, any "fallbacks" in its settings are kept.
Result<bool> mergeFallbacks(db::Handle& handle, const Inbound& inbound, json::object& settings) {
  if (!store::MayHaveFallbacks(inbound.Protocol, ParseJson(inbound.StreamSettings.Text).value_or(nullptr)))
    return false;
  json::array fallbacks = TRY(store::BuildFallbacksJSON(handle, inbound.Id));
  if (fallbacks.empty()) return false;
  settings["fallbacks"] = std::move(fallbacks);
  return true;
}

Result<void> keepAdmitted(db::Handle& handle, Admitted admitted, json::array& clients) {
  std::vector<std::string> emails;
  if (admitted == Admitted::Active)
    for (const json::value& client : clients)
      if (const auto email = EmailOf(client); !email.empty()) emails.emplace_back(email);
  const auto disabled = TRY(store::TrafficDisabledEmails(handle, emails));

  json::array active(clients.storage());
  for (json::value& client : clients) {
    if (!client.is_object()) continue;
    const json::value* enable = FindMember(client, "enable");
    if ((enable && *enable == false) || disabled.contains(std::string(EmailOf(client)))) continue;
    active.push_back(std::move(client));
  }
  clients = std::move(active);
  return {};
}

}  // namespace

Result<Inbound> BuildInboundForNodePush(db::Handle& handle, const Inbound& inbound) {
  Inbound form = inbound;
  json::object settings = TRY(ParseJsonObject(inbound.Settings.Text, OneBlock()));
  bool isChanged = TRY(mergeFallbacks(handle, inbound, settings));
  for (json::value& client : Elements(settings, "clients"))  // they name hosts of this panel
    isChanged |= client.is_object() && client.get_object().erase("clientHostRuleIds");
  if (isChanged) form.Settings.Text = WrittenJson(settings);
  return form;
}

Result<Inbound> BuildInboundForLocalRuntime(db::Handle& handle, const Inbound& inbound, Admitted clients) {
  Inbound form = inbound;
  json::value settings = TRY(ParseJsonObject(inbound.Settings.Text, OneBlock()));
  bool isChanged = TRY(mergeFallbacks(handle, inbound, settings.get_object()));
  if (json::array* entries = FindArray(settings, "clients")) {
    TRY(keepAdmitted(handle, clients, *entries));
    isChanged = true;
  }
  if (isChanged) form.Settings.Text = WrittenJson(settings);
  return form;
}

Accounts::Accounts(const Inbound& inbound, const SettingsDocument& settings)
    : inbound_(inbound), stream_(ParseJson(inbound.StreamSettings.Text).value_or(nullptr)) {
  for (const auto& [key, value] : settings.Root().get_object())
    if (key != "clients") settings_[key] = value;
}

std::optional<json::object> Accounts::Of(const Client& client) const {
  json::object settings = settings_;
  settings["clients"] = json::array{ParseJson(ToJson(client).Text).value()};
  return core::ToCoreUser(inbound_, stream_, std::move(settings));
}

}  // namespace runtime
