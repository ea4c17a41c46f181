#include "base/json/json_members.h"
#include "model/stream/transports.h"
#include "subscription/collect/client_side.h"

namespace subscription {
namespace {

// Returns an empty object unless the text is a JSON object.
json::object objectOf(const std::string& text) {
  return text.empty() ? json::object() : ParseJsonObject(text).value_or(json::object());
}

bool isMaskList(std::string_view key) { return key == "tcp" || key == "udp"; }

// Port hopping says nothing of the other parameters. Apart from it, those of one side hold as a whole.
void addQuicParams(json::object& masks, const json::value& added) {
  json::object* own = FindObject(masks, "quicParams");
  if (own && own->size() == 1 && own->contains("udpHop") && added.is_object())
    own->insert(added.get_object().begin(), added.get_object().end());
  else masks.emplace("quicParams", added);
}

}  // namespace

void ApplyHostStreamOverrides(const Endpoint& endpoint, json::object& stream) {
  for (const StreamTransport& transport : StreamTransports()) {
    const std::string key = transport.SettingsKey();
    const json::object* stored = FindObject(stream, key);
    if (!transport.HasPath || (!stored && FindText(stream, "network") != transport.Name)) continue;
    json::object settings = stored ? *stored : json::object();
    SetIfGiven(settings, "host", endpoint.HostHeader);
    SetIfGiven(settings, "path", endpoint.Path);
    SetIfGiven(stream, key, std::move(settings));
  }

  SetIfGiven(stream, "sockopt", objectOf(endpoint.SockoptParams));

  if (const json::object masks = objectOf(endpoint.FinalMask); !masks.empty())
    SetIfGiven(stream, "finalmask", MergeFinalMask(At(stream, "finalmask"), masks));
}

json::object MergeFinalMask(const json::value& base, const json::object& added) {
  json::object merged;
  if (base.is_object())
    for (const auto& member : base.get_object())
      if (!isMaskList(member.key()) || member.value().is_array()) merged[member.key()] = member.value();

  for (const auto& member : added) {
    const std::string_view key = member.key();
    if (isMaskList(key))
      for (const json::value& mask : Elements(added, key))
        merged.emplace(key, json::array()).first->value().get_array().push_back(mask);
    else if (key == "quicParams") addQuicParams(merged, member.value());
    else merged[key] = member.value();
  }
  return merged;
}

}  // namespace subscription
