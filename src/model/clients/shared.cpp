/*
 * Copies and compares the values of clients by walking Client::Fields(). withMember finds a
 * field's member in two clients, and copying and comparing both go through it; TakeValues works on
 * JSON instead. ChangedValues finds the keys that differ, from which LaterValues drops outdated
 * ones and to which DateChanges gives dates.
 */
#include "model/clients/shared.h"

#include "base/json/copy_fields.h"

namespace {

// Calls `use` with the member of both clients that the field describes.
void withMember(const Field& field, const Client& a, Client& b, const auto& use) {
  // A field without Of is matched by its key. For a key in none of these branches `use` isn't
  // called: copy then leaves the value alone, and ChangedValues reports it as changed unless it is
  // a time.
  const std::string_view key = field.Json;
  if (field.Of)
    std::visit([&]<class T>(const T* member) { use(*member, *std::get<T*>(field.Of(&b))); }, field.Of(&a));
  else if (key == "reverse") use(a.ReverseTag, b.ReverseTag);
  else if (key == "keepAlive") use(a.KeepAlive, b.KeepAlive);
  else if (key == "forwardedPorts") use(a.ForwardedPorts, b.ForwardedPorts);
  else if (key == "allowedIPsByInbound") use(a.AllowedIPsByInbound, b.AllowedIPsByInbound);
}

void copy(const Field& field, const Client& from, Client& to) {
  withMember(field, from, to, [](const auto& value, auto& member) { member = value; });
}

}  // namespace

void TakeValues(const Client& client, const std::vector<std::string>& keys, json::object& entry) {
  const json::object from = ParseJsonObject(ToJson(client).Text).value_or(json::object());
  // A value that the client's JSON leaves out is erased, so that no old one lingers in the entry.
  for (const std::string& key : keys)
    if (const json::value* value = from.if_contains(key)) entry[key] = *value;
    else entry.erase(key);
}

Client WithValues(Client client, const Client& other, const std::vector<std::string>& keys) {
  for (const Field& field : Client::Fields())
    if (std::ranges::count(keys, field.Json)) copy(field, other, client);
  return client;
}

Client WithSharedValues(Client client, const Client& other) {
  for (const Field& field : Client::Fields())
    if (KindOfValue(field.Json) == ClientValue::Shared) copy(field, other, client);
  return client;
}

Client WithSharedValues(const Client& entry, const ClientRecord& row, bool hasOwnKeys) {
  Client client = ToClient(row);
  // This comes before the copy below, which would put the directory's empty credentials over those
  // of the entry. With auth "" in the row and "a1" in the entry, "a1" stays.
  for (const SharedCredential& credential : SharedCredentials)
    if (std::string& value = client.*credential.Value; value.empty()) value = entry.*credential.Value;
  if (hasOwnKeys) client.Password = entry.Password;
  return WithSharedValues(entry, client);
}

std::vector<std::string> ChangedValues(const Client& read, Client form) {
  std::vector<std::string> changed;
  for (const Field& field : Client::Fields()) {
    bool isSame = KindOfValue(field.Json) == ClientValue::Time;
    withMember(field, read, form, [&](const auto& a, const auto& b) { isSame |= a == b; });
    if (!isSame) changed.emplace_back(field.Json);
  }
  return changed;
}

std::vector<std::string> LaterValues(const Client& stored, const Client& sent) {
  const ValueDates here = DatesOf(stored), there = DatesOf(sent);
  std::vector<std::string> later = ChangedValues(stored, sent);
  // On equal dates the sent value counts: stored 200 and sent 100 drops the key, 200 and 200 keeps
  // it. An inbound's own values stay whatever their dates.
  std::erase_if(later, [&](const std::string& key) {
    return KindOfValue(key) == ClientValue::Shared && there.Of(key) < here.Of(key);
  });
  return later;
}

void DateChanges(const Client& before, Client& client, const ValueDates& given) {
  ValueDates dates = DatesOf(before);
  for (const std::string& key : ChangedValues(before, client)) dates.Set(key, given.Of(key));
  SetDates(client, dates);
}
