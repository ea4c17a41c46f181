#include "model/protocols/client_values.h"

#include "base/encoding/encoding.h"
#include "base/encoding/uuid.h"
#include "base/text/text.h"
#include "model/stream/rules.h"

std::string ApplyVlessRoute(std::string_view id, std::string_view route) {
  const auto number = ParseInteger(Trim(route));
  auto bytes = number && *number >= 0 && *number <= 0xFFFF ? ParseUuid(id) : std::nullopt;
  if (!bytes) return std::string(id);
  (*bytes)[6] = static_cast<char>(*number >> 8);
  (*bytes)[7] = static_cast<char>(*number);
  std::string uuid = HexEncode(*bytes);
  for (const std::size_t at : {8, 13, 18, 23}) uuid.insert(at, 1, '-');
  return uuid;
}

std::string_view VlessClientEncryption(const json::value& settings) {
  const std::string_view encryption = FindText(settings, "encryption");
  return encryption.empty() ? "none" : encryption;
}

std::string_view NormalizeVmessSecurity(std::string_view security) {
  return security.empty() || security == "none" || security == "zero" ? "auto" : security;
}

std::string_view VmessCipher(std::string_view cipher, std::string_view security) {
  return cipher == "auto" && (security == "tls" || security == "reality") ? "aes-128-gcm" : cipher;
}

std::optional<std::int64_t> KeepAliveForScalarExport(const Client& client) {
  if (!client.KeepAlive) return std::nullopt;
  const KeepAliveValue& value = *client.KeepAlive;
  if (value.Text.contains('-') && Validate(value, KeepAliveRanges::Allowed)) return value.MinSeconds();
  return value.Seconds() > 0 ? std::optional(value.Seconds()) : std::nullopt;
}
