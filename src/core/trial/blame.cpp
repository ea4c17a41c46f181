#include "core/trial/blame.h"

#include "base/json/json_members.h"

namespace core {
namespace {

// Parts of complaints about a value of the wrong format, with its key.
constexpr std::pair<std::string_view, const char*> words[] = {
    {"unable to listen on domain address", "listen"},
    {"invalid WireGuard secret key", "secretKey"},
    {"proxy/wireguard: len(slice)", "secretKey"},
};

// What reads the core's configuration quotes the keys: ... > infra/conf: invalid "shortIds[0]": abc
std::string quotedKey(std::string_view complaint) {
  constexpr std::string_view reader = "infra/conf: ";
  const std::size_t cause = complaint.rfind(reader);
  if (cause == complaint.npos || complaint.find(" > ", cause) != complaint.npos) return "";
  const std::size_t quote = complaint.find('"', cause);
  if (quote == complaint.npos) return "";
  const std::string_view key = complaint.substr(quote + 1);
  return std::string(key.substr(0, key.find_first_of("\"[")));
}

// The core names a file that it can't open, but not where it stands.
std::string keyOfFile(const InboundConfig& inbound, std::string_view complaint) {
  const json::value stream = ParseJson(inbound.StreamSettings.Text).value_or(nullptr);
  for (const json::value& certificate : Elements(At(stream, "tlsSettings"), "certificates"))
    for (const char* key : {"certificateFile", "keyFile"})
      if (const std::string_view path = FindText(certificate, key);
          !path.empty() && complaint.contains(fmt::format("open {}:", path)))
        return key;
  return "";
}

}  // namespace

Fault FaultOf(const InboundConfig& inbound, std::string_view complaint) {
  for (const auto& [part, key] : words)
    if (complaint.contains(part)) return {key, "format"};
  if (std::string key = quotedKey(complaint); !key.empty()) return {std::move(key)};
  return {keyOfFile(inbound, complaint), complaint.contains("no such file") ? "unknown" : ""};
}

}  // namespace core
