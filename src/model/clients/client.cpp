#include "model/clients/client.h"

#include "base/json/copy_fields.h"
#include "base/text/text.h"
#include "model/clients/shared.h"
#include "model/meanings.h"

namespace {

const Client& clientOf(const void* record) { return *static_cast<const Client*>(record); }
Client& clientOf(void* record) { return *static_cast<Client*>(record); }

// In these fields, writing "null" omits the key, which keeps an absent value distinct from an empty one.
constexpr Field reverse = {
    .Json = "reverse",
    .OmitsEmpty = true,
    .Write =
        [](std::string& text, const void* record) {
          const auto& tag = clientOf(record).ReverseTag;
          text += tag ? CompactJson(json::object{{"tag", *tag}}) : "null";
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      const json::object value = TRY(ParseJsonObject(text));
      const json::value* tag = value.if_contains("tag");
      if (tag && !tag->is_string() && !tag->is_null()) return Fail("reverse has a tag of the wrong type");
      clientOf(record).ReverseTag = tag && tag->is_string() ? std::string(tag->get_string()) : "";
      return {};
    },
};

constexpr Field keepAliveField = {
    .Json = "keepAlive",
    .OmitsEmpty = true,
    .Meaning = "in seconds; for AmneziaWG also a range as text, such as 10-25",
    .Write =
        [](std::string& text, const void* record) {
          const auto& value = clientOf(record).KeepAlive;
          text += value ? KeepAliveToJson(*value).value_or("0") : "null";
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      clientOf(record).KeepAlive = TRY(KeepAliveFromJson(text));
      return {};
    },
};

constexpr Field forwardedPorts = {
    .Json = "forwardedPorts",
    .OmitsEmpty = true,
    .Write =
        [](std::string& text, const void* record) {
          const auto& ports = clientOf(record).ForwardedPorts;
          if (ports) AppendJsonString(text, *ports);
          else text += "null";
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      const json::value value = TRY(ParseJson(text));
      if (!value.is_string()) return Fail("forwardedPorts has a value of the wrong type");
      clientOf(record).ForwardedPorts = std::string(value.get_string());
      return {};
    },
};

constexpr Field allowedIPsByInbound = {
    .Json = "allowedIPsByInbound",
    .OmitsEmpty = true,
    .Write =
        [](std::string& text, const void* record) {
          json::object value;
          for (const auto& [inbound, addresses] : clientOf(record).AllowedIPsByInbound)
            value[std::to_string(inbound)] = json::value_from(addresses);
          AppendJson(text, value);
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      auto& byInbound = clientOf(record).AllowedIPsByInbound;
      byInbound.clear();
      for (const auto& [key, value] : TRY(ParseJsonObject(text))) {
        const auto inbound = ParseInteger(key);
        if (!inbound) return Fail("allowedIPsByInbound has a key that is no inbound id");
        auto addresses =
            json::try_value_to<std::vector<std::string>>(value.is_null() ? json::array() : value);
        if (!addresses) return Fail("allowedIPsByInbound has a value of the wrong type");
        byInbound[*inbound] = *std::move(addresses);
      }
      return {};
    },
};

constexpr Field allFields[] = {
    // What names a client and lets it in.
    Key<&Client::ID>("id").Means("a UUID, for VLESS, VMess and TUIC; drawn if it is missing").OmitEmpty(),
    Key<&Client::Security>("security"),
    Key<&Client::Password>("password").OmitEmpty(),
    Key<&Client::Flow>("flow").OmitEmpty(),
    reverse,
    Key<&Client::Auth>("auth").OmitEmpty(),
    Key<&Client::PrivateKey>("privateKey").OmitEmpty(),
    Key<&Client::PublicKey>("publicKey").OmitEmpty(),
    Key<&Client::AllowedIPs>("allowedIPs").Means("the client's addresses inside a tunnel").OmitEmpty(),
    Key<&Client::ClientHostRuleIds>("clientHostRuleIds").OmitEmpty(),
    allowedIPsByInbound,
    Key<&Client::PreSharedKey>("preSharedKey").OmitEmpty(),
    keepAliveField,
    forwardedPorts,
    Key<&Client::Secret>("secret").OmitEmpty(),
    Key<&Client::AdTag>("adTag").OmitEmpty(),
    Key<&Client::Email>("email").Means("the client's name, which needn't be an address"),

    // What it may use, and notes about it.
    Key<&Client::LimitIP>("limitIp").Means("how many addresses may connect at a time; 0: unlimited"),
    Key<&Client::TotalGB>("totalGB").Means(QuotaMeaning),
    Key<&Client::ExpiryTime>("expiryTime").Means(EndMeaning),
    Key<&Client::Enable>("enable"),
    Key<&Client::TgID>("tgId").Means("the number of his Telegram account; 0: none"),
    Key<&Client::SubID>("subId").Means("names the client's subscription; drawn if it is missing"),
    Key<&Client::Group>("group").OmitEmpty(),
    Key<&Client::Comment>("comment"),
    Key<&Client::Reset>("reset").Means(ResetMeaning),
    Key<&Client::ResetDay>("resetDay").Means(ResetDayMeaning),
    Key<&Client::ResetWeekday>("resetWeekday").Means(ResetWeekdayMeaning),
    Key<&Client::ResetMax>("resetMax").Means(ResetMaxMeaning),
    Key<&Client::TrafficReset>("trafficReset")
        .Means("when the counters begin anew without a renewal: never, hourly, daily, weekly or monthly")
        .OmitEmpty(),
    Key<&Client::TrafficResetDay>("trafficResetDay")
        .Means("the day of the month, 1 to 31, if trafficReset goes by months")
        .OmitEmpty(),
    Key<&Client::CreatedAt>("created_at").Means(InUnixMs).OmitEmpty(),
    Key<&Client::UpdatedAt>("updated_at").Means(InUnixMs).OmitEmpty(),
    Key<&Client::Dates>("dates").Means("when single values were changed; kept by the panels").OmitEmpty(),
};

// What may differ from inbound to inbound. An address or a forwarded port belongs to one tunnel, and not
// every inbound carries a flow or takes a range of keep-alives.
constexpr std::string_view ownKeys[] = {"flow",       "privateKey",          "publicKey",
                                        "allowedIPs", "allowedIPsByInbound", "preSharedKey",
                                        "keepAlive",  "forwardedPorts"};

}  // namespace

std::span<const Field> Client::Fields() { return allFields; }

ClientValue KindOfValue(std::string_view key) {
  if (key == "created_at" || key == "updated_at" || key == "dates") return ClientValue::Time;
  return std::ranges::count(ownKeys, key) ? ClientValue::Own : ClientValue::Shared;
}

void CopyLimits(const Client& client, ClientTraffic& row) {
  CopyCommon(client, row);
  row.Total = client.TotalGB;
}

std::int64_t KeepAliveSeconds(const Client& client) {
  return client.KeepAlive ? client.KeepAlive->Seconds() : 0;
}

std::string KeepAliveText(const Client& client) { return client.KeepAlive ? client.KeepAlive->Text : ""; }

bool NormalizeLegacyClientFields(json::object& client) {
  bool changed = false;
  for (const char* key : {"tgId", "limitIp", "totalGB", "expiryTime", "reset", "created_at", "updated_at"}) {
    json::value* value = client.if_contains(key);
    if (!value || !value->is_string()) continue;
    std::string text = Trim(value->get_string());
    std::erase(text, ' ');
    if (const auto number = ParseInteger(text)) *value = *number;
    else client.stable_erase(client.find(key));
    changed = true;
  }
  return changed;
}
