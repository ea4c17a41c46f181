#include "model/protocols/shadowsocks.h"

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "base/text/text.h"

std::size_t Shadowsocks2022KeyBytes(std::string_view method) {
  const std::string name = LowerAscii(method);
  if (name == "2022-blake3-aes-128-gcm") return 16;
  if (name == "2022-blake3-aes-256-gcm" || name == "2022-blake3-chacha20-poly1305") return 32;
  return 0;
}

bool Shadowsocks2022NoMultiUser(std::string_view method) {
  return EqualIgnoringCase(method, "2022-blake3-chacha20-poly1305");
}

bool ValidShadowsocks2022Key(std::string_view method, std::string_view key) {
  const Result<std::string> bytes = Base64Decode(key);
  return (bytes ? bytes->size() : key.size()) == Shadowsocks2022KeyBytes(method);
}

std::string RandomShadowsocksClientKey(std::string_view method) {
  if (const std::size_t bytes = Shadowsocks2022KeyBytes(method)) return Base64Encode(RandomBytes(bytes));
  std::string key = NewUuid();
  std::erase(key, '-');
  return key;
}

bool ValidShadowsocksClientKey(std::string_view method, std::string_view key) {
  const std::size_t wanted = Shadowsocks2022KeyBytes(method);
  if (!wanted) return !key.empty();
  const Result<std::string> bytes = Base64Decode(key);
  return bytes && bytes->size() == wanted;
}

Result<void> ValidateShadowsocks2022Inbound(std::string_view protocol, const json::value& settings) {
  const std::string_view method = FindText(settings, "method");
  const std::size_t bytes = Shadowsocks2022KeyBytes(method);
  if (protocol != "shadowsocks" || !bytes) return {};
  if (Shadowsocks2022NoMultiUser(method))
    return FailAt(
        {"method"},
        "shadowsocks inbound method {} does not support multiple users, use a 2022-blake3-aes method",
        method);
  if (!ValidShadowsocks2022Key(method, FindText(settings, "password")))
    return FailAt({"password", "size", std::to_string(bytes)},
                  "shadowsocks inbound password: {} needs a {}-byte key, base64 encoded", method, bytes);
  return {};
}

bool IsCheaperToReplace(std::string_view protocol, const json::value& settings, std::size_t changes) {
  constexpr std::size_t mostSingleChanges = 100;
  return changes > mostSingleChanges && protocol == "shadowsocks" &&
         Shadowsocks2022KeyBytes(FindText(settings, "method")) > 0;
}

bool NormalizeShadowsocksClientKeys(SettingsDocument& settings) {
  const std::string method(FindText(settings.Root(), "method"));
  if (!Shadowsocks2022KeyBytes(method)) return false;
  return settings.ChangeClients([&](json::object& client) {
    if (ValidShadowsocksClientKey(method, FindText(client, "password"))) return false;
    client["password"] = RandomShadowsocksClientKey(method);
    return true;
  });
}

void ApplyShadowsocksClientMethod(json::object& client, const json::value& settings) {
  const std::string_view method = FindText(settings, "method");
  if (method.starts_with("2022-blake3-")) client.erase("method");
  else if (!method.empty() && FindText(client, "method").empty()) client["method"] = method;
}
