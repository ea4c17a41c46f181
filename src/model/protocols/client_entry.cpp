#include "model/protocols/client_entry.h"

#include "base/text.h"
#include "model/protocols/shadowsocks_clients.h"

namespace {

bool isKnown(std::string_view member) {
  return std::ranges::any_of(Client::Fields(),
                             [&](const Field& field) { return EqualIgnoringCase(field.Json, member); });
}

}  // namespace

Result<void> WriteClientEntry(std::string_view protocol, const json::value& settings, const Client& client,
                              json::object& entry) {
  json::object written = TRY(ParseJsonObject(ToJson(client).Text));
  for (const auto& [member, value] : entry)
    if (!isKnown(member)) written[member] = value;
  if (const json::object* reverse = FindObject(entry, "reverse"); reverse && client.ReverseTag)
    for (const auto& [member, value] : *reverse) FindObject(written, "reverse")->emplace(member, value);
  if (protocol == "shadowsocks") ApplyShadowsocksClientMethod(written, settings);
  entry = std::move(written);
  return {};
}
