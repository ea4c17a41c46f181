/*
 * Turns a client's JSON entry into the serialized protobuf account that the core takes.
 * BuildUserAccount picks a builder by the protocol's name. The builder reads its fields through
 * the text helpers, fills one protobuf message and hands it to pack, which returns the type name
 * and the bytes. TRY passes the first error up at once, so a caller gets either a whole account or
 * an error. Nothing is kept between calls but the constant table of builders.
 */
#include "core/api/accounts.h"

#include "base/json/json_members.h"
#include "base/secrets/wireguard_keys.h"
#include "base/text/text.h"
#include "model/protocols/shadowsocks.h"
#include "model/stream/rules.h"
#include "xray/accounts/hysteria.pb.h"
#include "xray/accounts/masque.pb.h"
#include "xray/accounts/shadowsocks.pb.h"
#include "xray/accounts/shadowsocks_2022.pb.h"
#include "xray/accounts/trojan.pb.h"
#include "xray/accounts/vless.pb.h"
#include "xray/accounts/vmess.pb.h"
#include "xray/accounts/wireguard.pb.h"

namespace core {
namespace {

namespace proxy = xray::proxy;
using User = json::object;

// Returns nullopt if the field is missing or null.
Result<std::optional<std::string>> findText(const User& user, std::string_view key) {
  const json::value* value = user.if_contains(key);
  if (!value || value->is_null()) return std::nullopt;
  // Nothing is converted to text: a password given as the number 123 fails, and the error names
  // the kind of value that was found.
  if (!value->is_string())
    return Fail("invalid type for user field {}: {}", Quoted(key), json::to_string(value->kind()));
  return std::string(value->get_string());
}

// Missing, null and "" all end as "", so callers can't tell them apart. A value of another type
// still fails.
Result<std::string> optionalText(const User& user, std::string_view key) {
  return TRY(findText(user, key)).value_or("");
}

// The second field is read only if the first yields "". So a wrong type in the first is an error
// even if the second is good.
Result<std::string> firstText(const User& user, std::string_view first, std::string_view second) {
  std::string text = TRY(optionalText(user, first));
  if (!text.empty()) return text;
  return optionalText(user, second);
}

// Clamps, as a bare cast would wrap: -1 becomes 0, not 4294967295, and 5000000000 becomes
// 4294967295.
std::uint32_t wholeNumber(const json::value& value) {
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(IntegerOf(value), 0, 4294967295));
}

// The type name goes along because the bytes alone don't tell which message they hold.
// GrpcApi::AddUser compares it, too.
template <class Account>
Built pack(const Account& account) {
  return {account.GetTypeName(), account.SerializeAsString()};
}

Result<Built> vless(const User& user) {
  proxy::vless::Account account;
  account.set_id(TRY(GetRequiredUserString(user, "id")));
  account.set_flow(std::string(CoreFlow(TRY(optionalText(user, "flow")))));
  // mutable_reverse creates the submessage, which then counts as present. So it is called only
  // once there is a tag to put in.
  if (const json::object* reverse = FindObject(user, "reverse"))
    if (const std::string_view tag = FindText(*reverse, "tag"); !tag.empty())
      account.mutable_reverse()->set_tag(std::string(tag));
  // A list of fewer than four numbers is dropped altogether; of a longer one, all are passed on.
  if (const json::array* seed = FindArray(user, "testseed"); seed && seed->size() >= 4)
    for (const json::value& number : *seed) account.add_testseed(wholeNumber(number));
  if (const json::value* pre = user.if_contains("testpre")) account.set_testpre(wholeNumber(*pre));
  return pack(account);
}

Result<Built> vmess(const User& user) {
  proxy::vmess::Account account;
  account.set_id(TRY(GetRequiredUserString(user, "id")));
  return pack(account);
}

Result<Built> trojan(const User& user) {
  proxy::trojan::Account account;
  account.set_password(TRY(GetRequiredUserString(user, "password")));
  return pack(account);
}

Result<Built> hysteria(const User& user) {
  proxy::hysteria::account::Account account;
  account.set_auth(TRY(GetRequiredUserString(user, "auth")));
  return pack(account);
}

Result<Built> masque(const User& user) {
  proxy::masque::Account account;
  std::string password = TRY(optionalText(user, "pass"));
  // If "pass" is empty, "password" must be there. firstText wouldn't do, as it yields "" and no
  // error when both are missing.
  if (password.empty()) password = TRY(GetRequiredUserString(user, "password"));
  account.set_password(password);
  return pack(account);
}

Result<std::string> keyToHex(const std::string& key, std::string_view name) {
  return Wrap(KeyToHex(key), "wireguard {}", name);
}

Result<Built> wireguard(const User& user) {
  proxy::wireguard::PeerConfig peer;
  peer.set_public_key(TRY(keyToHex(TRY(GetRequiredUserString(user, "publicKey")), "publicKey")));
  peer.set_pre_shared_key(TRY(keyToHex(TRY(optionalText(user, "preSharedKey")), "preSharedKey")));
  if (const json::array* ranges = FindArray(user, "allowedIPs"))
    for (const json::value& range : *ranges)
      if (range.is_string() && !range.get_string().empty()) peer.add_allowed_ips(range.get_string().c_str());
  // Empty entries and those that aren't strings were skipped above, so ["", 5] fails here just
  // like a missing list.
  if (peer.allowed_ips().empty()) return Fail("wireguard: allowedIPs required\n");
  const json::value* seconds = user.if_contains("keepAlive");  // a number in the core's configuration
  // The message holds the interval as text, so 25 and "25" both give "25". 2.5 is neither an int64
  // nor a string and fails in optionalText.
  peer.set_keep_alive(seconds && seconds->is_int64() ? std::to_string(seconds->get_int64())
                                                     : TRY(optionalText(user, "keepAlive")));
  return pack(peer);
}

Result<proxy::shadowsocks::CipherType> cipherType(const std::string& method) {
  const std::string name = LowerAscii(method);
  const auto is = [&](auto... names) { return ((name == names) || ...); };
  if (is("aes-128-gcm", "aead_aes_128_gcm")) return proxy::shadowsocks::AES_128_GCM;
  if (is("aes-256-gcm", "aead_aes_256_gcm")) return proxy::shadowsocks::AES_256_GCM;
  if (is("chacha20-poly1305", "chacha20-ietf-poly1305", "aead_chacha20_poly1305"))
    return proxy::shadowsocks::CHACHA20_POLY1305;
  if (is("xchacha20-poly1305", "xchacha20-ietf-poly1305", "aead_xchacha20_poly1305"))
    return proxy::shadowsocks::XCHACHA20_POLY1305;
  return Fail("shadowsocks: unknown cipher {}, cannot build an account for the running inbound",
              Quoted(method));
}

Result<Built> shadowsocks(const User& user) {
  const std::string method = TRY(firstText(user, "cipher", "method"));
  const std::string password = TRY(GetRequiredUserString(user, "password"));
  // The method decides the type of the message. An account of the 2022 kind carries only the key,
  // without the method; any other needs a cipher that cipherType knows, so an empty method fails
  // there.
  if (Shadowsocks2022KeyBytes(method) > 0) {
    proxy::shadowsocks_2022::Account account;
    account.set_key(password);
    return pack(account);
  }
  proxy::shadowsocks::Account account;
  account.set_password(password);
  account.set_cipher_type(TRY(cipherType(method)));
  return pack(account);
}

}  // namespace

Result<std::string> GetRequiredUserString(const json::object& user, std::string_view key) {
  const std::optional<std::string> text = TRY(findText(user, key));
  if (!text) return Fail("missing required user field {}", Quoted(key));
  return *text;
}

Result<std::optional<Built>> BuildUserAccount(const std::string& protocol, const json::object& user) {
  // Built once, by the first call. Names must match exactly. One that isn't listed yields nullopt,
  // which GrpcApi::AddUser takes as success with nothing to do.
  static const std::map<std::string_view, Result<Built> (*)(const User&)> builders{
      {"vless", vless},   {"vmess", vmess},         {"trojan", trojan},          {"hysteria", hysteria},
      {"masque", masque}, {"wireguard", wireguard}, {"shadowsocks", shadowsocks}};
  const auto builder = builders.find(protocol);
  if (builder == builders.end()) return std::nullopt;
  return TRY(builder->second(user));
}

}  // namespace core
