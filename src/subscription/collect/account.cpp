#include "subscription/collect/account.h"

#include "model/protocols/client_values.h"

namespace subscription {

const std::string& SubKey(const Client& client) { return client.SubID.empty() ? client.Email : client.SubID; }

std::string_view VlessFlow(const Entry& entry, std::string_view security) {
  const InboundView& inbound = *entry.Inbound;
  if (inbound.Row.DisableFlow || !VlessFlowAllowed(inbound.Network, security, inbound.Settings)) return {};
  return entry.Client.Flow;
}

std::string ShadowsocksPassword(const Entry& entry) {
  const json::value& settings = entry.Inbound->Settings;
  const std::string_view serverKey = FindText(settings, "password");
  if (!FindText(settings, "method").starts_with("2022") || serverKey.empty()) return entry.Client.Password;
  return fmt::format("{}:{}", serverKey, entry.Client.Password);
}

}  // namespace subscription
