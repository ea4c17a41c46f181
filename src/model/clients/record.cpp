/*
 * Converts clients between the Client form and the flat row of the directory, and lists the row's
 * columns and JSON keys. ToRecord and ToClient first let CopyCommon carry over shared members,
 * then set by hand those that differ in name or type, such as the UUID, the address list and the
 * reverse tag. The keep-alive is spread over two columns, of which SetKeepAlive leaves at most one
 * filled, so both conversions use the accessors. The helpers for host rule ids work on lists alone
 * and keep a missing list apart from an empty one.
 */
#include "model/clients/record.h"

#include <set>

#include "base/json/copy_fields.h"
#include "base/text/text.h"
#include "model/clients/shared.h"
#include "model/meanings.h"

namespace {

// The reverse of the two keep-alive columns, which have no JSON key: a key without a column, which
// presents both as one value.
constexpr Field keepAlive = {
    .Json = "keepAlive",
    .Write =
        [](std::string& text, const void* record) {
          // Writing can't report an error, so a value that KeepAliveToJson refuses is written as 0
          // and the surrounding JSON stays well-formed.
          text += KeepAliveToJson(static_cast<const ClientRecord*>(record)->KeepAlive()).value_or("0");
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      // A text that doesn't parse returns before SetKeepAlive, so the row keeps its old
      // keep-alive.
      return static_cast<ClientRecord*>(record)->SetKeepAlive(TRY(KeepAliveFromJson(text)));
    },
};

}  // namespace

std::span<const Field> ClientRecord::Fields() {
  static constexpr Field own[] = {
      Column<&ClientRecord::Id>("id", "id").Means("the number of the client at this panel"),
      Column<&ClientRecord::Email>("email", "email").Unique(),
      Column<&ClientRecord::SubID>("sub_id", "subId").Indexes(),
      Column<&ClientRecord::UUID>("uuid", "uuid").Means("what requests call id"),
      Column<&ClientRecord::Password>("password", "password"),
      Column<&ClientRecord::Auth>("auth", "auth"),
      Column<&ClientRecord::Flow>("flow", "flow"),
      Column<&ClientRecord::Security>("security", "security"),
      Column<&ClientRecord::Reverse>("reverse", "reverse"),
      Column<&ClientRecord::ClientHostRuleIds>("client_host_rule_ids", "clientHostRuleIds").OmitEmpty(),
      Column<&ClientRecord::PrivateKey>("wg_private_key", "privateKey"),
      Column<&ClientRecord::PublicKey>("wg_public_key", "publicKey"),
      Column<&ClientRecord::AllowedIPs>("wg_allowed_ips", "allowedIPs")
          .Means("the client's addresses inside a tunnel, separated by commas"),
      Column<&ClientRecord::PreSharedKey>("wg_pre_shared_key", "preSharedKey"),
      Column<&ClientRecord::KeepAliveWhole>("wg_keep_alive", nullptr),
      Column<&ClientRecord::KeepAliveRange>("wg_keep_alive_range", nullptr),
      keepAlive,
      Column<&ClientRecord::ForwardedPorts>("forwarded_ports", "forwardedPorts"),
      Column<&ClientRecord::Secret>("secret", "secret"),
      Column<&ClientRecord::AdTag>("ad_tag", "adTag"),
      Column<&ClientRecord::LimitIP>("limit_ip", "limitIp"),
      Column<&ClientRecord::LimitHwid>("limit_hwid", "limitHwid")
          .Means("how many devices may fetch the subscription; 0: unlimited"),
      Column<&ClientRecord::TotalGB>("total_gb", "totalGB"),
      Column<&ClientRecord::ExpiryTime>("expiry_time", "expiryTime"),
      Column<&ClientRecord::Enable>("enable", "enable"),
      Column<&ClientRecord::TgID>("tg_id", "tgId").Indexes(),
      Column<&ClientRecord::Group>("group_name", "group").Indexes(),
      Column<&ClientRecord::Comment>("comment", "comment"),
      Column<&ClientRecord::Reset>("reset", "reset"),
      Column<&ClientRecord::ResetDay>("reset_day", "resetDay"),
      Column<&ClientRecord::ResetWeekday>("reset_weekday", "resetWeekday"),
      Column<&ClientRecord::ResetMax>("reset_max", "resetMax"),
      Column<&ClientRecord::TrafficReset>("traffic_reset", "trafficReset").Indexes(),
      Column<&ClientRecord::TrafficResetDay>("traffic_reset_day", "trafficResetDay"),
      Column<&ClientRecord::SyncOrphanedAt>("sync_orphaned_at", nullptr),
      Column<&ClientRecord::CreatedAt>("created_at", "createdAt").Means(InUnixMs),
      Column<&ClientRecord::UpdatedAt>("updated_at", "updatedAt").Means(InUnixMs),
      Column<&ClientRecord::Dates>("dates", nullptr),
  };
  // Static because the returned span only refers to the elements. The vector is built once, on the
  // first call.
  static const std::vector<Field> fields = WithMeaningsOf(Client::Fields(), own);
  return fields;
}

// The range column takes precedence. With "10-20" there, that text is returned; with an empty
// range and a whole value of 25, the result is "25". A whole value of 0 can therefore only mean
// unset, and gives "".
KeepAliveValue ClientRecord::KeepAlive() const {
  if (!KeepAliveRange.empty()) return {KeepAliveRange};
  return {KeepAliveWhole ? std::to_string(KeepAliveWhole) : ""};
}

// An explicit "0" is stored in the range column, to keep it distinct from an unset value.
Result<void> ClientRecord::SetKeepAlive(const KeepAliveValue& value) {
  // Only the check matters here, not the converted text. It has to come before the assignments so
  // that a refused value leaves both columns as they were.
  TRY(KeepAliveToJson(value));
  // The search for a hyphen starts at the second character, so "-5" is a whole number but "10-20"
  // is a range. The minimum keeps substr from throwing on an empty text.
  const bool whole =
      value.Text != "0" && !value.Text.substr(std::min<std::size_t>(value.Text.size(), 1)).contains('-');
  // Each case clears the other column; a range left behind would hide a new whole value from
  // KeepAlive. "25" gives 25 and "", "0" gives 0 and "0", "10-20" gives 0 and "10-20".
  KeepAliveWhole = whole ? value.Seconds() : 0;
  KeepAliveRange = whole ? "" : value.Text;
  return {};
}

ClientRecord ToRecord(const Client& client) {
  ClientRecord record;
  // Comes first so that the assignments below have the last word, for instance on the trimmed
  // group.
  CopyCommon(client, record);
  record.UUID = client.ID;
  record.AllowedIPs = Join(client.AllowedIPs, ",");
  record.ForwardedPorts = client.ForwardedPorts.value_or("");
  record.Group = Trim(client.Group);  // operations on groups expect it trimmed
  record.CreatedAt = client.CreatedAt;
  record.UpdatedAt = client.UpdatedAt;
  record.Dates = client.Dates;
  // The column holds an object, so a tag r1 becomes {"tag":"r1"}. Without a tag the column keeps
  // its default.
  if (client.ReverseTag) record.Reverse.Text = CompactJson(json::object{{"tag", *client.ReverseTag}});
  // A value that came from JSON is always accepted.
  if (client.KeepAlive) (void)record.SetKeepAlive(*client.KeepAlive);
  return record;
}

Client ToClient(const ClientRecord& record) {
  Client client;
  CopyCommon(record, client);
  client.ID = record.UUID;
  client.CreatedAt = record.CreatedAt;
  client.UpdatedAt = record.UpdatedAt;
  client.Dates = record.Dates;
  // The check makes an empty column an empty list, whatever Split returns for an empty text.
  if (!record.AllowedIPs.empty()) client.AllowedIPs = Split(record.AllowedIPs, ',');
  if (!record.ForwardedPorts.empty()) client.ForwardedPorts = record.ForwardedPorts;
  if (const KeepAliveValue keepAlive = record.KeepAlive(); !keepAlive.Text.empty())
    client.KeepAlive = keepAlive;
  // Only the tag is carried over, not other keys of the object. A column that holds no JSON object
  // leaves ReverseTag unset.
  if (const auto reverse = ParseJsonObject(record.Reverse.Text))
    client.ReverseTag = FindText(*reverse, "tag");
  return client;
}

void KeepCredentials(Client& client, const ClientRecord& stored) {
  // An empty credential counts as not given, so a caller can't clear a stored one this way.
  // Afterwards a shared credential is empty only if it was empty on both sides.
  for (const SharedCredential& credential : SharedCredentials)
    if (std::string& value = client.*credential.Value; value.empty()) value = stored.*credential.Stored;
}

HostRuleIds NormalizeClientHostRuleIds(const HostRuleIds& ids) {
  if (!ids) return {};
  std::vector<std::int64_t> kept;
  std::set<std::int64_t> seen;
  // The sign is tested first, so ids below 1 don't enter the set, and insert reports whether an id
  // is new. {3, 0, 3, -1, 2} becomes {3, 2}, and {0} becomes an empty list rather than nullopt.
  for (const std::int64_t id : *ids)
    if (id > 0 && seen.insert(id).second) kept.push_back(id);
  return kept;
}

HostRuleIds EffectiveClientHostRuleIds(const Client& client) {
  return NormalizeClientHostRuleIds(client.ClientHostRuleIds);
}

// The ids are written as given, so a caller who wants them normalized has to do that first. A
// missing list gives the JSON text null, an empty one [].
std::string EncodeClientHostRuleIds(const HostRuleIds& ids) {
  return ids ? CompactJson(json::value_from(*ids)) : "null";
}
