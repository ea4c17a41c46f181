#include "subscription/links/tunnel_links.h"

#include "base/encoding.h"
#include "base/host_port.h"
#include "base/json_members.h"
#include "base/text.h"
#include "model/protocols/amneziawg.h"
#include "model/protocols/client_values.h"
#include "model/stream/finalmask.h"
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

void addObfuscation(const Obfuscation31& server, ConfigFile& file) {
  file.Add("Jc", server.Jc);
  file.Add("Jmin", server.Jmin);
  file.Add("Jmax", server.Jmax);
  file.Add("S1", server.S1);
  file.Add("S2", server.S2);
  if (server.S3 > 0) file.Add("S3", server.S3);
  if (server.S4 > 0) file.Add("S4", server.S4);

  // WireGuard's own header values are 1 to 4.
  for (int type = 1; const std::string* header : {&server.H1, &server.H2, &server.H3, &server.H4}) {
    file.Add(fmt::format("H{}", type), header->empty() ? std::to_string(type) : *header);
    ++type;
  }
  for (int number = 1;
       const std::string* packet : {&server.I1, &server.I2, &server.I3, &server.I4, &server.I5})
    file.AddIfGiven(fmt::format("I{}", number++), *packet);

  file.AddIfGiven("HeaderProtectionKey", server.HeaderProtectionKey);
  file.AddIfGiven("ContentPaddingAddition", server.ContentPaddingAddition);
  file.AddIfGiven("RekeyAfterTime", server.RekeyAfterTime);
  file.AddIfGiven("RekeyTimeout", server.RekeyTimeout);
  file.AddIfGiven("RejectAfterTime", server.RejectAfterTime);
  file.AddIfGiven("KeepaliveTimeout", server.KeepaliveTimeout);
  file.AddIfGiven("MaxHandshakeAttempts", server.MaxHandshakeAttempts);
  if (server.RandomTrailers) file.Add("RandomTrailers", "on");
  if (server.DisableCookies) file.Add("DisableCookies", "on");
}

Result<std::string> amneziaWGConfigText(const AmneziaWGServer& server, const Client& client,
                                        const Endpoint& endpoint, const std::string& remark) {
  std::vector<std::string> nameServers{server.PrimaryDNS, server.SecondaryDNS};
  std::erase(nameServers, "");

  ConfigFile file;
  file.AddLine("[Interface]");
  file.Add("PrivateKey", client.PrivateKey);
  file.Add("Address", Join(client.AllowedIPs, ", "));
  file.AddIfGiven("DNS", Join(nameServers, ", "));
  file.Add("MTU", EffectiveMTU(server.MTU, server.S4));
  addObfuscation(CanonicalForm(server), file);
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

LinkParams wireguardParams(const InboundView& inbound, const Client& client) {
  LinkParams params;
  SetIfGiven(params, "publickey", inbound.PublicKey);
  SetIfGiven(params, "address", Join(client.AllowedIPs, ","));
  SetIfGiven(params, "dns", FindText(inbound.Settings, "dns"));
  SetIfGiven(params, "presharedkey", client.PreSharedKey);
  if (const std::int64_t mtu = PositiveInteger(inbound.Settings, "mtu")) params["mtu"] = std::to_string(mtu);
  if (const std::int64_t seconds = KeepAliveSeconds(client); seconds > 0)
    params["keepalive"] = std::to_string(seconds);
  return params;
}

}  // namespace

std::vector<std::string> GenWireguardLink(const Entry& entry, Names& names) {
  if (entry.Client.PrivateKey.empty()) return {};
  // A link has no place for masks.
  if (HasTwoSidedMask(At(entry.Inbound->Stream, "finalmask"), "udp")) return {};
  const std::string start = fmt::format("wireguard://{}@", UrlEncode(entry.Client.PrivateKey));
  const LinkParams params = wireguardParams(*entry.Inbound, entry.Client);
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints)
    links.push_back(AppendQueryAndFragment(start + JoinHostPort(endpoint.Address, endpoint.Port.value_or(0)),
                                           params, names.EndpointRemark(entry, endpoint, "")));
  return links;
}

std::vector<std::string> GenAmneziaWGLink(const Entry& entry, Names& names) {
  const auto server = AmneziaWGServerOf(entry.Inbound->Settings).value_or(std::nullopt);
  if (!server || entry.Client.PrivateKey.empty()) return {};
  std::vector<std::string> links;
  for (const Endpoint& endpoint : entry.Endpoints)
    if (const auto text =
            amneziaWGConfigText(*server, entry.Client, endpoint, names.EndpointRemark(entry, endpoint, "")))
      links.push_back("vpn://" + Base64Encode(*text, Base64::UrlUnpadded));
  return links;
}

}  // namespace subscription
