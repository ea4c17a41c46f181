/*
 * Describes the JSON of clients that are created, added, exported and listed. The larger types
 * extend the field tables of the smaller ones, and the "client" object passes through SentClient,
 * which accepts what requests send as well as what answers show. Tables that are put together at
 * run time are static locals, built at the first call, so the returned spans stay valid.
 */
#include "model/clients/payload.h"

#include "base/text/text.h"
#include "model/clients/record.h"
#include "model/meanings.h"

namespace {

// Works on the whole payload instead of one member, because LimitHwid lies beside Client in memory
// but inside "client" in JSON.
constexpr Field client = {
    .Json = "client",
    .Write =
        [](std::string& text, const void* record) {
          const auto& payload = *static_cast<const ClientCreatePayload*>(record);
          text += ToJson(SentClient{payload.Client, payload.LimitHwid}).Text;
        },
    .Read = [](std::string_view text, void* record) -> Result<void> {
      auto& payload = *static_cast<ClientCreatePayload*>(record);
      // Set before reading, so that a client without "enable" is enabled while an explicit false
      // still counts.
      SentClient sent{{.Enable = true}};
      TRY(ReadJson(SentClient::Fields(), text, &sent));
      payload.LimitHwid = sent.LimitHwid.value_or(0);
      // Assigns only the Client part, so LimitHwid has to be taken from sent separately.
      payload.Client = std::move(sent);
      return {};
    },
    .Inner = KindOf<SentClient>(),
};

Result<void> readNamed(std::string_view text, void* record) {
  // This reader and the cast below use the same address for both types, so ClientCreatePayload
  // must stay the first base of ClientToAdd.
  TRY(client.Read(text, record));
  std::vector<std::string>& named = static_cast<ClientToAdd*>(record)->Named;
  for (const RawMember& member : TRY(SplitJsonObject(text))) {
    // A null doesn't name a value, so the client keeps the one he has.
    if (member.Value == "null") continue;
    // A "uuid" ends up in ID and must be named by that field's key. Keys are matched without case
    // but stored as the table spells them: "EMAIL" becomes "email". Unknown keys are dropped.
    const std::string_view key = EqualIgnoringCase(member.Key, "uuid") ? "id" : std::string_view(member.Key);
    for (const Field& field : SentClient::Fields())
      if (EqualIgnoringCase(field.Json, key)) named.emplace_back(field.Json);
  }
  return {};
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
  // The client field must stay first, because ClientToAdd::Fields() replaces the reader of the
  // front entry.
  static constexpr Field fields[] = {
      client,
      Key<&ClientCreatePayload::InboundIds>("inboundIds"),
      Nested<&ClientCreatePayload::Traffic>("traffic").OmitEmpty(),
  };
  return fields;
}

std::span<const Field> ClientToAdd::Fields() {
  static const std::vector<Field> fields = [] {
    // Changes a copy, so the other payloads keep the plain reader.
    std::vector<Field> own = WithMore(ClientCreatePayload::Fields(), {});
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
      WithMore(ClientCreatePayload::Fields(), {Nested<&ExportedClient::Inbounds>("inbounds").OmitEmpty(),
                                               Key<&ExportedClient::Panel>("panel").OmitEmpty()});
  return fields;
}

std::span<const Field> ClientWithAttachments::Fields() {
  static const std::vector<Field> fields =
      WithMore(ClientRecord::Fields(), {Key<&ClientWithAttachments::InboundIds>("inboundIds"),
                                        Nested<&ClientWithAttachments::Traffic>("traffic").OmitEmpty()});
  return fields;
}

namespace {

SentClient& sentOf(void* record) { return *static_cast<SentClient*>(record); }

bool isText(std::string_view json) { return json.starts_with('"'); }

// Answers call the client's number "id" and his UUID "uuid".
Result<void> readId(std::string_view text, void* record) {
  // A string is the UUID. A number only has to be an integer and is then ignored, so an id of 12
  // leaves ID free for "uuid".
  if (isText(text)) sentOf(record).ID = std::string_view(TRY(ParseJson(text)).get_string());
  else if (!ParseInteger(text)) return Fail("id has a value of the wrong type");
  return {};
}

Result<void> readUuid(std::string_view text, void* record) {
  if (!isText(text)) return Fail("uuid has a value of the wrong type");
  // Fills ID only while it is empty, whereas readId overwrites it. So a nonempty "id" string wins
  // in whichever order the two keys come.
  return sentOf(record).ID.empty() ? readId(text, record) : Result<void>();
}

// Answers show the addresses as one text.
Result<void> readAllowedIPs(std::string_view text, void* record) {
  const json::value value = TRY(ParseJson(text));
  // A list is taken as it is, and a string is split at its commas; anything else, null included,
  // fails here.
  const auto list = json::try_value_to<std::vector<std::string>>(value);
  if (!list && !value.is_string()) return Fail("allowedIPs has a value of the wrong type");
  sentOf(record).AllowedIPs = list ? *list : CommaList(std::string_view(value.get_string()));
  return {};
}

Field uuidField() {
  Field field =
      Key<&SentClient::ID>("uuid").Means("the same as id, which counts if both are there").OmitEmpty();
  field.Read = readUuid;
  field.Write = [](std::string& text, const void*) { text += "null"; };  // it is written as "id"
  return field;
}

}  // namespace

std::span<const Field> SentClient::Fields() {
  static const std::vector<Field> fields = [] {
    std::vector<Field> fields =
        WithMore(Client::Fields(), {uuidField(), Key<&SentClient::LimitHwid>("limitHwid").OmitEmpty()});
    // Replaces the readers in this copy alone, so Client::Fields() keeps its own for the entries
    // of inbounds.
    for (Field& field : fields) {
      const std::string_view key = field.Json;
      if (key == "id") field.Read = readId;
      if (key == "allowedIPs") field.Read = readAllowedIPs;
    }
    return WithMeaningsOf(ClientRecord::Fields(), fields);
  }();
  return fields;
}
