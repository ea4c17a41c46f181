/*
 * Derives the credentials that depend on a client and its inbound together, reading both through
 * the entry, whose inbound must not be null.
 */
#include "model/stream/rules.h"
#include "subscription/collect/client_side.h"

namespace subscription {

// Returns a reference into the client, which must outlive it.
const std::string& SubKey(const Client& client) { return client.SubID.empty() ? client.Email : client.SubID; }

// The result is a view into the entry's client, so it must not outlive the entry.
std::string_view VlessFlow(const Entry& entry, std::string_view security) {
  const InboundView& inbound = *entry.Inbound;
  const bool isSecured =
      security == "tls" || security == "reality" || VlessEncryptionEnabled(inbound.Settings);
  const bool mayFlow = isSecured && !inbound.Row.DisableFlow &&
                       InboundCanEnableTlsFlow(inbound.Row.Protocol, inbound.Stream, inbound.Settings);
  return mayFlow ? std::string_view(entry.Client.Flow) : std::string_view();
}

std::string ShadowsocksPassword(const Entry& entry) {
  const json::value& settings = entry.Inbound->Settings;
  const std::string_view serverKey = FindText(settings, "password");
  // Without a server key, the client's password stands alone, with no leading colon.
  if (!FindText(settings, "method").starts_with("2022") || serverKey.empty()) return entry.Client.Password;
  return fmt::format("{}:{}", serverKey, entry.Client.Password);
}

}  // namespace subscription
