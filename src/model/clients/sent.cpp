/*
 * Reads clients in the form of requests as well as in that of answers, so that an answer can be
 * sent back. Fields copies the fields of Client, replaces the readers of id and allowedIPs with
 * more lenient ones, and adds uuid and limitHwid. Both id and uuid fill ID, and a non-empty text
 * under id wins in either order.
 */
#include "model/clients/sent.h"

#include "base/text/text.h"
#include "model/clients/record.h"

namespace {

SentClient& sentOf(void* record) { return *static_cast<SentClient*>(record); }

bool isText(std::string_view json) { return json.starts_with('"'); }

// Answers call the client's number "id" and his UUID "uuid".
Result<void> readId(std::string_view text, void* record) {
  // A number is accepted but not stored, so it can't overwrite an ID that came from uuid.
  if (isText(text)) sentOf(record).ID = std::string_view(TRY(ParseJson(text)).get_string());
  else if (!ParseInteger(text)) return Fail("id has a value of the wrong type");
  return {};
}

Result<void> readUuid(std::string_view text, void* record) {
  if (!isText(text)) return Fail("uuid has a value of the wrong type");
  return sentOf(record).ID.empty() ? readId(text, record) : Result<void>();
}

// Answers show the addresses as one text.
Result<void> readAllowedIPs(std::string_view text, void* record) {
  const json::value value = TRY(ParseJson(text));
  // A list is tried first, then a text such as "a,b", which is split into two entries. Anything
  // else fails and leaves the addresses unchanged.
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
  // Works on a copy, so the replaced readers don't affect how a plain Client is read.
  static const std::vector<Field> fields = [] {
    std::vector<Field> fields(Client::Fields().begin(), Client::Fields().end());
    for (Field& field : fields) {
      const std::string_view key = field.Json;
      if (key == "id") field.Read = readId;
      if (key == "allowedIPs") field.Read = readAllowedIPs;
    }
    fields.push_back(uuidField());
    fields.push_back(Key<&SentClient::LimitHwid>("limitHwid").OmitEmpty());
    return WithMeaningsOf(ClientRecord::Fields(), fields);
  }();
  return fields;
}
