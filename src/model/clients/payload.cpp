#include "model/clients/payload.h"

#include "base/text.h"

namespace {

struct DeviceLimit {
  std::int64_t LimitHwid = 0;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&DeviceLimit::LimitHwid>("limitHwid")};
    return fields;
  }
};

constexpr Field client = {
    .Json = "client",
    .Write =
        [](std::string& text, const void* record) {
          const auto& payload = *static_cast<const ClientCreatePayload*>(record);
          text += ToJson(payload.Client).Text;
          text.back() = ',';
          text += ToJson(DeviceLimit{payload.LimitHwid}).Text.substr(1);
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      auto& payload = *static_cast<ClientCreatePayload*>(record);
      payload.Client = {.Enable = true};
      TRY(ReadJson(Client::Fields(), text, &payload.Client));
      payload.LimitHwid = TRY(FromJson<DeviceLimit>(text)).LimitHwid;
      return {};
    },
};

Result<void> readNamed(std::string_view text, void* record) {
  TRY(client.Read(text, record));
  std::vector<std::string>& named = static_cast<ClientToAdd*>(record)->Named;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    if (member.Value == "null") continue;
    for (const auto fields : {Client::Fields(), DeviceLimit::Fields()})
      for (const Field& field : fields)
        if (EqualIgnoringCase(field.Json, member.Key)) named.emplace_back(field.Json);
  }
  return {};
}

// The fields of a base work on the derived record too, because it lies at offset 0.
std::vector<Field> withBase(std::span<const Field> base, std::initializer_list<Field> more) {
  std::vector<Field> fields(base.begin(), base.end());
  fields.insert(fields.end(), more);
  return fields;
}

}  // namespace

std::span<const Field> ClientPortableTraffic::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientPortableTraffic::Up>("up"),
      Key<&ClientPortableTraffic::Down>("down"),
      Key<&ClientPortableTraffic::ResetCount>("resetCount"),
      Key<&ClientPortableTraffic::LastOnline>("lastOnline").OmitEmpty(),
      Key<&ClientPortableTraffic::LastSubFetch>("lastSubFetch").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> ClientCreatePayload::Fields() {
  static constexpr Field fields[] = {
      client,
      Key<&ClientCreatePayload::InboundIds>("inboundIds"),
      Nested<&ClientCreatePayload::Traffic>("traffic").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> ClientToAdd::Fields() {
  static const std::vector<Field> fields = [] {
    std::vector<Field> own = withBase(ClientCreatePayload::Fields(), {});
    own.front().Read = readNamed;
    return own;
  }();
  return fields;
}

std::span<const Field> ExportedInbound::Fields() {
  static constexpr Field fields[] = {
      Key<&ExportedInbound::Id>("id"),
      Key<&ExportedInbound::Tag>("tag"),
      Key<&ExportedInbound::Protocol>("protocol"),
      Key<&ExportedInbound::Port>("port"),
  };
  return fields;
}

std::span<const Field> ExportedClient::Fields() {
  static const std::vector<Field> fields =
      withBase(ClientCreatePayload::Fields(), {Nested<&ExportedClient::Inbounds>("inbounds").OmitEmpty(),
                                               Key<&ExportedClient::Panel>("panel").OmitEmpty()});
  return fields;
}

std::span<const Field> ClientWithAttachments::Fields() {
  static const std::vector<Field> fields =
      withBase(ClientRecord::Fields(), {Key<&ClientWithAttachments::InboundIds>("inboundIds"),
                                        Nested<&ClientWithAttachments::Traffic>("traffic").OmitEmpty()});
  return fields;
}
