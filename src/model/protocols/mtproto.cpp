#include "model/protocols/mtproto.h"

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"

namespace {

constexpr std::size_t keyDigits = 32;

struct Secret {
  std::string Key;  // "" when it has none
  std::string Domain;
};

Secret parse(std::string_view text) {
  // A bare key may begin with the same letters as the two prefixes.
  if (text.size() >= 2 + keyDigits && (text.starts_with("ee") || text.starts_with("dd")))
    text.remove_prefix(2);
  const std::string_view key = text.substr(0, keyDigits);
  if (key.size() < keyDigits || !HexDecode(key)) return {};
  return {LowerAscii(key), HexDecode(text.substr(keyDigits)).value_or("")};
}

std::string format(const std::string& key, std::string_view domain) { return "ee" + key + HexEncode(domain); }

std::string newKey() { return HexEncode(RandomBytes(keyDigits / 2)); }

}  // namespace

std::string GenerateFakeTLSSecret(std::string_view domain) { return format(newKey(), domain); }

bool HealMtprotoClientSecrets(json::object& settings) {
  const std::string inboundDomain = Trim(FindText(settings, "fakeTlsDomain"));
  json::value* clients = settings.if_contains("clients");
  if (!clients || !clients->is_array()) return false;
  bool changed = false;
  for (json::value& client : clients->get_array()) {
    if (!client.is_object()) continue;
    const std::string_view stored = FindText(client, "secret");
    const Secret secret = parse(stored);
    const std::string domain = secret.Domain.empty() ? inboundDomain : secret.Domain;
    if (domain.empty()) continue;
    const std::string healed = format(secret.Key.empty() ? newKey() : secret.Key, domain);
    if (healed == stored) continue;
    client.get_object()["secret"] = healed;
    changed = true;
  }
  return changed;
}

bool StripMtprotoInboundSecret(json::object& settings) { return settings.erase("secret") > 0; }

bool StripMtprotoInboundAdTag(json::object& settings) { return settings.erase("adTag") > 0; }
