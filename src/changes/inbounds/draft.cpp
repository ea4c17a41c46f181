#include "changes/inbounds/draft.h"

#include "base/text.h"
#include "base/wireguard_keys.h"
#include "model/amneziawg.h"
#include "model/amneziawg_obfuscation.h"
#include "model/client_rules.h"
#include "model/inbound_stream.h"
#include "model/mtproto_secret.h"
#include "model/protocols.h"
#include "model/shadowsocks_clients.h"
#include "model/stream_settings.h"
#include "model/tuic_settings.h"
#include "net/listen_trial.h"

namespace changes {
namespace {

std::int64_t routePortOf(const json::value& settings) {
  const json::value* port = FindMember(settings, "routeXrayPort");
  if (!port || !port->is_number()) return 0;
  return port->is_int64() ? port->get_int64() : static_cast<std::int64_t>(port->to_number<double>());
}

// Whether another inbound of this panel has the port, itself or for its way into the core.
Result<bool> isTaken(db::Handle& handle, std::int64_t inboundId, std::int64_t port) {
  for (const auto& [other, protocol, settings] : TRY((handle.Query<std::int64_t, std::string, std::string>(
           "SELECT port, protocol, CASE WHEN protocol = 'mtproto' THEN settings ELSE '' END FROM inbounds "
           "WHERE node_id IS NULL AND id <> ?",
           inboundId))))
    if (other == port ||
        (protocol == "mtproto" && routePortOf(ParseJson(settings).value_or(nullptr)) == port))
      return true;
  return false;
}

// The port by which connections get into the core stays for good. A copy of another inbound gets its own.
Result<std::int64_t> chooseRoutePort(db::Handle& handle, const Inbound& inbound, std::int64_t stored,
                                     std::int64_t wanted) {
  if (stored > 0 || inbound.NodeID) return stored;
  if (wanted > 0 && !TRY(isTaken(handle, inbound.Id, wanted))) return wanted;
  const auto port = net::FreeLocalPort();
  if (!port) return Fail("mtproto: could not allocate an Xray egress port: {}\n", port.error().Text);
  return *port;
}

Result<void> normalizeMtproto(db::Handle& handle, const Inbound& inbound, const json::value& stored,
                              SettingsDocument& document) {
  json::object settings = document.Root().get_object();
  bool changed = StripMtprotoInboundSecret(settings);
  changed |= StripMtprotoInboundAdTag(settings);
  changed |= HealMtprotoClientSecrets(settings);
  if (MtprotoRoutesThroughXray("mtproto", document.Root())) {
    const std::int64_t wanted = routePortOf(document.Root());
    const std::int64_t port = TRY(chooseRoutePort(handle, inbound, routePortOf(stored), wanted));
    if (port > 0) settings["routeXrayPort"] = port;
    else settings.erase("routeXrayPort");
    changed |= port != wanted;
  } else {
    changed |= settings.erase("routeXrayPort") + settings.erase("outboundTag") > 0;
  }
  if (changed) document.Edit() = std::move(settings);
  return {};
}

json::object newAmneziaWGServer() {
  json::object server = GenerateObfuscation31();
  server["subnetIp"] = "10.8.1.0";
  server["subnetCidr"] = 24;
  server["primaryDns"] = "8.8.8.8";
  server["secondaryDns"] = "8.8.4.4";
  return server;
}

// All of it gets into configurations of the kernel and of clients.
Result<void> checkAmneziaWGTexts(const json::value& settings) {
  const auto check = [](const json::object& holder) -> Result<void> {
    for (const auto& [name, value] : holder)
      if (value.is_string()) TRY(ValidateConfigValue(name, value.get_string()));
    return {};
  };
  const auto checked = [&]() -> Result<void> {
    if (const json::object* server = FindObject(settings, "server")) TRY(check(*server));
    for (const json::value& client : Elements(settings, "clients"))
      for (const char* name : {"email", "publicKey", "preSharedKey"})
        TRY(ValidateConfigValue(name, FindText(client, name)));
    return {};
  }();
  return checked ? checked : Wrap(checked.error(), "amneziawg");
}

// A server keeps its keys over edits that don't send them.
Result<void> completeAmneziaWG(const json::value& stored, SettingsDocument& document) {
  TRY(checkAmneziaWGTexts(document.Root()));
  const json::object* given = FindObject(document.Root(), "server");
  json::object server = given ? *given : newAmneziaWGServer();
  const json::object* before = FindObject(stored, "server");
  if (FindText(server, "privateKey").empty()) {
    const WireguardKeypair fresh = GenerateWireguardKeypair();
    const bool keeps = before && !FindText(*before, "privateKey").empty();
    server["privateKey"] = keeps ? FindText(*before, "privateKey") : std::string_view(fresh.PrivateKey);
    server["publicKey"] = keeps ? FindText(*before, "publicKey") : std::string_view(fresh.PublicKey);
  }
  if (FindText(server, "publicKey").empty()) {
    const auto key = PublicKeyFromPrivate(FindText(server, "privateKey"));
    if (!key) return Wrap(key.error(), "amneziawg: derive server public key");
    server["publicKey"] = *key;
  }
  if (!given || *given != server) document.Edit()["server"] = std::move(server);
  if (!document.HasClients()) document.Edit()["clients"] = json::array();
  return {};
}

}  // namespace

bool MtprotoRoutesThroughXray(std::string_view protocol, const json::value& settings) {
  const json::value* routes = FindMember(settings, "routeThroughXray");
  return protocol == "mtproto" && routes && *routes == true;
}

bool MtprotoRoutesThroughXray(const Inbound& inbound) {
  return inbound.Protocol == "mtproto" &&
         MtprotoRoutesThroughXray("mtproto", ParseJson(inbound.Settings.Text).value_or(nullptr));
}

Result<Draft> Draft::Of(::Inbound inbound) {
  if (inbound.Protocol == "amneziawg" && Trim(inbound.Settings.Text).empty()) inbound.Settings.Text = "{}";
  SettingsDocument settings = TRY(SettingsDocument::Parse(inbound.Settings.Text));
  json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  return Draft{std::move(inbound), std::move(settings), std::move(stream)};
}

Result<void> Draft::Normalize(db::Handle& handle, const ::Inbound* stored) {
  const std::string& protocol = Inbound.Protocol;
  const json::value before = stored ? ParseJson(stored->Settings.Text).value_or(nullptr) : json::value();
  Inbound.TrafficResetDay = NormalizeTrafficResetDay(Inbound.TrafficResetDay);
  if (Inbound.SubSortIndex == 0) Inbound.SubSortIndex = 1;
  if (protocol == "tuic") TRY(NormalizeTuicSettings(Settings.Edit()));
  TRY(normalizeStream());
  TRY(ValidateShadowsocks2022Inbound(protocol, Settings.Root()));
  if (protocol == "mtproto") TRY(normalizeMtproto(handle, Inbound, before, Settings));
  if (protocol == "amneziawg") TRY(completeAmneziaWG(before, Settings));
  return {};
}

Result<void> Draft::normalizeStream() {
  const ProtocolInfo* protocol = FindProtocol(Inbound.Protocol);
  if (!protocol || !protocol->HasStream) {
    Stream = nullptr;
    Inbound.StreamSettings.Text.clear();
    return {};
  }
  if (NormalizeStreamSettings(Stream)) Inbound.StreamSettings.Text = WrittenJson(Stream);
  TRY(ValidateStreamSettings(Stream));
  return ValidateXDriveInbound(Inbound.Protocol, Settings.Root(), Stream);
}

}  // namespace changes
