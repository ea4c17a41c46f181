#include "base/encoding/encoding.h"
#include "base/json/json_members.h"
#include "core/template/edits.h"

namespace core {
namespace {

json::object* findWarpSettings(json::value& config) {
  for (json::value& outbound : Elements(config, "outbounds"))
    if (FindText(outbound, "tag") == "warp")
      if (json::object* settings = FindObject(outbound, "settings")) return settings;
  return nullptr;
}

std::string textOf(const std::map<std::string, std::string>& data, const std::string& key) {
  const auto found = data.find(key);
  return found == data.end() ? "" : found->second;
}

void applyAddresses(json::object& settings, const json::object& registered) {
  const json::object* interface = FindObject(registered, "interface");
  const json::object* addresses = interface ? FindObject(*interface, "addresses") : nullptr;
  if (!addresses) return;
  json::array list;
  for (const auto& [key, length] : {std::pair("v4", "/32"), std::pair("v6", "/128")})
    if (const std::string address(FindText(*addresses, key)); !address.empty())
      list.emplace_back(address + length);
  if (!list.empty()) settings["address"] = std::move(list);
}

// Decodes Base64 up to the first invalid group.
std::string decodeAsFarAsPossible(std::string_view text) {
  std::string bytes;
  for (std::size_t at = 0; at + 4 <= text.size(); at += 4) {
    const Result<std::string> group = Base64Decode(text.substr(at, 4));
    if (!group) break;
    bytes += *group;
  }
  return bytes;
}

void applyClientId(json::object& settings, const std::string& clientId) {
  if (clientId.empty()) return;
  json::array reserved;
  for (const unsigned char byte : decodeAsFarAsPossible(clientId)) reserved.push_back(byte);
  settings["reserved"] = std::move(reserved);
}

void applyPeer(json::object& settings, const json::object& registered) {
  const auto theirs = Elements(registered, "peers");
  const auto ours = Elements(settings, "peers");
  if (theirs.empty() || ours.empty() || !theirs[0].is_object() || !ours[0].is_object()) return;
  json::object& peer = ours[0].get_object();
  if (const auto key = FindText(theirs[0], "public_key"); !key.empty()) peer["publicKey"] = key;
  if (const auto host = FindText(At(theirs[0], "endpoint"), "host"); !host.empty()) peer["endpoint"] = host;
}

}  // namespace

bool ApplyWarp(json::value& config, const std::map<std::string, std::string>& data,
               const json::value& registration) {
  json::object* settings = findWarpSettings(config);
  if (!settings) return false;
  (*settings)["secretKey"] = textOf(data, "private_key");
  if (const json::object* registered = FindObject(registration, "config")) {
    applyAddresses(*settings, *registered);
    const json::value* clientId = registered->if_contains("client_id");
    applyClientId(*settings, clientId && clientId->is_string() ? std::string(clientId->get_string())
                                                               : textOf(data, "client_id"));
    applyPeer(*settings, *registered);
  }
  return true;
}

}  // namespace core
