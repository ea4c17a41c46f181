#include "runtime/forms.h"

#include "model/stream/rules.h"
#include "store/inbounds/fallbacks.h"
#include "store/traffic/rows.h"

namespace runtime {
namespace {

bool mayHaveFallbacks(const Inbound& inbound) {
  if (inbound.Protocol != "vless" && inbound.Protocol != "trojan") return false;
  const auto stream = ParseJson(inbound.StreamSettings.Text);
  return stream && StreamSupportsFallbacks(*stream);
}

// Returns whether the inbound has stored fallbacks. If not, any "fallbacks" in its settings are kept.
Result<bool> mergeFallbacks(db::Handle& handle, const Inbound& inbound, json::object& settings) {
  if (!mayHaveFallbacks(inbound)) return false;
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

// Clears flows that the inbound doesn't support, as the full configuration does: such a client couldn't
// connect.
void fitFlows(const Inbound& inbound, json::value& settings) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  const bool carriesFlow =
      !inbound.DisableFlow && InboundCanEnableTlsFlow(inbound.Protocol, stream, settings);
  for (json::value& client : Elements(settings, "clients")) {
    const std::string flow(FindText(client, "flow"));
    if (!flow.empty()) client.get_object()["flow"] = carriesFlow ? CoreFlow(flow) : "";
  }
}

}  // namespace

Result<Inbound> BuildInboundForNodePush(db::Handle& handle, const Inbound& inbound) {
  Inbound form = inbound;
  json::object settings = TRY(ParseJsonObject(inbound.Settings.Text, OneBlock()));
  if (TRY(mergeFallbacks(handle, inbound, settings))) form.Settings.Text = WrittenJson(settings);
  return form;
}

Result<Inbound> BuildInboundForLocalRuntime(db::Handle& handle, const Inbound& inbound, Admitted clients) {
  Inbound form = inbound;
  json::value settings = TRY(ParseJsonObject(inbound.Settings.Text, OneBlock()));
  bool isChanged = TRY(mergeFallbacks(handle, inbound, settings.get_object()));
  if (json::array* entries = FindArray(settings, "clients")) {
    TRY(keepAdmitted(handle, clients, *entries));
    fitFlows(inbound, settings);
    isChanged = true;
  }
  if (isChanged) form.Settings.Text = WrittenJson(settings);
  return form;
}

json::object AccountOf(const Inbound& inbound, const SettingsDocument& settings, const Client& client) {
  const std::string_view cipher =
      inbound.Protocol == "shadowsocks" ? FindText(settings.Root(), "method") : "";
  const std::int64_t keepAlive = KeepAliveSeconds(client);
  json::object account{{"email", client.Email},
                       {"id", client.ID},
                       {"auth", client.Auth},
                       {"security", client.Security},
                       {"flow", client.Flow},
                       {"password", client.Password},
                       {"cipher", cipher},
                       {"publicKey", client.PublicKey},
                       {"allowedIPs", json::value_from(client.AllowedIPs)},
                       {"preSharedKey", client.PreSharedKey},
                       {"keepAlive", keepAlive > 0 ? std::to_string(keepAlive) : ""},
                       {"reverse", nullptr}};
  if (client.ReverseTag) account["reverse"] = {{"tag", *client.ReverseTag}};
  return account;
}

}  // namespace runtime
