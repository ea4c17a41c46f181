#include "model/client_record.h"

namespace {

constexpr Field keepAlive = {
    .Json = "keepAlive",
    .Write =
        [](std::string& text, const void* record) {
          text += KeepAliveToJson(static_cast<const ClientRecord*>(record)->KeepAlive()).value_or("0");
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      return static_cast<ClientRecord*>(record)->SetKeepAlive(TRY(KeepAliveFromJson(text)));
    },
};

}  // namespace

std::span<const Field> ClientRecord::Fields() {
  static constexpr Field fields[] = {
      Column<&ClientRecord::Id>("id", "id"),
      Column<&ClientRecord::Email>("email", "email").Unique(),
      Column<&ClientRecord::SubID>("sub_id", "subId").Indexes(),
      Column<&ClientRecord::UUID>("uuid", "uuid"),
      Column<&ClientRecord::Password>("password", "password"),
      Column<&ClientRecord::Auth>("auth", "auth"),
      Column<&ClientRecord::Flow>("flow", "flow"),
      Column<&ClientRecord::Security>("security", "security"),
      Column<&ClientRecord::Reverse>("reverse", "reverse"),
      Column<&ClientRecord::ClientHostRuleIds>("client_host_rule_ids", "clientHostRuleIds").OmitEmpty(),
      Column<&ClientRecord::PrivateKey>("wg_private_key", "privateKey"),
      Column<&ClientRecord::PublicKey>("wg_public_key", "publicKey"),
      Column<&ClientRecord::AllowedIPs>("wg_allowed_ips", "allowedIPs"),
      Column<&ClientRecord::PreSharedKey>("wg_pre_shared_key", "preSharedKey"),
      Column<&ClientRecord::KeepAliveWhole>("wg_keep_alive", nullptr),
      Column<&ClientRecord::KeepAliveRange>("wg_keep_alive_range", nullptr),
      keepAlive,
      Column<&ClientRecord::ForwardedPorts>("forwarded_ports", "forwardedPorts"),
      Column<&ClientRecord::Secret>("secret", "secret"),
      Column<&ClientRecord::AdTag>("ad_tag", "adTag"),
      Column<&ClientRecord::LimitIP>("limit_ip", "limitIp"),
      Column<&ClientRecord::LimitHwid>("limit_hwid", "limitHwid"),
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
      Column<&ClientRecord::CreatedAt>("created_at", "createdAt"),
      Column<&ClientRecord::UpdatedAt>("updated_at", "updatedAt"),
  };
  return fields;
}

KeepAliveValue ClientRecord::KeepAlive() const {
  if (!KeepAliveRange.empty()) return {KeepAliveRange};
  return {KeepAliveWhole ? std::to_string(KeepAliveWhole) : ""};
}

// "0" that somebody asked for is kept apart from nothing.
Result<void> ClientRecord::SetKeepAlive(const KeepAliveValue& value) {
  TRY(KeepAliveToJson(value));
  const bool whole =
      value.Text != "0" && !value.Text.substr(std::min<std::size_t>(value.Text.size(), 1)).contains('-');
  KeepAliveWhole = whole ? value.Seconds() : 0;
  KeepAliveRange = whole ? "" : value.Text;
  return {};
}
