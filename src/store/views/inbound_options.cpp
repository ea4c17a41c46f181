/*
 * Describes a user's inbounds in short form, without their clients or their full settings. One
 * query reads the plain columns together with the stream and settings JSON, and describe() draws
 * from that JSON what depends on the protocol. Members that don't concern an inbound's protocol
 * stay empty, and most of those are then left out of the output. Private keys of the server parts
 * are blanked before they are handed on.
 */
#include "store/views/inbound_options.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/inbounds/settings.h"
#include "model/ports.h"
#include "model/protocols.h"
#include "model/protocols/tuic.h"
#include "model/stream/rules.h"

namespace store {
namespace {

// Of TUIC, callers have always been told "tcp".
bool isUdpAlone(std::string_view protocol) {
  return ProtocolOf(protocol).ListensOn == Udp && protocol != "tuic";
}

// The first source that names a network wins: the stream, then "network" and then "allowedNetwork"
// of the settings. If none does, settings with "udp": true give "tcp,udp" and others "tcp".
// Protocols that use UDP alone are answered first, so a network in their stream has no effect.
std::string networkOf(const std::string& protocol, const json::value& stream, const json::value& settings) {
  if (isUdpAlone(protocol)) return "udp";
  for (const std::string_view network :
       {FindText(stream, "network"), FindText(settings, "network"), FindText(settings, "allowedNetwork")})
    if (!network.empty()) return std::string(network);
  return At(settings, "udp") == true ? "tcp,udp" : "tcp";
}

void describeWireguard(const json::value& settings, InboundOption& option) {
  option.WgPublicKey = FindText(settings, "publicKey");
  if (option.WgPublicKey.empty()) option.WgPublicKey = FindText(settings, "pubKey");
  // Settings may hold only the secret key. The public key is then computed from it, and stays
  // empty if that fails, so that the option is still listed.
  if (option.WgPublicKey.empty())
    option.WgPublicKey = PublicKeyFromPrivate(FindText(settings, "secretKey")).value_or("");
  option.WgMtu = PositiveInteger(settings, "mtu");
  option.WgDns = FindText(settings, "dns");
}

RawJson amneziaWGServer(const json::value& settings) {
  const json::object* found = FindObject(settings, "server");
  if (!found) return {};
  // A copy, because the settings are const and the key must be blanked. The member "privateKey"
  // remains, with an empty text, and the other members pass unchanged.
  json::object server = *found;
  server["privateKey"] = "";
  return {CompactJson(server)};
}

// Unlike amneziaWGServer, this goes through the parsed struct, so the output has the members that
// TuicServerOf understands and not whatever else the settings hold.
RawJson tuicServer(const json::value& settings) {
  auto server = TuicServerOf(settings);
  if (!settings.is_object() || !server) return {};
  server->PrivateKey.clear();
  return ToJson(*server);
}

// Relies on option.Protocol, which must have been read from the row before.
void describe(const json::value& stream, const json::value& settings, bool disablesFlow,
              InboundOption& option) {
  option.Network = networkOf(option.Protocol, stream, settings);
  // Worked out apart from Network, so the two can differ: TUIC is "tcp" there, while this follows
  // the transports that InboundTransports finds.
  option.ListensOn = TransportTagSuffix(InboundTransports(option.Protocol, stream, settings));
  if (!isUdpAlone(option.Protocol)) option.Security = FindText(stream, "security");
  // The inbound's own switch comes first: with disable_flow set, the flow isn't offered even where
  // protocol and stream would allow it.
  option.TlsFlowCapable = !disablesFlow && InboundCanEnableTlsFlow(option.Protocol, stream, settings);
  if (option.Protocol == "shadowsocks") option.SsMethod = FindText(settings, "method");
  if (option.Protocol == "wireguard") describeWireguard(settings, option);
  if (option.Protocol == "mtproto") option.MtprotoDomain = Trim(FindText(settings, "fakeTlsDomain"));
  if (option.Protocol == "amneziawg") option.AwgServer = amneziaWGServer(settings);
  if (option.Protocol == "tuic") option.TuicServer = tuicServer(settings);
}

}  // namespace

// SsMethod has no OmitEmpty, unlike the other members that belong to a single protocol, so its key
// is also there for inbounds that aren't Shadowsocks.
std::span<const Field> InboundOption::Fields() {
  static constexpr Field fields[] = {
      Key<&InboundOption::Id>("id"),
      Key<&InboundOption::Remark>("remark"),
      Key<&InboundOption::Tag>("tag"),
      Key<&InboundOption::Protocol>("protocol"),
      Key<&InboundOption::Port>("port"),
      Key<&InboundOption::Enable>("enable"),
      Key<&InboundOption::Network>("network").OmitEmpty(),
      Key<&InboundOption::ListensOn>("listensOn").Means("tcp, udp or tcpudp"),
      Key<&InboundOption::Security>("security").OmitEmpty(),
      Key<&InboundOption::TlsFlowCapable>("tlsFlowCapable"),
      Key<&InboundOption::SsMethod>("ssMethod"),
      Key<&InboundOption::WgPublicKey>("wgPublicKey").OmitEmpty(),
      Key<&InboundOption::WgMtu>("wgMtu").OmitEmpty(),
      Key<&InboundOption::WgDns>("wgDns").OmitEmpty(),
      Key<&InboundOption::MtprotoDomain>("mtprotoDomain").OmitEmpty(),
      Key<&InboundOption::AwgServer>("awgServer").OmitEmpty(),
      Key<&InboundOption::TuicServer>("tuicServer").OmitEmpty(),
      Key<&InboundOption::NodeID>("nodeId").OmitEmpty(),
      Key<&InboundOption::NodeAddress>("nodeAddress").OmitEmpty(),
      Key<&InboundOption::Listen>("listen").OmitEmpty(),
      Key<&InboundOption::ShareAddr>("shareAddr").OmitEmpty(),
      Key<&InboundOption::ShareAddrStrategy>("shareAddrStrategy").OmitEmpty(),
  };
  return fields;
}

Result<std::vector<InboundOption>> GetInboundOptions(db::Handle& handle, std::int64_t userId) {
  std::vector<InboundOption> options;
  // Nodes are joined from the left, so that inbounds of this panel, which have no node, are listed
  // too.
  const std::string sql =
      "SELECT inbounds.id, inbounds.remark, inbounds.tag, inbounds.protocol, inbounds.port, inbounds.enable, "
      "inbounds.stream_settings, inbounds.settings, inbounds.listen, inbounds.share_addr, "
      "inbounds.share_addr_strategy, inbounds.node_id, nodes.address, inbounds.disable_flow "
      "FROM inbounds LEFT JOIN nodes ON nodes.id = inbounds.node_id "
      "WHERE inbounds.user_id = ? ORDER BY inbounds.id";
  const auto read = [&](const db::Row& row) {
    // The reference is good only for this row, as the next emplace_back may move the options.
    InboundOption& option = options.emplace_back();
    std::string stream, settings;
    bool disablesFlow = false;
    int column = 0;
    // The fold over the comma operator runs from left to right, so the arguments below must stand
    // in the order of the selected columns, from inbounds.id at 0 to disable_flow at 13.
    const auto next = [&](auto&... members) { (db::ReadColumn(row, column++, members), ...); };
    next(option.Id, option.Remark, option.Tag, option.Protocol, option.Port, option.Enable, stream, settings,
         option.Listen, option.ShareAddr, option.ShareAddrStrategy, option.NodeID, option.NodeAddress,
         disablesFlow);
    // Cleared so that OmitEmpty leaves the key out: a missing strategy tells the reader the same
    // as "node".
    if (option.ShareAddrStrategy == "node") option.ShareAddrStrategy.clear();
    // A stream that can't be parsed is passed as null. The inbound is then described from its
    // settings alone and doesn't make the whole list fail.
    describe(ParseJson(stream).value_or(nullptr), SettingsWithoutClients(settings), disablesFlow, option);
  };
  TRY(handle.Run(sql, std::array{db::Value(userId)}, read));
  return options;
}

}  // namespace store
