#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "model/protocols/amneziawg_config.h"
#include "model/protocols/client_values.h"
#include "model/stream/finalmask.h"
#include "subscription/links/protocol_links.h"
#include "subscription/links/syntax.h"

namespace subscription {
namespace {

class ConfigFile {
 public:
  void AddLine(std::string line) { lines_.push_back(std::move(line)); }

  void Add(std::string_view name, const auto& value) { AddLine(fmt::format("{} = {}", name, value)); }

  void AddIfGiven(std::string_view name, std::string_view value) {
    if (!value.empty()) Add(name, value);
  }

  Result<std::string> Text() const {
    for (const std::string& line : lines_) TRY(ValidateConfigValue("config line", line));
    return Join(lines_, "\n");
  }

 private:
  std::vector<std::string> lines_;
};

std::vector<std::string> nameServersOf(const AmneziaWGServer& server) {
  std::vector<std::string> servers{server.PrimaryDNS, server.SecondaryDNS};
  std::erase(servers, "");
  return servers;
}

Result<std::string> amneziaWGConfigText(const AmneziaWGServer& server, const Client& client,
                                        const Endpoint& endpoint, const std::string& remark) {
  ConfigFile file;
  file.AddLine("[Interface]");
  file.Add("PrivateKey", client.PrivateKey);
  file.Add("Address", Join(client.AllowedIPs, ", "));
  file.AddIfGiven("DNS", Join(nameServersOf(server), ", "));
  file.Add("MTU", EffectiveMTU(server.MTU, server.S4));
  for (const ObfuscationLine& line : ObfuscationLines(server)) file.AddLine(line.Text);
  file.AddLine("");
  file.AddLine("# " + remark);
  file.AddLine("[Peer]");
  file.Add("PublicKey", server.PublicKey);
  file.AddIfGiven("PresharedKey", client.PreSharedKey);
  file.Add("AllowedIPs", "0.0.0.0/0, ::/0");
  file.Add("Endpoint", JoinHostPort(endpoint.Address, endpoint.Port.value_or(0)));
  if (KeepAliveForScalarExport(client)) file.Add("PersistentKeepalive", KeepAliveText(client));
  return file.Text();
}

// What a client is told about a tunnel besides its own account.
struct Tunnel {
  std::string_view PublicKey;
  std::string Dns;
  std::int64_t Mtu = 0;  // 0 stands for the app's own
};

LinkParams wireguardParams(const Tunnel& tunnel, const Client& client) {
  LinkParams params;
  SetIfGiven(params, "publickey", tunnel.PublicKey);
  SetIfGiven(params, "address", Join(client.AllowedIPs, ","));
  SetIfGiven(params, "dns", tunnel.Dns);
  SetIfGiven(params, "presharedkey", client.PreSharedKey);
  if (tunnel.Mtu) params["mtu"] = std::to_string(tunnel.Mtu);
  if (const std::int64_t seconds = KeepAliveSeconds(client); seconds > 0)
    params["keepalive"] = std::to_string(seconds);
  return params;
}

std::string wireguardLink(const Tunnel& tunnel, const Client& client, const Endpoint& endpoint,
                          const std::string& remark) {
  const std::string address = JoinHostPort(endpoint.Address, endpoint.Port.value_or(0));
  return AppendQueryAndFragment(fmt::format("wireguard://{}@{}", UrlEncode(client.PrivateKey), address),
                                wireguardParams(tunnel, client), remark);
}

}  // namespace

std::vector<std::string> GenWireguardLink(const Entry& entry, Names& names) {
  if (entry.Client.PrivateKey.empty()) return {};
  // A link has no place for masks.
  if (HasTwoSidedMask(At(entry.Inbound->Stream, "finalmask"), "udp")) return {};
  const json::value& settings = entry.Inbound->Settings;
  const Tunnel tunnel{entry.Inbound->PublicKey, std::string(FindText(settings, "dns")),
                      PositiveInteger(settings, "mtu")};
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints)
    links.push_back(wireguardLink(tunnel, entry.Client, endpoint, names.EndpointRemark(entry, endpoint, "")));
  return links;
}

std::vector<std::string> GenAmneziaWGLink(const Entry& entry, Names& names) {
  const auto server = AmneziaWGServerOf(entry.Inbound->Settings).value_or(std::nullopt);
  if (!server || entry.Client.PrivateKey.empty()) return {};
  const Tunnel tunnel{server->PublicKey, Join(nameServersOf(*server), ","),
                      EffectiveMTU(server->MTU, server->S4)};
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints) {
    const std::string remark = names.EndpointRemark(entry, endpoint, "");
    const auto text = amneziaWGConfigText(*server, entry.Client, endpoint, remark);
    if (!text) continue;
    links.push_back("vpn://" + Base64Encode(*text, Base64::UrlUnpadded));
    if (IsPlainWireguard(*server)) links.push_back(wireguardLink(tunnel, entry.Client, endpoint, remark));
  }
  return links;
}

std::string CommonDisguise(const AmneziaWGServer& server) {
  std::string lines;
  for (const ObfuscationLine& line : ObfuscationLines(server))
    if (line.IsCommon) lines += line.Text + '\n';
  return lines;
}

}  // namespace subscription
