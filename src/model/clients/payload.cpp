#include "model/clients/payload.h"

#include "base/text/text.h"
#include "model/clients/sent.h"
#include "model/meanings.h"

namespace {

constexpr Field client = {
    .Json = "client",
    .Write =
        [](std::string& text, const void* record) {
          const auto& payload = *static_cast<const ClientCreatePayload*>(record);
          text += ToJson(SentClient{payload.Client, payload.LimitHwid}).Text;
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      auto& payload = *static_cast<ClientCreatePayload*>(record);
      SentClient sent{{.Enable = true}};
      TRY(ReadJson(SentClient::Fields(), text, &sent));
      payload.LimitHwid = sent.LimitHwid.value_or(0);
      payload.Client = std::move(sent);
      return {};
    },
    .Inner = KindOf<SentClient>(),
};

Result<void> readNamed(std::string_view text, void* record) {
  TRY(client.Read(text, record));
  std::vector<std::string>& named = static_cast<ClientToAdd*>(record)->Named;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    if (member.Value == "null") continue;
    const std::string_view key = EqualIgnoringCase(member.Key, "uuid") ? "id" : std::string_view(member.Key);
    for (const Field& field : SentClient::Fields())
      if (EqualIgnoringCase(field.Json, key)) named.emplace_back(field.Json);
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
      Key<&ClientPortableTraffic::Up>("up").Means(InBytes),
      Key<&ClientPortableTraffic::Down>("down").Means(InBytes),
      Key<&ClientPortableTraffic::ResetCount>("resetCount").Means("renewals so far"),
      Key<&ClientPortableTraffic::LastOnline>("lastOnline").Means(InUnixMsOrNever).OmitEmpty(),
      Key<&ClientPortableTraffic::LastSubFetch>("lastSubFetch").Means(InUnixMsOrNever).OmitEmpty(),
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
